import { openRoom } from '../../core/rooms.ts'
import { state } from '../../core/state.ts'
import { bookKey, type PublicContentRecord, peek, seed } from '../../core/store/content-cache.ts'
import { hasActiveUserWordbookStudy } from '../../learning/current-book.ts'
import { type BookContent, chosenKey, showBook } from '../install.ts'

/** Where the browser's text storage kept the last book before the content database did. */
const OLDER_COPY = 'quillora_vocab_cache_v1'

/** Moves that copy into the content database: it takes up half of the text storage. */
async function carryOver() {
  try {
    const text = localStorage.getItem(OLDER_COPY)
    if (!text) return
    const copy = JSON.parse(text) as Partial<BookContent> & { contentVersion?: string | null; savedAt?: number }
    if (copy?.bookCode && Array.isArray(copy.rows) && copy.rows.length > 0) {
      const key = bookKey(copy.contentType ?? 'word', copy.bookCode, copy.sequenceMode)
      await seed(key, { ...copy, contentType: copy.contentType ?? 'word' }, { version: copy.contentVersion, cachedAt: copy.savedAt })
    }
    localStorage.removeItem(OLDER_COPY)
  } catch {
    // Damaged, or the browser keeps nothing for this page.
  }
}

/** The device's copy of a book, by default of the chosen one, or null. Every book that was opened once has one. */
export async function readVocabularyCache(key = chosenKey()): Promise<PublicContentRecord<BookContent> | null> {
  await carryOver()
  return peek<BookContent>(key)
}

/** At start, for a signed-in account: makes the device's copy of the chosen book the one in use. False without one. Never fails. */
export async function hydrateLibraryFromCache(): Promise<boolean> {
  const owner = state.cloudProfile?.id
  try {
    if (hasActiveUserWordbookStudy()) return await (await openRoom('library')).hydrateActiveUserWordbook()
    const record = await readVocabularyCache()
    return record !== null && state.cloudProfile?.id === owner && showBook(record, 'cached', true) !== false
  } catch (error) {
    console.warn('The book on the device could not be used', error)
    return false
  }
}
