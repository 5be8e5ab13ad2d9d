import { getPhraseBookEntries, getWordbookEntries } from '../cloud/content.ts'
import { AppError } from '../cloud/errors.ts'
import { failureText, inTime } from '../core/failure.ts'
import { content } from '../core/markup.ts'
import { toast } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { latest, pinAccount, pinPage } from '../core/pin.ts'
import { openRoom } from '../core/rooms.ts'
import { isGuestMode } from '../core/routes.ts'
import { changeSettings } from '../core/settings/settings.ts'
import { type ContentKind, state } from '../core/state.ts'
import { bookKey, load, type PublicContentRecord } from '../core/store/content-cache.ts'
import { saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'
import {
  BOOKS,
  catalogBooks,
  clearActiveUserWordbookStudy,
  contentVersionOf,
  currentBook,
  hasActiveUserWordbookStudy,
  isBookInHand,
  isOpenedElsewhere,
  libraryStatus,
  PHRASE_BOOKS,
  setLibraryStatus,
} from '../learning/current-book.ts'
import { dropStudySession } from '../learning/drop-session.ts'
import {
  type BookContent,
  cacheStatusText,
  chosenKey,
  isShown,
  type LibraryCacheState,
  libraryCacheState,
  libraryLoad,
  setLibraryCacheState,
  showBook,
  showNoBook,
} from './install.ts'
import { applyPublishedBookCatalog, loadPublishedBookCatalog } from './official/catalogue.ts'
import { readVocabularyCache } from './official/device-copy.ts'
import { loadGuestLibrary, readGuestBook } from './official/guest.ts'
import { packRows } from './official/packed-rows.ts'

interface LoadOptions {
  /** Ask the backend, however young the device's copy is. */
  refresh?: boolean
  /** Resolve only after the backend has answered. */
  waitForRefresh?: boolean
}

/** Loads the chosen book: the device's copy at once, a newer one behind it. Fails only when no usable book is left. */
export async function loadLibrary(force = false, { refresh = false, waitForRefresh = false }: LoadOptions = {}): Promise<void> {
  if (isGuestMode()) return loadGuestLibrary(force)
  if (hasActiveUserWordbookStudy()) {
    const { restoreActiveUserWordbookLibrary } = await openRoom('library')
    return restoreActiveUserWordbookLibrary({ waitForRefresh }).catch(error => {
      // A book that was taken back has given way to the chosen one.
      if (hasActiveUserWordbookStudy() || libraryStatus !== 'ready') throw error
    })
  }
  if (!state.cloudProfile || (!force && isShown(chosenKey()))) return
  const { usable, updated } = await begin(refresh)
  if (usable && !waitForRefresh) return
  const failure = await updated
  if (failure && libraryStatus === 'error') throw failure
}

/** The published book that another device has chosen since; empty when it is the one here. */
function chosenElsewhere(): string {
  const { settings, library } = state
  const { selectedBookCode, changedAt } = settings
  const isThere = BOOKS.length === 0 || BOOKS.some(({ code }) => code === selectedBookCode)
  return changedAt.selectedBookCode && isThere && selectedBookCode !== library.selectedBookCode ? selectedBookCode : ''
}

/** Goes on with the word book that was opened last, on whatever device. Who is studying finishes that first. */
export async function followBook(): Promise<void> {
  const account = pinAccount()
  const next = isBookInHand() ? '' : chosenElsewhere()
  // The old book stays in use until the new one is here.
  if (next && libraryStatus === 'ready' && !state.settings.wordbookInStudy) await bring('word', next)
  if (!account()) return
  if (!isBookInHand()) {
    if (next && next === chosenElsewhere()) state.library.selectedBookCode = next
    if (isOpenedElsewhere()) {
      const following = openRoom('library').then(library => library.followOpenedWordbook())
      await following.catch(error => console.warn('The word book that was opened last is not here yet', error))
    }
  }
  await loadLibrary(true, { waitForRefresh: hasActiveUserWordbookStudy() })
}

/** An own word book was changed here. Whoever studies it goes on with its new version. */
export async function followChanges(wordbookId: string): Promise<void> {
  if (!hasActiveUserWordbookStudy() || state.library.activeUserWordbookId !== wordbookId) return
  await loadLibrary(true, { waitForRefresh: true }).catch(error => console.warn('The new version is not here yet', error))
}

/** Looks for a newer version of the chosen book because the reader asked for it. Fails also when the older one stays in use. */
export async function updateLibrary(): Promise<void> {
  if (isGuestMode()) return loadGuestLibrary(true)
  if (!state.cloudProfile) return
  if (hasActiveUserWordbookStudy()) return loadLibrary(true, { waitForRefresh: true })
  const failure = await (await begin(true)).updated
  if (failure) throw failure
}

/** Shows the device's copy and asks the backend. `updated` resolves with what went wrong, if anything did. */
async function begin(refresh: boolean): Promise<{ usable: boolean; updated: Promise<unknown> }> {
  const [account, newest] = [pinAccount(), libraryLoad()]
  const current = () => account() && newest()
  leaveOtherBook()
  const copy = await readVocabularyCache()
  if (!current()) return { usable: true, updated: Promise.resolve() }
  const usable = copy !== null && use(copy, 'refreshing')
  if (!usable) {
    setLibraryCacheState('')
    setLibraryStatus('loading')
    render()
  }
  const updated = update(current, refresh).then(
    () => undefined,
    error => {
      if (!current()) return undefined
      if (isShown(chosenKey())) tell('offline')
      else {
        showNoBook(failureText(error, '词书加载失败'))
        render()
        void askAgain(current)
      }
      return error
    },
  )
  return { usable, updated }
}

const RETRY_MS = 3000
const LONGEST_RETRY_MS = 60_000

/**
 * Without a book nothing can be done: it comes by itself once that is possible, also when the line has only kept silent. Each pause is
 * longer, since a whole class may be asking a backend that has too much to do.
 */
async function askAgain(current: () => boolean, pause = RETRY_MS): Promise<void> {
  await new Promise(resolve => setTimeout(resolve, pause))
  if (current()) await update(current, false).catch(() => askAgain(current, Math.min(2 * pause, LONGEST_RETRY_MS)))
}

/** When the items in use aren't those of the chosen book, nothing is counted or chosen from them any more. True then. */
function leaveOtherBook() {
  const other = libraryStatus === 'ready' && !isShown(chosenKey())
  if (other) setLibraryStatus('loading')
  return other
}

function use(record: PublicContentRecord<BookContent>, source: LibraryCacheState) {
  const before = libraryCacheState
  const done = showBook(record, source)
  if (done === 'new') render()
  else if (libraryCacheState !== before) drawStatus()
  return done !== false
}

function tell(next: LibraryCacheState) {
  if (next === libraryCacheState) return
  setLibraryCacheState(next)
  drawStatus()
}

/** In place: the reader may be typing, or about to press something. */
function drawStatus() {
  const line = content().querySelector('.cache')
  if (line) line.textContent = cacheStatusText()
}

const catalogue = () => JSON.stringify([BOOKS, PHRASE_BOOKS])

async function update(current: () => boolean, force: boolean) {
  const { contentType } = state.library
  const published = await loadPublishedBookCatalog({ force, requireType: contentType })
  if (!current()) return
  const before = catalogue()
  applyPublishedBookCatalog(published)
  if (leaveOtherBook() || (state.route === 'books' && catalogue() !== before)) render()
  const book = currentBook()
  if (!book) throw new AppError(contentType === 'phrase' ? '当前词组词书不可用' : '当前单词词书不可用')
  const key = chosenKey()
  const version = contentVersionOf(contentType)
  const ask = (forced: boolean) =>
    load(key, () => fetchBook(contentType, book.code, state.library.sequenceMode), { version, force: forced })
  let { record, source, refresh } = await ask(force)
  if (!current()) return
  const usable = use(record, refresh ? 'refreshing' : source === 'cache' ? 'cached' : 'fresh')
  // A damaged copy on the device.
  if (!usable && !refresh) ({ refresh } = await ask(true))
  if (!refresh) return
  const newer = await refresh
  if (current()) use(newer, 'fresh')
}

async function fetchBook(contentType: ContentKind, bookCode: string, sequenceMode: string): Promise<BookContent> {
  const book = catalogBooks(contentType).find(({ code }) => code === bookCode) ?? { code: bookCode }
  const rows = await inTime<object[]>(signal =>
    contentType === 'phrase' ? getPhraseBookEntries(book, { signal }) : getWordbookEntries(book, sequenceMode, { signal }),
  )
  const sound = rows.filter(isSound)
  if (sound.length === 0) throw new AppError('当前词书没有可用词条')
  // Without a good copy, the rest of the book is better than none.
  if (sound.length < rows.length && isShown(bookKey(contentType, bookCode, sequenceMode)))
    throw new AppError('词书数据不完整，继续使用本机的版本')
  return { contentType, bookCode, sequenceMode, books: BOOKS, phraseBooks: PHRASE_BOOKS, rows: packRows(sound) }
}

/** An item needs its id and its text. */
function isSound(row: object | null) {
  const { word_id, lemma, raw_word, phrase_id, display } = (row ?? {}) as Record<string, unknown>
  return Boolean(phrase_id ? display : word_id && (lemma || raw_word))
}

const selection = latest()

/** The key of the book that was tapped last, while its content is on its way; empty otherwise. The old book stays in use until then. */
export let openingBook = ''

/** Makes a published book the one in study and opens it for browsing. Without its content everything stays as it is. */
export async function selectStudyBook(kind: ContentKind, code: string): Promise<void> {
  const books = catalogBooks(kind)
  if (books.length > 0 && !books.some(book => book.code === code)) return
  const [page, account, newest] = [pinPage(), pinAccount(), selection()]
  const { activeUserRevisionId: own } = state.library
  openingBook = bookKey(kind, code)
  render()
  try {
    await bring(kind, code)
    // Who has begun to study meanwhile goes on with the old book, or with one of their own.
    if (!account() || !newest() || state.route === 'study' || (state.library.activeUserRevisionId ?? own) !== own) return
    choose(kind, code)
    await loadLibrary(true)
    if (newest() && page()) navigateTo('quick')
  } catch (error) {
    if (newest() && page()) toast(`词书加载失败：${failureText(error, '请稍后重试')}`)
  } finally {
    if (newest()) {
      openingBook = ''
      if (page()) render()
    }
  }
}

/** Sees to it that the device has the book. */
async function bring(kind: ContentKind, code: string) {
  if (isGuestMode()) return readGuestBook(kind, code)
  const key = bookKey(kind, code)
  if (await readVocabularyCache(key)) return
  await load(key, () => fetchBook(kind, code, 'smart'), { version: contentVersionOf(kind) })
}

/**
 * Makes a published book the one in study, wherever the learner is, if that is still wanted when its content is here. Fails without it;
 * everything stays as it is then.
 */
export async function takeUpBook(kind: ContentKind, code: string, wanted = () => true): Promise<void> {
  const account = pinAccount()
  await bring(kind, code)
  if (!account() || !wanted()) return
  choose(kind, code)
  await loadLibrary(true)
}

function choose(kind: ContentKind, code: string) {
  const field = kind === 'phrase' ? 'selectedPhraseBookCode' : 'selectedBookCode'
  clearActiveUserWordbookStudy()
  change(state.library, { wordbookSection: 'official', contentType: kind, [field]: code, sequenceMode: 'smart' })
  state.ui.bookCatalogContentType = kind
  // A phrase book is chosen for this device alone.
  if (kind === 'word') changeSettings({ selectedBookCode: code, wordbookInStudy: '' })
  else state.library.phraseBookOpenedAt = Date.now()
  change(state.quick, { search: '', page: 0, ...(!isShown(chosenKey()) && { filter: 'all' }) })
  dropStudySession()
  saveState()
}
