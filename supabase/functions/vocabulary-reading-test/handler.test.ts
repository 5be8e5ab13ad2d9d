/*
 * Checks the scoring with simulated learners and the whole function through real calls. The first
 * three tests use `drawTest`, `scoreOf` and `runningRange` directly, with seeded random numbers so
 * that a run can be repeated. The last one needs a running backend: it makes two accounts and
 * follows one test from `start` to the stored record.
 */
import { expect, test } from 'vitest'
import { correctTestItems } from '../../../content/scripts/vocabulary-test.ts'
import { seededRandom } from '../../../src/engine/question.ts'
import { type Account, ask, makeAccount } from '../../../tests/support/accounts.ts'
import { ALGORITHM, type BankItem, drawTest, runningRange, scoreOf, TESTS, type TestAnswer, type TestItem } from './test.ts'

const bank = correctTestItems() as unknown as (BankItem & { bank: string })[]
const UNKNOWN: TestAnswer = { type: 'unknown', option: null }

test.each(Object.entries(TESTS))('%s finds the size of who knows the first thousands', (type, kind) => {
  const random = seededRandom(type)
  const words = bank.filter(item => item.bank === kind.bank)
  // Sizes beyond the highest thousand in the bank can't be measured, so they are left out below.
  const most = Math.max(...words.map(({ level }) => level))
  for (const thousands of [1, 2, 3.5, 5, 8, 12, 17, 20].filter(size => size <= most)) {
    const near = Array.from({ length: 10 }, () => {
      const items = drawTest(kind, words, random)
      // With twenty thousands, 40 is 10 × 3 + 10 × 1 and 100 is 10 × 6 + 10 × 4, as `asked` lays
      // down.
      expect(items).toHaveLength({ reading_vst_basic: 40, reading_vst_20k: 100, reading_vst_tianjin: 108 }[type]!)
      // Of a thousand that is known by half, every second word.
      const knows = ({ level }: TestItem) => level <= thousands || (level < thousands + 1 && random() < thousands % 1)
      const answers = items.map((item): TestAnswer => (knows(item) ? { type: 'answered', option: item.right } : UNKNOWN))
      // Without `algorithm` the older rule applies. That makes no difference here, because these
      // learners give no wrong answers that could cost anything.
      const { size } = scoreOf({ startedAt: '', items, answers, activeMs: 0, elapsedMs: 0 })
      return Math.abs(size - thousands * 1000) <= thousands * 100
    })
    // Half a thousand depends on chance. At 3.5 with three words asked of the fourth thousand, one
    // or two known give 3333 or 3667, which is near enough; none or three give 3000 or 4000, which
    // is not. Hence 5 of 10 instead of 9.
    expect(near.filter(Boolean).length, `${thousands} thousand`).toBeGreaterThanOrEqual(thousands % 1 ? 5 : 9)
  }
})

test('who guesses what they don’t know gets about what they know; a test begun before that counted ends as it began', () => {
  const random = seededRandom('guess')
  const sizes = (thousands: number, algorithm?: string) => {
    const all = Array.from({ length: 60 }, () => {
      const items = drawTest(
        TESTS.reading_vst_20k!,
        bank.filter(item => item.bank === 'frequency'),
        random,
      )
      const answers = items.map(({ level, right, options }): TestAnswer => {
        // The guess is one of the options shown, not `none`, so it is right in about 0.9 / 4 =
        // 22.5% of cases, the rate that `scoreOf` reckons with.
        const guess = 'abcd'[Math.floor(random() * options.length)]!
        return { type: 'answered', option: level <= thousands ? right : guess }
      })
      return scoreOf({ algorithm, startedAt: '', items, answers, activeMs: 0, elapsedMs: 0 }).size
    })
    return all.reduce((sum, size) => sum + size, 0) / all.length
  }
  // The mean of 60 draws still scatters. At 0 it also leans upwards, since a size below zero is
  // cut to zero.
  for (const thousands of [0, 2, 3]) expect(Math.abs(sizes(thousands, ALGORITHM) - 1000 * thousands), `${thousands}`).toBeLessThan(600)
  // Under the older rule guesses count in full: 2000 plus about 18 × 225 makes roughly 6050.
  expect(sizes(2)).toBeGreaterThan(4000)
})

test('the range narrows while the test goes on', () => {
  const items = drawTest(TESTS.reading_vst_20k!, bank, seededRandom('range'))
  const after = (count: number) => {
    const answers = items.slice(0, count).map((item): TestAnswer => (item.level <= 4 ? { type: 'answered', option: item.right } : UNKNOWN))
    return runningRange({ startedAt: '', items, answers, activeMs: 0, elapsedMs: 0 })
  }
  // The first round asks one word of each thousand, so the twentieth answer is the first to
  // complete it. With four of twenty known the size is 4000 and the doubt about 1369, which gives
  // 2600 to 5400.
  expect(after(19)).toBeNull()
  const [early, late] = [after(20)!, after(99)!]
  for (const { lower, upper } of [early, late]) expect([lower < 4000, upper > 4000]).toEqual([true, true])
  expect(late.upper - late.lower).toBeLessThan(early.upper - early.lower)
})

/**
 * Holds the fields of several actions together; a single reply has just some of them. `overview`,
 * for one, has `activeSessions` but no `item`.
 */
interface Reply {
  sessionId: string
  position: number
  total: number
  completed: boolean
  questionActiveMs: number
  item: { id: string; word: string; options: { id: string; text: string }[] }
  preparedFeedback: { itemId: string; correctOption: string }
  answerFeedback: { itemId: string; answers: { isCorrect: boolean; responseType: string }[] }
  result: { estimatedVocabularySize: number; durationSeconds: number }
  activeSessions: { testType: string; currentIndex: number }[]
}
const call = (who: Account, action: string, fields: object = {}) =>
  ask<Reply>(who, '/functions/v1/vocabulary-reading-test', { body: { action, ...fields } })

test('a test is taken, left, gone on with and recorded once', async () => {
  const [learner, other] = await Promise.all([makeAccount(), makeAccount()])
  const testType = 'reading_vst_basic'
  let now = await call(learner, 'start', { testType })
  const { sessionId } = now
  const known = new Map(bank.map(item => [item.word, item.level <= 3]))
  // Answers as someone who knows the first three thousands, taking the right option from the reply
  // itself. `more` comes last and so can override any field.
  const respond = (reply: Reply, more = {}) =>
    call(learner, 'answer', {
      sessionId,
      itemId: reply.item.id,
      sessionOwnerId: learner.id,
      activeMs: 1500,
      ...(known.get(reply.item.word)
        ? { responseType: 'answered', selectedOption: reply.preparedFeedback.correctOption }
        : { responseType: 'unknown' }),
      ...more,
    })

  // Kept so that the same question can be answered a second time below.
  const first = now
  now = await respond(first)
  expect(now).toMatchObject({ position: 2, answerFeedback: { itemId: '0', answers: [{ isCorrect: true }] } })
  // Its answer was lost; another choice comes too late.
  expect(await respond(first, { responseType: 'unknown' })).toMatchObject({
    position: 2,
    answerFeedback: { answers: [{ isCorrect: true }] },
  })
  // An answer after the time is none.
  now = await respond(now, { activeMs: 10_000 })
  expect(now.answerFeedback.answers[0]).toMatchObject({ isCorrect: false, responseType: 'timeout' })

  await call(learner, 'pause', { sessionId, itemId: '2', activeMs: 4000 })
  // The smaller time doesn't replace the 4000 ms already saved. `position` counts from 1, while
  // `currentIndex` below counts from 0.
  expect(await call(learner, 'resume', { sessionId, itemId: '2', activeMs: 3000 })).toMatchObject({ position: 3, questionActiveMs: 4000 })
  expect((await call(learner, 'overview')).activeSessions).toMatchObject([{ testType, currentIndex: 2 }])
  expect(await call(learner, 'start', { testType })).toMatchObject({ sessionId })
  await expect(call(other, 'resume', { sessionId })).rejects.toThrow('404')
  await expect(respond(now, { sessionOwnerId: other.id })).rejects.toThrow('403')

  // The reply to the final answer has no `item`, so the one before it is kept for sending that
  // answer again.
  let last = now
  while (!now.completed) {
    last = now
    now = await respond(now)
  }
  const size = now.result.estimatedVocabularySize
  // The timeout hit a word of the second thousand, so 2 of its 3 count: 1000 + 667 + 1000 gives
  // about 2667.
  expect(size).toBeGreaterThan(2500)
  expect(size).toBeLessThanOrEqual(3000)
  expect((await respond(last)).result).toEqual(now.result)
  // The function itself writes to `vocabulary_test_runs`, with this record in `result`. A single
  // row is expected here, although the last answer was sent twice.
  const kept = await ask(learner, '/rest/v1/vocabulary_test_sessions?select=id,status,estimated_vocabulary_size,item_count')
  expect(kept).toEqual([{ id: sessionId, status: 'completed', estimated_vocabulary_size: size, item_count: 40 }])
  expect((await call(learner, 'overview')).activeSessions).toEqual([])
})
