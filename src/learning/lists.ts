import { state } from '../core/state.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { WEAKNESS_THRESHOLD } from '../engine/progress.ts'
import { dueRows, reviewActivityAt } from '../engine/schedule.ts'
import { addStudyDays, getCurrentStudyDay, studyDaySpan, studyDayStart } from '../engine/study-day.ts'
import type { ItemIdentityKey, ProgressEntry, StudyDay, StudySession } from '../engine/types.ts'
import { attentionAt } from '../engine/weakness.ts'
import { isManualMastered } from './mastery.ts'
import type { ProgressEntryRecord } from './progress.ts'
import { currentRecords, type ProgressRow, progressRecords } from './roster.ts'
import { processedStudyDay } from './study-day.ts'

// The review-history window

export const reviewHistoryRangeLabel = (days = state.settings.reviewHistoryDays) => (days === 0 ? '不限制' : `最近${days}天`)

/** The study day on which an entry was last worked on; empty when never. */
export function reviewActivityStudyDay(progress: ProgressEntry): StudyDay | '' {
  const time = reviewActivityAt(progress)
  return time ? getCurrentStudyDay(time) : ''
}

/** A test whether a time lies in the window that ends with the day. */
export function reviewWindow(
  day: StudyDay = processedStudyDay(),
  days: number = state.settings.reviewHistoryDays,
): (time: number) => boolean {
  if (days === 0) return () => true
  const start = studyDayStart(addStudyDays(day, 1 - days))
  return time => time >= start
}

// Due items

/** Everything that is due, earliest first, whatever the window. */
export const unfilteredDueProgressEntries = (day: StudyDay = processedStudyDay()): ProgressRow[] =>
  dueRows(currentRecords(day), day).filter(({ identity }) => !isManualMastered(identity))

/** Today's review: what is due and lies in the window. */
export function allDueProgressEntries(day: StudyDay = processedStudyDay()): ProgressRow[] {
  const inWindow = reviewWindow(day)
  return unfilteredDueProgressEntries(day).filter(({ active }) => inWindow(active))
}

/** The backlog: what is due and lies outside the window. */
export function historicalDueProgressEntries(day: StudyDay = processedStudyDay()): ProgressRow[] {
  const inWindow = reviewWindow(day)
  return unfilteredDueProgressEntries(day).filter(({ active }) => !inWindow(active))
}

export const globalDueCount = (day: StudyDay = processedStudyDay()): number => allDueProgressEntries(day).length

// What was learnt

/** Items first studied on the day, in that order. */
export function todayLearnedProgressEntries(day: StudyDay = processedStudyDay()): ProgressEntryRecord[] {
  const [start, end] = studyDaySpan(day)
  return progressRecords()
    .filter(({ started, identity }) => started >= start && started < end && !isManualMastered(identity))
    .sort((a, b) => a.started - b.started)
}

/** The records of a session's items that have progress, in the session's order. */
export function studySessionProgressEntries(session: StudySession | null = state.study.session): ProgressEntryRecord[] {
  const found = new Map<ItemIdentityKey, ProgressEntryRecord | null>()
  for (const item of [...(session?.contentPool ?? []), ...(session?.queue ?? [])]) found.set(studyItemCacheKey(item), null)
  found.delete('')
  if (found.size === 0) return []
  for (const record of progressRecords()) {
    if (found.get(record.identity.cacheKey) === null) found.set(record.identity.cacheKey, record)
  }
  return [...found.values()].filter(record => record !== null)
}

// Weak words

/** How much an item needs attention now. */
export const weakAttention = (now = Date.now(), day: StudyDay = processedStudyDay()) => attentionAt(now, day)

/** The weak items. */
export function allWeakProgressEntries(): ProgressEntryRecord[] {
  const attention = weakAttention()
  return currentRecords(processedStudyDay()).filter(
    ({ slipped, progress, identity }) => slipped && attention(progress) >= WEAKNESS_THRESHOLD && !isManualMastered(identity),
  )
}
