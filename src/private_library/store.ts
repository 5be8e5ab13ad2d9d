import { cloud } from '../cloud/cloud.ts'
import { AppError } from '../cloud/errors.ts'
import type { SessionIdentity } from '../cloud/session.ts'
import { sha256Hex } from '../core/files/digest.ts'
import { updateSyncIndicator } from '../core/page/sync-line.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { browserDatabase, result } from '../core/store/database.ts'
import type { DataOf, Kind, KindOf, Kinds, LibraryRecord, OutboxEntry, RecordId, WordNote } from './records.ts'

/**
 * The private library on the device: its records, and the writes that the service hasn't got yet. The page knows most records by heart;
 * notes and documents are read when they are needed. What one page writes, the others hear.
 */

const STORES = ['records', 'outbox'] as const
type StoreName = (typeof STORES)[number]

const transact = browserDatabase<StoreName>({
  name: 'quillora-private-library-v1',
  version: 1,
  upgrade(database) {
    for (const name of STORES) database.createObjectStore(name, { keyPath: 'key' }).createIndex('owner', 'owner')
  },
  texts: {
    missing: '此设备无法保存离线同步记录',
    unopened: '离线同步记录保存失败',
    busy: '请关闭旧页面后重试',
    failed: '离线同步记录保存失败',
  },
})

const LAST = '\uffff'
/** The owner's keys from one id up to another. */
const keys = (owner: string, from = '', to = LAST) => IDBKeyRange.bound(`${owner}|${from}`, `${owner}|${to}`, false, true)
/** Of the records: all but notes and documents. */
const known = (owner: string) => [keys(owner, '', 'note:'), keys(owner, `note:${LAST}`, 'rich:'), keys(owner, `rich:${LAST}`)]
const isKnown = ({ id }: LibraryRecord) => !/^(note|rich):/.test(id)

// Whose library the page holds

/** Work for one account. After each wait it asks whether that account is still the page's. */
export interface LibraryRun {
  owner: string
  identity: SessionIdentity
  isCurrent(): boolean
  assertCurrent(): void
  /** Waits for a step; fails when the account has changed meanwhile. */
  after<T>(step: Promise<T>): Promise<T>
}

let loaded: { run: LibraryRun; done: Promise<void>; failed?: boolean } | null = null
const records = new Map<string, LibraryRecord>()
/** Each unsent write by its id. */
const unsent = new Map<string, Unsent>()
/** The book that every account has. */
export let systemBookId = ''

const resets: (() => void)[] = []
/** Runs `reset` whenever the library of another account or session is loaded. */
export function onLibraryReset(reset: () => void) {
  resets.push(reset)
}

function resetAccount() {
  loaded = null
  systemBookId = ''
  records.clear()
  unsent.clear()
  for (const reset of resets) reset()
}
onAccountSwitch(resetAccount)

const accountChanged = () => new AppError('账号已切换，请重新打开', { code: 'ACCOUNT_CHANGED' })

function begin(identity: SessionIdentity): LibraryRun {
  const run: LibraryRun = {
    owner: identity.userId,
    identity,
    isCurrent: () => loaded?.run === run && cloud.isSessionIdentityCurrent(identity),
    assertCurrent() {
      if (!run.isCurrent()) throw accountChanged()
    },
    async after(step) {
      try {
        return await step
      } finally {
        run.assertCurrent()
      }
    },
  }
  return run
}

/** The signed-in account's library, once the page has read it. */
export async function ready(): Promise<LibraryRun> {
  const identity = cloud.sessionIdentity()
  if (!identity.userId || !cloud.session?.access_token) throw new AppError('请先登录', { code: 'UNAUTHORIZED', status: 401 })
  if (!loaded?.run.isCurrent() || loaded.failed) {
    resetAccount()
    const run = begin(identity)
    const mine: NonNullable<typeof loaded> = { run, done: load(run) }
    loaded = mine
    mine.done.catch(() => {
      // Whoever asks next tries again.
      mine.failed = true
    })
  }
  const { run, done } = loaded!
  await run.after(done)
  return run
}

async function load(run: LibraryRun) {
  connect()
  const [book, [rows, writes]] = await Promise.all([
    systemBookOf(run.owner),
    transact(STORES, 'readonly', async transaction => {
      const store = transaction.objectStore('records')
      return Promise.all([
        Promise.all(known(run.owner).map(range => result<LibraryRecord[]>(store.getAll(range)))),
        result<OutboxEntry[]>(transaction.objectStore('outbox').getAll(keys(run.owner))),
      ])
    }),
  ])
  if (loaded?.run !== run) return
  systemBookId = book
  // What another page has told in the meantime is newer.
  for (const record of rows.flat()) if (!records.has(record.id)) records.set(record.id, record)
  for (const entry of writes) unsent.set(entry.id, unsentOf(entry))
  tellListeners([...records.values()], [])
}

async function systemBookOf(owner: string) {
  const hex = await sha256Hex(`quillora:personal-wordbook:default:${owner}`)
  return `${hex.slice(0, 8)}-${hex.slice(8, 12)}-5${hex.slice(13, 16)}-8${hex.slice(17, 20)}-${hex.slice(20, 32)}`
}

// What the page knows by heart

/** Whether the page has the signed-in account's records. Where it hasn't, it begins to read them, and tells its listeners. */
function here() {
  const owner = state.cloudProfile?.id
  if (!owner) return false
  if (!loaded && cloud.session?.access_token) ready().catch(error => console.warn('The private library was not read', error))
  return loaded?.run.owner === owner
}

export const recordOf = <Id extends RecordId>(id: Id) => (here() ? records.get(id) : undefined) as LibraryRecord<DataOf<Id>> | undefined

/** Every record of a kind; none of notes and documents. */
export function recordsOf<K extends Kind>(kind: K): LibraryRecord<Kinds[K]>[] {
  if (!here()) return []
  return [...records.values()].filter(({ id }) => id.startsWith(`${kind}:`)) as LibraryRecord<Kinds[K]>[]
}

/** Whether the service doesn't have this write yet. */
export const isUnsent = (operation: string) => unsent.has(operation)
/** The kind of record that a write changes, and whether it can be sent now. */
interface Unsent {
  kind: Kind
  sendable: boolean
}
const unsentOf = (entry: OutboxEntry): Unsent =>
  entry.kind ? { kind: 'rich', sendable: true } : { kind: kindOf(entry.recordId), sendable: !entry.noteConflict }
/** What of the account waits for the service. */
export const unsentWrites = (): Unsent[] => (here() ? [...unsent.values()] : [])

// Reading and writing

/** A record of any kind as the device has it. */
export async function stored<Id extends RecordId>(run: LibraryRun, id: Id): Promise<LibraryRecord<DataOf<Id>> | undefined> {
  return run.after(transact(['records'], 'readonly', store => result(store.objectStore('records').get(`${run.owner}|${id}`))))
}

/** All notes that the device has, with those that were emptied. */
export async function storedNotes(run: LibraryRun): Promise<LibraryRecord<WordNote>[]> {
  const notes = keys(run.owner, 'note:', `note:${LAST}`)
  return run.after(transact(['records'], 'readonly', store => result(store.objectStore('records').getAll(notes))))
}

/** A write as it waits now. */
export async function storedWrite<Entry extends OutboxEntry>(run: LibraryRun, { key }: Entry): Promise<Entry | undefined> {
  return run.after(transact(['outbox'], 'readonly', store => result(store.objectStore('outbox').get(key))))
}

/** Everything that waits, oldest first. */
export async function storedWrites(run: LibraryRun): Promise<OutboxEntry[]> {
  const entries = await run.after(
    transact(['outbox'], 'readonly', store => result<OutboxEntry[]>(store.objectStore('outbox').getAll(keys(run.owner)))),
  )
  return entries.sort(oldestFirst)
}

const oldestFirst = (a: OutboxEntry, b: OutboxEntry) => a.createdAt - b.createdAt || (a.id < b.id ? -1 : 1)

/** One transaction. What it reads is what every page of the browser has written so far. */
export interface Changes {
  record<Id extends RecordId>(id: Id): Promise<LibraryRecord<DataOf<Id>> | undefined>
  /** `waiting`: the newest unsent write that it shows, and what the service has. */
  put<Id extends RecordId>(id: Id, data: DataOf<Id>, waiting?: { operationId: string; confirmed?: DataOf<Id> } | null): void
  remove(id: RecordId): void
  /** The entry as it stands now. */
  entry<Entry extends OutboxEntry>(entry: Entry): Promise<Entry | undefined>
  /** What waits, oldest first; without the imports, which are large. */
  entries(): Promise<Extract<OutboxEntry, { kind?: undefined }>[]>
  queue(entry: OutboxEntry): void
  unqueue(entry: OutboxEntry): void
}

/** What a page has changed, told to the others. */
interface Told {
  owner: string
  records: LibraryRecord[]
  removed: string[]
  unsent: [id: string, write: Unsent | null][]
}

/** Changes records and what waits for the service together, or not at all. */
export async function changeRecords<T>(run: LibraryRun, step: (changes: Changes) => Promise<T>): Promise<T> {
  run.assertCurrent()
  const told: Told = { owner: run.owner, records: [], removed: [], unsent: [] }
  const value = await transact(STORES, 'readwrite', transaction => {
    const rows = transaction.objectStore('records')
    const outbox = transaction.objectStore('outbox')
    return step({
      record: id => result(rows.get(`${run.owner}|${id}`)),
      put(id, data, waiting) {
        const record: LibraryRecord = {
          key: `${run.owner}|${id}`,
          id,
          owner: run.owner,
          data,
          pendingOperationId: waiting?.operationId ?? null,
          ...(waiting?.confirmed && { confirmed: waiting.confirmed }),
          savedAt: Date.now(),
        }
        rows.put(record)
        told.records.push(record)
      },
      remove(id) {
        rows.delete(`${run.owner}|${id}`)
        told.removed.push(id)
      },
      entry: entry => result(outbox.get(entry.key)),
      async entries() {
        const found = await result(outbox.getAll(keys(run.owner, '', 'rich-import:')))
        return found.sort(oldestFirst)
      },
      queue(entry) {
        outbox.put(entry)
        told.unsent.push([entry.id, unsentOf(entry)])
      },
      unqueue(entry) {
        outbox.delete(entry.key)
        told.unsent.push([entry.id, null])
      },
    })
  })
  take(told)
  const large = told.records.filter(({ id }) => id.startsWith('rich:'))
  channel?.postMessage(large.length ? { ...told, records: told.records.filter(record => !large.includes(record)) } : told)
  run.assertCurrent()
  return value
}

/** The records as they are before something is read from the service. */
export const snapshot = (): ReadonlyMap<string, LibraryRecord> => new Map(records)

const same = (a: unknown, b: unknown) => JSON.stringify(a) === JSON.stringify(b)

/** Takes over rows of the service, except where a write waits or something has changed since `before`: then the rows are older. */
export async function keepRows(run: LibraryRun, before: ReadonlyMap<string, LibraryRecord>, rows: [RecordId, object][]) {
  const changed = rows.filter(([id, data]) => !same(records.get(id)?.data, data))
  if (changed.length === 0) return run.assertCurrent()
  await changeRecords(run, async changes => {
    for (const [id, data] of changed) {
      const present = await changes.record(id)
      const [then, now] = [before.get(id), present]
      if (now?.pendingOperationId || now?.savedAt !== then?.savedAt || then?.pendingOperationId) continue
      changes.put(id, data as never)
    }
  })
}

/** Removes the records whose id begins so. */
export async function removeRecords(run: LibraryRun, prefix: `${Kind}:`) {
  run.assertCurrent()
  await run.after(
    transact(['records'], 'readwrite', async transaction => {
      transaction.objectStore('records').delete(keys(run.owner, prefix, prefix + LAST))
    }),
  )
}

/** Removes everything of an account from the device. */
export async function clearAccountLocalData(owner: string): Promise<void> {
  if (loaded?.run.owner === owner) resetAccount()
  await transact(STORES, 'readwrite', async transaction => {
    for (const name of STORES) transaction.objectStore(name).delete(keys(owner))
  })
}

// Who hears of it

let channel: BroadcastChannel | null = null

function connect() {
  if (channel || typeof BroadcastChannel === 'undefined') return
  channel = new BroadcastChannel('quillora-private-library-v1')
  channel.onmessage = ({ data }: MessageEvent<Told>) => take(data)
}

function take({ owner, records: changed, removed, unsent: writes }: Told) {
  if (loaded?.run.owner !== owner) return
  for (const record of changed) if (isKnown(record)) records.set(record.id, record)
  for (const id of removed) records.delete(id)
  for (const [id, write] of writes) {
    if (write) unsent.set(id, write)
    else unsent.delete(id)
  }
  tellListeners(changed, removed)
}

type Listener = (changed: LibraryRecord[]) => void
const listeners: { kind: Kind; listener: Listener }[] = []

/**
 * Calls `listener` with the records of a kind that this page or another one has changed, and with all when they have been read. None:
 * some were only removed.
 */
export function onLibraryChange<K extends Kind>(kind: K, listener: (changed: LibraryRecord<Kinds[K]>[]) => void) {
  listeners.push({ kind, listener: listener as Listener })
}

export const kindOf = <Id extends string>(id: Id) => id.split(':', 1)[0] as KindOf<Id>

function tellListeners(changed: LibraryRecord[], removed: string[]) {
  updateSyncIndicator()
  for (const { kind, listener } of listeners) {
    const mine = changed.filter(({ id }) => kindOf(id) === kind)
    if (mine.length === 0 && !removed.some(id => kindOf(id) === kind)) continue
    try {
      listener(mine)
    } catch (error) {
      // No screen may get in the way of what is stored and sent.
      console.warn('The private library was not shown', error)
    }
  }
}
