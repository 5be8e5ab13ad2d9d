import { isOtherInCapitals } from '../engine/spelling.ts'
import type { StudyItem } from '../engine/types.ts'
import { exampleLookupVariants, normalizeExampleWord } from '../engine/word-forms.ts'
import { isPrivateStudyContent } from '../learning/progress.ts'
import { type WordDetailRecord, warmWordStudyDetails, wordDetailCache } from '../learning/word-details.ts'
import { lookupLocalPhonetics } from '../library/import/material-reader.ts'
import { studyContentForQueueItem } from '../study/content/content.ts'
import { currentStudyItem } from '../study/session.ts'
import { type DictionaryAliasIndex, hitOf, loadDictionarySearchAliasIndex, localDictionaryResults } from './book-hits.ts'
import { type DictionarySearchResult, isWrittenApart } from './hits.ts'
import { loadLookupSenses } from './lookup-senses.ts'
import { resolveGlobalDictionaryResult } from './resolve.ts'
import { searchGlobalDictionary } from './search.ts'
import * as searchPack from './search-pack.ts'

/** What a word from a text means: a study item, a dictionary hit, or both. */
export interface ExampleLookupMatch {
  item: StudyItem | null
  result: DictionarySearchResult | null
  /** What may be meant as well: the word itself where a form of another was found, as “left” of “leave”, or “open” where “opening” was. */
  other?: DictionarySearchResult
}

interface ExampleLookupOptions {
  wanted?(): boolean
  /** The word has a capital letter of its own: “US” isn't “us”. */
  capital?: boolean
  /** It is a person's name, and none of its other meanings is meant. */
  name?: boolean
  /** Gets a hit as soon as there is a meaning to show; its item is still being looked for. */
  onMatch?(match: ExampleLookupMatch): void
}

const MOST = 12
/** Every source scores so what it knows as the word itself or as one of its forms. */
const EXACT = 10

const isWord = (type: StudyItem['contentType']) => type !== 'phrase'

/** Whether the item is the word, or the word one of its forms. */
export function exampleWordMatchesItem(item: StudyItem | null, word: string, details?: WordDetailRecord): boolean {
  const token = normalizeExampleWord(word)
  if (!item || !token || !isWord(item.contentType)) return false
  const { normalizedLemma, originalWord } = item
  const officialKey = isPrivateStudyContent(item) ? '' : item.officialKey
  const forms = item.contentType === 'word' ? (details?.inflections.map(({ form_text }) => form_text) ?? []) : []
  return [item.word, normalizedLemma, officialKey, originalWord, ...forms].some(text => normalizeExampleWord(text) === token)
}

/** Whether a hit is the word that was tapped, the candidate that was searched for it, or a word of which it is a form. */
export function exampleLookupCandidateMatches(hit: DictionarySearchResult, word: string, candidate: string): boolean {
  if (!isWord(hit.content_type)) return false
  if (hit.match_score < EXACT) return true
  const tokens = [word, candidate].map(normalizeExampleWord)
  return [hit.display_text, hit.target_key, hit.local_item?.originalWord].some(text => tokens.includes(normalizeExampleWord(text)))
}

const isSameWord = (one: DictionarySearchResult, other: DictionarySearchResult) =>
  normalizeExampleWord(one.display_text) === normalizeExampleWord(other.display_text)

/** “Drew” is a name, and not “drew”. */
const isWordItself = (hit: DictionarySearchResult, word: string) => normalizeExampleWord(hit.display_text) === word && !isWrittenApart(hit)

const isFormOfVerb = (hit: DictionarySearchResult, word: string) => /(?:ing|ed)$/.test(word) && verbMeaning(hit) !== ''

/** What a hit means as a verb. */
export const verbMeaning = ({ meaning_zh: text }: DictionarySearchResult) =>
  /(?:^|\n|；)(v\. .+?)(?=$|\n|；[a-z]+\. )/.exec(text)?.[1] ?? ''

/** The item with the dictionary's transcriptions where it has none, as those of own word books. */
async function sounded(item: StudyItem): Promise<StudyItem> {
  if (item.ipaUs || item.ipaUk || !isPrivateStudyContent(item)) return item
  return { ...item, ...(await lookupLocalPhonetics(item.word).catch(() => null)) }
}

/** Looks a word from a text up, on the device first. Null when nobody has it, or nobody wants it any more; fails when only the backend could tell. */
export async function lookupExampleWord(rawWord: string, options: ExampleLookupOptions = {}): Promise<ExampleLookupMatch | null> {
  const { wanted = () => true, onMatch } = options
  // “Mark’s book”
  const name = rawWord.replace(/['’]s$/, '')
  const word = normalizeExampleWord(rawWord)
  const candidates = exampleLookupVariants(word)

  const studied = () => {
    const item = studyContentForQueueItem(currentStudyItem())
    return item?.contentType === 'word' && exampleWordMatchesItem(item, word, wordDetailCache.get(item.contentId)) ? item : null
  }
  /** An own word book may have “IT”, and no “it”. */
  const isOther = ({ display_text: text }: DictionarySearchResult) => isOtherInCapitals(text) && !(options.capital && text === name)
  /** “A robin” is a bird, though Robin is the commoner word. */
  const isNamed = (hit: DictionarySearchResult) => Number(/^[a-z]/.test(rawWord) && isWrittenApart(hit))
  const fitting = (hits: readonly DictionarySearchResult[], candidate: string) =>
    hits
      .filter(hit => exampleLookupCandidateMatches(hit, word, candidate) && !isOther(hit))
      .toSorted((one, other) => isNamed(one) - isNamed(other))
  let other: DictionarySearchResult | undefined
  const otherIn = (hits: readonly (DictionarySearchResult | undefined)[], best: DictionarySearchResult) => {
    const fits = isWordItself(best, word) ? isFormOfVerb : isWordItself
    return hits.find(hit => hit && fits(hit, word) && !isSameWord(hit, best))
  }
  const show = (result: DictionarySearchResult) => {
    if (result.meaning_zh.trim()) onMatch?.({ item: null, result, other })
  }
  const senses = loadLookupSenses().catch(() => {})
  /** A book may teach less than an item means. */
  const known = async (result: DictionarySearchResult) => {
    show(result)
    await senses
    const item = await resolveGlobalDictionaryResult(result, wanted)
    return item && { item: await sounded(item), result, other }
  }

  if (options.capital) {
    const [named, ...others] = await searchPack.search(name, MOST).catch(() => [])
    if (!wanted()) return null
    if (named && isWrittenApart(named) && named.display_text === name) {
      // “May” can also be “may”, which has a capital letter in a headline.
      const small = /[a-z]/.test(name) && !options.name && fitting(others, normalizeExampleWord(name)).find(hit => !isWrittenApart(hit))
      return known(small ? { ...named, meaning_zh: `${named.meaning_zh}\n${small.meaning_zh}` } : named)
    }
  }
  if (options.name) return null

  const current = studied()
  if (current) return known(hitOf(current))

  const ofBook = (candidate: string, aliases?: DictionaryAliasIndex) =>
    fitting(localDictionaryResults(candidate, MOST, aliases), candidate).at(0)
  for (const candidate of candidates) {
    const own = ofBook(candidate)
    // What may be a form of another word mostly is one: “fell” is “fall”, whatever a book has under “fell”. The dictionary knows.
    const isClear = own && candidates.length === 1
    const [inPack, ...others] = isClear ? [] : fitting(await searchPack.search(candidate, MOST).catch(() => []), candidate)
    const isOpen = own && !isClear && !inPack
    const inBook = isOpen ? ofBook(candidate, await loadDictionarySearchAliasIndex().catch(() => undefined)) : own
    const best = inPack ?? inBook
    other = best && otherIn([...others, own], best)
    if (!wanted()) return null
    if (inBook && (!inPack || isSameWord(inBook, inPack))) return known(inBook)
    if (!inPack) continue
    show(inPack)
    const item = await resolveGlobalDictionaryResult(inPack, wanted).catch(() => null)
    return wanted() ? { item, result: inPack, other } : null
  }

  // The details of the word on the screen may tell that this is one of its forms.
  const shown = studyContentForQueueItem(currentStudyItem())
  if (shown?.contentType === 'word') {
    await warmWordStudyDetails([shown], { waitForFresh: true }).catch(() => {})
    if (!wanted()) return null
    const item = studied()
    if (item) return known(hitOf(item))
  }

  for (const candidate of candidates) {
    const { results } = await searchGlobalDictionary(candidate)
    const hits = fitting(results, candidate)
    for (const result of hits) {
      if (!wanted()) return null
      other = otherIn(hits, result)
      show(result)
      const item = await resolveGlobalDictionaryResult(result, wanted)
      if (item) return { item, result, other }
    }
    if (!wanted()) return null
  }
  return null
}
