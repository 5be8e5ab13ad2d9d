/*
 * Builds the JSON with additional examples and notes on easily confused words for two books.
 * materials() merges two sources under each word: first the examples of the matching books, then
 * what readMaterials() finds in the course text. The two outputs differ in how an example names
 * its sense: the rare-sense book gets a key and a meaning, the other a label. Faults in the text
 * are refused before anything is merged.
 */
import { RARE_MEANINGS } from '../../../src/engine/rare-meanings.ts'
import { correctBooks } from '../books.ts'
import { type Fault, faultsIn, refuseFaults } from '../faults.ts'
import { readText } from '../texts.ts'
import { keyOf } from '../words.ts'
import { chinese, listOf } from './questions.ts'

/**
 * The focus is the sense that the sentence shows; where it is empty, the output has neither label
 * nor meaning for it.
 */
interface Example {
  focus: string
  english: string
  chinese: string
}
/**
 * The words are spellings of one headword, and each of them receives the same examples and notes.
 */
interface Entry {
  line: number
  words: string[]
  examples: Example[]
  distinctions: { related: string[]; text: string }[]
}

/** `public/tianjin-gaokao-2027-materials.json` */
export default () => materials('tianjin_gaokao_2027', '天津高考 2027')

/** `public/postgrad-rare-examples.json` */
export const rare = () => materials('postgrad_rare', '考研熟词僻义')

/** The examples of a book, or of several whose codes begin alike, then those that stand here, and notes. */
function materials(book_code: string, book_title: string): string {
  const isRare = book_code === 'postgrad_rare'
  const name = `courses/materials/${book_code}.txt`
  const { entries, faults } = readMaterials(readText(name), isRare)
  refuseFaults(faultsIn(name, faults))

  const words = new Map<string, { examples: Example[]; distinctions: Entry['distinctions'] }>()
  // Gives the record of a word and creates it on first use, so the order of first use is also the
  // order of the words in the output.
  const wordOf = (word: string) => words.get(word) ?? words.set(word, { examples: [], distinctions: [] }).get(word)!
  const written = new Map(entries.flatMap(entry => entry.words.map(word => [word, entry])))
  const books = correctBooks().filter(({ code }) => code.startsWith(book_code))
  for (const { entries, examples } of books) {
    for (const { text, examples: usual } of entries) {
      const word = keyOf(text)
      // Senses that have a written example of their own are taken from the label of the book's
      // examples. With rare senses A and B and a written example for B, the book's sentences are
      // marked with A alone.
      const others = written.get(word)?.examples.map(({ focus }) => focus) ?? []
      const senses = isRare ? rareSensesOf(word).filter(sense => !others.includes(sense)) : []
      wordOf(word).examples.push(
        ...(examples.get(word) ?? usual).map(({ en, zh }) => ({ focus: senses.join('，'), english: en, chinese: zh })),
      )
    }
  }
  for (const [word, { examples }] of written) wordOf(word).examples.push(...examples)
  for (const { words, distinctions } of entries) {
    for (const { related, text } of distinctions) {
      // Each word that a note concerns gets the note with itself in front. For “affect” with the
      // related words “effect, impact”, the word “effect” gets effect / affect / impact. Just the
      // first spelling goes into this list, so notes under other words don't name all the
      // variants.
      const all = [...words.slice(0, 1), ...related]
      for (const word of [...words, ...related])
        wordOf(word).distinctions.push({ related: [word, ...all.filter(other => other !== word)], text })
    }
  }

  // The number in sense_key is the example's place among all examples of the word, those of the
  // books included, so adding one in front shifts the keys behind it.
  const rows = [...words].map(([word, { examples, distinctions }]) => [
    word,
    {
      examples: examples.map(({ focus, ...example }, at) => ({
        ...example,
        source_kind: 'supplement',
        ...(focus && (isRare ? { sense_key: `${word}-${at + 1}`, meaning_focus: focus } : { source_label: `补充例句 · ${focus}` })),
        review_status: 'source_checked',
      })),
      distinctions: distinctions.map(({ related, text }) => ({
        title: related.join(' / '),
        paragraphs: [text],
        related_words: related,
      })),
    },
  ])
  return JSON.stringify({ schema_version: 1, book_code, book_title, words: Object.fromEntries(rows) })
}

/**
 * One entry may hold several senses parted by “，”, and they are compared one by one. A word
 * without an entry has none.
 */
const rareSensesOf = (word: string) => RARE_MEANINGS[word]?.rare.flatMap(({ meaning }) => meaning.split('，')) ?? []

/** A word, with other spellings behind “/”; `> sense | English | 中文`, without the sense where it is the word's usual one; `≠ other words | difference`. */
export function readMaterials(text: string, isRare: boolean): { entries: Entry[]; faults: Fault[] } {
  const entries: Entry[] = []
  const faults: Fault[] = []
  const seen = new Set<string>()
  text.split(/\r?\n/).forEach((line, index) => {
    const refuse = (reason: string) => faults.push({ line: index + 1, reason })
    const entry = entries.at(-1)
    const cells = listOf(line.slice(2))
    if (!line || line.startsWith('#')) return
    if (line.startsWith('> ')) {
      // With three cells the sense comes first: “放弃 | He left. | 他走了。” gives the focus 放弃. With
      // two cells the focus stays empty.
      const [english = '', translation = '', focus = ''] = cells.length > 2 ? [cells[1], cells[2], cells[0]] : cells
      if (!entry || chinese.test(english) || !chinese.test(translation)) refuse('not “> English | 中文”')
      // The sense must be written exactly as RARE_MEANINGS has it, for at least one spelling of
      // the entry.
      if (isRare && !entry?.words.flatMap(rareSensesOf).includes(focus)) refuse(`“${focus}” is no rare sense of “${entry?.words[0]}”`)
      entry?.examples.push({ focus, english, chinese: translation })
    } else if (line.startsWith('≠ ')) {
      const [related = '', difference = ''] = cells
      if (!entry || !chinese.test(difference)) refuse('not “≠ other words | difference”')
      entry?.distinctions.push({ related: related.split(', '), text: difference })
    } else {
      // Any line without one of the signs above is taken for a headword, so a mistyped sign ends
      // up here and fails the check of letters.
      const words = line.split(' / ')
      if (!words.every(word => /^[A-Za-z][A-Za-z-]*$/.test(word))) refuse('begins with no known sign')
      if (words.some(word => seen.has(word))) refuse(`“${line}” stands there twice`)
      for (const word of words) seen.add(word)
      entries.push({ line: index + 1, words, examples: [], distinctions: [] })
    }
  })
  for (const { line, words, examples, distinctions } of entries)
    if (!examples.length && !distinctions.length) faults.push({ line, reason: `nothing is said of “${words[0]}”` })
  return { entries, faults }
}
