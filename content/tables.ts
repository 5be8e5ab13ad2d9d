/*
 * Builds the rows of the backend's tables from the word and phrase books. `contentTables` sorts
 * the books, groups the entries of the word books by normalized word and passes one `tables`
 * object to the helpers, which push their rows into it. The order of the calls matters: phrases
 * and derivations have to be complete before words are linked through them, and a version is
 * hashed after the rows it covers. Ids are computed from text, so one helper can name a row that
 * another one writes.
 */
import { createHash } from 'node:crypto'
import { correctDictionary } from './dictionary.ts'
import type { FormType } from './forms.ts'
import { type Book, correctBooks, type Entry, keyOf, usedForm } from './lists.ts'
import { spellingPairs } from './spellings.ts'

export type Value = string | number | boolean | null | Record<string, unknown>
export type Row = Record<string, Value>

/**
 * The order is also the order in which the seed inserts, so a table has to stand after those its
 * rows refer to.
 */
const tableNames = [
  'wordbooks',
  'words',
  'wordbook_entries',
  'word_pronunciations',
  'word_inflections',
  'word_spellings',
  'word_senses',
  'exam_example_sources',
  'exam_sentences',
  'word_examples',
  'phrase_books',
  'phrases',
  'phrase_book_items',
  'word_phrases',
  'word_derivations',
  'word_families',
  'word_synonyms',
  'word_parts',
  'content_versions',
] as const
export type Tables = Record<(typeof tableNames)[number], Row[]>

/** What the books fill the tables with. */
export const readTables = () => contentTables(correctBooks(), spellingPairs(correctDictionary()))

/** Exams in the order in which they are taken. */
const exams = ['zhongkao', 'gaokao', 'cet4', 'cet6', 'kaoyan', 'ielts']

/** Collocations are phrases too: the shelf that holds them is not among the books on offer. */
const collocationBook = 'phrase_collocations'

const posNames: Record<string, string> = {
  n: 'noun',
  v: 'verb',
  vt: 'verb',
  vi: 'verb',
  adj: 'adjective',
  adv: 'adverb',
  prep: 'preposition',
  conj: 'conjunction',
  pron: 'pronoun',
  num: 'numeral',
  art: 'article',
  int: 'interjection',
  aux: 'auxiliary_verb',
  det: 'determiner',
}
const formNames: Record<FormType, string> = {
  third: 'third_person_singular',
  ing: 'present_participle',
  past: 'past',
  participle: 'past_participle',
  plural: 'plural',
  comparative: 'comparative',
  superlative: 'superlative',
}

const digest = (text: string) => createHash('sha256').update(text).digest('hex')

/** The same text has the same id in every build: learning records refer to it. */
export function idOf(kind: string, text: string): string {
  // `kind` goes into the hash so that a word and a phrase with the same text get different ids.
  const hex = digest(`${kind}:${text}`)
  // Keeps the two low bits of the digit and sets the high one, as the UUID variant requires: `f`
  // is 15, 15 & 3 is 3, and 3 | 8 is 11, written `b`. The result is always 8, 9, a or b.
  const variant = ((Number.parseInt(hex[16]!, 16) & 3) | 8).toString(16)
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-5${hex.slice(13, 16)}-${variant}${hex.slice(17, 20)}-${hex.slice(20, 32)}`
}

/**
 * Hashes the JSON text, so the order of rows and of properties counts as content: reordering
 * either gives a new version.
 */
const versionOf = (value: unknown) => digest(JSON.stringify(value)).slice(0, 16)
/**
 * `n./v.` becomes `noun+verb`, while `vt./vi.` becomes just `verb`, because both parts map to the
 * same name and the set keeps one. A part that `posNames` lacks turns into empty text.
 */
export const longPos = (pos: string) => [...new Set(pos.split('/').map(part => posNames[part.replace('.', '')]!))].join('+')
const meaningText = (entry: Entry) => entry.meanings.map(({ pos, senses }) => `${pos} ${senses.join('；')}`.trim()).join('\n')

/** The books' content as rows of the backend's tables. `spellings`: words that are written in two ways. */
export function contentTables(books: Book[], spellings: [string, string][] = []): Tables {
  const tables = Object.fromEntries(tableNames.map(name => [name, [] as Row[]])) as Tables
  // Books of one exam are ordered by code, so the result doesn't depend on the order in which they
  // were passed in. The first book to hold a word supplies its lemma and pronunciations and counts
  // as its primary book, so a change here moves those too.
  const ordered = books.toSorted((a, b) => exams.indexOf(a.about.exam!) - exams.indexOf(b.about.exam!) || (a.code < b.code ? -1 : 1))
  const wordBooks = ordered.filter(book => book.kind === 'word')
  const words = new Map<string, { entry: Entry; book: Book }[]>()
  for (const book of wordBooks) {
    for (const entry of book.entries) {
      const key = keyOf(entry.text)
      words.set(key, [...(words.get(key) ?? []), { entry, book }])
    }
  }
  // Null for a word that no word book teaches, so that rows don't refer to a word without a row of
  // its own.
  const knownId = (word: string) => (words.has(keyOf(word)) ? idOf('word', keyOf(word)) : null)

  for (const [key, entries] of words) addWord(tables, key, entries, knownId)
  wordBooks.forEach((book, index) => {
    addWordBook(tables, book, index + 1, words)
  })
  // Shared by the calls of `addPhraseBook`: the first book with a phrase decides its display text
  // and meaning, and later ones only refer to it.
  const phrases = new Map<string, { id: string; meaning: string }>()
  const phraseBooks = ordered.filter(book => book.kind === 'phrase')
  phraseBooks.forEach(({ code, about, entries }, index) => {
    const items = entries.map(entry => ({ text: entry.text, meaning: meaningText(entry) }))
    addPhraseBook(tables, phrases, { code, name: about.name!, exam: about.exam!, level: about.level ?? 'core' }, index + 1, items)
  })
  const collocations = new Map<string, { text: string; meaning: string }>()
  for (const { en, zh } of [...words.values()].flat().flatMap(({ entry }) => entry.collocations)) {
    if (!collocations.has(keyOf(en))) collocations.set(keyOf(en), { text: en, meaning: zh })
  }
  // Comes after the real phrase books so that their wording wins, and before `linkPhrases`, which
  // expects to find every collocation in `phrases`.
  addPhraseBook(tables, phrases, { code: collocationBook, name: '常用搭配', exam: null, level: null }, 0, [...collocations.values()])
  linkPhrases(tables, phrases, words)
  linkFamilies(tables, words)

  const updated = (content_key: string, rows: unknown) => tables.content_versions.push({ content_key, content_version: versionOf(rows) })
  // Phrases get a version of their own below. Spellings and the versions themselves are kept out
  // of the vocabulary's hash, so a new spelling pair doesn't change it.
  const { phrase_books, phrase_book_items, phrases: phraseRows, content_versions: _, word_spellings, ...vocabulary } = tables
  updated('vocabulary', vocabulary)
  // Only the backend reads them.
  for (const pair of spellings) {
    // Each pair is tried both ways. If only `colour` is taught, it gets the spelling `color`; if
    // both are taught, neither gets a row. `words.has` compares the text as it stands, so pairs
    // have to be in normalized form already.
    for (const [word, spelling] of [pair, pair.toReversed()] as [string, string][]) {
      const written = word_spellings.some(row => row.word_id === knownId(word) && row.spelling === spelling)
      if (words.has(word) && !words.has(spelling) && !written) word_spellings.push({ word_id: knownId(word), spelling })
    }
  }
  updated('phrases_v6', [phrase_books, phrase_book_items, phraseRows])
  return tables
}

function addWord(tables: Tables, key: string, entries: { entry: Entry; book: Book }[], knownId: (word: string) => string | null) {
  const word_id = idOf('word', key)
  const first = entries[0]!.entry
  tables.words.push({ id: word_id, lemma: first.text, normalized_lemma: key, lexical_type: key.includes(' ') ? 'phrase' : 'word' })
  tables.word_pronunciations.push({ word_id, accent: 'US', ipa: first.us }, { word_id, accent: 'UK', ipa: first.uk })

  const seen = new Set<string>()
  // True the first time only, and it records what it was asked about. The leading kind keeps a
  // synonym from being taken for a derived word with the same text.
  const once = (...parts: string[]) => !seen.has(parts.join('\n')) && !!seen.add(parts.join('\n'))
  const senses = new Map<string, string[]>()
  for (const { entry, book } of entries) {
    for (const { pos, type, text, irregular } of entry.forms) {
      if (!once('form', pos, type, text)) continue
      const rule_type = irregular ? null : 'deterministic_rule'
      tables.word_inflections.push({ word_id, pos, form_type: formNames[type], form_text: text, rule_type, is_irregular: irregular })
    }
    for (const meaning of entry.meanings) {
      const pos = longPos(meaning.pos)
      // Senses from several books are merged under one part of speech, without those already noted
      // for it.
      senses.set(pos, [...(senses.get(pos) ?? []), ...meaning.senses.filter(sense => once('sense', pos, sense))])
    }
    for (const [index, example] of entry.examples.entries()) {
      if (!once('example', example.en)) continue
      // Book and word are part of the id, so a sentence that serves two words gets two rows with
      // different ids.
      const sentence_id = idOf('sentence', `${book.code}:${key}:${example.en}`)
      const source_id = idOf('source', book.about.exam!)
      tables.exam_sentences.push({ id: sentence_id, source_id, sentence_en: example.en, sentence_zh: example.zh })
      const target_form = usedForm(entry, example.en) ?? null
      // The rank is the position within this book's entry. A sentence skipped as a repeat leaves a
      // gap, and two books can both supply a rank 1, which the book code in `example_key` tells
      // apart.
      tables.word_examples.push({ word_id, example_key: `${book.code}:${index + 1}`, example_rank: index + 1, sentence_id, target_form })
    }
    for (const { word, pos, meaning } of entry.derived) {
      if (!once('derived', word)) continue
      const target = { target_word: word, target_pos: longPos(pos), target_word_id: knownId(word), meaning_zh: meaning }
      tables.word_derivations.push({ source_word_id: word_id, ...target })
    }
    for (const synonym of entry.synonyms) {
      // `seen` also holds forms, senses and the rest, so ranks rise but needn't start at 1: after
      // two forms and one sense, the first synonym gets rank 4.
      if (once('synonym', synonym)) tables.word_synonyms.push({ word_id, synonym, synonym_word_id: knownId(synonym), rank: seen.size })
    }
  }
  let core_rank = 0
  for (const [part_of_speech, texts] of senses) {
    if (!texts.length) continue
    const sense_key = `${key}:${part_of_speech}`
    tables.word_senses.push({
      id: idOf('sense', sense_key),
      sense_key,
      word_id,
      part_of_speech,
      meaning_zh: texts.join('；'),
      core_rank: ++core_rank,
    })
  }
  // Taken whole from the first entry that has any; parts from different books are not mixed.
  const parts = entries.find(({ entry }) => entry.parts.length)?.entry.parts ?? []
  parts.forEach(({ form, meaning }, index) => {
    tables.word_parts.push({ word_id, position: index + 1, part: form, meaning_zh: meaning })
  })
}

function addWordBook(tables: Tables, book: Book, sort_order: number, words: Map<string, { entry: Entry; book: Book }[]>) {
  const wordbook_id = idOf('wordbook', book.code)
  const sequence = studySequence(book.entries)
  const exam = book.about.exam!
  if (!tables.exam_example_sources.some(row => row.exam_scope === exam)) {
    tables.exam_example_sources.push({ id: idOf('source', exam), exam_scope: exam })
  }
  // `line` is left out, so a change in that property alone doesn't give the book a new version.
  const content_version = versionOf(book.entries.map(({ line, ...entry }) => entry))
  tables.wordbooks.push({
    id: wordbook_id,
    code: book.code,
    name: book.about.name!,
    source_name: '词屿',
    source_version: content_version,
    source_count: book.entries.length,
    unique_count: book.entries.length,
    sort_order,
    is_active: true,
    content_license_status: 'original',
    metadata: { exam_scope: exam, content_version },
  })
  book.entries.forEach((entry, index) => {
    const key = keyOf(entry.text)
    tables.wordbook_entries.push({
      wordbook_id,
      book_code: book.code,
      source_order: index + 1,
      sequence_order: sequence.indexOf(entry) + 1,
      word_id: idOf('word', key),
      raw_word: entry.text,
      raw_meaning: meaningText(entry),
      is_primary: words.get(key)![0]!.book === book,
    })
  })
}

/** The book's own order, with the members of a word family brought together where the first of them stands. */
export function studySequence(entries: Entry[]): Entry[] {
  const byKey = new Map(entries.map(entry => [keyOf(entry.text), entry]))
  const family = new Map<Entry, Set<Entry>>(entries.map(entry => [entry, new Set()]))
  for (const entry of entries) {
    for (const { word } of entry.derived) {
      const relative = byKey.get(keyOf(word))
      if (!relative) continue
      // Kinship is noted in both directions, so a family is found from whichever member stands
      // first.
      family.get(entry)!.add(relative)
      family.get(relative)!.add(entry)
    }
  }
  const sequence = new Set<Entry>()
  const take = (entry: Entry) => {
    if (sequence.has(entry)) return
    // Added before its relatives are visited, or two words that name each other would recurse
    // without end. The walk goes deep first: if `a` leads to `b` and `c`, and `b` to `d`, the
    // order is a, b, d, c.
    sequence.add(entry)
    family.get(entry)!.forEach(take)
  }
  entries.forEach(take)
  return [...sequence]
}

function addPhraseBook(
  tables: Tables,
  phrases: Map<string, { id: string; meaning: string }>,
  about: { code: string; name: string; exam: string | null; level: string | null },
  sort_order: number,
  items: { text: string; meaning: string }[],
) {
  const phrase_book_id = idOf('phrase book', about.code)
  const is_active = about.code !== collocationBook
  tables.phrase_books.push({ id: phrase_book_id, ...about, source_count: items.length, sort_order, is_active })
  items.forEach(({ text, meaning }, index) => {
    const normalized = keyOf(text)
    const id = idOf('phrase', normalized)
    if (!phrases.has(normalized)) {
      phrases.set(normalized, { id, meaning })
      const phrase_key = `phr_${digest(normalized).slice(0, 16)}`
      tables.phrases.push({ id, phrase_key, display: text, normalized, meaning_zh: meaning })
    }
    tables.phrase_book_items.push({ phrase_book_id, book_code: about.code, sequence: index + 1, phrase_id: id })
  })
}

/** A word's own collocations come first, then the other phrases in which it occurs. */
function linkPhrases(tables: Tables, phrases: Map<string, { id: string }>, words: Map<string, { entry: Entry }[]>) {
  const phrasesWith = new Map<string, string[]>()
  for (const phrase of phrases.keys()) {
    // Indexed by single words. A phrase that repeats a word is listed twice under it, which the
    // set `others` evens out.
    for (const word of phrase.split(' ')) phrasesWith.set(word, [...(phrasesWith.get(word) ?? []), phrase])
  }
  for (const [key, entries] of words) {
    const word_id = idOf('word', key)
    const own = new Set(entries.flatMap(({ entry }) => entry.collocations.map(({ en }) => keyOf(en))))
    const forms = new Set([key, ...entries.flatMap(({ entry }) => entry.forms.map(form => form.text))])
    const others = new Set([...forms].flatMap(form => phrasesWith.get(form) ?? []))
    let core_rank = 0
    for (const phrase of own)
      tables.word_phrases.push({ word_id, phrase_id: phrases.get(phrase)!.id, role: 'primary', core_rank: ++core_rank })
    for (const phrase of others) {
      // Skips what is already listed as the word's own, and a phrase that is nothing but the word
      // itself. Ranks run on from the own ones: after two of those, the first component gets 3.
      if (own.has(phrase) || phrase === key) continue
      tables.word_phrases.push({ word_id, phrase_id: phrases.get(phrase)!.id, role: 'component', core_rank: ++core_rank })
    }
  }
}

/** A derived word that is taught itself names the word it comes from. */
function linkFamilies(tables: Tables, words: Map<string, { entry: Entry }[]>) {
  const derivations = new Set(tables.word_derivations.map(row => `${row.source_word_id} ${row.target_word_id}`))
  for (const [key, [first]] of words) {
    const source = idOf('word', key)
    const { pos, senses } = first!.entry.meanings[0]!
    for (const { target_word_id: word_id } of tables.word_derivations.filter(row => row.source_word_id === source)) {
      // Skips targets that aren't taught, and pairs that derive from each other: if `act` and
      // `action` each list the other, the derivations already link both ways. With only `act`
      // listing `action`, `action` gets a row naming `act`.
      if (!word_id || derivations.has(`${word_id} ${source}`)) continue
      const related = { related_word: first!.entry.text, related_pos: longPos(pos), related_word_id: source }
      tables.word_families.push({ word_id, ...related, meaning_zh: senses.slice(0, 2).join('；') })
    }
  }
}
