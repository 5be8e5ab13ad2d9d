import type { DailyActivityRecord } from '../core/state.ts'
import type { StudyDay } from '../engine/types.ts'

/** The day's record, made when there is none. Change it in place. */
export declare function dailyRecord(day?: StudyDay): DailyActivityRecord
