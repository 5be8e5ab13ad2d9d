import { getCurrentStudyDay } from '../engine/study-day.ts'
import type { ProgressEntry, StudyDay } from '../engine/types.ts'
import { type KnownItem, progressFor } from './progress.ts'
import { currentStudyDay } from './study-day.ts'

/** Whether an item belongs to what was newly learnt, or reviewed, on a study day. Every other scope takes all items. */
export function dailyTrainingScopeMatches(
  item: KnownItem,
  scope: string,
  day: StudyDay = currentStudyDay(),
  progress: Partial<ProgressEntry> | null | undefined = progressFor(item),
): boolean {
  if (scope !== 'today-new' && scope !== 'today-review') return true
  if (!progress?.firstStudied) return false
  const isNew = getCurrentStudyDay(progress.firstStudied) === day
  if (scope === 'today-new') return isNew
  return !isNew && Boolean(progress.actualReviewedAt) && getCurrentStudyDay(progress.actualReviewedAt) === day
}
