import type { StudyItem } from '../engine/types.ts'

/** Today's new items that aren't finished, at most the day's target. They are chosen once a day and book; `started`: how many were begun today, if known. */
export function todayNewWords(started?: number): StudyItem[] {
  return []
}
