import { state } from '../core/state.ts'
import { day0Passed, deriveMasteryStage, excludeFromNew } from '../engine/progress.ts'
import { dueOn, rowDueOn } from '../engine/schedule.ts'
import type { MasteryStage, ProgressEntry } from '../engine/types.ts'
import { WORD_ID_MAP } from './current-book.ts'
import { reviewWindow } from './lists.ts'
import { markBucket } from './marks.ts'
import { isManualMastered } from './mastery.ts'
import { type KnownItem, progressFor } from './progress.ts'
import { bookRecords, type ProgressRow, progressRecords } from './roster.ts'
import { processedStudyDay } from './study-day.ts'

/** How many items stand at each stage, were studied at all, and are due. */
export type StageCounts = Record<MasteryStage | 'learned' | 'due', number>

const noCounts = (): StageCounts => ({ unseen: 0, learning: 0, consolidating: 0, mastered: 0, learned: 0, due: 0 })

/** A studied item that the learner's settings keep out of new learning. */
const isExcluded = (progress: ProgressEntry | null) =>
  progress !== null && excludeFromNew(progress, { enabled: state.settings.excludeMastered, keepUnfinished: true })

const isCompleted = (progress: ProgressEntry | null, mastered: boolean) => mastered || day0Passed(progress) || isExcluded(progress)

/** The first day is behind it: nothing of the item is left to be newly learnt. */
export const hasCompletedInitialLearning = (item: KnownItem): boolean => isCompleted(progressFor(item), isManualMastered(item))

/** The current book's counts. */
export function counts(): StageCounts & { completed: number } {
  const all = { ...noCounts(), completed: 0 }
  const { rows } = bookRecords()
  const isDue = rowDueOn(processedStudyDay())
  const inWindow = reviewWindow()
  for (const row of rows) {
    const { progress, identity, stage, passed, started } = row
    const mastered = isManualMastered(identity)
    all[mastered ? 'mastered' : stage] += 1
    if (mastered || passed || isExcluded(progress)) all.completed += 1
    if (started === 0) continue
    all.learned += 1
    if (!mastered && isDue(row) && inWindow(row.active)) all.due += 1
  }
  // A mark can come from another device before the progress.
  const known = knownWithoutProgress()
  all.mastered += known
  all.completed += known
  all.unseen += WORD_ID_MAP.size - rows.length - known
  return all
}

const knownWithoutProgress = () =>
  (['word', 'phrase', 'unmatched'] as const).flatMap(type =>
    Object.entries(markBucket(type)).filter(([id, { isMasteredOverride }]) => {
      const item = isMasteredOverride ? WORD_ID_MAP.get(id) : undefined
      return item?.contentType === type && !progressFor(item)
    }),
  ).length

export interface BookMetrics extends StageCounts {
  /** Each item once. */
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
  const total = WORD_ID_MAP.size
  return {
    ...stages,
    started: stages.learned,
    learned: stages.completed,
    total,
    complete: total > 0 && stages.completed === total,
    percent: total > 0 ? Math.round((stages.completed / total) * 100) : 0,
  }
}

export function currentBookCompletionMetrics(): Pick<BookMetrics, 'total' | 'completed' | 'complete'> {
  const { total, completed, complete } = bookProgressMetrics()
  return { total, completed, complete }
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
