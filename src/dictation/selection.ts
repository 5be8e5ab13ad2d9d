import { toast } from '../core/page/display.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import type { MasteryStage } from '../engine/types.ts'
import { WORDS } from '../learning/current-book.ts'
import { allDueProgressEntries } from '../learning/lists.ts'
import { stageOf } from '../learning/progress.ts'
import { dailyTrainingScopeMatches } from '../learning/training-scope.ts'
import { warmDueStudyItems } from '../study/content/hydrate.ts'
import { globalDueStudyItems, warmWeakStudyItems, weakWords } from '../study/content/review-items.ts'
import { todayNewWords } from '../study/plan/allocation.ts'
import { currentDictationDraft, type ExportGuard } from './draft.ts'
import { buildDailyNewSelection, isPaperItem, MOST_ITEMS, type PaperItem } from './paper.ts'
import { coachingSource, currentTeacherDictationSource, customSelection } from './source.ts'

/** How far an item has been learnt, in words. */
export const STAGE: Record<MasteryStage, string> = { unseen: '未学习', learning: '学习中', consolidating: '巩固中', mastered: '已掌握' }

/** Which of the learner's words go onto a paper, in the order in which they are offered. */
export const RANGES = {
  weak: '重点加强',
  learning: STAGE.learning,
  consolidating: STAGE.consolidating,
  today: '今日新词',
  review: '今日复习',
  custom: '自定义日期',
  mastered: STAGE.mastered,
  unseen: STAGE.unseen,
  all: '全部词汇',
}
export type RangeKind = keyof typeof RANGES

function todayNewDictationItems(): PaperItem[] {
  return buildDailyNewSelection<PaperItem>(WORDS, WORDS.filter(dailyTrainingScopeMatches('today-new')), todayNewWords())
}

/** The learner's own items of a range, as far as they have been read. */
export function ownRangeItems(range: RangeKind): readonly PaperItem[] {
  if (range === 'weak') return weakWords().map(({ word }) => word)
  if (range === 'today') return todayNewDictationItems()
  if (range === 'review') return globalDueStudyItems()
  if (range === 'custom') return customSelection()?.items ?? []
  return range === 'all' ? WORDS : WORDS.filter(item => stageOf(item) === range)
}

/** All items of a range, or of what a teacher has brought along. */
export const rangeItems = (range: RangeKind): readonly PaperItem[] => currentTeacherDictationSource()?.items ?? ownRangeItems(range)

/** The items of a range between the numbers that the draft names; none when there aren't so many. */
export function dictationSelection(range: RangeKind = currentDictationDraft().range, items = rangeItems(range)): readonly PaperItem[] {
  const { rangeStart: start, rangeEnd } = currentDictationDraft()
  const end = rangeEnd ?? items.length
  const valid = Number.isInteger(start) && Number.isInteger(end) && start >= 1 && start <= end && end <= items.length
  return valid ? items.slice(start - 1, end) : []
}

/** Those that an online paper can hold: no official phrases, and no more than fit on it unless somebody has asked for them. */
export function dictationSupportedItems(range?: RangeKind, all?: readonly PaperItem[]): PaperItem[] {
  const items = dictationSelection(range, all).filter(item => item.word && (item.userMeaningZh || item.meaning) && isPaperItem(item))
  return currentDictationDraft().rangeEnd === null ? items.slice(0, MOST_ITEMS) : items
}

/** The number of the last item that is taken when nobody names one: the last of the range, or the last for which an online paper has room. */
export function lastTaken(range: RangeKind = currentDictationDraft().range): number {
  const items = rangeItems(range)
  // Looked for in the same list: reviews are new objects each time.
  const supported = currentDictationDraft().outputMode === 'online' ? dictationSupportedItems(range, items) : []
  return supported.length === MOST_ITEMS ? items.indexOf(supported[MOST_ITEMS - 1]) + 1 : items.length
}

export function dictationRangeLabel(range: RangeKind = currentDictationDraft().range): string {
  const source = currentTeacherDictationSource()
  const { rangeStart, rangeEnd } = currentDictationDraft()
  const { length } = rangeItems(range)
  const end = rangeEnd ?? lastTaken(range)
  const whole = rangeStart === 1 && end === length && (source ? Boolean(source.label) : rangeEnd === null)
  const numbers = whole ? '' : `第 ${rangeStart}—${end} 项`
  const name = source ? source.label || (coachingSource() ? source.studentName : `v${source.versionNo ?? 1}`) : nameOfRange(range)
  return [name, numbers].filter(Boolean).join(' · ')
}

function nameOfRange(range: RangeKind): string {
  const chosen = range === 'custom' ? customSelection() : null
  return chosen ? chosen.label || `${chosen.day} · ${chosen.source === 'review' ? '复习' : '新学'}` : RANGES[range]
}

// What has to be read first

/** How many of today's reviews there are, and how many of them can't be printed yet. */
export function currentDictationReviewSelection() {
  const due = allDueProgressEntries()
  const loaded = new Set(globalDueStudyItems().map(studyItemCacheKey))
  return { expected: due.length, missing: due.filter(({ identity }) => !loaded.has(identity.cacheKey)).length }
}

/** Reads today's reviews. What can't be read is missing afterwards. */
export const warmDictationReviewItems = () =>
  warmDueStudyItems().catch((error: unknown) => console.warn('Due items could not be read', error))

/** The items of a range once they are all at hand. Null when they aren't, or when nobody waits for them any more. */
export async function prepareDictationSelection(range: RangeKind, { isCurrent }: ExportGuard): Promise<readonly PaperItem[] | null> {
  if (!currentTeacherDictationSource()) {
    if (range === 'weak') await warmWeakStudyItems()
    if (range === 'review') await warmDictationReviewItems()
  }
  if (!isCurrent()) return null
  const missing = range === 'review' ? currentDictationReviewSelection().missing : 0
  if (missing === 0) return dictationSelection(range)
  toast(`还有 ${missing} 个今日复习词尚未读取，请联网后重试`)
  return null
}
