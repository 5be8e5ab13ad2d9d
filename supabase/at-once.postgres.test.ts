/*
 * Sends database calls from several people at the same moment and checks what is stored
 * afterwards: a repeated request counts once, sums are exact, and only the refusals that a test
 * names may occur. The tests share one database, with a teacher, an administrator and eight
 * students made at the start, so many of them make new people, titles or dates for each attempt.
 * Most build a list of functions and hand it to atOnce, inside often. As call notes the name of
 * each procedure, the last test can compare them with the catalogue, and so needs the others to
 * have run before it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readLists } from '../content/scripts/books.ts'
import { seedSql } from '../content/scripts/seed.ts'
import { contentTables } from '../content/scripts/tables.ts'
import { id } from '../tests/support/ids.ts'
import { whole } from '../tests/support/whole.ts'
import { type Answer, openDatabase } from './testing.ts'

/** How often each is tried: what two connections do to each other shows only now and then. */
const ATTEMPTS = whole ? 200 : 12
/**
 * How many words the base is given; the word numbers used below stay within 1 to 40.
 */
const WORDS = 40

let base: Awaited<ReturnType<typeof openDatabase>>
let teacher: string
let admin: string
let students: string[]
/**
 * Raised before it is used and before anything is awaited, so people made at the same time still
 * get different addresses.
 */
let people = 0
/**
 * Filled by call alone; statements sent with base.as or base.db leave no name here.
 */
const called = new Set<string>()

beforeAll(async () => {
  base = await openDatabase(24)
  await base.words(WORDS)
  teacher = await base.person('teacher@example.com', 'teacher')
  admin = await base.person('admin@example.com', 'admin')
  students = await Promise.all(Array.from({ length: 8 }, () => newStudent()))
})
afterAll(() => base.db.close())

/**
 * The link to the shared teacher is written straight into the table, without an invitation, so
 * that the teacher may give work to the student at once.
 */
async function newStudent() {
  const student = await base.person(`student${++people}@example.com`, 'student')
  await base.db.query('insert into teacher_student_assignments (student_id, teacher_id) values ($1, $2)', [student, teacher])
  return student
}

const call = (person: string, name: string, parameters: Record<string, unknown> = {}) => {
  // Noted before the request goes out, so a procedure that refuses counts as tried too.
  called.add(name)
  return base.call(person, name, parameters)
}

/**
 * A function and not a promise: nothing starts while a test is still putting its list together.
 */
type Work = () => Promise<unknown>
/** Does all of it in the same moment, and gives the code of what was refused. Nothing may fail but with one of these codes. */
async function atOnce(works: Work[], ...refusals: string[]) {
  // Every work is started before any is waited for. Waiting for all to settle, also after a
  // failure, keeps stragglers from running on into the next step.
  const done = await Promise.allSettled(works.map(work => work()))
  return done.flatMap(result => {
    if (result.status === 'fulfilled') return []
    // With no refusals named, any failure fails the test, a deadlock included; an error without a
    // code is never among those named.
    if (!refusals.includes(result.reason.code)) throw result.reason
    // One code for each refused work, so the length of the result tells how many were refused.
    return result.reason.code as string
  })
}
/**
 * Attempts run one after the other and count from 1, which lets a test work out running totals
 * from the number.
 */
const often = async (work: (attempt: number) => Promise<void>) => {
  for (let attempt = 1; attempt <= ATTEMPTS; attempt += 1) await work(attempt)
}
/**
 * Gives the same function two times. An id made outside that function is shared, which makes the
 * second call a repeat of the first; an id made inside it is new each time, which makes two
 * separate requests.
 */
const twice = <T>(work: T) => [work, work]
const uuid = () => crypto.randomUUID()
const numbers = (count: number) => Array.from({ length: count }, (_, i) => i + 1)
/**
 * The first column of the first row, or undefined if no row was found.
 */
const value = async (sql: string, ...values: unknown[]) =>
  Object.values((await base.db.query<Record<string, unknown>>(sql, values)).rows[0] ?? {})[0]

/**
 * What daily reports have in common. The batch id is left to the caller, since reports with the
 * same id are taken as one.
 */
const day = { p_study_date: '2026-03-01', p_floor: {}, p_snapshot: {}, p_book_delta: {}, p_book_floor: {}, p_reset_at: null }
/**
 * Each call makes a new event id, so an event that is to be sent again must be kept and not built
 * anew. Fields in more come last and win, the word included.
 */
const event = (word: number, more: object = {}) => ({
  event_id: uuid(),
  word_id: id(word),
  mode: 'new',
  first_attempt_correct: true,
  created_at: new Date().toISOString(),
  ...more,
})
/**
 * A word past its first day with one right review and no mistakes. Its wrong_count and
 * weakness_score of 0 matter for the dictation test, where they compete with a mistake stored at
 * the same time.
 */
const progress = (word: number, more: object = {}) => ({
  word_id: id(word),
  word_key: '',
  status: 'fuzzy',
  learning_stage: 'review',
  day0_pass1_completed: true,
  day0_pass2_completed: true,
  day0_pass3_completed: true,
  review_stage: 1,
  review_correct_streak: 1,
  lapse_count: 0,
  day0_lapse_count: 0,
  relearning_step: 0,
  review_count: 1,
  correct_count: 1,
  wrong_count: 0,
  weakness_score: 0,
  mastery_stage: 'learning',
  scheduler_schema_version: 6,
  client_state_updated_at: new Date().toISOString(),
  updated_at: new Date().toISOString(),
  ...more,
})
const items = (...texts: string[]) => texts.map(text => ({ input_text: text, display_text: text, meaning_zh: '义' }))
/**
 * The request id is fixed when the object is made, so sending the object twice repeats one
 * request. The title is unique, and lets a test find the book again.
 */
const book = (texts: string[], more: object = {}) => ({
  p_request_id: uuid(),
  p_title: uuid(),
  p_description: '',
  p_source_type: 'pasted_pairs',
  p_items: items(...texts),
  ...more,
})
/**
 * The entry behind the first item of a revision, in the order of the source.
 */
const entryOf = (revision: unknown) =>
  value('select user_entry_id from user_wordbook_revision_items where revision_id = $1 order by source_order limit 1', revision)
/**
 * Makes its event id when called, so every call is an answer of its own and must be counted.
 */
const answerEntry = (student: string, entry: unknown, revision: unknown = null) =>
  call(student, 'submit_user_vocabulary_answer', {
    p_event_id: uuid(),
    p_entry_id: entry,
    p_session_id: 's',
    p_revision_id: revision,
    p_payload: { mode: 'new', direction: 'en_to_zh', first_attempt_correct: true, progress: { status: 'fuzzy', learning_stage: 'review' } },
  })
/**
 * Sends one event for each word and by default a progress row as well; an empty list for kept
 * sends the events alone. Each call is a new batch with new events, never a repeat.
 */
const sync = (student: string, words: number[], more: object = {}, kept: object[] = words.map(word => progress(word))) =>
  call(student, 'apply_learning_sync_batch', {
    p_progress: kept,
    p_events: words.map(word => event(word)),
    p_daily: { ...day, p_batch_id: uuid(), p_delta: { total_actions: words.length }, ...more },
  })

test('answers and days of a whole class, each from two devices that also repeat them', () =>
  often(async attempt => {
    // A day for each attempt, so the totals start from nothing. Days beyond the month run on into
    // the next ones: attempt 1 is 2026-01-01, attempt 32 is 2026-02-01.
    const p_study_date = new Date(Date.UTC(2026, 0, attempt)).toISOString().slice(0, 10)
    // Called with the words in both directions. Two statements that lock the same rows in opposite
    // order can wait for each other, and a deadlock would fail the test.
    const marks = (student: string, words: number[]) =>
      base.as(
        student,
        `insert into user_word_marks (user_id, word_id, updated_at) select $1, unnest($2::uuid[]), now()
          on conflict (user_id, word_id) do update set updated_at = excluded.updated_at`,
        [student, words.map(word => id(word))],
      )
    const same = numbers(10).map(word => event(word))
    await atOnce(
      students.flatMap(student => {
        // The student's id in front keeps the events of two students apart, while both directions
        // below send the same ten ids for one student.
        const own = same.map(sent => ({ ...sent, event_id: `${student}${sent.event_id}` }))
        const send = (events: object[]) => {
          const p_daily = { ...day, p_study_date, p_batch_id: uuid(), p_delta: { total_actions: 10 } }
          // Events, day and batch id are fixed by now, so the second call is a true repeat and may
          // add nothing.
          return twice(() => call(student, 'apply_learning_sync_batch', { p_progress: [], p_events: events, p_daily }))
        }
        const added = { ...day, p_study_date, p_batch_id: uuid(), p_delta: { total_actions: 1 } }
        return [
          ...send(own),
          ...send(own.toReversed()),
          ...twice(() => call(student, 'apply_study_daily_increment', added)),
          () => marks(student, numbers(10)),
          () => marks(student, numbers(10).reverse()),
        ]
      }),
    )
    const days = await base.db.query('select total_actions from study_daily where study_date = $1', [p_study_date])
    // 10 for each of the two batches and 1 for the increment make 21. Counting the repeats as well
    // would give 42.
    expect(days.rows).toEqual(students.map(() => ({ total_actions: 21 })))
    // Both batches of a student carry the same ten events, so an attempt adds 8 × 10 = 80. The
    // whole table is counted, so no earlier test may write learning events.
    expect(await value('select count(*) from learning_events')).toBe(attempt * students.length * 10)
  }))

test('answers to an own entry, and the time in its book', () =>
  often(async () => {
    const student = students[0]!
    const saved = await call(student, 'create_member_personal_wordbook', { p_request: book([`zyx${uuid()}`]) })
    const entry = await entryOf(saved.revision_id)
    // The seconds are a total so far and not an addition: calls with 1 to 5 must leave 5,
    // whichever comes last, and not their sum of 15.
    const time = (seconds: number) => () =>
      call(student, 'upsert_user_wordbook_study_time', {
        p_wordbook_id: saved.wordbook_id,
        p_study_date: day.p_study_date,
        p_study_seconds: seconds,
        p_phrase_study_seconds: 0,
      })
    await atOnce([...numbers(10).map(() => () => answerEntry(student, entry, saved.revision_id)), ...numbers(5).map(time)])
    // Ten answers with ten event ids; a smaller number would mean that one answer overwrote
    // another.
    expect(await value('select correct_count from user_unmatched_word_progress where user_entry_id = $1', entry)).toBe(10)
    expect(await value('select study_seconds from user_wordbook_study_time where wordbook_id = $1', saved.wordbook_id)).toBe(5)
  }))

test('answers of a whole-book review, while its round is opened and begun', () =>
  often(async () => {
    const student = await newStudent()
    const keys = numbers(WORDS).map(word => `word:${id(word)}`)
    // Proposes a new round id at every call, so calls at the same moment compete over which round
    // is opened.
    const prepare = () =>
      call(student, 'prepare_book_review_round', { p_scope_key: 'ielts', p_book_title: '', p_items: keys, p_round_id: uuid() })
    await atOnce([prepare, prepare, prepare])
    // Asked once more after the race, to get the round that stands and that the answers have to
    // name.
    const { round } = await prepare()
    const answers = numbers(16).map(n => {
      // A second ahead of the clock, which puts the answer after the opening of the round.
      const occurred_at = new Date(Date.now() + 1000).toISOString()
      // One event id covers five keys, so an answer is told apart by event and key together. Odd
      // numbers send the keys forwards and even ones backwards, to have the same items taken in
      // opposite order.
      const some = keys.slice(0, 5).map(content_key => ({ event_id: `${n}`, round_id: round!.id, content_key, correct: true, occurred_at }))
      return () => call(student, 'submit_book_review_answers', { p_answers: n % 2 ? some : some.toReversed() })
    })
    await atOnce([...answers, prepare, prepare])
    const { item_overrides } = (await prepare()) as unknown as { item_overrides: { answer_events: object[] }[] }
    // Each of the five items must hold all 16 answers. An answer that was stored from an outdated
    // copy of the item would drop another and leave fewer.
    expect(item_overrides.map(item => item.answer_events.length)).toEqual([16, 16, 16, 16, 16])
  }))

test('where training and reading stand', () =>
  often(async () => {
    const student = await newStudent()
    const save = (p_expected_revision: number) => () =>
      call(student, 'save_audio_training_progress', { p_kind: 'listening', p_payload: { run: uuid() }, p_expected_revision })
    // All three expect revision 0: one is stored and raises it to 1, the other two are refused.
    // The next line does the same from 1, which also shows that the revision rose by just one.
    expect(await atOnce([save(0), save(0), save(0)], 'PT409')).toHaveLength(2)
    expect(await atOnce([save(1), save(1), save(1)], 'PT409')).toHaveLength(2)
  }))

test('what is written wrong on a dictation paper becomes weak, whatever else is stored of it', () =>
  often(async attempt => {
    const p_items = numbers(6).map(n => ({ prompt_text: `${n}`, answer_text: `${n}`, word_id: id(n) }))
    const request = { p_title: 'Paper', p_direction: 'en_to_zh', p_answer_policy: 'manual', p_items, p_request_id: uuid() }
    const made: Answer[] = []
    // One request sent twice has to give one paper, and both answers must name it.
    await atOnce(twice(async () => made.push(await call(teacher, 'create_dictation_package', request))))
    const paper = { p_paper_id: made[0]!.paper_id }
    expect(made[1]!.paper_id).toBe(paper.p_paper_id)
    // New students, as many as the class has: with no progress from earlier attempts, a
    // wrong_count of exactly 1 can be expected below.
    const newcomers = await Promise.all(students.map(() => newStudent()))
    await call(teacher, 'set_dictation_answer_policy', { ...paper, p_answer_policy: 'manual' })
    // The class is given in both directions while the answers are opened, so that the calls meet
    // on the same rows. No refusal is allowed here.
    await atOnce([
      () => call(teacher, 'assign_dictation_paper', { ...paper, p_student_ids: newcomers }),
      () => call(teacher, 'assign_dictation_paper', { ...paper, p_student_ids: newcomers.toReversed() }),
      ...twice(() => call(teacher, 'open_dictation_answers', paper)),
    ])
    const rows = await base.db.query<{ id: string }>('select id from dictation_paper_items where paper_id = $1', [paper.p_paper_id])
    const said = rows.rows.map(row => ({ paper_item_id: row.id, self_correct: false, error_type: 'spelling' }))
    // For every student reading, skipping, assessing twice and a sync of the same six words run
    // together. The sync brings progress without mistakes, so it could wipe out what the
    // assessment has stored.
    await atOnce(
      newcomers.flatMap(student => [
        () => call(student, 'read_assigned_dictation_for_assessment', paper),
        () => call(student, 'resolve_dictation_access_for_assessment', { p_token: made[0]!.access_token }),
        () => call(student, 'skip_dictation_self_assessment', paper),
        ...twice(() => call(student, 'submit_dictation_self_assessment', { ...paper, p_items: said })),
        () => sync(student, numbers(6)),
      ]),
      ...['PT409', 'P0001'],
    )
    const missed = await base.db.query<{ wrong: number }>(
      'select wrong_count as wrong from user_word_progress where user_id = any ($1) and weakness_score >= 3',
      [newcomers],
    )
    // 8 students with 6 words each give 48 rows. A wrong count of 1 shows that the repeated
    // assessment counted once and that the sync didn't set it back to 0.
    expect(missed.rows).toEqual(newcomers.flatMap(() => numbers(6).map(() => ({ wrong: 1 }))))
    const [assignment] = (await base.as<{ id: string }>(teacher, 'select id from dictation_assignments where paper_id = $1', [
      paper.p_paper_id,
    ]))!
    // Every second attempt also deletes the paper, so cancelling and revoking are tried both with
    // a paper that stays and with one that may vanish; what comes too late may be refused.
    await atOnce(
      [
        ...twice(() => call(teacher, 'cancel_dictation_assignment', { p_assignment_id: assignment!.id })),
        ...twice(() => call(teacher, 'revoke_dictation_access_token', paper)),
        ...(attempt % 2 ? twice(() => call(teacher, 'delete_dictation_paper', paper)) : []),
      ],
      '42501',
    )
  }))

test('favourites, notes and their books, from the first look on', () =>
  often(async () => {
    const student = await newStudent()
    // The operation id is made at each call unless the request has one of its own. So twice around
    // a request with an id is a repeat, and around one without it two operations.
    const ask =
      (name: string, request: object, more: object = {}) =>
      () =>
        call(student, name, { ...more, p_request: { operation_id: uuid(), ...request } })
    // Four first looks at once, for an account that has just been made.
    await atOnce(numbers(4).map(() => () => call(student, 'library_list_books')))
    const books = numbers(3).map(() => uuid())
    const create = books.flatMap((book, n) => twice(ask('library_create_book', { id: book, name: `Book ${n}`, operation_id: uuid() })))
    await atOnce(create)
    const target = { content_type: 'word', target_key: 'apple' }
    await atOnce([
      ...books.flatMap(book_id => twice(ask('library_set_membership', { ...target, action: 'add', book_id, operation_id: uuid() }))),
      ask('library_import_favorites', { items: [{ ...target, target_key: 'pear' }], books: [] }),
      ...books.map(book_id => ask('library_choose_default_book', { book_id })),
      ...books.map(book => ask('library_change_book', { name: `New ${book}` }, { p_id: book })),
    ])
    const favorites = (await call(student, 'library_list_favorites')) as unknown as { items: { books: string[] }[] }
    // The apple is in all three books in spite of the doubled requests. The pear was imported
    // without naming a book and is in one.
    expect(favorites.items.map(item => item.books.length)).toEqual([3, 1])

    // All three notes start from no earlier version, and none may be refused.
    const note = (text: string) => ask('library_save_note', { ...target, text, base_version: null })
    await atOnce([note('a'), note('b'), note('c')])
    const practice = () => ask('library_save_practice', { state: {}, revision: 0 }, { p_book_id: books[0] })
    // Both saves start from revision 0, so one is refused; the reading between them may not be.
    expect(
      await atOnce([practice(), practice(), () => call(student, 'library_get_practice', { p_book_id: books[0] })], 'PT409'),
    ).toHaveLength(1)
    await atOnce([
      ...twice(ask('library_send_report', { ...target, word_text: 'apple', operation_id: uuid() })),
      ...twice(ask('library_save_settings', { rich_wordbook_prompt: 'x' })),
    ])
    const reports = await base.db.query<{ id: string }>('select id from word_error_reports where user_id = $1', [student])
    // The report was sent twice under one operation id and is stored once, while the two settings
    // requests have different ids and must both pass.
    expect(reports.rows).toHaveLength(1)
    const handled = { operation_id: uuid(), status: 'resolved' }
    await atOnce(twice(() => call(admin, 'library_handle_report', { p_author: student, p_id: reports.rows[0]!.id, p_request: handled })))
  }))

test('a word book is saved once, corrected, given to a class and deleted while all learn from it', () =>
  often(async () => {
    const texts = numbers(20).map(n => `zy${n}${uuid()}`)
    // The same texts in two books, each with a request id and title of its own.
    const [own, taught] = [book(texts), book(texts)]
    const made: Answer[] = []
    await atOnce([
      ...twice(async () => made.push(await call(teacher, 'create_member_personal_wordbook', { p_request: own }))),
      ...twice(async () => made.push(await call(teacher, 'create_and_publish_teacher_wordbook', taught))),
    ])
    // Four calls with two different requests have to give two books.
    expect(new Set(made.map(saved => saved.wordbook_id)).size).toBe(2)
    const personal = await value('select id from user_wordbooks where title = $1', own.p_title)
    const given = await value('select id from user_wordbooks where title = $1', taught.p_title)
    const current = async (wordbook: unknown) => value('select current_revision_id from user_wordbooks where id = $1', wordbook)
    const [first, before] = [await current(given), await current(personal)]
    const item = await value('select id from user_wordbook_revision_items where revision_id = $1 limit 1', first)
    const correct = (text: string) => () =>
      call(teacher, 'correct_user_wordbook_item', { p_revision_item_id: item, p_display_text: text, p_meaning_zh: '义' })
    // Built anew at each call: two different requests that expect the same revision. The first to
    // be stored replaces that revision, so the second must be refused.
    const again = () => ({ p_expected_revision_id: before, p_complete_import: false, p_request: book(texts, { p_wordbook_id: personal }) })
    const renewed = await atOnce(
      [
        ...[...twice(correct('one')), ...twice(correct('two'))],
        () => call(teacher, 'publish_personal_wordbook_revision', again()),
        () => call(teacher, 'publish_personal_wordbook_revision', again()),
        () => call(teacher, 'publish_teacher_wordbook_revision', book(texts, { p_wordbook_id: given })),
        () => call(teacher, 'library_save_document', { p_revision_id: first, p_request: { operation_id: uuid(), document: {} } }),
        () => call(teacher, 'set_user_wordbook_archived', { p_wordbook_id: personal, p_archived: false }),
      ],
      'PT409',
    )
    // The one refusal is that of the second new revision of the personal book. Corrections, the
    // other publication, the document and the archive switch all have to pass.
    expect(renewed).toHaveLength(1)

    const assign = (p_student_ids: string[]) => () =>
      call(teacher, 'assign_teacher_wordbook', { p_revision_id: first, p_student_ids, p_start_date: '2026-01-01' })
    // The revision taken before the corrections is the one given out, to the same students in both
    // directions.
    await atOnce([assign(students), assign(students.toReversed())])
    const entries = await base.db.query<{ id: string }>(
      'select user_entry_id as id from user_wordbook_revision_items where revision_id = $1',
      [first],
    )
    const learn = (student: string, n: number) => () => answerEntry(student, entries.rows[n]!.id, first)
    const assignment = await value('select id from user_wordbook_assignments where revision_id = $1 limit 1', first)
    const remove = () => call(teacher, 'library_delete_wordbook', { p_wordbook_id: given })
    const p_book_delta = { [given as string]: { study_seconds: 5 } }
    // These answers come before the deletion and may not be refused. They leave progress that the
    // deletion then meets while more answers arrive.
    await atOnce(students.flatMap(student => [learn(student, 0), learn(student, 1)]))
    // Answers, study time for the book, the end of one assignment and two deletions run together.
    // What comes after the deletion may be refused, but the deletion itself has to go through, as
    // the count below shows.
    await atOnce(
      [
        ...students.flatMap(student => [learn(student, 0), learn(student, 1), learn(student, 2)]),
        () => call(teacher, 'cancel_teacher_wordbook_assignment', { p_assignment_id: assignment }),
        ...twice(remove),
        ...students.map(
          student => () => call(student, 'apply_study_daily_increment', { ...day, p_batch_id: uuid(), p_delta: {}, p_book_delta }),
        ),
      ],
      // The assignment is gone, the history has changed.
      ...['42501', 'PT409'],
    )
    expect(await value('select count(*) from user_wordbooks where id = $1', given)).toBe(0)
    // The shared students go on sending p_reset_at as null in the next attempt and in later tests,
    // so the resets are cleared.
    await base.db.exec('delete from learning_history_resets where true')
  }))

test('an account is deleted while its devices send', () =>
  often(async () => {
    const leaving = await newStudent()
    // Gives the account a history, so that the deletion has something to remove.
    await sync(leaving, numbers(10))
    // Requests of long ago, which the next one of anybody removes.
    const old = `insert into ai_operations (user_id, id, fingerprint, day, month, started_at)
      select $1, gen_random_uuid(), repeat('a', 64), now(), now(), now() - n * interval '1 day' from generate_series(2, 40) n`
    await base.db.query(old, [leaving])
    // An AI request from start to end with an id of its own. The teacher's requests run beside
    // those of the account that leaves, as the old rows may be removed by either.
    const ask = (p_user_id: string) => async () => {
      const operation = { p_user_id, p_id: uuid() }
      const allowance = { p_allowance: 'translations', p_amount: 1 }
      await call('service', 'begin_ai_operation', { ...operation, ...allowance, p_fingerprint: 'a'.repeat(64) })
      const used = { p_input_tokens: 1, p_cached_tokens: 0, p_output_tokens: 1 }
      await call('service', 'finish_ai_operation', { ...operation, ...used, p_answer: {} })
    }
    await atOnce(twice(() => call('service', 'begin_account_deletion', { p_user_id: leaving, p_requested_by: leaving })))
    // The six syncs leave out 1 to 6 of the first words, so they overlap without starting at the
    // same row. The six at the end send events without progress and may reach the database after
    // the account is gone.
    await atOnce(
      [
        ...numbers(6).map(n => () => sync(leaving, numbers(WORDS).slice(n))),
        () => call(leaving, 'library_list_books'),
        ...[ask(teacher), ask(leaving), ask(leaving), ask(teacher)],
        ...twice(() => call('service', 'finish_account_deletion', { p_user_id: leaving })),
        ...numbers(6).map(() => () => sync(leaving, numbers(10), {}, [])),
      ],
      // Another device was faster, or nobody is there any more.
      ...['P0001', '23503'],
    )
    // A sync that is stored after the deletion would leave events that belong to nobody.
    expect(await value('select count(*) from learning_events where user_id = $1', leaving)).toBe(0)
  }))

test('a teacher deletes the own account while a paper is given to the class and assessed', () =>
  often(async () => {
    // A teacher for this attempt alone, since the shared one is needed by the other tests.
    const leaving = await base.person(`teacher${++people}@example.com`, 'teacher')
    const group = await Promise.all(numbers(4).map(() => newStudent()))
    // newStudent ties each one to the shared teacher, so the four are moved over before the paper
    // is given.
    await base.db.query('update teacher_student_assignments set teacher_id = $1 where student_id = any ($2)', [leaving, group])
    const p_items = [{ prompt_text: 'x', answer_text: 'x', word_id: id(1) }]
    const paper = { p_title: 'Paper', p_direction: 'en_to_zh', p_answer_policy: 'immediate', p_items }
    const { paper_id: p_paper_id } = await call(leaving, 'create_dictation_package', paper)
    const give = (...p_student_ids: string[]) => call(leaving, 'assign_dictation_paper', { p_paper_id, p_student_ids })
    const [first, ...others] = group
    await give(first!)
    // The first student has skipped the assessment before the race and hands it in during the
    // race, so that an assignment with a stored state is changed while its teacher goes.
    await call(first!, 'skip_dictation_self_assessment', { p_paper_id })
    const item = await value('select id from dictation_paper_items where paper_id = $1', p_paper_id)
    const said = [{ paper_item_id: item, self_correct: false, error_type: 'spelling' }]
    await call('service', 'begin_account_deletion', { p_user_id: leaving, p_requested_by: leaving })
    // Nothing is compared afterwards: the test is that each call passes or is refused with 42501.
    // A deadlock or a broken foreign key would come with another code and fail it.
    await atOnce(
      [
        ...others.map(student => () => give(student)),
        () => call(first!, 'submit_dictation_self_assessment', { p_paper_id, p_items: said }),
        () => call('service', 'finish_account_deletion', { p_user_id: leaving }),
      ],
      '42501',
    )
  }))

test('who teaches whom, and what people decide of themselves', () =>
  often(async () => {
    // Made without newStudent, since this one must start with no teacher.
    const student = await base.person(`student${++people}@example.com`, 'student')
    const rival = await base.person(`rival${people}@example.com`, 'teacher')
    const p_email = `student${people}@example.com`
    // Within the hour.
    await base.db.exec('delete from teacher_invitation_attempts')
    // Both teachers invite twice, and one invitation of each has to remain, so 2 and not 4.
    await atOnce([teacher, rival].flatMap(by => twice(() => call(by, 'invite_student', { p_email }))))
    const invitations = await base.as<{ data: { id: string } }>(
      student,
      `select data from get_teaching_relationship_rows() where kind = 'invitation'`,
    )
    expect(invitations).toHaveLength(2)
    // Both invitations are accepted twice while the student's role, consent and tasks and the
    // administrator's setting are written, which brings several procedures to the same person at
    // once.
    await atOnce([
      ...invitations.flatMap(({ data }) =>
        twice(() => call(student, 'respond_to_teacher_invitation', { p_invitation_id: data.id, p_accept: true })),
      ),
      ...twice(() => call(student, 'set_my_role', { p_role: 'student' })),
      ...twice(() => call(student, 'accept_legal_terms', { p_terms_version: '1', p_privacy_version: '1', p_cross_border_consent: true })),
      ...twice(() => call(student, 'expire_learning_tasks')),
      ...twice(() => call(admin, 'admin_set_local_ai_access', { p_user_id: student, p_allowed: true })),
    ])
    // A uuid without its hyphens has 32 characters; written twice it gives the 64 of the hash.
    const key = { p_label: 'x', p_key_hash: uuid().replaceAll('-', '').repeat(2), p_scopes: ['notes:read'], p_expires_at: null }
    const keys: Answer[] = []
    await atOnce(twice(async () => keys.push(await call(student, 'create_external_api_key', key))))
    // The same hash sent twice has to name one key and not make a second.
    expect(keys[0]!.id).toBe(keys[1]!.id)
    // The student leaves, and one teacher lets go, in the same moment. No link may be left over,
    // whichever comes first.
    await atOnce([
      ...twice(() => call(student, 'revoke_external_api_key', { p_key_id: keys[0]!.id })),
      ...twice(() => call(student, 'unlink_teacher_student', { p_student_id: student })),
      () => call(rival, 'unlink_teacher_student', { p_student_id: student }),
    ])
    expect(await value('select count(*) from teacher_student_assignments where student_id = $1', student)).toBe(0)
  }))

// Tried once, as the order is forced here and not left to chance. A transaction holds the changed
// profile until the other connection is seen waiting for it, and only then commits.
test('nobody takes a role back in the moment in which it is taken from them', async () => {
  const person = await base.person('person@example.com', 'teacher')
  const waiting = 'select from pg_locks join pg_stat_activity using (pid) where not granted and datname = current_database()'
  let asked: Promise<string>
  await base.db.transaction(async tx => {
    await tx.query(`update profiles set role = 'student' where id = $1`, [person])
    // Not awaited inside the transaction: the call waits for the row that the transaction holds,
    // so both would stand still. Success and failure are both turned into text, so that the
    // promise can't fail unheard.
    asked = call(person, 'set_my_role', { p_role: 'teacher' }).then(
      () => 'taken',
      fault => fault.code,
    )
    // Asks again until a lock is being waited for. Without this the commit could come before the
    // call has begun, and the moment in question would be missed.
    while ((await tx.query(waiting)).rows.length === 0);
  })
  // After the wait the call has to go by the new role. Going by the role it saw before would make
  // the person a teacher again.
  expect(await asked!).toBe('42501')
})

test('two administrators who take each other’s role leave one', () =>
  often(async attempt => {
    // A new pair for each attempt, since one of the two has lost the role by the end.
    const pair = await Promise.all([1, 2].map(n => base.person(`admin${attempt}-${n}@example.com`, 'admin')))
    const demote = (by: string, whom: string) => () => base.as(by, `update profiles set role = 'user' where id = $1`, [whom])
    // Each change would be allowed by itself. If both were checked before either was stored, no
    // administrator would be left of the pair, so the number that remains is what counts.
    await atOnce([demote(pair[0]!, pair[1]!), demote(pair[1]!, pair[0]!)], '42501')
    expect(await value(`select count(*) from profiles where role = 'admin' and id = any ($1)`, pair)).toBe(1)
  }))

test('what a teacher gives while a student leaves ends as well', async () => {
  const saved = await call(teacher, 'create_and_publish_teacher_wordbook', book(['zyx']))
  await often(async () => {
    // New students each time, because all six have left the teacher by the end, while the book
    // serves all attempts.
    const group = await Promise.all(numbers(6).map(() => newStudent()))
    const given = { p_revision_id: saved.revision_id, p_student_ids: group, p_start_date: '2026-01-01' }
    const task = `insert into learning_tasks (student_id, teacher_id, book_id, daily_new_words, start_date, due_date)
      select unnest($1::uuid[]), $2, id, 9, '2026-01-01', '2099-01-01' from wordbooks limit 6`
    // What is given before a student leaves has to end with the leaving, and what is given after
    // it has to be refused. An active row would mean that it slipped in between.
    await atOnce(
      [
        () => call(teacher, 'assign_teacher_wordbook', given),
        () => base.as(teacher, task, [group, teacher]),
        ...group.map(student => () => call(student, 'unlink_teacher_student', { p_student_id: student })),
      ],
      '42501',
    )
    for (const table of ['user_wordbook_assignments', 'learning_tasks']) {
      expect(await value(`select count(*) from ${table} where student_id = any ($1) and status = 'active'`, group)).toBe(0)
    }
  })
})

test('nobody uses more AI than there is, and what was used counts once', async () => {
  const provider = { p_provider: 'one', p_api_format: 'anthropic_messages', p_base_url: 'https://x.example', p_model: 'x' }
  // The provider's name becomes the scope of its budget, so that the price belongs to the provider
  // that is used.
  const { p_provider: p_scope, ...priced } = provider
  const settings = { p_enabled: true, p_is_default: true, p_daily_user_limit: 20, p_api_key: 'secret', p_clear_key: false }
  // A million for a million tokens: a token costs one.
  const price = { ...priced, p_scope, p_monthly_limit: 1e9, p_input_price: 0, p_output_price: 1_000_000 }
  await atOnce([
    ...twice(() => call(admin, 'admin_save_ai_provider_config', { ...provider, ...settings })),
    ...twice(() => call(admin, 'admin_save_ai_assistant_config', { p_enabled: true, p_daily_token_limit: 1e9 })),
  ])
  await call(admin, 'admin_save_ai_money_budget', price)
  await often(async attempt => {
    // Enough for ten more.
    await call(admin, 'admin_save_ai_money_budget', { p_scope: 'total', p_monthly_limit: (attempt - 1) * 500 + 10_000 })
    const learner = await newStudent()
    const tokens = { p_input_tokens: 0, p_output_tokens: 1000 }
    // Sends one request as far as it gets: the state if it doesn't begin, else the name of the
    // provider or the reason why there was none.
    const one = async (p_id: string) => {
      const operation = { p_user_id: learner, p_id }
      const fingerprint = { p_fingerprint: 'x'.repeat(64), p_allowance: 'translations', p_amount: 1 }
      const { state } = await call('service', 'begin_ai_operation', { ...operation, ...fingerprint })
      if ((state as unknown) !== 'begun') return state
      const relay = await call('service', 'take_ai_relay', { ...operation, ...tokens })
      return relay.provider ?? relay.reason
    }
    const ids = numbers(24).map(uuid)
    const states: unknown[] = []
    // 24 ids are sent twice each, so 48 answers come back, and a repeat may not take another
    // share.
    await atOnce(ids.flatMap(id => twice(async () => states.push(await one(id)))))
    const count = (state: string) => states.filter(found => found === state).length
    // The daily limit of 20 lets 20 ids begin. At 1000 tokens set aside for each, 10,000 lasts for
    // 10, and the other 10 meet the budget. The 4 ids over the limit are refused at both sendings,
    // which makes 8. The 20 answers left over are repeats in some other state.
    expect([count('one'), count('budget'), count('limit')]).toEqual([10, 10, 8])
    const used = { p_input_tokens: 0, p_cached_tokens: 0, p_output_tokens: 50 }
    // Settling and finishing report the same 50 tokens, finishing even twice, and all three run at
    // once for every id, also for those that got no provider.
    await atOnce(
      ids.flatMap(p_id => [
        () => call('service', 'settle_ai_relay', { p_user_id: learner, p_id, ...used }),
        ...twice(() => call('service', 'finish_ai_operation', { p_user_id: learner, p_id, p_answer: {}, ...used })),
      ]),
    )
    // 10 requests with 50 tokens used at a price of 1 make 500 an attempt: the 1000 set aside for
    // each has been replaced by what was used. After attempt 3 it is 1500.
    expect(await value(`select amount from ai_spending where scope = 'total'`)).toBe(attempt * 500)
    // The learner is new, so these are the requests begun in this attempt alone; refused ones and
    // repeats aren't among them.
    expect(await value('select used from ai_usage where user_id = $1', learner)).toBe(20)
    await atOnce(twice(() => call('service', 'begin_ai_story', { p_user_id: learner, p_level: 'beginner', p_groups: [] })))
  })
})

test('lessons, coaching, passwords and what AI clients write', () =>
  often(async () => {
    const student = await newStudent()
    const classes: unknown[] = []
    await atOnce(
      numbers(3).map(() => async () => {
        classes.push((await call('service', 'start_class', { p_teacher: teacher, p_students: [student] })).classId)
      }),
    )
    const running = await value('select id from classes where teacher_id = $1 and ended_at is null', teacher)
    // The class that is open must be one of those that the three calls gave back; which of them it
    // is doesn't matter.
    expect(classes).toContain(running)
    const lesson = { p_class: running }
    await atOnce([
      ...twice(() => call('service', 'attend_class', { ...lesson, p_user: student, p_joined: true })),
      ...twice(() => call('service', 'attend_class', { ...lesson, p_user: teacher, p_joined: true })),
    ])
    await atOnce(twice(() => call('service', 'end_class', { ...lesson, p_teacher: teacher })))

    // One receipt names both the answers and the day, so all of it is counted or none.
    const answered = (receipt: string) => ({
      receipt,
      progress: [progress(1)],
      answers: [event(1)],
      day: { id: receipt, date: day.p_study_date, delta: { total_actions: 1, new_words: 1 } },
    })
    const coach = (p_changes: object) => () => call('service', 'save_coaching', { p_teacher: teacher, p_student: student, p_changes })
    // The receipt is made before twice gets the function, so both calls carry the same one.
    await atOnce(twice(coach(answered(uuid()))))
    // One action and one new word make 2; counting the repeat would make 4.
    expect(await value('select total_actions + new_words from study_daily where user_id = $1', student)).toBe(2)

    const tries: unknown[] = []
    await atOnce(numbers(8).map(() => async () => tries.push(await call('service', 'take_password_try', { p_user_id: student }))))
    // Of eight tries at once only five are granted, so none may be granted from an outdated count.
    expect(tries.filter(Boolean)).toHaveLength(5)

    const p_key_hash = uuid().replaceAll('-', '').repeat(2)
    await call(student, 'create_external_api_key', { p_label: 'x', p_key_hash, p_scopes: ['wordbooks:write'], p_expires_at: null })
    // One operation id for all four calls, so one book is made.
    const p_request = { operationId: uuid(), title: 'Mine', entries: [{ text: 'zyx', meaning: '义' }] }
    await atOnce(numbers(4).map(() => () => call('service', 'use_tool_key', { p_key_hash, p_tool: 'create_wordbook', p_request })))
    expect(await value('select count(*) from user_wordbooks where owner_id = $1', student)).toBe(1)
  }))

test('new content comes in while a class learns', async () => {
  // The first hundred entries of each list keep the loading short enough to be repeated.
  const books = readLists().books.map(book => ({ ...book, entries: book.entries.slice(0, 100) }))
  const content = seedSql(contentTables(books))
  // Tasks, entries and books are cleared first, so that the words picked below come from the
  // content that is loaded again later.
  await base.db.exec(`delete from learning_tasks; delete from wordbook_entries; delete from wordbooks; ${content}`)
  const { rows } = await base.db.query<{ id: string }>('select word_id as id from wordbook_entries order by random() limit 200')
  let running = true
  // Goes on until the content has been loaded for the last time. Each round sends an empty report
  // and then ten words in a random order, so that the students and the loading meet the same words
  // in different orders.
  const learn = async (student: string) => {
    while (running) {
      const some = rows.toSorted(() => Math.random() - 0.5).slice(0, 10)
      await sync(student, [], { p_delta: {} }, [])
      // The word given last replaces word 1, which only fills the parameter.
      const p_events = some.map(word => event(1, { word_id: word.id }))
      await call(student, 'apply_learning_sync_batch', { p_progress: [], p_events, p_daily: { ...day, p_batch_id: uuid(), p_delta: {} } })
    }
  }
  await atOnce([
    ...students.map(student => () => learn(student)),
    async () => {
      try {
        // With 12 attempts the content is loaded 3 times, with 200 it is loaded 50 times, each
        // time in one transaction.
        for (let i = 0; i < ATTEMPTS / 4; i += 1) await base.db.exec(`begin;${content};commit`)
      } finally {
        // Also reached when loading fails; otherwise the students would never stop and atOnce
        // would wait without end.
        running = false
      }
    },
  ])
})

test('what was learned of own entries goes along when new content links them, whoever answers them or deletes them then', () =>
  often(async attempt => {
    // The uuid makes the texts new for each attempt, so no phrase of an earlier one matches them.
    const texts = numbers(5).map(n => `zy ${n} ${uuid()}`)
    const learners = await Promise.all(students.map(() => newStudent()))
    const books = await Promise.all(learners.map(student => call(student, 'create_member_personal_wordbook', { p_request: book(texts) })))
    const answers = await Promise.all(
      learners.map(async student => {
        const own = await base.db.query<{ id: string }>('select id from user_vocabulary_entries where owner_id = $1', [student])
        // Functions that can be used again: every run makes a new event id, so a second run counts
        // as a second answer.
        return own.rows.map(entry => () => answerEntry(student, entry.id))
      }),
    )
    await atOnce(answers.flat())
    // An array in a template is joined with commas, which makes these the rows of one insert.
    const phrases = texts.map(text => `(gen_random_uuid(), 'phr_' || left(md5('${text}'), 16), '${text}', '${text}')`)
    const content = `insert into phrases (id, phrase_key, display, normalized) values ${phrases};
      insert into content_versions values ('attempt ${attempt}', '1')`
    // The last four learners answer all their entries again while the phrases arrive, and the
    // first four delete their books in the same moment.
    await atOnce([
      ...answers.slice(4).flat(),
      () => base.db.exec(`begin; ${content}; commit`),
      ...learners.slice(0, 4).map((student, n) => () => call(student, 'library_delete_wordbook', { p_wordbook_id: books[n]!.wordbook_id })),
    ])
    const kept = 'select sum(correct_count) from user_phrase_progress where user_id = any ($1)'
    // 4 learners with 5 entries, each answered once before and once during the change, make 40. A
    // lower sum would mean that answers stayed behind with the entry or were lost on the way.
    expect(await value(kept, learners.slice(4))).toBe(40)
  }))

// A new procedure makes this fail until a test above calls it. PostgreSQL takes a function as
// volatile if nothing else is declared, so one that only reads belongs here too unless it is
// marked. Run alone, the test fails, as no names have been noted.
test('no procedure that writes was left out', async () => {
  const { rows } = await base.db.query<{ name: string }>(`select proname as name from pg_proc
    where pronamespace = 'public'::regnamespace and provolatile = 'v' order by 1`)
  expect(rows.map(row => row.name).filter(name => !called.has(name))).toEqual([])
})
