import { yieldBackgroundWork } from '../core/idle.ts'
import { onLearningReset, signedInId, state } from '../core/state.ts'
import { withContentStore } from '../core/store/content-cache.ts'
import { completeStudyContentFields } from '../core/store/save.ts'
import { normalizeStudyItemDisplayIpa } from '../engine/ipa.ts'
import { identified, privateStudyItemCacheKey, privateWordbookSourceFromProgress, studyItemCacheKey } from '../engine/items.ts'
import type { ContentType, ItemIdentityKey, StudyItem } from '../engine/types.ts'
import { phraseContentVersion, WORDS, wordContentVersion } from './current-book.ts'
import { allDueProgressEntries } from './lists.ts'
import { isPrivateStudyContent, progressFor } from './progress.ts'

/** An item as the device keeps it. Official content serves every account; that of user word books only its owner. */
export interface StudyItemCacheRecord {
  /** The item's identity; for private content behind `user:` and the owner. */
  cacheKey: string
  ownerId: string | null
  contentType: ContentType
  contentId: string
  contentVersion: string | null
  item: StudyItem
  updatedAt: number
}

const BATCH = 25

// In memory

/** The content of items that may belong to other books than the current one. */
export const studyItemCache = new Map<ItemIdentityKey, StudyItem>()
/** Content of user word books by `privateStudyItemCacheKey`: the same word can stand in several. */
export const privateStudyItemCache = new Map<string, StudyItem>()
/** The last record written or read of each item. */
export const studyItemCacheRecords = new Map<ItemIdentityKey, StudyItemCacheRecord>()
/** Items that were looked up on the device, found or not. */
const keysRead = new Set<ItemIdentityKey>()
onLearningReset(() => {
  for (const cache of [studyItemCache, privateStudyItemCache, studyItemCacheRecords, keysRead]) cache.clear()
})

/** Keeps an item's content; gives the key under which it is found, empty when it has none. `normalized`: its IPA is as it is shown. */
export function rememberStudyItem(item: StudyItem, identity?: ItemIdentityKey, normalized = false): ItemIdentityKey {
  const key = identity || studyItemCacheKey(item)
  if (!key || !item.word) return ''
  const shown = normalized ? item : normalizeStudyItemDisplayIpa(item)
  const known = studyItemCache.get(key)
  // What official books teach of a word stays, whatever somebody's own say of it.
  if (!known || isPrivateStudyContent(known) || !isPrivateStudyContent(shown)) studyItemCache.set(key, shown)
  const privateKey = privateStudyItemCacheKey(shown, shown)
  if (privateKey) privateStudyItemCache.set(privateKey, shown)
  return key
}

const ownerStillIs = (owner: string) => () => signedInId() === owner

// From the device

type Stored = StudyItemCacheRecord | StudyItem
/** Older records are the item itself. */
const itemOf = (stored: Stored): StudyItem => identified('item' in stored ? stored.item : stored)

function isAccessible(stored: Stored, owner: string): boolean {
  const item = itemOf(stored)
  if (!item.word) return false
  return !isPrivateStudyContent(item) || (owner !== '' && 'item' in stored && stored.ownerId === owner)
}

/** Reads the items' content into memory, by default that of all due ones. Each is looked up once. */
export async function hydrateStudyItemCache(keys?: readonly ItemIdentityKey[]): Promise<void> {
  const owner = signedInId()
  const current = ownerStillIs(owner)
  const wanted = keys ?? allDueProgressEntries().map(({ identity }) => identity.cacheKey)
  const missing = wanted.filter(key => !studyItemCache.has(key) && !keysRead.has(key))
  if (missing.length === 0) return

  const reads: [ItemIdentityKey, IDBRequest<Stored | undefined>[]][] = []
  await withContentStore('study_items', 'readonly', store => {
    for (const key of missing) {
      const places = [`user:${owner}:${key}`, ...(key.startsWith('unmatched:') ? [] : [key])]
      reads.push([key, places.map(place => store.get(place))])
    }
    return undefined
  })
  if (!current()) return
  for (const [key, requests] of reads) {
    if (requests.some(request => request.readyState !== 'done')) continue
    keysRead.add(key)
    for (const request of requests) {
      const found = request.error ? undefined : request.result
      if (!found || !isAccessible(found, owner)) continue
      rememberStudyItem(itemOf(found), key)
      if ('item' in found) studyItemCacheRecords.set(key, found)
    }
  }
}

/** What somebody's own list says of an official word is no option beside what official books say of theirs. */
const isCandidate = ({ contentType, userWordbookId }: StudyItem) => contentType === 'unmatched' || !userWordbookId

/** Reads more items of the given types from the device until there are enough of each to make wrong options from. */
export async function hydrateCachedStudyCandidates(types: readonly ContentType[], limit = 16): Promise<void> {
  const owner = signedInId()
  const current = ownerStillIs(owner)
  const short = new Map<ContentType, Set<ItemIdentityKey>>(types.map(type => [type, new Set()]))
  for (const item of [...WORDS, ...studyItemCache.values()].filter(isCandidate)) short.get(item.contentType)?.add(studyItemCacheKey(item))
  const lacks = (among: readonly ContentType[]) => among.some(type => (short.get(type)?.size ?? limit) < limit)
  if (!lacks(types)) return

  await withContentStore('study_items', 'readonly', store => {
    // Only where such items can stand: who reviews an own entry doesn't wait until all books on the device have been gone through.
    for (const [place, held] of [
      ['phrase:', ['phrase']],
      [`user:${owner}:`, ['unmatched']],
      ['word:', ['word']],
    ] as const) {
      if (!lacks(held)) continue
      const walk = store.openCursor(IDBKeyRange.bound(place, `${place}\uffff`))
      walk.onsuccess = () => {
        const cursor = walk.result
        if (!cursor || !current()) return
        const stored: Stored = cursor.value
        const item = itemOf(stored)
        const found = short.get(item.contentType)
        const key = studyItemCacheKey(item)
        if (found && found.size < limit && isCandidate(item) && key && !studyItemCache.has(key) && isAccessible(stored, owner)) {
          rememberStudyItem(item, key)
          found.add(key)
        }
        if (lacks(held)) cursor.continue()
      }
    }
    return undefined
  })
}

// To the device

function recordOf(item: StudyItem, owner: string): StudyItemCacheRecord {
  const { contentType, contentId } = item
  const identity = studyItemCacheKey(item)
  const isPrivate = isPrivateStudyContent(item)
  const versions = { word: wordContentVersion, phrase: phraseContentVersion, unmatched: item.revisionId || 'user-wordbook-v1' }
  return {
    cacheKey: isPrivate ? `user:${owner}:${identity}` : identity,
    ownerId: isPrivate ? owner : null,
    contentType,
    contentId,
    contentVersion: versions[contentType],
    item,
    updatedAt: Date.now(),
  }
}

const differs = (a: StudyItemCacheRecord, b: StudyItemCacheRecord | undefined) =>
  a.cacheKey !== b?.cacheKey || a.contentVersion !== b.contentVersion || JSON.stringify(a.item) !== JSON.stringify(b.item)

/** Takes the items into memory and tells which of them the device doesn't have yet. */
function remember(items: readonly StudyItem[], owner: string): StudyItemCacheRecord[] {
  const records = new Map<ItemIdentityKey, StudyItemCacheRecord>()
  for (const item of items) {
    if (!owner && isPrivateStudyContent(item)) continue
    const shown = normalizeStudyItemDisplayIpa(item)
    const key = rememberStudyItem(shown, undefined, true)
    if (key) records.set(key, recordOf(shown, owner))
  }
  refreshStudySessionContentPool([...records.values()].map(({ item }) => item))
  const changed = [...records].filter(([key, record]) => differs(record, studyItemCacheRecords.get(key)))
  for (const [key, record] of records) studyItemCacheRecords.set(key, record)
  return changed.map(([, record]) => record)
}

function* batchesOf<T>(list: readonly T[], size: number) {
  for (let from = 0; from < list.length; from += size) yield list.slice(from, from + size)
}

/** Keeps items in memory and on the device. In the `background` it goes on only in quiet moments; another account or a newer book ends it. */
export async function cacheStudyItems(items: readonly StudyItem[], { background = false } = {}): Promise<void> {
  const owner = signedInId()
  const ofBook = items === WORDS
  const current = () => signedInId() === owner && (!ofBook || items === WORDS)
  for (const page of batchesOf(items, background ? BATCH : items.length)) {
    if (background && !(await yieldBackgroundWork(owner))) return
    if (!current()) return
    for (const batch of batchesOf(remember(page, owner), BATCH)) {
      await withContentStore('study_items', 'readwrite', store => {
        for (const record of batch) store.put(record)
        return undefined
      })
      if (!current()) return
    }
  }
}

// The running session

/** Puts newly loaded content of user word books into the session that asks for exactly this. True when it changed. */
export function refreshStudySessionContentPool(items: readonly StudyItem[]): boolean {
  const { session } = state.study
  if (!session?.contentPool?.length) return false
  const candidates = new Map<string, StudyItem>()
  for (const item of items) {
    if (item.revisionItemId && privateWordbookSourceFromProgress(item)) candidates.set(privateStudyItemCacheKey(item, item), item)
  }
  if (candidates.size === 0) return false
  let changed = false
  const pool = session.contentPool.map(item => {
    const found = candidates.get(privateStudyItemCacheKey(item, item)) ?? candidates.get(privateStudyItemCacheKey(progressFor(item), item))
    if (!found || found === item) return item
    changed = true
    return item.completeEntry && !found.completeEntry ? { ...found, ...completeStudyContentFields(item) } : found
  })
  if (changed) session.contentPool = pool
  return changed
}
