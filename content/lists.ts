/*
 * Parses the plain-text word lists into books and checks them. A blank line ends an entry; within
 * one, the first line is the headword and the sign at the start of each further line tells what it
 * holds. Faults are collected with their line numbers while reading goes on, so a returned book
 * may be wrong as long as there are faults. Once an entry's lines are read, its inflected forms
 * are completed by the rules of forms.ts, and its examples are then searched for the headword in
 * one of these forms.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import {
  degreeForms,
  type Forms,
  type FormType,
  formTypes,
  irregularDegreeForms,
  isIrregularVerb,
  nounForms,
  verbForms,
  withSingleL,
} from './forms.ts'
import { ipaFault } from './ipa.ts'

export type Meaning = { pos: string; senses: string[] }
export type Pair = { en: string; zh: string }
export type Derived = { word: string; pos: string; meaning: string }
export type Entry = {
  line: number
  text: string
  us: string
  uk: string
  meanings: Meaning[]
  examples: Pair[]
  collocations: Pair[]
  /** Every inflected form, by the part of speech that has it. */
  forms: { pos: 'noun' | 'verb' | 'adjective' | 'adverb'; type: FormType; text: string; irregular: boolean }[]
  derived: Derived[]
  synonyms: string[]
  parts: { form: string; meaning: string }[]
}
export type Book = { code: string; kind: 'word' | 'phrase'; about: Record<string, string>; entries: Entry[] }
export type Fault = { line: number; reason: string }

export const posNames = 'n v vt vi adj adv prep conj pron num art int aux det'.split(' ')
/**
 * One or more parts of speech, each with its dot and joined by slashes, then the text: “n./v. 意思”
 * gives “n./v.” and “意思”.
 */
const posRun = new RegExp(`^((?:${posNames.join('|')})\\.(?:/(?:${posNames.join('|')})\\.)*) +(.+)$`)
const chinese = /\p{Script=Han}/u
/**
 * Words after the first may begin with an apostrophe, dot or hyphen.
 */
const english = /^[A-Za-z][A-Za-z'’.-]*(?: [A-Za-z'’.-]+)*$/

/** All word lists, and what can't be right in them, with file and line. */
export function readLists(folder = fileURLToPath(new URL('books/', import.meta.url))): { books: Book[]; faults: string[] } {
  const faults: string[] = []
  const files = readdirSync(folder).filter(name => name.endsWith('.txt'))
  // Sorted, so that the order of the books doesn't depend on the file system. The file name
  // without its ending is the book's code.
  const books = files.sort().map(file => {
    const read = readBook(file.replace('.txt', ''), readFileSync(folder + file, 'utf8'))
    faults.push(...read.faults.map(({ line, reason }) => `content/books/${file}:${line}: ${reason}`))
    return read.book
  })
  return { books, faults }
}

/** The books, when everything in them is right. */
export function correctBooks(): Book[] {
  const { books, faults } = readLists()
  refuseFaults(faults)
  return books
}

/**
 * An empty list passes; otherwise all faults go into one error, so that they can be corrected
 * together.
 */
export function refuseFaults(faults: string[]) {
  if (faults.length) throw new Error(`${faults.length} entries need a correction:\n${faults.join('\n')}`)
}

/** A word list as it was written, with everything in it that can't be right. */
export function readBook(code: string, text: string): { book: Book; faults: Fault[] } {
  // The file name alone decides the kind, and with it whether pronunciation, collocations and
  // forms are required.
  const kind = code.startsWith('phrase_') ? 'phrase' : 'word'
  const book: Book = { code, kind, about: {}, entries: [] }
  const faults: Fault[] = []
  const seen = new Map<string, number>()
  let block: { line: number; text: string }[] = []
  // Turns the gathered lines into an entry and starts anew. Several blank lines in a row do
  // nothing more, because an empty block returns at once.
  const close = () => {
    if (!block.length) return
    const entry = readEntry(kind, block, (line, reason) => faults.push({ line, reason }))
    // Compared without regard to case, so “March” and “march” can't both stand in one book.
    const key = keyOf(entry.text)
    const first = seen.get(key)
    if (first) faults.push({ line: entry.line, reason: `“${entry.text}” stands in this book already, in line ${first}` })
    else seen.set(key, entry.line)
    book.entries.push(entry)
    block = []
  }
  text.split(/\r?\n/).forEach((raw, index) => {
    const line = raw.trim()
    // Lines like “# name: …” describe the book; a later one for the same field replaces the
    // earlier. Other lines with “#” are skipped and don't end an entry.
    const about = /^# *(\w+): *(.+)$/.exec(line)
    if (about) book.about[about[1]!] = about[2]!
    else if (!line) close()
    else if (!line.startsWith('#')) block.push({ line: index + 1, text: line.normalize('NFC') })
  })
  // The last entry may have no blank line after it.
  close()
  for (const field of ['name', 'exam']) if (!book.about[field]) faults.push({ line: 1, reason: `no “# ${field}: …”` })
  if (!book.entries.length) faults.push({ line: 1, reason: 'no entries' })
  return { book, faults }
}

/** The form under which a word or phrase is looked up. */
export const keyOf = (text: string) => text.normalize('NFKC').trim().toLowerCase()

function readEntry(kind: Book['kind'], block: { line: number; text: string }[], fault: (line: number, reason: string) => void): Entry {
  // The cast holds because a block is only read when it has at least one line.
  const [head, ...rest] = block as [{ line: number; text: string }, ...{ line: number; text: string }[]]
  const entry: Entry = {
    line: head.line,
    text: head.text,
    us: '',
    uk: '',
    meanings: [],
    examples: [],
    collocations: [],
    forms: [],
    derived: [],
    synonyms: [],
    parts: [],
  }
  // Forms are only noted here and checked after the loop, since the check needs the parts of
  // speech and the pronunciation, which may stand further down.
  const given: Forms & { line?: number } = {}
  // Returns the pair even when it is refused, so that the remaining lines are still read.
  const pair = (line: number, text: string): Pair => {
    const [en = '', zh = '', more] = text.split('|').map(part => part.trim())
    if (!en || !zh || more !== undefined) fault(line, 'not “English | 中文”')
    else if (chinese.test(en) || !chinese.test(zh)) fault(line, 'English stands first, its translation second')
    return { en, zh }
  }
  if (!english.test(head.text)) fault(head.line, `“${head.text}” is no English headword`)

  for (const { line, text } of rest) {
    // Lines come trimmed and not empty, so this pattern always matches.
    const [, sign = '', body = ''] = /^(\S+) *(.*)$/.exec(text)!
    if (sign === '>') entry.examples.push(pair(line, body))
    else if (sign === '+') entry.collocations.push(pair(line, body))
    else if (sign === 'us') {
      const [, us = '', uk = ''] = /^(.*?) *\| *uk +(.*)$/.exec(body) ?? []
      if (!us || !uk) fault(line, 'not “us … | uk …”')
      Object.assign(entry, { us, uk })
      for (const accent of ['us', 'uk'] as const) {
        // An accent that is missing was refused just above and is not checked again.
        const reason = entry[accent] && ipaFault(accent, entry[accent])
        if (reason) fault(line, `${accent} ${entry[accent]}: ${reason}`)
      }
    } else if (sign === 'forms') {
      given.line = line
      // A “-” says that the word lacks the form: “plural -” stores an empty list, which later
      // takes the place of the regular plural. Several accepted forms are divided by slashes.
      for (const item of body.split('|')) {
        const [, type = '', text = ''] = /^(\w+) +(.+)$/.exec(item.trim()) ?? []
        const forms = text.split('/').map(form => form.trim())
        if (!formTypes.includes(type as FormType) || !text) fault(line, `“${item.trim()}” names no form`)
        else given[type as FormType] = forms.filter(form => form !== '-')
      }
    } else if (sign === 'derived') {
      const [, word = '', pos = '', meaning = ''] = /^([A-Za-z' -]+) ([a-z./]+\.) +(.+)$/.exec(body) ?? []
      // The part of speech and meaning are put together again to pass the same pattern as a normal
      // meaning line.
      if (!posRun.test(`${pos} ${meaning}`) || !chinese.test(meaning)) fault(line, 'not “derived word pos. 中文”')
      entry.derived.push({ word, pos, meaning })
    } else if (sign === 'syn') {
      // With “-” the list says openly that there are no synonyms; the entry's list just stays
      // empty.
      if (body !== '-') entry.synonyms = body.split(',').map(word => word.trim())
      for (const word of entry.synonyms) if (!english.test(word)) fault(line, `“${word}” is no English word`)
    } else if (sign === 'parts') {
      if (body !== '-') entry.parts = body.split('+').map(part => splitPart(part.trim()))
      for (const part of entry.parts) if (!part.form || !chinese.test(part.meaning)) fault(line, 'not “form 意思 + form 意思”')
    } else {
      // In a phrase book a line without a sign is a meaning as a whole, with an empty part of
      // speech. In a word book it is a fault.
      const [, pos = '', senses = ''] = posRun.exec(text) ?? (kind === 'phrase' ? [text, '', text] : [])
      if (!senses) fault(line, `“${text}” begins with no known sign or part of speech`)
      else addMeaning(entry, pos, senses, reason => fault(line, reason))
    }
  }

  if (!entry.meanings.length) fault(head.line, `“${head.text}” has no meaning`)
  if (!entry.examples.length) fault(head.line, `“${head.text}” has no example`)
  if (kind === 'word') {
    if (!entry.us) fault(head.line, `“${head.text}” has no pronunciation`)
    if (!entry.collocations.length) fault(head.line, `“${head.text}” has no collocation`)
    addForms(entry, given, reason => fault(given.line ?? head.line, reason))
  }
  // Must follow the forms: the search for a word looks through those stored in the entry first.
  for (const example of entry.examples) {
    if (!usedForm(entry, example.en)) fault(head.line, `the example “${example.en}” doesn't use “${head.text}”`)
  }
  return entry
}

/**
 * Cuts at the first Chinese character or “…”: “re 再” gives the form “re” and the meaning “再”.
 * Without either, the meaning is empty and the caller refuses the part.
 */
const splitPart = (text: string) => {
  const at = text.search(/…|\p{Script=Han}/u)
  return at < 0 ? { form: text, meaning: '' } : { form: text.slice(0, at).trim(), meaning: text.slice(at) }
}

function addMeaning(entry: Entry, pos: string, text: string, fault: (reason: string) => void) {
  const senses = text.split('；').map(sense => sense.trim())
  for (const sense of senses) {
    if (!chinese.test(sense)) fault(`the meaning “${sense}” has no Chinese characters`)
    // Other separators are refused, since two senses joined by a comma would be stored as one.
    if (/[;,，]/.test(sense)) fault(`senses are divided by “；”: “${sense}”`)
  }
  if (new Set(senses).size < senses.length) fault('a sense stands there twice')
  // Phrases may have several meaning lines, because their empty part of speech is left out of this
  // test.
  if (entry.meanings.some(meaning => meaning.pos === pos && pos)) fault(`“${pos}” has two lines`)
  entry.meanings.push({ pos, senses })
}

/** The forms that the list gives, checked, and the regular ones that it leaves out. */
function addForms(entry: Entry, given: Forms, fault: (reason: string) => void) {
  const word = entry.text
  const parts = new Set(entry.meanings.flatMap(meaning => meaning.pos.split('/')))
  // Each kind makes its forms only if the entry has that part of speech. Adverbs are skipped when
  // the word is an adjective too, as the adjective already brings the irregular degrees.
  const kinds = [
    { pos: 'verb', is: ['v.', 'vt.', 'vi.', 'aux.'].some(pos => parts.has(pos)), make: () => verbForms(word, entry.us) },
    { pos: 'noun', is: parts.has('n.'), make: () => nounForms(word) },
    { pos: 'adjective', is: parts.has('adj.') || parts.has('det.'), make: () => degreeForms(word, entry.us) },
    { pos: 'adverb', is: parts.has('adv.') && !parts.has('adj.'), make: () => irregularDegreeForms(word) },
  ] as const
  // Types are struck off as a kind claims them; what remains at the end, such as a plural for a
  // word that is only a verb, is a fault.
  const unused = new Set(formTypes.filter(type => given[type]?.length))
  for (const kind of kinds) {
    if (!kind.is) continue
    const known = kind.make()
    for (const type of formTypes) {
      const right = known[type]
      const forms = given[type]
      // Where the rules make no degree, a written one is still looked at, so that “more careful”
      // can be accepted for careful.
      if (!right && !(forms && kind.pos.startsWith('ad') && /ative$/.test(type))) continue
      unused.delete(type)
      for (const form of forms ?? []) {
        // Accepts what the rules make, the same with a single l, as traveled for travelled, or the
        // degree with “more” or “most”.
        if (!right?.includes(form) && !right?.map(withSingleL).includes(form) && !isLongDegree(word, type, form)) {
          fault(`“${form}” is not the ${type} form of “${word}”${right?.length ? `, “${right.join('/')}” is` : ''}`)
        }
      }
      // The irregular past forms are known here, yet the list must spell them out. For “must”,
      // “past -” is enough, because an empty list counts as given.
      if (kind.pos === 'verb' && !forms && (type === 'past' || type === 'participle') && isIrregularVerb(word)) {
        fault(`“${word}” is irregular: its ${type} form must stand there`)
      }
      const regular = regularForm(word, type, right ?? [])
      // Written forms replace the made ones entirely. A word that is both noun and verb gets its
      // forms once for each.
      for (const text of forms ?? right ?? []) entry.forms.push({ pos: kind.pos, type, text, irregular: !regular })
    }
  }
  for (const type of unused) fault(`“${word}” has no ${type} form`)
}

const isLongDegree = (word: string, type: FormType, form: string) =>
  (type === 'comparative' && form === `more ${word}`) || (type === 'superlative' && form === `most ${word}`)

/**
 * Regular means a single form with the usual ending and the same first two letters. So better is
 * irregular for good although it ends in “er”, and burnt/burned is irregular because there are
 * two.
 */
function regularForm(word: string, type: FormType, forms: string[]): boolean {
  const ending = { third: 's', ing: 'ing', past: 'ed', participle: 'ed', plural: 's', comparative: 'er', superlative: 'est' }[type]
  return forms.length === 1 && forms[0]!.endsWith(ending) && forms[0]!.slice(0, 2) === word.slice(0, 2)
}

/**
 * Keeps the forms of each word asked for, since the same words come up in many sentences.
 */
const everyVerb = new Map<string, Set<string>>()
function inflected(word: string): Set<string> {
  let forms = everyVerb.get(word)
  if (!forms) {
    // Casts a wide net, whatever the part of speech. Verbs are made twice, by the spelling and
    // with a stressed end, so that both travelled and preferred are found.
    const made = [verbForms(word), verbForms(word, 'ˈə'), nounForms(word), degreeForms(word)].flatMap(forms => Object.values(forms).flat())
    everyVerb.set(word, (forms = new Set([word, ...made, ...made.map(withSingleL)])))
  }
  return forms
}

/**
 * Placeholders in phrases and the words that may fill them. An entry here decides alone: if its
 * pattern fails, the inflected forms are not tried.
 */
const standIns: Record<string, RegExp> = {
  "one's": /^(?:my|your|his|her|its|our|their|one's|\w+'s|\w+s')$/,
  oneself: /^(?:myself|yourself|himself|herself|itself|ourselves|yourselves|themselves|oneself)$/,
  be: /^(?:be|am|is|are|was|were|been|being|'m|'s|'re|\w+'(?:m|s|re))$/,
  a: /^an?$/,
  an: /^an?$/,
  sb: /./,
  sth: /./,
  doing: /ing$/,
  do: /./,
}

/** The words of a sentence that are the headword in one of its forms; a phrase may have words between its own. */
export function usedForm(entry: Pick<Entry, 'text' | 'forms'>, sentence: string): string | undefined {
  // A word must end in a letter, so a full stop after it is dropped while the apostrophe in
  // “don't” stays.
  const words = sentence.replaceAll('’', "'").match(/[A-Za-z][A-Za-z'.-]*[A-Za-z]|[A-Za-z]/g) ?? []
  const wanted = entry.text.replaceAll('’', "'").split(' ')
  const is = (wanted: string, word: string) =>
    wanted === word.toLowerCase() || (standIns[wanted]?.test(word.toLowerCase()) ?? inflected(wanted.toLowerCase()).has(word.toLowerCase()))
  if (wanted.length === 1) {
    // The entry's own forms are tried over the whole sentence before the looser guess by
    // inflection.
    const own = new Set([entry.text.toLowerCase(), ...entry.forms.flatMap(form => [form.text, withSingleL(form.text)])])
    return words.find(word => own.has(word.toLowerCase())) ?? words.find(word => is(wanted[0]!.toLowerCase(), word))
  }
  // Each word of the sentence is tried as the start of the phrase.
  for (let start = 0; start < words.length; start++) {
    let at = start - 1
    let end = start
    const found = wanted.every((part, index) => {
      // The first part must stand exactly at the start. Each later one is sought in the next five
      // words, so up to four may lie between: “take off” is found in “She took her wet coat off”
      // and gives “took her wet coat off”. A dot at the end of a part is dropped, as the
      // sentence's words have none.
      const near = words.slice(at + 1, index ? at + 6 : start + 1).findIndex(word => is(part.replace(/\.$/, ''), word))
      if (near < 0) return false
      // Moves to the word just matched, so that the parts are found in their order and no word is
      // used twice.
      end = at += near + 1
      return true
    })
    if (found) return words.slice(start, end + 1).join(' ')
  }
}
