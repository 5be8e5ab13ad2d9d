import { state } from '../core/state.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { deriveMasteryStage, WEAK_NO_LONGER, WEAKNESS_THRESHOLD } from '../engine/progress.ts'
import { dueOn, dueRows } from '../engine/schedule.ts'
import { addStudyDays, DAY_MS, getCurrentStudyDay, studyDaySpan, studyDayStart } from '../engine/study-day.ts'
import type { ItemIdentityKey, ProgressEntry, StudyDay, StudySession } from '../engine/types.ts'
import { isManualMastered } from './mastery.ts'
import type { ProgressEntryRecord } from './progress.ts'
import { type ProgressRow, progressRecords } from './roster.ts'
import { processedStudyDay } from './study-day.ts'

// The review-history window

export const reviewHistoryRangeLabel = (days = state.settings.reviewHistoryDays) => (days === 0 ? '不限制' : `最近${days}天`)

const latestActivity = ({ actualReviewedAt, lastReviewed, firstStudied }: ProgressEntry) =>
  Math.max(actualReviewedAt ?? 0, lastReviewed ?? 0, firstStudied ?? 0)

/** The study day on which an entry was last worked on; empty when never. */
export function reviewActivityStudyDay(progress: ProgressEntry): StudyDay | '' {
  const time = latestActivity(progress)
  return time ? getCurrentStudyDay(time) : ''
}

/** A test whether an entry was last worked on in the window that ends with the day. */
export function reviewWindow(
  day: StudyDay = processedStudyDay(),
  days: number = state.settings.reviewHistoryDays,
): (progress: ProgressEntry) => boolean {
  if (days === 0) return () => true
  const start = studyDayStart(addStudyDays(day, 1 - days))
  return progress => latestActivity(progress) >= start
}

// Due items

/** Everything that is due, earliest first, whatever the window. */
export const unfilteredDueProgressEntries = (day: StudyDay = processedStudyDay()): ProgressRow[] =>
  dueRows(progressRecords(), day).filter(({ identity }) => !isManualMastered(identity))

/** Today's review: what is due and lies in the window. */
export function allDueProgressEntries(day: StudyDay = processedStudyDay()): ProgressRow[] {
  const inWindow = reviewWindow(day)
  return unfilteredDueProgressEntries(day).filter(({ progress }) => inWindow(progress))
}

/** The backlog: what is due and lies outside the window. */
export function historicalDueProgressEntries(day: StudyDay = processedStudyDay()): ProgressRow[] {
  const inWindow = reviewWindow(day)
  return unfilteredDueProgressEntries(day).filter(({ progress }) => !inWindow(progress))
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

const RECENT_DAYS = 90

/** How much an item needs attention: how often and how lately it went wrong, and whether it is due. */
export function weakAttention(now = Date.now(), day: StudyDay = processedStudyDay()): (progress: ProgressEntry) => number {
  const isDue = dueOn(day)
  return progress => {
    const wrong = progress.wrongCount ?? 0
    if (deriveMasteryStage(progress) === 'mastered' || progress.reviewCorrectStreak >= WEAK_NO_LONGER) return 0
    const activity = progress.lastWeakEventAt || progress.lastAttemptAt || progress.lastReviewed
    const ageDays = activity ? Math.max(0, (now - activity) / DAY_MS) : 0
    const recency = Math.max(0.25, 0.95 ** Math.min(60, ageDays))
    const errorRate = Math.min(1, wrong / Math.max(1, progress.reviewCount ?? 0))
    const stubborn = ageDays >= RECENT_DAYS || wrong < 2 ? 0 : wrong === 2 ? 2 : 2.5
    const due = isDue(progress) ? 0.8 : 0
    const slipped = progress.lastResult === 'wrong' ? 0.8 : 0
    const score = progress.weaknessScore * recency + 2 * errorRate + due + slipped + stubborn
    // What went wrong twice of late is always weak.
    return stubborn ? Math.max(WEAKNESS_THRESHOLD, score) : score
  }
}

/** The weak items. */
export function allWeakProgressEntries(rows: readonly ProgressRow[] = progressRecords()): ProgressEntryRecord[] {
  const attention = weakAttention()
  // Without a mistake in its history nothing reaches the threshold.
  return rows.filter(
    ({ slipped, progress, identity }) => slipped && attention(progress) >= WEAKNESS_THRESHOLD && !isManualMastered(identity),
  )
}
