/*
 * Checks how a run is stepped through, restored and joined with that of another tab. Small numbers
 * stand for the moments, so the order of rounds and answers can be read off the calls.
 */
import { expect, test } from 'vitest'
import { NOTHING } from '../../tests/support/nothing.ts'
import {
  advance,
  answerMatches,
  draft,
  freshRun,
  isBegun,
  joinRuns,
  jump,
  type Run,
  type RunQuestion,
  restoreRun,
  statsOf,
  submit,
} from './run.ts'

const question = (id: string, options = ['went', 'goed']): RunQuestion => ({
  id,
  question: `${id} ___`,
  options,
  acceptedAnswers: ['went'],
  explanation: '',
})
const questions = ['a', 'b', 'c'].map(id => question(id))
const begin = (now = 1) => freshRun(questions, now)

/** Answers the current question. */
function answered(run: Run, value = 'went', now = 10): Run {
  // Works only on an open question and with one of its options; otherwise `draft` or `submit`
  // gives null and the test fails.
  const current = questions.find(({ id }) => id === run.questionIds[run.index])!
  return submit(draft(run, current, value)!, current, now)!
}

// Only closing marks are dropped, so brackets count, and so does a space within the word.
test.each([
  ['Went.', true],
  [' went ', true],
  ['went。', true],
  ['we nt', false],
  ['(went)', false],
  ['', false],
])('“%s” is right: %s', (typed, right) => expect(answerMatches(question('a', []), typed)).toBe(right))

test('after the last question come those that were passed over; the run ends when none is open', () => {
  const atEnd = jump(begin(), 2)!
  const back = advance(answered(atEnd))!
  expect(back.index).toBe(0)
  // The three steps skip a, skip b and leave c, which is answered. Nothing is open then, and the
  // run ends.
  const end = advance(advance(advance(back)!)!)!
  expect(end).toMatchObject({ completed: true, skippedIds: ['a', 'b'] })
  expect(statsOf(end)).toEqual({ answered: 1, correct: 1, skipped: 2, accuracy: 100 })
  expect([jump(end, 0), draft(end, questions[0], 'went'), advance(end)]).toEqual([null, null, null])
})

test('an answer stays; a skipped question can still be answered', () => {
  const skipped = jump(advance(begin())!, 0)!
  const run = answered(skipped, 'goed')
  expect(run).toMatchObject({ skippedIds: [], answers: { a: { selected: 'goed', correct: false } } })
  expect([draft(run, questions[0], 'went'), draft(begin(), questions[0], 'gone')]).toEqual([null, null])
})

test('a kept run goes on at its question when others have come and gone', () => {
  const run = draft(advance(answered(begin()))!, questions[1], 'went')!
  const kept = JSON.parse(JSON.stringify(run))
  expect(restoreRun(kept, questions)).toEqual(run)
  const now = [question('new'), question('b'), question('c')]
  // Kept ids come first in their old order, then the new one. The learner was at b, which now
  // stands at 0, and the draft goes with it.
  expect(restoreRun(kept, now)).toMatchObject({ questionIds: ['b', 'c', 'new'], index: 0, answers: NOTHING, draftSelected: 'went' })
  const gone = [question('a'), question('c')]
  // With b gone the old place 1 is used, which is now c. The draft was meant for b and is dropped.
  expect(restoreRun(kept, gone)).toMatchObject({ index: 1, draftSelected: '', answers: { a: { correct: true } } })
  expect(isBegun(restoreRun(null, questions))).toBe(false)
})

test('the first version kept only the current question', () => {
  // The id outweighs the index 9, and the verdict is worked out again from the text, so false
  // becomes true.
  const old = { index: 9, questionId: 'b', selected: 'went', answered: true, correct: false }
  expect(restoreRun(old, questions)).toMatchObject({ questionIds: ['a', 'b', 'c'], index: 1, answers: { b: { correct: true } } })
})

test('two tabs keep each other’s answers, but not those of an earlier round', () => {
  const other = answered(begin(1), 'went', 10)
  const mine = answered(jump(begin(2), 1)!, 'goed', 20)
  expect(joinRuns(mine, other)).toMatchObject({ index: 1, answers: { a: { correct: true }, b: { correct: false } } })
  // This round starts at 15: the answer of 20 belongs to it, that of 10 doesn't.
  const again = freshRun(questions, 15)
  expect(Object.keys(joinRuns(mine, again).answers)).toEqual(['b'])
  expect(Object.keys(joinRuns(again, other).answers)).toEqual([])
})

test('an answer counts also when the clock was put back, and the next round begins without those of the last', () => {
  const kept = begin(1000)
  // The clock says 10, but the answer is dated 1001, after the start at 1000. The next round then
  // starts at 1002, not at 20, which leaves that answer out.
  const run = joinRuns(answered(kept, 'went', 10), kept)
  expect(run.answers).toMatchObject({ a: { correct: true } })
  expect(joinRuns(freshRun(questions, 20, run), run).answers).toEqual({})
})
