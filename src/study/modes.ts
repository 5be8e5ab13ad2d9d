import { type StudyMode, state } from '../core/state.ts'
import type { ProgressMap } from '../engine/session.ts'
import type { StudyItem } from '../engine/types.ts'

/** What a session of the mode asks. Marked items are never among it. */
export function studyQueueForMode(mode: StudyMode = state.study.filter): StudyItem[] {
  return []
}

export function studyModeLabel(): string {
  return ''
}

/** The progress of the items, as the engine looks it up. */
export function progressByStudyItem(items: readonly StudyItem[]): ProgressMap {
  return {}
}
