import type { PhraseBookRow, WordbookRow } from '../cloud/content-rows.ts'
import type { PublicContentRecord } from '../core/content-cache.ts'
import type { ContentKind } from '../core/state.ts'
import type { PublishedBook } from '../learning/current-book.ts'

export interface Catalogue {
  books: WordbookRow[]
  phraseBooks: PhraseBookRow[]
  wordVersion: string | null
  phraseVersion: string | null
}

/** Why the catalogue of a kind could not be read last; empty when it could. */
export const bookCatalogErrors: Record<ContentKind, string> = { word: '', phrase: '' }
/** The kind whose catalogue the books page waits for. */
export const bookCatalogLoadType: ContentKind | null = null

/** In the order of the exams, with the names that are shown. */
export const sortWordbooks = <Book extends PublishedBook>(books: readonly Book[]): Book[] => [...books]

/** The published books. Fails when there are none of the required kind. */
export async function loadPublishedBookCatalog(_: { force?: boolean; requireType?: ContentKind }): Promise<PublicContentRecord<Catalogue>> {
  throw new Error('词书目录加载失败')
}

/** Makes a catalogue the one in use. A chosen book that it no longer has gives way to another. */
export function applyPublishedBookCatalog(_: PublicContentRecord<Catalogue>) {}

/** For the books page: true when there are books of the kind, after loading them if need be. */
export async function ensureBookCatalog(_kind: ContentKind, _options: { force?: boolean } = {}): Promise<boolean> {
  return Boolean(bookCatalogLoadType)
}
