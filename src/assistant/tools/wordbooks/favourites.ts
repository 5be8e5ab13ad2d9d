/*
 * Lists the words that a learner keeps, manages the books that hold them, and moves words in and
 * out. A change goes to the service first; then the favourites are refreshed by force and compared
 * with what was wanted, and success is reported only if they agree. The lookups of books and
 * memberships read what the device holds, so the refresh has to come before them. Where the old
 * state is needed for the answer, it is taken before the change. Removals and deletions have a
 * confirmation, whose text is worked out here.
 */
import { AppError } from '../../../cloud/errors.ts'
import {
  createPersonalWordbook,
  deletePersonalWordbook,
  type PersonalWordbook,
  personalWordbooks,
  renamePersonalWordbook,
  setDefaultPersonalWordbook,
} from '../../../private_library/books.ts'
import {
  getAllFavorites,
  getPersonalWordbookItems,
  getPersonalWordbookMemberships,
  getPersonalWordbooks,
  refreshFavorites,
} from '../../../private_library/favourite-lists.ts'
import {
  addWordToPersonalWordbook,
  removeWordFromAllPersonalWordbooks,
  removeWordFromPersonalWordbook,
} from '../../../private_library/memberships.ts'
import type { Favorite } from '../../../private_library/records.ts'
import { givenItem, itemSchema, type NamedItem } from '../items.ts'
import { normalize, stableId } from '../keys.ts'
import { finders } from '../names.ts'
import { enumeration, idOrName, integer, list, object, text } from '../schema.ts'
import { confirmedPrivate, nothingThere, pageOf, run, type ToolContext, type ToolResult, tool, unread } from '../tool.ts'

/** The words that a learner has kept, and the books that hold them. */

/** The books as the service has them now. */
async function booksNow(context: ToolContext): Promise<PersonalWordbook[]> {
  // The list below is read from the device without waiting, so without this refresh it could show
  // the state before a change.
  await run(context, () => refreshFavorites({ force: true }))
  return personalWordbooks()
}

// Takes an id or a name and gives the id. The books on the device are tried first, and the service
// is asked only if none of them fits.
finders.favourites = async (context, name) => {
  const isMeant = (book: PersonalWordbook) => book.id === name || normalize(book.name) === normalize(name)
  const known = personalWordbooks().find(isMeant)
  if (known) return known.id
  const books = await run(context, () => getPersonalWordbooks())
  const book = books.find(isMeant)
  // Nothing is in a book that doesn't exist: learners call their favourites 生词本, and theirs would seem to be empty.
  if (!book) throw nothingThere(`收藏词本“${name}”，现有：${books.map(each => each.name).join('、')}`)
  return book.id
}

/**
 * The display text may be missing or empty; the key then stands in for it.
 */
const wordOf = (item: Favorite) => item.display_text || item.target_key

/** As they stand among the favourites: there they are called, and mean, what the learner knows. */
async function keptItems(context: ToolContext, given: readonly Record<string, unknown>[]): Promise<{ target: NamedItem; word: string }[]> {
  const named = await Promise.all(given.map(item => givenItem(context, item)))
  const kept = await run(context, getAllFavorites)
  return named.map(item => {
    // Type and key have to agree together, so a word and a phrase with the same key stay apart.
    const found = kept.find(each => each.content_type === item.content_type && each.target_key === item.target_key)
    return found
      ? { target: { ...found, meaning_zh: found.meaning_zh ?? '' }, word: wordOf(found) }
      : { target: item, word: item.display_text }
  })
}

/**
 * Looked for anywhere in the message, so it says only that something is to go, not what.
 */
const REMOVAL = /移出|移除|删|去掉|取消收藏|不(?:要|用)?收藏/
/** A question, a longer text that may be somebody else's, or a wish to have it in another book: “存到考前” */
const NO_ORDER = /[?？吗到进\n]/

/** Has the user written that this word is to go? */
const wantsItGone = (word: string, said: readonly string[]) =>
  said.some(text => {
    // Letters joined by single spaces, apostrophes or hyphens make one run. “删掉apple、pear” names
    // both words, but “删掉apple pear” names only “apple pear”, and neither word counts by itself.
    // In the same way “ice cream” doesn't name “ice”.
    const words: string[] = text.toLowerCase().match(/[a-z]+(?:[ '’-][a-z]+)*/g) ?? []
    // The three tests are about one message: a wish to remove in one and the word in another don't
    // add up.
    return REMOVAL.test(text) && !NO_ORDER.test(text) && words.includes(word.toLowerCase())
  })

export const listFavorites = tool({
  name: 'list_favorites',
  title: '查询收藏',
  reads: true,
  description: '分页查询当前账号收藏；制词书直接create_wordbook(sourceRef:favorite_wordbook)，勿搬运完整词表。',
  inputSchema: object({ wordbookId: idOrName('favourites'), query: text(120), offset: integer(0, 25_000), limit: integer(1, 200) }),
  accountData: true,
  async work({ wordbookId, query, offset, limit }, context) {
    // Without a book, the words of all books are taken. The books are needed in both cases, to
    // turn their ids into names.
    const [wordbooks, kept] = await run(context, () =>
      Promise.all([getPersonalWordbooks(), wordbookId ? getPersonalWordbookItems(wordbookId) : getAllFavorites()]),
    )
    const wanted = normalize(query)
    // The query may be part of the word or of its meaning. A blank one leaves the list whole.
    const matching = wanted ? kept.filter(item => [wordOf(item), item.meaning_zh].some(value => normalize(value).includes(wanted))) : kept
    const page = pageOf(matching, { offset, limit })
    const shown = page.items.map(item => ({
      word: wordOf(item),
      meaning: item.meaning_zh,
      contentType: item.content_type,
      targetKey: item.target_key,
      addedAt: item.added_at,
      wordbooks: wordbooks.flatMap(({ id, name }) => (item.books.includes(id) ? name : [])),
      ...(item.word_id && { wordId: item.word_id }),
      ...(item.phrase_id && { phraseId: item.phrase_id }),
    }))
    // Asking for a part in one of these ways gives that page; otherwise `items` holds the full
    // list. The model gets a page in either case, with the shorter rows of `shown` in place of the
    // full records.
    const paged = Boolean(query) || offset !== undefined || limit !== undefined
    return {
      wordbooks,
      items: paged ? page.items : matching,
      modelResult: {
        wordbooks: wordbooks.map(({ id, name, is_default }) => ({ id, name, isDefault: is_default })),
        ...page,
        items: shown,
        workflowHint: "收藏制词书直接create_wordbook({ title, sourceRef: { kind: 'favorite_wordbook', id: 'default' } })一步保存。",
      },
    }
  },
})

export const manageFavoriteWordbook = tool({
  name: 'manage_favorite_wordbook',
  title: '管理收藏词本',
  description: '创建、重命名、设默认或删除收藏词本。删除会使用原确认。',
  inputSchema: object(
    { action: enumeration(['create', 'rename', 'set_default', 'delete']), wordbookId: idOrName('favourites'), name: text(120) },
    ['action'],
  ),
  preserveOnEdit: ({ action }) => action === 'create',
  stages: ['校验本人的词本', '执行所选操作', '读取结果'],
  accountData: true,
  confirmation: {
    when: ({ action }) => action === 'delete',
    loses: '删除收藏词本',
    async subject({ wordbookId }) {
      const isMeant = ({ id }: PersonalWordbook) => id === wordbookId
      // The second request is made only if the cached list lacks the book, which may have been
      // made since.
      const book = (await getPersonalWordbooks({ cached: true })).find(isMeant) ?? (await getPersonalWordbooks()).find(isMeant)
      if (!book) throw nothingThere('这个收藏词本')
      return book.name
    },
    otherwise: '所选收藏词本',
  },
  async work({ action, wordbookId = '', name = '' }, context): Promise<ToolResult> {
    const { identity, operationId, callId } = context
    // The same call and name give the same ids, so a repeated creation asks for the same book.
    // `kind` keeps the id of the book and that of the operation apart.
    const derived = (kind: string) => stableId(identity.userId, kind, operationId || callId, name)
    // Read before the change, since afterwards the old name is gone, and the summary of renaming
    // and deleting needs it.
    const before = personalWordbooks().find(({ id }) => id === wordbookId)?.name ?? ''
    let id = wordbookId
    if (action === 'create') {
      const options = { id: await derived('favorite-wordbook'), operationId: await derived('favorite-wordbook-op') }
      // The id that comes back is the one looked for below, not the one that was proposed.
      id = (await confirmedPrivate(context, () => createPersonalWordbook(name, options))).id
    } else if (action === 'rename') await confirmedPrivate(context, () => renamePersonalWordbook(id, name))
    else if (action === 'set_default') await confirmedPrivate(context, () => setDefaultPersonalWordbook(id))
    else await confirmedPrivate(context, () => deletePersonalWordbook(id))
    const book = (await booksNow(context)).find(each => each.id === id) ?? null
    // The proof depends on the action: the book is gone, is the default, or bears the name. The
    // name is compared without outer spaces, so “ 考前 ” is confirmed by “考前”.
    const stands = action === 'delete' ? !book : action === 'set_default' ? book?.is_default : book?.name === name.trim()
    if (!stands) throw unread('收藏词本修改回读未确认')
    const now = book?.name ?? ''
    // All four sentences are built and one is picked by the action. Deleting has no book left, so
    // `now` is empty there and its sentence uses `before`.
    const summary = {
      create: `已新建收藏词本“${now}”`,
      rename: `收藏词本“${before}”已改名为“${now}”`,
      set_default: `默认收藏词本已改为“${now}”`,
      delete: `已删除收藏词本“${before}”`,
    }[action]
    return { saved: true, verified: true, ...(action === 'delete' && { deleted: true }), wordbookId: id, book, summary }
  },
})

/**
 * An empty list gives an empty string, which the callers below use as “none”.
 */
const quoted = (words: readonly string[]) => words.map(word => `“${word}”`).join('、')

export const changeFavorite = tool({
  name: 'change_favorite',
  title: '修改收藏',
  description:
    '将指定词条一次全部加入或移出收藏词本，使用原收藏数据通道。一个词可以在几本里。add到别的词本时会自动离开默认词本，不用再remove；从其他词本移走，add之后再remove，写明原来的wordbookId，不写就从所有词本里移出，不再收藏。',
  inputSchema: object(
    { action: enumeration(['add', 'remove']), items: { ...list(itemSchema, 200), minItems: 1 }, wordbookId: idOrName('favourites') },
    ['action', 'items'],
  ),
  stages: ['确认词条和收藏词本', '沿原收藏接口保存', '读取结果'],
  accountData: true,
  confirmation: {
    when: ({ action }) => action === 'remove',
    async subject({ items, wordbookId }, context) {
      const found = await keptItems(context, items)
      // Taken from the favourites where the word is kept, so the question names it as the learner
      // knows it.
      const words = found.map(({ word }) => word)
      // Where no book is named, they leave the ones that have them now: a moment ago they may have been put there.
      const from = wordbookId ? [wordbookId] : found.flatMap(({ target }) => getPersonalWordbookMemberships(target))
      const names = personalWordbooks().flatMap(({ id, name }) => (from.includes(id) ? name : []))
      // Gives no question only if each of the words was asked to go; one that wasn't brings up the
      // question for the whole list.
      return words.every(word => wantsItGone(word, context.said)) ? null : `将${quoted(words)}移出${quoted(names) || '收藏'}`
    },
    otherwise: '移出收藏',
  },
  async work({ action, items, wordbookId }, context) {
    const found = await keptItems(context, items)
    // Has to be read before the change: the books that a word has left are found by comparing with
    // this.
    const before = found.map(({ target }) => getPersonalWordbookMemberships(target))
    // Nobody could be asked for it: went is go's, and recieve nobody's.
    const unknown = found.filter(({ target }, i) => !target.meaning_zh && !before[i].length).map(({ word }) => word)
    // One such word refuses the whole call before anything is added. Having a meaning, or being in
    // a book already, is enough to pass. A removal isn't held up by this.
    if (action === 'add' && unknown.length > 0) {
      const message = `词典里没有${quoted(unknown)}。请用原形和正确的拼写；确实要这样收藏，就在这一项里写上中文释义meaning`
      throw new AppError(message, { code: 'INVALID_ARGUMENTS' })
    }
    // The words go one after another, so a failure ends the pass before those that follow it.
    await confirmedPrivate(context, async () => {
      for (const { target } of found) {
        if (action === 'add') await addWordToPersonalWordbook(target, wordbookId || undefined)
        // Who names no book wants the word out of all, as its star takes it.
        else if (wordbookId) await removeWordFromPersonalWordbook(wordbookId, target)
        else await removeWordFromAllPersonalWordbooks(target)
      }
    })
    const books = await booksNow(context)
    const namesOf = (ids: readonly (string | undefined)[]) => quoted(books.flatMap(({ id, name }) => (ids.includes(id) ? name : [])))
    // Without a named book, the default one is named as the place where the words went.
    const into = action === 'add' ? namesOf([wordbookId || books.find(({ is_default }) => is_default)?.id]) : ''
    /** The words by what became of them. */
    const moves = new Map<string, string[]>()
    const memberships = found.map(({ target, word }, i) => {
      const now = getPersonalWordbookMemberships(target)
      // Without a named book, being in any one counts as kept, so a removal is confirmed only when
      // the word is in none.
      const isKept = wordbookId ? now.includes(wordbookId) : now.length > 0
      if (isKept !== (action === 'add')) throw unread('收藏修改尚未回读确认')
      // Books that had the word and have it no longer. Adding can cause this too, when a word
      // leaves the default book for another.
      const from = namesOf(before[i].filter(id => !now.includes(id)))
      const move = [into && `已加入${into}`, from && `已移出${from}`].filter(Boolean).join('，')
      // Words with the same fate share one sentence: two that went from 默认 to 考前 give
      // “apple”、“pear”已加入“考前”，已移出“默认”. An empty key stands for words that didn't move.
      moves.set(move, [...(moves.get(move) ?? []), word])
      return now.map(wordbook_id => ({ wordbook_id }))
    })
    // Used for the empty key alone, which comes up when a word to be removed wasn't there.
    const unmoved = `本来就不在${wordbookId ? namesOf([wordbookId]) : '收藏'}里`
    // With nothing but the empty key `saved` is false, though the state is verified as the one
    // that was wanted.
    return {
      saved: [...moves.keys()].some(Boolean),
      verified: true,
      favorite: action === 'add',
      ...(wordbookId && { wordbookId }),
      memberships: memberships.flat(),
      summary: [...moves].map(([move, words]) => quoted(words) + (move || unmoved)).join('；'),
    }
  },
})
