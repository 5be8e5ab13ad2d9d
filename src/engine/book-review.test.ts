/*
 * Replays the shared answer cases through `withAnswer` and checks the times that `answerTime`
 * gives when a device's clock is slow.
 */
import { expect, test } from 'vitest'
import { answersOf, REVIEW_CASES } from './book-review.fixture.ts'
import { answerTime, freshItem, withAnswer } from './book-review.ts'

test('passes an item with the first answer, or with three in a row after a mistake, in whatever order they arrive', () => {
  for (const [text, completed, correct_streak, needs_relearn] of REVIEW_CASES) {
    const answers = answersOf(text)
    // Reversed order stands for late arrival, and doubled answers must be recognised by event id
    // and source, leaving the result the same.
    for (const order of [answers, answers.toReversed(), [...answers, ...answers]]) {
      const item = order.reduce((before, answer) => withAnswer(before, answer, 0), freshItem('word:1'))
      expect(item, text).toMatchObject({ completed, correct_streak, needs_relearn })
    }
  }
})

test('counts an answer whatever the device takes the time to be', () => {
  const started = Date.UTC(2026, 0, 1)
  const [answer] = answersOf('wrong')
  const item = freshItem('word:1')
  // An hour slow: without a correction it would lie before the round.
  expect(withAnswer(item, { ...answer, occurred_at: new Date(started - 1).toISOString() }, started)).toBe(item)
  // The slow clock is lifted to the round's beginning, so the answer counts. The next one lands
  // one millisecond after it, which keeps their order.
  const slow = answerTime(item, started, started - 3_600_000)
  const wrong = withAnswer(item, { ...answer, occurred_at: slow }, started)
  expect(wrong.needs_relearn).toBe(true)
  expect(Date.parse(answerTime(wrong, started, started - 3_600_000))).toBe(Date.parse(slow) + 1)
})
