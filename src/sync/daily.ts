import type { WriteOptions } from '../cloud/rest.ts'
import type { PastDayRow, Remote, StudyDailyRow, WordbookTimeRow } from '../cloud/rows.ts'
import type { DailyAcknowledgement, DailyIncrementBatch } from '../engine/daily-sync.ts'
import type { StudyDay } from '../engine/types.ts'

/** The account's days as last pulled. */
export let remoteDailyHistory: readonly Remote<PastDayRow>[] = []
export function setRemoteDailyHistory(rows: readonly Remote<PastDayRow>[]) {
  remoteDailyHistory = rows
}

export declare function mergeRemoteDaily(rows?: readonly Remote<PastDayRow>[] | null): void
export declare function mergeRemoteUserWordbookStudyTime(rows?: readonly WordbookTimeRow[] | null): void
export declare function persistDailySyncState(ownerId: string, day: StudyDay): Promise<void>
export declare function syncDailyIncrement(
  ownerId: string,
  day: StudyDay,
  snapshot: StudyDailyRow,
  isCurrent: () => boolean,
  options: WriteOptions,
  submitBatch?: (batch: DailyIncrementBatch) => Promise<DailyAcknowledgement | null>,
): Promise<boolean | undefined>
