/*
 * Moves a fake clock from ten minutes before midnight across the turn of the study day at four,
 * and checks what becomes of the session, the page and pending study starts. The module keeps its
 * timer between calls and each look arms the next, so the timer is cancelled after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { features } from '../core/features.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, state } from '../core/state.ts'
import type { StudySession } from '../engine/types.ts'
import * as day from './study-day.ts'

const evening = new Date(2026, 2, 4, 23, 50).getTime()
const before = new Date(2026, 2, 5, 3, 59).getTime()
const after = new Date(2026, 2, 5, 4, 0).getTime()

beforeEach(() => {
  vi.useFakeTimers({ now: evening })
  openTestPage()
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
})
afterEach(() => {
  day.cancelStudyDayBoundaryRefresh()
  vi.useRealTimers()
})

it('goes on past midnight and drops the session at four', () => {
  expect(day.processCurrentStudyDay()).toBe(true)
  state.study.session = { sessionId: 's', queue: [] } as unknown as StudySession
  // Taken after the first call, because beginning a day ends the starts made before it.
  const start = day.studyStart()
  expect([day.processCurrentStudyDay(before), start(), state.study.session?.sessionId]).toEqual([false, true, 's'])
  expect(day.processCurrentStudyDay(after)).toBe(true)
  expect(start()).toBe(false)
  expect(state.study).toMatchObject({ session: null, lastProcessedStudyDay: '2026-03-05' })
})

it('shows the new day by itself, and a hidden page when it comes back', () => {
  const draw = vi.spyOn(features.pages.home!, 'draw')
  day.processCurrentStudyDay()
  expect(day.scheduleStudyDayBoundaryRefresh()).toBe(true)
  // The looks are a minute apart: 250 of them fill these four hours and ten minutes, and those
  // before the last find the old day and draw nothing.
  vi.advanceTimersByTime(after - evening - 1)
  expect(day.processedStudyDay()).toBe('2026-03-04')
  vi.advanceTimersByTime(1)
  expect(day.processedStudyDay()).toBe('2026-03-05')
  expect(draw).toHaveBeenCalledOnce()

  const hidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  // This also cancels the timer that the last look armed, so the next 24 hours pass unnoticed.
  expect(day.scheduleStudyDayBoundaryRefresh()).toBe(false)
  vi.advanceTimersByTime(24 * 3_600_000)
  expect(day.processedStudyDay()).toBe('2026-03-05')
  hidden.mockRestore()
  expect(day.refreshStudyDayOnForeground()).toBe(true)
  expect(day.refreshStudyDayOnForeground()).toBe(false)
  expect(day.processedStudyDay()).toBe('2026-03-06')
})

it('shows the new day soon after the device has slept through its beginning', () => {
  day.processCurrentStudyDay()
  day.scheduleStudyDayBoundaryRefresh()
  // The clock jumps to eight but no timer fires; the pending look comes with the next minute.
  vi.setSystemTime(after + 4 * 3_600_000)
  vi.advanceTimersByTime(60_000)
  expect(day.processedStudyDay()).toBe('2026-03-05')
})
