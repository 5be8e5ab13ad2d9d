import { type StudyMode, state } from '../core/state.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import type { ProgressMap } from '../engine/session.ts'
import type { ItemIdentity, StudyItem } from '../engine/types.ts'
import { WORDS } from '../learning/current-book.ts'
import { isManualMastered } from '../learning/mastery.ts'
import { progressFor, stageOf } from '../learning/progress.ts'
import { globalDueStudyItems, historicalDueStudyItems, weakWords } from './content/review-items.ts'
import { todayNewWords } from './plan/allocation.ts'

const wholeBook = () => (state.settings.excludeMastered ? WORDS.filter(item => stageOf(item) !== 'mastered') : WORDS)
const queues: Record<StudyMode, () => readonly StudyItem[]> = {
  new: () => todayNewWords(),
  review: () => globalDueStudyItems(),
  history: () => historicalDueStudyItems(),
  weak: () => weakWords().map(({ word }) => word),
  quick: () => WORDS.filter(item => !progressFor(item)?.day0Pass1Completed),
  fuzzy: () => WORDS.filter(item => stageOf(item) === 'consolidating'),
  all: wholeBook,
  'quick-preview': wholeBook,
}

/** What a session of the mode asks. Marked items are never among it. */
export const studyQueueForMode = (mode: StudyMode = state.study.filter): StudyItem[] =>
  // Older copies may name a mode that is gone.
  (Object.hasOwn(queues, mode) ? queues[mode] : wholeBook)().filter(item => !isManualMastered(item))

/** The progress of the items, as the engine looks it up. */
export const progressByStudyItem = (items: readonly ItemIdentity[]): ProgressMap =>
  Object.fromEntries(items.map(item => [studyItemCacheKey(item), progressFor(item)]))
