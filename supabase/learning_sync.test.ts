/*
 * Checks the database functions that store learning progress, events, daily counts and answers to
 * own entries. The tests share one database and one learner, filled by beforeAll, and run in
 * order, so what one leaves behind is there for the next. progress, event and day build rows from
 * defaults that a test overrides, sync sends them as one batch, and stored reads a word's row
 * back. Expected failures are told apart by their error code.
 */
import { beforeAll, expect, test } from 'vitest'
import { id } from '../tests/support/ids.ts'
import { type Answer, openDatabase } from './testing.ts'

let base: Awaited<ReturnType<typeof openDatabase>>
let learner: string
/**
 * ISO times need two digits for the hour: at(9) is 2026-03-01T09:00:00.000Z.
 */
const at = (hour: number) => `2026-03-01T${String(hour).padStart(2, '0')}:00:00.000Z`

// Words 1 to 1000 are created, which lets 5000 stand for a missing word. The book, its revision
// and the entry come before the item, which refers to them.
beforeAll(async () => {
  base = await openDatabase()
  learner = await base.person('learner@example.com', 'student')
  await base.db.exec(`
    insert into words (id, lemma, normalized_lemma)
      select ('00000000-0000-4000-8000-' || lpad(n::text, 12, '0'))::uuid, 'Word' || n, 'word' || n from generate_series(1, 1000) n;
    insert into user_wordbooks (id, owner_id, title) values ('${id(1)}', '${learner}', 'Mine');
    insert into user_wordbook_revisions (id, wordbook_id, version_no) values ('${id(1)}', '${id(1)}', 1);
    insert into user_vocabulary_entries (id, owner_id, input_text, normalized_text) values ('${id(1)}', '${learner}', 'xyz', 'xyz');
    insert into user_wordbook_revision_items (id, revision_id, source_order, user_entry_id, display_text)
      values ('${id(1)}', '${id(1)}', 1, '${id(1)}', 'xyz')`)
})

/** A progress row in the columns that devices send. */
const progress = (word: number, clock: string, more = {}) => ({
  word_id: id(word),
  word_key: '',
  status: 'fuzzy',
  book_id: null,
  source_user_entry_id: null,
  source_user_wordbook_id: null,
  source_revision_id: null,
  source_revision_item_id: null,
  learning_stage: 'review',
  day0_pass1_completed: true,
  day0_pass2_completed: true,
  day0_pass3_completed: true,
  review_stage: 1,
  review_correct_streak: 1,
  lapse_count: 0,
  day0_lapse_count: 0,
  relearning_step: 0,
  actual_reviewed_at: clock,
  last_result: 'correct',
  last_direction: 'en_to_zh',
  next_due_at: null,
  mastery_stage: 'consolidating',
  scheduler_schema_version: 6,
  review_count: 4,
  correct_count: 3,
  wrong_count: 1,
  weakness_score: 0,
  last_weak_reason: null,
  last_weak_event_at: null,
  weak_entered_at: null,
  first_studied_at: clock,
  last_reviewed_at: clock,
  next_review_at: null,
  client_state_updated_at: clock,
  updated_at: clock,
  ...more,
})
const event = (name: string, word: number, more = {}) => ({
  event_id: name,
  word_id: id(word),
  mode: 'new',
  first_attempt_correct: true,
  created_at: at(9),
  ...more,
})

/**
 * Counts up so that each call of day() makes a new batch. A test that wants to repeat a batch
 * keeps the object and sends it again.
 */
let batches = 0
const day = (more = {}) => ({
  p_batch_id: `batch-${++batches}`,
  p_study_date: '2026-03-01',
  p_delta: {},
  p_floor: {},
  p_snapshot: {},
  p_book_delta: {},
  p_book_floor: {},
  p_reset_at: null,
  ...more,
})
/**
 * The default daily is built anew at each call, so a sync without one gets a fresh batch id.
 */
const sync = (rows: object[], events: object[], daily: object = day()) =>
  base.call(learner, 'apply_learning_sync_batch', { p_progress: rows, p_events: events, p_daily: daily })
/**
 * Gives undefined when the word has no row. fresh shows that updated_at comes from the server's
 * clock, as the rows sent carry the fixed times of at().
 */
const stored = async (word: number) =>
  (
    await base.as<Answer>(learner, "select *, updated_at > now() - interval '1 hour' as fresh from user_word_progress where word_id = $1", [
      id(word),
    ])
  )[0]

test('progress that does not know the stored state is passed over, alone and with a whole batch', async () => {
  const ms = (hour: number) => Date.parse(at(hour))
  // The steps build on one another, and kept is the stage expected after each. A state gets in if
  // its clocks hold the stored one: 12 with [9] fails against the stored 10 although it is later,
  // while 11 with [9, 10] passes. The second 10 has the clock of the stored state itself, so its
  // stage 3 is taken.
  const cases: [hour: number, built_on: number[] | null, stage: number, kept: number][] = [
    [10, [], 2, 2],
    [9, [], 5, 2],
    // Sent twice.
    [10, [], 3, 3],
    [12, [9], 5, 3],
    [11, [9, 10], 4, 4],
    // It doesn't tell.
    [12, null, 6, 4],
  ]
  for (const [hour, builtOn, review_stage, kept] of cases) {
    // An empty list is truthy and still gives the state's own clock; null stays null and tells
    // nothing.
    const state_clocks = builtOn && [...builtOn, hour].map(ms)
    const sent = sync([progress(1, at(hour), { review_stage, state_clocks })], [event(`built${hour}`, 1)])
    // The two agree in just the steps that must be accepted. The others have to fail with P0001,
    // the code of a plain raise exception.
    if (review_stage === kept) await sent
    else await expect(sent).rejects.toMatchObject({ code: 'P0001' })
    expect(await stored(1), `${hour} ${review_stage}`).toMatchObject({ review_stage: kept, word_key: 'word1', fresh: true })
  }
  // The separate write follows the same rule, and only reaches the learner's own rows.
  const write = `insert into user_word_progress (user_id, word_id, review_stage, client_state_updated_at) values ($1, $2, 0, $3)
    on conflict (user_id, word_id) do update set review_stage = excluded.review_stage, client_state_updated_at = excluded.client_state_updated_at`
  // Neither write carries state_clocks, so both are passed over without an error, even the later
  // one at 13, and the stage stays 4.
  await base.as(learner, write, [learner, id(1), at(8)])
  await base.as(learner, write, [learner, id(1), at(13)])
  expect(await stored(1)).toMatchObject({ review_stage: 4 })
  const other = await base.person('other@example.com')
  // 42501 is insufficient privilege: a newer time doesn't help somebody else to write the
  // learner's row.
  await expect(base.as(other, write, [learner, id(1), at(13)])).rejects.toMatchObject({ code: '42501' })
})

test('a batch is applied whole, once, or not at all', async () => {
  // Kept in a variable, so that the second sync repeats its batch id.
  const daily = day({ p_delta: { total_actions: 2 } })
  // Date.now() is far too large for a response time, and the batch still has to go through.
  const first = await sync([progress(2, at(10))], [event('a', 2), event('b', 2, { response_time_ms: Date.now() })], daily)
  expect(first.daily).toMatchObject({ user_id: learner, study_date: '2026-03-01', total_actions: 2 })
  // The answer was lost: the device sends it again, with what came since.
  const again = await sync(
    [progress(2, at(11), { state_clocks: [10, 11].map(hour => Date.parse(at(hour))) }), progress(3, at(11))],
    [event('b', 2), event('c', 3)],
    daily,
  )
  // Still 2 and not 4: the counts of a known batch aren't added again, yet the new progress and
  // event c that came with it are stored.
  expect(again.daily.total_actions).toBe(2)
  expect(await stored(3)).toMatchObject({ user_id: learner })
  // Names of one letter leave out the events of the test before, which begin with built.
  const events = await base.as(learner, 'select event_id, user_id from learning_events where length(event_id) = 1 order by event_id')
  expect([...events]).toEqual(['a', 'b', 'c'].map(event_id => ({ event_id, user_id: learner })))

  // The event breaks a foreign key (23503), as there is no word 5000. The progress of word 4 and
  // the 7 actions must vanish with it.
  await expect(sync([progress(4, at(10))], [event('d', 5000)], day({ p_delta: { total_actions: 7 } }))).rejects.toMatchObject({
    code: '23503',
  })
  expect(await stored(4)).toBeUndefined()
  // The failed batch left nothing: the name d can be used, and the total is 2 rather than 9.
  expect((await sync([], [event('d', 4)])).daily.total_actions).toBe(2)
  // 22023 is an invalid parameter value: 101 progress rows are too many for one batch.
  await expect(sync(Array(101).fill(progress(4, at(10))), [])).rejects.toMatchObject({ code: '22023' })
})

test('days add up over devices', async () => {
  // Another day than the tests above use, so that their counts don't mix in.
  const send = (more: object) => base.call(learner, 'apply_study_daily_increment', day({ p_study_date: '2026-03-02', ...more }))
  // Each result starts from the one before. Seconds go from 60 to 60 + 30 = 90. A floor is applied
  // before the delta: 90 is lifted to 200 and then 5 added, which gives 205, where the other order
  // would give 200. The -50 takes nothing away, and 1e12 is cut to 1e8.
  const steps: [sent: object, daily: object][] = [
    [
      {
        p_delta: { study_seconds: 60, total_actions: 5 },
        p_snapshot: { new_words: 3, target_new: 20, mastered_words: 8, updated_at: at(12) },
      },
      { study_seconds: 60, total_actions: 5, new_words: 3, target_new: 20, mastered_words: 8 },
    ],
    // Another device with an older view of the day: its counts add, its states don't replace newer ones.
    [
      {
        p_delta: { study_seconds: 30 },
        p_snapshot: { new_words: 2, reviewed_words: 4, target_new: 10, mastered_words: 1, updated_at: at(11) },
      },
      { study_seconds: 90, total_actions: 5, new_words: 3, reviewed_words: 4, target_new: 20, mastered_words: 8 },
    ],
    // A plan stands until a later one, whoever goes on learning without knowing of it.
    [{ p_snapshot: { target_new: 40, planned_at: at(9), updated_at: at(9) } }, { target_new: 40, mastered_words: 8 }],
    [{ p_snapshot: { target_new: 20, mastered_words: 9, updated_at: at(13) } }, { target_new: 40, mastered_words: 9 }],
    // A floor lifts the day once, a lower one changes nothing.
    [
      { p_delta: { study_seconds: 5 }, p_floor: { study_seconds: 200, total_actions: 1 } },
      { study_seconds: 205, total_actions: 5 },
    ],
    [{ p_floor: { study_seconds: 100 }, p_delta: { study_seconds: -50 } }, { study_seconds: 205 }],
    [{ p_delta: { wrong_answers: 1e12 } }, { wrong_answers: 1e8 }],
  ]
  // One after the other, because the sums depend on the order.
  for (const [sent, daily] of steps) expect((await send(sent)).daily, JSON.stringify(sent)).toMatchObject(daily)

  const books = {
    p_book_delta: { [id(1)]: { study_seconds: 40 }, [id(9)]: { study_seconds: 1 } },
    p_book_floor: { [id(1)]: { study_seconds: 10 } },
  }
  // The floor of 10 comes first, then 40 is added. Book 9 doesn't exist and is skipped without
  // failing the rest.
  expect((await send(books)).book_times).toEqual([{ wordbook_id: id(1), study_seconds: 50, phrase_study_seconds: 0 }])
  // Sent as a new batch, so it counts again: the floor is already passed, and 50 + 40 = 90.
  expect((await send(books)).book_times).toEqual([{ wordbook_id: id(1), study_seconds: 90, phrase_study_seconds: 0 }])

  const known = { p_study_date: '2026-03-02', p_study_seconds: 70, p_phrase_study_seconds: 5 }
  const keep = (book: number) => base.call(learner, 'upsert_user_wordbook_study_time', { p_wordbook_id: id(book), ...known })
  // The larger value stands for each figure: 90 against 70, and 5 against 0.
  expect(await keep(1)).toMatchObject({ study_seconds: 90, phrase_study_seconds: 5 })
  expect(await keep(9)).toBeNull()
})

test('counts from before a history reset are refused until the device knows it', async () => {
  expect(await base.call(learner, 'get_learning_history_reset')).toEqual({ reset_at: null })
  const reset = (time: string) =>
    base.db.query('insert into learning_history_resets values ($1, $2) on conflict (user_id) do update set reset_at = excluded.reset_at', [
      learner,
      time,
    ])
  await reset('2026-03-03T10:00:00.123456Z')
  // The earlier reset must not replace the later one, although the statement asks for it.
  await reset('2026-03-02T10:00:00Z')
  const { reset_at } = await base.call(learner, 'get_learning_history_reset')
  // A Date holds milliseconds, so the last 456 microseconds are lost to a device that goes through
  // one.
  expect(new Date(String(reset_at)).toISOString()).toBe('2026-03-03T10:00:00.123Z')

  // Knowing of no reset and knowing an older time are both too little.
  for (const p_reset_at of [null, at(1)]) {
    await expect(sync([progress(9, at(10))], [], day({ p_reset_at }))).rejects.toMatchObject({ code: 'PT409' })
  }
  expect(await stored(9)).toBeUndefined()
  // The time cut to milliseconds has to count as knowing the reset; an exact comparison with
  // .123456 would go on refusing this device.
  await sync([progress(9, at(10))], [], day({ p_reset_at: '2026-03-03T10:00:00.123Z' }))
  expect(await stored(9)).toBeDefined()
  // The batches of the later tests send a null p_reset_at and would be refused while a reset
  // stands.
  await base.db.exec('delete from learning_history_resets')
})

test('a progress row whose source was deleted tells which, in the words that devices look for', async () => {
  const gone = id(77)
  const columns = ['source_user_entry_id', 'source_user_wordbook_id', 'source_revision_id', 'source_revision_item_id']
  for (const column of columns) {
    // The error is caught as a value, so that several of its fields can be checked. Had the call
    // succeeded, its result would fail the next line.
    const fault = await sync([progress(5, at(10), { source_revision_id: id(1), [column]: gone })], []).catch(error => error)
    expect(fault).toMatchObject({ code: '23503', detail: expect.stringMatching(`^Key \\(${column}\\)=\\(${gone}\\) is not present`) })
    expect(fault.message).toContain(`user_word_progress_${column}_fkey`)
  }
  // The sources of stored progress may go, a whole word book at once: the progress stays, and other devices learn of it.
  const sources = Object.fromEntries(columns.map(column => [column, id(1)]))
  await sync([progress(5, at(10), sources)], [])
  const before = await stored(5)
  // The book's revision and item go with it, so three of the columns become null. The entry isn't
  // deleted, and its column keeps the id.
  await base.db.exec('delete from user_wordbooks; delete from learning_history_resets')
  const after = await stored(5)
  expect(after).toMatchObject({ ...Object.fromEntries(columns.map(column => [column, null])), source_user_entry_id: id(1) })
  expect(after.updated_at > before.updated_at).toBe(true)
})

test('changes never share a time, so that pages can follow it', async () => {
  // A single statement writes hundreds of rows, for which now() would give one and the same time.
  // A page that goes on after the last updated_at it has seen would then skip rows that share it.
  await base.as(learner, `insert into user_word_progress (user_id, word_id) select '${learner}', id from words on conflict do nothing`)
  const [row] = await base.as(learner, 'select count(*) = count(distinct updated_at) as distinct from user_word_progress')
  expect(row).toEqual({ distinct: true })
})

test('answers to an own entry move to the official word that matches it later', async () => {
  // The entry's text normalizes to word50, like official word 50, but the two aren't linked until
  // matched_word_id is set below.
  const entry = id(50)
  await base.db.exec(
    `insert into user_vocabulary_entries (id, owner_id, input_text, normalized_text) values ('${entry}', '${learner}', 'Word50', 'word50')`,
  )
  // Sends one answer with the state that the device worked out from it. The name is the event's
  // id, so the same name means the same answer; state adds or replaces fields of the progress.
  const answer = (name: string, hour: number, correct: boolean, state: object) =>
    base.call(learner, 'submit_user_vocabulary_answer', {
      p_event_id: name,
      p_entry_id: entry,
      p_session_id: 's',
      p_payload: {
        mode: 'new',
        direction: 'en_to_zh',
        first_attempt_correct: correct,
        response_time_ms: 900.5,
        event_created_at: at(hour),
        progress: {
          status: 'fuzzy',
          learning_stage: 'review',
          mastery_stage: 'learning',
          first_studied_at: at(8),
          updated_at: at(hour),
          ...state,
        },
      },
    })
  expect(await answer('u1', 8, false, { lapse_increment: 1, review_stage: 1 })).toMatchObject({
    route: 'unmatched',
    progress: { wrong_count: 1, correct_count: 0, lapse_count: 1, review_stage: 1, last_result: 'wrong' },
  })
  // From a device that didn't know of it: not counted, until it is given on top of that.
  expect(await answer('u2', 9, true, { review_stage: 0, state_clocks: [Date.parse(at(9))] })).toMatchObject({
    route: 'stale',
    progress: { wrong_count: 1, correct_count: 0, review_stage: 1 },
  })
  const expected = { route: 'unmatched', progress: { wrong_count: 1, correct_count: 1, lapse_count: 1, review_stage: 2 } }
  // The clocks now hold 8, the time of u1, so the state builds on what is stored. u2 is counted
  // this time, as its stale attempt didn't use up the name.
  const told = { review_stage: 2, state_clocks: [8, 9].map(hour => Date.parse(at(hour))) }
  expect(await answer('u2', 9, true, told)).toMatchObject(expected)
  expect(await answer('u2', 9, true, told)).toMatchObject(expected)

  // The learner has studied the official word too, longer ago.
  await sync([progress(50, at(7), { correct_count: 3, wrong_count: 1, review_count: 4, review_stage: 6 })], [])
  // From here on answers go to the official word, and the counts are summed: correct 3 + 1 + 1 =
  // 5, wrong 1 + 1 = 2, reviews 4 + 2 + 1 = 7. The stage is no sum: it is the 3 of the newest
  // answer, u3, and not the 6 of the older row.
  await base.db.query('update user_vocabulary_entries set matched_word_id = $1 where id = $2', [id(50), entry])
  const merged = {
    route: 'official_word',
    target_id: id(50),
    progress: { user_id: learner, correct_count: 5, wrong_count: 2, review_count: 7, review_stage: 3 },
  }
  expect(await answer('u3', 10, true, { review_stage: 3 })).toMatchObject(merged)
  expect(await answer('u3', 10, true, { review_stage: 3 })).toMatchObject(merged)
  // Older than the stored state: the answer raises wrong_count from 2 to 3 but leaves the stage
  // alone.
  expect(await answer('u4', 6, false, { review_stage: 0 })).toMatchObject({ progress: { wrong_count: 3, review_stage: 3 } })

  const events = await base.as(
    learner,
    'select event_id, first_attempt_correct from learning_events where word_id = $1 order by event_id',
    [id(50)],
  )
  // u1 and u2, given before the match, are now found under the official word, and the answers sent
  // twice occur once.
  expect(events.map(row => Object.values(row).join())).toEqual(['u1,false', 'u2,true', 'u3,true', 'u4,false'])
  // The entry's old row isn't deleted but tells where it went.
  const [old] = await base.as(learner, 'select merged_to_word_id, merged_at is not null as merged from user_unmatched_word_progress')
  expect(old).toEqual({ merged_to_word_id: id(50), merged: true })

  // Two devices go on from there, and neither undoes what the other has learned.
  await base.db.exec(`delete from user_word_progress where word_id = '${id(50)}'`)
  await answer('u5', 11, true, {})
  const { progress: known } = await answer('u6', 12, true, {})
  const clocks = Object.values(known.state_clocks)
  // Both devices start from the clocks that u5 and u6 left. The state at 13 gets in; the one at 14
  // is later but doesn't hold 13, so it is refused.
  const learned = (hour: number) => sync([progress(50, at(hour), { state_clocks: [...clocks, Date.parse(at(hour))] })], [])
  await learned(13)
  await expect(learned(14)).rejects.toMatchObject({ code: 'P0001' })

  // What was deleted meanwhile must not hold up the rest.
  const deleted = { p_event_id: 'y', p_entry_id: id(99), p_session_id: 's', p_payload: {} }
  expect(await base.call(learner, 'submit_user_vocabulary_answer', deleted)).toMatchObject({ route: 'unmatched', progress: null })
  const mark = 'insert into user_unmatched_marks (user_id, user_entry_id, updated_at) values ($1, $2, now())'
  // A mark on a missing entry writes no row and raises no error, while one on an existing entry is
  // written.
  expect((await base.as(learner, mark, [learner, id(99)])).affected).toBe(0)
  expect((await base.as(learner, mark, [learner, entry])).affected).toBe(1)

  const stranger = await base.person('stranger@example.com')
  const foreign = { p_event_id: 'x', p_entry_id: entry, p_session_id: 's', p_payload: {} }
  // Unlike a missing entry, one that belongs to somebody else is an error.
  await expect(base.call(stranger, 'submit_user_vocabulary_answer', foreign)).rejects.toMatchObject({ code: '42501' })
})
