import { type DailyActivityRecord, state } from '../core/state.ts'
import { clone } from '../engine/clone.ts'
import type { LearningEvent, ProgressEntry, StudyDay } from '../engine/types.ts'
import { dailyRecord } from '../learning/daily-record.ts'

/** What an answer touches outside of its session, as it was before. */
export interface AnswerSnapshot {
  progressKey: string
  progress: ProgressEntry | undefined
  progressMarker: number | undefined
  day: StudyDay
  /** The record itself, which the answer changes, and a copy. */
  record: DailyActivityRecord
  daily: DailyActivityRecord
  dailyMarker: number | undefined
}

/** What the answer made of it. */
export interface AnswerTrace {
  progress: ProgressEntry
  event: LearningEvent
  daily: DailyActivityRecord
  now: number
}

const own = <T>(map: Record<string, T>, key: string): T | undefined => (Object.hasOwn(map, key) ? map[key] : undefined)

export function takeAnswerSnapshot(progressKey: string, day: StudyDay): AnswerSnapshot {
  const { progress, pendingSync } = state
  const record = dailyRecord(day)
  return {
    progressKey,
    progress: own(progress, progressKey),
    progressMarker: own(pendingSync.progress, progressKey),
    day,
    record,
    daily: clone(record),
    dailyMarker: own(pendingSync.daily, day),
  }
}

/** Puts the earlier value back, unless somebody else has written another one since. */
function restore<T>(map: Record<string, T>, key: string, written: T, before: T | undefined) {
  if (own(map, key) !== written) return
  if (before === undefined) delete map[key]
  else map[key] = before
}

/** Undoes the answer in memory. What others have added since stays: study time, answers of another page. */
export function rollbackAnswerTransactionFields(before: AnswerSnapshot, after: AnswerTrace) {
  const { progress, pendingSync, activity } = state
  restore(progress, before.progressKey, after.progress, before.progress)
  restore(pendingSync.progress, before.progressKey, after.now, before.progressMarker)
  restore(pendingSync.daily, before.day, after.now, before.dailyMarker)
  pendingSync.learningEvents = pendingSync.learningEvents.filter(({ event_id }) => event_id !== after.event.event_id)
  if (activity[before.day] === before.record) undoDay(before.record, before.daily, after)
}

function undoDay(record: DailyActivityRecord, before: DailyActivityRecord, { daily: after }: AnswerTrace) {
  const fields = record as unknown as Record<string, unknown>
  for (const [name, value] of Object.entries(after)) {
    const earlier = before[name as keyof DailyActivityRecord]
    const current = fields[name]
    if (Array.isArray(value) && Array.isArray(current)) fields[name] = withoutAdded(current, value, (earlier as string[] | undefined) ?? [])
    else if (typeof value === 'number' && typeof current === 'number' && name !== 'updatedAt') {
      fields[name] = Math.max(0, current - (value - ((earlier as number | undefined) ?? 0)))
    }
  }
  if (record.updatedAt === after.updatedAt) record.updatedAt = before.updatedAt
}

function withoutAdded(current: string[], after: string[], before: string[]) {
  if (current.length === after.length && current.every((id, index) => id === after[index])) return before
  const added = new Set(after.filter(id => !before.includes(id)))
  return current.filter(id => !added.has(id))
}
