import { readStaticData } from '../core/static-data.ts'
import { type LookupSenses, lookupMeaning as meaningFrom } from '../engine/rare-meanings.ts'
import { type DictionarySearchResult, isWrittenApart } from './hits.ts'

// A lookup tells all that a word means, whoever found it and whatever the books teach of it.

let senses: LookupSenses = {}
let loading: Promise<void> | null = null

export function loadLookupSenses(): Promise<void> {
  loading ??= readStaticData('lookup_senses.json', '生僻词义').then(
    file => {
      senses = file as LookupSenses
    },
    error => {
      loading = null
      throw error
    },
  )
  return loading
}

/** All that a hit means, where a book teaches less; empty for every other hit, and until the senses are loaded. */
export const lookupMeaning = (hit: DictionarySearchResult): string => (isWrittenApart(hit) ? '' : meaningFrom(hit, senses))
