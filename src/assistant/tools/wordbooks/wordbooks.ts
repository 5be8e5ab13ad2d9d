/*
 * Lists, reads, corrects, archives and deletes word books for the assistant. A wanted id, code or
 * name goes through `resolveWordbook`, which tries the account's own lists first, then official,
 * phrase and favourite books, then archived ones. Reading then splits by kind: a user's book is
 * paged by the backend, while the other kinds are fetched whole and cut into pages here. The tools
 * that change something read the result back and throw if it doesn't show the change, so their
 * success summaries rest on a second request.
 */
import { getPhraseBookEntries, getPublishedPhraseBooks, getPublishedWordbooks, getWordbookEntries } from '../../../cloud/content.ts'
import { AppError } from '../../../cloud/errors.ts'
import {
  archiveUserWordbook,
  correctUserWordbookItem,
  getUserWordbookItemCorrections,
  getUserWordbookItems,
  getUserWordbooks,
  type UserWordbook,
  type WordbookPage,
} from '../../../cloud/wordbooks.ts'
import { canManageTeacherContent } from '../../../core/routes.ts'
import { progressIsWhole } from '../../../core/store/persist.ts'
import { countsFor } from '../../../engine/items.ts'
import { normalizeVocabularyDisplay } from '../../../engine/spelling.ts'
import { isUuid } from '../../../engine/uuid.ts'
import { studyItemCache } from '../../../learning/item-cache.ts'
import { progressFor } from '../../../learning/progress.ts'
import { CHINESE, HEADWORD } from '../../../library/import/vocabulary-rows.ts'
import { openedWordbook } from '../../../library/own/wordbook-items.ts'
import { getPersonalWordbookItems, getPersonalWordbooks } from '../../../private_library/favourite-lists.ts'
import { getRichRevision } from '../../../private_library/rich-documents.ts'
import { canCorrectUserWordbookItem, takeOverCorrection } from '../../../study/reports/correction.ts'
import { afterArchiving, afterDeleting, deleteBook } from '../../../sync/wordbook-removal.ts'
import { normalize } from '../keys.ts'
import { finders } from '../names.ts'
import { boolean, idOrName, integer, object, text } from '../schema.ts'
import { refreshWordbooks } from '../teaching/assignments.ts'
import { DONE, pageOf, paging, run, type ToolContext, type ToolResult, tool, unread, visibleTitle } from '../tool.ts'

/** The word books that there are: the account's own, those it was given, official ones and favourites. */

/** Own books, those for a teacher's classes, and what teachers have given. */
export async function catalog(context: ToolContext): Promise<UserWordbook[]> {
  // The lists are joined without removing duplicates, so one book may occur twice, for example as
  // an own book and as an assigned one. Lookups with `find` take the first, which makes this order
  // count: own, teacher, assigned.
  const lists = await run(context, () =>
    Promise.all([getUserWordbooks('mine'), canManageTeacherContent() ? getUserWordbooks('teacher') : [], getUserWordbooks('assigned')]),
  )
  return lists.flat()
}

/**
 * `book` is null when no list had a match. `id` is then the wanted text as it was given, which may
 * still be a name.
 */
interface Found {
  kind: 'user' | 'official' | 'phrase' | 'favorite'
  book: { id: string; title?: string; name?: string; code?: string } | null
  id: string
  /** The revision that was named. */
  revisionId?: string
}

/** The book that somebody means by an id, a code or a name. */
export async function resolveWordbook(context: ToolContext, wanted: string): Promise<Found> {
  const books = await catalog(context)
  // Both sides are normalized before they are compared, and a missing or empty name matches
  // nothing.
  const isMeant = (name?: string) => Boolean(name) && normalize(name) === normalize(wanted)
  const called = books.filter(({ title }) => isMeant(title))
  // An id or revision id wins over a title. With titles alone, one book listed twice still counts
  // as one, but two different ids under the same title leave `own` undefined and the search goes
  // on. With no match at all, `every` is true of the empty list and `called[0]` is undefined.
  const own =
    books.find(book => [book.id, book.current_revision_id, book.revision?.id].includes(wanted)) ??
    // Two of the same name are told apart by their ids alone.
    (called.every(({ id }) => id === called[0].id) ? called[0] : undefined)
  if (own) {
    // Students have the revision that they were given, not the newest one.
    const revisionId = [own.current_revision_id, own.revision?.id].includes(wanted) ? wanted : own.assignment?.revision_id
    // For an own book named by title or book id there is no assignment, so `revisionId` is left
    // out and the reader asks for no particular revision.
    return { kind: 'user', book: own, id: own.id, ...(revisionId && { revisionId }) }
  }
  // The first book whose id, code or name matches is taken, so here, unlike with own books, a
  // repeated name isn't treated as ambiguous.
  const named = (kind: Found['kind'], books: readonly NonNullable<Found['book']>[]): Found | null => {
    const book = books.find(({ id, code, name }) => [id, code, name].some(isMeant))
    return book ? { kind, book, id: book.id } : null
  }
  const [official, phrase, favorite] = await run(context, () =>
    Promise.all([getPublishedWordbooks(), getPublishedPhraseBooks(), getPersonalWordbooks({ cached: true })]),
  )
  // The order decides when several kinds share a name: official, phrase, favourite. The last
  // request is only made when the three lists already fetched have no match, since `??` stops at
  // the first result.
  const found =
    named('official', official) ??
    named('phrase', phrase) ??
    named('favorite', favorite) ??
    // This device may not have read its books yet.
    named('favorite', await run(context, () => getPersonalWordbooks()))
  if (found) return found
  // No list has the learner's archived books, but they are brought back by their names.
  const archived = isUuid(wanted) ? [] : await run(context, () => getUserWordbooks('mine', { archived: true }))
  // Only a single archived match is accepted. Two archived books with the same title fall through
  // to the last return, as do ids, for which the archived list isn't fetched at all.
  const [book, ...others] = archived.filter(({ title }) => isMeant(title))
  if (book && !others.length) return { kind: 'user', book, id: book.id }
  // The backend decides whether it may be read.
  return { kind: 'user', book: null, id: wanted }
}

// Registered under the key that the archive and delete schemas give to `idOrName`. Only the id is
// passed on, so a named revision is lost here.
finders.wordbook = async (context, name) => (await resolveWordbook(context, name)).id

/** It may not exist, or belong to somebody else. */
export const wordbookDenied = () =>
  new AppError(
    '未找到该词书，或当前账号无权读取该词书；请先使用 list_wordbooks / list_favorites / list_builtin_content 查询当前可用的词书中文名称后重试',
    { code: 'WORDBOOK_READ_DENIED', recoverable: true },
  )

type ReadOptions = Parameters<typeof getUserWordbookItems>[1]

/**
 * Options are spread last, so a caller's values take precedence over the session identity and
 * signal of the context.
 */
export async function readUserWordbook(context: ToolContext, id: string, options: ReadOptions = {}): Promise<WordbookPage> {
  const { identity: sessionIdentity, signal } = context
  const page = await run(context, () =>
    getUserWordbookItems(id, { sessionIdentity, signal, ...options }).catch(error => {
      // A name in the place of an id is refused as one.
      throw /Not allowed to read this wordbook|type uuid/i.test(String(error?.message)) ? wordbookDenied() : error
    }),
  )
  // An empty answer is reported just like a refusal, so callers can rely on having a page.
  if (!page) throw wordbookDenied()
  return page
}

export const listWordbooks = tool({
  name: 'list_wordbooks',
  title: '查询词书',
  reads: true,
  description: '读取当前账号拥有或获布置的完整词书目录。',
  inputSchema: object(paging),
  accountData: true,
  async work(wanted, context): Promise<ToolResult> {
    const wordbooks = await catalog(context)
    // The whole catalogue is returned as `wordbooks`, while `modelResult` has just the requested
    // page with fewer fields for each book.
    const page = pageOf(wordbooks, wanted)
    const items = page.items.map(({ id, title, audience, current_revision_id, revision, catalog_scope, archived_at, assignment }) => ({
      id,
      title,
      audience,
      scope: catalog_scope,
      revisionId: revision?.id ?? current_revision_id,
      items: revision?.item_count,
      ...(archived_at && { archived: true }),
      ...(assignment && { status: assignment.status, dailyNewWords: assignment.daily_new_words, dueDate: assignment.due_date }),
    }))
    return { wordbooks, modelResult: { ...page, items } }
  },
})

// Reading a book

const invalidPage = (message = '词书分页读取结果无效') => new AppError(message, { code: 'INVALID_PAGE_RESULT' })

/**
 * Official books fill `wordId` and phrase books `phraseId`. Favourites have neither, which is why
 * no studied count is made for them.
 */
interface Entry {
  wordId?: string
  phraseId?: string
  word: string
  meaning: string | null
}

/** How many of an official book's entries the learner has begun, whatever book is in study. */
const studiedCount = (entries: readonly Entry[]) =>
  entries.filter(({ wordId, phraseId = '', word }) => {
    // A `wordId` makes the entry a word and anything else a phrase, so that progress is looked up
    // under the right type and id.
    const item = { contentType: wordId ? 'word' : 'phrase', contentId: wordId ?? phraseId, word } as const
    return progressFor(item)?.firstStudied
  }).length

/** The entries of a book that isn't a user's own, each with its text and meaning. */
async function entriesOf(context: ToolContext, { kind, book }: Found): Promise<Entry[]> {
  // The cast holds because the caller passes only kinds other than `user`, and `resolveWordbook`
  // gives those only together with a book. Favourites use just the id.
  const named = book as { id: string; code: string }
  return run(context, async () => {
    if (kind === 'favorite') {
      const items = await getPersonalWordbookItems(named.id)
      // `||` is used so that an empty display text, not only a missing one, falls back to the key.
      return items.map(item => ({ word: item.display_text || item.target_key, meaning: item.meaning_zh }))
    }
    if (kind === 'phrase') {
      const rows = await getPhraseBookEntries(named)
      return rows.map(row => ({ phraseId: row.phrase_id, word: row.display, meaning: row.meaning_zh }))
    }
    const rows = await getWordbookEntries(named, 'source')
    return rows.map(row => ({ wordId: row.word_id, word: row.lemma, meaning: row.raw_meaning }))
  })
}

export const getWordbook = tool({
  name: 'get_wordbook',
  title: '读取词书',
  reads: true,
  description:
    '分页读取词书真实词条，默认20条、最多50条；完整模式同时返回同一页的完整词条资料。按nextOffset继续直至hasMore=false，不能把当前页宣称为整本。studied:true是本人背过的词；官方词书给出整本背过几个（studiedCount）。服务端决定权限。',
  inputSchema: object(
    { wordbookId: text(100), revisionId: text(100), complete: boolean, offset: integer(0, 25_000), limit: integer(1, 50) },
    ['wordbookId'],
  ),
  accountData: true,
  async work({ wordbookId, revisionId, complete, offset = 0, limit = 20 }, context): Promise<ToolResult> {
    const found = await resolveWordbook(context, wordbookId)
    const { kind, book } = found
    if (kind !== 'user') {
      const entries = await entriesOf(context, found)
      // An offset equal to the length is let through, so an empty book can be read from 0. Only a
      // larger one is refused.
      if (offset > entries.length) throw invalidPage()
      const title = visibleTitle(book?.title || book?.name, '所选词书')
      // When the count doesn't apply, this is `false`, and spreading `false` adds no field. A
      // missing `studiedCount` therefore means unknown, not zero.
      const learned = kind !== 'favorite' && progressIsWhole() && { studiedCount: studiedCount(entries) }
      const page = pageOf(entries, { offset, limit })
      return { kind, wordbook: { id: found.id, title }, title, ...learned, ...page, ...(complete && { document: null }) }
    }
    // A revision given as its own argument goes before the one found with the book, which for an
    // assigned book is the revision that was assigned.
    const wanted = revisionId || found.revisionId
    const page = await readUserWordbook(context, found.id, { revisionId: wanted, offset, limit, singlePage: true })
    const { items, wordbook, revision, pagination } = page
    const totalCount = pagination.total_count
    if (offset > totalCount || items.length > limit) throw invalidPage()
    // An empty page before the end must fail: `nextOffset` would equal `offset`, and a reader
    // following it would ask for the same page forever.
    if (!items.length && offset < totalCount) throw invalidPage('词书分页缺少后续条目，请重试读取')
    // The next offset counts the items received, not the limit. With 45 entries and a limit of 20,
    // offset 20 gives an end of 40 and `nextOffset` 40; offset 40 gives 5 items, an end of 45,
    // `hasMore` false and `nextOffset` null.
    const end = offset + items.length
    const place = { offset, limit, totalCount, hasMore: end < totalCount, nextOffset: end < totalCount ? end : null }
    // Undefined means that no document was asked for and the field is left out; null means that it
    // was asked for and there is none.
    const document = complete ? await pageOfDocument(context, revision.id, totalCount, offset, end) : undefined
    const shown = items.map(item => ({
      revisionItemId: item.revision_item_id,
      word: item.display_text,
      meaning: item.meaning_zh,
      ...(progressFor({ ...countsFor(item), word: item.display_text })?.firstStudied && { studied: true }),
    }))
    const about = { wordbookId: wordbook.id, title: wordbook.title, revisionId: revision.id, audience: wordbook.audience }
    const more = document !== undefined && { document }
    return { ...page, title: wordbook.title, ...place, ...more, modelResult: { ...about, ...place, items: shown, ...more } }
  },
})

async function pageOfDocument(context: ToolContext, revisionId: string, count: number, from: number, to: number) {
  const document = await run(context, () => getRichRevision(revisionId))
  if (!document) return null
  // The entries are cut by the same offsets as the items, so a document of another length, or
  // without entries, would pair the wrong ones and is refused.
  if (document.entries?.length !== count) throw invalidPage('完整词书资料数量不一致，请重试读取')
  return { ...document, entries: document.entries.slice(from, to) }
}

// Changes in place

async function userBook(context: ToolContext, wordbookId: string) {
  // Compares ids only, so a name must have been resolved before. The fallback read asks for a
  // single entry because just the book's own record is wanted.
  const found = (await catalog(context)).find(({ id }) => id === wordbookId)
  // No list has those that are archived.
  return found ?? (await readUserWordbook(context, wordbookId, { singlePage: true, limit: 1 })).wordbook
}

export const correctWordbookItem = tool({
  name: 'correct_wordbook_item',
  title: '纠正词条',
  description: '修正个人词书的英文或中文释义，保留原学习身份和修正历史。',
  inputSchema: object({ revisionItemId: text(100), word: text(300), meaning: text(1000) }, ['revisionItemId', 'word', 'meaning']),
  accountData: true,
  confirmation: {
    texts: ({ word, meaning }) => [word, meaning],
    async subject({ revisionItemId, word, meaning }) {
      const { original, corrections } = await getUserWordbookItemCorrections(revisionItemId)
      // The question quotes the text as it stands now: the last correction, or the original when
      // there are none.
      const { display_text, meaning_zh } = corrections.at(-1) ?? original
      return `“${display_text} ${meaning_zh}”改为“${word} ${meaning}”`
    },
    otherwise: '纠正词条',
  },
  async work({ revisionItemId, ...given }, context): Promise<ToolResult> {
    // Normalized before the check and before sending, because the text read back is compared with
    // this exact form.
    const word = normalizeVocabularyDisplay(given.word)
    const meaning = given.meaning.trim()
    if (!HEADWORD.test(word)) throw new AppError('请填写正确的英文单词或词组', { code: 'INVALID_ARGUMENTS' })
    if (!CHINESE.test(meaning)) throw new AppError('请填写中文释义', { code: 'INVALID_ARGUMENTS' })
    const correction = await run(context, () => correctUserWordbookItem(revisionItemId, word, meaning))
    const { corrections } = await run(context, () => getUserWordbookItemCorrections(revisionItemId))
    const kept = corrections.find(({ correction_id }) => correction_id === correction.correction_id)
    // A correction that isn't in the list gives undefined for `kept?.display_text`, which differs
    // from `word`, so the second half is only reached when `kept` exists.
    if (kept?.display_text !== word || kept.meaning_zh !== meaning) throw unread('词条纠正尚未确认，请重试核对')
    // Wherever the page shows the entry, it changes as well.
    const shown = [...openedWordbook.items, ...studyItemCache.values()].find(item => item.revisionItemId === revisionItemId) ?? null
    // The correction is confirmed by now. An entry that isn't loaded here leaves `shown` null, and
    // the tool still succeeds without this step.
    if (canCorrectUserWordbookItem(shown)) await run(context, () => takeOverCorrection(shown, correction))
    return { ...correction, ...DONE, revisionItemId, summary: `已改为“${word} ${meaning}”` }
  },
})

export const archiveWordbook = tool({
  name: 'archive_wordbook',
  title: '归档词书',
  description: '归档或恢复当前账号有权管理的词书。',
  inputSchema: object({ wordbookId: idOrName('wordbook'), archived: boolean }, ['wordbookId', 'archived']),
  accountData: true,
  confirmation: {
    // False when a book is being restored, so the confirmation concerns archiving alone.
    when: ({ archived }) => archived,
    subject: async ({ wordbookId }, context) => `归档《${(await userBook(context, wordbookId)).title}》`,
    consequence: async ({ wordbookId }, context) => afterArchiving(await userBook(context, wordbookId)),
    otherwise: '归档词书',
  },
  async work({ wordbookId, archived }, context): Promise<ToolResult> {
    await run(context, () => archiveUserWordbook(wordbookId, archived))
    // Assigned rows are passed over, as they don't show the state of the own book. Archiving is
    // confirmed by a missing row or one with `archived_at`; restoring needs a row that is present
    // and has no `archived_at`.
    const book = (await catalog(context)).find(({ id, assignment }) => id === wordbookId && !assignment)
    // The list of own books leaves archived ones out.
    if (archived ? book && !book.archived_at : !book || book.archived_at) throw unread('词书归档状态尚未确认')
    await refreshWordbooks(context)
    return { ...DONE, wordbookId, archived, summary: archived ? '词书已归档，学习历史已保留' : '词书已恢复' }
  },
})

export const deleteWordbook = tool({
  name: 'delete_wordbook',
  title: '删除词书',
  description: '删除个人自建词书及其私人资料，沿用原确认。',
  inputSchema: object({ wordbookId: idOrName('wordbook') }, ['wordbookId']),
  accountData: true,
  confirmation: {
    subject: async ({ wordbookId }, context) => (await userBook(context, wordbookId)).title,
    consequence: async ({ wordbookId }, context) => afterDeleting(await userBook(context, wordbookId)),
    otherwise: '所选个人词书',
    loses: '删除词书',
  },
  async work({ wordbookId }, context): Promise<ToolResult> {
    await run(context, () => deleteBook(wordbookId))
    // A row in any of the three lists counts as not deleted, and the error comes before the
    // refresh and the success result.
    if ((await catalog(context)).some(({ id }) => id === wordbookId)) {
      throw new AppError('词书删除尚未完成', { code: 'DELETE_UNCONFIRMED' })
    }
    await refreshWordbooks(context)
    return { ...DONE, deleted: true, wordbookId, summary: '词书已删除' }
  },
})
