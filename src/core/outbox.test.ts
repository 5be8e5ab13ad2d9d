/*
 * Checks the timing of the sync and the marks of unsent changes, with a fake clock, fresh default
 * state and a mock in place of the real sending.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { LearningEvent } from '../engine/types.ts'
import { features } from './features.ts'
import { addAnswer, clearMark, markUnsent, refuse, takeAnswers, unsentAnswer, waitingKeys, whyUnsent } from './outbox.ts'
import { type CloudProfile, defaultState, replaceState, state } from './state.ts'

const sendAndLook = vi.fn(async () => {})
beforeEach(() => {
  vi.useFakeTimers()
  replaceState(defaultState())
  // Without a profile, `scheduleCloudSync` cancels instead of setting a timer.
  state.cloudProfile = { id: 'ann' } as CloudProfile
  features.sendAndLook = sendAndLook
})
afterEach(() => vi.useRealTimers())

it('sends two seconds after the last change, and every ten seconds to whoever never pauses', () => {
  for (let second = 0; second < 30; second += 1.5) {
    markUnsent('progress', 'id:a', second)
    vi.advanceTimersByTime(1500)
  }
  // The limit of ten seconds sends at 10 s and, counted anew from the mark at 10.5 s, at 20.5 s.
  // The last mark, at 28.5 s, goes out after its pause at 30.5 s.
  expect(sendAndLook).toHaveBeenCalledTimes(2)
  vi.advanceTimersByTime(60_000)
  expect(sendAndLook).toHaveBeenCalledTimes(3)
})

it('tells why something waits; a change made while the last one was on its way keeps its mark', () => {
  const sent = markUnsent('marks', 'word:a', 5)
  refuse('marks', 'word:a', 'too long', sent)
  expect([whyUnsent(), waitingKeys('marks')]).toEqual(['refused', []])
  // The same clock again gives mark 6, so neither the refusal nor the clearing of mark 5 applies
  // to it.
  markUnsent('marks', 'word:a', 5)
  expect([whyUnsent(), waitingKeys('marks')]).toEqual(['sync', ['word:a']])
  clearMark('marks', 'word:a', sent)
  expect(whyUnsent()).toBe('sync')
  state.pendingSync.marks = {}
  expect(whyUnsent()).toBeNull()
})

it('knows when another page has given the answer on a user entry again, on top of what other devices have learned', () => {
  const answer = (at: number) => ({ event_id: 'a', _progress_snapshot: { updatedAt: at } }) as LearningEvent
  addAnswer(answer(5))
  // Clock 9 replaces 5; the older 5 that follows changes nothing.
  for (const at of [9, 5]) takeAnswers([answer(at)], new Set())
  expect(unsentAnswer('a')?._progress_snapshot?.updatedAt).toBe(9)
})
