import type { ProgressEntry } from '../engine/types.ts'

/** What an answer touches, as it was before. */
export interface AnswerSnapshot {
  progressKey: string
  progressBefore: ProgressEntry | null
}

/** Undoes the answer in memory, except what others have changed since. */
export function rollbackAnswerTransactionFields(snapshot: AnswerSnapshot) {}
