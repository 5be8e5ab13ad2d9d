import { readStaticData } from '../core/static-data.ts'
import { type LookupSenses, lookupMeaning as meaningFrom } from '../engine/rare-meanings.ts'
import type { DictionarySearchResult } from './hits.ts'

// Words with a rare sense show the same in every lookup, whoever found them.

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

/** All senses of a word that has a rare one; empty for every other hit, and until the senses are loaded. */
export const lookupMeaning = (hit: DictionarySearchResult): string => meaningFrom(hit, senses)
