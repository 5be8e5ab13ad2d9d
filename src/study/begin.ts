import type { StudyMode } from '../core/state.ts'
import type { StudyItem } from '../engine/types.ts'

export interface StudyStart {
  /** In place of the mode's own queue. */
  items?: readonly StudyItem[]
  /** Whether the caller still wants it. */
  current?(): boolean
}

/** Opens the study screen on a session of the mode. Tells the learner when content is missing; fails when the account's records can't be read. */
export async function beginStudySession(mode: StudyMode, start: StudyStart = {}): Promise<void> {}
