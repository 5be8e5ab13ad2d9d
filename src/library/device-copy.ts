import type { PhraseBookRow, WordbookRow } from '../cloud/content-rows.ts'
import type { PublicContentRecord } from '../core/content-cache.ts'
import type { ContentKind } from '../core/state.ts'

/** One book as the device keeps it, with the catalogue of its time. */
export interface BookContent {
  contentType: ContentKind
  bookCode: string
  sequenceMode: string
  books: readonly WordbookRow[]
  phraseBooks: readonly PhraseBookRow[]
  rows: readonly object[]
}

/** The device's copy of the chosen book, or null. */
export async function readVocabularyCache(): Promise<PublicContentRecord<BookContent> | null> {
  return null
}

/** At start: shows the chosen book from the device's copy. False when there is none. Never fails. */
export async function hydrateLibraryFromCache(): Promise<boolean> {
  return false
}
