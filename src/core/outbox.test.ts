import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { LearningEvent } from '../engine/types.ts'
import { features } from './features.ts'
import { addAnswer, clearMark, markUnsent, refuse, takeAnswers, unsentAnswer, waitingKeys, whyUnsent } from './outbox.ts'
import { type CloudProfile, defaultState, replaceState, state } from './state.ts'

const sendAndLook = vi.fn(async () => {})
beforeEach(() => {
  vi.useFakeTimers()
  replaceState(defaultState())
  state.cloudProfile = { id: 'ann' } as CloudProfile
  features.sendAndLook = sendAndLook
})
afterEach(() => vi.useRealTimers())

it('sends two seconds after the last change, and every ten seconds to whoever never pauses', () => {
  for (let second = 0; second < 30; second += 1.5) {
    markUnsent('progress', 'id:a', second)
    vi.advanceTimersByTime(1500)
  }
  expect(sendAndLook).toHaveBeenCalledTimes(2)
  vi.advanceTimersByTime(60_000)
  expect(sendAndLook).toHaveBeenCalledTimes(3)
})

it('tells why something waits; a change made while the last one was on its way keeps its mark', () => {
  const sent = markUnsent('marks', 'word:a', 5)
  refuse('marks', 'word:a', 'too long', sent)
  expect([whyUnsent(), waitingKeys('marks')]).toEqual(['refused', []])
  markUnsent('marks', 'word:a', 5)
  expect([whyUnsent(), waitingKeys('marks')]).toEqual(['sync', ['word:a']])
  clearMark('marks', 'word:a', sent)
  expect(whyUnsent()).toBe('sync')
  state.pendingSync.marks = {}
  expect(whyUnsent()).toBeNull()
})

it('knows when another page has given an answer again, on top of what other devices have learned', () => {
  const answer = { event_id: 'a', _state_clock: 5, _built_on: true } as LearningEvent
  addAnswer(answer)
  takeAnswers([{ event_id: 'a', _state_clock: 9 } as LearningEvent], new Set())
  expect(answer).toMatchObject({ _state_clock: 9, _built_on: undefined })
  takeAnswers([{ event_id: 'a', _state_clock: 5 } as LearningEvent], new Set())
  expect(unsentAnswer('a')?._state_clock).toBe(9)
})
