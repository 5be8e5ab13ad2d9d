import { clockAfter } from '../../engine/study-day.ts'
import { ownedKey, withContentStore } from './content-cache.ts'
import { ownerKey } from './persist.ts'

/**
 * Texts of an account in the browser's text storage that are nowhere else. Browsers write that storage to the disk up to a minute later:
 * of a phone's application that is closed, or a browser that crashes, the last minute would be lost. So each has a copy in a database.
 */
interface Copy {
  cacheKey: string
  key: string
  text: string
  at: number
}

/** When the last of the account's texts was written. On the disk it is as old as they are. */
const stampKey = (ownerId: string) => ownerKey('quillora_kept_texts_v1', ownerId)
const stampOf = (ownerId: string) => Number(localStorage.getItem(stampKey(ownerId))) || 0

/** Fails when the device has no room. A guest's texts have no copy. */
export function keepText(ownerId: string, key: string, text: string) {
  localStorage.setItem(key, text)
  if (!ownerId) return
  const at = clockAfter(stampOf(ownerId))
  localStorage.setItem(stampKey(ownerId), String(at))
  const copy: Copy = { cacheKey: ownedKey(ownerId, `text:${key}`), key, text, at }
  void withContentStore('public_content', 'readwrite', store => store.put(copy))
}

/** Brings back what the disk hadn't got when the browser ended. Never fails. */
export async function restoreTexts(ownerId: string): Promise<void> {
  const first = ownedKey(ownerId, 'text:')
  const all = (store: IDBObjectStore): IDBRequest<Copy[]> => store.getAll(IDBKeyRange.bound(first, `${first}\uffff`))
  const copies = await withContentStore('public_content', 'readonly', all)
  try {
    const stamp = stampOf(ownerId)
    for (const { key, text, at } of copies ?? []) if (at > stamp) localStorage.setItem(key, text)
    const last = Math.max(stamp, ...(copies ?? []).map(({ at }) => at))
    if (last > stamp) localStorage.setItem(stampKey(ownerId), String(last))
  } catch (error) {
    console.warn('Texts of the last visit were not brought back', error)
  }
}
