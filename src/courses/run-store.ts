import { toast } from '../core/page/display.ts'
import { isGuestMode } from '../core/routes.ts'
import { learningStoreOwnerId } from '../core/state.ts'
import { keepText } from '../core/store/kept-texts.ts'
import { ownerKey } from '../core/store/persist.ts'

/** Runs and favourites lie on the device, by account. Every tab of the browser writes there, so each change is made on what is stored then. */

export type Course = 'grammar' | 'confusion'

type Kept = Course | 'word_formation'

const ownerId = () => (isGuestMode() ? '' : learningStoreOwnerId())
const keyOf = (course: Kept, kind: 'progress' | 'favorites') => ownerKey(`quillora_${course}_${kind}_v1`, ownerId())

function read(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null')
  } catch {
    return null
  }
}

/** False when the device has no room. */
function write(key: string, value: unknown, failure: string): boolean {
  try {
    keepText(ownerId(), key, JSON.stringify(value))
    return true
  } catch {
    toast(failure)
    return false
  }
}

function storedRuns(course: Kept): Record<string, unknown> {
  const runs = read(keyOf(course, 'progress'))
  return typeof runs === 'object' && runs && !Array.isArray(runs) ? (runs as Record<string, unknown>) : {}
}

/** Runs for which the device has no room go on while the page is open. */
const unsaved = new Map<string, object>()
const unsavedKey = (course: Kept, key: string) => `${keyOf(course, 'progress')} ${key}`

export const storedRun = (course: Kept, key: string): unknown => unsaved.get(unsavedKey(course, key)) ?? storedRuns(course)[key]

export function storeRun(course: Kept, key: string, run: object) {
  if (isGuestMode()) return
  const isSaved = write(keyOf(course, 'progress'), { ...storedRuns(course), [key]: run }, '练习进度保存失败，请重试')
  if (isSaved) unsaved.delete(unsavedKey(course, key))
  else unsaved.set(unsavedKey(course, key), run)
}

/** In the order in which they were added. */
export function favoriteIds(course: Course): Set<string> {
  const ids = read(keyOf(course, 'favorites'))
  return new Set(Array.isArray(ids) ? ids.filter(id => typeof id === 'string') : [])
}

export function toggleFavorite(course: Course, id: string): boolean {
  const ids = favoriteIds(course)
  if (!ids.delete(id)) ids.add(id)
  return write(keyOf(course, 'favorites'), [...ids], '收藏保存失败，请重试')
}
