import { textOf } from '../engine/loose.ts'
import { normalizeVocabularyDisplay } from '../engine/spelling.ts'
import { isUuid } from '../engine/uuid.ts'
import { cloud } from './cloud.ts'
import * as rows from './content-rows.ts'
import { AppError, errorStatus } from './errors.ts'
import { at, distinct, inBatches, insist, select } from './rest.ts'
import type { CallOptions } from './session.ts'

// What the detail card shows.
const PHRASES = select('word_phrase_details', rows.wordPhrase)
const INFLECTIONS = `${select('word_inflections', rows.inflection)}&confidence=gte.0.8`
const DERIVATIONS = select('word_derivation_details', rows.derivation)
const FAMILIES = select('word_family_details', rows.family)
const SOURCE = 'source:exam_example_sources!inner(exam_scope,display_name,source_authority)'
const EXAMPLES = select('word_examples', [...Object.keys(rows.example), `sentence:exam_sentences!inner(sentence_en,sentence_zh,${SOURCE})`])
const SENSES = `${select('word_senses', rows.sense)}&is_active=eq.true`

const firstBy = <Row>(list: readonly Row[], key: (row: Row) => string) => {
  const first = new Map<string, Row>()
  for (const row of list) if (!first.has(key(row))) first.set(key(row), row)
  return first
}

export function getPublishedWordbooks(): Promise<rows.WordbookRow[]> {
  return cloud.pagedRest(select('wordbooks', rows.wordbook) + at`&is_active=eq.true&order=sort_order,id`)
}

export function getPublishedPhraseBooks(): Promise<rows.PhraseBookRow[]> {
  return cloud.pagedRest(select('phrase_books', rows.phraseBook) + at`&is_active=eq.true&order=sort_order,id`)
}

export async function getVocabularyContentVersion(): Promise<rows.ContentVersionRow | null> {
  try {
    return await contentVersion('vocabulary')
  } catch (error) {
    try {
      const older = await cloud.rest<rows.ContentVersionRow[]>('vocab_content_status?select=*&limit=1')
      return older[0] ?? null
    } catch {
      if (errorStatus(error) === 404) return null
      throw error
    }
  }
}

export async function getPhraseContentVersion(): Promise<rows.ContentVersionRow | null> {
  try {
    return await contentVersion('phrases_v6')
  } catch (error) {
    if (errorStatus(error) === 404) return null
    throw error
  }
}

async function contentVersion(key: string) {
  const found = await insist(() => cloud.rest<rows.ContentVersionRow[]>(at`content_versions?select=*&content_key=eq.${key}&limit=1`))
  return found[0] ?? null
}

/** A book's words, in the order of its source or in that of its study sequence. */
export async function getWordbookEntries(
  wordbook: { code?: string; unique_count?: number } | null,
  sequenceMode = 'smart',
  options: CallOptions = {},
): Promise<rows.WordbookEntryRow[]> {
  if (!wordbook?.code) return []
  return cloud.pagedRest(
    sequenceMode === 'source'
      ? select('wordbook_learning_items', rows.wordbookItem) + at`&wordbook_code=eq.${wordbook.code}&order=source_order`
      : select('wordbook_active_sequence_items', rows.wordbookSequenceItem) + at`&wordbook_code=eq.${wordbook.code}&order=sequence_order`,
    1000,
    { ...options, expected: wordbook.unique_count },
  )
}

/** Which words a book has, without what is told of them. */
export async function getWordbookWordIds(code: string): Promise<string[]> {
  const path = select('wordbook_active_sequence_items', ['word_id']) + at`&wordbook_code=eq.${code}&order=sequence_order`
  return (await cloud.pagedRest<{ word_id: string }>(path)).map(row => row.word_id)
}

export async function getPhraseBookEntries(
  phraseBook: { code?: string; source_count?: number } | null,
  options: CallOptions = {},
): Promise<rows.PhraseItemRow[]> {
  if (!phraseBook?.code) return []
  const path = select('phrase_book_learning_items', rows.phraseItem) + at`&book_code=eq.${phraseBook.code}&order=sequence`
  return cloud.pagedRest(path, 1000, { ...options, expected: phraseBook.source_count })
}

/** A book's first items: enough to study at once, and to make wrong options from. */
export function getStudyCandidateItems(contentType: 'phrase', bookCode: string, limit?: number): Promise<rows.PhraseItemRow[]>
export function getStudyCandidateItems(contentType: 'word', bookCode: string, limit?: number): Promise<rows.WordbookItemRow[]>
export function getStudyCandidateItems(
  contentType: 'word' | 'phrase',
  bookCode: string,
  limit?: number,
): Promise<(rows.WordbookItemRow | rows.PhraseItemRow)[]>
export async function getStudyCandidateItems(contentType: 'word' | 'phrase', bookCode: string, limit = 16) {
  if (!bookCode) return []
  const count = Math.min(40, Math.max(4, limit))
  return cloud.rest<(rows.WordbookItemRow | rows.PhraseItemRow)[]>(
    contentType === 'phrase'
      ? select('phrase_book_learning_items', rows.phraseItem) + at`&book_code=eq.${bookCode}&order=sequence&limit=${count}`
      : select('wordbook_learning_items', rows.wordbookItem) + at`&wordbook_code=eq.${bookCode}&order=source_order&limit=${count}`,
  )
}

export async function getPronunciations(wordId: string): Promise<rows.PronunciationRow[]> {
  if (!wordId) return []
  return cloud.rest(select('word_pronunciations', rows.pronunciation) + at`&word_id=eq.${wordId}&order=is_primary.desc,variant_no`)
}

interface ItemOptions extends CallOptions {
  /** For word ids, the id of the book that tells what the word means; without it, the word's first one. */
  books?: ReadonlyMap<string, string | null | undefined>
}

/** Official items in the order of the ids; those that no book holds are left out. */
export async function getLearningItemsByIds(
  wordIds: readonly unknown[],
  phraseIds: readonly unknown[],
  { books, ...options }: ItemOptions = {},
): Promise<{ words: rows.LearningWordRow[]; phrases: rows.PhraseItemRow[] }> {
  const pinned = { ...options, sessionIdentity: options.sessionIdentity ?? cloud.sessionIdentity() }
  const words = await inBatches(distinct(wordIds), ids => wordsByIds(ids, pinned, books))
  const phrases = await inBatches(distinct(phraseIds), async ids => {
    const path = select('phrase_book_learning_items', rows.phraseItem) + at`&phrase_id=in.(${ids})&order=phrase_id,book_code,sequence`
    return [...firstBy(await cloud.pagedRest<rows.PhraseItemRow>(path, 500, pinned), row => row.phrase_id).values()]
  })
  cloud.assertSessionIdentity(pinned.sessionIdentity)
  return { words, phrases }
}

async function wordsByIds(ids: string[], options: CallOptions, books?: ItemOptions['books']): Promise<rows.LearningWordRow[]> {
  const inBooks = select('wordbook_entries', rows.wordbookEntry)
  const spoken = select('word_pronunciations', ['word_id', 'accent', 'ipa'])
  const [words, entries, pronunciations] = await Promise.all([
    cloud.pagedRest<rows.WordRow>(select('words', rows.word) + at`&id=in.(${ids})&order=id`, 500, options),
    cloud.pagedRest<typeof rows.wordbookEntry>(
      inBooks + at`&word_id=in.(${ids})&order=word_id,is_primary.desc,source_order,wordbook_id`,
      500,
      options,
    ),
    cloud.pagedRest<Pick<rows.PronunciationRow, 'word_id' | 'accent' | 'ipa'>>(
      spoken + at`&word_id=in.(${ids})&order=word_id,is_primary.desc,variant_no,accent`,
      500,
      options,
    ),
  ])
  const wordOf = firstBy(words, row => row.id)
  const wanted = entries.filter(row => books?.get(row.word_id) === row.wordbook_id)
  const entryOf = firstBy([...wanted, ...entries], row => row.word_id)
  const ipaOf = firstBy(pronunciations, row => row.accent.toUpperCase() + row.word_id)
  return ids.flatMap(id => {
    const word = wordOf.get(id)
    const entry = entryOf.get(id)
    if (!word || !entry) return []
    const { is_primary: _, ...inBook } = entry
    const { id: __, ...lexeme } = word
    const us = ipaOf.get(`US${id}`)?.ipa
    const uk = ipaOf.get(`UK${id}`)?.ipa
    return [{ ...inBook, ...lexeme, ...(us && { ipa_us: us }), ...(uk && { ipa_uk: uk }) }]
  })
}

/** The official item that a word's text or a phrase's key names. */
export async function getLearningItemByTargetKey(
  contentType: string,
  targetKey: string,
  options: CallOptions = {},
): Promise<rows.LearningWordRow | rows.PhraseItemRow | null> {
  const pinned = { ...options, sessionIdentity: options.sessionIdentity ?? cloud.sessionIdentity() }
  const key = textOf(targetKey)
  if (!key || key.length > 200) return null
  if (contentType === 'phrase') {
    if (!/^phr_[0-9a-f]{16}$/.test(key)) return null
    const [phrase] = await cloud.rest<{ id: string }[]>(at`phrases?select=id,phrase_key&phrase_key=eq.${key}&limit=1`, pinned)
    return phrase ? ((await getLearningItemsByIds([], [phrase.id], pinned)).phrases[0] ?? null) : null
  }
  const lemma = key.normalize('NFKC').toLocaleLowerCase('en')
  const path = at`words?select=id,normalized_lemma&normalized_lemma=eq.${lemma}&limit=1`
  const [word] = await cloud.rest<{ id: string }[]>(path, pinned)
  return word ? ((await getLearningItemsByIds([word.id], [], pinned)).words[0] ?? null) : null
}

/** What the detail card shows about these words. A kind that the backend doesn't have is empty. */
export async function getWordStudyDetails(wordIds: readonly unknown[], options: CallOptions = {}): Promise<rows.WordStudyDetails> {
  const pinned = { ...options, sessionIdentity: options.sessionIdentity ?? cloud.sessionIdentity() }
  const details: rows.WordStudyDetails = { phrases: [], inflections: [], derivations: [], families: [], examples: [], senses: [] }
  await inBatches(distinct(wordIds), async ids => {
    const read = async (kind: keyof rows.WordStudyDetails, path: string) => {
      const found = await cloud.pagedRest<never>(path, 500, pinned).catch(error => {
        if (errorStatus(error) === 404) return []
        throw error
      })
      details[kind].push(...found)
    }
    const words = at`&word_id=in.(${ids})&order=word_id,`
    await Promise.all([
      read('phrases', `${PHRASES + words}role_rank,core_rank,book_sort_order,item_sequence,phrase_id`),
      read('inflections', `${INFLECTIONS + words}pos,form_type,form_text`),
      read('derivations', DERIVATIONS + at`&source_word_id=in.(${ids})&order=source_word_id,target_pos,target_word,relation_type`),
      read('families', `${FAMILIES + words}related_word,relation_type`),
      read('examples', `${EXAMPLES + words}example_rank,example_key`),
      read('senses', `${SENSES + words}core_rank,id`),
    ])
    return []
  })
  return details
}

/** The learner's own entries that no official word matches, as their history knows them, in the order of the ids. */
export async function getUnmatchedLearningItemsByIds(
  entryIds: readonly unknown[],
  options: CallOptions = {},
): Promise<rows.UnmatchedItemRow[]> {
  if (!Array.isArray(entryIds)) throw new AppError('词条标识必须是列表')
  const ids = [
    ...new Set(
      entryIds.map(id =>
        String(id ?? '')
          .trim()
          .toLowerCase(),
      ),
    ),
  ]
  if (!ids.every(id => isUuid(id))) throw new AppError('未匹配词条标识无效')
  const owner = ids.length ? (await cloud.getUser(options.sessionIdentity))?.id : undefined
  if (!owner) return []
  const assertOwner = () => {
    if (cloud.session?.access_token && cloud.sessionUserId() === owner) return
    throw new AppError('账号已切换，请重新读取词条', { code: 'ACCOUNT_CHANGED' })
  }
  const found = await inBatches(ids, async batch => {
    assertOwner()
    const answer = await cloud.rpc<rows.UnmatchedItemRow[]>('get_unmatched_learning_items', { p_entry_ids: batch }, options)
    assertOwner()
    if (!Array.isArray(answer)) throw new AppError('未匹配词条返回格式无效')
    return answer.map(row => ({ ...row, user_entry_id: String(row.user_entry_id).toLowerCase() }))
  })
  const byId = firstBy(found, row => row.user_entry_id)
  return ids.flatMap(id => byId.get(id) ?? [])
}

/** Words and phrases that fit an English or a Chinese text, the best first. */
export async function searchDictionary(query: string, limit?: number, options: CallOptions = {}): Promise<rows.DictionaryRow[]> {
  // Phones write other apostrophes than the dictionary.
  const text = normalizeVocabularyDisplay(query).slice(0, 80)
  if (!text) return []
  const most = Math.min(30, Math.max(1, Math.trunc(limit || 20)))
  return cloud.rpc('search_dictionary', { p_query: text, p_limit: most }, options)
}

const MOST_TARGETS = 32

/** What the learner takes for these words, in both directions of asking; at most 32 at once. */
export async function getPersonalizedDistractorContext(wordIds: readonly unknown[]): Promise<unknown> {
  const ids = distinct(wordIds)
  if (ids.length > MOST_TARGETS) throw new AppError('一次最多读取 32 个目标词的双向干扰项')
  if (ids.length === 0) return { targets: [] }
  const targets = ids.flatMap(id => ['en_to_zh', 'zh_to_en'].map(direction => ({ target_word_id: id, direction })))
  return cloud.rpc('get_personalized_distractor_context', { p_target_word_ids: targets })
}
