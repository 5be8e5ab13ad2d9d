/*
 * Turns the plain texts of the classics into books and judges whether they suit their level. The
 * parser goes through a text line by line, pairs each English sentence with the Chinese below it,
 * and gathers faults instead of throwing, so that one run shows them together. Measuring looks up
 * the word books by level, so it needs a reader whose level is a key of `LEVELS`.
 */
import { correctBooks } from './books.ts'
import { correctDictionary } from './dictionary.ts'
import { type Fault, faultsIn } from './faults.ts'
import { readText, textsIn } from './texts.ts'
import { inflected, type Pair } from './words.ts'

/** A classic retold for learners of one level. Each paragraph is a list of sentences with their Chinese. */
export type Reader = {
  id: string
  level: Level
  title: string
  titleEn: string
  author: string
  /** Names, and words that the story itself explains. */
  names: string[]
  /**
   * `line` is where the heading stands, so that a fault in the chapter's length can point to it.
   */
  chapters: { line: number; title: string; titleZh: string; paragraphs: Pair[][] }[]
}
/**
 * A new level also needs a place in the list in reader-books.ts: `indexOf` gives -1 for one that
 * is absent there, which would sort its books first.
 */
export type Level = keyof typeof LEVELS

/** The word books whose words a reader of the level knows, and how long a book is. */
const LEVELS = {
  中考: { books: ['zhongkao'], chapters: 8, words: 500 },
  'CET-4': { books: ['zhongkao', 'gaokao', 'cet4'], chapters: 8, words: 700 },
  IELTS: { books: ['zhongkao', 'gaokao', 'cet4', 'ielts'], chapters: 10, words: 900 },
}
/** So many of the dictionary's words, the most common ones, everybody knows. */
const BASIC_WORDS = 1000

/**
 * A single Han character is enough for a line to count as Chinese, even if the rest is English.
 */
const chinese = /\p{Script=Han}/u

/** All books of `readers/`, with what can't be right in them, with file and line. */
export function readReaders(): { readers: Reader[]; faults: string[] } {
  const read = textsIn('readers').map(name => ({ name, ...readReader(name.slice('readers/'.length, -4), readText(name)) }))
  return {
    readers: read.map(({ reader }) => reader),
    faults: read.flatMap(({ name, faults }) => faultsIn(name, faults)),
  }
}

export function readReader(id: string, text: string): { reader: Reader; faults: Fault[] } {
  const faults: Fault[] = []
  const about: Record<string, string> = {}
  const chapters: Reader['chapters'] = []
  let paragraph: Pair[] | undefined
  let english: string | undefined
  // The added line break gives an empty last line, so an English sentence at the very end is still
  // reported.
  for (const [index, raw] of `${text}\n`.split(/\r?\n/).entries()) {
    const line = index + 1
    const fault = (reason: string) => faults.push({ line, reason })
    const content = raw.trim()
    const chapter = chapters.at(-1)
    // This comes before the branches, so the fault falls on the line after the sentence. Clearing
    // `english` lets that same line begin a new pair.
    if (english && !chinese.test(content)) {
      fault('the sentence above has no Chinese')
      english = undefined
    }
    if (!content) paragraph = undefined
    else if (content.startsWith('#')) {
      const [title = '', titleZh = ''] = content
        .slice(1)
        .split('|')
        .map(part => part.trim())
      // The chapter is opened even so, or the lines below would be read as header lines.
      if (!title || !chinese.test(titleZh)) fault('not “# English title | 中文标题”')
      chapters.push({ line, title, titleZh, paragraphs: [] })
      paragraph = undefined
    } else if (!chapter) {
      // A key that comes again is added to: “names: Tom” and “names: Ann” give “Tom Ann”.
      const [, key, value] = /^(\w+): *(.+)$/.exec(content) ?? []
      if (!key) fault('not “title: …”')
      else about[key] = about[key] ? `${about[key]} ${value}` : value!
    } else if (english) {
      // Opened only with a complete pair, so several blank lines leave no empty paragraph.
      if (!paragraph) chapter.paragraphs.push((paragraph = []))
      paragraph.push({ en: english, zh: content })
      english = undefined
    } else if (chinese.test(content)) fault('Chinese without an English sentence above it')
    else english = content
  }
  for (const key of ['title', 'titleEn', 'author']) if (!about[key]) faults.push({ line: 1, reason: `no “${key}: …”` })
  if (!Object.hasOwn(LEVELS, about.level ?? '')) faults.push({ line: 1, reason: `level is none of ${Object.keys(LEVELS).join(', ')}` })
  const { level, title = '', titleEn = '', author = '', names = '' } = about
  const reader = { id, level: level as Level, title, titleEn, author, names: names.split(/\s+/).filter(Boolean), chapters }
  // With an unknown level the lookup would give undefined. Any other fault also holds back the
  // checks of length.
  if (!faults.length) {
    const { chapters: count, words } = LEVELS[reader.level]
    if (chapters.length !== count) faults.push({ line: 1, reason: `${chapters.length} chapters in place of ${count}` })
    for (const chapter of chapters) {
      const length = wordsOf(chapter).length
      // At 500 words, 400 to 700 are accepted.
      if (length < words * 0.8 || length > words * 1.4) faults.push({ line: chapter.line, reason: `${length} words in place of ${words}` })
    }
  }
  return { reader, faults }
}

const wordsOf = ({ paragraphs }: Reader['chapters'][number]): string[] =>
  paragraphs.flat().flatMap(({ en }) => en.replaceAll('’', "'").match(/[A-Za-z]+(?:'[A-Za-z]+)*/g) ?? [])

/** How large a part of the book's words its readers know, and the others, the most frequent first. */
export function measureReader({ level, names, chapters }: Reader): { known: number; above: string[] } {
  // Counts on the dictionary's order, the most common words first, as order-dictionary.ts writes
  // it.
  const basic = correctDictionary().slice(0, BASIC_WORDS)
  const taught = correctBooks().filter(({ code }) => LEVELS[level].books.includes(code))
  const known = new Set(
    [
      ...names,
      ...basic.flatMap(({ word }) => [...inflected(word)]),
      ...taught.flatMap(({ entries }) => entries.flatMap(({ text, forms }) => [text, ...forms.map(form => form.text)])),
    ].map(word => word.toLowerCase()),
  )
  const words = chapters.flatMap(wordsOf).map(word => word.toLowerCase())
  // “didn't” is looked up as “did” and “cat's” as “cat”. “can't” would leave “ca”, so such forms
  // are listed.
  const isKnown = (word: string) => known.has(word) || known.has(word.replace(/(?:n't|'\w+)$/, '')) || /^(?:can't|won't|shan't)$/.test(word)
  const above = new Map<string, number>()
  for (const word of words) if (!isKnown(word)) above.set(word, (above.get(word) ?? 0) + 1)
  // Each occurrence counts: 50 unknown among 1000 words give 0.95.
  const total = [...above.values()].reduce((sum, count) => sum + count, 0)
  return { known: 1 - total / words.length, above: [...above].sort((a, b) => b[1] - a[1]).map(([word, count]) => `${word} ${count}`) }
}

/** Prints how long the chapters are, and the words above each book's level. */
export default function review() {
  const { readers, faults } = readReaders()
  // Printed, not refused, so a book with a chapter of the wrong length is still measured.
  for (const fault of faults) console.log(fault)
  for (const reader of readers) {
    const { known, above } = measureReader(reader)
    console.log(
      `${reader.id}: ${reader.chapters.map(chapter => wordsOf(chapter).length).join(' ')} words, ${(known * 100).toFixed(1)} % known`,
    )
    console.log(`  ${above.slice(0, 60).join(', ')}`)
  }
}
