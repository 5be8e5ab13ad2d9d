/*
 * Turns different kinds of material, from appendices to a person's own favourites and errors, into
 * results for the assistant, and searches the dictionary. A read passes through readBuiltin:
 * courses go to their own reader, sources of words go through `readers` into one table form, which
 * tableResult flattens into lines and cuts into pages. Listing searches the catalogues, and falls
 * back on reading for a kind that has none. The two dictionary tools stand apart from this path
 * and shorten what they pass on. Nothing is kept here between calls.
 */
import {
  getLearningItemsByIds,
  getPhraseBookEntries,
  getPublishedPhraseBooks,
  getPublishedWordbooks,
  getWordbookEntries,
  getWordStudyDetails,
} from '../../../cloud/content.ts'
import { AppError } from '../../../cloud/errors.ts'
import { getWordErrorSummary } from '../../../cloud/learning/diagnosis.ts'
import { progressIsWhole } from '../../../core/store/persist.ts'
import { type AppendixCategory, appendices } from '../../../courses/appendices.ts'
import { titleKey } from '../../../courses/titles.ts'
import type { DictionarySearchResult } from '../../../dictionary/hits.ts'
import { searchGlobalDictionary } from '../../../dictionary/search.ts'
import { textOf } from '../../../engine/loose.ts'
import { isUuid } from '../../../engine/uuid.ts'
import { isManualMastered } from '../../../learning/mastery.ts'
import { progressFor } from '../../../learning/progress.ts'
import { getAllFavorites, getPersonalWordbookItems, getPersonalWordbooks } from '../../../private_library/favourite-lists.ts'
import { loadWordRelations, relationsOfWord } from '../../../study/card/word-relations.ts'
import { isShortFor, normalize } from '../keys.ts'
import { finders } from '../names.ts'
import { boolean, enumeration, integer, object, type SourceRef, strings, text } from '../schema.ts'
import { weakItems } from '../studying/learning-data.ts'
import { pageOf, paging, run, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { generationPrompts } from '../wordbooks/prompts.ts'
import { type CourseArguments, isCourse, listCourses, readCourse } from './courses.ts'

/** What the application has to read, and what the account has gathered: tables, courses, word lists, the dictionary. */

/** A source of words, in the form of an appendix. */
export interface SourceTable {
  id: string
  title: string
  /**
   * Each part of a section may be absent, so code that goes through the sections needs defaults,
   * as sourceLines and the row count in tableResult have them.
   */
  sections: Partial<AppendixCategory['sections'][number]>[]
}

/**
 * Which fields count depends on the kind. `offset` and `limit` are used by error_history alone;
 * the other readers give their source whole.
 */
type Source = Pick<SourceRef, 'kind'> & { id?: string; query?: string; title?: string; offset?: number; limit?: number }

/**
 * Has the same code as a course that isn't found, so a caller can treat both misses alike.
 */
const notFound = (message: string) => new AppError(message, { code: 'CONTENT_NOT_FOUND' })

/** Words with their meanings; what has no text is left out. */
function wordTable(id: string, title: string, words: readonly (readonly [word: unknown, meaning: unknown])[]): SourceTable {
  // The word alone decides: a row with an empty meaning stays, a row with a meaning but no word
  // goes.
  const rows = words.map(row => row.map(cell => textOf(cell))).filter(([word]) => word)
  return { id, title, sections: [{ columns: ['单词', '释义'], rows }] }
}

/**
 * The keys also serve as the list of valid kinds, since isSource accepts exactly what has a reader
 * here. The Record type demands a reader for each kind of SourceRef.
 */
const readers: Record<SourceRef['kind'], (context: ToolContext, source: Source) => Promise<SourceTable>> = {
  async appendix(context, source) {
    const categories = await run(context, () => appendices.load())
    const { id = '', query, title } = source
    // An exact id or title is looked for in all categories before the loose match gets its turn,
    // which would take the first category whose name merely overlaps. The check on `id` keeps an
    // empty one from equalling a title that normalizes to nothing.
    const found =
      categories.find(category => category.id === id || (id && normalize(category.title) === normalize(id))) ??
      categories.find(category => matchesAppendix(category, id || query || title))
    if (!found) throw notFound('未找到指定附录')
    // A category already has the form of a SourceTable, so it is handed on as it is and not copied
    // here. Whoever changes the table changes the category.
    return found
  },

  async official_wordbook(context, { id, query, title }) {
    // It doesn't matter in which argument the name came, nor whether it is an id, a code or a
    // name. Where several are given, `id` wins, then `query`.
    const wanted = titleKey(id || query || title)
    const named = (book: { id: string; code: string; name: string }) =>
      [book.id, book.code, book.name].some(name => titleKey(name) === wanted)
    // Word books come first, and phrase books are fetched only if none of them fits. So a word
    // book wins where both bear the same name.
    const book = (await run(context, getPublishedWordbooks)).find(named)
    if (book) {
      const entries = await run(context, () => getWordbookEntries(book))
      // The raw word stands in for a missing lemma; without it wordTable would drop the row.
      return wordTable(
        book.id,
        book.name,
        entries.map(row => [row.lemma || row.raw_word, row.raw_meaning]),
      )
    }
    const phraseBook = (await run(context, getPublishedPhraseBooks)).find(named)
    if (!phraseBook) throw notFound('未找到官方词书')
    const phrases = await run(context, () => getPhraseBookEntries(phraseBook))
    return wordTable(
      phraseBook.id,
      phraseBook.name,
      phrases.map(row => [row.display, row.meaning_zh]),
    )
  },

  async favorite_wordbook(context, { id = '' }) {
    const { title, items, ...book } = await favouritesOf(context, id)
    // Without this stop wordTable would make a table with no rows from the empty list, and the
    // person wouldn't learn why there is nothing.
    if (!items.length) throw new AppError('当前收藏词本还没有词条', { code: 'FAVORITES_EMPTY' })
    const bare = items.filter(({ meaning_zh }) => !meaning_zh)
    // Only items saved without a meaning are looked up. If the lookup fails, the list is still
    // read: the catch gives empty rows, and meaningOf ends at its placeholder.
    const known = await run(context, () =>
      getLearningItemsByIds(
        bare.map(({ word_id }) => word_id),
        bare.map(({ phrase_id }) => phrase_id),
      ).catch(() => ({ words: [], phrases: [] })),
    )
    // Words and phrases share one map, which relies on their ids being distinct. Were a phrase to
    // have the id of a word, its meaning would win, as it is set later.
    const meanings = new Map([
      ...known.words.map(row => [row.word_id, row.raw_meaning] as const),
      ...known.phrases.map(row => [row.phrase_id, row.meaning_zh] as const),
    ])
    // The meaning saved with the item goes before the one looked up. An item without a meaning but
    // with the phrase_id 'p1' gets what the map holds for 'p1', or else the placeholder.
    const meaningOf = (item: (typeof items)[number]) =>
      item.meaning_zh || meanings.get(item.word_id ?? item.phrase_id ?? '') || '（收藏词条）'
    return wordTable(
      book.id,
      title,
      items.map(item => [item.display_text || item.target_key, meaningOf(item)]),
    )
  },

  async weak_words(context, { id = '' }) {
    // A uuid is taken as it is; other text goes to the student finder, and no id at all is asked
    // for as 'me'. Where there is no finder, or it gives nothing, the id goes on unchanged.
    const owner = isUuid(id) ? id : ((await finders.student?.(context, id || 'me')) ?? id)
    const items = await weakItems(context, owner)
    return wordTable(
      owner,
      '薄弱词汇',
      items.map(item => [item.display_text, item.meaning_zh || '（待补充释义）']),
    )
  },

  // One more than a book may hold: who asks for all of them learns that they are too many.
  async error_history(context, { limit = 1001, offset = 0 }) {
    const { identity: sessionIdentity, signal } = context
    // Here `offset` counts errors, not lines of text. readBuiltin passes neither number, so the
    // tool's read fetches from the start with the default limit and pages the lines afterwards.
    const { items } = await run(context, () => getWordErrorSummary({ limit, offset, sessionIdentity, signal }))
    return wordTable(
      'me',
      '历史错词本',
      items.map(item => [item.word || item.display_text, item.meaning_zh || '（历史错词）']),
    )
  },
}

/** Words for every favourite, and for the book that takes them when none is named. */
const ALL = ['全部', '全部收藏', '所有收藏', 'all']
/**
 * Compared with the normalized id, so an entry that normalize would change could never match.
 */
const STANDARD = ['', 'default', '默认', '默认收藏', '默认收藏本', '收藏', '收藏本', '收藏词本', '我的收藏', '收藏夹']

/**
 * Tries the words for everything first, then a list by its id or name, then the standard list: the
 * one marked as default, or the first. If nothing fits, the error names the lists there are, so
 * the next request can use a real name.
 */
async function favouritesOf(context: ToolContext, id: string) {
  const alias = normalize(id)
  const all = async () => ({ id: 'all', title: '全部收藏词汇', items: await run(context, () => getAllFavorites()) })
  if (ALL.includes(alias)) return all()
  const books = await run(context, () => getPersonalWordbooks())
  // The alias 'default' is never looked up as a name and goes straight to the standard list. With
  // 默认 it is otherwise: a list that really has this name is preferred to the marked one.
  const named = alias && alias !== 'default' ? books.find(book => book.id === id || normalize(book.name) === alias) : undefined
  const book = named ?? (STANDARD.includes(alias) ? (books.find(({ is_default }) => is_default) ?? books[0]) : undefined)
  if (!book) {
    const names = books.map(({ name }) => name).join('、')
    throw notFound(names ? `未找到收藏词本，现有词本：${names}` : '当前账号还没有收藏词本')
  }
  const items = await run(context, () => getPersonalWordbookItems(book.id))
  // An empty standard list gives way to all favourites if there are other lists, since the words
  // may lie there. A list asked for by its own name is given back even when empty.
  if (!items.length && !named && books.length > 1) return all()
  return { id: book.id, title: book.name || '收藏词汇', items }
}

/** A source of words, whole. */
export const readSource = (context: ToolContext, source: Source): Promise<SourceTable> => readers[source.kind](context, source)

// Appendices by their names

const appendixKey = (title: unknown) => titleKey(title).replace(/^(?:内置|附录|列表|表)+|(?:内置|附录|列表|表)+$/g, '')

function matchesAppendix({ id, title }: AppendixCategory, query: unknown): boolean {
  const wanted = appendixKey(query)
  // Every string contains the empty one, so an empty key on either side would fit everything; both
  // are shut out. Otherwise it is enough that one key contains the other: 动词 fits 不规则动词, and the
  // other way round.
  return Boolean(wanted) && [title, id].map(appendixKey).some(key => key && (key.includes(wanted) || wanted.includes(key)))
}

/** The appendices that a name fits; all of them without one. */
export async function findAppendices(context: ToolContext, query?: string) {
  const categories = await run(context, () => appendices.load())
  return categories
    .filter(category => !titleKey(query) || matchesAppendix(category, query))
    .map(({ id, title, sections }) => ({ id, title, rowCount: sections.reduce((count, { rows }) => count + rows.length, 0) }))
}

// Reading

const isSource = (kind: string): kind is SourceRef['kind'] => Object.hasOwn(readers, kind)

/** The lines of a table as a person reads them, with an empty one between its sections. */
export const sourceLines = ({ sections }: Pick<SourceTable, 'sections'>): string[] =>
  sections.flatMap(({ title = '', paragraphs = [], columns = [], rows = [], notes = [] }, i) => [
    ...(i > 0 ? [''] : []),
    ...[title, ...paragraphs, columns.join(' | '), ...rows.map(row => row.filter(Boolean).join(' | ')), ...notes].filter(Boolean),
  ])

/**
 * `offset` and `limit` page the lines of a table. Courses ignore them and have exerciseOffset and
 * exerciseLimit instead.
 */
interface ReadArguments extends CourseArguments {
  kind: string
  offset?: number
  limit?: number
}

/** The most lines that the chat shows at once. */
const MOST_PRESENTED = 200

/**
 * The result holds the table whole, while modelResult holds one page of its lines. Titles, column
 * heads, notes and empty lines count as lines, so an offset is not a row number, and rowCount can
 * differ from the total of lines.
 */
function tableResult(table: SourceTable, { kind, id, present, offset, limit }: ReadArguments): ToolResult {
  const lines = sourceLines(table)
  const rowCount = table.sections.reduce((count, { rows = [] }) => count + rows.length, 0)
  // The id of the table found goes before the one asked for. A source found by a loose name can
  // thus be read again by its exact id.
  const about = { id: table.id, title: table.title, rowCount, sourceRef: { kind, id: table.id || id } }
  // A limit that was given is passed on in both modes; the 200 applies only to a table that is
  // shown without one.
  const page = pageOf(lines, { offset, limit: limit ?? (present ? MOST_PRESENTED : undefined) })
  if (!present) return { ...table, modelResult: { ...about, ...page } }
  const { items, ...shown } = page
  const text = [table.title, '', ...items, ...(shown.hasMore ? [`（共 ${lines.length} 行，以上到第 ${shown.nextOffset} 行）`] : [])].join(
    '\n',
  )
  // When the table is shown, the model gets the page's numbers and the first 3000 characters of
  // the text instead of the lines. sourceDataComplete is about the page, not about that cut.
  return {
    ...table,
    presentation: { text },
    modelResult: { ...about, ...shown, sourceDataComplete: !shown.hasMore, shown: text.slice(0, 3000) },
  }
}

/** Reads one piece of content, of whichever kind. */
export async function readBuiltin(context: ToolContext, args: ReadArguments): Promise<ToolResult> {
  const { kind, id, query, title } = args
  if (isCourse(kind)) return run(context, () => readCourse(kind, args))
  // The page that is shown has nothing to do with which part of the source is read.
  if (isSource(kind)) return tableResult(await readSource(context, { kind, id, query, title }), args)
  if (kind === 'relations') {
    // The load has to end before relationsOfWord is asked, which is given the word and nothing
    // else.
    await run(context, () => loadWordRelations())
    return { relations: relationsOfWord(query || title || id || '') }
  }
  if (kind === 'prompts') return generationPrompts(context)
  throw new AppError('没有找到该类型的内置资料', { code: 'CONTENT_NOT_FOUND' })
}

const scope = enumeration(['all', 'junior', 'senior'])
/** What has a catalogue to look for names in. */
const LISTED = ['appendix', 'official_wordbook', 'grammar', 'knowledge'] as const
/**
 * A kind added here also needs a reader or a branch in readBuiltin, otherwise reading it ends in
 * CONTENT_NOT_FOUND. Kinds outside LISTED are reached only when they are named: a search without a
 * kind passes them by.
 */
const kinds = enumeration([...LISTED, 'favorite_wordbook', 'weak_words', 'error_history', 'relations', 'prompts'])

/**
 * For a kind without a catalogue, listing is reading: favorite_wordbook gives a page of its words,
 * not the names of the lists. Official books come as `wordbooks` and `phraseBooks`, appendices and
 * courses as `items`.
 */
async function listed(context: ToolContext, kind: string, args: CourseArguments): Promise<ToolResult> {
  const wanted = args.query || args.title
  if (kind === 'appendix') return { items: (await findAppendices(context, wanted)).map(appendix => ({ kind, ...appendix })) }
  if (kind === 'official_wordbook') {
    const key = titleKey(wanted)
    // An empty key is contained in each id, so a listing without words gives all the books. Names
    // are tested against the words as they were given, not against the key.
    const matching = (books: readonly { id: string; code: string; name: string; source_count: number }[]) =>
      books
        .filter(({ id, code, name }) => [id, code].some(each => titleKey(each).includes(key)) || isShortFor(wanted, name))
        .map(({ id, code, name, source_count: count }) => ({ id, code, name, count }))
    const wordbooks = matching(await run(context, getPublishedWordbooks))
    return { wordbooks, phraseBooks: matching(await run(context, getPublishedPhraseBooks)) }
  }
  return isCourse(kind) ? run(context, () => listCourses(kind, args)) : readBuiltin(context, { kind, ...args })
}

export const listBuiltinContent = tool({
  name: 'list_builtin_content',
  title: '查询内置资料',
  reads: true,
  description: '按query/title查附录、官方词书、构词、语法目录，不给kind就查全部；scope初中/高中；已知名称可直接read_builtin_content。',
  inputSchema: object({ kind: kinds, query: text(160), title: text(160), scope }),
  async work({ kind, ...args }, context): Promise<ToolResult> {
    // With neither a kind nor words there is nothing to search by, and the list of appendices is
    // given.
    if (kind || !(args.query || args.title)) return listed(context, kind ?? 'appendix', args)
    // The catalogues are searched side by side, and one that fails fails the whole search.
    const found = await Promise.all(
      LISTED.map(async kind => {
        // Official books have no `items`, hence the default; their own two fields travel on in
        // `books`. The items of the other kinds are marked with their kind, as they end up in one
        // list.
        const { items = [], ...books } = await listed(context, kind, args)
        return { ...books, items: (items as object[]).map(item => ({ kind, ...item })) }
      }),
    )
    // `items` has to come after the spread: each part carries its own, and Object.assign leaves
    // only those of the last.
    return { ...Object.assign({}, ...found), items: found.flatMap(({ items }) => items) }
  },
})

export const readBuiltinContent = tool({
  name: 'read_builtin_content',
  title: '读取内置资料',
  reads: true,
  description:
    'grammar/knowledge用query/title匹配基础课，不猜ID；多义返回候选。默认规则例句，present:true展示；明确全部才allMatches:true，练习用view:exercises分页。附录用真实id，sourceRef可完整转词书。',
  inputSchema: object(
    {
      kind: kinds,
      id: text(160),
      query: text(160),
      title: text(160),
      scope,
      allMatches: boolean,
      present: boolean,
      view: enumeration(['lesson', 'exercises']),
      exerciseOffset: integer(0, 25_000),
      exerciseLimit: integer(1, 50),
      ...paging,
    },
    ['kind'],
  ),
  presentResult: true,
  // Depends on the arguments, because one tool reads both published content and a person's own
  // lists. A new kind that reads personal data has to be named here too.
  accountData: ({ kind }) => ['favorite_wordbook', 'weak_words', 'error_history'].includes(kind),
  work: (args, context) => readBuiltin(context, args),
})

// The dictionary

/** When the learner began with it, and when it comes next. Nothing where that is unknown. */
function studied({ content_type, word_id, phrase_id, user_entry_id, display_text }: DictionarySearchResult) {
  // Has to come first: while progress is incomplete, a missing entry would pass for a word never
  // studied. An empty object says that nothing is known, the `null` further down that it wasn't
  // begun.
  if (!progressIsWhole()) return {}
  const item = { contentType: content_type, contentId: word_id ?? phrase_id ?? user_entry_id ?? '', word: display_text }
  const { firstStudied, nextDue } = progressFor(item) ?? {}
  if (!firstStudied) return { studiedAt: null }
  const mastered = isManualMastered(item)
  // A word marked as mastered by hand gets no review date, even if one is stored. `mastered` is
  // given in its place, and is false where there is simply no next date.
  const next = nextDue && !mastered ? { nextReviewAt: new Date(nextDue).toISOString() } : { mastered }
  return { studiedAt: new Date(firstStudied).toISOString(), ...next }
}

export const searchDictionary = tool({
  name: 'search_dictionary',
  title: '查词',
  reads: true,
  description:
    '下滑/全局查词：英文、词组、中文释义；studiedAt是本人开始背它的时间，null是没背过，nextReviewAt是下次复习。数量用get_search_library_stats。',
  inputSchema: object({ query: text(80), limit: integer(1, 30) }, ['query']),
  async work({ query, limit = 20 }, context) {
    const answer = await run(context, () => searchGlobalDictionary(query, { signal: context.signal }))
    // Cut before `studied` runs, so progress is looked up only for what is handed out: with a
    // limit of 5 the sixth result costs nothing.
    const results = answer.results.slice(0, limit).map(result => ({ ...result, ...studied(result) }))
    return { ...answer, results, source: 'global-dictionary-search' }
  },
})

/** So many words are read to the model at once: it can ask for the others by their ids. */
const WORDS_SHOWN = 20

export const readDictionary = tool({
  name: 'read_dictionary',
  title: '读取词条资料',
  reads: true,
  description: '批量读取已有音标、义项、例句、搭配和词形资料。',
  inputSchema: object({ wordIds: strings, phraseIds: strings }),
  async work({ wordIds = [], phraseIds = [] }, context) {
    const content = await run(context, () => getLearningItemsByIds(wordIds, phraseIds))
    // Fetched for all the words asked for, though the model sees at most 20 of them. With phrases
    // alone there is nothing to fetch and `details` stays null.
    const details = wordIds.length ? await run(context, () => getWordStudyDetails(wordIds)) : null
    const shown = pageOf(content.words, { limit: WORDS_SHOWN })
    const words = shown.items.map(({ word_id, lemma, raw_meaning, ipa_uk, ipa_us }) => {
      // The details lie in flat lists for all words together, so each list is filtered by word. A
      // word with 14 senses shows the model 10, and one with 5 examples shows 3.
      const own = <Row extends { word_id: string }>(rows: readonly Row[] = [], most = 10) =>
        rows.filter(row => row.word_id === word_id).slice(0, most)
      return {
        wordId: word_id,
        word: lemma,
        meaning: raw_meaning,
        ipaUk: ipa_uk,
        ipaUs: ipa_us,
        senses: own(details?.senses).map(sense => `${sense.part_of_speech} ${sense.meaning_zh}`.trim()),
        examples: own(details?.examples, 3).map(({ sentence }) => [sentence.sentence_en, sentence.sentence_zh]),
        phrases: own(details?.phrases).map(phrase => `${phrase.display} ${phrase.meaning_zh}`),
        forms: own(details?.inflections).map(form => form.form_text),
      }
    })
    // Cut by pageOf's own default. Only the items are taken, so the page's numbers in modelResult
    // speak of words alone.
    const phrases = pageOf(content.phrases, {}).items.map(({ phrase_id, display, meaning_zh, example_en, example_zh }) => ({
      phraseId: phrase_id,
      phrase: display,
      meaning: meaning_zh,
      example: [example_en, example_zh],
    }))
    // `items` has to follow the spread, where it replaces the raw rows with the shortened words.
    // `content` and `details` stay uncut beside it.
    return { content, details, modelResult: { ...shown, items: words, phrases } }
  },
})
