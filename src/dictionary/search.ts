import { searchDictionary } from '../cloud/content.ts'
import { loadDictionarySearchAliasIndex, localDictionaryResults } from './book-hits.ts'
import { type DictionarySearchResult, dictionaryResultIdentity, distinctHits, normalizeDictionarySearchText, sortHits } from './hits.ts'
import { loadLookupSenses, lookupMeaning } from './lookup-senses.ts'
import * as searchPack from './search-pack.ts'

// One query, four sources: the loaded book, its other forms, the offline dictionary, the backend.

export interface DictionarySearchResponse {
  results: DictionarySearchResult[]
  /** The backend didn't answer. */
  offline?: boolean
  /** More is coming; `followUp` has it all. */
  pending?: true
  followUp?: Promise<DictionarySearchResponse>
}

interface SearchOptions {
  /** Answers with the first hits there are; `onUpdate` gets every better list. For what somebody types. */
  streamLocal?: boolean
  onUpdate?(response: DictionarySearchResponse): void
  /** Ends the request to the backend. */
  signal?: AbortSignal
}

const MAX_HITS = 24
type Hits = readonly DictionarySearchResult[]

/** The offline dictionary may know more senses than a book. */
function withFullerMeaning(kept: DictionarySearchResult, other: DictionarySearchResult) {
  if (!other.search_pack || kept.search_pack) return kept
  const [own, full] = [kept, other].map(hit => normalizeDictionarySearchText(hit.meaning_zh).trim())
  return own && own !== full && full.includes(own) ? { ...kept, meaning_zh: other.meaning_zh } : kept
}

/** One list of at most 24 hits, the best first. Among equals the offline dictionary's order counts: it knows how common a word is. */
export function mergeDictionaryResults(...groups: Hits[]): DictionarySearchResult[] {
  const hits = groups.flat()
  const common = new Map(hits.filter(hit => hit.search_pack).map((hit, place) => [dictionaryResultIdentity(hit), place]))
  const merged = distinctHits(
    sortHits(hits, hit => common.get(dictionaryResultIdentity(hit)) ?? MAX_HITS),
    withFullerMeaning,
  )
    .slice(0, MAX_HITS)
    .map(hit => {
      const meaning = lookupMeaning(hit)
      return meaning && meaning !== hit.meaning_zh ? { ...hit, meaning_zh: meaning } : hit
    })
  // “twenty-one” is a word, and also a phrase that goes along with another one: nobody could tell the two apart.
  const rowOf = ({ display_text, meaning_zh }: DictionarySearchResult) => `${display_text} ${meaning_zh}`
  const words = new Set(merged.filter(hit => hit.content_type === 'word').map(rowOf))
  return merged.filter(hit => hit.content_type !== 'phrase' || !words.has(rowOf(hit)))
}

/** Call it when somebody is about to look something up. */
export function prepareDictionary() {
  for (const loading of [loadLookupSenses(), loadDictionarySearchAliasIndex(), searchPack.prepare()]) loading.catch(() => {})
}

const nextTurn = () => new Promise(resolve => setTimeout(resolve))

async function packHits(query: string, typing: boolean): Promise<Hits> {
  await nextTurn()
  try {
    return await searchPack.search(query, MAX_HITS, { typing })
  } catch (error) {
    console.warn('Downloaded search pack unavailable; falling back', error)
    return []
  }
}

async function bookHits(query: string): Promise<Hits> {
  const aliases = await loadDictionarySearchAliasIndex().catch(() => undefined)
  return localDictionaryResults(query, undefined, aliases)
}

/** What the backend has, or why it didn't answer. */
async function serverHits(query: string, signal?: AbortSignal): Promise<{ hits: Hits; failure?: unknown }> {
  await nextTurn()
  try {
    return { hits: await searchDictionary(query, MAX_HITS, { signal }) }
  } catch (failure) {
    return { hits: [], failure }
  }
}

/**
 * Looks an English or a Chinese text up. A source that is slow holds nobody up, and one that fails only lacks; it fails when the backend
 * does and the device has nothing.
 */
export async function searchGlobalDictionary(query: string, options: SearchOptions = {}): Promise<DictionarySearchResponse> {
  const senses = loadLookupSenses().catch(() => {})
  const sources = {
    server: serverHits(query, options.signal),
    pack: packHits(query, options.streamLocal === true),
    book: bookHits(query),
  }
  return options.streamLocal ? stream(query, sources, options) : whole(sources, senses)
}

interface Sources {
  server: ReturnType<typeof serverHits>
  pack: Promise<Hits>
  book: Promise<Hits>
}

async function whole({ server, pack, book }: Sources, senses: Promise<unknown>): Promise<DictionarySearchResponse> {
  const [{ hits, failure }, ...device] = await Promise.all([server, pack, book, senses])
  return response(mergeDictionaryResults(hits, device[0], device[1]), failure)
}

function response(results: DictionarySearchResult[], failure: unknown): DictionarySearchResponse {
  if (failure !== undefined && !results.length) throw failure
  return { results, offline: failure !== undefined }
}

function stream(query: string, sources: Sources, { onUpdate }: SearchOptions): Promise<DictionarySearchResponse> {
  const groups: Record<keyof Sources, Hits> = { server: [], pack: [], book: localDictionaryResults(query) }
  const merged = () => mergeDictionaryResults(groups.server, groups.pack, groups.book)
  return new Promise((resolve, reject) => {
    let answered = false
    const show = () => {
      const results = merged()
      if (!results.length) return
      if (answered) onUpdate?.({ results, pending: true })
      else resolve({ results, pending: true, followUp })
      answered = true
    }
    const put = (name: keyof Sources) => (hits: Hits) => {
      groups[name] = hits
      show()
    }
    const followUp = Promise.all([
      sources.server.then(({ hits, failure }) => {
        put('server')(hits)
        return failure
      }),
      sources.pack.then(put('pack')),
      sources.book.then(put('book')),
    ]).then(([failure]) => response(merged(), failure))
    followUp.then(resolve, reject)
    show()
  })
}
