/*
 * Tests dictation papers from their making to the figures that a teacher sees. A paper is made
 * with create and reached by its access token through scan, or by assignment; submit then sends
 * the learner's own judgement of each item, which feeds the progress tables and the dashboard. The
 * people and the database are shared by the tests, so papers, words and progress pile up from one
 * test to the next, and some expectations depend on the order of the tests.
 */
import { beforeAll, expect, test } from 'vitest'
import { ENTRY_LINKS } from '../src/engine/entry-links.fixture.ts'
import { id } from '../tests/support/ids.ts'
import { type Answer, openDatabase } from './testing.ts'

let base: Awaited<ReturnType<typeof openDatabase>>
let student: string
let classmate: string
let stranger: string
let teacher: string
let rival: string
/**
 * PostgreSQL's codes for insufficient privilege and for an invalid parameter value; PT409 is the
 * form that PostgREST turns into HTTP status 409.
 */
const refused = { code: '42501' }
const invalid = { code: '22023' }
const conflict = { code: 'PT409' }
const HOUR = 3_600_000

beforeAll(async () => {
  base = await openDatabase()
  student = await base.person('student@example.com', 'student')
  classmate = await base.person('classmate@example.com', 'student')
  stranger = await base.person('stranger@example.com', 'student')
  teacher = await base.person('teacher@example.com', 'teacher')
  rival = await base.person('rival@example.com', 'teacher')
  // Student and classmate belong to teacher. Stranger has no teacher and rival has no students,
  // which the checks on rights below rely on.
  await base.db.exec(`
    insert into teacher_student_assignments (student_id, teacher_id) values ('${student}', '${teacher}'), ('${classmate}', '${teacher}');
    insert into words (id, lemma, normalized_lemma) values ('${id(1)}', 'leaf', 'leaf'), ('${id(2)}', 'tree', 'tree'), ('${id(4)}', 'root', 'root');
    insert into phrases (id, phrase_key, display, normalized, meaning_zh) values ('${id(3)}', 'phr_0123456789abcdee', 'take root', 'take root', '扎根')`)
})

/**
 * Tests that need an item without an official word spread this and set word_id to undefined:
 * JSON.stringify leaves such a field out, so the database never sees it.
 */
const word = (n: number) => ({
  word_id: id(n),
  prompt_text: `word ${n}`,
  answer_text: `词 ${n}`,
  meaning_snapshot: `词 ${n}`,
  display_text: '',
})
/**
 * Fields that begin with p_ go to the database function under their own names and override the
 * defaults in create; the others are translated there.
 */
interface Paper {
  items?: object[]
  policy?: string
  at?: string
  p_token_expires_at?: string
  p_source_revision_id?: Answer
  p_request_id?: string
}
const create = (person: string, { items = [word(1), word(2)], policy = 'immediate', at, ...more }: Paper = {}) =>
  base.call(person, 'create_dictation_package', {
    ...{
      p_title: '第一单元',
      p_direction: 'en_to_zh',
      p_answer_policy: policy,
      p_scheduled_open_at: at ?? null,
      p_items: JSON.stringify(items),
    },
    ...more,
  })
/**
 * The token comes only from the result of create, so a paper read from the dashboard or by
 * assignment can't be passed here.
 */
const scan = (person: string, paper: Answer) =>
  base.call(person, 'resolve_dictation_access_for_assessment', { p_token: paper.access_token })
const itemsOf = (paper: Answer) => paper.items as unknown as Answer[]
/** The error type of each item; null for a right one. */
const submit = (person: string, paper: Answer, errors: (string | null)[]) => {
  // Errors are matched to items by position. Where the list is too short the item counts as right,
  // since a missing entry is as falsy as null.
  const rows = itemsOf(paper).map(({ paper_item_id }, i) => ({ paper_item_id, self_correct: !errors[i], error_type: errors[i] }))
  return base.call(person, 'submit_dictation_self_assessment', { p_paper_id: paper.paper_id, p_items: JSON.stringify(rows) })
}
/**
 * Holds the papers that this person made, including those left by earlier tests; look for one by
 * its id or request_id rather than by position.
 */
const papers = async (person: string) => (await base.call(person, 'get_teacher_content_dashboard')).papers as unknown as Answer[]

test('answers are told when whoever made the paper has opened them, and not before', async () => {
  const soon = new Date(Date.now() + HOUR).toISOString()
  const paper = await create(teacher, { policy: 'scheduled', at: soon })
  expect(paper.access_token).toMatch(/^[0-9a-f]{64}$/)
  const closed = await scan(student, paper)
  // toEqual allows no further field, so a closed paper gives away neither its items nor its
  // paper_id.
  expect(closed).toEqual({ status: 'not_open', title: '第一单元', created_at: expect.anything(), scheduled_open_at: expect.anything() })
  // Whoever has only seen that it is closed can't assess it once it is open.
  await base.call(teacher, 'open_dictation_answers', { p_paper_id: paper.paper_id })
  // Refused although the answers are open by now: only a scan that finds the paper open gives the
  // student access, and the next line makes that scan.
  await expect(base.call(student, 'skip_dictation_self_assessment', { p_paper_id: paper.paper_id })).rejects.toMatchObject(refused)
  expect(await scan(student, paper)).toMatchObject({ status: 'open', items: [{ prompt_text: 'word 1', answer_text: '词 1' }, {}] })
  const setPolicy = (paper: Answer, policy: string, at: string | null = null) =>
    base.call(teacher, 'set_dictation_answer_policy', { p_paper_id: paper.paper_id, p_answer_policy: policy, p_scheduled_open_at: at })
  // Once opened, answers can't be closed again: going back to manual is a conflict, while
  // immediate, which keeps them open, is accepted.
  await expect(setPolicy(paper, 'manual')).rejects.toMatchObject(conflict)
  await setPolicy(paper, 'immediate')

  const manual = await create(teacher, { policy: 'manual' })
  expect((await scan(student, manual)).status).toBe('not_open')
  // A schedule needs a time; setPolicy sends null when none is given.
  await expect(setPolicy(manual, 'scheduled')).rejects.toMatchObject(invalid)
  await setPolicy(manual, 'scheduled', soon)
  expect((await scan(student, manual)).status).toBe('not_open')
  // Moves the opening time to now instead of waiting an hour. The next scan finds the paper open
  // without a further call by the teacher.
  await base.db.query(`update dictation_papers set scheduled_open_at = now() where id = $1`, [manual.paper_id])
  expect((await scan(student, manual)).status).toBe('open')
})

test('a request whose answer was lost gives the same paper again, and a code that opens it', async () => {
  const make = (person: string) => create(person, { p_request_id: id(5) })
  // The calls run one after the other, as each is awaited within the list. The request id is the
  // same three times, but it is matched per person: the teacher's second call finds the first
  // paper, while the stranger gets a new one.
  const [lost, again, other] = [await make(teacher), await make(teacher), await make(stranger)]
  expect(again).toEqual({ ...lost, access_token: expect.anything() })
  // A repeat hands out a new token rather than the first one, and the new one opens the same
  // paper.
  expect(again.access_token).not.toBe(lost.access_token)
  expect(other.paper_id).not.toBe(lost.paper_id)
  expect(await scan(student, again)).toMatchObject({ status: 'open', paper_id: lost.paper_id, items: [{}, {}] })
  // Other tests leave papers of the teacher without a request_id in the same database, hence the
  // filter.
  expect((await papers(teacher)).filter(({ request_id }) => request_id)).toHaveLength(1)
})

test('a revoked, expired or foreign code shows nothing, and nobody else has power over a paper', async () => {
  const paper = await create(teacher)
  const expired = await create(teacher, { p_token_expires_at: new Date(Date.now() - HOUR).toISOString() })
  // Looks for the token itself in the digest column. A select without columns would still return
  // an empty object for a match, so no rows means that the token isn't stored there in plain form.
  const { rows } = await base.db.query(`select from dictation_access_tokens where digest = $1`, [paper.access_token])
  expect(rows).toEqual([])
  const own = { p_paper_id: paper.paper_id }
  // The student is taught by the owner and the rival is a teacher too, but neither made the paper.
  // The student hasn't scanned it yet, so even skipping is refused.
  for (const person of [student, rival]) {
    const attempts: [string, object][] = [
      ['revoke_dictation_access_token', own],
      ['delete_dictation_paper', own],
      ['open_dictation_answers', own],
      ['set_dictation_answer_policy', { ...own, p_answer_policy: 'manual' }],
      ['assign_dictation_paper', { ...own, p_student_ids: [student] }],
      ['skip_dictation_self_assessment', own],
    ]
    for (const [name, given] of attempts) await expect(base.call(person, name, { ...given }), name).rejects.toMatchObject(refused)
    // Reading doesn't fail as the calls above do: it answers with the status invalid, the same
    // that a revoked or expired code gets.
    expect(await base.call(person, 'read_assigned_dictation_for_assessment', own)).toEqual({ status: 'invalid' })
  }
  // Has to come before the token is revoked, because this scan gives the student the access that
  // the later submit uses.
  const seen = await scan(student, paper)
  // Done twice, as revoking again must not fail. The same holds for deleting below, and for
  // revoking once the paper is gone.
  for (const _ of [1, 2]) await base.call(teacher, 'revoke_dictation_access_token', own)
  for (const dead of [paper, expired]) expect(await scan(student, dead)).toEqual({ status: 'invalid' })
  // Who had it open goes on with it.
  expect(await submit(student, seen, [null, null])).toMatchObject({ score_percent: 100 })
  for (const _ of [1, 2]) await base.call(teacher, 'delete_dictation_paper', own)
  await base.call(teacher, 'revoke_dictation_access_token', own)
  // Deleting ends what revoking left intact: the access of a student who had the paper open.
  await expect(submit(student, seen, [null, null])).rejects.toMatchObject(refused)
})

test('an assigned paper is assessed once; score, weak words and the figures of the teacher follow', async () => {
  // A word already mastered, whose state is dated an hour ahead of the database clock. The mistake
  // below has to count all the same.
  await base.db.exec(`
    insert into user_word_progress (user_id, word_id, first_studied_at, mastery_stage, status, review_correct_streak, wrong_count, review_count,
      client_state_updated_at) values ('${student}', '${id(1)}', now(), 'mastered', 'mastered', 5, 1, 9, now() + interval '1 hour')`)
  const { paper_id } = await create(teacher)
  const own = { p_paper_id: paper_id }
  const assign = (...students: string[]) => base.call(teacher, 'assign_dictation_paper', { ...own, p_student_ids: students })
  // One student who isn't the teacher's makes the whole call fail.
  await expect(assign(student, stranger)).rejects.toMatchObject(refused)
  for (const _ of [1, 2]) await assign(student, classmate)

  const paper = await base.call(student, 'read_assigned_dictation_for_assessment', own)
  await expect(submit(student, paper, ['bad', null])).rejects.toThrow()
  const half = JSON.stringify([{ paper_item_id: itemsOf(paper)[0]!.paper_item_id, self_correct: true }])
  // Nothing, one item of two, and the same item twice. The last has the right length but leaves an
  // item without judgement, so counting rows alone wouldn't catch it. Slicing takes the brackets
  // off half to join it with itself.
  for (const p_items of ['[]', half, `[${half.slice(1, -1)}, ${half.slice(1, -1)}]`]) {
    await expect(base.call(student, 'submit_dictation_self_assessment', { ...own, p_items })).rejects.toMatchObject(invalid)
  }
  // Skipping isn't final: it adds no errors to the figures, and the paper can still be submitted
  // afterwards. The other way round it is a conflict.
  await base.call(student, 'skip_dictation_self_assessment', own)
  expect(await papers(teacher)).toContainEqual(expect.objectContaining({ id: paper_id, error_distribution: [] }))

  const result = await submit(student, paper, ['forgotten', null])
  expect(result).toMatchObject({ item_count: 2, correct_count: 1, wrong_count: 1, score_percent: 50, weak_count: 1 })
  // The second submission claims that everything was right, yet the first result comes back
  // unchanged: a paper is scored once.
  expect(await submit(student, paper, [null, null])).toEqual(result)
  await expect(base.call(student, 'skip_dictation_self_assessment', own)).rejects.toMatchObject(conflict)
  expect(await base.call(student, 'read_assigned_dictation_for_assessment', own)).toMatchObject({
    items: [{ self_correct: false, error_type: 'forgotten' }, { self_correct: true }],
    assessment: { status: 'submitted', score_percent: 50 },
  })

  const progress = await base.as(student, `select *, client_state_updated_at > now() as later from user_word_progress order by word_id`)
  // One mistake takes the word from mastered back to consolidating and its streak from 5 to 0,
  // while the counts go on from 1 to 2 and from 9 to 10. The date stays ahead of the clock. Word 2
  // was right and gets no row.
  const weak = { weakness_score: 3, last_result: 'wrong', review_correct_streak: 0, mastery_stage: 'consolidating', later: true }
  expect([...progress]).toMatchObject([{ word_id: id(1), wrong_count: 2, review_count: 10, ...weak }])
  // Holds only as long as the rival has made no paper, which a later test does.
  expect(await papers(rival)).toEqual([])
  const shown = (await papers(teacher)).find(({ id }) => id === paper_id)
  expect(shown).toMatchObject({
    answers_open: true,
    active_token_count: 1,
    error_distribution: [{ error_type: 'forgotten', count: 1 }],
    wrong_items: [{ sort_order: 1, prompt_text: 'word 1', wrong_count: 1 }],
  })
  // Keyed by student, since the order of the assignments isn't part of what is checked.
  const states = Object.fromEntries((shown!.assignments as unknown as Answer[]).map(row => [row.student_id, row]))
  expect(states).toMatchObject({ [student]: { status: 'completed', score_percent: 50 }, [classmate]: { status: 'assigned' } })

  await base.call(teacher, 'cancel_dictation_assignment', { p_assignment_id: states[classmate]!.id })
  expect(await base.call(classmate, 'read_assigned_dictation_for_assessment', own)).toEqual({ status: 'invalid' })

  // Who gets it again counts once.
  await base.call(teacher, 'cancel_dictation_assignment', { p_assignment_id: states[student]!.id })
  // Assigning again after a cancellation brings back the one assignment as completed, with no
  // second row and no new attempt. Both lists are sorted before they are compared.
  await assign(student)
  const again = (await papers(teacher)).find(({ id }) => id === paper_id)!.assignments as unknown as Answer[]
  expect(again.map(({ student_id, status }) => [student_id, status]).sort()).toEqual(
    [
      [student, 'completed'],
      [classmate, 'cancelled'],
    ].sort(),
  )
})

test('what is missed counts for the official word or phrase that the entry is linked to, with all that was learned of it', async () => {
  const learner = await base.person('learner@example.com', 'student')
  await base.db.exec(`insert into phrases (id, phrase_key, display, normalized, meaning_zh)
    values ('${id(1)}', 'phr_0123456789abcdef', 'look up', 'look up', '查找')`)
  const items = [
    { input_text: 'leaf', meaning_zh: '叶子', word_id: id(1), match_status: 'exact' },
    { input_text: 'look up', meaning_zh: '查找', phrase_id: id(1), match_status: 'phrase' },
    { input_text: 'later', meaning_zh: '以后' },
  ]
  const p_request = { p_request_id: 'own', p_title: '词书', p_source_type: 'pasted_pairs', p_items: items }
  const { revision_id } = await base.call(learner, 'create_member_personal_wordbook', { p_request })
  // Ordered as in the book, so that the entries, and the errors given by position later, line up
  // with items.
  const { rows } = await base.db.query<{ id: string }>(
    'select user_entry_id as id from user_wordbook_revision_items where revision_id = $1 order by source_order',
    [revision_id],
  )
  const entries = rows.map(({ id: user_entry_id }) => ({ ...word(1), word_id: undefined, user_entry_id }))
  // Changes things after the book was made: its third entry, unmatched until now and already
  // missed twice, is linked to an official word, while the book's revision isn't touched. The
  // phrase is marked as known.
  await base.db.exec(`
    insert into words (id, lemma, normalized_lemma) values ('${id(3)}', 'later', 'later');
    insert into user_unmatched_word_progress (user_id, user_entry_id, wrong_count, first_studied_at) values ('${learner}', '${rows[2]!.id}', 2, now());
    update user_vocabulary_entries set matched_word_id = '${id(3)}', match_status = 'exact' where id = '${rows[2]!.id}';
    insert into user_phrase_marks (user_id, phrase_id, is_mastered_override, updated_at) values ('${learner}', '${id(1)}', true, now())`)

  // The phrase is asked for twice, once through its entry and once directly.
  const paper = await create(learner, {
    items: [...entries, { ...word(1), word_id: undefined, phrase_id: id(1) }],
    p_source_revision_id: revision_id,
  })
  // Three items are wrong but only two are weak, because the phrase is marked as known. Its direct
  // item is judged right, which doesn't take away the mistake made through the entry.
  const result = await submit(learner, await scan(learner, paper), ['spelling', 'spelling', 'spelling', null])
  expect(result).toMatchObject({ wrong_count: 3, weak_count: 2 })
  const missed = (table: string) => base.as(learner, `select * from ${table} order by wrong_count`)
  // Word 3 has 3 mistakes: the 2 from when its entry was unmatched and the one just made. The old
  // row stays and points to the word it was merged into.
  expect([...(await missed('user_word_progress'))]).toMatchObject([
    { word_id: id(1), wrong_count: 1 },
    { word_id: id(3), wrong_count: 3 },
  ])
  expect([...(await missed('user_phrase_progress'))]).toMatchObject([{ phrase_id: id(1), wrong_count: 1 }])
  expect([...(await missed('user_unmatched_word_progress'))]).toMatchObject([{ merged_to_word_id: id(3) }])
})

test.each(ENTRY_LINKS)(
  'a paper that names no word book asks for what the entry counts for: one %s',
  async (name, links, type, contentId) => {
    // A learner for each case, so the progress tables read at the end hold nothing from the other
    // cases.
    const learner = await base.person(`${name}@example.com`, 'student')
    const p_request = { p_request_id: name, p_title: '词书', p_items: [{ input_text: 'wugless', meaning_zh: '无词' }] }
    const { revision_id } = await base.call(learner, 'create_member_personal_wordbook', { p_request })
    // The links are set in two places, here on the item in the book's revision and below on the
    // entry itself. The fixture can make the two differ.
    const { rows } = await base.db.query<{ entry: string }>(
      `update user_wordbook_revision_items set matched_word_id = $2, matched_phrase_id = $3, match_status = $4 where revision_id = $1
     returning user_entry_id as entry`,
      [revision_id, links.matched_word_id, links.matched_phrase_id, links.match_status],
    )
    const { entry } = rows[0]!
    await base.db.query('update user_vocabulary_entries set matched_word_id = $2, matched_phrase_id = $3 where id = $1', [
      entry,
      links.current_matched_word_id,
      links.current_matched_phrase_id,
    ])
    const paper = await create(learner, { items: [{ ...word(1), word_id: undefined, user_entry_id: entry }] })
    await submit(learner, await scan(learner, paper), ['spelling'])
    // Reads the three progress tables together: the mistake must land in exactly one of them, and
    // for an unmatched entry under the id of the entry itself.
    const missed = await base.as(
      learner,
      `select 'word' as type, word_id as id from user_word_progress union all select 'phrase', phrase_id from user_phrase_progress
     union all select 'unmatched', user_entry_id from user_unmatched_word_progress`,
    )
    expect([...missed]).toEqual([{ type, id: type === 'unmatched' ? entry : contentId }])
  },
)

test('an entry of a word book that was written wrong can be learned, and nobody takes entries that they may not read', async () => {
  const book = await base.call(teacher, 'create_and_publish_teacher_wordbook', {
    p_request_id: 'r',
    p_title: '词书',
    p_description: '',
    p_source_type: 'pasted_pairs',
    p_items: JSON.stringify([{ input_text: 'zyxen', display_text: 'zyxen', meaning_zh: '某物' }]),
  })
  // Found by its text, which works only here: the teacher's personal books below use the same text
  // again.
  const { rows } = await base.db.query<{ id: string }>(`select id from user_vocabulary_entries where input_text = 'zyxen'`)
  const user_entry_id = rows[0]!.id
  const items = [{ ...word(1), word_id: undefined, user_entry_id }]
  // A favourite whose word book is gone, or is no longer theirs to read, stays on the paper as a text.
  const gone = await scan(student, await create(rival, { items: [...items, { ...items[0], user_entry_id: id(9) }] }))
  // The rival may not read the first entry, and no entry was made with the second id. Both items
  // keep their texts but lose the link, so a mistake in them is counted and makes nothing weak.
  expect(itemsOf(gone).map(({ user_entry_id }) => user_entry_id)).toEqual([null, null])
  expect(await submit(student, gone, ['spelling', null])).toMatchObject({ wrong_count: 1, weak_count: 0 })
  // An official word that doesn't exist is an error, unlike an entry that can't be read.
  await expect(create(teacher, { items: [{ ...word(1), word_id: id(9) }] })).rejects.toMatchObject(invalid)

  // What the teacher writes of it elsewhere is nothing to whoever was asked for it.
  for (const p_request_id of ['r2', 'r3']) {
    const p_items = [{ input_text: 'zyxen', meaning_zh: '私人的' }]
    await base.call(teacher, 'create_member_personal_wordbook', { p_request: { p_request_id, p_title: p_request_id, p_items } })
  }

  const paper = await create(teacher, { items, p_source_revision_id: book.revision_id })
  const read = () => base.call(student, 'get_unmatched_learning_items', { p_entry_ids: [user_entry_id] })
  const seen = await scan(student, paper)
  // Seeing the paper isn't enough to read the entry; a submitted mistake is what makes it the
  // student's to learn.
  expect(await read()).toEqual([])
  await submit(student, seen, ['spelling'])
  // Also once the word book has grown.
  await base.call(teacher, 'publish_teacher_wordbook_revision', {
    p_wordbook_id: book.wordbook_id,
    p_request_id: 'r4',
    p_title: '词书',
    p_description: '',
    p_source_type: 'pasted_pairs',
    p_items: JSON.stringify(['zyxen', 'zyxer'].map(input_text => ({ input_text, meaning_zh: '某物' }))),
  })
  // The meaning is still the one from the teacher's word book, not the private one that the
  // teacher gave the same text elsewhere.
  expect(await read()).toMatchObject([{ user_entry_id, display_text: 'zyxen', meaning_zh: '某物' }])
  expect(JSON.stringify(await base.call(student, 'get_student_weak_items', { p_student_id: student }))).not.toContain('私人的')
  const asTaught = { p_student_id: student, p_entry_ids: [user_entry_id] }
  expect(await base.call(teacher, 'get_student_unmatched_items', asTaught)).toEqual(await read())
  // Whoever knows its id can say that an official word came from it.
  const claim = 'insert into user_word_progress (user_id, word_id, source_user_entry_id) values ($1, $2, $3)'
  // The insert itself is allowed, as it is the classmate's own row. Naming the entry as its source
  // must not open the entry, so both reads that follow stay empty.
  await base.as(classmate, claim, [classmate, id(1), user_entry_id])
  expect(await base.call(classmate, 'get_student_unmatched_items', { ...asTaught, p_student_id: classmate })).toEqual([])
  expect(await base.call(classmate, 'get_unmatched_learning_items', { p_entry_ids: [user_entry_id] })).toEqual([])
  // What was learned of it before doesn't outweigh the next mistake.
  await submit(student, await scan(student, await create(teacher, { items, p_source_revision_id: book.revision_id })), ['spelling'])
  const [progress] = await base.as(student, 'select user_entry_id, weakness_score from user_unmatched_word_progress')
  expect(progress).toEqual({ user_entry_id, weakness_score: 5 })

  // What its learner marks as known isn't among the weak words.
  await base.db.exec(`insert into user_unmatched_marks (user_id, user_entry_id, is_mastered_override, updated_at)
    values ('${student}', '${user_entry_id}', true, now())`)
  // This paper was submitted before, so the call asks for its result again: the mistake still
  // counts, but the mark keeps weak_count at 0.
  expect(await submit(student, seen, ['spelling'])).toMatchObject({ wrong_count: 1, weak_count: 0 })

  // The student's next teacher asks for it as well.
  await base.db.exec(`update teacher_student_assignments set teacher_id = '${rival}' where student_id = '${student}'`)
  // The check is that the call succeeds. The student now belongs to the rival in the shared
  // database, so a test that needs the old teacher has to run before this one.
  await create(rival, { items })
})
