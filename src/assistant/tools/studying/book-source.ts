import { getPhraseBookEntries, getWordbookEntries } from '../../../cloud/content.ts'
import { AppError } from '../../../cloud/errors.ts'
import type { CoachingOverview } from '../../../cloud/teaching/coaching.ts'
import type { UserWordbook } from '../../../cloud/wordbooks.ts'
import { ownStudy, studyRun } from '../../../core/borrowed.ts'
import { canManageTeacherContent } from '../../../core/routes.ts'
import { type AppStudySession, type ContentKind, state } from '../../../core/state.ts'
import { studyItemCacheKey } from '../../../engine/items.ts'
import { sessionRemaining } from '../../../engine/session.ts'
import type { StudyItem } from '../../../engine/types.ts'
import { currentBook, currentBookTitle, hasActiveUserWordbookStudy, libraryStatus, WORDS } from '../../../learning/current-book.ts'
import { phraseStudyItemFromRow, wordStudyItemFromRow } from '../../../learning/study-items.ts'
import { loadLibrary, takeUpBook } from '../../../library/book.ts'
import { activateUserWordbookStudy } from '../../../library/own/opened-wordbook.ts'
import { userWordbookRevisionId } from '../../../library/own/user-wordbooks.ts'
import { loadRevision, userWordbookItems } from '../../../library/own/wordbook-items.ts'
import { readOverview } from '../../../practice/coaching/data.ts'
import { favoriteStudyItems } from '../../../practice/favourites/study.ts'
import { getPersonalWordbookItems } from '../../../private_library/favourite-lists.ts'
import { normalize } from '../keys.ts'
import { actionFailed, run, type ToolContext } from '../tool.ts'
import { resolveWordbook, wordbookDenied } from '../wordbooks/wordbooks.ts'

/** A word book with its items, by whatever the assistant knows of it. */

export interface BookSource {
  kind: 'official' | 'phrasebook' | 'user-wordbook' | 'favorite'
  id: string
  /** Of a user's word book. */
  revisionId: string | null
  title: string
  items: readonly StudyItem[]
}

interface BookChoice {
  /** An id, a revision's id, or an official book's code or name; without it the book in study is meant. */
  wordbookId?: string
  revisionId?: string
}

/**
 * `activate`: the book becomes the one in study, unless it is one of favourites, which have practice of their own; `official`: only
 * when it is an official one.
 */
export async function bookSource(
  { wordbookId = '', revisionId }: BookChoice,
  context: ToolContext,
  activate: boolean | 'official' = false,
): Promise<BookSource> {
  const wanted = wordbookId.trim()
  if (!wanted) return bookInStudy(context)
  const { kind, book, id } = await resolveWordbook(context, wanted)
  if (!book) throw wordbookDenied()
  const title = book.title ?? book.name ?? ''
  if (kind === 'user') return userBook(await ofRevision(book as UserWordbook, revisionId, context), context, activate === true)
  if (kind === 'favorite') {
    const items = await run(context, async () => favoriteStudyItems(await getPersonalWordbookItems(id), title))
    return { kind, id, revisionId: null, title, items }
  }
  const official = { id, title, code: book.code ?? '' }
  if (activate) await run(context, () => studyOfficialBook(kind === 'phrase' ? 'phrase' : 'word', official.code))
  const items = activate ? WORDS : await run(context, () => entriesOf(kind === 'phrase', official, context))
  return { kind: kind === 'phrase' ? 'phrasebook' : 'official', id, revisionId: null, title, items }
}

/** The book in study; loads it when the page hasn't yet. */
export async function bookInStudy(context: ToolContext): Promise<BookSource> {
  if (libraryStatus !== 'ready') await run(context, () => loadLibrary())
  const { activeUserWordbookId, activeUserRevisionId, contentType } = state.library
  const title = currentBookTitle()
  if (hasActiveUserWordbookStudy()) {
    return { kind: 'user-wordbook', id: activeUserWordbookId ?? '', revisionId: activeUserRevisionId, title, items: WORDS }
  }
  const kind = contentType === 'phrase' ? 'phrasebook' : 'official'
  return { kind, id: currentBook()?.id ?? '', revisionId: null, title, items: WORDS }
}

/** The learner's own session, when it was begun and isn't at its end. */
export function unfinished(): AppStudySession | null {
  const { session } = ownStudy()
  return session && session.cursor > 0 && sessionRemaining(session) > 0 ? session : null
}

/** The same, while it is on the screen. */
export const answering = () => (state.route === 'study' && !studyRun() ? unfinished() : null)

/** A book can take long to come: who has begun to answer meanwhile goes on with the old one. */
const isWanted = () => !answering()
const notTakenUp = (message: string) => actionFailed(answering() ? '你已经开始学习，词书没有更换' : message)

// Official books

const isStudied = (kind: ContentKind, code: string) =>
  libraryStatus === 'ready' && !hasActiveUserWordbookStudy() && state.library.contentType === kind && currentBook()?.code === code

/** Makes the book the one in study, and leaves the learner where they are. */
export async function studyOfficialBook(kind: ContentKind, code: string) {
  if (isStudied(kind, code)) return
  await takeUpBook(kind, code, isWanted)
  if (!isStudied(kind, code)) throw notTakenUp('指定官方词书尚未完成加载')
}

async function entriesOf(phrases: boolean, { id, code, title }: { id: string; code: string; title: string }, context: ToolContext) {
  const options = { sessionIdentity: context.identity, signal: context.signal }
  const book = { book_code: code, book_name: title }
  if (phrases) {
    return (await getPhraseBookEntries({ code }, options)).map((row, i) => phraseStudyItemFromRow({ ...row, ...book }, i))
  }
  const rows = await getWordbookEntries({ code }, 'source', options)
  return rows.map((row, i) => wordStudyItemFromRow({ ...row, ...book, wordbook_id: id }, i))
}

// Books that users have made

/** The book as the lists have it with this revision. */
async function ofRevision(book: UserWordbook, revisionId: string | undefined, context: ToolContext): Promise<UserWordbook> {
  if (!revisionId || userWordbookRevisionId(book) === revisionId) return book
  const found = await resolveWordbook(context, revisionId)
  const other = found.book as UserWordbook | null
  if (!other || other.id !== book.id || userWordbookRevisionId(other) !== revisionId) throw wordbookDenied()
  return other
}

async function userBook(book: UserWordbook, context: ToolContext, activate: boolean): Promise<BookSource> {
  const revisionId = userWordbookRevisionId(book)
  const source = { kind: 'user-wordbook', id: book.id, revisionId, title: book.title } as const
  const isActive = () =>
    hasActiveUserWordbookStudy() && state.library.activeUserWordbookId === book.id && state.library.activeUserRevisionId === revisionId
  if (!activate) {
    const { record } = await run(context, () =>
      loadRevision(book.id, revisionId).catch(error => {
        throw /Not allowed to read this wordbook/i.test(String(error?.message)) ? wordbookDenied() : error
      }),
    )
    return { ...source, items: userWordbookItems(record.data) }
  }
  if (!isActive() || libraryStatus !== 'ready') await run(context, () => activateUserWordbookStudy(book, isWanted))
  if (!isActive()) throw notTakenUp('词书尚未成功设为当前在背词书')
  return { ...source, items: WORDS }
}

// Some of a book's items

/** Everything that names an item: most results tell the model only its text, and people write that as they like. */
const namesOf = (item: StudyItem): string[] =>
  [item.contentId, item.revisionItemId, studyItemCacheKey(item), item.word].map(normalize).filter(Boolean)

const MOST_ITEMS = 25_000

/** The items that are named, in that order, or all of them; the first `quantity` of these. */
export function selectItems(
  items: readonly StudyItem[],
  { itemIds = [], quantity }: { itemIds?: readonly string[]; quantity?: number } = {},
) {
  const wanted = new Map(itemIds.map(id => [normalize(id), id]))
  let chosen = items
  if (wanted.size > 0) {
    const places = new Map([...wanted.keys()].map((name, place) => [name, place]))
    const placeOf = (item: StudyItem) => Math.min(...namesOf(item).map(name => places.get(name) ?? places.size))
    chosen = items.filter(item => placeOf(item) < places.size).sort((a, b) => placeOf(a) - placeOf(b))
    const found = new Set(chosen.flatMap(namesOf))
    const missing = [...wanted].flatMap(([name, id]) => (found.has(name) ? [] : id))
    if (missing.length > 0) {
      const message = `所选范围里没有：${missing.join('、')}`
      throw new AppError(message, { code: 'ASSISTANT_ITEM_SCOPE_MISMATCH', recoverable: true })
    }
  }
  if (quantity !== undefined) {
    if (!Number.isInteger(quantity) || quantity < 1 || quantity > MOST_ITEMS) throw actionFailed('词条数量无效')
    chosen = chosen.slice(0, quantity)
  }
  if (chosen.length === 0) throw actionFailed('当前范围没有可用词条', 'CONTENT_NOT_FOUND')
  return chosen
}

// Students

/** A student whom the user teaches; fails for everybody else. */
export async function studentFor(id: string, context: ToolContext): Promise<CoachingOverview['students'][number]> {
  if (!canManageTeacherContent()) throw new AppError('当前账号不能管理学生', { code: 'ASSISTANT_ROLE_DENIED' })
  const { students } = await run(context, () => readOverview(true))
  const student = students.find(student => student.id === id)
  if (!student) throw new AppError('当前账号没有该学生的教学权限', { code: 'ASSISTANT_STUDENT_SCOPE_DENIED' })
  return student
}
