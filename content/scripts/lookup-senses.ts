import type { LookupSenses } from '../../src/engine/rare-meanings.ts'
import { RARE_MEANINGS } from '../../src/engine/rare-meanings.ts'
import { readTables, type Value } from './tables.ts'

/** `public/lookup_senses.json`: all that a word or phrase means, for those of which a book teaches less, or that have a rare sense. */
export default function lookupSenses(): string {
  const { words, phrases, wordbook_entries } = readTables()
  const taught = new Map<Value, Value[]>()
  for (const { word_id, raw_meaning } of wordbook_entries) taught.set(word_id!, [...(taught.get(word_id!) ?? []), raw_meaning!])
  const senses: LookupSenses = Object.fromEntries([
    ...phrases.filter(row => row.full_meaning !== row.meaning_zh).map(row => [String(row.display).toLowerCase(), row.full_meaning]),
    ...words
      .filter(
        row => Object.hasOwn(RARE_MEANINGS, String(row.normalized_lemma)) || taught.get(row.id!)!.some(text => text !== row.full_meaning),
      )
      .map(row => [row.normalized_lemma, row.full_meaning]),
  ])
  return JSON.stringify(senses)
}
