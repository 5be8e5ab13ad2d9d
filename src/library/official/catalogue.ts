/*
 * Gets the catalogue of published books from the device or the backend, puts it in order and makes
 * it the one in use. For the books page, ensureBookCatalog reads and checks a record, applies it
 * to the shared lists and the selection, and saves the state. The page reads the error texts and
 * the awaited kind from here. A newer load or an account switch ends the one before it, and guests
 * go through loadGuestLibrary instead.
 */
import {
  getPhraseContentVersion,
  getPublishedPhraseBooks,
  getPublishedWordbooks,
  getVocabularyContentVersion,
} from '../../cloud/content.ts'
import type { ContentVersionRow, PhraseBookRow, WordbookRow } from '../../cloud/content-rows.ts'
import { AppError, errorStatus } from '../../cloud/errors.ts'
import { failureText, inTime, NEWS_MS } from '../../core/failure.ts'
import { render } from '../../core/page/render.ts'
import { latest, pinAccount } from '../../core/pin.ts'
import { isGuestMode } from '../../core/routes.ts'
import { type ContentKind, onAccountSwitch, state } from '../../core/state.ts'
import { CATALOG_TTL, load, type PublicContentRecord } from '../../core/store/content-cache.ts'
import { saveState } from '../../core/store/save.ts'
import { fieldOf } from '../../engine/items.ts'
import {
  BOOKS,
  catalogBooks,
  officialBookDisplayName,
  PHRASE_BOOKS,
  type PublishedBook,
  setBooks,
  setContentVersion,
  setPhraseBooks,
} from '../../learning/current-book.ts'
import { loadGuestLibrary } from './guest.ts'

export interface Catalogue {
  books: WordbookRow[]
  phraseBooks: PhraseBookRow[]
  wordVersion: string | null
  phraseVersion: string | null
}

// Order

/** The exams from first to last. */
const BOOK_ORDER = ['zhongkao', 'gaokao', 'tianjin_gaokao_2027', 'cet4', 'cet6', 'postgrad', 'ielts']

/**
 * Word and phrase books of one exam get the same place: phrase_kaoyan_core becomes kaoyan and then
 * postgrad.
 */
function examOf(code: string) {
  const exam = code.replace(/^phrase_/, '').replace(/_(?:core|extended)$/, '')
  return exam === 'kaoyan' ? 'postgrad' : exam
}

function placeOf(book: PublishedBook) {
  const listed = BOOK_ORDER.indexOf(examOf(book.code))
  const extended = ('level' in book && book.level === 'extended') || book.code.endsWith('_extended')
  // Unlisted exams share place 999. Among them extended counts for nothing, so sort_order and then
  // the name decide.
  return { exam: listed < 0 ? 999 : listed, extended: listed >= 0 && extended ? 1 : 0 }
}

function shownName({ code, name }: PublishedBook) {
  const shown = officialBookDisplayName(name)
  return code.startsWith('phrase_') ? shown.replace(/真题|备考/g, '') : shown
}

/** In the order of the exams, with the names that are shown. */
export function sortWordbooks<Book extends PublishedBook>(books: readonly Book[]): Book[] {
  const rows = books.map(book => {
    // Renamed books are copies, so the rows of the catalogue record keep their full names. The
    // renaming comes before the sort because names settle ties.
    const place = placeOf(book)
    return { ...place, book: place.exam < 999 ? { ...book, name: shownName(book) } : book }
  })
  rows.sort(
    (a, b) =>
      a.exam - b.exam ||
      a.extended - b.extended ||
      (a.book.sort_order ?? 0) - (b.book.sort_order ?? 0) ||
      a.book.name.localeCompare(b.book.name, 'zh-CN'),
  )
  return rows.map(({ book }) => book)
}

// Loading

const VERSION = ['content_version', 'version', 'version_value', 'current_version', 'vocabulary_content_version']
/**
 * A missing or blank version becomes null, which showBook takes as leave to fill in the version of
 * the book's own record.
 */
const contentVersionOf = (row: ContentVersionRow | null) => String(fieldOf(row, VERSION) ?? '').trim() || null

async function fetchCatalogue(): Promise<Catalogue> {
  const [books, phraseBooks, wordVersion, phraseVersion] = await inTime(() =>
    Promise.all([
      getPublishedWordbooks(),
      getPublishedPhraseBooks().catch(error => {
        // A backend without phrase books answers 404, and the word books are still of use. Other
        // errors fail the whole catalogue.
        if (errorStatus(error) === 404) return []
        throw error
      }),
      getVocabularyContentVersion(),
      getPhraseContentVersion(),
    ]),
  )
  if (books.length === 0 && phraseBooks.length === 0) throw new AppError('没有可用的已发布词书')
  // One row without an id, code or name rejects the whole answer.
  if (![...books, ...phraseBooks].every(book => book?.id && book.code && book.name)) throw new AppError('词书目录数据不完整')
  return { books, phraseBooks, wordVersion: contentVersionOf(wordVersion), phraseVersion: contentVersionOf(phraseVersion) }
}

/** The device's catalogue will do where no newer one comes, unless the reader has asked for that. */
async function readCatalogue(force: boolean) {
  const { record, refresh } = await load('catalog', fetchCatalogue, { ttl: CATALOG_TTL, force })
  if (!refresh) return record
  // A forced read waits for the new catalogue and passes its failure on. Otherwise the wait ends
  // after NEWS_MS, and a late or failed answer leaves the record at hand in use.
  return force ? refresh : inTime(() => refresh, NEWS_MS).catch(() => record)
}

const listOf = ({ data }: PublicContentRecord<Catalogue>, kind: ContentKind) => (kind === 'phrase' ? data.phraseBooks : data.books)

/** The published books. Fails when there are none of the required kind. */
export async function loadPublishedBookCatalog({
  force = false,
  requireType,
}: {
  force?: boolean
  requireType?: ContentKind
} = {}): Promise<PublicContentRecord<Catalogue>> {
  let record = await readCatalogue(force)
  const lacks = () => requireType && !listOf(record, requireType)?.length
  // The record at hand may lack the required kind though the backend has it by now, so one forced
  // read follows before giving up.
  if (lacks() && !force) record = await readCatalogue(true)
  // Checked again here because the record may come from the device and not from fetchCatalogue.
  if (!Array.isArray(record.data.books) || !Array.isArray(record.data.phraseBooks)) throw new AppError('词书目录数据不完整')
  if (lacks()) throw new AppError(requireType === 'phrase' ? '没有可用的词组词书' : '没有可用的单词词书')
  return record
}

/** Makes a catalogue the one in use. A chosen book that it no longer has gives way to another. */
export function applyPublishedBookCatalog({ data }: PublicContentRecord<Catalogue>) {
  // The lists must be set first: the selection below is checked against BOOKS and PHRASE_BOOKS.
  setBooks(sortWordbooks(data.books))
  setPhraseBooks(sortWordbooks(data.phraseBooks))
  setContentVersion('word', data.wordVersion ?? null)
  setContentVersion('phrase', data.phraseVersion ?? null)
  const { library } = state
  const has = (books: readonly PublishedBook[], code: string) => books.some(book => book.code === code)
  // A code that is gone gives way to ielts, or without that to the first book; with no books at
  // all it becomes empty.
  if (!has(BOOKS, library.selectedBookCode)) library.selectedBookCode = has(BOOKS, 'ielts') ? 'ielts' : (BOOKS[0]?.code ?? '')
  if (!has(PHRASE_BOOKS, library.selectedPhraseBookCode)) library.selectedPhraseBookCode = PHRASE_BOOKS[0]?.code ?? ''
  if (BOOKS.length > 0) bookCatalogErrors.word = ''
  if (PHRASE_BOOKS.length > 0) bookCatalogErrors.phrase = ''
}

// The books page

/** Why the catalogue of a kind could not be read last; empty when it could. */
export const bookCatalogErrors: Record<ContentKind, string> = { word: '', phrase: '' }
/** The kind whose catalogue the books page waits for. */
export let bookCatalogLoadType: ContentKind | null = null
const newest = latest()
onAccountSwitch(() => {
  newest()
  bookCatalogLoadType = null
})

const redraw = () => state.route === 'books' && render()

/** For the books page: true when there are books of the kind, after loading them if need be. */
export async function ensureBookCatalog(kind: ContentKind, { force = false } = {}): Promise<boolean> {
  if (isGuestMode()) {
    await loadGuestLibrary(force)
    return catalogBooks(kind).length > 0
  }
  if (!state.cloudProfile) throw new AppError('请先登录')
  if (!force && catalogBooks(kind).length > 0) return true
  const [run, account] = [newest(), pinAccount()]
  // False after a newer load or an account switch; what arrives then must change neither the lists
  // nor the error text.
  const current = () => run() && account()
  bookCatalogLoadType = kind
  bookCatalogErrors[kind] = ''
  redraw()
  try {
    const record = await loadPublishedBookCatalog({ force, requireType: kind })
    if (!current()) return false
    applyPublishedBookCatalog(record)
    saveState()
    return catalogBooks(kind).length > 0
  } catch (error) {
    // The text is kept for the page, and the error still goes on to the caller.
    if (current()) bookCatalogErrors[kind] = failureText(error, '词书目录加载失败')
    throw error
  } finally {
    // An older load must not clear the mark that a newer one has set.
    if (run()) {
      bookCatalogLoadType = null
      redraw()
    }
  }
}
