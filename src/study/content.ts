import type { ContentType, StudyItem, StudyQueueItem } from '../engine/types.ts'

/** What the entry asks about. Null when its content isn't at hand. */
export function studyContentForQueueItem(entry: StudyQueueItem | null): StudyItem | null {
  return null
}

/** An item of the session or an option of the current question. */
export function studyContentById(type: ContentType, id: string): StudyItem | null {
  return null
}

/** Collocations as one text. */
export function collocationText(value: unknown): string {
  return ''
}
