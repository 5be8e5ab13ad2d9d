import { type StudyMode, state } from '../core/state.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import type { ProgressMap } from '../engine/session.ts'
import type { ItemIdentity, StudyItem } from '../engine/types.ts'
import { WORDS } from '../learning/current-book.ts'
import { isManualMastered } from '../learning/mastery.ts'
import { progressFor, stageOf } from '../learning/progress.ts'
import { globalDueStudyItems, historicalDueStudyItems, weakWords } from './content/review-items.ts'
import { todayNewWords } from './plan/allocation.ts'

interface Mode {
  label: string
  items(): readonly StudyItem[]
}

const wholeBook: Mode = {
  label: '完整队列',
  items: () => (state.settings.excludeMastered ? WORDS.filter(item => stageOf(item) !== 'mastered') : WORDS),
}
const modes: Record<StudyMode, Mode> = {
  new: { label: '学习新词', items: () => todayNewWords() },
  review: { label: '到期复习', items: () => globalDueStudyItems() },
  history: { label: '历史积压', items: () => historicalDueStudyItems() },
  weak: { label: '重点加强', items: () => weakWords().map(({ word }) => word) },
  quick: { label: '快速筛词', items: () => WORDS.filter(item => !progressFor(item)?.day0Pass1Completed) },
  fuzzy: { label: '巩固中词汇', items: () => WORDS.filter(item => stageOf(item) === 'consolidating') },
  all: wholeBook,
  'quick-preview': wholeBook,
}
/** Older copies may name a mode that is gone. */
const modeOf = (mode: StudyMode) => (Object.hasOwn(modes, mode) ? modes[mode] : wholeBook)

/** What a session of the mode asks. Marked items are never among it. */
export const studyQueueForMode = (mode: StudyMode = state.study.filter): StudyItem[] =>
  modeOf(mode)
    .items()
    .filter(item => !isManualMastered(item))

export const studyModeLabel = (): string => modeOf(state.study.filter).label

/** The progress of the items, as the engine looks it up. */
export const progressByStudyItem = (items: readonly ItemIdentity[]): ProgressMap =>
  Object.fromEntries(items.map(item => [studyItemCacheKey(item), progressFor(item)]))
