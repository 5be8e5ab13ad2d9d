import type { DailyActivityRecord } from '../../engine/daily-sync.ts'
import { textOf } from '../../engine/loose.ts'
import { localProgressStateClock } from '../../engine/progress.ts'
import type { LearningEvent, ProgressEntry } from '../../engine/types.ts'
import { mergeDailyRecords } from './daily-merge.ts'
import { result } from './database.ts'
import { ALL, connect, STORES, type StoreChanges, type StoreName, tell, transact } from './learning-database.ts'
import { type Afterwards, deleteRuntime, putRuntime, type RuntimeSnapshot, readRuntime } from './learning-runtime.ts'

export type { RuntimeSnapshot } from './learning-runtime.ts'

/** Every account's learning data in this browser. Imported through `learning-store.ts`. Knows nothing of the page: each call names the owner and is checked against it. */

export interface StoredLearning {
  ownerId: string
  progress: Record<string, ProgressEntry>
  activity: Record<string, DailyActivityRecord>
  outbox: LearningEvent[]
  runtime: RuntimeSnapshot | null
  /** 0 without a runtime. */
  runtimeUpdatedAt: number
}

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

function ownerOf(value: unknown) {
  const owner = textOf(value)
  if (!owner) throw new Error('本地学习记录需要登录账号')
  return owner
}

function checkEvent(ownerId: string, event: LearningEvent) {
  const user = textOf(event.user_id)
  if (user && user !== ownerId) throw new Error('学习记录与当前账号不匹配')
}

function checkRuntime(ownerId: string, runtime?: RuntimeSnapshot | null) {
  const owner = textOf(runtime?.cloudProfile?.id ?? runtime?.cloudOwnerId)
  if (owner && owner !== ownerId) throw new Error('运行状态与当前账号不匹配')
}

// Rows

/** Encoded, so that no owner's id can reach into another's keys. */
const recordId = (ownerId: string, key: unknown) => `${encodeURIComponent(ownerId)}:${encodeURIComponent(String(key ?? ''))}`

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

/** The day records, as text, that this page has taken in or written: what another page changes since is told apart from its own changes. */
const knownDays = new Map<string, string>()

function putProgressRow(transaction: IDBTransaction, ownerId: string, key: string, value: ProgressEntry, updatedAt: number) {
  transaction.objectStore(STORES.progress).put({ recordId: recordId(ownerId, key), ownerId, key, value, updatedAt })
}

/** Leaves an entry alone that another page has changed later. */
async function putProgress(transaction: IDBTransaction, ownerId: string, key: string, value: ProgressEntry) {
  const stored = await result<ProgressRow | undefined>(transaction.objectStore(STORES.progress).get(recordId(ownerId, key)))
  if (stored && localProgressStateClock(stored.value) > localProgressStateClock(value)) return
  putProgressRow(transaction, ownerId, key, value, value.updatedAt || Date.now())
}

async function putDaily(
  transaction: IDBTransaction,
  ownerId: string,
  day: string,
  mine: DailyActivityRecord,
  updatedAt = mine.updatedAt || Date.now(),
): Promise<Afterwards> {
  const id = recordId(ownerId, day)
  const store = transaction.objectStore(STORES.daily)
  // As it is now: the study time goes on counting.
  const written = JSON.stringify(mine)
  const record: DailyActivityRecord = JSON.parse(written)
  const stored = (await result<DailyRow | undefined>(store.get(id)))?.value
  const known = knownDays.get(id)
  const value = stored && JSON.stringify(stored) !== known ? mergeDailyRecords(known ? JSON.parse(known) : null, record, stored) : record
  store.put({ recordId: id, ownerId, day, value, updatedAt })
  return () => knownDays.set(id, written)
}

function putEvent(transaction: IDBTransaction, ownerId: string, event: LearningEvent, time: number) {
  const eventId = textOf(event.event_id)
  if (!eventId) return
  const createdAt = Date.parse(event.created_at) || time
  transaction.objectStore(STORES.outbox).put({ recordId: recordId(ownerId, eventId), ownerId, eventId, value: event, createdAt })
}

// Reading

function collected(ownerId: string, progress: ProgressRow[], daily: DailyRow[], outbox: OutboxRow[]) {
  const events = outbox
    .filter(({ value }) => !textOf(value.user_id) || textOf(value.user_id) === ownerId)
    .sort((a, b) => a.createdAt - b.createdAt || (textOf(a.value.event_id) < textOf(b.value.event_id) ? -1 : 1))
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
  const [progress, daily, outbox, runtime] = await transact(ALL, 'readonly', transaction => {
    const rows = <T>(store: StoreName) => result<T[]>(transaction.objectStore(store).index('ownerId').getAll(ownerId))
    return Promise.all([
      rows<ProgressRow>(STORES.progress),
      rows<DailyRow>(STORES.daily),
      rows<OutboxRow>(STORES.outbox),
      readRuntime(transaction, ownerId),
    ])
  })
  for (const { day, value } of daily) knownDays.set(recordId(ownerId, day), JSON.stringify(value))
  return { ...collected(ownerId, progress, daily, outbox), ...runtime }
}

/** The rows that other pages have changed. Call `takeDay` for each day. */
export async function readChanges(changes: StoreChanges): Promise<StoredLearning> {
  const ownerId = ownerOf(changes.ownerId)
  const [progress, daily, outbox, runtime] = await transact(ALL, 'readonly', transaction => {
    const rows = async <T>(store: StoreName, keys: readonly string[]) =>
      (await Promise.all(keys.map(key => result<T | undefined>(transaction.objectStore(store).get(recordId(ownerId, key)))))).filter(
        found => found !== undefined,
      )
    return Promise.all([
      rows<ProgressRow>(STORES.progress, changes.progress),
      rows<DailyRow>(STORES.daily, changes.days),
      rows<OutboxRow>(STORES.outbox, changes.events),
      changes.runtime ? readRuntime(transaction, ownerId, false) : { runtime: null, runtimeUpdatedAt: 0 },
    ])
  })
  return { ...collected(ownerId, progress, daily, outbox), ...runtime }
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
  const written = await transact(stores, 'readwrite', async transaction => {
    const done = await step(transaction)
    // The page may end with the transaction. Whoever reads what it writes waits for that.
    tell(ownerId, changes)
    return done
  })
  for (const afterwards of written) afterwards()
  return true
}

async function putSnapshot(transaction: IDBTransaction, ownerId: string, snapshot: LearningSnapshot): Promise<Afterwards[]> {
  const time = snapshot.updatedAt || Date.now()
  for (const event of snapshot.outbox ?? []) putEvent(transaction, ownerId, event, time)
  const [, days, runtime] = await Promise.all([
    Promise.all(Object.entries(snapshot.progress ?? {}).map(([key, entry]) => putProgress(transaction, ownerId, key, entry))),
    Promise.all(Object.entries(snapshot.activity ?? {}).map(([day, record]) => putDaily(transaction, ownerId, day, record))),
    snapshot.runtime && putRuntime(transaction, ownerId, snapshot.runtime, snapshot.updatedAt || snapshot.runtime.stateSavedAt || time),
  ])
  return runtime ? [...days, runtime] : days
}

/** The owner of a snapshot; fails when anything in it is another's. */
export function checkSnapshot(owner: unknown, { runtime, outbox = [] }: LearningSnapshot): string {
  const ownerId = ownerOf(owner)
  checkRuntime(ownerId, runtime)
  for (const event of outbox) checkEvent(ownerId, event)
  return ownerId
}

const changesOf = (snapshot: LearningSnapshot): Partial<StoreChanges> => ({
  progress: Object.keys(snapshot.progress ?? {}),
  days: Object.keys(snapshot.activity ?? {}),
  events: (snapshot.outbox ?? []).map(event => textOf(event.event_id)).filter(Boolean),
  runtime: Boolean(snapshot.runtime),
})

/** Adds to what the owner has; nothing is removed. */
export async function mergeSnapshot(owner: unknown, snapshot: LearningSnapshot): Promise<true> {
  const ownerId = checkSnapshot(owner, snapshot)
  return write(ownerId, ALL, changesOf(snapshot), transaction => putSnapshot(transaction, ownerId, snapshot))
}

/**
 * Puts the snapshot in the place of everything that the owner has: both happen, or neither. An answer that waits there and isn't among
 * `known` was given on another page a moment ago: nothing is replaced then, and the result names all such answers.
 */
export async function replaceOwner(
  owner: unknown,
  snapshot: LearningSnapshot,
  known?: ReadonlySet<string>,
  also?: (transaction: IDBTransaction) => void,
): Promise<string[]> {
  const ownerId = checkSnapshot(owner, snapshot)
  let unknown: string[] = []
  const done = await transact(ALL, 'readwrite', async transaction => {
    if (known) {
      const rows = await result<OutboxRow[]>(transaction.objectStore(STORES.outbox).index('ownerId').getAll(ownerId))
      unknown = collected(ownerId, [], [], rows).outbox.flatMap(({ event_id }) => (known.has(event_id) ? [] : [event_id]))
      if (unknown.length > 0) return null
    }
    const forget = await removeOwner(transaction, ownerId)
    also?.(transaction)
    return [forget, ...(await putSnapshot(transaction, ownerId, snapshot))]
  })
  if (!done) return unknown
  for (const afterwards of done) afterwards()
  tell(ownerId, { replaced: true })
  return []
}

/** `answer`: on the way of one, where little is written. */
export async function saveRuntime(owner: unknown, runtime: RuntimeSnapshot, updatedAt = Date.now(), answer = false): Promise<true> {
  const ownerId = ownerOf(owner)
  checkRuntime(ownerId, runtime)
  return write(ownerId, [STORES.runtime], { runtime: true }, async transaction => [
    await putRuntime(transaction, ownerId, runtime, updatedAt, answer),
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
    if (entry) putProgressRow(transaction, ownerId, key, entry, entry.updatedAt || Date.now())
    else transaction.objectStore(STORES.progress).delete(recordId(ownerId, key))
    return [await putRuntime(transaction, ownerId, runtime, Date.now())]
  })
}

/** Fails when an answer isn't whole, or anything in it is another owner's. */
export function checkAnswer(owner: unknown, { event, progressKey, progress, dailyDate, daily, runtime }: WebLearningTransaction) {
  const ownerId = ownerOf(owner)
  const [eventId, key, day] = [event?.event_id, progressKey, dailyDate].map(textOf)
  if (!eventId || !key || !day || !progress || !daily || !runtime) throw new Error('本地学习事务缺少必要数据')
  checkEvent(ownerId, event)
  checkRuntime(ownerId, runtime)
  return { ownerId, eventId, key, day }
}

/** Stores one answer with everything that it changes. */
export async function commitLearningAnswer(owner: unknown, answer: WebLearningTransaction): Promise<true> {
  const { ownerId, eventId, key, day } = checkAnswer(owner, answer)
  const { event, progress, daily, runtime } = answer
  const time = answer.updatedAt || Date.now()
  return write(ownerId, ALL, { progress: [key], days: [day], events: [eventId], runtime: true }, transaction => {
    putProgressRow(transaction, ownerId, key, progress, time)
    putEvent(transaction, ownerId, event, time)
    return Promise.all([putDaily(transaction, ownerId, day, daily, time), putRuntime(transaction, ownerId, runtime, time, true)])
  })
}

/** Removes answers from the outbox that the backend has. */
export async function markOutboxSynced(
  owner: unknown,
  eventIds: readonly string[],
  runtime: RuntimeSnapshot | null = null,
  updatedAt = Date.now(),
): Promise<true> {
  const ownerId = ownerOf(owner)
  checkRuntime(ownerId, runtime)
  const sent = [...new Set(eventIds.map(textOf))].filter(Boolean)
  if (!sent.length) return true
  const stores = runtime ? [STORES.outbox, STORES.runtime] : [STORES.outbox]
  return write(ownerId, stores, { sent, runtime: Boolean(runtime) }, async transaction => {
    for (const id of sent) transaction.objectStore(STORES.outbox).delete(recordId(ownerId, id))
    return runtime ? [await putRuntime(transaction, ownerId, runtime, updatedAt)] : []
  })
}

/** The backend couldn't be given these answers. A browser has nobody to tell. */
export async function noteUnsent(_owner: unknown, _eventIds: readonly string[]) {}

/** Removes rows that are kept elsewhere now. */
export async function removeRows(ownerId: string, keys: readonly string[], days: readonly string[]): Promise<void> {
  await transact([STORES.progress, STORES.daily], 'readwrite', async transaction => {
    for (const key of keys) transaction.objectStore(STORES.progress).delete(recordId(ownerId, key))
    for (const day of days) transaction.objectStore(STORES.daily).delete(recordId(ownerId, day))
  })
}

async function removeOwner(transaction: IDBTransaction, ownerId: string): Promise<Afterwards> {
  const failure = '本地学习记录清除失败'
  await Promise.all(
    [STORES.progress, STORES.daily, STORES.outbox].map(async name => {
      const store = transaction.objectStore(name)
      for (const key of await result(store.index('ownerId').getAllKeys(ownerId), failure)) store.delete(key)
    }),
  )
  deleteRuntime(transaction, ownerId)
  return () => {
    const prefix = recordId(ownerId, '')
    for (const id of [...knownDays.keys()]) if (id.startsWith(prefix)) knownDays.delete(id)
  }
}

/** Removes everything of the owner. */
export async function clearOwner(owner: unknown): Promise<true> {
  const ownerId = ownerOf(owner)
  return write(ownerId, ALL, { replaced: true }, async transaction => [await removeOwner(transaction, ownerId)])
}
