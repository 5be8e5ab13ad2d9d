import { state } from '../core/state.ts'
import { ownerKey } from '../core/store/persist.ts'
import type { DictionarySearchResult } from './hits.ts'

/** The entries that the learner has looked up last, the newest first. They stay on the device. */

const MOST = 10
const LONGEST = 300
const LONGEST_MEANING = 2000
/** All that is kept of an entry. */
const TEXTS = [
  'result_key',
  'content_type',
  'word_id',
  'phrase_id',
  'user_entry_id',
  'target_key',
  'display_text',
  'meaning_zh',
  'ipa_us',
  'ipa_uk',
  'source_label',
] as const

const key = () => ownerKey('quillora_lookup_history_v1', state.cloudProfile?.id)

/** A dictionary hit with what is kept of it; what it lacks is empty. */
function kept(row: Partial<Record<(typeof TEXTS)[number], unknown>> & { search_pack?: unknown }): DictionarySearchResult {
  const texts = TEXTS.flatMap(name => {
    const value = row[name]
    return typeof value === 'string' ? [[name, value.slice(0, name === 'meaning_zh' ? LONGEST_MEANING : LONGEST)]] : []
  })
  const empty = {
    result_key: '',
    content_type: 'word',
    word_id: null,
    phrase_id: null,
    meaning_zh: '',
    ipa_us: '',
    ipa_uk: '',
    source_label: '',
  }
  return { ...empty, match_score: 0, ...Object.fromEntries(texts), ...(row.search_pack === true && { search_pack: true }) }
}

const isEntry = (row: unknown): row is { display_text: string } => {
  const text = (row as { display_text?: unknown } | null)?.display_text
  return typeof text === 'string' && text.length <= LONGEST
}

export function lookupHistory(): DictionarySearchResult[] {
  try {
    const rows: unknown = JSON.parse(localStorage.getItem(key()) ?? '[]')
    return Array.isArray(rows) ? rows.filter(isEntry).slice(0, MOST).map(kept) : []
  } catch {
    return []
  }
}

function store(rows: DictionarySearchResult[]) {
  try {
    localStorage.setItem(key(), JSON.stringify(rows))
  } catch {
    // Looking words up goes on without it.
  }
}

/** What an entry is, whichever source it was found in. */
export const entryIdentity = ({ content_type, user_entry_id, target_key, word_id, phrase_id, display_text }: DictionarySearchResult) =>
  `${content_type}:${user_entry_id || target_key || word_id || phrase_id || display_text}`

const others = (hit: DictionarySearchResult) => lookupHistory().filter(row => entryIdentity(row) !== entryIdentity(hit))

export const rememberLookup = (hit: DictionarySearchResult) => store([kept(hit), ...others(hit)].slice(0, MOST))
export const forgetLookup = (hit: DictionarySearchResult) => store(others(hit))
