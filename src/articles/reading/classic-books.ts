import { AppError } from '../../cloud/errors.ts'
import { readStaticData, type SharedData, sharedData } from '../../core/static-data.ts'
import type { SentencePair } from '../article.ts'
import { readNumeral } from '../import/headings.ts'

/** The classics that lie beside the page, retold for learners. */

export interface ClassicBookEntry {
  id: string
  filename: string
  chapterCount: number
  title: string
  titleEn: string
  author: string
  /** Whom it is written for: 中考, CET-4 or IELTS. */
  level: string
}
export interface ClassicBook extends Pick<ClassicBookEntry, 'id' | 'title' | 'titleEn' | 'author'> {
  chapters: ClassicChapter[]
}
export interface ClassicChapter {
  /** Never changes: what somebody has read or translated hangs on it. */
  id: string
  title: string
  titleZh: string
  content: string
  translation: string
  /** All of its sentences. */
  sentencePairs: SentencePair[]
}

const read = (file: string) =>
  readStaticData(`reader-books/${file}`, '经典名著').catch(cause => {
    console.warn(cause)
    throw new AppError('经典名著暂时无法读取，请重试')
  })

const catalog = sharedData(async () => {
  const { version, books } = (await read('catalog.json')) as { version: number; books: ClassicBookEntry[] }
  if (version !== 1 || !Array.isArray(books)) throw new AppError('经典名著目录格式无效')
  return books
})
const books = new Map<string, SharedData<ClassicBook>>()

export const list = (): Promise<readonly ClassicBookEntry[]> => catalog.load()

/** A book with all its chapters. */
export async function get(id: string): Promise<ClassicBook> {
  const entry = (await list()).find(book => book.id === id)
  if (!entry) throw new AppError('未找到这本书')
  let book = books.get(id)
  if (!book) {
    book = sharedData(async () => {
      const file = (await read(entry.filename)) as ClassicBook
      if (file.id !== id || file.chapters?.length !== entry.chapterCount) throw new AppError('经典名著章节不完整')
      return file
    })
    books.set(id, book)
  }
  return book.load()
}

// Chapters, also of the learner's own books

const oneLine = (text = '') => text.replace(/\s+/g, ' ').trim()

/** A heading without the number that stands before it in a list of chapters. */
function cleanTitle(heading: string, position: number): string {
  const title = oneLine(heading)
  const chapter = /^chapter ?(?:\d+|[ivxlcdm]+)(?:[.：:、)] ?| |$)(.*)$/i.exec(title)
  if (chapter) return chapter[1].trim()
  const [, numeral, mark, rest] = /^(\d+|[IVXLCDM]+)(?:([：、)]|[.:](?!\d)) ?| |$)(.*)$/.exec(title) ?? []
  if (!numeral) return title
  // “10 Ways to Learn” is a title, unless it is that of the tenth chapter; a preface shifts the count by one.
  const isOwn = [position, position - 1].includes(readNumeral(numeral))
  return mark || (isOwn && (numeral !== 'I' || !rest)) ? rest : title
}

/** The number that a heading without a name consists of. */
const numberIn = (heading: string) => readNumeral(/(\w+)\W*$/.exec(heading)?.[1] ?? '')

/** What a chapter is called in lists and above its text; `index` counts from 0. */
export const displayTitle = ({ displayTitle, title }: { displayTitle?: string; title?: string }, index = 0): string =>
  oneLine(displayTitle) || cleanTitle(title ?? '', index + 1) || `正文 ${numberIn(title ?? '') || index + 1}`
