import { sharedRead } from '../core/pin.ts'
import { type PersonalWordbook, personalWordbooks, refreshBooks, withoutDeleted } from './books.ts'
import type { Favorite } from './records.ts'
import { isUnanswered, type ListPage, readList } from './requests.ts'
import { changeRecords, isUnsent, type LibraryRun, onLibraryChange, onLibraryReset, ready, recordOf, recordsOf } from './store.ts'
import { type Keepable, keyOfTarget, targetKey } from './target.ts'

/** What the pages of favourites list. Everything comes from the device; reading from the service brings that up to date. */

// Order

/** The service orders writes by its own clock, as they arrive: one that it hasn't got yet will come after all that it has. */
const placeOf = (order?: string | null) => (order && isUnsent(order.split('|')[1]) ? `~${order}` : (order ?? ''))

/** When the item came into the book, or into any of its books. */
function addedAt(favorite: Favorite, book?: string): string {
  const cleared = placeOf(favorite.clear_order)
  let latest = ''
  for (const id of book ? [book] : favorite.books) {
    const operation = favorite.membership_ops?.[id]
    const place = placeOf(operation?.order)
    if (operation?.present && place > cleared && place > latest) latest = place
  }
  return latest.split('|', 1)[0] || favorite.added_at || favorite.updated_at || favorite.created_at || ''
}

/** The newest first; in a book, by when they came into it. */
export function sortFavoriteItems<Item extends Favorite>(items: readonly Item[], book?: string): Item[] {
  return items
    .map(item => ({ item, time: addedAt(item, book) }))
    .sort((a, b) => (a.time === b.time ? 0 : a.time < b.time ? 1 : -1))
    .map(({ item }) => item)
}

// On the device

/** Per book, and under an empty id all of them; until something changes. */
const lists = new Map<string, Favorite[]>()
for (const kind of ['favorite', 'book'] as const) onLibraryChange(kind, () => lists.clear())
onLibraryReset(() => lists.clear())

/** All favourites, or those of a book, the newest first. */
export function favorites(book = ''): Favorite[] {
  const known = lists.get(book)
  if (known) return known
  const held = recordsOf('favorite')
    .map(({ data }) => withoutDeleted(data))
    .filter(({ books }) => (book ? books.includes(book) : books.length > 0))
  const list = sortFavoriteItems(held, book)
  lists.set(book, list)
  return list
}

interface FavoriteSnapshot {
  /** All favourites have been read once: what is missing here is no favourite. */
  complete: boolean
  books: PersonalWordbook[]
  favorites: Favorite[]
}

/** Books and favourites at once. Until the device's records have been read, there is nothing in it. */
export const favoriteSnapshot = (): FavoriteSnapshot => ({
  complete: Boolean(recordOf('favoriteListState')),
  books: personalWordbooks(),
  favorites: favorites(),
})

// From the service

const readAll = sharedRead(async (run: LibraryRun) => {
  await Promise.all([
    refreshBooks(run, { force: true }),
    readList<ListPage<Favorite>>(run, '/v1/favorites', page => page.items.map(row => [`favorite:${keyOfTarget(row)}`, row])),
  ])
  if (!recordOf('favoriteListState')) await changeRecords(run, async changes => changes.put('favoriteListState', { updatedAt: Date.now() }))
}, onLibraryReset)

/** Brings all books and favourites up to date. */
export const refreshFavorites = async (options?: { force?: boolean }): Promise<void> => readAll(await ready(), options)

interface ReadOptions {
  /** Only what the device has. */
  cached?: boolean
  force?: boolean
}

/** Brings the device up to date. Where the service can't be reached, what the device has is what there is. */
async function upToDate({ cached, force }: ReadOptions) {
  await ready()
  if (cached) return
  await refreshFavorites({ force }).catch(error => {
    if (!isUnanswered(error)) throw error
  })
}

export async function getAllFavorites(options: ReadOptions = {}): Promise<Favorite[]> {
  await upToDate(options)
  return favorites()
}

export async function getPersonalWordbooks(options: ReadOptions = {}): Promise<PersonalWordbook[]> {
  await upToDate(options)
  return personalWordbooks()
}

export async function getPersonalWordbookItems(book: string, options: ReadOptions = {}): Promise<Favorite[]> {
  await upToDate(options)
  return favorites(book)
}

/** The ids of the books that hold an item, as the device knows it. */
export function getPersonalWordbookMemberships(item: Keepable): string[] {
  const favorite = recordOf(`favorite:${targetKey(item)}`)?.data
  return favorite ? withoutDeleted(favorite).books : []
}
