import type { PhraseItemRow } from '../cloud/content-rows.ts'
import type { WordRow } from '../learning/study-items.ts'

/** Where the shown items came from; empty for guests and while there are none. */
export type LibraryCacheState = '' | 'cached' | 'refreshing' | 'fresh' | 'offline'
export let libraryCacheState: LibraryCacheState = ''
export function setLibraryCacheState(next: LibraryCacheState) {
  libraryCacheState = next
}

/** Makes a book's words the items in study. The place in the list stays when the same book is shown again. */
export function setCurrentWords(_rows: readonly WordRow[], _preservePosition = false) {}

/** The same for a phrase book. */
export function setCurrentPhrases(_rows: readonly Partial<PhraseItemRow>[], _preservePosition = false) {}
