import { render } from '../core/page/render.ts'
import type { Route } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { type PersonalWordbook, personalWordbooks } from './books.ts'
import type { Favorite } from './records.ts'
import { onLibraryChange, recordOf } from './store.ts'
import type { TargetKey } from './target.ts'

/** What the pages of favourites and their sheets share. */

export const personalWordbookById = (id: string | null | undefined): PersonalWordbook | undefined =>
  personalWordbooks().find(book => book.id === id)

/** The favourite that a control names. */
export const favoriteOf = ({ dataset }: HTMLElement): Favorite | undefined => recordOf(`favorite:${dataset.favorite as TargetKey}`)?.data

const PAGES: readonly Route[] = ['favorites', 'favorite-wordbook']
let frame = 0

/** Brings the page of favourites up to date: once for all changes of a moment. */
export function refreshFavoritePages() {
  if (frame || !PAGES.includes(state.route)) return
  frame = requestAnimationFrame(() => {
    frame = 0
    if (PAGES.includes(state.route)) render()
  })
}
for (const kind of ['favorite', 'book', 'defaultBook', 'favoriteListState'] as const) onLibraryChange(kind, refreshFavoritePages)
