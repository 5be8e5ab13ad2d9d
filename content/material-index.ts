/*
 * Joins the tables of the books with the dictionary into one JSON text of three lists: words,
 * phrases, and aliases that lead from a form to its word. The books' rows go in first, and a
 * dictionary entry is added only where its key is still free, so a book's row is never replaced by
 * one from the dictionary. Aliases depend on which words are there already, so the order of the
 * steps in materialIndex matters.
 */
import { normalizeVocabularyText } from '../src/library/vocabulary-rows.ts'
import { correctDictionary, type DictionaryEntry } from './dictionary.ts'
import { degreeForms, nounForms, verbForms } from './forms.ts'
import { keyOf } from './lists.ts'
import { spellingPairs } from './spellings.ts'
import { readTables, type Tables } from './tables.ts'

/** `public/material_match_index.json` */
export default () => JSON.stringify(materialIndex(readTables(), correctDictionary()))

/** What the dictionary says of a word that is only a form of another: “went | v. 去（go的过去式）”. */
const formOfAnother = /(?:过去式|过去分词|复数)）/

const textOf = ({ meanings }: DictionaryEntry) => meanings.map(({ pos, senses }) => `${pos} ${senses.join('；')}`).join(' ')

function formsOf({ word, us, meanings }: DictionaryEntry): string[] {
  const is = (...names: string[]) => meanings.some(({ pos }) => names.includes(pos))
  const key = keyOf(word)
  const forms = [is('v.', 'vt.', 'vi.') && verbForms(key, us), is('n.') && nounForms(key), is('adj.') && degreeForms(key, us)]
  // A part of speech that the entry lacks leaves `false` in the list, which counts here as no
  // forms.
  return forms.flatMap(found => Object.values(found || {})).flat()
}

/** “took off” for “take off”, where a phrase begins with a verb. */
function formsOfPhrase([text, , key]: unknown[], verbs: Map<string, DictionaryEntry>, phrases: Map<string, unknown>): unknown[][] {
  const [first = '', ...rest] = String(text).split(' ')
  const verb = rest.length ? verbs.get(first) : undefined
  // The Set drops a form that stands in the table twice, such as one that is both past tense and
  // participle.
  const forms = verb ? new Set(Object.values(verbForms(first, verb.us)).flat()) : []
  return [...forms]
    .map(form => [form, ...rest].join(' '))
    .filter(form => !phrases.has(form))
    .map(form => [form, '', key])
}

/**
 * The words and phrases that are found in a learner's reading, those of our books first, and the forms in which they occur there. The
 * lists are as short as the matcher can read them.
 */
export function materialIndex(tables: Tables, dictionary: readonly DictionaryEntry[]) {
  const ipa = new Map(tables.word_pronunciations.map(row => [`${row.word_id} ${row.accent}`, row.ipa]))
  const meaning = new Map(tables.wordbook_entries.filter(row => row.is_primary).map(row => [row.word_id, String(row.raw_meaning)]))
  const words = new Map<string, unknown[]>()
  for (const { id, lemma, normalized_lemma } of tables.words) {
    const key = String(normalized_lemma)
    words.set(key, [key, lemma, meaning.get(id!)?.replaceAll('\n', ' '), ipa.get(`${id} US`), ipa.get(`${id} UK`)])
  }
  const phrases = new Map<string, unknown[]>()
  for (const { phrase_key, display, meaning_zh } of tables.phrases) {
    const text = normalizeVocabularyText(String(display))
    phrases.set(text, [text, display, phrase_key, String(meaning_zh).replaceAll('\n', ' ')])
  }

  const aliases = new Map<string, unknown[]>()
  // Form and word together are the key: one form may lead to several words, but the same pair
  // stands in the list once.
  const alias = (form: string, stage: string, word: string) => aliases.set(`${form} ${word}`, [form, stage, 'word', word, 1])
  const spelled = new Set<string>()
  for (const [one, other] of spellingPairs(dictionary)) {
    for (const [known, form] of [
      [one, other],
      [other, one],
    ] as const) {
      // Only the books' words are in `words` yet. If they have “colour” but not “color”, “color”
      // becomes an alias; if they have both, neither does.
      if (!words.has(known) || words.has(form)) continue
      alias(form, 'spelling_variant', known)
      spelled.add(form)
    }
  }
  const verbs = new Map(dictionary.filter(entry => entry.meanings[0]!.pos.startsWith('v')).map(entry => [entry.word, entry]))
  const ofOthers = new Set(dictionary.flatMap(formsOf))
  for (const entry of dictionary) {
    const key = normalizeVocabularyText(entry.word)
    // “went” gets no row of its own, as it is a form of “go” and its text says so. Both must hold:
    // a form with a meaning of its own, or one whose text names no other word, stays a word.
    const text = textOf(entry)
    if (key.includes(' ')) {
      if (!phrases.has(key)) phrases.set(key, [key, entry.word, key, text])
    } else if (!words.has(key) && !spelled.has(key) && !(ofOthers.has(key) && formOfAnother.test(text))) {
      // The 1 at the end marks a word that comes from the dictionary alone.
      words.set(key, [key, entry.word, text, entry.us, '', 1])
    }
  }
  const taught = new Map(tables.words.map(({ id, normalized_lemma }) => [id, String(normalized_lemma)]))
  for (const { word_id, form_text } of tables.word_inflections) {
    if (!words.has(String(form_text))) alias(String(form_text), 'inflection', taught.get(word_id!)!)
  }
  for (const entry of dictionary) {
    const key = normalizeVocabularyText(entry.word)
    if (!words.has(key)) continue
    // Runs after all words are in, so a form that is itself a word gets no alias. A pair that the
    // books' inflections gave already is only set again.
    for (const form of formsOf(entry)) if (!words.has(form) && form !== key) alias(form, 'inflection', key)
  }
  const p = [...phrases.values()].flatMap(phrase => [...formsOfPhrase(phrase, verbs, phrases), phrase])
  return { schema_version: 1, w: [...words.values()], p, a: [...aliases.values()] }
}
