/*
 * Tests which wrong choices the database reports as a learner's own confusions. Answers are
 * written straight into learning_events at chosen ages, then one call asks for two words in both
 * directions, and only word 1 from English to Chinese has something to tell.
 */
import { expect, test } from 'vitest'
import { id } from '../tests/support/ids.ts'
import { openDatabase } from './testing.ts'

test('a word that was chosen in place of another one is known with how often, for its learner and direction', async () => {
  const base = await openDatabase()
  const learner = await base.person('learner@example.com')
  const other = await base.person('other@example.com')
  await base.words(4)
  let count = 0
  const answer = (person: string, chosen: string, days: number, more = {}) => {
    const event = {
      ...{
        event_id: `e${++count}`,
        user_id: person,
        word_id: id(1),
        mode: 'new',
        direction: 'en_to_zh',
        first_clicked_option_word_id: chosen,
      },
      presented_distractor_word_ids: [id(1), id(2), id(3)],
      first_attempt_correct: chosen === id(1),
      ...more,
    }
    // The age is subtracted from the database's own clock. Fields that the event lacks, such as
    // voided_at, become null through jsonb_populate_record.
    return base.db.query(
      `insert into learning_events (event_id, user_id, word_id, mode, direction, first_clicked_option_word_id, presented_distractor_word_ids,
        first_attempt_correct, created_at, voided_at) select event_id, user_id, word_id, mode, direction, first_clicked_option_word_id,
        presented_distractor_word_ids, first_attempt_correct, now() - make_interval(days => $2), voided_at
        from jsonb_populate_record(null::learning_events, $1)`,
      [event, days],
    )
  }
  await answer(learner, id(2), 60)
  await answer(learner, id(2), 30)
  await answer(learner, id(1), 10)
  await answer(learner, id(3), 5, { voided_at: '2026-01-01' })
  // The column takes text that is no word id. Such an answer names no candidate, and though it is
  // wrong and newer it doesn't break the run of one right answer expected below.
  await answer(learner, 'not-a-word', 5)
  await answer(other, id(4), 1)

  const targets = JSON.stringify([1, 2].flatMap(n => ['en_to_zh', 'zh_to_en'].map(direction => ({ target_word_id: id(n), direction }))))
  const found = await base.call(learner, 'get_personalized_distractor_context', { p_target_word_ids: targets })
  // Four targets are asked for and one comes back. Its score of 0.75 fits a weight that halves
  // every 30 days: 0.5 for the mistake 30 days ago and 0.25 for the one 60 days ago.
  expect(found.targets).toMatchObject([
    {
      target_word_id: id(1),
      direction: 'en_to_zh',
      candidates: [
        {
          word_id: id(2),
          lemma: 'W2',
          meaning_zh: '意思',
          cumulative_wrong_count: 2,
          recent_wrong_score: 0.75,
          consecutive_correct_count: 1,
        },
      ],
    },
  ])
  // The same target 65 times: repeats count towards the limit.
  const many = JSON.stringify(Array.from({ length: 65 }, () => ({ target_word_id: id(1), direction: 'en_to_zh' })))
  await expect(base.call(learner, 'get_personalized_distractor_context', { p_target_word_ids: many })).rejects.toMatchObject({
    code: '22023',
  })
  await expect(base.call(null, 'get_personalized_distractor_context', { p_target_word_ids: '[]' })).rejects.toMatchObject({ code: '42501' })
})
