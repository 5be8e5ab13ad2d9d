import type { Favorite, Write } from './records.ts'
import type { LibraryItem } from './target.ts'

export const MEMBERSHIP = '/v1/favorites/membership'

export interface MembershipBody extends LibraryItem {
  action: 'add' | 'remove' | 'remove_all'
  book_id: string | null
  /** Also out of the default book. */
  remove_default?: boolean
}

/** What a record shows with a write on top of it. */
export function applied(data: unknown, write: Write): unknown {
  if (write.path === MEMBERSHIP) return withMembership(data as Favorite | undefined, write)
  return write.shows ? { ...(data as object), ...write.shows } : data
}

/** The favourite after one more tap, as the service will make it. */
function withMembership(favorite: Favorite | undefined, { id, createdAt, body, shows }: Write): Favorite {
  const { action, book_id, remove_default, ...item } = body as unknown as MembershipBody
  const time = new Date(createdAt).toISOString()
  const order = `${time}|${id}`
  const books = new Set(favorite?.books)
  let operations = { ...favorite?.membership_ops }
  const put = (book: string, present: boolean) => {
    if (present) books.add(book)
    else books.delete(book)
    operations[book] = { present, order }
  }
  if (action === 'remove_all') {
    books.clear()
    operations = {}
  } else if (book_id) put(book_id, action === 'add')
  const standard = String(shows?.default_book_id ?? '')
  if (remove_default && standard && standard !== book_id) put(standard, false)
  // What this tap says nothing of stays as it was kept.
  const told = Object.entries(item).filter(([, value]) => !favorite || (value !== '' && value !== null))
  return {
    ...favorite,
    ...(Object.fromEntries(told) as typeof item),
    books: [...books],
    is_favorite: books.size > 0,
    membership_ops: operations,
    clear_order: action === 'remove_all' ? order : favorite?.clear_order,
    added_at: action === 'add' ? time : favorite?.added_at,
  }
}
