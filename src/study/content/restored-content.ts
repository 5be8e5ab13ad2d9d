/*
 * Fills a restored session's content pool with complete entries from the device's content store.
 * It picks the items that lack theirs, reads them by owner and key in one transaction, and swaps
 * in those that match.
 */
import { learningStoreOwnerId, state } from '../../core/state.ts'
import { withContentStore } from '../../core/store/content-cache.ts'
import { completeStudyContentFields } from '../../core/store/save.ts'
import { studyItemCacheKey } from '../../engine/items.ts'
import type { StudyItem } from '../../engine/types.ts'

interface StoredItem {
  ownerId: string | null
  item: StudyItem
}

const isMissing = (item: StudyItem) => item.completeSchema && !item.completeEntry && item.revisionId && item.revisionItemId

/** Gives the items of a restored session the complete entries back that saved copies leave out. */
export async function hydrateRestoredCompleteStudyContent(ownerId: string): Promise<void> {
  const { session } = state.study
  const missing = session?.contentPool?.filter(isMissing) ?? []
  if (!session || missing.length === 0) return

  const reads: IDBRequest<StoredItem | undefined>[] = []
  await withContentStore('study_items', 'readonly', store => {
    for (const item of missing) reads.push(store.get(`user:${ownerId}:${studyItemCacheKey(item)}`))
    // Requests of one transaction finish in order, so the last stands for all.
    return reads.at(-1)
  })
  // The read takes time: another session or owner may have taken over, and must not get these
  // entries.
  if (state.study.session !== session || learningStoreOwnerId() !== ownerId) return

  const complete = new Map<StudyItem, StudyItem>()
  for (const [index, item] of missing.entries()) {
    const stored = reads[index]?.readyState === 'done' ? reads[index].result : undefined
    const found = stored?.item
    if (stored?.ownerId !== ownerId || !found?.completeEntry) continue
    if (found.revisionId !== item.revisionId || found.revisionItemId !== item.revisionItemId) continue
    // A stored copy with 2 corrections against the item's 1 replaces its other fields too. With
    // equal counts only the complete entry's fields are taken.
    const corrected = (found.correctionCount ?? 0) > (item.correctionCount ?? 0) ? found : {}
    complete.set(item, { ...item, ...corrected, ...completeStudyContentFields(found), completeSchema: item.completeSchema })
  }
  if (complete.size > 0) session.contentPool = session.contentPool!.map(item => complete.get(item) ?? item)
}
