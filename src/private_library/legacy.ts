import { getLearningItemsByIds } from '../cloud/content.ts'
import { readLegacyFavorites } from '../cloud/favourites.ts'
import { state } from '../core/state.ts'
import { request } from './requests.ts'
import { changeRecords, ready, recordOf, systemBookId } from './store.ts'
import { favoriteLibraryItem, keyOfTarget, type LibraryItem, type TargetKey } from './target.ts'

const BATCH = 50

/** The ids of a type's items that were favourites when the marks still said so. */
const marked = (marks: typeof state.marks.words) => Object.keys(marks).filter(id => marks[id].legacyFavorite)

/**
 * Takes over favourites from before there was a private library, once for each account and device. The service leaves alone what it
 * knows already: who has removed one since doesn't get it back.
 */
export async function ensureFavoriteMigration(): Promise<void> {
  const run = await ready()
  if (recordOf('legacyFavoriteMigration')) return
  const { books, items } = await run.after(readLegacyFavorites({ sessionIdentity: run.identity }))
  const { marks } = state
  const words = [...items.map(({ word_id }) => word_id), ...marked(marks.words)]
  const found = await run.after(getLearningItemsByIds(words, marked(marks.phrases), { sessionIdentity: run.identity }))
  const entries = marked(marks.unmatched).map(id => ({ user_entry_id: id, ...marks.unmatched[id] }))

  const system = new Set(books.filter(book => book.is_system).map(({ id }) => id))
  const favorites = new Map<TargetKey, LibraryItem & { books: string[] }>()
  for (const item of [...found.words, ...found.phrases, ...entries]) {
    try {
      const target = favoriteLibraryItem(item)
      const held = items
        .filter(({ word_id }) => word_id === target.word_id)
        .map(({ wordbook_id: id }) => (system.has(id) ? systemBookId : id))
      favorites.set(keyOfTarget(target), { ...target, books: held })
    } catch {
      // It can't be named any more, and must not keep the others out.
    }
  }
  const send = async (name: 'books' | 'items', rows: object[]) => {
    for (let from = 0; from < rows.length; from += BATCH) {
      const body = { books: [], items: [], [name]: rows.slice(from, from + BATCH) }
      await request(run, '/v1/legacy/favorites', { method: 'POST', body })
    }
  }
  await send(
    'books',
    books.filter(book => !book.is_system),
  )
  await send('items', [...favorites.values()])
  await changeRecords(run, async changes => changes.put('legacyFavoriteMigration', { completed: true }))
}
