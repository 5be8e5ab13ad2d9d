/*
 * Checks who has to wait for whom: writers for the learning lock, background work for answers and
 * touches, a prefetch for a newer one. The lock and `state.cloudProfile` are shared between the
 * tests, so each has to let go of what it takes.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { claimLearningCommit, learningCommitInFlight, learningCommitSettled, takeLearningCommit } from './answer-lock.ts'
import { noteInteraction, yieldBackgroundWork, yieldStudyFeedbackFrame } from './idle.ts'
import { cancelBackgroundPrefetch, runBackgroundPrefetch } from './prefetch.ts'
import { type CloudProfile, state } from './state.ts'

afterEach(() => {
  vi.restoreAllMocks()
  cancelBackgroundPrefetch()
  state.cloudProfile = null
})

it('lets one writer at a time touch the learning data', async () => {
  const answer = takeLearningCommit()
  expect(takeLearningCommit()).toBeNull()
  const order: string[] = []
  // Both callbacks run up to their claim at once, so they are already waiting when "answer" is
  // noted.
  const others = ['flush', 'reset'].map(async name => {
    const release = await claimLearningCommit()
    expect(learningCommitInFlight()).toBe(true)
    order.push(name)
    await Promise.resolve()
    release()
  })
  order.push('answer')
  answer?.()
  answer?.()
  await Promise.all(others)
  await learningCommitSettled()
  expect([order, learningCommitInFlight()]).toEqual([['answer', 'flush', 'reset'], false])
})

it('keeps background work out of answers and of the moments after a touch, and stops it for another account', async () => {
  state.cloudProfile = { id: 'ann' } as CloudProfile
  const release = takeLearningCommit()
  const began = performance.now()
  const quiet = yieldBackgroundWork('ann')
  setTimeout(() => {
    release?.()
    noteInteraction()
  }, 30)
  expect(await quiet).toBe(true)
  // The touch comes with the release at 30 ms and starts the 96 ms of quiet; 95 allows for
  // `Date.now()` counting whole milliseconds.
  expect(performance.now() - began).toBeGreaterThan(30 + 95)
  expect(await yieldBackgroundWork('bob')).toBe(false)
})

it('runs the newest prefetch only, and none twice', async () => {
  vi.useFakeTimers()
  state.cloudProfile = { id: 'ann' } as CloudProfile
  const done: string[] = []
  const prefetch = (key: string) => runBackgroundPrefetch(key, async () => done.push(key))
  prefetch('a')
  prefetch('b')
  await vi.advanceTimersByTimeAsync(1200)
  prefetch('b')
  await vi.advanceTimersByTimeAsync(1200)
  expect(done).toEqual(['b'])
  // The next test waits for a real `setTimeout`.
  vi.useRealTimers()
})

it('does not wait for a frame that is never drawn', async () => {
  // The callback is never called, so only the timer of at most 250 ms can resolve the promise.
  // Finishing is the whole check.
  vi.spyOn(window, 'requestAnimationFrame').mockReturnValue(0)
  await yieldStudyFeedbackFrame()
})
