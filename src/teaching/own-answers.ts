import { inTime } from '../core/failure.ts'
import { hasPendingCloudChanges } from '../core/outbox.ts'
import { readDailyRecord } from '../learning/daily-record.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { flushCloudSync } from '../sync/flush.ts'

/** What the backend counts of the learner's own answers has to know the latest of them. */

const PATIENCE_MS = 10_000

/** Changes with every answer on this device and with the day. */
export function answersToday(): string {
  const { totalActions, phraseTotalActions } = readDailyRecord()
  return `${currentStudyDay()}:${totalActions + phraseTotalActions}`
}

/** Sends the answers that wait on this device, unless the line is too slow for them. */
export async function sendAnswers(): Promise<void> {
  if (hasPendingCloudChanges()) await inTime(flushCloudSync, PATIENCE_MS).catch(() => {})
}
