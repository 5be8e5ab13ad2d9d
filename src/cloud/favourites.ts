/*
 * Reads two tables of one user's rows side by side, 500 to a page, under one session identity.
 */
import { cloud } from './cloud.ts'
import { at, select } from './rest.ts'
import type { CallOptions } from './session.ts'

const book = { id: '', name: '', is_system: false }
const item = { wordbook_id: '', word_id: '', display_text: null as string | null, meaning_zh: null as string | null }

/** Favourites and their books from before there was a private library. */
export async function readLegacyFavorites(options: CallOptions = {}): Promise<{ books: (typeof book)[]; items: (typeof item)[] }> {
  const pinned = { ...options, sessionIdentity: options.sessionIdentity ?? cloud.sessionIdentity() }
  // Ends in a comma because each read appends its own tie-breakers; without them, rows with equal
  // `created_at` could change places between pages.
  const own = at`&owner_id=eq.${pinned.sessionIdentity.userId}&order=created_at,`
  const [books, items] = await Promise.all([
    cloud.pagedRest<typeof book>(`${select('personal_wordbooks', book) + own}id`, 500, pinned),
    cloud.pagedRest<typeof item>(`${select('personal_wordbook_items', item) + own}wordbook_id,word_id`, 500, pinned),
  ])
  return { books, items }
}
