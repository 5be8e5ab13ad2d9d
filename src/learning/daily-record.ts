import { type DailyActivityRecord, state } from '../core/state.ts'
import { ensureRecord } from '../engine/daily-sync.ts'
import type { StudyDay } from '../engine/types.ts'
import { currentStudyDay } from './study-day.ts'

/** The day's own record, made when there is none. For changes: they are made in it. */
export function dailyRecord(day: StudyDay = currentStudyDay()): DailyActivityRecord {
  const waits = Object.hasOwn(state.pendingSync.daily, day)
  return (state.activity[day] = ensureRecord(state.activity[day], waits))
}

/** The day's record for those who only read it. */
export const readDailyRecord = (day: StudyDay = currentStudyDay()): Readonly<DailyActivityRecord> =>
  Object.hasOwn(state.activity, day) ? state.activity[day] : ensureRecord(null)
