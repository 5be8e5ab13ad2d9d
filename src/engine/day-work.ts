import { day0Passed } from './progress.ts'
import { dueOn } from './schedule.ts'
import { getCurrentStudyDay, studyDaySpan } from './study-day.ts'
import type { ProgressEntry, StudyDay, Time } from './types.ts'

/**
 * What an item was to a study day. New are those that were begun on it, and those of earlier days whose first day was finished on it.
 * Reviewed are those that the day no longer asks for, also when further practice goes wrong; one that was only tried is still to do.
 */
export type DayWork = 'begun' | 'finished' | 'reviewed' | 'tried'

/** When an item was last worked on in any way. */
export const workedAt = ({ lastAttemptAt, actualReviewedAt, lastReviewed }: ProgressEntry) =>
  Math.max(lastAttemptAt ?? 0, actualReviewedAt ?? 0, lastReviewed ?? 0)

/** Tells of an entry what its item was to the day; null for nothing. Of earlier days it tells until the item is worked on again. */
export function workOn(day: StudyDay): (progress: ProgressEntry) => DayWork | null {
  const [start, end] = studyDaySpan(day)
  const isDue = dueOn(day)
  const onDay = (time: Time | undefined) => Boolean(time) && time! >= start && time! < end
  return progress => {
    const began = progress.firstStudied ?? 0
    if (onDay(began)) return 'begun'
    // Also when it has been practised since.
    if (onDay(progress.day0FinishedAt)) return 'finished'
    const worked = workedAt(progress)
    if (!began || began >= end || worked < start || worked >= end) return null
    if (!progress.actualReviewedAt && progress.reviewStage === 0 && progress.relearningStep === 0) {
      if (!day0Passed(progress)) return null
      // Only the last pass of the first day puts it off.
      return (progress.nextDue ?? 0) >= end ? 'finished' : 'tried'
    }
    const done = progress.relearningStep === 0 || (progress.actualReviewedAt ?? 0) >= start
    return done && !isDue(progress) ? 'reviewed' : 'tried'
  }
}

export const isNew = (work: DayWork | null): boolean => work === 'begun' || work === 'finished'

/** Of the items that were begun on one day and finished on another, these days: each counts the item as new, and a sum of both counts it once. */
export function newOnTwoDays(items: readonly Partial<ProgressEntry>[]): [begun: StudyDay, finished: StudyDay][] {
  return items.flatMap(({ firstStudied, day0FinishedAt }) => {
    if (!firstStudied || !day0FinishedAt) return []
    const [begun, finished] = [getCurrentStudyDay(firstStudied), getCurrentStudyDay(day0FinishedAt)]
    return begun === finished ? [] : [[begun, finished]]
  })
}

interface DayTask {
  /** New items. */
  learnt: number
  target: number
  reviewed: number
  due: number
}

/** How much of a day's task is done, in whole percent; 100 only when nothing of it is left. */
export function taskPercent({ learnt, target, reviewed, due }: DayTask, complete: boolean): number {
  const total = target + reviewed + due
  return complete ? 100 : Math.min(99, total > 0 ? Math.round(((Math.min(learnt, target) + reviewed) * 100) / total) : 0)
}
