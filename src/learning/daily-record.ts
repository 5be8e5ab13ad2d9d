import { type DailyActivityRecord, state } from '../core/state.ts'
import { ensureRecord } from '../engine/daily-sync.ts'
import type { StudyDay } from '../engine/types.ts'
import { currentStudyDay } from './study-day.ts'

/** The day's own record, made when there is none. Changes are made in it. */
export function dailyRecord(day: StudyDay = currentStudyDay()): DailyActivityRecord {
  const waits = Object.hasOwn(state.pendingSync.daily, day)
  return (state.activity[day] = ensureRecord(state.activity[day], waits))
}
