import { normalizeVocabularyText } from '../../src/engine/spelling.ts'
import { withoutAccents } from '../../src/library/import/material-analysis.ts'
import { correctDictionary, correctNames, type DictionaryEntry } from './dictionary.ts'
import { type Lexeme, lexicon, phraseForms } from './lexicon.ts'
import { dictionaryText, readTables, type Tables } from './tables.ts'
import { keyOf } from './words.ts'

/** `public/material_match_index.json` */
export default () => JSON.stringify(materialIndex(readTables(), correctDictionary(), correctNames()))

/**
 * The words and phrases that are found in a learner's reading, those of our books first, and the forms in which they occur there. The
 * lists are as short as the matcher can read them.
 */
function materialIndex(tables: Tables, dictionary: readonly DictionaryEntry[], names: readonly DictionaryEntry[] = []) {
  const { words: all, phrases, spellings, forms } = lexicon(tables, dictionary)
  // Whoever is called John in a text has nothing to do with “john”.
  for (const { word, us, meanings } of names) {
    const known = all.get(keyOf(word))
    if (known && !known.taught && !known.isForm) Object.assign(known, { display: word, us, lines: [dictionaryText(meanings)] })
  }
  // In a text “felt” is nearly always a form of “feel”.
  const isWanted = ([key, { isForm, taught }]: [string, Lexeme]) =>
    (taught || !isForm) && (key === withoutAccents(key) || !all.has(withoutAccents(key)))
  const words = new Map([...all].filter(isWanted))
  const aliases = new Map<string, unknown[]>()
  const alias = (form: string, stage: string, word: string) => aliases.set(`${form} ${word}`, [form, stage, 'word', word, 1])
  for (const [form, word] of spellings) alias(form, 'spelling_variant', word)
  for (const [form, word] of forms)
    if (words.has(word) && (!words.has(form) || words.get(form)!.isForm)) alias(withoutAccents(form), 'inflection', withoutAccents(word))
  const w = Array.from(words, ([key, { display, lines, us, uk, taught }]) => [
    withoutAccents(key),
    withoutAccents(display),
    lines.join('\n'),
    us,
    uk,
    ...(taught ? [] : [1]),
  ])
  for (const { word, us, meanings } of names)
    if (normalizeVocabularyText(word) === word) w.push([word, word, dictionaryText(meanings), us, '', 1])
  const p = [
    ...phraseForms(phrases, dictionary).map(([form, text]) => [form, '', phrases.get(text)!.key]),
    ...Array.from(phrases, ([text, { display, key, lines }]) => [text, display, key, lines.join('\n')]),
  ]
  return { schema_version: 1, w, p, a: [...aliases.values()] }
}
