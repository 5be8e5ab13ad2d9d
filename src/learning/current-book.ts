import type { PhraseBookRow, WordbookRow } from '../cloud/content-rows.ts'
import { type ContentKind, learningStoreOwnerId, onAccountSwitch, state } from '../core/state.ts'
import { change } from '../engine/change.ts'
import type { StudyItem } from '../engine/types.ts'
import { processedStudyDay } from './study-day.ts'

export type PublishedBook = WordbookRow | PhraseBookRow
type LibraryStatus = 'idle' | 'loading' | 'ready' | 'error'

// The book in study. Its items are replaced together and never edited, so that whoever holds the list sees a newer one by identity.

export let WORDS: readonly StudyItem[] = []
/** Each item once. Of several entries that mean the same word the first is asked: “go” in place of “went”. */
export let WORD_ID_MAP: ReadonlyMap<string, StudyItem> = new Map()

export function setStudyItems(items: readonly StudyItem[]) {
  const byId = new Map<string, StudyItem>()
  for (const item of items) if (!byId.has(item.contentId)) byId.set(item.contentId, item)
  WORDS = items
  WORD_ID_MAP = byId
}

// The published books, sorted

export let BOOKS: readonly WordbookRow[] = []
export let PHRASE_BOOKS: readonly PhraseBookRow[] = []
export function setBooks(books: readonly WordbookRow[]) {
  BOOKS = books
}
export function setPhraseBooks(books: readonly PhraseBookRow[]) {
  PHRASE_BOOKS = books
}

// The versions of the published content; null while unknown

export let wordContentVersion: string | null = null
export let phraseContentVersion: string | null = null
export const contentVersionOf = (kind: string) => (kind === 'phrase' ? phraseContentVersion : wordContentVersion)
export function setContentVersion(kind: ContentKind, version: string | null) {
  if (kind === 'phrase') phraseContentVersion = version
  else wordContentVersion = version
}

// Loading

export let libraryStatus: LibraryStatus = 'idle'
/** Why loading failed. */
export let libraryError = ''
export function setLibraryStatus(status: LibraryStatus, error = '') {
  libraryStatus = status
  libraryError = error
}

onAccountSwitch(() => {
  setStudyItems([])
  setLibraryStatus('idle')
})

const LOOK_MS = 200
/** While the learner's book is on its way, the line belongs to it: what nobody waits for asks here first. */
export async function bookArrived() {
  while (libraryStatus === 'loading') await new Promise(resolve => setTimeout(resolve, LOOK_MS))
}

// Names

/** A user word book is in study, and it belongs to this account. */
export const hasActiveUserWordbookStudy = () =>
  Boolean(state.library.activeUserWordbookId) && String(state.library.activeUserOwnerId ?? '') === learningStoreOwnerId()

/** Who studies a book, or looks its words through, goes on with it whatever arrives meanwhile. */
export const isBookInHand = () => state.route === 'study' || state.route === 'quick'

/** Names a user's word book: a student can have been given it more than once. */
export const wordbookKey = ({ id, assignment }: { id: string | null; assignment?: { id: string } | null }) => assignment?.id ?? id ?? ''

/** Another word book was opened last, on another device. A phrase book is chosen for this one alone. */
export function isOpenedElsewhere(): boolean {
  const { settings, library } = state
  const own = hasActiveUserWordbookStudy()
  const key = own ? wordbookKey({ id: library.activeUserWordbookId, assignment: library.activeUserAssignment }) : ''
  return Boolean(settings.changedAt.wordbookInStudy) && key !== settings.wordbookInStudy && (own || library.contentType === 'word')
}

/** The chosen official book is the one in study again. */
export function clearActiveUserWordbookStudy() {
  change(state.library, {
    activeUserWordbookId: null,
    activeUserRevisionId: null,
    activeUserWordbookTitle: null,
    activeUserOwnerId: null,
    activeUserWordbookSourceOwnerId: null,
    activeUserWordbookAudience: null,
    activeUserAssignment: null,
  })
}

export const catalogBooks = (kind: ContentKind): readonly PublishedBook[] => (kind === 'phrase' ? PHRASE_BOOKS : BOOKS)

/** The chosen official book, once the catalogue is loaded. */
export function currentBook(): PublishedBook | null {
  const { contentType, selectedPhraseBookCode, selectedBookCode } = state.library
  const code = contentType === 'phrase' ? selectedPhraseBookCode : selectedBookCode
  return catalogBooks(contentType).find(book => book.code === code) ?? null
}

export function currentBookTitle(): string {
  if (hasActiveUserWordbookStudy()) return state.library.activeUserWordbookTitle || '我的词书'
  return currentBook()?.name || '当前词书'
}

export const userWordbookCode = (id: string) => `user_${id.slice(0, 12)}`

export function currentBookCode(): string {
  const { library } = state
  if (hasActiveUserWordbookStudy()) return userWordbookCode(String(library.activeUserWordbookId))
  return currentBook()?.code || (library.contentType === 'phrase' ? library.selectedPhraseBookCode : library.selectedBookCode) || ''
}

/** Which book, of whom, on which day: a session built under another key is not resumed. A word book's next version is the same book. */
export function currentStudyContextKey(): string {
  const { library } = state
  const book = hasActiveUserWordbookStudy()
    ? ['user-wordbook', library.activeUserWordbookId]
    : [library.contentType, String(currentBook()?.id ?? ''), currentBookCode()]
  return JSON.stringify([learningStoreOwnerId(), ...book, processedStudyDay()])
}

const BADGES: readonly (readonly [RegExp, string])[] = [
  [/zhongkao|中考/, '中考'],
  [/gaokao|高考/, '高考'],
  [/postgrad|kaoyan|考研/, '考研'],
  [/cet4/, 'CET4'],
  [/cet6/, 'CET6'],
  [/ielts|雅思/, 'IELTS'],
]

/** What stands on a book's cover; without a book, on that of the one in study. */
export function bookBadge(book?: PublishedBook | null): string {
  if (!book && hasActiveUserWordbookStudy()) return '自建'
  const shown = book ?? currentBook()
  const code = shown?.code || 'BOOK'
  const exam = shown && 'exam' in shown ? shown.exam : ''
  const hint = `${code} ${exam ?? ''} ${shown?.name ?? ''}`.toLowerCase()
  const known = BADGES.find(([pattern]) => pattern.test(hint))
  if (known) return known[1]
  if (/^mba(_|$)/i.test(code)) return 'MBA'
  return code
    .replace(/^phrase_/, '')
    .slice(0, 6)
    .toUpperCase()
}

/** A book's name as it is shown: shorter, where the catalogue's is long-winded. */
export const officialBookDisplayName = (name: unknown) =>
  String(name ?? '')
    .replaceAll('考研英语词汇', '考研词汇')
    .replaceAll('雅思备考词汇', '雅思词汇')
    .replace(/(中考|高考|四级|六级|考研|雅思)(?:真题|备考)(?=(?:核心|拓展)词组)/g, '$1')
