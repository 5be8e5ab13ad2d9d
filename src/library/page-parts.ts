import { html, type Markup } from '../core/markup.ts'

/** What a page shows while the book in study is being read, or when that failed. */
export const libraryUnavailableMarkup = (): Markup => html``

/** Whether the shown book is up to date; empty when there is nothing to say. */
export const vocabularyCacheStatusMarkup = (_showRefresh = false): Markup => html``
