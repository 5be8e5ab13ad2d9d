/*
 * Keeps the learning data of several accounts side by side in IndexedDB and merges days that two
 * pages of the browser have both changed. A writing call settles the owner, does its puts and
 * deletes in one transaction, and hands the names of what changed to `tell`. The page's memory of
 * the stored rows, `knownDays` and `storedPool`, follows a write only after its transaction has
 * succeeded. `hydrate` fills that memory too, so it belongs before the first write: without it, a
 * day that is already stored looks like another page's work and is merged without a common base.
 */
import { localProgressStateClock } from '../engine/progress.ts'
import type { LearningEvent, ProgressEntry, StudyItem } from '../engine/types.ts'
import { mergeDailyRecords } from './daily-merge.ts'
import { ALL, connect, result, STORES, type StoreChanges, type StoreName, tell, transact } from './learning-database.ts'
import type { DailyActivityRecord, State } from './state.ts'

/** Every account's learning data in this browser. Knows nothing of the page: each call names the owner and is checked against it. */

/** The state record without what has rows of its own here. */
export type RuntimeSnapshot = Partial<State>

export interface StoredLearning {
  ownerId: string
  progress: Record<string, ProgressEntry>
  activity: Record<string, DailyActivityRecord>
  outbox: LearningEvent[]
  runtime: RuntimeSnapshot | null
  /** 0 without a runtime. */
  runtimeUpdatedAt: number
}

/**
 * A part that is left out is not touched by `mergeSnapshot`, but is emptied by `replaceOwner`,
 * which removes the old rows first.
 */
export interface LearningSnapshot {
  progress?: Record<string, ProgressEntry>
  activity?: Record<string, DailyActivityRecord>
  outbox?: readonly LearningEvent[]
  runtime?: RuntimeSnapshot | null
  updatedAt?: number
}

/** One answer. All of it is stored, or nothing. */
export interface WebLearningTransaction {
  event: LearningEvent
  progressKey: string
  progress: ProgressEntry
  dailyDate: string
  daily: DailyActivityRecord
  runtime: RuntimeSnapshot
  updatedAt?: number
}

// Checks

const text = (value: unknown) => String(value ?? '').trim()

/**
 * The id is trimmed before it goes into any key, so " ann " and "ann" reach the same rows. Null,
 * undefined and blank text throw before a transaction is opened.
 */
function ownerOf(value: unknown) {
  const owner = text(value)
  if (!owner) throw new Error('本地学习记录需要登录账号')
  return owner
}

/**
 * An event without a user passes, and `collected` lets it through again on reading. Only a
 * different, named user is an error.
 */
function checkEvent(ownerId: string, event: LearningEvent) {
  const user = text(event.user_id)
  if (user && user !== ownerId) throw new Error('学习记录与当前账号不匹配')
}

/**
 * `cloudOwnerId` counts only where the profile has no id at all. A runtime that names nobody
 * passes, as does null.
 */
function checkRuntime(ownerId: string, runtime?: RuntimeSnapshot | null) {
  const owner = text(runtime?.cloudProfile?.id ?? runtime?.cloudOwnerId)
  if (owner && owner !== ownerId) throw new Error('运行状态与当前账号不匹配')
}

// Rows

/** Encoded, so that no owner's id can reach into another's keys. */
const recordId = (ownerId: string, key: unknown) => `${encodeURIComponent(ownerId)}:${encodeURIComponent(String(key ?? ''))}`

/**
 * The row types list only the fields that are read back. The stored rows also carry `recordId`,
 * and `ownerId` for the index by which `hydrate` and `removeOwner` find them.
 */
interface ProgressRow {
  key: string
  value: ProgressEntry
}
interface DailyRow {
  day: string
  value: DailyActivityRecord
}
interface OutboxRow {
  value: LearningEvent
  createdAt: number
}
interface RuntimeRow {
  value: RuntimeSnapshot
  updatedAt: number
}

/** The day records, as text, that this page has taken in or written: what another page changes since is told apart from its own changes. */
const knownDays = new Map<string, string>()

/** Applied when the transaction has ended well. */
type Afterwards = () => void

/**
 * Overwrites without looking at the stored clock. `repairProgress` and `commitLearningAnswer` use
 * it directly; the other writes go through `putProgress`.
 */
function putProgressRow(transaction: IDBTransaction, ownerId: string, key: string, value: ProgressEntry, updatedAt: number) {
  transaction.objectStore(STORES.progress).put({ recordId: recordId(ownerId, key), ownerId, key, value, updatedAt })
}

/** Leaves an entry alone that another page has changed later. */
async function putProgress(transaction: IDBTransaction, ownerId: string, key: string, value: ProgressEntry) {
  // The read and the put share one transaction, so no other page can write between them. With a
  // stored clock of 9, an entry of clock 5 is dropped without an error; with equal clocks the new
  // entry wins.
  const stored = await result<ProgressRow | undefined>(transaction.objectStore(STORES.progress).get(recordId(ownerId, key)))
  if (stored && localProgressStateClock(stored.value) > localProgressStateClock(value)) return
  putProgressRow(transaction, ownerId, key, value, value.updatedAt || Date.now())
}

/**
 * Writes this page's record of a day, merged with the stored one if that isn't the text this page
 * last knew. The known text is then the common base that tells the two sides' changes apart;
 * without one the base is null.
 */
async function putDaily(
  transaction: IDBTransaction,
  ownerId: string,
  day: string,
  mine: DailyActivityRecord,
  updatedAt = mine.updatedAt || Date.now(),
): Promise<Afterwards> {
  const id = recordId(ownerId, day)
  const store = transaction.objectStore(STORES.daily)
  const written = JSON.stringify(mine)
  const stored = (await result<DailyRow | undefined>(store.get(id)))?.value
  const known = knownDays.get(id)
  // Say the page knows text A and now holds B. If A is still stored, B simply replaces it; if
  // another page has stored C, the merge gets A as base, B as mine and C as stored.
  const value = stored && JSON.stringify(stored) !== known ? mergeDailyRecords(known ? JSON.parse(known) : null, mine, stored) : mine
  store.put({ recordId: id, ownerId, day, value, updatedAt })
  // What counts as known is this page's own record, not the merged one, because the page hasn't
  // seen the other side's part yet. Its next write therefore merges again, unless `takeDay` or
  // `hydrate` has taken in the stored record before.
  return () => knownDays.set(id, written)
}

/**
 * An event without an id is skipped, since it would have no key of its own. Putting the same id
 * twice leaves one row, so a repeated merge doesn't double an answer.
 */
function putEvent(transaction: IDBTransaction, ownerId: string, event: LearningEvent, time: number) {
  const eventId = text(event.event_id)
  if (!eventId) return
  // An unreadable date parses to NaN and falls back to the given time, so that the sorting in
  // `collected` has a number to work with.
  const createdAt = Date.parse(event.created_at) || time
  transaction.objectStore(STORES.outbox).put({ recordId: recordId(ownerId, eventId), ownerId, eventId, value: event, createdAt })
}

// The runtime, and the content of the running session beside it

/** From this size on a session's items have a row of their own, written once. */
const POOL_SIZE = 64
const poolKey = (ownerId: string) => `study-content:${ownerId}`
const markerKey = (ownerId: string) => `study-content-meta:${ownerId}`

/**
 * A small copy of what identifies the pool, so that a write can check the version without loading
 * all the items. In these rows `ownerId` holds the key of the record, such as
 * "study-content-meta:ann"; the account itself is in `contentOwnerId`.
 */
interface PoolMarker {
  ownerId: string
  contentOwnerId: string
  sessionId: string
  version: string
}
interface PoolRow extends PoolMarker {
  items: StudyItem[]
}
/** The list that the stored pool was written from or read into. */
let storedPool: { ownerId: string; sessionId: string; version: string; items: readonly StudyItem[] } | null = null

/**
 * Versions are only compared for equality. The random part keeps two pages apart that write in the
 * same millisecond.
 */
const newVersion = () => `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`

type StoredSession = NonNullable<State['study']['session']> & { contentPoolReference?: string }

/** `later`: a pool that isn't stored yet waits for a quiet moment instead of being written now. */
async function putRuntime(
  transaction: IDBTransaction,
  ownerId: string,
  runtime: RuntimeSnapshot,
  updatedAt: number,
  later = false,
): Promise<Afterwards> {
  // The runtime, the pool and the marker share this store under three different keys.
  const store = transaction.objectStore(STORES.runtime)
  const session = runtime.study?.session
  const items = session?.contentPool
  // 63 items stay inside the runtime row, 64 move out. In the first case an earlier pool and its
  // marker are deleted, so that no content of a former session is left behind.
  if (!session?.sessionId || !Array.isArray(items) || items.length < POOL_SIZE) {
    store.put({ ownerId, value: runtime, updatedAt })
    store.delete(poolKey(ownerId))
    store.delete(markerKey(ownerId))
    return () => {
      if (storedPool?.ownerId === ownerId) storedPool = null
    }
  }
  const { sessionId } = session
  const marker = await result<PoolMarker | undefined>(store.get(markerKey(ownerId)), '学习内容缓存读取失败')
  const matches = marker?.contentOwnerId === ownerId && marker.sessionId === sessionId
  // The list is compared by identity, not by content: a changed list must be a new array to be
  // written again. The version check notices when another page has replaced the pool in the
  // meantime.
  const unchanged = matches && storedPool?.ownerId === ownerId && storedPool.version === marker.version && storedPool.items === items
  const write = !unchanged && !later
  // With `later`, a pool already stored for this session keeps its version, even if the list has
  // changed since. If none matches, the version is undefined and the runtime is saved without a
  // reference, until a write without `later` stores the items.
  const version = write ? newVersion() : matches ? marker.version : undefined
  if (write) {
    const row = { contentOwnerId: ownerId, sessionId, version }
    store.put({ ...row, ownerId: poolKey(ownerId), items })
    store.put({ ...row, ownerId: markerKey(ownerId) })
  }
  // Built as a copy, because the caller's session goes on being used and must keep its items.
  const stored: StoredSession = { ...session, contentPool: [], ...(version && { contentPoolReference: version }) }
  store.put({ ownerId, value: { ...runtime, study: { ...runtime.study, session: stored } }, updatedAt })
  // If the transaction fails, `storedPool` still describes the old pool, and the next write tries
  // again.
  return () => {
    if (write) storedPool = { ownerId, sessionId, version: version!, items }
  }
}

/** Gives the session its items back. Without them it goes on with what the page finds elsewhere. */
function joinPool(ownerId: string, runtime: RuntimeSnapshot, pool: PoolRow | undefined) {
  const session = runtime.study?.session as StoredSession | null | undefined
  const version = session?.contentPoolReference
  if (!session || !version) return
  // The reference belongs to the stored form only, so it goes even if the pool turns out not to
  // fit.
  delete session.contentPoolReference
  if (pool?.contentOwnerId !== ownerId || pool.sessionId !== session.sessionId || pool.version !== version || !Array.isArray(pool.items)) {
    console.warn('The content of the saved study session is missing')
    return
  }
  session.contentPool = pool.items
  // Remembers the very array that the session now holds. While the page keeps that array,
  // `putRuntime` finds it unchanged and writes only the small row.
  storedPool = { ownerId, sessionId: session.sessionId, version, items: pool.items }
}

// Reading

function collected(ownerId: string, progress: ProgressRow[], daily: DailyRow[], outbox: OutboxRow[]) {
  // Puts the answers in the order in which they were given; equal times are settled by the event
  // id, so the order is the same on each read. Events that name another user are left out.
  const events = outbox
    .filter(({ value }) => !text(value.user_id) || text(value.user_id) === ownerId)
    .sort((a, b) => a.createdAt - b.createdAt || (text(a.value.event_id) < text(b.value.event_id) ? -1 : 1))
  return {
    ownerId,
    progress: Object.fromEntries(progress.map(row => [row.key, row.value])),
    activity: Object.fromEntries(daily.map(row => [row.day, row.value])),
    outbox: events.map(row => row.value),
  }
}

/** Everything that the store holds of the owner. The values are the caller's to keep. */
export async function hydrate(owner: unknown): Promise<StoredLearning> {
  const ownerId = ownerOf(owner)
  connect()
  // One transaction over all the stores gives a state that belongs together: no write of another
  // page can fall between the rows and the pool.
  const [progress, daily, outbox, row, pool] = await transact(ALL, 'readonly', transaction => {
    const rows = <T>(store: StoreName) => result<T[]>(transaction.objectStore(store).index('ownerId').getAll(ownerId))
    const runtime = transaction.objectStore(STORES.runtime)
    return Promise.all([
      rows<ProgressRow>(STORES.progress),
      rows<DailyRow>(STORES.daily),
      rows<OutboxRow>(STORES.outbox),
      result<RuntimeRow | undefined>(runtime.get(ownerId)),
      result<PoolRow | undefined>(runtime.get(poolKey(ownerId))),
    ])
  })
  for (const { day, value } of daily) knownDays.set(recordId(ownerId, day), JSON.stringify(value))
  if (row) joinPool(ownerId, row.value, pool)
  return { ...collected(ownerId, progress, daily, outbox), runtime: row?.value ?? null, runtimeUpdatedAt: row?.updatedAt ?? 0 }
}

/** The rows that other pages have changed, and the runtime without its session's content. Call `takeDay` for each day. */
export async function readChanges(changes: StoreChanges): Promise<StoredLearning> {
  const ownerId = ownerOf(changes.ownerId)
  const [progress, daily, outbox, row] = await transact(ALL, 'readonly', transaction => {
    // Keys without a row are dropped from the result, so an entry that another page has removed
    // shows only by its absence.
    const rows = async <T>(store: StoreName, keys: readonly string[]) =>
      (await Promise.all(keys.map(key => result<T | undefined>(transaction.objectStore(store).get(recordId(ownerId, key)))))).filter(
        found => found !== undefined,
      )
    return Promise.all([
      rows<ProgressRow>(STORES.progress, changes.progress),
      rows<DailyRow>(STORES.daily, changes.days),
      rows<OutboxRow>(STORES.outbox, changes.events),
      changes.runtime ? result<RuntimeRow | undefined>(transaction.objectStore(STORES.runtime).get(ownerId)) : undefined,
    ])
  })
  // `knownDays` stays as it was, because `takeDay` still needs the old text as the base of its
  // merge.
  return { ...collected(ownerId, progress, daily, outbox), runtime: row?.value ?? null, runtimeUpdatedAt: row?.updatedAt ?? 0 }
}

/** This page's record of a day with what other pages have stored since. From then on the stored record counts as known. */
export function takeDay(
  owner: unknown,
  day: string,
  mine: DailyActivityRecord | undefined,
  stored: DailyActivityRecord,
): DailyActivityRecord {
  const id = recordId(ownerOf(owner), day)
  const known = knownDays.get(id)
  const storedText = JSON.stringify(stored)
  // Set after the old text was read and before the returns, so the stored record becomes the new
  // base in each case. If its text equals the old one, nobody else has changed the day and this
  // page's record stands.
  knownDays.set(id, storedText)
  if (!mine) return stored
  return storedText === known ? mine : mergeDailyRecords(known ? JSON.parse(known) : null, mine, stored)
}

// Writing

async function write(
  ownerId: string,
  stores: readonly StoreName[],
  changes: Partial<StoreChanges>,
  step: (transaction: IDBTransaction) => Promise<Afterwards[]>,
): Promise<true> {
  // A failed transaction throws here, so neither the memory is changed nor anything told about
  // data that was not stored.
  for (const afterwards of await transact(stores, 'readwrite', step)) afterwards()
  tell(ownerId, changes)
  return true
}

async function putSnapshot(transaction: IDBTransaction, ownerId: string, snapshot: LearningSnapshot): Promise<Afterwards[]> {
  const time = snapshot.updatedAt || Date.now()
  for (const event of snapshot.outbox ?? []) putEvent(transaction, ownerId, event, time)
  // Entries and days go by their own clocks, while the runtime takes the snapshot's time, then its
  // own `stateSavedAt`, then now.
  const [, days, runtime] = await Promise.all([
    Promise.all(Object.entries(snapshot.progress ?? {}).map(([key, entry]) => putProgress(transaction, ownerId, key, entry))),
    Promise.all(Object.entries(snapshot.activity ?? {}).map(([day, record]) => putDaily(transaction, ownerId, day, record))),
    snapshot.runtime && putRuntime(transaction, ownerId, snapshot.runtime, snapshot.updatedAt || snapshot.runtime.stateSavedAt || time),
  ])
  return runtime ? [...days, runtime] : days
}

function checkSnapshot(ownerId: string, { runtime, outbox = [] }: LearningSnapshot) {
  checkRuntime(ownerId, runtime)
  for (const event of outbox) checkEvent(ownerId, event)
}

/**
 * Names what was handed in, not what was written: an entry that `putProgress` left alone is listed
 * too. Events without an id are missing here, as in `putEvent`.
 */
const changesOf = (snapshot: LearningSnapshot): Partial<StoreChanges> => ({
  progress: Object.keys(snapshot.progress ?? {}),
  days: Object.keys(snapshot.activity ?? {}),
  events: (snapshot.outbox ?? []).map(event => text(event.event_id)).filter(Boolean),
  runtime: Boolean(snapshot.runtime),
})

/** Adds to what the owner has; nothing is removed. */
export async function mergeSnapshot(owner: unknown, snapshot: LearningSnapshot): Promise<true> {
  const ownerId = ownerOf(owner)
  checkSnapshot(ownerId, snapshot)
  return write(ownerId, ALL, changesOf(snapshot), transaction => putSnapshot(transaction, ownerId, snapshot))
}

/** Puts the snapshot in the place of everything that the owner has: both happen, or neither. */
export async function replaceOwner(owner: unknown, snapshot: LearningSnapshot): Promise<true> {
  const ownerId = ownerOf(owner)
  checkSnapshot(ownerId, snapshot)
  return write(ownerId, ALL, { replaced: true }, async transaction => {
    // The removal has to finish first, or it would collect the keys of the new rows as well. Its
    // afterthought also comes first in the list, since it would otherwise wipe the days just noted
    // as known.
    const forget = await removeOwner(transaction, ownerId)
    return [forget, ...(await putSnapshot(transaction, ownerId, snapshot))]
  })
}

export async function saveRuntime(owner: unknown, runtime: RuntimeSnapshot, updatedAt = Date.now()): Promise<true> {
  const ownerId = ownerOf(owner)
  checkRuntime(ownerId, runtime)
  return write(ownerId, [STORES.runtime], { runtime: true }, async transaction => [
    await putRuntime(transaction, ownerId, runtime, updatedAt),
  ])
}

export async function saveProgress(owner: unknown, key: string, entry: ProgressEntry): Promise<true> {
  const ownerId = ownerOf(owner)
  return write(ownerId, [STORES.progress], { progress: [key] }, async transaction => {
    await putProgress(transaction, ownerId, key, entry)
    return []
  })
}

export async function saveDaily(owner: unknown, day: string, record: DailyActivityRecord): Promise<true> {
  const ownerId = ownerOf(owner)
  return write(ownerId, [STORES.daily], { days: [day] }, async transaction => [await putDaily(transaction, ownerId, day, record)])
}

/** Corrects one entry, whatever its clock; null removes it. */
export async function repairProgress(owner: unknown, key: string, entry: ProgressEntry | null, runtime: RuntimeSnapshot): Promise<true> {
  const ownerId = ownerOf(owner)
  checkRuntime(ownerId, runtime)
  return write(ownerId, [STORES.progress, STORES.runtime], { progress: [key], runtime: true }, async transaction => {
    // The clock check is passed over on purpose of the call: a correction may be older than the
    // entry it replaces.
    if (entry) putProgressRow(transaction, ownerId, key, entry, entry.updatedAt || Date.now())
    else transaction.objectStore(STORES.progress).delete(recordId(ownerId, key))
    return [await putRuntime(transaction, ownerId, runtime, Date.now())]
  })
}

/** Stores one answer with everything that it changes. */
export async function commitLearningAnswer(owner: unknown, answer: WebLearningTransaction): Promise<true> {
  const ownerId = ownerOf(owner)
  const { event, progress, daily, runtime } = answer
  // Ids are trimmed before the check, so blank ones count as missing. Whatever is missing throws
  // before anything is written.
  const [eventId, key, day] = [event?.event_id, answer.progressKey, answer.dailyDate].map(text)
  if (!eventId || !key || !day || !progress || !daily || !runtime) throw new Error('本地学习事务缺少必要数据')
  checkEvent(ownerId, event)
  checkRuntime(ownerId, runtime)
  const time = answer.updatedAt || Date.now()
  return write(ownerId, ALL, { progress: [key], days: [day], events: [eventId], runtime: true }, transaction => {
    putProgressRow(transaction, ownerId, key, progress, time)
    putEvent(transaction, ownerId, event, time)
    // The pool is left for a later write here, so that storing an answer doesn't have to copy a
    // whole list of items.
    return Promise.all([putDaily(transaction, ownerId, day, daily, time), putRuntime(transaction, ownerId, runtime, time, true)])
  })
}

/** Removes answers from the outbox that the backend has. */
export async function markOutboxSynced(
  owner: unknown,
  eventIds: readonly unknown[],
  runtime: RuntimeSnapshot | null = null,
  updatedAt = Date.now(),
): Promise<true> {
  const ownerId = ownerOf(owner)
  checkRuntime(ownerId, runtime)
  // Blank and repeated ids are dropped. If none is left, nothing is written or told, and a given
  // runtime isn't saved either.
  const sent = [...new Set(eventIds.map(text))].filter(Boolean)
  if (!sent.length) return true
  const stores = runtime ? [STORES.outbox, STORES.runtime] : [STORES.outbox]
  return write(ownerId, stores, { sent, runtime: Boolean(runtime) }, async transaction => {
    for (const id of sent) transaction.objectStore(STORES.outbox).delete(recordId(ownerId, id))
    return runtime ? [await putRuntime(transaction, ownerId, runtime, updatedAt)] : []
  })
}

async function removeOwner(transaction: IDBTransaction, ownerId: string): Promise<Afterwards> {
  const failure = '本地学习记录清除失败'
  await Promise.all(
    [STORES.progress, STORES.daily, STORES.outbox].map(async name => {
      // Goes through the index, because the keys of these rows aren't known beforehand. Awaiting a
      // request of the same transaction keeps that transaction open for the deletes.
      const store = transaction.objectStore(name)
      for (const key of await result(store.index('ownerId').getAllKeys(ownerId), failure)) store.delete(key)
    }),
  )
  for (const key of [ownerId, poolKey(ownerId), markerKey(ownerId)]) transaction.objectStore(STORES.runtime).delete(key)
  return () => {
    // The prefix ends in the separating colon, which encoded ids can't contain: "ann:" matches the
    // days of "ann" but not those of "anna".
    const prefix = recordId(ownerId, '')
    for (const id of [...knownDays.keys()]) if (id.startsWith(prefix)) knownDays.delete(id)
    if (storedPool?.ownerId === ownerId) storedPool = null
  }
}

/** Removes everything of the owner. */
export async function clearOwner(owner: unknown): Promise<true> {
  const ownerId = ownerOf(owner)
  return write(ownerId, ALL, { replaced: true }, async transaction => [await removeOwner(transaction, ownerId)])
}
