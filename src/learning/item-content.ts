import { privateStudyItemCacheKey } from '../engine/items.ts'
import type { ContentType, ProgressEntry, StudyItem } from '../engine/types.ts'
import { BOOKS, PHRASE_BOOKS, WORD_ID_MAP } from './current-book.ts'
import { dueStudyItemCache, privateDueStudyItemCache } from './item-cache.ts'
import { type ProgressEntryRecord, privateStudyItemMatchesProgress, privateWordbookSourceFromProgress } from './progress.ts'

/** The best content at hand for an item; of a user word book's item, if possible, exactly what its progress came from. */
export function currentStudyContentByIdentity(type: ContentType, id: string, progress?: ProgressEntry | null): StudyItem | null {
  const installed = WORD_ID_MAP.get(id)
  const inBook = installed?.contentType === type ? installed : undefined
  const cached = dueStudyItemCache.get(`${type}:${id}`)
  if (progress && privateWordbookSourceFromProgress(progress)) {
    const own = privateDueStudyItemCache.get(privateStudyItemCacheKey(progress, { contentType: type, contentId: id }))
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
  return records.slice(0, limit).flatMap(({ identity: { type, id }, progress }) => {
    const item = currentStudyContentByIdentity(type, id, progress)
    if (!item) return []
    if (type === 'unmatched') return { ...item, userEntryId: id, revisionId: progress.revisionId ?? item.revisionId ?? null }
    if (type === 'phrase') {
      const book = PHRASE_BOOKS.find(({ id: bookId }) => bookId === progress.phraseBookId)
      const names = book && { bookCode: book.code, bookName: book.name, bookExam: book.exam ?? '', bookLevel: book.level ?? '' }
      return { ...item, phraseBookId: progress.phraseBookId || item.phraseBookId, ...names }
    }
    const book = BOOKS.find(({ id: bookId }) => bookId === progress.bookId)
    return { ...item, bookId: progress.bookId || item.bookId, ...(book && { bookCode: book.code, bookName: book.name }) }
  })
}
