import { markUnsent } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { entityTypeOf, studyItemCacheKey, textOf } from '../engine/items.ts'
import { clockAfter } from '../engine/study-day.ts'
import type { ContentMark, ContentType } from '../engine/types.ts'
import { type AnyItem, wordIdOf } from './progress.ts'

/** The marks of one type, by content id. */
export function markBucket(type: ContentType): Record<string, ContentMark> {
  if (type === 'unmatched') return state.marks.unmatched
  return type === 'phrase' ? state.marks.phrases : state.marks.words
}

export function markFor(item: AnyItem): ContentMark | null {
  const id = wordIdOf(item)
  const marks = markBucket(entityTypeOf(item))
  return id && Object.hasOwn(marks, id) ? marks[id] : null
}

export const queueMarkSync = (item: AnyItem, mark: ContentMark) =>
  markUnsent('marks', studyItemCacheKey(entityTypeOf(item), wordIdOf(item)), mark.updatedAt)

/** These are the private library's own and aren't sent with the mark. */
const FAVOURITE_FIELDS: readonly string[] = ['isFavorite', 'favoriteStorage', 'favoriteUpdatedAt'] satisfies (keyof ContentMark)[]

/** Changes an item's mark; null when the item has no id. */
export function updateContentMark(item: AnyItem, changes: Partial<ContentMark>, persist = true): ContentMark | null {
  const id = wordIdOf(item)
  if (!id) return null
  const type = entityTypeOf(item)
  const old = markFor(item)
  const now = clockAfter(old?.updatedAt ?? 0)
  const favouriteOnly = Object.keys(changes).every(field => FAVOURITE_FIELDS.includes(field))
  const mark: ContentMark = {
    ...old,
    isFavorite: Boolean(old?.isFavorite),
    isMasteredOverride: Boolean(old?.isMasteredOverride),
    previousProgress: old?.previousProgress ?? null,
    ...(type === 'unmatched' && { progressSnapshot: old?.progressSnapshot ?? null }),
    displayText: old?.displayText || textOf(item),
    meaningZh: old?.meaningZh || String((item as { meaning?: string })?.meaning ?? ''),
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
