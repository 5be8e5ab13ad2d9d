/*
 * Makes, reads and changes word book drafts, which are records on the device. New content comes
 * from a source, a written document or pasted pairs, is matched with the official content, and is
 * stored under an id derived from the call. Changes load the draft, check that it is the user's
 * and not yet saved as a book, and store a copy with a higher version. A full draft holds its
 * entries in `document` and their matches in `items`; both must keep the same order, so changed
 * entries go through storeDocument, which rebuilds the two together. The tools answer with a
 * summary instead of the whole draft.
 */
import { AppError } from '../../../cloud/errors.ts'
import { previewUserVocabularyMatches } from '../../../cloud/wordbooks.ts'
import type { CompleteEntry, CompleteVocabularyDocument } from '../../../engine/complete-vocabulary.ts'
import { COMPLETE_VOCABULARY_SCHEMA } from '../../../engine/items.ts'
import { textOf } from '../../../engine/loose.ts'
import { normalizeVocabularyText } from '../../../engine/spelling.ts'
import { parsePastedVocabularyPairs } from '../../../library/import/pasted-list.ts'
import { normalizePreviewMatches, type VocabularyImportItem, type VocabularyMatch } from '../../../library/import/vocabulary-rows.ts'
import { stableId } from '../keys.ts'
import { get, put, recordKey } from '../records.ts'
import { boolean, described, freeObject, integer, list, object, type SourceRef, sourceSchema, strings, text } from '../schema.ts'
import { nothingThere, pageOf, run, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { wholeList } from '../whole-text.ts'
import { appendixDocument, enrichDocument, parseDocument } from './documents.ts'
import { entryKey } from './generation-checks.ts'

/** Word books in the making. They lie on the device until they are saved. */

/** What the learner studies of an entry, and the official content that it is. */
export type DraftItem = Pick<VocabularyImportItem, 'inputText' | 'normalizedText' | 'meaningZh' | 'lexicalType'> &
  Pick<VocabularyMatch, 'matchStatus' | 'matchedWordId' | 'matchedPhraseId'>

/**
 * Kept whole under one key: a change writes a new copy of everything. `items` is there in both
 * kinds of book, `document` only in a full one.
 */
export interface Draft {
  id: string
  ownerId: string
  title: string
  description: string
  /** The full entries; null in a book of words and meanings alone. */
  document: CompleteVocabularyDocument | null
  /** In the order of the document. */
  items: DraftItem[]
  /**
   * Those of the last reading of the document; the next change to it replaces them.
   */
  warnings: { message: string; path?: string }[]
  /**
   * In a draft that prepare makes, the sourceRef of the call or null, unless the caller hands in
   * another.
   */
  source: object | null
  /** Rises with every change. */
  version: number
  /** What saving it has given. */
  saved: ToolResult | null
  /** How much of what was asked for the model has written. */
  generation?: GenerationFigures
  /** The book that gets a new revision, and the one that it replaces. */
  wordbookId?: string
  audience?: 'personal' | 'teacher'
  expectedRevisionId?: string
}

/**
 * The two flags can't be false by their type. Whether enough was written is told by
 * quantitySatisfied and remaining.
 */
export interface GenerationFigures {
  generationComplete: true
  completeGeneration: true
  requestedQuantity: number | null
  actualQuantity: number
  quantitySatisfied: boolean
  remaining: number
  /** Words that the model has written and that aren't found in the material. */
  leftOut?: string[]
}

const keyOf = (context: ToolContext, id: string) => recordKey(context, 'draft', id)
const invalid = (message: string) => new AppError(message, { code: 'INVALID_ARGUMENTS' })
const alreadySaved = (message: string) => new AppError(message, { code: 'DRAFT_ALREADY_SAVED' })

export async function loadDraft(context: ToolContext, id: string): Promise<Draft> {
  const draft = await run(context, () => get<Draft>(keyOf(context, id)))
  // A draft of another owner fails with the words for one that isn't found, so nothing is told of
  // it.
  if (draft?.ownerId !== context.identity.userId) throw new AppError('未找到当前账号的词书草稿', { code: 'DRAFT_NOT_FOUND' })
  return draft!
}

/**
 * Writes the draft as given and leaves the version alone. Whoever changes a draft has to raise it
 * before calling this.
 */
export async function saveDraft(context: ToolContext, draft: Draft): Promise<Draft> {
  await run(context, () => put(keyOf(context, draft.id), draft))
  return draft
}

// What is told of a draft

const examplesIn = ({ senses }: CompleteEntry) => senses.reduce((count, { examples }) => count + examples.length, 0)

/** The first entries, for a look at what they are like. */
export const samplesOf = ({ document, items }: Pick<Draft, 'document' | 'items'>) => ({
  totalExamples: document?.entries.reduce((count, entry) => count + examplesIn(entry), 0) ?? 0,
  sampleEntries: document
    ? document.entries.slice(0, 3).map(entry => ({
        display: entry.display,
        lemma: entry.lemma,
        meaning: entry.senses[0]?.meaning_zh ?? '',
        exampleCount: examplesIn(entry),
      }))
    : items.slice(0, 3).map(({ inputText, meaningZh }) => ({ display: inputText, lemma: inputText, meaning: meaningZh, exampleCount: 0 })),
})

/**
 * The summary cuts the list here, but warningCount still tells how many there are.
 */
const WARNINGS_SHOWN = 10

export function draftSummary(draft: Draft): ToolResult {
  const { id, title, document, items, saved, source, generation, warnings } = draft
  // The assertion holds because `count` is called only where `document` is set. Any truthy answer
  // counts, so examplesIn counts entries with at least one example and not the examples: entries
  // with 3, 0 and 2 give 2.
  const count = (has: (entry: CompleteEntry) => unknown) => document!.entries.filter(has).length
  return {
    draftId: id,
    title,
    complete: Boolean(document),
    itemCount: items.length,
    source,
    ...generation,
    saved: Boolean(saved),
    ...(document && {
      ...samplesOf(draft),
      richCoverage: {
        ipaUk: count(entry => entry.ipa_uk),
        ipaUs: count(entry => entry.ipa_us),
        examples: count(examplesIn),
        forms: count(entry => entry.forms_in_material.length),
      },
    }),
    preview: items.slice(0, 5).map(({ inputText, meaningZh }) => ({ word: inputText, meaning: meaningZh })),
    warnings: warnings.slice(0, WARNINGS_SHOWN).map(({ path, message }) => ({ ...(path && { path }), message })),
    warningCount: warnings.length,
  }
}

// Making one

const itemOf = (item: VocabularyImportItem & VocabularyMatch): DraftItem => ({
  inputText: item.inputText,
  normalizedText: item.normalizedText,
  meaningZh: item.meaningZh,
  lexicalType: item.lexicalType,
  matchStatus: item.matchStatus,
  matchedWordId: item.matchedWordId,
  matchedPhraseId: item.matchedPhraseId,
})

/** The items with the official content that they mean. A headword is looked for alone, without the forms that may be shown beside it. */
async function matched(context: ToolContext, items: readonly VocabularyImportItem[]): Promise<(VocabularyImportItem & VocabularyMatch)[]> {
  // Built one for one from the items. The service gets the normalized text, not what was typed.
  const texts = items.map(({ normalizedText, lexicalType, meaningZh }) => ({
    input_text: normalizedText,
    lexical_type: lexicalType,
    meaning_zh: meaningZh,
  }))
  const { identity: sessionIdentity, signal } = context
  // An empty book, such as a new draft that is yet to be filled, needs no call to the service.
  const rows = texts.length ? await run(context, () => previewUserVocabularyMatches(texts, { sessionIdentity, signal })) : []
  return normalizePreviewMatches(items, rows)
}

export interface PrepareArguments {
  title?: string
  description?: string
  complete?: boolean
  document?: Record<string, unknown>
  pairs?: string
  sourceRef?: SourceRef
}

/** The entries of a text that has a word and its meaning in each line. */
export async function itemsOf(context: ToolContext, pairs: string): Promise<DraftItem[]> {
  const { items, errors } = parsePastedVocabularyPairs(wholeList(pairs, context.chat))
  // One faulty line refuses the whole text, and so does a text without a single pair; no part of
  // it is kept.
  if (!items.length || errors.length) {
    // The line number serves as the path. Twenty faults, each with at most 100 characters of its
    // line, keep the answer short.
    const fields = errors
      .slice(0, 20)
      .map(({ lineNumber, message, source }) => ({ path: `${lineNumber}`, message, source: source.slice(0, 100) }))
    throw new AppError('英文和中文释义格式无效', { code: 'INVALID_DOCUMENT', details: { fields } })
  }
  return (await matched(context, items)).map(itemOf)
}

type Content = Pick<Draft, 'title' | 'document' | 'items' | 'warnings'>

/** `known`: what the book has already, which stays as it is. */
async function contentOf(context: ToolContext, args: PrepareArguments, title: string, known: ReadonlySet<string>): Promise<Content> {
  const { document, pairs, sourceRef, complete } = args
  // The source goes before the document, and the document before the pairs. An empty string counts
  // as pairs that were given, and then fails for want of items instead of making an empty book.
  if (!sourceRef && !document && pairs !== undefined) {
    return { title, document: null, items: await itemsOf(context, pairs), warnings: [] }
  }
  if (!sourceRef && !document) {
    // With no content at all the draft starts empty and full, ready for entries to be appended.
    // With complete=false it has no document, and appending refuses such a draft.
    const empty: CompleteVocabularyDocument = { schema: COMPLETE_VOCABULARY_SCHEMA, title, entries: [] }
    return { title, document: complete === false ? null : empty, items: [], warnings: [] }
  }
  // The title is put after the spread, so the one settled by prepare replaces the document's own.
  const parsed = parseDocument(sourceRef ? await appendixDocument(context, sourceRef, title) : { ...document, title })
  const matches = await matched(context, parsed.items)
  // Without a word id, enrichDocument adds no examples, phrases or sounds from the service to a
  // word that the book has already. The list keeps its length, because entries are found in it by
  // position. `matches` itself is untouched, so the draft still records the official word.
  const added = matches.map(({ normalizedText, matchedWordId }) => ({ matchedWordId: known.has(normalizedText) ? null : matchedWordId }))
  // The source reference doubles as the options for examples and phrases. For a written document
  // it is undefined, and both are added.
  const filled = await enrichDocument(context, parsed, added, sourceRef)
  // Ids and status come from the matches, and texts from the document as it was read last. This
  // needs the filled document to have its items in the order of the first reading.
  const items = filled.items.map((item, i) => itemOf({ ...matches[i], ...item }))
  return { title: filled.title, document: filled.document, items, warnings: filled.warnings }
}

/** Makes a draft; the same call gives the one that it has made. */
export async function prepare(
  context: ToolContext,
  args: PrepareArguments,
  more: Partial<Draft> = {},
  inBook: ReadonlySet<string> = new Set(),
): Promise<Draft> {
  const { userId } = context.identity
  const title = args.title?.trim() || textOf(args.document?.title)
  if (!title) throw invalid('请提供词书名称')
  // The arguments are part of the id, so one operation can make several drafts, while a repeated
  // call with the same arguments comes to the same id.
  const id = await stableId(userId, context.operationId || context.callId, args)
  const known = await run(context, () => get<Draft>(keyOf(context, id)))
  // Returned as it stands now, with later edits, so a repeated call can't overwrite them with the
  // first content.
  if (known) return known
  // Items handed in by the caller make a book of words and meanings; the content in the arguments
  // isn't read then.
  const content = more.items ? { title, document: null, items: more.items, warnings: [] } : await contentOf(context, args, title, inBook)
  const { description = '', sourceRef: source = null } = args
  // The order of the spreads matters. `more` may replace the description, source or version, but
  // title, document, items and warnings come from `content`, so a document in `more` has no
  // effect.
  return saveDraft(context, { id, ownerId: userId!, description, source, version: 1, saved: null, ...more, ...content })
}

/** Puts another document into the draft. */
export async function storeDocument(context: ToolContext, draft: Draft, changed: object): Promise<Draft> {
  // Reading comes first and throws on a fault, so the stored draft stays as it was. Nothing is
  // filled in from the dictionary here.
  const { title, document, items, warnings } = parseDocument(changed)
  const matches = (await matched(context, items)).map(itemOf)
  return saveDraft(context, { ...draft, title, document, items: matches, warnings, version: draft.version + 1 })
}

// Tools

/** A whole document, as the model has to write it. Its faults are told one by one when it is read. */
export const documentSchema = described(
  freeObject,
  '{entries:[{lemma,ipa_uk?,ipa_us?,senses:[{part_of_speech?,meaning_zh,examples?:[{sentence_en,sentence_zh}]}],phrases?:[{text,meaning_zh}]}]}',
)

export const prepareWordbook = tool({
  name: 'prepare_wordbook',
  title: '整理词书',
  description: '创建本机草稿未上云。sourceRef保留全部原形、词形、中文并复用音标例句搭配；自由生成用document，长内容分批append。',
  inputSchema: object(
    {
      title: text(120),
      description: text(2000),
      complete: boolean,
      document: documentSchema,
      pairs: text(150_000),
      sourceRef: sourceSchema,
    },
    ['title'],
  ),
  preserveOnEdit: () => true,
  accountData: true,
  confirmation: false,
  work: async (args, context) => draftSummary(await prepare(context, args)),
})

export const getWordbookDraft = tool({
  name: 'get_wordbook_draft',
  title: '读取词书草稿',
  reads: true,
  description: '分页读取当前账号本机词书草稿，默认20条；按nextOffset继续直至hasMore=false，不把当前页当完整词书。',
  inputSchema: object({ draftId: text(100), offset: integer(0, 1000), limit: integer(1, 50) }, ['draftId']),
  async work({ draftId, offset = 0, limit = 20 }, context) {
    const draft = await loadDraft(context, draftId)
    // A full book pages through its entries, and the other kind through its items; both lists have
    // the same meaning of offset.
    const rows: readonly object[] = draft.document?.entries ?? draft.items
    // An offset equal to the length is let through: 40 in a draft of 40 is the end of the reading
    // and no mistake.
    if (offset > rows.length) throw invalid('词书草稿读取范围无效')
    const { items: entries, ...page } = pageOf(rows, { offset, limit })
    // The page is spread after the summary, so its fields win where names are the same.
    return { ...draftSummary(draft), ...page, entries }
  },
})

export const appendWordbookEntries = tool({
  name: 'append_wordbook_entries',
  title: '编辑词书草稿',
  description: '分批向完整词书草稿添加或替换词条，格式同prepare_wordbook的document.entries；不截断，不重复lemma。完成后save_wordbook。',
  inputSchema: object({ draftId: text(100), entries: list(freeObject, 100), replace: boolean }, ['draftId', 'entries']),
  preserveOnEdit: () => true,
  accountData: true,
  confirmation: false,
  async work({ draftId, entries: given, replace }, context) {
    const draft = await loadDraft(context, draftId)
    if (!draft.document) throw invalid('当前草稿不是完整词条模式；请在prepare_wordbook或revise_wordbook的pairs里一次给出')
    if (draft.saved) throw alreadySaved('草稿已保存，请为修改创建新版本')
    // An empty batch isn't a change, so the version stays.
    if (!given.length) return draftSummary(draft)
    const { schema, title } = draft.document
    // A Map keeps the place of a key that is set again. With a and b in the draft, a batch of a
    // new b and c gives a, b, c, with b replaced where it stood.
    const entries = new Map(draft.document.entries.map(entry => [entryKey(entry), entry]))
    // Only the batch is read strictly here. Nothing is stored until the loop has ended, so a
    // conflict in the last entry leaves the draft without the earlier ones too.
    for (const entry of parseDocument({ schema, title, entries: given }, { strictFields: true }).document.entries) {
      const known = entries.get(entryKey(entry))
      // An entry that is the same to the letter passes, so a batch can be sent twice. As the map
      // grows with the batch, two differing entries of one key within it are a conflict as well.
      if (known && !replace && JSON.stringify(known) !== JSON.stringify(entry)) {
        throw new AppError(`词条${entry.lemma}已存在；修改时指定replace`, { code: 'ENTRY_CONFLICT' })
      }
      entries.set(entryKey(entry), entry)
    }
    return draftSummary(await storeDocument(context, draft, { schema, title, entries: [...entries.values()] }))
  },
})

export const editWordbookDraft = tool({
  name: 'edit_wordbook_draft',
  title: '修改词书草稿',
  description:
    '修改草稿名称/描述或按原形删除指定词条，保留未改的全部词条。替换完整词条用append_wordbook_entries(replace=true)。修改已保存词书先revise_wordbook。',
  inputSchema: object({ draftId: text(100), title: text(120), description: text(1000), removeLemmas: strings }, ['draftId']),
  accountData: true,
  confirmation: false,
  async work({ draftId, title: named, description, removeLemmas = [] }, context) {
    const draft = await loadDraft(context, draftId)
    if (draft.saved) throw alreadySaved('请先为这本词书创建修改草稿')
    // A blank title keeps the old one, whereas an empty description below replaces the old text,
    // since only a missing one falls back.
    const title = named?.trim() || draft.title
    const changed = { ...draft, title, description: description ?? draft.description }
    // Normalized like the texts that it is compared with, so that differences which normalizing
    // removes don't make a word unknown.
    const removed = new Set(removeLemmas.map(normalizeVocabularyText))
    const known = draft.document?.entries.map(({ lemma }) => normalizeVocabularyText(lemma)) ?? draft.items.map(item => item.normalizedText)
    // One unknown lemma stops the call before anything is removed; otherwise a misspelt word would
    // seem to be gone.
    const unknown = [...removed].find(name => !known.includes(name))
    if (unknown !== undefined) throw nothingThere(`词条“${unknown}”`)
    if (draft.document) {
      const entries = draft.document.entries.filter(({ lemma }) => !removed.has(normalizeVocabularyText(lemma)))
      // The title has to be in the document too, because storeDocument takes it from there and not
      // from `changed`. The description reaches the draft only through `changed`.
      return draftSummary(await storeDocument(context, changed, { ...draft.document, title, entries }))
    }
    const items = draft.items.filter(({ normalizedText }) => !removed.has(normalizedText))
    // A book of pairs can't be emptied, and unlike a full one it couldn't be filled again by
    // appending.
    if (!items.length) throw new AppError('至少需要一个词条', { code: 'INVALID_DOCUMENT' })
    // What remains has its matches already, so the service isn't asked again.
    return draftSummary(await saveDraft(context, { ...changed, items, version: draft.version + 1 }))
  },
})
