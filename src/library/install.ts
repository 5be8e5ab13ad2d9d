import type { PhraseBookRow, WordbookRow } from '../cloud/content-rows.ts'
import { latest } from '../core/pin.ts'
import { isGuestMode } from '../core/routes.ts'
import { type ContentKind, onAccountSwitch, state } from '../core/state.ts'
import { bookKey, type PublicContentRecord } from '../core/store/content-cache.ts'
import { saveState } from '../core/store/save.ts'
import { normalizeStudyItemDisplayIpa } from '../engine/ipa.ts'
import type { StudyItem } from '../engine/types.ts'
import {
  BOOKS,
  currentBook,
  libraryStatus,
  PHRASE_BOOKS,
  phraseContentVersion,
  setBooks,
  setContentVersion,
  setLibraryStatus,
  setPhraseBooks,
  setStudyItems,
  WORDS,
  wordContentVersion,
} from '../learning/current-book.ts'
import { cacheStudyItems } from '../learning/item-cache.ts'
import { reconcileProgressWithWords } from '../learning/progress.ts'
import { phraseStudyItemFromRow, wordStudyItemFromRow } from '../learning/study-items.ts'
import { type PackedRows, packRows, sameRows, unpackRows } from './official/packed-rows.ts'

type WordRow = Parameters<typeof wordStudyItemFromRow>[0]
type PhraseRow = Parameters<typeof phraseStudyItemFromRow>[0]

// Items

/** Makes a book's words the items in study. The place in the list stays when the same book is shown again. */
export const setCurrentWords = (rows: readonly WordRow[], preservePosition = false) =>
  install(rows.map(wordStudyItemFromRow), preservePosition)

/** Makes a book's phrases the items in study. */
export const setCurrentPhrases = (rows: readonly PhraseRow[], preservePosition = false) =>
  install(rows.map(phraseStudyItemFromRow), preservePosition)

/** Makes the items of a user's own book those in study. */
export const setCurrentUserWordbookItems = (items: readonly StudyItem[], preservePosition = false) =>
  install(items.map(normalizeStudyItemDisplayIpa), preservePosition)

function install(items: StudyItem[], preservePosition: boolean) {
  setStudyItems(items.filter(item => item.contentId && item.word))
  reconcileProgressWithWords()
  if (!preservePosition) state.quick.page = 0
  saveState()
  if (!isGuestMode()) cacheStudyItems(WORDS, { background: true }).catch(error => console.warn('Study items were not cached', error))
}

// Which content is shown

/** One book as the device keeps it, with the catalogue of its time. */
export interface BookContent {
  contentType: ContentKind
  bookCode: string
  sequenceMode: string
  books: readonly WordbookRow[]
  phraseBooks: readonly PhraseBookRow[]
  /** Older copies have the backend's list. */
  rows: PackedRows | readonly object[]
}

/** Where the shown items came from; empty for guests and while there are none. */
export type LibraryCacheState = '' | 'cached' | 'refreshing' | 'fresh' | 'offline'
export let libraryCacheState: LibraryCacheState = ''

export function setLibraryCacheState(next: LibraryCacheState) {
  libraryCacheState = next
}

/** Empty when there is nothing to say. */
export function cacheStatusText(): string {
  if (!libraryCacheState) return ''
  if (!navigator.onLine || libraryCacheState === 'offline') return '离线查看 · 已缓存'
  return libraryCacheState === 'refreshing' ? '已缓存 · 后台更新中' : '已缓存 · 自动更新'
}

interface Shown {
  key: string
  version: string | null
  /** What the items' book fields were made from. */
  book: string
  rows: PackedRows | null
}
let shown: Shown | null = null

/** A new load ends the ones before it, whatever they were for. */
export const libraryLoad = latest()
onAccountSwitch(() => {
  libraryLoad()
  libraryCacheState = ''
  shown = null
})

/** Whether the items in use are those of this content. */
export const isShown = (key: string) => libraryStatus === 'ready' && shown?.key === key

/** The device's key of the chosen book. */
export function chosenKey(): string {
  const { contentType, selectedPhraseBookCode, selectedBookCode, sequenceMode } = state.library
  return bookKey(contentType, contentType === 'phrase' ? selectedPhraseBookCode : selectedBookCode, sequenceMode)
}

/** Null when the copy is damaged. */
function readRows({ rows }: Partial<BookContent>): PackedRows | null {
  if (!rows || 'count' in rows) return rows ?? null
  return rows.every(Boolean) ? packRows(rows) : null
}

/**
 * Makes a book from the device or the backend the one in use. False when it isn't the chosen one, or is empty. Content that is in
 * use already is left alone: the learner may be about to answer.
 */
export function showBook(
  { cacheKey, contentVersion, data }: PublicContentRecord<BookContent>,
  source: LibraryCacheState,
  samePlace = shown?.key === cacheKey,
): false | 'same' | 'new' {
  const rows = cacheKey === chosenKey() ? readRows(data) : null
  if (!rows?.count) return false
  if (BOOKS.length === 0) setBooks(data.books ?? [])
  if (PHRASE_BOOKS.length === 0) setPhraseBooks(data.phraseBooks ?? [])
  const phrases = state.library.contentType === 'phrase'
  if ((phrases ? phraseContentVersion : wordContentVersion) === null) setContentVersion(state.library.contentType, contentVersion)
  const next = { key: cacheKey, version: contentVersion, book: JSON.stringify(currentBook()), rows }
  const same = isShown(cacheKey) && shown?.version === next.version && shown.book === next.book && shown.rows && sameRows(shown.rows, rows)
  if (!same) {
    if (phrases) setCurrentPhrases(unpackRows(rows), samePlace)
    else setCurrentWords(unpackRows(rows) as WordRow[], samePlace)
    setLibraryStatus('ready')
  }
  shown = next
  libraryCacheState = source
  return same ? 'same' : 'new'
}

/** Shows a user's word book; `content` is what its items are made from. True when it wasn't in use already. */
export function showUserWordbook(key: string, content: string, items: () => StudyItem[], source: LibraryCacheState): boolean {
  const same = isShown(key) && shown?.book === content
  if (!same) setCurrentUserWordbookItems(items(), shown?.key === key)
  shown = { key, version: null, book: content, rows: null }
  libraryCacheState = source
  setLibraryStatus('ready')
  return !same
}

/** Shows a guest's book, which has no versions. */
export function showGuestBook(key: string, contentType: ContentKind, rows: readonly object[]) {
  if (contentType === 'phrase') setCurrentPhrases(rows as PhraseRow[])
  else setCurrentWords(rows as WordRow[])
  shown = { key, version: null, book: '', rows: null }
  libraryCacheState = ''
  setLibraryStatus('ready')
}

/** Loading has failed, and nothing usable is left. */
export function showNoBook(message: string) {
  setStudyItems([])
  shown = null
  libraryCacheState = ''
  setLibraryStatus('error', message)
}
