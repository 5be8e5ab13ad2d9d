import { isNew, workOn } from '../engine/day-work.ts'
import { normalizeProgress } from '../engine/progress.ts'
import type { ProgressEntry, StudyDay } from '../engine/types.ts'
import { beforeMark } from './day-items.ts'
import { type KnownItem, progressFor } from './progress.ts'
import { currentStudyDay } from './study-day.ts'

function ownProgress(item: KnownItem): ProgressEntry | null {
  const progress = progressFor(item)
  return progress && beforeMark(item, progress)
}

/**
 * The test whether an item belongs to what was new, or reviewed, on a study day: the items that the home page counts. Every other scope
 * takes all items. `progressOf`: that of another learner.
 */
export function dailyTrainingScopeMatches(
  scope: string,
  day: StudyDay = currentStudyDay(),
  progressOf: (item: KnownItem) => Partial<ProgressEntry> | null | undefined = ownProgress,
): (item: KnownItem) => boolean {
  if (scope !== 'today-new' && scope !== 'today-review') return () => true
  const work = workOn(day)
  return item => {
    const progress = progressOf(item)
    const kind = progress?.firstStudied ? work(normalizeProgress(progress, Date.now(), false)) : null
    return scope === 'today-new' ? isNew(kind) : kind === 'reviewed'
  }
}
