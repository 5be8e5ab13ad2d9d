import { readStaticData } from '../core/static-data.ts'
import { textOf } from '../engine/loose.ts'
import { meaningGroups, rawMeaningOf } from '../engine/meaning.ts'
import type { StudyItem } from '../engine/types.ts'
import { currentBookTitle, WORDS } from '../learning/current-book.ts'
import { type DictionarySearchResult, distinctHits, normalizeDictionarySearchText, sortHits } from './hits.ts'

// What the learner's loaded book has for a query.

const keyOf = (value: unknown) => normalizeDictionarySearchText(value).trim()

// Other forms and spellings

interface Alias {
  /** Each is a content type, a colon and an official key. */
  targets: Set<string>
  /** “left” is a word, but mostly a form of “leave”. */
  isMostlyForm: boolean
}
export type DictionaryAliasIndex = ReadonlyMap<string, Readonly<Alias>>

const STEP = 512
let aliases: Promise<DictionaryAliasIndex> | null = null

/** Loaded once; after a failure the next call tries again. */
export function loadDictionarySearchAliasIndex(): Promise<DictionaryAliasIndex> {
  aliases ??= readAliases().catch(error => {
    aliases = null
    throw error
  })
  return aliases
}

async function readAliases(): Promise<DictionaryAliasIndex> {
  const file = (await readStaticData('dictionary_search_alias_index.json', '本地查词别名')) as {
    schema_version?: unknown
    entries?: unknown
  }
  if (file?.schema_version !== 1 || !Array.isArray(file.entries)) throw new Error('本地查词别名格式错误')
  const index = new Map<string, Alias>()
  for (const [i, entry] of file.entries.entries()) {
    // Whoever is typing goes first.
    if (i && i % STEP === 0) await new Promise(resolve => setTimeout(resolve))
    const [alias, type, target, isMostlyForm] = Array.isArray(entry) ? entry : []
    const [form, key] = [keyOf(alias), type === 'word' ? keyOf(target) : textOf(target)]
    if (!form || !key || (type !== 'word' && type !== 'phrase')) continue
    const known = index.get(form) ?? { targets: new Set(), isMostlyForm: false }
    known.targets.add(`${type}:${key}`)
    known.isMostlyForm ||= isMostlyForm === 1
    index.set(form, known)
  }
  return index
}

/** The official content that an item stands for. */
function officialKeyOf({ contentType, officialKey, userEntryId, phraseKey, normalizedLemma }: StudyItem) {
  const own =
    officialKey?.trim() || (!userEntryId && (contentType === 'phrase' ? phraseKey : contentType === 'word' && keyOf(normalizedLemma)))
  return own ? `${contentType}:${own}` : ''
}

// Hits

/** An item's texts never change once it is made. */
const texts = new WeakMap<StudyItem, { word: string; meaning: string }>()
function textsOf(item: StudyItem) {
  let known = texts.get(item)
  if (!known) {
    known = { word: normalizeDictionarySearchText(item.word), meaning: normalizeDictionarySearchText(rawMeaningOf(item)) }
    texts.set(item, known)
  }
  return known
}

function scoreOf(item: StudyItem, query: string, alias?: Readonly<Alias>): number | null {
  const { word, meaning } = textsOf(item)
  const isForm = () => alias?.targets.has(officialKeyOf(item))
  if (alias?.isMostlyForm && isForm()) return 5
  if (word === query) return alias?.isMostlyForm ? 6 : 0
  const at = word.indexOf(query)
  if (at >= 0) return at === 0 ? 10 : 20
  if (meaning.includes(query)) return 40
  if (isForm()) return item.contentType === 'phrase' ? 61 : 60
  return null
}

/** The items of the loaded book whose headword or meaning has the query in it, the best first; with the aliases also those that it is a form of. */
export function localDictionaryResults(query: string, limit = 20, aliasIndex?: DictionaryAliasIndex): DictionarySearchResult[] {
  const text = keyOf(query)
  if (!text) return []
  const alias = aliasIndex?.get(text)
  const hits = WORDS.flatMap(item => {
    const score = scoreOf(item, text, alias)
    return score === null ? [] : [{ item, match_score: score, display_text: item.word }]
  })
  const best = sortHits(hits).map(({ item, match_score }) => hitOf(item, match_score))
  return distinctHits(best).slice(0, limit)
}

export function hitOf(item: StudyItem, match_score = 0): DictionarySearchResult {
  const { contentType, contentId } = item
  const idFor = (type: StudyItem['contentType']) => (type === contentType ? contentId : null)
  return {
    result_key: `local:${contentType}:${contentId}`,
    content_type: contentType,
    word_id: idFor('word'),
    phrase_id: idFor('phrase'),
    user_entry_id: idFor('unmatched'),
    display_text: item.word,
    meaning_zh: meaningGroups(item).join('；'),
    ipa_us: item.ipaUs ?? '',
    ipa_uk: item.ipaUk ?? '',
    source_label: item.bookName || currentBookTitle(),
    match_score,
    local_item: item,
  }
}
