import { studyItemCacheKey } from '../engine/items.ts'
import { isDue } from '../engine/schedule.ts'
import { taskItemsOf } from '../engine/session.ts'
import type { ItemIdentityKey, ProgressEntry, StudyQueueItem, StudySession } from '../engine/types.ts'
import { processedStudyDay } from '../learning/study-day.ts'
import { todayTaskMetrics } from './plan/today.ts'

/** How far a review round is. It keeps the size that it began with: what becomes due meanwhile waits for the next one. */
interface ReviewRound {
  completed: number
  total: number
}

/** Null for other sessions. */
export function reviewTaskSnapshotForSession(session: StudySession | null): ReviewRound | null {
  if (session?.mode !== 'review') return null
  const total = session.reviewTaskTarget ?? 0
  return { completed: Math.min(total, session.reviewTaskCompletedCount ?? 0), total }
}

/** Begins a round: what was reviewed today counts as its first part. */
export function beginReviewRound(session: StudySession) {
  const { reviewCompletedCount } = todayTaskMetrics()
  session.reviewTaskTarget = reviewCompletedCount + taskItemsOf(session).length
  session.reviewTaskCompletedCount = reviewCompletedCount
  session.reviewTaskCompletedIds = []
}

/** Counts an item as reviewed, once. */
export function countReviewed(session: StudySession, identity: ItemIdentityKey) {
  const done = session.reviewTaskCompletedIds ?? []
  if (session.mode !== 'review' || done.includes(identity)) return
  session.reviewTaskCompletedIds = [...done, identity]
  session.reviewTaskCompletedCount = (session.reviewTaskCompletedCount ?? 0) + 1
}

/** Counts an answer in a review round: its item is done when it is no longer due. */
export function recordReviewTaskAnswer(session: StudySession, item: StudyQueueItem, progress: ProgressEntry) {
  if (!isDue(progress, processedStudyDay())) countReviewed(session, studyItemCacheKey(item))
}
