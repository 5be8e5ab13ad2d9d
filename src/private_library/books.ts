import { AppError } from '../cloud/errors.ts'
import { sharedRead } from '../core/pin.ts'
import { isUuid } from '../engine/uuid.ts'
import { enqueue, flush, queueWrite } from './outbox.ts'
import type { Favorite, PersonalWordbookRow, Write } from './records.ts'
import { type ListPage, readList } from './requests.ts'
import { changeRecords, type LibraryRun, onLibraryReset, ready, recordOf, recordsOf, storedWrites, systemBookId } from './store.ts'

/** The books in which a learner keeps favourites. One of them takes those for which no book is named. */

export interface PersonalWordbook extends PersonalWordbookRow {
  is_default: boolean
  /** Null until all favourites have been read once. */
  word_count: number | null
}

// On the device

const isDeleted = (id: string) => Boolean(recordOf(`book:${id}`)?.data.deleted)

/** The favourite with the books that are still there. */
export function withoutDeleted(favorite: Favorite): Favorite {
  const { books } = favorite
  return books.some(isDeleted) ? { ...favorite, books: books.filter(id => !isDeleted(id)) } : favorite
}

export function defaultBookId(): string {
  const chosen = recordOf('defaultBook')?.data.default_book_id
  return chosen && !isDeleted(chosen) ? chosen : systemBookId
}

const systemBook = (): PersonalWordbookRow => ({
  id: systemBookId,
  name: '收藏单词',
  is_system: true,
  deleted: false,
  created_at: '',
  updated_at: '',
})

/** Every book as the device knows it, the default one first, then the oldest. */
export function personalWordbooks(): PersonalWordbook[] {
  const rows = recordsOf('book').map(({ data }) => data)
  if (systemBookId && !rows.some(({ id }) => id === systemBookId)) rows.push(systemBook())
  const counts = new Map<string, number>()
  for (const { data } of recordsOf('favorite')) for (const book of data.books) counts.set(book, (counts.get(book) ?? 0) + 1)
  const counted = Boolean(recordOf('favoriteListState'))
  const standard = defaultBookId()
  return rows
    .filter(({ deleted }) => !deleted)
    .map(row => ({ ...row, is_default: row.id === standard, word_count: counted ? (counts.get(row.id) ?? 0) : null }))
    .sort((a, b) => Number(b.is_default) - Number(a.is_default) || (a.created_at < b.created_at ? -1 : 1))
}

// From the service

export const refreshBooks = sharedRead(
  (run: LibraryRun) =>
    readList<ListPage<PersonalWordbookRow> & { default_book_id: string }>(run, '/v1/wordbooks', page => [
      ...page.items.map(row => [`book:${row.id}`, row] as [`book:${string}`, object]),
      ['defaultBook', { default_book_id: page.default_book_id }],
    ]),
  onLibraryReset,
)

/** The book, if favourites can be put into it; one that the device doesn't know may be new. */
export async function ensureWritableBook(run: LibraryRun, id: string): Promise<void> {
  if (!isUuid(id)) throw new AppError('收藏本标识无效', { code: 'INVALID_ID', status: 400 })
  const exists = () => id === systemBookId || recordOf(`book:${id}`)?.data.deleted === false
  if (exists()) return
  await refreshBooks(run, { force: true })
  if (!exists()) throw new AppError('未找到这个单词本，请刷新后重试', { code: 'INVALID_BOOK', status: 404 })
}

// Changes

const LONGEST_NAME = 120

function bookName(name: string, message: string) {
  const taken = name.trim()
  if (!taken || taken.length > LONGEST_NAME) throw new AppError(message, { code: 'INVALID_BOOK', status: 400 })
  return taken
}

/** Code of a failure after which there may be the new book all the same. */
export const SAVE_UNCONFIRMED = 'SAVE_UNCONFIRMED'

interface NewBookOptions {
  /** For a caller that may have to ask again: the same id never makes a second book. */
  id?: string
  operationId?: string
}

/** Makes a book. It takes the service: before that has the book, nothing can be put into it. */
export async function createPersonalWordbook(name: string, { id, operationId }: NewBookOptions = {}): Promise<PersonalWordbookRow> {
  const title = bookName(name, '收藏本名称长度无效')
  const run = await ready()
  const unconfirmed = (await storedWrites(run)).find(
    (entry): entry is Write =>
      !entry.kind && entry.method === 'POST' && entry.path === '/v1/wordbooks' && (id ? entry.body.id === id : entry.body.name === title),
  )
  const bookId = String(unconfirmed?.body.id ?? id ?? crypto.randomUUID())
  const operation = unconfirmed?.id ?? operationId ?? crypto.randomUUID()
  const created = () => recordOf(`book:${bookId}`)?.data
  if (!unconfirmed) {
    await refreshBooks(run)
    if (created()?.name === title && !created()?.deleted) return created()!
    const body = { id: bookId, name: title }
    const write = { method: 'POST', path: '/v1/wordbooks', body, shows: null, operationId: operation } as const
    await changeRecords(run, changes => queueWrite(run, changes, `book:${bookId}`, write))
  }
  const { refused } = await flush().catch(() => {
    // It waits in the outbox, and the service may have it already.
    throw new AppError('单词本尚未确认创建，稍后会自动完成', { code: SAVE_UNCONFIRMED })
  })
  if (refused.has(operation)) throw refused.get(operation)
  const book = created()
  if (!book) throw new AppError('保存结果尚未确认，请刷新后重试', { code: SAVE_UNCONFIRMED })
  return book
}

export async function renamePersonalWordbook(id: string, name: string): Promise<PersonalWordbookRow> {
  const title = bookName(name, '收藏本名称或标识无效')
  return changeBook(await ready(), id, { name: title })
}

/** Deletes a book. What no other one holds isn't a favourite any more. */
export async function deletePersonalWordbook(id: string): Promise<PersonalWordbookRow> {
  return changeBook(await ready(), id, { deleted: true })
}

function changeBook(run: LibraryRun, id: string, changes: Partial<PersonalWordbookRow>) {
  if (!isUuid(id)) throw new AppError('收藏本名称或标识无效', { code: 'INVALID_BOOK', status: 400 })
  // The service leaves it as it is.
  if (id === systemBookId) throw new AppError(`系统收藏本不能${changes.deleted ? '删除' : '重命名'}`, { code: 'SYSTEM_BOOK', status: 400 })
  return enqueue(run, `book:${id}`, { method: 'PATCH', path: `/v1/wordbooks/${id}`, body: changes, shows: changes })
}

export async function setDefaultPersonalWordbook(id: string): Promise<void> {
  const run = await ready()
  await ensureWritableBook(run, id)
  const shows = { default_book_id: id }
  await enqueue(run, 'defaultBook', { method: 'PUT', path: '/v1/wordbooks/default', body: { book_id: id }, shows })
}
