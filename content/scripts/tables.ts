/*
 * Turns the books and the dictionary into rows for the backend's tables, all pushed into one
 * shared `Tables` object. Words that several books teach are first merged by key, the earliest
 * book in exam order giving the entry. Ids are hashes of text, so a row can be referred to
 * wherever its text is known. The order of steps counts: phrases must be there before words are
 * linked to them, derivations before families, and each content version is taken at the point
 * where its rows hold just what it should cover.
 */
import { createHash } from 'node:crypto'
import { SPELLINGS } from '../../src/engine/american.ts'
import { RARE_MEANINGS } from '../../src/engine/rare-meanings.ts'
import { type Book, correctBooks, meaningsIn } from './books.ts'
import { correctDictionary, correctNames, type DictionaryEntry } from './dictionary.ts'
import type { FormType } from './forms.ts'
import { formsOf, mostlyForms, ownMeanings } from './mostly-forms.ts'
import { once } from './texts.ts'
import { type Derived, type Entry, keyOf, type Meaning, type Pair, usedForm } from './words.ts'

/**
 * An object ends up as JSON text in the seed.
 */
export type Value = string | number | boolean | null | Record<string, unknown>
/**
 * Column names with their values. Rows of one table may differ in their columns: the seed writes
 * null for what a row lacks.
 */
export type Row = Record<string, Value>

/**
 * The order counts: `contentTables` makes its object from this list, and the seed writes the
 * tables in the order of its keys. Rows that others refer to come first, and `wordbook_entries`
 * stands before the tables that hang on words, because the seed clears those right after it has
 * written the entries.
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
export const readTables = once(() => contentTables(correctBooks(), [...correctNames(), ...correctDictionary()]))

/** Exams in the order in which they are taken. */
const exams = ['zhongkao', 'gaokao', 'cet4', 'cet6', 'kaoyan', 'ielts']

/** Collocations are phrases too: the shelf that holds them is not among the books on offer. */
export const collocationBook = 'phrase_collocations'

/**
 * `vt` and `vi` both become “verb”, so senses under either label meet in one row.
 */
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

const ids = new Map<string, string>()

/** The same text has the same id in every build: learning records refer to it. */
export function idOf(kind: string, text: string): string {
  // The kind is hashed too, so that a word and a phrase with the same text get different ids.
  const name = `${kind}:${text}`
  let id = ids.get(name)
  if (!id) {
    const hex = digest(name)
    // The digest is laid out as a UUID of version 5. The variant digit must be 8, 9, a or b: for
    // “f”, 15 & 3 is 3, and 3 | 8 is 11, written “b”.
    const variant = ((Number.parseInt(hex[16]!, 16) & 3) | 8).toString(16)
    id = `${hex.slice(0, 8)}-${hex.slice(8, 12)}-5${hex.slice(13, 16)}-${variant}${hex.slice(17, 20)}-${hex.slice(20, 32)}`
    ids.set(name, id)
  }
  return id
}

/** By word id and accent: “… US”. */
export const primaryPronunciations = ({ word_pronunciations }: Tables) =>
  new Map(word_pronunciations.filter(row => row.is_primary).map(row => [`${row.word_id} ${row.accent}`, row.ipa]))

/**
 * Order counts, of keys as well as of rows. A Map would be written as `{}` whatever it holds, so
 * it has to be spread into an array first.
 */
const versionOf = (value: unknown) => digest(JSON.stringify(value)).slice(0, 16)
/**
 * “n./v.” becomes “noun+verb”, and “vt./vi.” just “verb”, as the Set drops the second one. A label
 * that `posNames` lacks adds no name.
 */
export const longPos = (pos: string) => [...new Set(pos.split('/').map(part => posNames[part.replace('.', '')]!))].join('+')
/**
 * One line for each part of speech. Phrases may have none; `trim` then takes away the space that
 * would stand in front.
 */
const meaningText = (meanings: Meaning[]) => meanings.map(({ pos, senses }) => `${pos} ${senses.join('；')}`.trim()).join('\n')

/** What a dictionary entry means, as one text; phrases have a label there, which goes. */
export const dictionaryText = (meanings: Meaning[]) => meaningText(meanings).replace(/^phr\. /, '')

/** The books of senses that learners don't expect of words they know. */
const isRare = ({ about }: Book) => about.meanings === 'rare'

/** A word with the books that teach it, in the order of their exams. */
type Taught = { entry: Entry; books: Book[] }

/** The books' content as rows of the backend's tables, with all that the dictionary says of it. */
export function contentTables(books: Book[], dictionary: readonly DictionaryEntry[] = []): Tables {
  const tables = Object.fromEntries(tableNames.map(name => [name, [] as Row[]])) as Tables
  // Books of the same exam are ordered by code, which keeps the result independent of the order in
  // which they are passed. An exam that isn't in the list gives −1 and comes first.
  const ordered = books.toSorted((a, b) => exams.indexOf(a.about.exam!) - exams.indexOf(b.about.exam!) || (a.code < b.code ? -1 : 1))
  const wordBooks = ordered.filter(book => book.kind === 'word')
  const words = new Map<string, Taught>()
  for (const book of wordBooks) {
    for (const entry of book.entries) {
      const key = keyOf(entry.text)
      // Only the first book's entry is kept; later books are merely added to `books`. So
      // `books[0]` is the book whose entry of the word is the primary one.
      const taught = words.get(key) ?? { entry, books: [] }
      taught.books.push(book)
      words.set(key, taught)
    }
  }
  // Null for a word that no book teaches: it has no row that a link could point to.
  const knownId = (word: string) => (words.has(keyOf(word)) ? idOf('word', keyOf(word)) : null)

  // `undefined` stands for the general source, which the examples of all ordinary books share.
  for (const book of [undefined, ...wordBooks.filter(isRare)])
    tables.exam_example_sources.push({ id: sourceOf(book), exam_scope: book?.code ?? 'general', display_name: '例句' })
  for (const [key, taught] of words) addWord(tables, key, taught, knownId)
  wordBooks.forEach((book, index) => {
    addWordBook(
      tables,
      book,
      index + 1,
      words,
      wordBooks.find(({ code }) => code === book.about.without),
    )
  })
  // Shared by all calls of `addPhraseBook`, so that a phrase in several books gets one row.
  const phrases = new Map<string, { id: string; meaning: string }>()
  const phraseBooks = ordered.filter(book => book.kind === 'phrase')
  phraseBooks.forEach(({ code, about, entries }, index) => {
    const items = entries.map(({ text, meanings, examples }) => ({ text, meaning: meaningText(meanings), example: examples[0] }))
    addPhraseBook(tables, phrases, { code, name: about.name!, exam: about.exam!, level: about.level ?? 'core' }, index + 1, items)
  })
  const collocations = new Map<string, { text: string; meaning: string }>()
  for (const { en, zh } of [...words.values()].flatMap(({ entry }) => entry.collocations)) {
    // When words give the same collocation, the first translation stays.
    if (!collocations.has(keyOf(en))) collocations.set(keyOf(en), { text: en, meaning: zh })
  }
  // Collocations go last, so that a phrase which a phrase book has too keeps that book's meaning
  // and example. They must still go before `linkPhrases`, which expects to find every collocation
  // among the phrases.
  addPhraseBook(tables, phrases, { code: collocationBook, name: '常用搭配', exam: null, level: null }, 0, [...collocations.values()])
  linkPhrases(tables, phrases, words)
  linkFamilies(tables, words)

  const updated = (content_key: string, rows: unknown) => tables.content_versions.push({ content_key, content_version: versionOf(rows) })
  // This version is taken before the dictionary's texts and spellings are added, so a change in
  // those alone leaves it as it is. `content_versions` is left out because it is the table being
  // filled.
  const { phrase_books, phrase_book_items, phrases: phraseRows, content_versions: _, word_spellings: __, ...vocabulary } = tables
  updated('vocabulary', vocabulary)
  // The rest only the backend reads.
  addFullMeanings(tables, words, dictionary)
  addSpellings(tables, words, dictionary)
  // By now the phrases have their `full_meaning`, so a change there gives a new version.
  updated('phrases_v6', [phrase_books, phrase_book_items, phraseRows])
  return tables
}

/** How words and their forms are written on the other side of the Atlantic. */
function addSpellings(tables: Tables, words: Map<string, Taught>, dictionary: readonly DictionaryEntry[]) {
  const entries = new Map(dictionary.map(entry => [keyOf(entry.word), entry]))
  // Starts with the inflections that already have rows; a spelling equal to one of them would tell
  // nothing new.
  const written = new Set(tables.word_inflections.map(row => `${row.word_id} ${row.form_text}`))
  const add = (word: string, spelling: string) => {
    const word_id = idOf('word', word)
    // A spelling that is itself a taught word belongs to that word and is not given to another.
    if (words.has(spelling) || written.has(`${word_id} ${spelling}`)) return
    written.add(`${word_id} ${spelling}`)
    tables.word_spellings.push({ word_id, spelling })
  }
  for (const pair of SPELLINGS) {
    for (const [word, spelling] of [pair, pair.toReversed()] as [string, string][]) {
      // Each pair is tried in both directions. If the books teach both spellings, neither is added
      // to the other.
      if (!words.has(word) || words.has(spelling)) continue
      add(word, spelling)
      // To tire somebody has nothing to do with a tyre.
      const [own, other] = [word, spelling].map(text => entries.get(text))
      // The other spelling's forms are taken over only if both entries begin with the same part of
      // speech. Without a dictionary entry for it, just the spelling itself is added.
      const forms = other && own?.meanings[0]?.pos === other.meanings[0]?.pos ? formsOf(other) : []
      for (const form of forms) add(word, form)
    }
  }
  for (const word of words.keys()) {
    const forms = word.endsWith('l') && entries.has(word) ? formsOf(entries.get(word)!) : []
    // “traveling”
    for (const form of forms) if (/[^l]l(?:ed|ing)$/.test(form)) add(word, form)
  }
}

/** Without what a word means only with a capital letter. */
const withoutNames = (text: string) =>
  text
    .replace(/；?[^；\n]*（首字母大写）/g, '')
    .split('\n')
    .filter(line => line.includes(' '))
    .join('\n')

/** What a lookup tells: all that the dictionary has of a word or phrase, whatever the books teach of it. */
function addFullMeanings(tables: Tables, words: Map<string, Taught>, dictionary: readonly DictionaryEntry[]) {
  const forms = mostlyForms(dictionary, word => words.has(word))
  const textOf = (entry: DictionaryEntry) => dictionaryText(forms.has(keyOf(entry.word)) ? ownMeanings(entry) : entry.meanings)
  // Of entries with the same key the last one wins. `readTables` passes names before the
  // dictionary, so where both have “march”, the dictionary's text stays here, while `asWritten`
  // still finds “March” by its capital.
  const full = new Map(dictionary.map(entry => [keyOf(entry.word), textOf(entry)]))
  const asWritten = new Map(dictionary.map(({ word, meanings }) => [word, dictionaryText(meanings)]))
  for (const row of tables.words) {
    const [lemma, key] = [String(row.lemma), String(row.normalized_lemma)]
    // `||` and not `??`: an empty text, too, gives way to what the book teaches.
    const meaning = full.get(key) || meaningText(words.get(key)!.entry.meanings)
    // “March” is the month first, and then whatever “march” is.
    const name = lemma === key ? meaning : (asWritten.get(lemma) ?? meaning)
    row.is_mostly_form = forms.has(key)
    // The name's meaning goes first. If both texts are the same, one is enough.
    row.full_meaning = name === meaning ? meaning : `${name}\n${withoutNames(meaning)}`
  }
  // A phrase that the dictionary lacks keeps its meaning from the book or the collocation.
  for (const row of tables.phrases) row.full_meaning = full.get(String(row.normalized)) ?? row.meaning_zh!
}

/** Where the example sentences come from: those of a book of rare senses belong to it alone. */
const sourceOf = (book?: Book) => idOf('source', book?.code ?? 'general')

function addExamples(tables: Tables, word_id: string, key: string, { entry, books }: Taught) {
  // The word's own examples come first and the rare ones after them, with ranks running on: two
  // and one give 1, 2 and 3.
  const rareBook = books.find(isRare)
  const rare = rareBook?.examples.get(key) ?? []
  const senses = entry.meanings.flatMap(meaning => meaning.senses)
  // Where examples are for different senses, each says for which.
  const focusOf = ({ zh }: Pair) => (rare.length ? (senses.find(sense => zh.includes(sense)) ?? senses[0]!) : null)
  ;[...entry.examples, ...rare].forEach((example, index) => {
    const { en, zh } = example
    // Compared as objects, not by text: an example is rare only if it comes from the rare book's
    // own list.
    const isRareOne = rare.includes(example)
    // The key is part of the id, so one sentence used for two words makes two rows, each with its
    // own source.
    const sentence_id = idOf('sentence', `${key}:${en}`)
    tables.exam_sentences.push({ id: sentence_id, source_id: sourceOf(isRareOne ? rareBook : undefined), sentence_en: en, sentence_zh: zh })
    // A word with rare examples must stand in `RARE_MEANINGS`, or this throws.
    const meaning_focus = isRareOne ? RARE_MEANINGS[key]!.rare[0]!.meaning : focusOf(example)
    const row = { word_id, example_key: String(index + 1), example_rank: index + 1, sentence_id }
    tables.word_examples.push({ ...row, target_form: usedForm(entry, en) ?? null, meaning_focus })
  })
}

function addWord(tables: Tables, key: string, { entry, books }: Taught, knownId: (word: string) => string | null) {
  const word_id = idOf('word', key)
  tables.words.push({ id: word_id, lemma: entry.text, normalized_lemma: key, lexical_type: key.includes(' ') ? 'phrase' : 'word' })
  // The general pronunciation comes first and so is the primary one, in both accents. Those for
  // single parts of speech follow as variants 2, 3 and so on.
  const sounds = [{ pos: '', us: entry.us, uk: entry.uk }, ...entry.sounds]
  sounds.forEach(({ pos, us, uk }, index) => {
    const row = { word_id, variant_no: index + 1, part_of_speech: pos ? longPos(pos) : null, is_primary: !index }
    tables.word_pronunciations.push({ ...row, accent: 'US', ipa: us }, { ...row, accent: 'UK', ipa: uk })
  })

  const seen = new Set<string>()
  // Asks and remembers in one step, so a second call with the same parts gives false. The first
  // part names the kind, which lets a form and a synonym of the same text share one set.
  const isNew = (...parts: string[]) => !seen.has(parts.join('\n')) && !!seen.add(parts.join('\n'))
  for (const { pos, type, text, irregular } of entry.forms) {
    if (!isNew('form', pos, type, text)) continue
    const rule_type = irregular ? null : 'deterministic_rule'
    tables.word_inflections.push({ word_id, pos, form_type: formNames[type], form_text: text, rule_type, is_irregular: irregular })
  }
  const senses = new Map<string, string[]>()
  // What single books teach is added after the shared meanings. Senses are gathered under the long
  // name of their part of speech, and one that stands there already is dropped.
  for (const meaning of [...entry.meanings, ...[...entry.own.values()].flat()]) {
    const pos = longPos(meaning.pos)
    senses.set(pos, [...(senses.get(pos) ?? []), ...meaning.senses.filter(sense => isNew('sense', pos, sense))])
  }
  let core_rank = 0
  for (const [part_of_speech, texts] of senses) {
    if (!texts.length) continue
    // Made of the word and the part of speech, not of the senses, so new wording leaves the id
    // unchanged.
    const sense_key = `${key}:${part_of_speech}`
    const row = { id: idOf('sense', sense_key), sense_key, word_id, part_of_speech }
    tables.word_senses.push({ ...row, meaning_zh: texts.join('；'), core_rank: ++core_rank })
  }

  addExamples(tables, word_id, key, { entry, books })
  for (const { word, pos, meaning } of entry.derived) {
    if (!isNew('derived', word)) continue
    const target = { target_word: word, target_pos: longPos(pos), target_word_id: knownId(word), meaning_zh: meaning }
    tables.word_derivations.push({ source_word_id: word_id, ...target })
  }
  entry.synonyms.forEach((synonym, index) => {
    // The rank is the place in the list, so a dropped duplicate leaves a gap: “a, a, b” gives
    // ranks 1 and 3.
    if (isNew('synonym', synonym)) tables.word_synonyms.push({ word_id, synonym, synonym_word_id: knownId(synonym), rank: index + 1 })
  })
  entry.parts.forEach(({ form, meaning }, index) => {
    tables.word_parts.push({ word_id, position: index + 1, part: form, meaning_zh: meaning })
  })
}

/** `lower`: the book whose words this one leaves out. */
function addWordBook(tables: Tables, book: Book, sort_order: number, words: Map<string, Taught>, lower?: Book) {
  const { code, about, entries } = book
  const wordbook_id = idOf('wordbook', code)
  const place = new Map(studySequence(entries).map((entry, index) => [entry, index + 1]))
  const taught = entries.map(entry => ({ entry, raw_meaning: meaningText(meaningsIn(book, entry)) }))
  // Covers what this book tells of its words, in its order. A change in another book's senses or a
  // word's collocations doesn't touch it.
  const content_version = versionOf([
    taught.map(({ entry: { text, us, uk, examples }, raw_meaning }) => [text, us, uk, raw_meaning, examples]),
    [...book.examples],
  ])
  const meaning_policy = isRare(book) ? 'rare_first' : 'source_verbatim'
  // A word that was learnt in another book counts as learnt here: its rare senses are left to the review of the whole book.
  const note = isRare(book) ? '学过的词在“全书复习”里练' : lower && `不含${lower.about.name!.replace('核心', '')}`
  tables.wordbooks.push({
    id: wordbook_id,
    code,
    name: about.name!,
    source_name: '词屿',
    source_version: content_version,
    source_count: entries.length,
    unique_count: entries.length,
    sort_order,
    is_active: true,
    content_license_status: 'original',
    metadata: {
      exam_scope: about.exam!,
      content_version,
      meaning_policy,
      ...(note && { note }),
    },
  })
  taught.forEach(({ entry, raw_meaning }, index) => {
    const key = keyOf(entry.text)
    // `source_order` is the place in the list, `sequence_order` the place for study, with families
    // together; both count from 1.
    tables.wordbook_entries.push({
      wordbook_id,
      book_code: code,
      source_order: index + 1,
      sequence_order: place.get(entry)!,
      word_id: idOf('word', key),
      raw_word: entry.text,
      raw_meaning,
      is_primary: words.get(key)!.books[0] === book,
    })
  })
}

/** The book's own order, with the members of a word family brought together where the first of them stands. */
function studySequence(entries: Entry[]): Entry[] {
  // Only this book's entries: relatives that it doesn't teach have no place in its sequence.
  const byKey = new Map(entries.map(entry => [keyOf(entry.text), entry]))
  const family = new Map<Entry, Set<Entry>>(entries.map(entry => [entry, new Set()]))
  for (const entry of entries) {
    for (const { word } of [...entry.derived, ...entry.from]) {
      const relative = byKey.get(keyOf(word))
      if (!relative) continue
      // Linked both ways, so it is enough if one of the two names the other.
      family.get(entry)!.add(relative)
      family.get(relative)!.add(entry)
    }
  }
  const sequence = new Set<Entry>()
  // Takes an entry and then, through each relative, the whole family. With “act, bus, actor”,
  // where “act” lists “actor”, the result is “act, actor, bus”. The entry is added before its
  // relatives are visited; otherwise two that name each other would never come to an end.
  const take = (entry: Entry) => {
    if (sequence.has(entry)) return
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
  items: { text: string; meaning: string; example?: Pair }[],
) {
  const phrase_book_id = idOf('phrase book', about.code)
  const is_active = about.code !== collocationBook
  tables.phrase_books.push({ id: phrase_book_id, ...about, source_count: items.length, sort_order, is_active })
  items.forEach(({ text, meaning, example }, index) => {
    const normalized = keyOf(text)
    const id = idOf('phrase', normalized)
    // The first book with a phrase settles its wording, meaning and example. Later books only add
    // an item that points to the same row.
    if (!phrases.has(normalized)) {
      phrases.set(normalized, { id, meaning })
      const phrase_key = `phr_${digest(normalized).slice(0, 16)}`
      const sentence = { example_en: example?.en ?? '', example_zh: example?.zh ?? '' }
      tables.phrases.push({ id, phrase_key, display: text, normalized, meaning_zh: meaning, ...sentence })
    }
    tables.phrase_book_items.push({ phrase_book_id, book_code: about.code, sequence: index + 1, phrase_id: id })
  })
}

/** More phrases with a word than these tell a learner nothing. */
const MOST_COMPONENTS = 12

/** A word's own collocations come first, then some other phrases in which it occurs, those of the phrase books before collocations. */
function linkPhrases(tables: Tables, phrases: Map<string, { id: string }>, words: Map<string, Taught>) {
  const phrasesWith = new Map<string, string[]>()
  for (const phrase of phrases.keys()) {
    // A Set, so that a phrase with the same word twice is listed once under it.
    for (const word of new Set(phrase.split(' '))) {
      const known = phrasesWith.get(word)
      if (known) known.push(phrase)
      else phrasesWith.set(word, [phrase])
    }
  }
  for (const [key, { entry }] of words) {
    const word_id = idOf('word', key)
    const own = new Set(entry.collocations.map(({ en }) => keyOf(en)))
    const forms = new Set([key, ...entry.forms.map(form => form.text)])
    // The index holds single words, so a headword with a space in it finds no phrases here.
    const others = new Set([...forms].flatMap(form => phrasesWith.get(form) ?? []).filter(phrase => !own.has(phrase) && phrase !== key))
    // The limit is for the others only: 3 own collocations and 20 other phrases give 15 links,
    // with ranks 1 to 15.
    const linked = [...own, ...[...others].slice(0, MOST_COMPONENTS)]
    linked.forEach((phrase, index) => {
      const role = own.has(phrase) ? 'primary' : 'component'
      tables.word_phrases.push({ word_id, phrase_id: phrases.get(phrase)!.id, role, core_rank: index + 1 })
    })
  }
}

/** A derived word names the word that it comes from, and the other way round, where only one of them tells it. */
function linkFamilies(tables: Tables, words: Map<string, Taught>) {
  // The first part of speech with two senses at most. The entry must have a meaning.
  const shortened = ({ text, meanings: [first] }: Entry): Derived => ({
    word: text,
    pos: first!.pos,
    meaning: first!.senses.slice(0, 2).join('；'),
  })
  // Starts with the derivations that have rows already, so a relation told there isn't told again
  // as family.
  const linked = new Set(tables.word_derivations.map(row => `${row.source_word_id} ${keyOf(String(row.target_word))}`))
  const link = (of: string, { word, pos, meaning }: Derived) => {
    const word_id = idOf('word', keyOf(of))
    const name = `${word_id} ${keyOf(word)}`
    // A word that no book teaches has no row to hang a relative on.
    if (!words.has(keyOf(of)) || linked.has(name)) return
    linked.add(name)
    const related_word_id = words.has(keyOf(word)) ? idOf('word', keyOf(word)) : null
    tables.word_families.push({ word_id, related_word: word, related_pos: longPos(pos), related_word_id, meaning_zh: meaning })
  }
  for (const { entry } of words.values()) {
    // If “actor” comes from “act”, “actor” gets “act” and “act” gets “actor”. The second is
    // skipped when “act” lists “actor” as derived.
    for (const base of entry.from) {
      link(entry.text, base)
      link(base.word, shortened(entry))
    }
    for (const { word } of entry.derived) link(word, shortened(entry))
  }
}
