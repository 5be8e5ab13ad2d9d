import { AppError } from '../cloud/errors.ts'
import { defaultBookId, ensureWritableBook } from './books.ts'
import { enqueue } from './outbox.ts'
import type { Favorite } from './records.ts'
import { MEMBERSHIP, type MembershipBody } from './replay.ts'
import { ready, recordsOf } from './store.ts'
import { favoriteLibraryItem, type Keepable, keyOfTarget, type LibraryItem } from './target.ts'

/** Which books hold an item. Each change is shown at once and sent later. */

/** An item of any kind, or the id or key of a favourite. */
type ItemOrKey = Keepable | string

function itemOf(item: ItemOrKey): LibraryItem {
  if (typeof item === 'object') return favoriteLibraryItem(item)
  const found = recordsOf('favorite').find(({ data }) => [data.word_id, data.phrase_id, data.user_entry_id, data.target_key].includes(item))
  if (!found) throw new AppError('请重新读取该词条后操作', { code: 'TARGET_NOT_CACHED', status: 400 })
  return favoriteLibraryItem(found.data)
}

async function changeMembership(item: ItemOrKey, action: MembershipBody['action'], book?: string): Promise<Favorite> {
  const run = await ready()
  const body: MembershipBody = {
    ...itemOf(item),
    action,
    book_id: action === 'remove_all' ? null : (book ?? defaultBookId()),
    // Who names a book wants the item there, not in both.
    ...(action === 'add' && book && { remove_default: true }),
  }
  if (action === 'add') await ensureWritableBook(run, body.book_id!)
  return enqueue(run, `favorite:${keyOfTarget(body)}`, {
    method: 'PUT',
    path: MEMBERSHIP,
    body: { ...body },
    shows: { default_book_id: defaultBookId() },
  })
}

/** Into the default book, or out of all. */
export const setFavorite = (item: Keepable, favorite: boolean) => changeMembership(item, favorite ? 'add' : 'remove_all')
export const addWordToPersonalWordbook = (item: ItemOrKey, book?: string) => changeMembership(item, 'add', book)
export const removeWordFromPersonalWordbook = (book: string, item: ItemOrKey) => changeMembership(item, 'remove', book)
export const removeWordFromAllPersonalWordbooks = (item: ItemOrKey) => changeMembership(item, 'remove_all')
