/*
 * Resolves what a learner has studied to displayable content. The word map of the current book,
 * the shared cache and the private cache are tried in turn, and the private one only when the
 * progress points to a user's word book. Progress records then pass through the same lookup one by
 * one, and each hit is copied and stamped with the book or revision from its progress.
 */
import { privateStudyItemCacheKey, studyItemCacheKey } from '../engine/items.ts'
import type { ItemIdentity, ProgressEntry, StudyItem } from '../engine/types.ts'
import { BOOKS, PHRASE_BOOKS, WORD_ID_MAP } from './current-book.ts'
import { privateStudyItemCache, studyItemCache } from './item-cache.ts'
import { type ProgressEntryRecord, privateStudyItemMatchesProgress, privateWordbookSourceFromProgress } from './progress.ts'

/** The best content at hand for an item; of a user word book's item, if possible, exactly what its progress came from. */
export function currentStudyContentByIdentity(identity: ItemIdentity, progress?: ProgressEntry | null): StudyItem | null {
  const installed = WORD_ID_MAP.get(identity.contentId)
  // The map is keyed by content id alone, so an entry of another type under the same id must not
  // pass.
  const inBook = installed?.contentType === identity.contentType ? installed : undefined
  const cached = studyItemCache.get(studyItemCacheKey(identity))
  if (progress && privateWordbookSourceFromProgress(progress)) {
    const own = privateStudyItemCache.get(privateStudyItemCacheKey(progress, identity))
    // The first copy that matches wins; if none does, the fallback below returns a copy that need
    // not match.
    const exact = [inBook, own, cached].find(item => item && privateStudyItemMatchesProgress(item, progress))
    if (exact) return exact
  }
  return inBook ?? cached ?? null
}

/** The items whose content is at hand, with the book or revision in which each was studied. */
export function studyItemsForProgressEntries(
  records: readonly Pick<ProgressEntryRecord, 'identity' | 'progress'>[],
  limit = Number.POSITIVE_INFINITY,
): StudyItem[] {
  // The limit cuts records before those without content drop out: of 5 records with 2 unknown, 3
  // items come back.
  return records.slice(0, limit).flatMap(({ identity, progress }) => {
    const { contentType, contentId } = identity
    const item = currentStudyContentByIdentity(identity, progress)
    if (!item) return []
    if (contentType === 'unmatched') return { ...item, userEntryId: contentId, revisionId: item.revisionId ?? progress.revisionId ?? null }
    if (contentType === 'phrase') {
      const book = PHRASE_BOOKS.find(({ id }) => id === progress.phraseBookId)
      // Without a listed book this is undefined, and spreading it leaves the item's own names in
      // place.
      const names = book && { bookCode: book.code, bookName: book.name, bookExam: book.exam ?? '', bookLevel: book.level ?? '' }
      return { ...item, phraseBookId: progress.phraseBookId || item.phraseBookId, ...names }
    }
    const book = BOOKS.find(({ id }) => id === progress.bookId)
    return { ...item, bookId: progress.bookId || item.bookId, ...(book && { bookCode: book.code, bookName: book.name }) }
  })
}
