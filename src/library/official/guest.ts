/*
 * Fills the library for a visitor in guest mode from JSON files that lie beside the page. A run
 * reads `index.json`, sets both book lists from it, picks the selected book or else the first, and
 * then reads that book's own file. After each read it checks that it is still the newest load and
 * that guest mode still holds, and otherwise leaves without a further change. `running` lets calls
 * for the same key share one run.
 */
import type { PhraseBookRow, WordbookRow } from '../../cloud/content-rows.ts'
import { AppError } from '../../cloud/errors.ts'
import { failureText, inTime } from '../../core/failure.ts'
import { render } from '../../core/page/render.ts'
import { isGuestMode } from '../../core/routes.ts'
import { type ContentKind, onAccountSwitch, state } from '../../core/state.ts'
import { load } from '../../core/store/content-cache.ts'
import { catalogBooks, setBooks, setLibraryStatus, setPhraseBooks } from '../../learning/current-book.ts'
import { isShown, libraryLoad, showGuestBook, showNoBook } from '../install.ts'
import { sortWordbooks } from './catalogue.ts'

/** A file that ships with the page. Without a network the copy from the last time serves. */
async function read<T>(name: string): Promise<T> {
  const { record, refresh } = await load<T>(`guest:${name}`, () => inTime(signal => fetchFile(name, signal)), { force: true })
  return ((await refresh?.catch(() => null)) ?? record).data
}

/**
 * The code is escaped so that it stays one file name: `a/b` of kind `word` is read from
 * `word-a%2Fb.json`.
 */
export const readGuestBook = (kind: ContentKind, code: string) => read<{ rows: object[] }>(`${kind}-${encodeURIComponent(code)}.json`)

async function fetchFile(name: string, signal: AbortSignal) {
  const url = new URL(`guest-library/${name}`, document.baseURI)
  const response = await fetch(url, { cache: 'no-store', mode: 'cors', credentials: 'omit', signal })
  // `fetch` also resolves on a 404, so the status has to become a failure before `read` can fall
  // back on the stored record.
  if (!response.ok) throw new AppError('词书读取失败，请重试')
  return response.json()
}

let running: { key: string; result: Promise<void> } | null = null
onAccountSwitch(() => {
  running = null
})

/** The books that ship with the page, for visitors without an account. Never fails: `libraryStatus` tells how it went. */
export function loadGuestLibrary(force = false): Promise<void> {
  const key = guestKey()
  if (!isGuestMode() || (!force && isShown(key))) return Promise.resolve()
  if (!force && running?.key === key) return running.result
  // A forced run may have replaced this one meanwhile. The comparison keeps an older run that ends
  // late from clearing the newer one's entry.
  const mine = { key, result: run().finally(() => running === mine && (running = null)) }
  running = mine
  return mine.result
}

function guestKey() {
  const { contentType, selectedPhraseBookCode, selectedBookCode } = state.library
  return `guest:${contentType}:${contentType === 'phrase' ? selectedPhraseBookCode : selectedBookCode}`
}

async function run() {
  const newest = libraryLoad()
  const current = () => isGuestMode() && newest()
  setLibraryStatus('loading')
  try {
    const index = await read<{ books: WordbookRow[]; phraseBooks: PhraseBookRow[] }>('index.json')
    if (!current()) return
    setBooks(sortWordbooks(index.books))
    setPhraseBooks(sortWordbooks(index.phraseBooks))
    const { library } = state
    const { contentType } = library
    const field = contentType === 'phrase' ? 'selectedPhraseBookCode' : 'selectedBookCode'
    const books = catalogBooks(contentType)
    const book = books.find(({ code }) => code === library[field]) ?? books[0]
    if (!book) throw new AppError('当前词书没有可用内容')
    const { rows } = await readGuestBook(contentType, book.code)
    if (!current()) return
    // Must come before `guestKey()` below, which reads the selection: when the selected code was
    // not in the index, the book is shown under the key of the one taken instead.
    state.library[field] = book.code
    showGuestBook(guestKey(), contentType, rows)
  } catch (error) {
    if (!current()) return
    showNoBook(failureText(error, '词书读取失败'))
  }
  render()
}
