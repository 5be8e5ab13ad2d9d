import { getWordStudyDetails } from '../cloud/content.ts'
import type { WordStudyDetails } from '../cloud/content-rows.ts'
import { isAbortError } from '../cloud/errors.ts'
import { openedRoom } from '../core/rooms.ts'
import { state } from '../core/state.ts'
import { isFresh, RETRY_DELAY, SCHEMA, withContentStore } from '../core/store/content-cache.ts'
import { normalizeVocabularyText } from '../engine/spelling.ts'
import type { StudyItem } from '../engine/types.ts'
import { phraseContentVersion, wordContentVersion } from './current-book.ts'

/** Records of another form are fetched anew. */
export const DETAIL_CACHE_SCHEMA_VERSION = 'v15-reviewed-rare-meanings-1'

/** What the detail card shows of one word besides its book's meaning. A word without any details has empty lists. */
export interface WordDetailRecord extends WordStudyDetails {
  wordId: string
  /** Of words and phrases, joined by a bar; null while neither is known. */
  contentVersion: string | null
  cacheSchemaVersion: string
  updatedAt: number
}

/**
 * Whether its maker has corrected an entry into another word than the official one that it still counts for, as “desert 甜点” into “dessert”: how
 * that sounds and is used says nothing of it.
 */
export function isRenamed({ correctionCount, officialText, originalWord, word }: StudyItem): boolean {
  if (!correctionCount || !officialText) return false
  const [now, before, official] = [word, originalWord ?? '', officialText].map(normalizeVocabularyText)
  return now !== before && !` ${now} `.includes(` ${official} `)
}

/** What is known of the item's word. */
export const detailsOf = (item: StudyItem) => (isRenamed(item) ? undefined : wordDetailCache.get(item.contentId))

/** Kept across accounts: published content is the same for all. */
export const wordDetailCache = new Map<string, WordDetailRecord>()
/** Each word is looked up on the device once. */
const reads = new Map<string, Promise<void>>()
const requests = new Map<string, Promise<void>>()
/** After a failure, when to try again. */
const retryAt = new Map<string, number>()

const contentVersion = () =>
  wordContentVersion || phraseContentVersion ? `${wordContentVersion ?? ''}|${phraseContentVersion ?? ''}` : null

/** The device's record of a word; null when it has none. */
export async function hydrateWordDetailRecord(wordId: string): Promise<WordDetailRecord | null> {
  if (!wordDetailCache.has(wordId)) {
    if (!reads.has(wordId)) reads.set(wordId, readRecord(wordId))
    await reads.get(wordId)
  }
  return wordDetailCache.get(wordId) ?? null
}

async function readRecord(wordId: string) {
  const found = await withContentStore<WordDetailRecord>('word_details', 'readonly', store => store.get(wordId))
  // Meanwhile a newer one may have arrived.
  if (found?.cacheSchemaVersion === DETAIL_CACHE_SCHEMA_VERSION && !wordDetailCache.has(wordId)) wordDetailCache.set(wordId, found)
}

/** Only the offline dictionary has the word. */
const hasNoDetails = (wordId: string) => wordId.startsWith('pack:')

export function wordDetailsNeedRefresh(wordId: string): boolean {
  if (hasNoDetails(wordId) || requests.has(wordId) || (retryAt.get(wordId) ?? 0) > Date.now()) return false
  const record = wordDetailCache.get(wordId)
  return !isFresh(record && { schemaVersion: SCHEMA, contentVersion: record.contentVersion, cachedAt: record.updatedAt }, {
    version: contentVersion(),
  })
}

/** Whether a word's details are at hand, on their way, or could not be fetched. */
export function wordDetailStatus(wordId: string): 'ready' | 'loading' | 'error' {
  if (wordDetailCache.has(wordId) || hasNoDetails(wordId)) return 'ready'
  return retryAt.has(wordId) && !requests.has(wordId) ? 'error' : 'loading'
}

/** The same for an item; where there is nothing to fetch, all is at hand. */
export const detailStatusOf = (item: StudyItem) =>
  item.contentType === 'word' && !isRenamed(item) ? wordDetailStatus(item.contentId) : 'ready'

interface WarmOptions {
  signal?: AbortSignal
  /** Fetches also what is fresh or waits for its next try. */
  force?: boolean
  /** Resolves only when what is being fetched has arrived, also where older details are at hand. */
  waitForFresh?: boolean
}

/** Makes the details of the items' words available: from the device at once, then from the backend. Fails with the fetch that it waits for. */
export async function warmWordStudyDetails(
  items: readonly StudyItem[],
  { signal, force = false, waitForFresh = false }: WarmOptions = {},
): Promise<void> {
  if (!state.cloudProfile) return
  signal?.throwIfAborted()
  const ids = [
    ...new Set(
      items.flatMap(({ contentType, contentId }) => (contentType === 'word' && contentId && !hasNoDetails(contentId) ? [contentId] : [])),
    ),
  ]
  const unknown = ids.filter(id => !wordDetailCache.has(id))
  await Promise.all(unknown.map(hydrateWordDetailRecord))
  if (waitForFresh) await Promise.all(ids.map(id => requests.get(id)))
  showDetails(unknown.filter(id => wordDetailCache.has(id)))
  signal?.throwIfAborted()

  const wanted = ids.filter(id => (force ? !requests.has(id) : wordDetailsNeedRefresh(id)))
  if (wanted.length === 0) return
  const fetched = fetchDetails(wanted, signal)
  for (const id of wanted) requests.set(id, fetched)
  // A card that told of a failure now tells that it is loading.
  showDetails(wanted)
  if (waitForFresh || wanted.some(id => !wordDetailCache.has(id))) return fetched
  fetched.catch(() => {})
}

async function fetchDetails(ids: readonly string[], signal?: AbortSignal) {
  const version = contentVersion()
  try {
    keep(recordsOf(ids, version, await getWordStudyDetails(ids, { signal })))
  } catch (error) {
    if (!isAbortError(error)) for (const id of ids) retryAt.set(id, Date.now() + RETRY_DELAY)
    throw error
  } finally {
    for (const id of ids) requests.delete(id)
    showDetails(ids)
  }
}

function recordsOf(ids: readonly string[], version: string | null, details: WordStudyDetails): WordDetailRecord[] {
  const empty = () => ({ phrases: [], inflections: [], derivations: [], families: [], examples: [], senses: [] })
  const clocks = { contentVersion: version, cacheSchemaVersion: DETAIL_CACHE_SCHEMA_VERSION, updatedAt: Date.now() }
  const records = new Map<string, WordDetailRecord>(ids.map(wordId => [wordId, { wordId, ...clocks, ...empty() }]))
  for (const row of details.phrases) records.get(row.word_id)?.phrases.push(row)
  for (const row of details.inflections) records.get(row.word_id)?.inflections.push(row)
  for (const row of details.derivations) records.get(row.source_word_id)?.derivations.push(row)
  for (const row of details.families) records.get(row.word_id)?.families.push(row)
  for (const row of details.examples) records.get(row.word_id)?.examples.push(row)
  for (const row of details.senses) records.get(row.word_id)?.senses.push(row)
  return [...records.values()]
}

function keep(records: readonly WordDetailRecord[]) {
  for (const record of records) {
    wordDetailCache.set(record.wordId, record)
    retryAt.delete(record.wordId)
  }
  void withContentStore('word_details', 'readwrite', store => {
    for (const record of records) store.put(record)
    return undefined
  })
}

const showDetails = (ids: readonly string[]) => {
  if (ids.length > 0) openedRoom('study')?.refreshCard(ids)
}
