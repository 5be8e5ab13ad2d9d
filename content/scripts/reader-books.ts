import type { ClassicBook, ClassicBookEntry } from '../../src/articles/reading/classic-books.ts'
import { refuseFaults } from './faults.ts'
import { type Reader, readReaders } from './readers.ts'

const LEVELS: readonly string[] = ['中考', 'CET-4', 'IELTS']

/** The classics as the page reads them: a catalogue from the easy to the hard, and a file for each book. */
export default function readerBooks(): Map<string, string> {
  const { readers, faults } = readReaders()
  refuseFaults(faults)
  const books = readers.sort((a, b) => LEVELS.indexOf(a.level) - LEVELS.indexOf(b.level))
  const entries = books.map(
    ({ id, level, title, titleEn, author, chapters }): ClassicBookEntry => ({
      id,
      filename: `${id}.json`,
      chapterCount: chapters.length,
      title,
      titleEn,
      author,
      level,
    }),
  )
  return new Map([
    ['catalog.json', JSON.stringify({ version: 1, books: entries })],
    ...books.map((book): [string, string] => [`${book.id}.json`, JSON.stringify(bookOf(book))]),
  ])
}

const bookOf = ({ id, title, titleEn, author, chapters }: Reader): ClassicBook => ({
  id,
  title,
  titleEn,
  author,
  chapters: chapters.map(({ title, titleZh, paragraphs }, index) => ({
    // What readers have marked as read or had translated hangs on it: the order of a book's chapters never changes.
    id: String(index + 1),
    title,
    titleZh,
    content: paragraphs.map(pairs => pairs.map(({ en }) => en).join(' ')).join('\n\n'),
    translation: paragraphs.map(pairs => pairs.map(({ zh }) => zh).join('')).join('\n\n'),
    sentencePairs: paragraphs.flat().map(({ en, zh }) => ({ en, zh })),
  })),
})
