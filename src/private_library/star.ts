import { AppError } from '../cloud/errors.ts'
import { failureText } from '../core/failure.ts'
import { scheduleCloudSync } from '../core/outbox.ts'
import { showGuestLoginPrompt } from '../core/page/gate.ts'
import { state } from '../core/state.ts'
import { favoriteSnapshot, getPersonalWordbookMemberships, refreshFavorites } from './favourite-lists.ts'
import { ensureFavoriteMigration } from './legacy.ts'
import { setFavorite } from './memberships.ts'
import { flush } from './outbox.ts'
import { configured, isUnanswered } from './requests.ts'
import { onLibraryReset } from './store.ts'
import { type Keepable, type TargetKey, targetKey } from './target.ts'
import { refreshFavoritePages } from './wordbook-view.ts'

/** The star on a word. */

/** Whether any book holds the item. Answers at once, from the device; `onLibraryChange('favorite', …)` tells of changes. */
export function isFavorite(item: Keepable): boolean {
  try {
    return getPersonalWordbookMemberships(item).length > 0
  } catch {
    // Such an item can't be kept.
    return false
  }
}

const toggles = new Map<TargetKey, { favorite: boolean; done: Promise<boolean> }>()
onLibraryReset(() => toggles.clear())

/** What a tap is just making of the item's star; null when none is. */
export function pendingStudyFavorite(item: Keepable): boolean | null {
  try {
    return toggles.get(targetKey(item))?.favorite ?? null
  } catch {
    return null
  }
}

/** Sets or removes the star: into the default book, or out of all. Gives what it is then. A second tap meanwhile changes nothing. */
export async function toggleFavorite(item: Keepable): Promise<boolean> {
  if (!state.cloudProfile) {
    showGuestLoginPrompt()
    return false
  }
  if (!configured()) throw new AppError('收藏云同步尚未配置')
  const key = targetKey(item)
  const underWay = toggles.get(key)
  if (underWay) return underWay.done
  const favorite = !isFavorite(item)
  const toggle = { favorite, done: setFavorite(item, favorite).then(() => isFavorite(item)) }
  toggles.set(key, toggle)
  try {
    return await toggle.done
  } finally {
    if (toggles.get(key) === toggle) toggles.delete(key)
  }
}

// Reading ahead

interface FavoritesLoad {
  /** `offline`: the service can't be reached, but the device has everything that was there when it was asked last. */
  status: 'idle' | 'loading' | 'ready' | 'offline' | 'error'
  error: string
}
const IDLE: FavoritesLoad = { status: 'idle', error: '' }
/** How the last read of books and favourites went. What was read is in `favoriteSnapshot()`. */
export let favoritesLoad = IDLE
onLibraryReset(() => {
  favoritesLoad = IDLE
})

/** Reads all books and favourites from the service. Never fails: look at `favoritesLoad`. */
export async function loadPrivateFavorites(force = false): Promise<void> {
  if (!state.cloudProfile) return
  const mine: FavoritesLoad = { status: 'loading', error: '' }
  favoritesLoad = mine
  let outcome: FavoritesLoad = { status: 'ready', error: '' }
  try {
    if (!configured()) throw new AppError('收藏云同步尚未配置')
    await refreshFavorites({ force })
  } catch (error) {
    const offline = isUnanswered(error) && favoriteSnapshot().complete
    outcome = { status: offline ? 'offline' : 'error', error: failureText(error, '收藏读取失败') }
  }
  if (favoritesLoad !== mine) return
  favoritesLoad = outcome
  refreshFavoritePages()
}

const AHEAD_MS = 5 * 60_000
let aheadAt = 0
onLibraryReset(() => {
  aheadAt = 0
})

/** Sends what an earlier page has left, and has all favourites on the device before somebody asks for them. */
export async function preloadFavoriteLibrary(): Promise<void> {
  if (!state.cloudProfile || !configured()) return
  await flush().catch(() => scheduleCloudSync())
  if (Math.abs(Date.now() - aheadAt) < AHEAD_MS) return
  await ensureFavoriteMigration().catch(error => console.warn('Older favourites were not taken over', error))
  await loadPrivateFavorites()
  if (favoritesLoad.status === 'ready') aheadAt = Date.now()
}
