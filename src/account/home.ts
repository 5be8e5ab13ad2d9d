import type { PhraseBookRow, WordbookRow } from '../cloud/content-rows.ts'
import type { BookMetrics } from '../learning/counts.ts'
import type { TodayTaskMetrics } from '../study/today.ts'

/** What the page showed last: the next start draws it before the learning records are read. */
export interface HomeFirstFrame {
  /** For whom, which day and which book: `homePreviewKey` then. */
  key: string
  book: BookMetrics
  task: Omit<TodayTaskMetrics, 'daily'>
  bookTitle: string
  badge: string
  weakCount: number
  backlogCount: number
  /** The catalogues, which the start puts back first. */
  books: readonly WordbookRow[]
  phraseBooks: readonly PhraseBookRow[]
}

export const homePreviewKey = (): string => ''
/** The stored first frame while it is still the right one. */
export const cachedHomeFirstFrame = (): HomeFirstFrame | null => null

/** Draws the home page; at start from the stored frame. */
export function renderHome(frame: HomeFirstFrame | null = null) {}
