/*
 * Checks the database's word book functions from matching and saving through correcting, assigning
 * and deleting to the identity of entries across versions. One database is opened and filled with
 * a little official content, and the tests share it in order. They call functions as a given
 * person with `base.call`, run SQL as a person with `base.as`, and prepare or inspect rows
 * directly with `base.db`. Because rows stay between tests, several tests delete what they made,
 * and later ones rely on that.
 */
import { beforeAll, expect, test } from 'vitest'
import { correctNames } from '../content/scripts/dictionary.ts'
import { ENTRY_LINKS } from '../src/engine/entry-links.fixture.ts'
import { normalizeVocabularyText } from '../src/engine/spelling.ts'
import { id } from '../tests/support/ids.ts'
import { type Answer, openDatabase } from './testing.ts'

let base: Awaited<ReturnType<typeof openDatabase>>
let student: string
let classmate: string
let teacher: string
let rival: string
/**
 * These are PostgreSQL's codes for insufficient privilege and, below, for an invalid parameter
 * value. PostgREST turns a code of PT and three digits into that HTTP status, so PT409 reaches a
 * client as a conflict.
 */
const refused = { code: '42501' }
const invalid = { code: '22023' }
const conflict = { code: 'PT409' }

beforeAll(async () => {
  base = await openDatabase()
  student = await base.person('student@example.com', 'student')
  classmate = await base.person('classmate@example.com', 'student')
  teacher = await base.person('teacher@example.com', 'teacher')
  rival = await base.person('rival@example.com', 'teacher')
  // Only the student is tied to the teacher; classmate and rival stay outside, so that refusals
  // can be tested with them. "leaves" is entered as a form of both leaf and leave, which makes it
  // ambiguous, and "color" is another spelling of the word stored as "Colour".
  await base.db.exec(`
    insert into teacher_student_assignments (student_id, teacher_id) values ('${student}', '${teacher}');
    insert into wordbooks (id, code, name) values ('${id(1)}', 'ielts', '雅思');
    insert into words (id, lemma, normalized_lemma) values ('${id(1)}', 'leaf', 'leaf'), ('${id(2)}', 'leave', 'leave'), ('${id(3)}', 'Colour', 'colour');
    insert into wordbook_entries (wordbook_id, book_code, source_order, word_id, raw_word, raw_meaning, is_primary) values
      ('${id(1)}', 'ielts', 1, '${id(1)}', 'leaf', 'n. 叶子', true), ('${id(1)}', 'ielts', 2, '${id(2)}', 'leave', 'v. 离开', true),
      ('${id(1)}', 'ielts', 3, '${id(3)}', 'colour', 'n. 颜色', true);
    insert into word_inflections (word_id, pos, form_type, form_text) values
      ('${id(1)}', 'noun', 'plural', 'leaves'), ('${id(2)}', 'verb', 'third_person_singular', 'leaves');
    insert into word_spellings values ('${id(3)}', 'color');
    insert into phrases (id, phrase_key, display, normalized, meaning_zh) values ('${id(1)}', 'phr_0123456789abcdef', 'look up', 'look up', '查找'),
      ('${id(9)}', 'phr_0123456789abcdec', 'the same as …', 'the same as ...', '与……一样')`)
})

/**
 * The shown text follows the typed one, and `more` comes last so that a test can override any
 * field, the meaning included.
 */
const item = (input_text: string, more: object = {}) => ({ input_text, display_text: input_text, meaning_zh: '义', ...more })
/**
 * The number makes both the title and the request id by which a repeated save is recognised, so
 * one person needs a new number for different content. The teacher's numbers 30 and 40 each start
 * two books, and in both cases the earlier book has been deleted by then.
 */
const request = (n: number, items: object[], more: object = {}) => ({
  p_request_id: `r${n}`,
  p_title: `Book ${n}`,
  p_description: '',
  p_source_type: 'pasted_pairs',
  p_items: items,
  ...more,
})
const create = (person: string, ...given: Parameters<typeof request>) =>
  base.call(person, 'create_member_personal_wordbook', { p_request: request(...given), p_complete_import: false })
/**
 * Here the fields of the request are the parameters themselves, while the function for members
 * takes them wrapped in one `p_request`.
 */
const createForClass = (person: string, ...given: Parameters<typeof request>) =>
  base.call(person, 'create_and_publish_teacher_wordbook', request(...given))
/**
 * Without a `p_revision_id` in `more` the newest version is read, which a student who was merely
 * assigned an older one may not do.
 */
const read = (person: string, book: Answer, more: object = {}) =>
  base.call(person, 'read_user_wordbook_page', { p_wordbook_id: book.wordbook_id, ...more })
const texts = (page: Answer) => (page.items as unknown as Answer[]).map(row => row.display_text)

test('texts are matched to official content: as they stand, in another spelling, in one of their forms', async () => {
  // Capitals, outer spaces and doubled inner spaces make no difference, but a dash in place of the
  // space does: "look–up" finds nothing where "look  up" finds the phrase. A phrase is also found
  // without its closing ellipsis. The repeated "leaf" gets a row of its own.
  const given = ['Leaf ', 'look–up', 'look  up', 'color', 'leaves', 'zyx', 'leaf', 'the same as'].map(input_text => ({ input_text }))
  const found = (await base.call(student, 'preview_user_vocabulary_matches', { p_items: JSON.stringify(given) })) as unknown as Answer[]
  expect(found.map(row => [row.source_order, row.match_status, row.matched_display])).toEqual([
    [1, 'exact', 'leaf'],
    [2, 'unmatched', ''],
    [3, 'phrase', 'look up'],
    [4, 'variant', 'Colour'],
    [5, 'inflection', 'leaf'],
    [6, 'unmatched', ''],
    [7, 'exact', 'leaf'],
    [8, 'phrase', 'the same as …'],
  ])
  // With no meaning given, the form shows leaf as its match but still offers both words it can
  // come from.
  expect(found[4]!.candidates).toMatchObject([
    { matched_word_id: id(1), official_meaning_zh: 'n. 叶子' },
    { matched_word_id: id(2), official_meaning_zh: 'v. 离开' },
  ])
  // Returns the linked word and the number of candidates, so that a link that was withheld can be
  // told from a text that matched nothing.
  const linked = async (input_text: string, meaning_zh: string) => {
    const p_items = JSON.stringify([{ input_text, meaning_zh }])
    const [row] = (await base.call(student, 'preview_user_vocabulary_matches', { p_items })) as unknown as Answer[]
    return [row!.matched_word_id, (row!.candidates as unknown as Answer[]).length]
  }
  // A form is the word that it comes from only where that means the same.
  expect(await linked('leaves', 'n. 树叶')).toEqual([id(1), 2])
  // The note on grammar in brackets does not hinder the match: 离开 is the meaning of leave, so the
  // second word is linked rather than the first.
  expect(await linked('leaves', '离开（第三人称单数）')).toEqual([id(2), 2])
  // Somebody's holidays are neither leaf nor leave, so no link is made, though both candidates are
  // still offered.
  expect(await linked('leaves', '某人的假期')).toEqual([null, 2])
  // The word itself stays linked whatever meaning is given with it; only forms are held to the
  // meaning.
  expect(await linked('leaf', '茶')).toEqual([id(1), 1])
})

test('each entry of a book is asked: a form counts for itself where the book has its word or another form of it', async () => {
  // Both forms claim the word leave, and the tests below vary only which other entries stand
  // beside them.
  const form = { word_id: id(2), match_status: 'inflection' }
  const list = [item('leaves', form), item('leave', { word_id: id(2), match_status: 'exact' }), item('leaving', form)]
  const links = async (n: number, items: object[]) =>
    ((await read(rival, await create(rival, n, items))).items as unknown as Answer[]).map(row => row.matched_word_id)
  // Leave itself is in the book, so neither form is linked to it and the three entries do not
  // count as one word.
  expect(await links(1, list)).toEqual([null, id(2), null])
  // Without leave, the first form takes the link and the second one goes without, so the word is
  // still linked once.
  expect(await links(2, [list[0]!, list[2]!])).toEqual([id(2), null])
})

test('a save that arrives twice makes one book; a newer revision is never overwritten', async () => {
  // Only the first item brings an official link. "look up" comes without one although such a
  // phrase exists, which the page below reports as a manual entry.
  const items = [
    item('leaf', { word_id: id(1), match_status: 'exact', source_metadata: { source_order: 1, source_line: 4 } }),
    item('look up'),
    item('zyx'),
  ]
  const book = await create(student, 1, items)
  expect(book).toMatchObject({ version_no: 1, item_count: 3 })
  expect(await create(student, 1, items)).toEqual(book)
  // The request id r1 is known but the items differ, so the call fails instead of answering with
  // the stored book.
  await expect(create(student, 1, [item('zyx')])).rejects.toMatchObject({ ...conflict, message: '请求标识已用于不同词书' })
  // Neither the repeat nor the refused save left a second book behind.
  expect(await base.as(student, 'select title from user_wordbooks')).toHaveLength(1)

  // The caller names the revision it believes to be the newest, which is how an overwrite of
  // somebody's later version is noticed.
  const publish = (n: number, expected: Answer, person = student) =>
    base.call(person, 'publish_personal_wordbook_revision', {
      p_request: request(n, [item('zyx'), item('new')], { p_wordbook_id: book.wordbook_id }),
      p_complete_import: false,
      p_expected_revision_id: expected,
    })
  await expect(publish(2, book.revision_id!, classmate)).rejects.toMatchObject(refused)
  const second = await publish(2, book.revision_id!)
  expect(second).toMatchObject({ wordbook_id: book.wordbook_id, version_no: 2 })
  // By now the expected revision is outdated, yet the repeat gets the stored answer. A known
  // request id must therefore win over the revision check, or a device that sends twice would see
  // a conflict with its own save.
  expect(await publish(2, book.revision_id!)).toEqual(second)
  // The same outdated revision under a new request id is a real conflict.
  await expect(publish(3, book.revision_id!)).rejects.toMatchObject(conflict)

  expect(texts(await read(student, book))).toEqual(['zyx', 'new'])
  // The old version keeps its three entries, of which two fit on the page, while the title of the
  // book is already that of the second version.
  const first = await read(student, book, { p_revision_id: book.revision_id, p_limit: 2 })
  expect(first).toMatchObject({
    wordbook: { title: 'Book 2' },
    revision: { version_no: 1 },
    pagination: { total_count: 3, has_more: true },
  })
  expect(first.items).toMatchObject([
    { matched_word_id: id(1), match_status: 'exact', official_key: 'leaf', source_metadata: { source_line: 4 } },
    { matched_phrase_id: null, match_status: 'manual', current_match_status: 'manual' },
  ])
  await expect(read(classmate, book)).rejects.toMatchObject({ ...refused, message: 'Not allowed to read this wordbook' })
  // No entries, an empty text, a text of 301 characters and a title of one space are each refused
  // as invalid values.
  const wrong: [items: object[], more?: object][] = [[[]], [[item('')]], [[item('a'.repeat(301))]], [[item('a')], { p_title: ' ' }]]
  for (const [list, more] of wrong) await expect(create(student, 9, list, more)).rejects.toMatchObject(invalid)
})

test('an entry that meant nothing official is linked when content has it, one whose link was declined is not', async () => {
  // Neither item brings a link. Nothing official is called "newcomer" yet, so it is stored as
  // unmatched; "leaf" does exist, so leaving it unlinked counts as a choice and is stored as
  // manual.
  const book = await create(classmate, 1, [item('newcomer'), item('leaf')])
  // Both entries get progress and a mark, so that the checks below also show that those of "leaf"
  // stay where they are.
  await base.db.exec(`
    insert into user_unmatched_word_progress (user_id, user_entry_id, first_studied_at, mastery_stage, correct_count)
      select owner_id, id, now(), 'learning', 3 from user_vocabulary_entries where owner_id = '${classmate}';
    insert into user_unmatched_marks (user_id, user_entry_id, is_mastered_override, updated_at)
      select owner_id, id, true, now() from user_vocabulary_entries where owner_id = '${classmate}'`)
  // An answer as long as there can be one keeps no content out.
  const answer = `insert into user_unmatched_learning_events (event_id, user_id, user_entry_id, mode, session_id, direction, first_attempt_correct, created_at)
    select $1, owner_id, id, 'new', repeat('x', 990), repeat('x', $2), true, now() from user_vocabulary_entries where input_text = 'newcomer'`
  // Looks for the longest answer the table accepts: it starts at 990 characters and takes off ten
  // after each failed insert. The failure is turned into false, since a rejected promise would end
  // the test. The new content must then go in despite that long row.
  for (let length = 990, stored = false; !stored; length -= 10) {
    stored = await base.db.query(answer, [`long ${length}`, length]).then(
      () => true,
      () => false,
    )
  }
  // From here on "newcomer" is official content, and the entry is linked to it without the book
  // being saved again.
  await base.db.exec(`
    insert into phrases (id, phrase_key, display, normalized, meaning_zh) values ('${id(2)}', 'phr_0123456789abcdee', 'newcomer', 'newcomer', '新来的人');
    insert into content_versions values ('phrases_v6', '2')`)
  // `match_status` keeps what was true when the book was saved, and the `current_` fields tell
  // what holds now. "leaf" remains unlinked because its link was declined.
  expect((await read(classmate, book)).items).toMatchObject([
    { match_status: 'unmatched', current_matched_phrase_id: id(2), current_match_status: 'phrase' },
    { match_status: 'manual', current_matched_word_id: null },
  ])
  // What was learned and marked goes along.
  const own = async (table: string) => [...(await base.as(classmate, `select * from ${table}`))]
  expect(await own('user_phrase_progress')).toMatchObject([{ phrase_id: id(2), correct_count: 3, mastery_stage: 'learning' }])
  expect(await own('user_phrase_marks')).toMatchObject([{ phrase_id: id(2), is_mastered_override: true }])
  // A device that doesn't know the new content takes both marks back.
  await base.as(classmate, `update user_unmatched_marks set is_mastered_override = false, updated_at = now() + interval '1 second'`)
  // The write went to the old table for unmatched marks, one second newer than the first mark, and
  // still reached the mark of the phrase.
  expect(await own('user_phrase_marks')).toMatchObject([{ phrase_id: id(2), is_mastered_override: false }])
  // The update above touched the mark of "leaf" too, but as a declined link it has passed on
  // neither progress nor marks to the official word.
  expect([await own('user_word_progress'), await own('user_word_marks')]).toEqual([[], []])
  // A later test reads the whole table of unmatched progress without a filter, so rows left here
  // would show up in it.
  await base.db.exec(
    'delete from user_unmatched_word_progress; delete from user_unmatched_learning_events; delete from phrase_learning_events',
  )
})

test.each(ENTRY_LINKS)('what an entry counts for: one %s', async (_, links, contentType, contentId) => {
  // Nothing is stored for this: `jsonb_populate_record` builds both records from JSON, and columns
  // that the JSON lacks are null.
  const { rows } = await base.db.query(
    `select * from private.counts_for(jsonb_populate_record(null::user_wordbook_revision_items, $1), jsonb_populate_record(
      null::user_vocabulary_entries, $2))`,
    [
      links,
      { id: links.user_entry_id, matched_word_id: links.current_matched_word_id, matched_phrase_id: links.current_matched_phrase_id },
    ],
  )
  const columns = { word: 'word_id', phrase: 'phrase_id', unmatched: 'user_entry_id' }
  // Exactly one of the three columns is filled, the one that belongs to the content type, so an
  // entry can't count twice.
  expect(rows).toEqual([{ word_id: null, phrase_id: null, user_entry_id: null, [columns[contentType]]: contentId }])
})

test('a correction changes the text alone, and only its owner makes one', async () => {
  const book = await create(student, 20, [item('teh')])
  const [row] = (await read(student, book)).items as unknown as Answer[]
  const p_revision_item_id = row!.revision_item_id
  // The item is always the one from the first version, and the Chinese text is the same in each
  // call, so only the English differs between corrections.
  const correct = (person: string, p_display_text: string) =>
    base.call(person, 'correct_user_wordbook_item', { p_revision_item_id, p_display_text, p_meaning_zh: '这' })
  await expect(correct(classmate, 'the')).rejects.toMatchObject(refused)
  await expect(correct(student, ' ')).rejects.toMatchObject(invalid)
  await correct(student, 'the')
  const last = await correct(student, 'The')
  expect(last).toMatchObject({ display_text: 'The', meaning_zh: '这', correction_no: 2 })
  // Sending the text that already stands gives back the last correction, still number 2, rather
  // than making a third.
  expect(await correct(student, 'The')).toEqual(last)
  expect(await base.call(student, 'list_user_wordbook_item_corrections', { p_revision_item_id })).toMatchObject({
    original: { display_text: 'teh', meaning_zh: '义' },
    corrections: [{ correction_no: 1 }, { correction_no: 2, display_text: 'The' }],
  })
  // Spreading the earlier row first demands that all its other fields, such as the entry and its
  // links, are unchanged by the two corrections.
  expect((await read(student, book)).items).toMatchObject([
    {
      ...row,
      display_text: 'The',
      meaning_zh: '这',
      correction_count: 2,
      correction_id: last.correction_id,
      corrected_at: expect.any(String),
    },
  ])

  // The book was saved anew, and the device doesn't know that yet.
  await base.call(student, 'publish_personal_wordbook_revision', {
    p_request: request(21, [item('teh'), item('new')], { p_wordbook_id: book.wordbook_id }),
    p_complete_import: false,
    p_expected_revision_id: book.revision_id,
  })
  // The item named here belongs to the first version, but the correction also shows in the second,
  // where the same misspelt entry was saved again.
  await correct(student, 'the')
  expect(texts(await read(student, book))).toEqual(['the', 'new'])
})

test('a given word book is completed when all of it is learned or known, whatever day that is', async () => {
  // Two entries of one word are one thing to learn.
  const book = await createForClass(teacher, 30, [item('leave', { word_id: id(2) }), item('left', { word_id: id(2) }), item('qwx')])
  // The due date is a day after the start, and the status below must come out the same on whatever
  // later day the test runs.
  const dates = { p_start_date: '2026-01-01', p_due_date: '2026-01-02' }
  const plan = { p_revision_id: book.revision_id, p_student_ids: [student], ...dates, p_daily_new_words: 9 }
  await base.call(teacher, 'assign_teacher_wordbook', plan)
  // Reads the assignment as the teacher's dashboard shows it: status, learned, mastered and total,
  // in that order.
  const state = async () => {
    const { wordbooks } = (await base.call(teacher, 'get_teacher_content_dashboard')) as unknown as { wordbooks: Answer[] }
    const [given] = wordbooks.find(({ id }) => id === book.wordbook_id)!.assignments as unknown as Answer[]
    return [given!.status, given!.learned_count, given!.mastered_count, given!.total_count]
  }
  // The columns are listed apart from their values so that the insert below can leave just the
  // third pass open.
  const passes = 'day0_pass1_completed, day0_pass2_completed, day0_pass3_completed'
  await base.as(student, `insert into user_word_progress (user_id, word_id, ${passes}) values ($1, $2, true, true, false)`, [
    student,
    id(2),
  ])
  const entry = `select id from user_vocabulary_entries where normalized_text = 'qwx'`
  const mark = `insert into user_unmatched_marks (user_id, user_entry_id, is_mastered_override, updated_at) select $1, id, true, now() from (${entry}) e`
  await base.as(student, mark, [student])
  // Three entries make two things to learn. The entry marked as known counts as both learned and
  // mastered; the word has two of its three passes and counts as neither.
  expect(await state()).toEqual(['active', 1, 1, 2])
  await base.db.exec(`update user_word_progress set day0_pass3_completed = true where user_id = '${student}' and word_id = '${id(2)}'`)
  // The third pass makes the word learned but not mastered. Two of two are learned, and that is
  // enough to complete the assignment.
  expect(await state()).toEqual(['completed', 2, 1, 2])
  // Who knows all of it by now has nothing left to do, and is never late.
  expect(await base.call(teacher, 'assign_teacher_wordbook', plan)).toMatchObject([{ status: 'completed' }])
  // Later tests insert progress for the same student and count it, so none may be left over.
  await base.db.exec(`delete from user_word_progress where user_id = '${student}'`)
  await base.call(teacher, 'library_delete_wordbook', { p_wordbook_id: book.wordbook_id })
})

test('a large word book is given in a moment also on a new server, which knows little of its tables', async () => {
  // Returns the user CPU time, in microseconds, of the assignments alone: the clock starts after
  // the book is made and is read before it is deleted.
  const give = async (n: number, size: number, times: number) => {
    const book = await createForClass(
      teacher,
      n,
      Array.from({ length: size }, (_, i) => item(`zyx${i}`)),
    )
    const plan = { p_revision_id: book.revision_id, p_student_ids: [student], p_start_date: '2026-01-01' }
    const started = process.cpuUsage()
    for (let time = 0; time < times; time += 1) await base.call(teacher, 'assign_teacher_wordbook', plan)
    const { user } = process.cpuUsage(started)
    await base.call(teacher, 'library_delete_wordbook', { p_wordbook_id: book.wordbook_id })
    return user
  }
  // PostgreSQL may settle on one general plan for a statement after several runs. Eight rounds
  // with ten words come first, so a plan that suits only a tiny book would show in the measurement
  // below.
  await give(35, 10, 8)
  // Twenty assignments of a book of 5000 words share a budget of one and a half seconds.
  expect(await give(36, 5000, 20)).toBeLessThan(1_500_000)
})

test('a next version that was given in advance takes the place of the one before as soon as it begins', async () => {
  const book = await createForClass(teacher, 40, [item('qwx'), item('qwz')])
  const next = await base.call(teacher, 'publish_teacher_wordbook_revision', {
    ...request(41, [item('qwx')]),
    p_wordbook_id: book.wordbook_id,
  })
  // Assigning takes a revision, not a book, so both versions can be given to the same student with
  // different start dates.
  const give = (p_revision_id: unknown, p_start_date: string) =>
    base.call(teacher, 'assign_teacher_wordbook', { p_revision_id, p_student_ids: [student], p_start_date, p_daily_new_words: 9 })
  await give(book.revision_id, '2026-01-01')
  await give((next as Answer).revision_id, '2199-01-01')
  const states = async () =>
    [...(await base.as(student, 'select status from user_wordbook_assignments order by created_at'))].map(row => row.status)
  const shown = async () => {
    const rows = await base.as<Answer>(teacher, 'select wordbook from get_student_assigned_wordbook_progress($1)', [student])
    return [...new Set(rows.map(row => row.wordbook!.version_no))].sort()
  }
  expect(await states()).toEqual(['active', 'active'])
  // Version 2 starts in 2199, but the progress already lists it beside version 1.
  expect(await shown()).toEqual([1, 2])
  // Who learns the old one to its end meanwhile still gets the next one.
  await base.db.exec(`
    update user_wordbook_assignments set status = 'completed', updated_at = now() where start_date = '2026-01-01';
    insert into user_word_progress (user_id, word_id) values ('${student}', '${id(1)}')`)
  expect(await states()).toEqual(['completed', 'active'])
  // The old assignment becomes active again, with its time of change set back, and the start of
  // the next one moves from 2199 into the past. Progress is touched last, so that this write finds
  // both assignments begun.
  await base.db.exec(`
    update user_wordbook_assignments set status = 'active', updated_at = created_at where start_date = '2026-01-01';
    update user_wordbook_assignments set start_date = '2026-01-02' where start_date = '2199-01-01';
    update user_word_progress set updated_at = now() where user_id = '${student}'`)
  // Once both have begun, the older one expires and the progress shows version 2 alone.
  expect(await states()).toEqual(['expired', 'active'])
  expect(await shown()).toEqual([2])
  // The old one is given again, and once more after the next one was given in advance.
  await give(book.revision_id, '2026-01-01')
  await give((next as Answer).revision_id, '2199-01-01')
  await give(book.revision_id, '2026-01-01')
  await base.db.exec(`
    update user_wordbook_assignments set start_date = '2026-01-02' where start_date = '2199-01-01';
    update user_word_progress set updated_at = now() where user_id = '${student}'`)
  // Version 1 was given last this time, so it is the one that remains when both have begun: the
  // order of giving decides, not the version number.
  expect(await shown()).toEqual([1])
  await base.db.exec(`delete from user_word_progress where user_id = '${student}'`)
  await base.call(teacher, 'library_delete_wordbook', { p_wordbook_id: book.wordbook_id })
})

test('a teacher gives a revision to the own students, who read it until it is taken back', async () => {
  // A student can make personal books, but making one for a class is refused.
  await expect(createForClass(student, 1, [item('zyx')])).rejects.toMatchObject(refused)
  const book = await createForClass(teacher, 1, [item('leaf', { word_id: id(1) }), item('zyx')])
  // The defaults make a valid assignment, so each call below differs from it in the one field
  // under test.
  const assign = (person: string, more: object = {}) =>
    base.call(person, 'assign_teacher_wordbook', {
      p_revision_id: book.revision_id,
      p_student_ids: [student],
      p_start_date: '2026-01-01',
      p_due_date: null,
      p_daily_new_words: 9,
      ...more,
    })
  // The rival is a teacher too, but neither the book nor the student is theirs.
  await expect(assign(rival)).rejects.toMatchObject(refused)
  // One person who is not the teacher's student is enough to have the call refused, although the
  // other one would be accepted.
  await expect(assign(teacher, { p_student_ids: [student, classmate] })).rejects.toMatchObject(refused)
  await expect(assign(teacher, { p_due_date: '2025-12-31' })).rejects.toMatchObject(invalid)
  await expect(assign(teacher, { p_daily_new_words: 0 })).rejects.toMatchObject(invalid)
  const [given] = (await assign(teacher)) as unknown as Answer[]
  // Giving the same revision to the same student again changes the existing assignment, here from
  // 9 to 20 new words a day, and keeps its id.
  expect(await assign(teacher, { p_daily_new_words: 20 })).toMatchObject([{ id: given!.id, daily_new_words: 20 }])

  // What was assigned stays as it is when the book goes on.
  await base.call(teacher, 'publish_teacher_wordbook_revision', { ...request(2, [item('other')]), p_wordbook_id: book.wordbook_id })
  // Book 2 was published just before, so a request that still expects the first revision comes too
  // late.
  const outdated = { ...request(3, [item('late')]), p_wordbook_id: book.wordbook_id, p_expected_revision_id: book.revision_id }
  await expect(base.call(teacher, 'publish_teacher_wordbook_revision', outdated)).rejects.toMatchObject(conflict)
  expect(texts(await read(student, book, { p_revision_id: book.revision_id }))).toEqual(['leaf', 'zyx'])
  // The student was given one revision, not the book. Without a revision id the newest version is
  // asked for, and that was not assigned.
  await expect(read(student, book)).rejects.toMatchObject(refused)

  await base.db.exec(
    `insert into user_word_progress (user_id, word_id, first_studied_at, mastery_stage) values ('${student}', '${id(1)}', now(), 'mastered')`,
  )
  // Title and entry count are those of the newest version, while the assignment still counts the
  // two entries of version 1. The progress row has the stage mastered but no completed passes,
  // hence 0 learned and 1 mastered.
  expect(await base.call(teacher, 'get_teacher_content_dashboard')).toMatchObject({
    students: [{ id: student }],
    wordbooks: [
      {
        title: 'Book 2',
        item_count: 1,
        assignments: [{ id: given!.id, version_no: 1, status: 'active', learned_count: 0, mastered_count: 1, total_count: 2 }],
      },
    ],
  })
  // Descending order puts "word" before "unmatched", which the list of expected rows relies on.
  const learned = async (reader: string) => [
    ...(await base.as(reader, 'select * from get_student_assigned_wordbook_progress($1) order by content_type desc', [student])),
  ]
  // Each row carries the title of the version that was assigned, Book 1, and not the newer one
  // that the dashboard shows.
  const row = { student_id: student, assignment_id: given!.id, wordbook: { title: 'Book 1', version_no: 1 }, is_mastered_override: false }
  expect(await learned(teacher)).toMatchObject([
    { ...row, content_type: 'word', content_id: id(1), progress: { user_id: student, mastery_stage: 'mastered' } },
    { ...row, content_type: 'unmatched', assignment: { id: given!.id, daily_new_words: 20 }, progress: null },
  ])
  await expect(learned(rival)).rejects.toMatchObject(refused)
  // The books that the rival made in an earlier test are personal ones, and the dashboard lists
  // none of them.
  expect(await base.call(rival, 'get_teacher_content_dashboard')).toEqual({ students: [], wordbooks: [], papers: [] })
  await expect(base.call(student, 'get_teacher_content_dashboard')).rejects.toMatchObject(refused)

  const archive = (person: string) => base.call(person, 'set_user_wordbook_archived', { p_wordbook_id: book.wordbook_id, p_archived: true })
  await expect(archive(student)).rejects.toMatchObject(refused)
  // Archiving twice gives the same answer, so a repeated request does no harm.
  expect(await archive(teacher)).toEqual(await archive(teacher))
  // An archived book can't be given any more, not even to a student who already has it.
  await expect(assign(teacher)).rejects.toMatchObject(refused)

  const cancel = (person: string) => base.call(person, 'cancel_teacher_wordbook_assignment', { p_assignment_id: given!.id })
  await expect(cancel(student)).rejects.toMatchObject(refused)
  await cancel(teacher)
  expect(await cancel(teacher)).toMatchObject({ status: 'cancelled' })
  // The revision that could be read above is closed to the student as soon as the assignment is
  // cancelled.
  await expect(read(student, book, { p_revision_id: book.revision_id })).rejects.toMatchObject(refused)

  // Who has left the teacher is no longer watched.
  await base.call(student, 'unlink_teacher_student', { p_student_id: student })
  expect(await base.call(teacher, 'get_teacher_content_dashboard')).toMatchObject({ students: [], wordbooks: [{ assignments: [] }] })
})

test('a deleted book takes what was learned from it alone, and stands in no other one', async () => {
  const student = await base.person('tidy@example.com')
  const colour = item('colour', { word_id: id(3), match_status: 'exact' })
  // "only" stands in the first book alone, while "both" and the official word colour stand in the
  // two of them.
  const [book, kept] = [await create(student, 30, [item('only'), item('both'), colour]), await create(student, 31, [item('both'), colour])]
  const entries = (await read(student, book)).items as unknown as Answer[]
  // Builds one learning event of a word; without a source the event belongs to no user's book.
  const learned = (word: number, source: unknown) =>
    `insert into learning_events (event_id, user_id, word_id, mode, first_attempt_correct, created_at, source_user_wordbook_id)
      values ('e' || gen_random_uuid(), '${student}', '${id(word)}', 'new', true, now(), ${source ? `'${source}'` : 'null'});`
  // The tables are emptied first because the checks below read them without a filter. Each of the
  // three words has progress that names the book as its source, so the events and the other book
  // must decide what stays.
  await base.db.exec(`
    delete from user_word_progress; delete from learning_history_resets;
    insert into user_word_progress (user_id, word_id, first_studied_at, source_user_wordbook_id) values
      ('${student}', '${id(1)}', now(), '${book.wordbook_id}'), ('${student}', '${id(2)}', now(), '${book.wordbook_id}'),
      ('${student}', '${id(3)}', now(), '${book.wordbook_id}');
    ${learned(1, book.wordbook_id)} ${learned(2, book.wordbook_id)} ${learned(2, null)} ${learned(3, book.wordbook_id)}
    insert into user_unmatched_word_progress (user_id, user_entry_id) select '${student}', id from user_vocabulary_entries
      where id in ('${entries[0]!.user_entry_id}', '${entries[1]!.user_entry_id}')`)
  const remove = (person: string, given = book) => base.call(person, 'library_delete_wordbook', { p_wordbook_id: given.wordbook_id })
  // Deleting answers a stranger with PT403, unlike the other functions here, which use 42501.
  await expect(remove(classmate)).rejects.toMatchObject({ code: 'PT403' })
  const answer = { wordbook_id: book.wordbook_id, owner_id: student, revision_ids: [book.revision_id], cleanup_complete: true }
  expect(await remove(student)).toEqual(answer)
  // The book is gone by now, and a repeated request still gets the same full answer.
  expect(await remove(student)).toEqual(answer)

  const left = async (sql: string) => (await base.db.query<{ value: string }>(sql)).rows.map(row => row.value)
  // Word 1 was learned from the deleted book alone and goes. Word 2 also has an event without that
  // source, and word 3 still stands in the other book, so both stay.
  expect(await left('select word_id as value from user_word_progress order by 1')).toEqual([id(2), id(3)])
  // Word 2 had two events and keeps the one that did not come from the book.
  expect(await left('select word_id as value from learning_events order by 1')).toEqual([id(2), id(3)])
  expect(await left('select user_entry_id as value from user_unmatched_word_progress')).toEqual([entries[1]!.user_entry_id])
  // One row for the student, although the deletion was asked for twice.
  expect(await left('select user_id as value from learning_history_resets')).toEqual([student])
  expect(texts(await read(student, kept))).toEqual(['both', 'colour'])

  // One that grew word by word.
  await base.db.query('insert into user_wordbook_revisions (wordbook_id, version_no) select $1, n from generate_series(2, 3000) n', [
    kept.wordbook_id,
  ])
  // The first version and the 2999 added ones are all named in the answer, none cut off.
  expect((await remove(student, kept)).revision_ids).toHaveLength(3000)
})

test('what a teacher writes of a word elsewhere never reaches those who learn it, nor who reads their records', async () => {
  const teacher = await base.person('writer@example.com', 'teacher')
  const student = await base.person('reader@example.com', 'student')
  await base.db.query('insert into teacher_student_assignments (student_id, teacher_id) values ($1, $2)', [student, teacher])
  const book = await createForClass(teacher, 70, [item('zyxo', { meaning_zh: '班级的' })])
  const task = { p_student_ids: [student], p_start_date: '2026-01-01', p_due_date: null, p_daily_new_words: 9 }
  await base.call(teacher, 'assign_teacher_wordbook', { p_revision_id: book.revision_id, ...task })
  // Two private books of the same teacher hold the same English with another Chinese text. They
  // are made after the class book, so taking simply the latest text would give the wrong one.
  for (const n of [71, 72]) await create(teacher, n, [item('zyxo', { meaning_zh: '私人的' })])
  const { rows } = await base.db.query<Answer>('select user_entry_id from user_wordbook_revision_items where revision_id = $1', [
    book.revision_id,
  ])
  const [entry] = rows
  // A wrong answer, a weakness and an event give the functions below something to report for this
  // entry.
  await base.db.exec(`
    insert into user_unmatched_word_progress (user_id, user_entry_id, wrong_count, weakness_score, first_studied_at)
      values ('${student}', '${entry!.user_entry_id}', 2, 4, now());
    insert into user_unmatched_learning_events (user_id, user_entry_id, revision_id, event_id, mode, first_attempt_correct, created_at)
      values ('${student}', '${entry!.user_entry_id}', '${book.revision_id}', gen_random_uuid(), 'new', false, now())`)
  // The ids are passed as a PostgreSQL array literal, in braces.
  const unmatched = { p_student_id: student, p_entry_ids: `{${entry!.user_entry_id}}` }
  for (const [reader, name, parameters] of [
    [student, 'get_student_weak_items', { p_student_id: student }],
    [student, 'get_student_unmatched_items', unmatched],
    [await base.person('next@example.com', 'admin'), 'get_student_unmatched_items', unmatched],
    [student, 'get_word_error_summary', {}],
  ] as const) {
    const answer = JSON.stringify(await base.call(reader, name, parameters))
    // The whole answer is searched as text, so the private meaning may not appear in any field.
    // The class meaning must appear, or an empty answer would pass; the name tells which function
    // failed.
    expect([answer.includes('班级的'), answer.includes('私人的')], name).toEqual([true, false])
  }
  // What is corrected in the book that they learn does.
  const corrected = request(73, [item('zyxo', { meaning_zh: '改正的' })], { p_wordbook_id: book.wordbook_id })
  const next = await base.call(teacher, 'publish_teacher_wordbook_revision', corrected)
  await base.call(teacher, 'assign_teacher_wordbook', { p_revision_id: next.revision_id, ...task })
  expect(await base.call(student, 'get_student_unmatched_items', unmatched)).toMatchObject([{ meaning_zh: '改正的' }])
  // Until that is taken back.
  await base.db.query(`update user_wordbook_assignments set status = 'cancelled' where revision_id = $1`, [next.revision_id])
  for (const name of ['get_student_unmatched_items', 'get_student_weak_items']) {
    const parameters = name === 'get_student_weak_items' ? { p_student_id: student } : unmatched
    // With the newer assignment cancelled, the first one is what the student still learns from,
    // and its meaning returns.
    expect(await base.call(student, name, parameters), name).toMatchObject([{ meaning_zh: '班级的' }])
  }
})

test('nobody waits for the words of a book that has grown day by day', async () => {
  const teacher = await base.person('daily@example.com', 'teacher')
  const student = await base.person('diligent@example.com', 'student')
  const reader = await base.person('only-papers@example.com', 'student')
  const items = Array.from({ length: 100 }, (_, n) => item(`zyxo${n}`, { meaning_zh: '义' }))
  const book = await createForClass(teacher, 80, items)
  // Adds 199 versions with 100 entries each, 19,900 rows, and assigns them all to the student as
  // expired. The reader knows the same entries through one submitted paper. PostgreSQL runs
  // inserting statements in WITH to their end even if nothing reads them, so `entered` and `asked`
  // do fill their tables.
  await base.db.exec(`
    with versions as (
      insert into user_wordbook_revisions (wordbook_id, version_no) select '${book.wordbook_id}', n from generate_series(2, 200) n returning id
    ), entered as (
      insert into user_wordbook_revision_items (revision_id, source_order, user_entry_id, display_text, meaning_zh)
        select versions.id, source_order, user_entry_id, display_text, meaning_zh
        from versions, user_wordbook_revision_items where revision_id = '${book.revision_id}'
    )
    insert into user_wordbook_assignments (revision_id, teacher_id, student_id, start_date, daily_new_words, status)
      select id, '${teacher}', '${student}', '2026-01-01', 9, 'expired' from versions;
    with paper as (
      insert into dictation_papers (owner_id, title, direction, answer_policy) values ('${teacher}', 'P', 'en_to_zh', 'immediate') returning id
    ), asked as (
      insert into dictation_paper_items (paper_id, sort_order, prompt_text, answer_text, meaning_snapshot, user_entry_id)
        select paper.id, source_order, display_text, meaning_zh, meaning_zh, user_entry_id
        from paper, user_wordbook_revision_items where revision_id = '${book.revision_id}'
    )
    insert into dictation_assessments (paper_id, user_id, status) select id, '${reader}', 'submitted' from paper;
    insert into user_unmatched_word_progress (user_id, user_entry_id, wrong_count)
      select learner, user_entry_id, 1 from user_wordbook_revision_items, (values ('${student}'::uuid), ('${reader}')) learners (learner)
      where revision_id = '${book.revision_id}'`)
  const entries = (await read(teacher, book)).items as unknown as Answer[]
  for (const learner of [student, reader]) {
    const started = process.cpuUsage()
    // An array inside a template string is joined with commas, which inside the braces makes a
    // PostgreSQL array literal.
    const known = await base.call(learner, 'get_unmatched_learning_items', { p_entry_ids: `{${entries.map(row => row.user_entry_id)}}` })
    expect(known).toHaveLength(100)
    expect(await base.call(learner, 'get_student_weak_items', { p_student_id: learner })).toHaveLength(100)
    // Both functions together get one second of CPU time for each learner, whether the entries
    // come from many versions or from a paper.
    expect(process.cpuUsage(started).user).toBeLessThan(1_000_000)
  }
})

test('a word that is another one with its capital letters is an entry of its own', async () => {
  await base.db.exec(`
    insert into words (id, lemma, normalized_lemma) values ('${id(90)}', 'polish', 'polish'), ('${id(91)}', 'March', 'march');
    insert into wordbook_entries (wordbook_id, book_code, source_order, word_id, raw_word, raw_meaning, is_primary) values
      ('${id(1)}', 'ielts', 20, '${id(90)}', 'polish', 'v. 擦亮', true), ('${id(1)}', 'ielts', 21, '${id(91)}', 'March', 'n. 三月', true)`)
  const names = correctNames().map(({ word }) => word)
  const { rows } = await base.db.query<{ text: string }>(
    `select private.vocabulary_text(text) as text from unnest('{${names}}'::text[]) text`,
  )
  // Normalising exists twice, in SQL and in TypeScript. Both must agree on every one of these
  // names, or the app and the database would see different entries.
  expect(rows.map(({ text }) => text)).toEqual(names.map(normalizeVocabularyText))
  const given = ['Polish', 'polish', 'POLISH', 'March', 'march'].map(input_text => ({ input_text }))
  const found = (await base.call(student, 'preview_user_vocabulary_matches', { p_items: JSON.stringify(given) })) as unknown as Answer[]
  // Only a capital that sets a word apart matters: "Polish" is not polish and "march" is not
  // March, but "POLISH" in full capitals still counts as polish.
  expect(found.map(row => row.match_status)).toEqual(['unmatched', 'exact', 'exact', 'exact', 'unmatched'])
  const page = await read(
    classmate,
    await create(classmate, 200, [item('Polish'), item('polish', { word_id: id(90), match_status: 'exact' })]),
  )
  // Both texts stand in one book, and two different ids show that they were not merged.
  expect(new Set((page.items as unknown as Answer[]).map(row => row.user_entry_id)).size).toBe(2)
})

// Either side may change, not both: "zyx off" keeps its English under a new meaning, and "lokk
// zyxwards" mends its English and keeps its meaning. "go zyxing" changes both and becomes a new
// entry. A correction made in between counts as a text of the entry, unless it replaced both sides
// itself, as with "play zyx".
test('an entry is the same one in the next version as long as it keeps its English or its Chinese', async () => {
  // Splits "English = Chinese" into the two texts of an item, so that a case can be written as one
  // line.
  const entry = (text: string) => {
    const [input_text, meaning_zh] = text.split(' = ')
    return item(input_text!, { meaning_zh })
  }
  /** An entry as it was, how the teacher corrected it on the book's page, what the next version says, and whether it is the same one there. */
  const cases: [before: string, corrected: string, after: string, isSame: boolean][] = [
    ['zig a zag = 转弯', '', 'zig a zag = 转弯', true],
    ['lokk zyxwards = 朝那边看', '', 'look zyxwards = v. 朝那边看', true],
    ['zyx off = 出发', '', 'zyx off = 离开', true],
    ['zyx tehm = 照顾', '', 'zyx them = 照顾，照料', true],
    ['go zyxing = 去购物', '', 'go wvuing = 去游泳', false],
    ['hvae a zyx = 休息', 'have a zyx = 休息', 'have a zyx = 歇一会儿', true],
    ['mkae a zyx = 打赌', 'mkae a zyx = 下注', 'make a zyx = 下注', true],
    ['play zyx = 打球', 'play wvu = 下棋', 'play wvu = 下棋', false],
    ['gone zyx = 没了', '', '', false],
  ]
  const book = await createForClass(
    teacher,
    40,
    cases.map(([before]) => entry(before)),
  )
  const known = (await read(teacher, book)).items as unknown as Answer[]
  for (const [i, [, corrected]] of cases.entries()) {
    const [p_display_text, p_meaning_zh] = corrected.split(' = ')
    const correction = { p_revision_item_id: known[i]!.revision_item_id, p_display_text, p_meaning_zh }
    // An empty text means that the teacher corrected nothing; splitting it would leave the meaning
    // undefined.
    if (corrected) await base.call(teacher, 'correct_user_wordbook_item', correction)
  }
  // In another order, with new entries.
  const next = [
    'new zyx = 新的',
    ...cases
      .map(([, , after]) => after)
      .filter(Boolean)
      .toReversed(),
    'other zyx = 打球的人',
  ]
  await base.call(teacher, 'publish_teacher_wordbook_revision', request(41, next.map(entry), { p_wordbook_id: book.wordbook_id }))
  const now = (await read(teacher, book)).items as unknown as Answer[]
  const ids = now.map(row => row.user_entry_id)
  expect(new Set(ids).size).toBe(next.length)
  // The position of each old id in the new version is compared with that of its new text. "zig a
  // zag" comes first among the cases and, after the reversal and one new entry in front, is
  // expected at index 8; one that is not the same is expected nowhere, at -1.
  expect(cases.map(([before], i) => [before, ids.indexOf(known[i]!.user_entry_id)])).toEqual(
    cases.map(([before, , after, isSame]) => [before, isSame ? next.indexOf(after) : -1]),
  )

  // What was replaced comes back beside that which took its place.
  const both = [...next, 'lokk zyxwards = 朝那边看'].map(entry)
  await base.call(teacher, 'publish_teacher_wordbook_revision', request(48, both, { p_wordbook_id: book.wordbook_id }))
  const all = (await read(teacher, book)).items as unknown as Answer[]
  // Eleven entries need eleven ids: the old misspelling may not take back the id that the mended
  // text now holds.
  expect(new Set(all.map(row => row.user_entry_id)).size).toBe(both.length)

  // Two later texts of one entry: as the last version said it, and as that was corrected.
  const p_revision_item_id = all[next.indexOf('zyx them = 照顾，照料')]!.revision_item_id
  await base.call(teacher, 'correct_user_wordbook_item', { p_revision_item_id, p_display_text: 'zyx for them', p_meaning_zh: '照顾' })
  // Two entries now have a claim to one id, the text of the last version and its corrected
  // English. At most one can get it, or the ids below would be fewer than the entries.
  const again = [...next, 'zyx for them = 为他们'].map(entry)
  await base.call(teacher, 'publish_teacher_wordbook_revision', request(49, again, { p_wordbook_id: book.wordbook_id }))
  const last = (await read(teacher, book)).items as unknown as Answer[]
  expect(new Set(last.map(row => row.user_entry_id)).size).toBe(again.length)
})

test('a typing error that stands in two books is mended with what was learned of it', async () => {
  const wrong = item('laef', { meaning_zh: '叶子' })
  const [book, other] = [await createForClass(teacher, 45, [wrong]), await createForClass(teacher, 46, [wrong])]
  const next = request(47, [item('leaf', { word_id: id(1), match_status: 'exact', meaning_zh: '叶子' })], {
    p_wordbook_id: book.wordbook_id,
  })
  await base.call(teacher, 'publish_teacher_wordbook_revision', next)
  // The second book was not published again. It shares the entry "laef" with the first, so mending
  // it there links it here as well.
  expect((await read(teacher, other)).items).toMatchObject([{ current_matched_word_id: id(1) }])
})

test('what made room for an official word of the same meaning stays what it is in other books', async () => {
  const own = item('zyxny', { meaning_zh: '喜欢' })
  const book = await createForClass(teacher, 42, [own])
  const next = request(44, [item('leaf', { word_id: id(1), match_status: 'exact', meaning_zh: '喜欢' })], {
    p_wordbook_id: book.wordbook_id,
  })
  await base.call(teacher, 'publish_teacher_wordbook_revision', next)
  const later = await createForClass(teacher, 43, [own])
  // "zyxny" was replaced by a quite different word with the same Chinese, which is not the mending
  // of a typing error. The entry must not lead to leaf wherever else it is used.
  expect((await read(teacher, later)).items).toMatchObject([{ current_matched_word_id: null }])
})

test('a corrected entry stays the same in the next version, and what was learned of it goes along when that has an official link', async () => {
  await base.db.exec(`
    insert into words (id, lemma, normalized_lemma) values ('${id(80)}', 'knowledge', 'knowledge');
    insert into wordbook_entries (wordbook_id, book_code, source_order, word_id, raw_word, raw_meaning, is_primary)
      values ('${id(1)}', 'ielts', 80, '${id(80)}', 'knowledge', 'n. 知识', true)`)
  const book = await createForClass(teacher, 30, [item('knowlege', { meaning_zh: '知识' }), item('zyx')])
  const [first] = (await read(teacher, book)).items as unknown as Answer[]
  // The assignment is written directly because the student has left this teacher. Three correct
  // answers are put on the unmatched entry, to be found again on the official word at the end.
  await base.db.exec(`
    insert into user_wordbook_assignments (revision_id, teacher_id, student_id, start_date, daily_new_words)
      values ('${book.revision_id}', '${teacher}', '${student}', '2027-01-01', 5);
    insert into user_unmatched_word_progress (user_id, user_entry_id, first_studied_at, mastery_stage, correct_count)
      values ('${student}', '${first!.user_entry_id}', now(), 'learning', 3)`)
  await base.call(teacher, 'correct_user_wordbook_item', {
    p_revision_item_id: first!.revision_item_id,
    p_display_text: 'knowledge',
    p_meaning_zh: '知识；学问',
  })
  // `made` is spread last and tells what the maker knew of the book; without it no expectation is
  // sent.
  const publish = async (n: number, items: object[], made: object = {}) => {
    await base.call(teacher, 'publish_teacher_wordbook_revision', request(n, items, { p_wordbook_id: book.wordbook_id, ...made }))
    return (await read(teacher, book)).items
  }
  // Who made the next version before the correction is told so.
  const madeWith = (p_expected_corrections: number) => ({ p_expected_revision_id: book.revision_id, p_expected_corrections })
  // One correction has been made and the maker knew of none, so the version is refused even though
  // the expected revision is still the newest.
  await expect(publish(33, [item('knowlege')], madeWith(0))).rejects.toMatchObject(conflict)
  const same = { user_entry_id: first!.user_entry_id, display_text: 'knowledge' }
  // With the count right, the version is accepted. The entry is recognised by its corrected
  // English although place, capital and meaning differ, and it has no official link yet.
  expect(await publish(31, [item('zyx'), item('Knowledge')], madeWith(1))).toMatchObject([
    {},
    { ...same, display_text: 'Knowledge', match_status: 'unmatched' },
  ])
  expect(await publish(32, [item('knowledge', { word_id: id(80), match_status: 'exact' })])).toMatchObject([same])
  // The link came with the last publish, and the three correct answers of the unmatched entry now
  // stand under the official word.
  const learned = await base.as(student, `select correct_count from user_word_progress where word_id = '${id(80)}'`)
  expect([...learned]).toEqual([{ correct_count: 3 }])
  // Who learns the first version goes on with the official word.
  expect((await read(student, book, { p_revision_id: book.revision_id })).items).toMatchObject([{ current_matched_word_id: id(80) }, {}])
})
