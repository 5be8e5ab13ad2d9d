/*
 * Reads a text file of examples and distinctions for one book and turns it into JSON, keyed by
 * word. The reader goes line by line: a headword line opens an entry, and the signed lines after
 * it add to the latest one. It collects faults instead of stopping, and the caller throws them all
 * together before anything is serialized.
 */
import { readFileSync } from 'node:fs'
import { RARE_MEANINGS } from '../../src/engine/rare-meanings-data.ts'
import { type Fault, refuseFaults } from '../lists.ts'
import { chinese, listOf } from './questions.ts'

interface Example {
  focus: string
  english: string
  chinese: string
}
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

/** Our own examples and notes for the words of a book. */
function materials(book_code: string, book_title: string): string {
  const name = `materials/${book_code}.txt`
  const { entries, faults } = readMaterials(readFileSync(new URL(name, import.meta.url), 'utf8'), book_code === 'postgrad_rare')
  refuseFaults(faults.map(({ line, reason }) => `content/courses/${name}:${line}: ${reason}`))
  const words = entries.flatMap(({ words, examples, distinctions }) => {
    // All spellings of a headword line share this one entry, whose sense keys and titles are built
    // from the first spelling. The number in a sense key counts every example, so if only the
    // second one names a sense, its key ends in “-2”.
    const entry = {
      examples: examples.map(({ focus, ...example }, at) => ({
        ...example,
        source_kind: 'supplement',
        ...(focus && { sense_key: `${words[0]}-${at + 1}`, meaning_focus: focus }),
        review_status: 'source_checked',
      })),
      distinctions: distinctions.map(({ related, text }) => ({
        title: [words[0], ...related].join(' / '),
        paragraphs: [text],
        related_words: related,
      })),
    }
    return words.map(word => [word, entry])
  })
  return JSON.stringify({ schema_version: 1, book_code, book_title, words: Object.fromEntries(words) })
}

/** A word, with other spellings behind “/”; `> sense | English | 中文`, without the sense where it is the word's usual one; `≠ other words | difference`. */
export function readMaterials(text: string, isRare: boolean): { entries: Entry[]; faults: Fault[] } {
  const entries: Entry[] = []
  const faults: Fault[] = []
  const seen = new Set<string>()
  text.split(/\r?\n/).forEach((line, index) => {
    // Index starts at 0 and lines at 1. Reading goes on after a fault, so one run reports them
    // all.
    const refuse = (reason: string) => faults.push({ line: index + 1, reason })
    const entry = entries.at(-1)
    const cells = listOf(line.slice(2))
    if (!line || line.startsWith('#')) return
    if (line.startsWith('> ')) {
      // Three cells put the sense first, so they are reordered; with two cells the focus stays
      // empty, and the output then has no sense key.
      const [english = '', translation = '', focus = ''] = cells.length > 2 ? [cells[1], cells[2], cells[0]] : cells
      if (!entry || chinese.test(english) || !chinese.test(translation)) refuse('not “> English | 中文”')
      // In the rare book the focus must equal one of the meanings listed for the first spelling,
      // where “，” divides several in one text.
      if (isRare && !RARE_MEANINGS[entry?.words[0] ?? '']?.rare.some(({ meaning }) => meaning.split('，').includes(focus)))
        refuse(`“${focus}” is no rare sense of “${entry?.words[0]}”`)
      entry?.examples.push({ focus, english, chinese: translation })
    } else if (line.startsWith('≠ ')) {
      const [related = '', difference = ''] = cells
      if (!entry || !chinese.test(difference)) refuse('not “≠ other words | difference”')
      entry?.distinctions.push({ related: related.split(', '), text: difference })
    } else {
      const words = line.split(' / ')
      if (!words.every(word => /^[A-Za-z][A-Za-z-]*$/.test(word))) refuse('begins with no known sign')
      // Checked before the words are added below, otherwise each line would find its own words.
      if (words.some(word => seen.has(word))) refuse(`“${line}” stands there twice`)
      for (const word of words) seen.add(word)
      entries.push({ line: index + 1, words, examples: [], distinctions: [] })
    }
  })
  // This can only be known when all lines are read, so the fault points back to the headword's
  // line.
  for (const { line, words, examples, distinctions } of entries)
    if (!examples.length && !distinctions.length) faults.push({ line, reason: `nothing is said of “${words[0]}”` })
  return { entries, faults }
}
