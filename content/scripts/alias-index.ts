import { correctDictionary, type DictionaryEntry } from './dictionary.ts'
import { lexicon, phraseForms } from './lexicon.ts'
import { readTables, type Tables } from './tables.ts'

/** `public/dictionary_search_alias_index.json` */
export default () => JSON.stringify(aliasIndex(readTables(), correctDictionary()))

/**
 * The other forms and spellings of what the books teach: the page finds a loaded book's items by them. A 1 at the end: the form is a word
 * itself, but who writes it mostly means this one.
 */
export function aliasIndex(tables: Tables, dictionary: readonly DictionaryEntry[]) {
  const { words, phrases, spellings, forms } = lexicon(tables, dictionary)
  const taught = new Map([...phrases].filter(([, phrase]) => phrase.taught))
  const entries = [
    ...[...forms, ...spellings]
      .filter(([, word]) => words.get(word)?.taught)
      .map(([form, word]) => [form, 'word', word, ...(words.get(form)?.isForm ? [1] : [])]),
    ...phraseForms(taught, dictionary).map(([form, text]) => [form, 'phrase', taught.get(text)!.key]),
  ]
  return { schema_version: 1, entries }
}
