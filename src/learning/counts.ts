import { state } from '../core/state.ts'
import { day0Passed, deriveMasteryStage, excludeFromNew } from '../engine/progress.ts'
import { dueOn } from '../engine/schedule.ts'
import type { MasteryStage, ProgressEntry } from '../engine/types.ts'
import { WORDS } from './current-book.ts'
import { reviewWindow } from './lists.ts'
import { isManualMastered } from './mastery.ts'
import { type KnownItem, progressFor } from './progress.ts'
import { type ProgressRow, progressRecords } from './roster.ts'
import { processedStudyDay } from './study-day.ts'

/** How many items stand at each stage, were studied at all, and are due. */
export type StageCounts = Record<MasteryStage | 'learned' | 'due', number>

const noCounts = (): StageCounts => ({ unseen: 0, learning: 0, consolidating: 0, mastered: 0, learned: 0, due: 0 })

/** A studied item that the learner's settings keep out of new learning. */
const isExcluded = (progress: ProgressEntry | null) =>
  progress !== null && excludeFromNew(progress, { enabled: state.settings.excludeMastered, keepUnfinished: true })

export const isStudiedExcludedFromNew = (item: KnownItem): boolean => isExcluded(progressFor(item))

const isCompleted = (progress: ProgressEntry | null, mastered: boolean) => mastered || day0Passed(progress) || isExcluded(progress)

/** The first day is behind it: nothing of the item is left to be newly learnt. */
export const hasCompletedInitialLearning = (item: KnownItem): boolean => isCompleted(progressFor(item), isManualMastered(item))

/** The current book's counts. */
export function counts(): StageCounts & { completed: number } {
  const all = { ...noCounts(), completed: 0 }
  const isDue = dueOn(processedStudyDay())
  const inWindow = reviewWindow()
  for (const item of WORDS) {
    const progress = progressFor(item)
    const mastered = isManualMastered(item)
    all[mastered ? 'mastered' : deriveMasteryStage(progress)] += 1
    if (isCompleted(progress, mastered)) all.completed += 1
    if (!progress?.firstStudied) continue
    all.learned += 1
    if (!mastered && isDue(progress) && inWindow(progress)) all.due += 1
  }
  return all
}

export interface BookMetrics extends StageCounts {
  total: number
  /** Ever studied. */
  started: number
  /** Past their first day, as `learned` here. */
  completed: number
  complete: boolean
  percent: number
}

export function bookProgressMetrics(): BookMetrics {
  const stages = counts()
  const total = WORDS.length
  return {
    ...stages,
    started: stages.learned,
    learned: stages.completed,
    total,
    complete: total > 0 && stages.completed === total,
    percent: total > 0 ? Math.round((stages.completed / total) * 100) : 0,
  }
}

export function currentBookCompletionMetrics(): { total: number; completed: number; complete: boolean } {
  const total = WORDS.length
  const completed = WORDS.filter(hasCompletedInitialLearning).length
  return { total, completed, complete: total > 0 && completed === total }
}

/** Counts over all books, whatever the review-history window. */
export function progressSummary(rows: readonly ProgressRow[] = progressRecords()): StageCounts {
  const all = noCounts()
  const isDue = dueOn(processedStudyDay())
  for (const { progress, identity } of rows) {
    const mastered = isManualMastered(identity)
    all[mastered ? 'mastered' : deriveMasteryStage(progress)] += 1
    if (!progress.firstStudied) continue
    all.learned += 1
    if (!mastered && isDue(progress)) all.due += 1
  }
  return all
}
