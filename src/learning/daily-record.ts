import { unsentMark } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { type DailyActivityRecord, ensureRecord } from '../engine/daily-sync.ts'
import type { StudyDay } from '../engine/types.ts'
import { currentStudyDay } from './study-day.ts'

/** The day's own record, made when there is none. For changes: they are made in it. */
export function dailyRecord(day: StudyDay = currentStudyDay()): DailyActivityRecord {
  return (state.activity[day] = ensureRecord(state.activity[day], unsentMark('daily', day) !== undefined))
}

/** The day's record for those who only read it. */
export const readDailyRecord = (day: StudyDay = currentStudyDay()): Readonly<DailyActivityRecord> =>
  Object.hasOwn(state.activity, day) ? state.activity[day] : ensureRecord(null)
