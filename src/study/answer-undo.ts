/*
 * Remembers one progress entry, one day's record and their outbox marks before an answer, and puts
 * them back if the answer fails. The snapshot has to be taken before anything is applied; what the
 * answer then made is gathered in an AnswerTrace. The rollback compares both with the live state,
 * leaves alone an entry or record that was replaced meanwhile, and takes only the answer's own
 * share out of numbers and lists.
 */
import { clearMark, removeAnswers, unsentMark } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { clone } from '../engine/clone.ts'
import type { DailyActivityRecord } from '../engine/daily-sync.ts'
import type { LearningEvent, ProgressEntry, StudyDay } from '../engine/types.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { entryAt, setProgress } from '../learning/progress.ts'

/** What an answer touches outside of its session, as it was before. */
interface AnswerSnapshot {
  progressKey: string
  progress: ProgressEntry | null
  progressMark: number | undefined
  day: StudyDay
  /** The record itself, which the answer changes, and a copy. */
  record: DailyActivityRecord
  daily: DailyActivityRecord
  dailyMark: number | undefined
}

/** What the answer made of it. */
export interface AnswerTrace {
  progress: ProgressEntry
  event: LearningEvent
  /**
   * Until the answer is counted this can be the copy from before; all differences are then zero
   * and the undo leaves the counts alone.
   */
  daily: DailyActivityRecord
  /** Its marks in the outbox; 0 until they are set. */
  progressMark: number
  dailyMark: number
}

export function takeAnswerSnapshot(progressKey: string, day: StudyDay): AnswerSnapshot {
  const record = dailyRecord(day)
  return {
    progressKey,
    progress: entryAt(progressKey),
    progressMark: unsentMark('progress', progressKey),
    day,
    record,
    daily: clone(record),
    dailyMark: unsentMark('daily', day),
  }
}

/** Undoes the answer in memory. What others have added since stays: study time, answers of another page. */
export function rollbackAnswerTransactionFields(before: AnswerSnapshot, after: AnswerTrace) {
  const { progress, activity } = state
  const { progressKey: key } = before
  // Compared by identity: the trace must hold the very object that stands in the state, as an
  // equal copy would be taken for someone else's change and stay.
  if (progress[key] === after.progress) setProgress(key, before.progress)
  clearMark('progress', key, after.progressMark, before.progressMark)
  clearMark('daily', before.day, after.dailyMark, before.dailyMark)
  removeAnswers(new Set([after.event.event_id]))
  if (activity[before.day] === before.record) undoDay(before.record, before.daily, after)
}

function undoDay(record: DailyActivityRecord, before: DailyActivityRecord, { daily: after }: AnswerTrace) {
  const fields = record as unknown as Record<string, unknown>
  for (const [name, value] of Object.entries(after)) {
    const earlier = before[name as keyof DailyActivityRecord]
    const current = fields[name]
    // A field that was absent before counts as an empty list, or as 0 below.
    if (Array.isArray(value) && Array.isArray(current)) fields[name] = withoutAdded(current, value, (earlier as string[] | undefined) ?? [])
    else if (typeof value === 'number' && typeof current === 'number' && name !== 'updatedAt') {
      // Subtracts the answer's share only. With 3 before, 4 after and 6 now, 5 remains; study
      // seconds of 100, 100 and 107 stay at 107.
      fields[name] = Math.max(0, current - (value - ((earlier as number | undefined) ?? 0)))
    }
  }
  // A later stamp belongs to a later change and stays.
  if (record.updatedAt === after.updatedAt) record.updatedAt = before.updatedAt
}

function withoutAdded(current: string[], after: string[], before: string[]) {
  // An untouched list goes back to exactly what it was. Otherwise only the added ids leave: [a]
  // before, [a, b] after and [a, b, c] now give [a, c].
  if (current.length === after.length && current.every((id, index) => id === after[index])) return before
  const added = new Set(after.filter(id => !before.includes(id)))
  return current.filter(id => !added.has(id))
}
