import { SPELLINGS } from '../../src/engine/american.ts'
import { normalizeVocabularyText } from '../../src/engine/spelling.ts'
import type { DictionaryEntry } from './dictionary.ts'
import { countOf } from './dictionary-words.ts'
import { verbForms } from './forms.ts'
import { formsOf, mostlyForms, ownMeanings, sensesOf } from './mostly-forms.ts'
import { dictionaryText, primaryPronunciations, type Tables } from './tables.ts'

/** A headword with its meaning, a line for each part of speech. */
export interface Lexeme {
  display: string
  /** How the backend names it: a word's lemma in lower case, a phrase's key. */
  key: string
  lines: string[]
  /** All that it means, whatever the books teach, in the same form. */
  full: string[]
  us: string
  uk: string
  /** One of the books has it; of phrases not those that only go along with a word. */
  taught: boolean
  /** Above all it is a form of another word: “left”, and what the dictionary says so of: “felt | v. 感觉（feel的过去式） n. 毛毡”. */
  isForm?: boolean
  /** Its entry in the dictionary. */
  entry?: DictionaryEntry
}

/**
 * All words and phrases that we can explain, by their text: those of the books first, then the dictionary's. Other spellings of a taught
 * word, and words that are only forms of others, lead to those: `forms` has all that do.
 */
export function lexicon(tables: Tables, dictionary: readonly DictionaryEntry[]) {
  const entries = new Map(dictionary.map(entry => [normalizeVocabularyText(entry.word), entry]))
  const ipa = primaryPronunciations(tables)
  const meaning = new Map(tables.wordbook_entries.filter(row => row.is_primary).map(row => [row.word_id, String(row.raw_meaning)]))
  const words = new Map<string, Lexeme>()
  for (const { id, lemma, normalized_lemma, full_meaning } of tables.words) {
    const key = String(normalized_lemma)
    const lines = meaning.get(id!)?.split('\n') ?? []
    const sounds = { us: String(ipa.get(`${id} US`) ?? ''), uk: String(ipa.get(`${id} UK`) ?? '') }
    const full = String(full_meaning).split('\n')
    words.set(key, { display: String(lemma), key, lines, full, ...sounds, taught: true, entry: entries.get(key) })
  }
  const shelves = new Set(tables.phrase_books.filter(book => book.is_active).map(book => book.id))
  const inBooks = new Set(tables.phrase_book_items.filter(item => shelves.has(item.phrase_book_id!)).map(item => item.phrase_id))
  const phrases = new Map<string, Lexeme>()
  for (const { id, phrase_key, display, normalized, meaning_zh, full_meaning } of tables.phrases) {
    const text = normalizeVocabularyText(String(normalized))
    const lines = String(meaning_zh).split('\n')
    const known = { taught: inBooks.has(id!), entry: entries.get(text) }
    const full = String(full_meaning).split('\n')
    phrases.set(text, { display: String(display), key: String(phrase_key), lines, full, us: '', uk: '', ...known })
  }

  /** Of each the word that it is another spelling of. */
  const spellings = new Map<string, string>()
  /** To tire somebody has nothing to do with a tyre. */
  const meansMore = (form: string, known: string) => {
    const senses = sensesOf(entries.get(known))
    return sensesOf(entries.get(form)).some(sense => !senses.includes(sense))
  }
  const pairUp = () => {
    for (const pair of SPELLINGS) {
      for (const [known, form] of [pair, pair.toReversed()] as [string, string][]) {
        if (words.has(known) && !words.has(form) && !meansMore(form, known)) spellings.set(form, known)
      }
    }
  }
  pairUp()
  const mostly = mostlyForms(dictionary, word => words.has(word))
  for (const [key, entry] of entries) {
    const isForm = mostly.has(key)
    const meanings = isForm ? ownMeanings(entry) : entry.meanings
    const lines = dictionaryText(meanings).split('\n')
    const known = words.get(key)
    if (known) known.isForm = isForm
    const lexeme = { display: entry.word, key, lines, full: lines, us: entry.us, uk: '', taught: false, isForm, entry }
    if (key.includes(' ')) {
      // The books teach “ice cream” as a word.
      if (!phrases.has(key) && !words.has(key)) phrases.set(key, lexeme)
    } else if (!words.has(key) && !spellings.has(key) && meanings.length > 0) {
      words.set(key, lexeme)
    }
  }
  // Some are in the dictionary in one spelling only.
  pairUp()

  const forms = new Map<string, [form: string, word: string]>()
  // Nobody means “even” by “evening”.
  const add = (form: string, word: string) => form !== word && form !== 'evening' && forms.set(`${form} ${word}`, [form, word])
  const taught = new Map(tables.words.map(({ id, normalized_lemma }) => [id, String(normalized_lemma)]))
  for (const { word_id, form_text } of tables.word_inflections) add(String(form_text), taught.get(word_id!)!)
  for (const [key, entry] of entries) {
    const word = words.has(key) ? key : spellings.get(key)
    if (word) for (const form of formsOf(entry)) add(form, word)
  }
  return { words, phrases, spellings, forms: likely([...forms.values()]) }
}

/** Without those of words that nobody thinks of: “putting” belongs to “put”, not to “putt”. */
function likely(forms: [form: string, word: string][]) {
  const most = new Map<string, number>()
  for (const [form, word] of forms) most.set(form, Math.max(most.get(form) ?? 0, countOf(word)))
  return forms.filter(([form, word]) => most.get(form)! < 5 || countOf(word) * 50 >= most.get(form)!)
}

/** “took off” for “take off”, where a phrase begins with a verb. */
export function phraseForms(
  phrases: ReadonlyMap<string, Lexeme>,
  dictionary: readonly DictionaryEntry[],
): [form: string, phrase: string][] {
  const verbs = new Map(dictionary.filter(entry => entry.meanings[0]!.pos.startsWith('v')).map(entry => [entry.word, entry]))
  return [...phrases.keys()].flatMap(text => {
    const [first = '', ...rest] = text.split(' ')
    const verb = rest.length ? verbs.get(first) : undefined
    const forms = new Set(verb ? Object.values(verbForms(first, verb.us)).flat() : [])
    return [...forms].map(form => [[form, ...rest].join(' '), text] as [string, string]).filter(([form]) => !phrases.has(form))
  })
}
