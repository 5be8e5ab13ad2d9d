import { state } from '../../core/state.ts'
import { sameItem, studyItemCacheKey } from '../../engine/items.ts'
import type { ItemIdentity, ItemIdentityKey, StudyItem, StudyQueueItem } from '../../engine/types.ts'
import { currentStudyContentByIdentity } from '../../learning/item-content.ts'
import { progressFor } from '../../learning/progress.ts'

/** A list of content is never changed in place: what was found in it once stays right. */
const indexes = new WeakMap<readonly StudyItem[], ReadonlyMap<ItemIdentityKey, StudyItem>>()

function inSession(identity: ItemIdentity): StudyItem | undefined {
  const pool = state.study.session?.contentPool
  if (!pool) return undefined
  let index = indexes.get(pool)
  if (!index) {
    index = new Map(pool.map(item => [studyItemCacheKey(item), item]))
    indexes.set(pool, index)
  }
  return index.get(studyItemCacheKey(identity))
}

const contentOf = (identity: ItemIdentity): StudyItem | null =>
  inSession(identity) ?? currentStudyContentByIdentity(identity, progressFor(identity))

/** What the entry asks about. Null when its content isn't at hand. */
export const studyContentForQueueItem = (entry: StudyQueueItem | null): StudyItem | null => entry && contentOf(entry)

/** An item of the session or an option of the current question. An option can come from a book that is gone by now: the question knows enough of it. */
export function studyContentOf(identity: ItemIdentity): StudyItem | null {
  const { contentType, contentId } = identity
  const found = contentOf(identity)
  const { question } = state.study
  const option = question?.options.find(shown => sameItem(shown, identity))
  if (!option || found?.meaning) return found
  const meaning = option.meaningLabel || (question?.direction === 'en_to_zh' ? option.label : '')
  if (!meaning) return found
  if (found) return { ...found, meaning }
  const word = option.word || (question?.direction === 'zh_to_en' ? option.label : '')
  return {
    contentType,
    contentId,
    ...(contentType === 'unmatched' && { userEntryId: contentId }),
    word,
    normalizedLemma: word,
    meaning,
    sourceOrder: 0,
  }
}

/** Collocations as one text. They come as a list, as its JSON, or as a text. */
export function collocationText(value: unknown): string {
  if (typeof value === 'string') {
    try {
      const parsed: unknown = JSON.parse(value)
      return Array.isArray(parsed) ? collocationText(parsed) : value
    } catch {
      return value
    }
  }
  if (!Array.isArray(value)) return ''
  return value
    .map(entry => (typeof entry === 'string' ? entry : entry?.text || entry?.collocation))
    .filter(Boolean)
    .join(' · ')
}
