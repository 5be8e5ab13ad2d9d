/*
 * Checks what the study timer adds to the day's record, on a faked clock that starts at eight in
 * the evening. Each test starts the timer with syncStudyTimer and moves time on in pieces of 15
 * seconds. The session holds one phrase, so time on the study screen goes to phraseStudySeconds.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { openTestPage } from '../../core/page.fixture.ts'
import { type CloudProfile, state } from '../../core/state.ts'
import type { StudySession } from '../../engine/types.ts'
import { setLibraryStatus } from '../../learning/current-book.ts'
import { dailyRecord } from '../../learning/daily-record.ts'
import { shouldRunStudyTimer, syncStudyTimer } from './timer.ts'

const evening = new Date(2026, 2, 4, 20).getTime()

beforeEach(() => {
  vi.useFakeTimers({ now: evening })
  openTestPage()
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
  state.route = 'study'
  state.study.session = { queue: [{ contentType: 'phrase', contentId: 'p' }], cursor: 0 } as unknown as StudySession
  setLibraryStatus('ready')
})
afterEach(() => {
  // The running timer outlives a test in its module, so it is stopped while the fake clock that
  // made it is still in place.
  syncStudyTimer(false)
  vi.useRealTimers()
  vi.restoreAllMocks()
})

it('counts while the learner studies, in pieces', () => {
  syncStudyTimer(shouldRunStudyTimer())
  vi.advanceTimersByTime(15_000)
  expect(dailyRecord()).toMatchObject({ phraseStudySeconds: 15, studySeconds: 0 })
  expect(state.pendingSync.daily).toEqual({ '2026-03-04': evening + 15_000 })
  vi.advanceTimersByTime(8_900)
  // Same route, still active: the timer runs on and the 8.9 seconds stay unrecorded.
  syncStudyTimer(true)
  expect(dailyRecord().phraseStudySeconds).toBe(15)
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  // Stopping records the open piece even though the page is hidden: 8.9 seconds are cut to 8, and
  // 15 + 8 = 23.
  syncStudyTimer(false)
  vi.advanceTimersByTime(60_000)
  expect(dailyRecord().phraseStudySeconds).toBe(23)
})

it('counts neither sleep nor a mere look at a word', () => {
  syncStudyTimer(true)
  // The clock jumps without firing the interval. The next piece measures 615 seconds, over the
  // limit of 60, and is dropped, but the one after it starts afresh.
  vi.setSystemTime(evening + 600_000)
  vi.advanceTimersByTime(15_000)
  expect(dailyRecord().phraseStudySeconds).toBe(0)
  vi.advanceTimersByTime(15_000)
  expect(dailyRecord().phraseStudySeconds).toBe(15)
  state.study.previewOnly = true
  expect(shouldRunStudyTimer()).toBe(false)
  vi.advanceTimersByTime(15_000)
  expect(dailyRecord().phraseStudySeconds).toBe(15)
  expect([shouldRunStudyTimer('home'), shouldRunStudyTimer('books')]).toEqual([false, false])
})

it("counts listening for the learner's own word book as well, a course for the day alone", () => {
  Object.assign(state.library, { activeUserWordbookId: 'mine', activeUserOwnerId: 'ann' })
  for (const route of ['listening', 'confusion'] as const) {
    state.route = route
    // The changed route ends the old timer and starts another, so each route gets its own 15
    // seconds.
    syncStudyTimer(shouldRunStudyTimer())
    vi.advanceTimersByTime(15_000)
  }
  expect(dailyRecord()).toMatchObject({ studySeconds: 30, wordbookStudySeconds: { mine: { studySeconds: 15, phraseStudySeconds: 0 } } })
})
