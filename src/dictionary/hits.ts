import type { DictionaryRow } from '../cloud/content-rows.ts'
import { withoutRadicals } from '../engine/meaning.ts'
import type { StudyItem } from '../engine/types.ts'

/** A dictionary entry, from whichever source. Its key begins with `local:`, `pack:` or `user:`, or is the backend's own. */
export interface DictionarySearchResult extends Omit<DictionaryRow, 'content_type' | 'target_key'> {
  content_type: StudyItem['contentType']
  /** Names the official content: a word's lemma in lower case, a phrase's key. */
  target_key?: string
  user_entry_id?: string | null
  search_pack?: true
  /** The item of the loaded book. */
  local_item?: StudyItem
}

/** A text as headwords and meanings are compared. */
export const normalizeDictionarySearchText = (value: unknown): string =>
  withoutRadicals(
    String(value ?? '')
      .normalize('NFKC')
      .toLowerCase(),
  )

const byText = new Intl.Collator('en')

/** The best first, among equals the one with the lowest place, then the shortest. */
export const sortHits = <Hit extends Pick<DictionarySearchResult, 'match_score' | 'display_text'>>(
  hits: readonly Hit[],
  placeOf: (hit: Hit) => number = () => 0,
): Hit[] =>
  hits.toSorted(
    (left, right) =>
      left.match_score - right.match_score ||
      placeOf(left) - placeOf(right) ||
      left.display_text.length - right.display_text.length ||
      byText.compare(left.display_text, right.display_text),
  )

/** “US” beside “us”: only the offline dictionary has such entries, and nobody learns them. */
export const isWrittenApart = ({ content_type: type, target_key: key = '' }: Pick<DictionarySearchResult, 'content_type' | 'target_key'>) =>
  type === 'word' && key !== key.toLowerCase()

/** Hits of the same word or phrase are one, whatever their source. */
export function dictionaryResultIdentity(hit: DictionarySearchResult): string {
  if (hit.result_key.startsWith('user:')) return hit.result_key
  const { content_type: type, display_text: text } = hit
  if (isWrittenApart(hit)) return `name:${text}`
  if (type === 'unmatched') return `unmatched:${hit.user_entry_id || text}`
  const display = normalizeDictionarySearchText(text).trim()
  if (display) return `${type}:display:${display}`
  return `${type}:${(type === 'phrase' ? hit.phrase_id : hit.word_id) || hit.target_key || ''}`
}

/** The first hit of each identity; `met` learns of the others. */
export function distinctHits(
  hits: readonly DictionarySearchResult[],
  met?: (kept: DictionarySearchResult, other: DictionarySearchResult) => DictionarySearchResult,
) {
  const kept = new Map<string, DictionarySearchResult>()
  for (const hit of hits) {
    const identity = dictionaryResultIdentity(hit)
    const known = kept.get(identity)
    if (!known) kept.set(identity, hit)
    else if (met) kept.set(identity, met(known, hit))
  }
  return [...kept.values()]
}
