/*
 * Reads the word files, then the books that name those words, and checks each against the other. A
 * word book holds the very Entry objects of the word files, so the later checks can compare them
 * by identity. Faults are gathered rather than thrown, which lets one run show them all;
 * correctBooks is the way in for those who need the books themselves and passes the faults to
 * refuseFaults first.
 */
import { RARE_MEANINGS, readRareSense } from '../../src/engine/rare-meanings.ts'
import { type Fault, faultsIn, refuseFaults } from './faults.ts'
import { once, readText, textsIn } from './texts.ts'
import { aboutOf, type Entry, keyOf, type Meaning, type Pair, readEntries, readPair, usedForm } from './words.ts'

export type Book = {
  code: string
  kind: 'word' | 'phrase'
  about: Record<string, string>
  /** In the order in which they are taught. */
  entries: Entry[]
  /** By the entry's key, examples that stand in place of the entry's own. */
  examples: Map<string, Pair[]>
}

/** All books with the words that they name, and what can't be right in them, with file and line. */
export function readLists(): { books: Book[]; faults: string[] } {
  const faults: string[] = []
  // Puts the faults of each text into the common list under its file name and hands on the rest of
  // what was read.
  const read = <Read extends { faults: Fault[] }>(name: string, read: (text: string) => Read): Read => {
    const found = read(readText(name))
    faults.push(...faultsIn(name, found.faults))
    return found
  }

  // Has to be filled before the books are read, because readWordBook looks up its lines here.
  const words = new Map<string, Entry>()
  for (const name of textsIn('words')) {
    for (const entry of read(name, text => readEntries('word', text)).entries) {
      const key = keyOf(entry.text)
      if (name !== `words/${key[0]}.txt`) faults.push(`content/${name}:${entry.line}: “${entry.text}” belongs into words/${key[0]}.txt`)
      words.set(key, entry)
    }
  }
  const books = textsIn('books').map(name => {
    // “books/phrase_x.txt” gives the code “phrase_x”, and the beginning “phrase_” alone decides
    // that it is a phrase book.
    const code = name.replace(/^books\/|\.txt$/g, '')
    return read(name, text => (code.startsWith('phrase_') ? readPhraseBook(code, text) : readWordBook(code, text, words))).book
  })
  // Read as plain text, not imported, so that a fault can name its line. Lines that don't begin
  // with a small-letter word and a colon, such as the comments at the top, are passed over.
  for (const [index, line] of readText('rare-senses.ts').split('\n').entries()) {
    if (/^[a-z]+:/.test(line) && !readRareSense(line))
      faults.push(`content/rare-senses.ts:${index + 1}: not “word: n. 意思 = 它代替的意思”`)
  }
  const wordBooks = books.filter(book => book.kind === 'word')
  const taught = new Map(wordBooks.map(book => [book.code, new Set(book.entries)]))
  for (const { code, about, entries } of wordBooks) {
    // `without` names another word book whose words this one must not repeat. If there is no such
    // book, that is the only fault told, as there is nothing to compare with.
    if (!about.without) continue
    const lower = taught.get(about.without)
    const fault = (reason: string) => faults.push(`content/books/${code}.txt: ${reason}`)
    if (!lower) fault(`there is no book “${about.without}”`)
    for (const entry of entries) if (lower?.has(entry)) fault(`“${entry.text}” stands in “${about.without}” already`)
  }
  for (const entry of words.values()) {
    const fault = (reason: string) => faults.push(`content/words/${keyOf(entry.text)[0]}.txt:${entry.line}: ${reason}`)
    // Both directions are checked: a word must stand in some word book, and meanings of its own
    // for a book need a word book of that code that names it.
    if (!wordBooks.some(({ code }) => taught.get(code)!.has(entry))) fault(`no book names “${entry.text}”`)
    for (const code of entry.own.keys()) if (!taught.get(code)?.has(entry)) fault(`“${code}” doesn't name “${entry.text}”`)
  }
  return { books, faults }
}

/** The books, when everything in them is right; read once. */
export const correctBooks = once((): Book[] => {
  const { books, faults } = readLists()
  refuseFaults(faults)
  return books
})

/** What a book teaches of a word. */
export const meaningsIn = ({ code, about }: Pick<Book, 'code' | 'about'>, { own, meanings }: Entry): Meaning[] =>
  own.get(code) ?? own.get(about.exam!) ?? meanings

function bookFaults({ about, entries }: Book): Fault[] {
  const missing = ['name', 'exam'].filter(field => !about[field]).map(field => `no “# ${field}: …”`)
  return [...missing, ...(entries.length ? [] : ['no entries'])].map(reason => ({ line: 1, reason }))
}

function readPhraseBook(code: string, text: string): { book: Book; faults: Fault[] } {
  const { about, entries, faults } = readEntries('phrase', text)
  // A phrase book brings its entries along in its own text, so there are no examples to put in
  // place of theirs.
  const book: Book = { code, kind: 'phrase', about, entries, examples: new Map() }
  return { book, faults: [...bookFaults(book), ...faults] }
}

/** A word on each line, perhaps with examples of this book's own below it. */
export function readWordBook(code: string, text: string, words: Map<string, Entry>): { book: Book; faults: Fault[] } {
  const book: Book = { code, kind: 'word', about: {}, entries: [], examples: new Map() }
  const faults: Fault[] = []
  const named = new Set<Entry>()
  text.split(/\r?\n/).forEach((raw, index) => {
    const fault = (reason: string) => faults.push({ line: index + 1, reason })
    const line = raw.trim()
    const about = aboutOf(line)
    // Fields take effect from their line on: `meanings` has to stand above the words for the check
    // against the rare senses to reach them.
    if (about) book.about[about[0]] = about[1]
    if (!line || line.startsWith('#')) return
    const last = book.entries.at(-1)
    // An example belongs to the last word accepted. Before the first word there is none, so the
    // line is looked up as a word and becomes a fault.
    if (line.startsWith('>') && last) {
      const example = readPair(line.slice(1), fault)
      if (!usedForm(last, example.en)) fault(`the example doesn't use “${last.text}”`)
      book.examples.set(keyOf(last.text), [...(book.examples.get(keyOf(last.text)) ?? []), example])
      return
    }
    const entry = words.get(keyOf(line))
    if (!entry) fault(`“${line}” has no entry in words/`)
    else if (book.about.meanings === 'rare' && !Object.hasOwn(RARE_MEANINGS, keyOf(line)))
      fault(`“${line}” has no sense in rare-senses.ts: this book teaches those`)
    else if (named.has(entry)) fault(`“${line}” stands in this book twice`)
    else {
      named.add(entry)
      book.entries.push(entry)
    }
  })
  return { book, faults: [...bookFaults(book), ...faults] }
}
