import { type AppStudySession, type StudyMode, state } from '../core/state.ts'
import type { ItemIdentityKey, ProgressEntry, StudyItem, StudyQueueItem } from '../engine/types.ts'
import type { TodayTaskMetrics } from './today.ts'

export const STUDY_QUEUE_VERSION = 'v21-uncapped-study-queue-1'
export const OPTION_GENERATOR_VERSION = 'v17-basic-sense-distractors-1'

export interface SessionChoice {
  /** Builds a new session in any case. */
  force?: boolean
  /** In place of the mode's own queue. */
  items?: readonly StudyItem[]
  /** Today's task, when it was counted already. */
  task?: TodayTaskMetrics
}

/** The running session, or a new one when it no longer fits the mode, the day, the book or what is due. Null while the account's records aren't loaded. */
export function ensureStudySession(mode: StudyMode = state.study.filter, choice: SessionChoice = {}): AppStudySession | null {
  return null
}

/** The session's current entry; none at its end. */
export function currentStudyItem(): StudyQueueItem | null {
  return null
}

export function newStudySessionNeedsRefresh(session: AppStudySession | null, available?: readonly StudyItem[]): boolean {
  return false
}

export function reviewSessionNeedsRefresh(session: AppStudySession | null, task?: TodayTaskMetrics | null): boolean {
  return false
}

export interface ReviewTaskSnapshot {
  completed: number
  total: number
  completedIds: ItemIdentityKey[]
}

/** How far a review round is; its size stays as it began. Null for other sessions. */
export function reviewTaskSnapshotForSession(session: AppStudySession | null, fallback?: TodayTaskMetrics): ReviewTaskSnapshot | null {
  return null
}

/** Counts an answer in a review round, once the item is no longer due. */
export function recordReviewTaskAnswer(session: AppStudySession, item: StudyQueueItem, progress: ProgressEntry) {}
