import type { LookupSenses } from '../../src/engine/rare-meanings.ts'
import { RARE_MEANINGS } from '../../src/engine/rare-meanings-data.ts'
import { correctDictionary } from './dictionary.ts'
import { longPos } from './tables.ts'
import { keyOf } from './words.ts'

/** `public/lookup_senses.json`: the usual senses of the words that have a rare one. */
export default function lookupSenses(): string {
  const senses: LookupSenses = Object.fromEntries(
    correctDictionary()
      .filter(({ word }) => Object.hasOwn(RARE_MEANINGS, keyOf(word)))
      .map(({ word, meanings }) => [keyOf(word), meanings.map(({ pos, senses }) => [longPos(pos), senses.join('；')] as const)]),
  )
  return JSON.stringify(senses)
}
