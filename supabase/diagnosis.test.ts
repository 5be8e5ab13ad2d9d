/*
 * Tests the facts from which a learner's diagnosis is drawn, with a fresh database for each of the
 * two tests. The first writes answers into learning_events and compares counts, averages and
 * recommended words with figures that can be worked out by hand. The second fills the progress and
 * daily tables and moves the study day given to the function, to see what is overdue and how long
 * a streak lasts.
 */
import { expect, test } from 'vitest'
import { id } from '../tests/support/ids.ts'
import { openDatabase } from './testing.ts'

test("a diagnosis tells what the learner's own answers and days show, and trains the words that it names", async () => {
  const base = await openDatabase()
  const learner = await base.person('learner@example.com')
  const other = await base.person('other@example.com')
  await base.words(9)
  let count = 0
  /** `chosen`: the word that was tapped, the right one by default. */
  const answer = (word: number, days: number, { chosen = word, direction = 'en_to_zh', time = 2000, who = learner, voided = false } = {}) =>
    base.db.query(
      `insert into learning_events (event_id, user_id, word_id, mode, direction, first_clicked_option_word_id, first_attempt_correct,
        response_time_ms, created_at, voided_at)
      select $1, $2, $3, 'review', $4, $5, $6, $7, now() - make_interval(days => $8), case when $9 then now() end`,
      [`e${++count}`, who, id(word), direction, id(chosen), chosen === word, time, days, voided],
    )
  const facts = (parameters = {}) => base.call(learner, 'get_learning_diagnosis_facts', parameters)

  expect(await facts()).toMatchObject({ has_learning_data: false, training_recommendations: [], history: { event_count: 0 } })

  // Nothing twice: what went wrong last.
  await answer(9, 2, { chosen: 8 })
  // Words 8 and 9 are taken for each other, but 8 was answered right a day later, so only 9 is
  // left to train.
  await answer(8, 2, { chosen: 9 })
  await answer(8, 1)
  expect(await facts()).toMatchObject({ training_recommendations: [{ word_id: id(9), direction: 'en_to_zh' }] })

  // Word 1 keeps being taken for word 2; word 3 goes wrong in the other direction; word 4 is marked as known.
  for (const days of [1, 3, 20, 30, 40]) await answer(1, days, { chosen: 2, direction: days > 1 ? 'zh_to_en' : 'en_to_zh', time: 4000 })
  // Words 3 and 4 get the same mistakes, so the mark set on word 4 below is what keeps it out of
  // the repeated errors and the training.
  for (const chosen of [5, 6]) {
    await answer(3, 2, { chosen })
    await answer(4, 2, { chosen })
  }
  await answer(7, 1, { chosen: 6, voided: true })
  await answer(7, 1, { chosen: 6, who: other })
  // A response time of a whole day: the answer counts as an event but stays out of the average.
  await answer(5, 1, { time: 86_400_000 })
  await base.db.exec(`
    insert into user_word_marks (user_id, word_id, is_mastered_override, updated_at) values ('${learner}', '${id(4)}', true, now());
    insert into user_word_progress (user_id, word_id, mastery_stage) values ('${learner}', '${id(1)}', 'learning')`)
  // Three answers from above, five to word 1, four to words 3 and 4 and one to word 5 make 13; the
  // voided one and the other learner's are left out. From English 2 of 9 are right, 22.22 percent.
  // The average is 34,000 ms over 12 answers, 2833. Word 1 is trained from Chinese, where four of
  // its five mistakes lie.
  expect(await facts()).toMatchObject({
    has_learning_data: true,
    history: { event_count: 13 },
    directions: {
      en_to_zh: { total_count: 9, correct_count: 2, wrong_count: 7, accuracy_percent: 22.22 },
      zh_to_en: { total_count: 4, correct_count: 0, accuracy_percent: 0 },
      en_minus_zh_gap_pp: 22.22,
    },
    response_time: { answered_count: 12, average_ms: 2833 },
    repeated_errors: {
      word_count_7d: 2,
      wrong_event_count_7d: 4,
      words: [
        { word: 'W1', meaning_zh: '意思', wrong_7d: 2 },
        { word: 'W3', wrong_7d: 2 },
      ],
    },
    stubborn_words: [{ word: 'W1', wrong_all_time: 5 }],
    confusion_pairs: [{ target_word: 'W1', selected_word: 'W2', wrong_count: 5 }],
    training_recommendations: [
      { word_id: id(1), direction: 'zh_to_en' },
      { word_id: id(3), direction: 'en_to_zh' },
    ],
  })
  await expect(base.call(null, 'get_learning_diagnosis_facts')).rejects.toMatchObject({ code: '42501' })
})

test('reviews are overdue and days follow each other by the study day that the device names', async () => {
  const base = await openDatabase()
  const learner = await base.person('learner@example.com')
  // The ids spelled out in SQL must equal those of id(n), by which the rows below name their
  // words. The 4th of March has a row with nothing reviewed, so it isn't an active day and breaks
  // the streak: 6 active days, the last 4 in a row.
  await base.db.exec(`
    insert into words (id, lemma, normalized_lemma) select ('00000000-0000-4000-8000-' || lpad(n::text, 12, '0'))::uuid, 'w' || n, 'w' || n
      from generate_series(1, 7) n;
    insert into study_daily (user_id, study_date, reviewed_phrases, target_new)
      select '${learner}', day::date, (day <> '2026-03-04')::integer, 20 from generate_series('2026-03-02'::date, '2026-03-08', '1 day') day`)
  const review = (word: number, due: string, { first = '2026-02-01', last = '2026-02-20' as string | null, stage = 2 } = {}) =>
    base.db.query(
      `insert into user_word_progress (user_id, word_id, learning_stage, next_due_at, first_studied_at, last_reviewed_at, review_stage)
      values ($1, $2, 'review', $3, $4, $5, $6)`,
      [learner, id(word), due, first, last, stage],
    )
  // At two in the morning of the 9th the study day is still the 8th, in whatever time zone.
  const now = { p_study_day: '2026-03-08', p_day_start: '2026-03-08T04:00+09:00' }
  // One minute before the study day starts, and the next row exactly at its start: the two sides
  // of the bound for being overdue.
  await review(1, '2026-03-08T03:59+09:00')
  await review(2, '2026-03-08T04:00+09:00')
  const longAgo = { first: '2025-11-01', last: '2025-11-01' }
  await review(3, '2026-02-28T12:00+09:00', longAgo)
  await review(4, '2025-12-01T12:00+09:00', longAgo)
  const newly = { stage: 0, last: null }
  // Words 5 and 6 are due at the same moment and never reviewed; they differ only in the day on
  // which they were first studied.
  await review(5, '2026-03-07T12:00+09:00', { ...newly, first: '2026-03-07T12:00+09:00' })
  await review(6, '2026-03-07T12:00+09:00', { ...newly, first: '2026-03-06T12:00+09:00' })
  await review(7, '2026-03-01T12:00+09:00')
  await base.db.exec(
    `insert into user_word_marks (user_id, word_id, is_mastered_override, updated_at) values ('${learner}', '${id(7)}', true, now())`,
  )
  const facts = (day: object) => base.call(learner, 'get_learning_diagnosis_facts', { ...now, ...day })
  expect(await facts({})).toMatchObject({
    overdue: { total_count: 3, over_7_days_count: 1 },
    continuity: { total_active_days: 6, current_streak_days: 4 },
  })
  // A day without study so far doesn't end the streak as long as the day before had some. On the
  // 10th the last active day is two days back, and the streak is 0.
  expect(await facts({ p_study_day: '2026-03-09' })).toMatchObject({ continuity: { current_streak_days: 4 } })
  expect(await facts({ p_study_day: '2026-03-10' })).toMatchObject({ continuity: { current_streak_days: 0 } })
})
