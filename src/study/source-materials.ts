/*
 * Turns two static JSON documents into lookup maps of example sentences and word distinctions, and
 * finds the entry that belongs to a study item. Each document has one shared load, and several
 * book codes may point at the same one. Raw data passes through validation, row filtering and
 * sorting before it becomes a shared value. Every question about an item goes through `bookOf`
 * first, so the view, the load and the exam scope agree on which items have materials. `viewFor`
 * reads the current value and error without calling `load`; that is left to `loadFor`.
 */
import { AppError } from '../cloud/errors.ts'
import { inTime } from '../core/failure.ts'
import { readStaticData, type SharedData, sharedData } from '../core/static-data.ts'
import { type Loose, textOf } from '../engine/loose.ts'
import type { StudyItem } from '../engine/types.ts'
import { currentBookCode } from '../learning/current-book.ts'
import { isPrivateStudyContent } from '../learning/progress.ts'

/** Examples and notes that were written, or taken from the printed book, for the words of a few official books. */

export interface BookSourceExample {
  id: string
  english: string
  chinese: string
  source_kind: 'book' | 'supplement'
  source_label: string
  /** In the book's PDF; 0 where there is none. */
  source_page: number
  /** The rare sense that it shows, and its meaning. */
  sense_key: string
  meaning_focus: string
  review_status: string
}
export interface BookSourceDistinction {
  title: string
  paragraphs: string[]
  related_words: string[]
  source_page: number
}
export interface BookSourceEntry {
  examples: BookSourceExample[]
  distinctions: BookSourceDistinction[]
}
interface BookSourceData {
  book_code: string
  /**
   * Keyed by `wordKey`, as is `phrases`: a lookup has to normalise its text the same way or it
   * misses.
   */
  words: ReadonlyMap<string, BookSourceEntry>
  phrases: ReadonlyMap<string, BookSourceEntry>
}

/**
 * The order matters as well as the membership: `rank` uses the position, so an earlier status
 * sorts first.
 */
const REVIEWED = ['source_checked', 'accepted_auto']
const MAIN = 'tianjin_gaokao_2027'
const RARE = 'postgrad_rare'

/**
 * Missing, unreadable and negative pages all become 0: "12" gives 12, "x" and -3 give 0.
 */
const pageOf = (value: unknown) => Math.max(0, Number(value) || 0)
const rowsOf = (value: unknown) =>
  Array.isArray(value) ? value.filter((row): row is Loose => typeof row === 'object' && row !== null) : []
/**
 * NFKC folds full-width letters and spaces into plain ones, so " Ice  CREAM " becomes "ice cream".
 */
const wordKey = (text: string) => text.normalize('NFKC').trim().toLowerCase().replace(/\s+/g, ' ')

function normalizeSourceMaterials(raw: unknown): BookSourceData {
  const { schema_version, book_code, words, phrases } = (raw ?? {}) as Loose
  // An array is also of type "object", hence its own test. `phrases` isn't required: when absent,
  // it becomes an empty map.
  if (schema_version !== 1 || ![MAIN, RARE].includes(String(book_code)) || typeof words !== 'object' || !words || Array.isArray(words))
    throw new AppError('词书资料格式无效')
  const read = (entries: unknown) =>
    new Map(
      Object.entries((entries ?? {}) as Record<string, Loose>).flatMap(([name, entry]) => {
        // Two names that normalise to one key collide, and the later entry replaces the earlier.
        const key = wordKey(name)
        return key && entry ? [[key, entryFrom(key, entry)] as const] : []
      }),
    )
  return { book_code: String(book_code), words: read(words), phrases: read(phrases) }
}

function entryFrom(key: string, entry: Loose): BookSourceEntry {
  const examples = rowsOf(entry.examples)
    .filter(row => REVIEWED.includes(String(row.review_status)) && textOf(row.english) && textOf(row.chinese))
    .map((row, at): BookSourceExample => {
      // A stated kind wins over the label; without either, or with an unknown kind, the row counts
      // as 'book'.
      const kind = textOf(row.source_kind) || (textOf(row.source_label) === '补充例句' ? 'supplement' : 'book')
      const source_kind = kind === 'supplement' ? 'supplement' : 'book'
      return {
        id: textOf(row.id) || `${key}:example:${at + 1}`,
        english: textOf(row.english),
        chinese: textOf(row.chinese),
        source_kind,
        source_label: textOf(row.source_label) || (source_kind === 'book' ? '词书例句' : '补充例句'),
        source_page: pageOf(row.source_page),
        sense_key: textOf(row.sense_key),
        meaning_focus: textOf(row.meaning_focus),
        review_status: String(row.review_status),
      }
    })
  // Book rows get 0 or 1 and supplements 2 or 3, so a supplement never precedes a book example,
  // whatever its status.
  const rank = ({ source_kind, review_status }: BookSourceExample) =>
    (source_kind === 'book' ? 0 : REVIEWED.length) + REVIEWED.indexOf(review_status)
  // Unlike an example, a distinction may lack a review status; one that has a status must have an
  // accepted one.
  const distinctions = rowsOf(entry.distinctions)
    .filter(row => !row.review_status || REVIEWED.includes(String(row.review_status)))
    .map((row): BookSourceDistinction => {
      const texts = (value: unknown) => (Array.isArray(value) ? value.map(textOf).filter(Boolean) : [])
      return {
        title: textOf(row.title),
        paragraphs: texts(row.paragraphs),
        related_words: [...new Set(texts(row.related_words))],
        source_page: pageOf(row.source_page),
      }
    })
    .filter(({ paragraphs }) => paragraphs.length > 0)
  // Equal ranks fall back to the id, under a fixed locale so that the order doesn't follow the
  // device's language.
  return { examples: examples.sort((a, b) => rank(a) - rank(b) || a.id.localeCompare(b.id, 'en')), distinctions }
}

const PATIENCE_MS = 10_000

const materials = (address: string, code: string): SharedData<BookSourceData> =>
  sharedData(async force => {
    const data = normalizeSourceMaterials(await inTime(() => readStaticData(address, '词书资料', force), PATIENCE_MS))
    // Validation accepts either book code, so only this check notices that an address delivered
    // the other book's data.
    if (data.book_code !== code) throw new AppError('词书资料与当前词书不匹配')
    return data
  })
const main = materials('tianjin-gaokao-2027-materials.json', MAIN)
const rare = materials('postgrad-rare-examples.json', RARE)

/** The books that have materials. */
const BOOKS: Record<string, { type: 'word' | 'phrase'; data: SharedData<BookSourceData>; exam: string }> = {
  tianjin_gaokao_2027: { type: 'word', data: main, exam: 'gaokao' },
  phrase_tianjin_gaokao_2027: { type: 'phrase', data: main, exam: 'gaokao' },
  postgrad_rare_core: { type: 'word', data: rare, exam: 'kaoyan' },
  postgrad_rare_extended: { type: 'word', data: rare, exam: 'kaoyan' },
}

function bookOf(item: StudyItem) {
  if (item.completeEntry || isPrivateStudyContent(item)) return null
  const code = item.bookCode || currentBookCode()
  // An own-property test keeps a code such as "constructor" from finding something inherited from
  // `Object.prototype`.
  const book = Object.hasOwn(BOOKS, code) ? BOOKS[code] : null
  return book?.type === item.contentType ? book : null
}

/** What the materials say of an item. Null for an item of any other book. */
export function viewFor(item: StudyItem): { status: 'loading' | 'ready' | 'error'; entry: BookSourceEntry | null } | null {
  const book = bookOf(item)
  if (!book) return null
  const { value, error } = book.data
  const entry =
    book.type === 'phrase' ? value?.phrases.get(wordKey(item.word)) : value?.words.get(wordKey(item.normalizedLemma || item.word))
  // A value outranks an error. 'ready' with a null entry means that the book has materials, but
  // none for this item.
  return { status: value ? 'ready' : error ? 'error' : 'loading', entry: entry ?? null }
}

export const loadFor = async (item: StudyItem, force = false): Promise<unknown> => bookOf(item)?.data.load(force)
/** The exam whose example sentences fit the item's book. */
export const examScopeFor = (item: StudyItem): string | null => bookOf(item)?.exam ?? null
