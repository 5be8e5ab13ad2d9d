/*
 * Reads and changes the learner's marks, which live in the global state in one record per content
 * type. A change builds a new mark from the old one, puts it in its record, queues it for sending
 * unless it concerns favourites alone, and then saves.
 */
import { markUnsent } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { clockAfter } from '../engine/study-day.ts'
import type { ContentMark, ContentType, ItemIdentity, StudyItem } from '../engine/types.ts'

/** The marks of one type, by content id. */
export function markBucket(type: ContentType): Record<string, ContentMark> {
  if (type === 'unmatched') return state.marks.unmatched
  return type === 'phrase' ? state.marks.phrases : state.marks.words
}

export function markFor({ contentType, contentId }: ItemIdentity): ContentMark | null {
  const marks = markBucket(contentType)
  // Ids are free keys of a plain object: without the own-property test, an id such as
  // `constructor` would return something inherited.
  return Object.hasOwn(marks, contentId) ? marks[contentId] : null
}

export const queueMarkSync = (item: ItemIdentity, mark: ContentMark) => markUnsent('marks', studyItemCacheKey(item), mark.updatedAt)

/** These are the private library's own and aren't sent with the mark. */
const FAVOURITE_FIELDS: readonly string[] = ['isFavorite', 'favoriteStorage', 'favoriteUpdatedAt'] satisfies (keyof ContentMark)[]

/** Changes an item's mark. */
export function updateContentMark(
  item: ItemIdentity & Partial<Pick<StudyItem, 'word' | 'meaning'>>,
  changes: Partial<ContentMark>,
  persist = true,
): ContentMark {
  const { contentType: type, contentId: id } = item
  const old = markFor(item)
  const now = clockAfter(old?.updatedAt ?? 0)
  // An empty change passes this test too, so it is neither queued nor given a new `updatedAt`.
  const favouriteOnly = Object.keys(changes).every(field => FAVOURITE_FIELDS.includes(field))
  // Order matters: `changes` overrides the kept values, and the stamps after it override
  // `changes`. Setting a favourite on a mark with `updatedAt` 100 leaves 100 and renews only
  // `favoriteUpdatedAt`.
  const mark: ContentMark = {
    ...old,
    isFavorite: Boolean(old?.isFavorite),
    isMasteredOverride: Boolean(old?.isMasteredOverride),
    previousProgress: old?.previousProgress ?? null,
    ...(type === 'unmatched' && { progressSnapshot: old?.progressSnapshot ?? null }),
    displayText: old?.displayText || (item.word ?? ''),
    meaningZh: old?.meaningZh || (item.meaning ?? ''),
    updatedAt: favouriteOnly ? (old?.updatedAt ?? 0) : now,
    ...changes,
    ...('isFavorite' in changes && { favoriteStorage: 'r2', favoriteUpdatedAt: now }),
    ...(!favouriteOnly && { masterUpdatedAt: now }),
  }
  markBucket(type)[id] = mark
  if (!favouriteOnly) queueMarkSync(item, mark)
  if (persist) saveState()
  return mark
}
