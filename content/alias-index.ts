/*
 * Builds a JSON index of triples (form, kind, target) from the inflections, the spellings and the
 * phrase forms, where a word's target is its normalized lemma and a phrase's target is its key.
 */
import { correctDictionary, type DictionaryEntry } from './dictionary.ts'
import { lexicon, phraseForms } from './lexicon.ts'
import { readTables, type Tables } from './tables.ts'

/** `public/dictionary_search_alias_index.json` */
export default () => JSON.stringify(aliasIndex(readTables(), correctDictionary()))

/** The other forms and spellings of what the books teach: the page finds a loaded book's items by them. */
export function aliasIndex(tables: Tables, dictionary: readonly DictionaryEntry[]) {
  const { phrases, spellings } = lexicon(tables, dictionary)
  const lemmas = new Map(tables.words.map(({ id, normalized_lemma }) => [id, String(normalized_lemma)]))
  const taught = new Map([...phrases].filter(([, phrase]) => phrase.taught))
  const entries = [
    ...tables.word_inflections.map(({ word_id, form_text }) => [String(form_text), 'word', lemmas.get(word_id!)!]),
    ...Array.from(spellings, ([form, word]) => [form, 'word', word]),
    ...phraseForms(taught, dictionary).map(([form, text]) => [form, 'phrase', taught.get(text)!.key]),
  ]
  // A form that equals its target would lead nowhere new, so it is left out.
  const isAlias = ([form, , target]: string[]) => form !== target
  // Equal triples join to the same map key, so one that comes from two sources is written once, at
  // its first place.
  return { schema_version: 1, entries: [...new Map(entries.filter(isAlias).map(entry => [entry.join('\n'), entry])).values()] }
}
