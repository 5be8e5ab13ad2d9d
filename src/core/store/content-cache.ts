import { browserDatabase } from './database.ts'

/** Books and their catalogue on the device: shown at once, refreshed from the backend when they are stale. */

export const SCHEMA = 1
export const CATALOG_TTL = 6 * 3_600_000
export const CONTENT_TTL = 7 * 86_400_000
/** After a failed refresh the next one waits this long. */
export const RETRY_DELAY = 60_000
const CLOCK_SKEW = 300_000

export interface PublicContentRecord<T = unknown> {
  cacheKey: string
  schemaVersion: number
  contentVersion: string | null
  /** 0 when unknown: the record is then never fresh. */
  cachedAt: number
  data: T
}

export interface LoadedContent<T> {
  record: PublicContentRecord<T>
  source: 'cache' | 'network'
  /** The newer record that is on its way. */
  refresh: Promise<PublicContentRecord<T>> | null
}

// The database

const STORES = { word_details: 'wordId', study_items: 'cacheKey', public_content: 'cacheKey' } as const
export type ContentStore = keyof typeof STORES

/** The database of study content. Most of it can be fetched again: nothing waits for the disk. */
export const contentDatabase = browserDatabase<ContentStore>({
  name: 'quillora_content_v6',
  version: 3,
  durability: 'default',
  upgrade(database) {
    for (const [store, keyPath] of Object.entries(STORES)) {
      if (!database.objectStoreNames.contains(store)) database.createObjectStore(store, { keyPath })
    }
  },
  texts: {
    missing: '本机没有内容库',
    unopened: '本地内容库打开失败',
    busy: '本地内容库正被其他页面使用',
    failed: '本机缓存清理失败',
  },
})

/** Runs `work` on one store and resolves with its request's result when the transaction has ended. Without a database, or when it fails: undefined. */
export async function withContentStore<T>(
  store: ContentStore,
  mode: IDBTransactionMode,
  work: (store: IDBObjectStore) => IDBRequest<T> | undefined,
): Promise<T | undefined> {
  try {
    const request = await contentDatabase([store], mode, async transaction => work(transaction.objectStore(store)))
    return request?.result
  } catch {
    return undefined
  }
}

// The policy

const records = new Map<string, PublicContentRecord>()
const refreshes = new Map<string, Promise<PublicContentRecord>>()
const retryAt = new Map<string, number>()
/** What was changed while a refresh was on its way: it may have been asked for before. */
const edits = new Map<string, ((data: unknown) => unknown)[]>()

/** Phrase books have one order, word books one for each sequence mode. */
export function bookKey(contentType: string, code: string, sequenceMode = 'smart'): string {
  const phrases = contentType === 'phrase'
  return `book:${phrases ? 'phrase' : 'word'}:${encodeURIComponent(code)}:${phrases ? 'source' : sequenceMode}`
}

interface Freshness {
  ttl?: number
  /** The backend's present version; without one only age decides. */
  version?: string | null
  now?: number
}

export function isFresh(
  record: Pick<PublicContentRecord, 'schemaVersion' | 'contentVersion' | 'cachedAt'> | null | undefined,
  { ttl = CONTENT_TTL, version = null, now = Date.now() }: Freshness = {},
): boolean {
  if (record?.schemaVersion !== SCHEMA || !record.cachedAt) return false
  const age = now - record.cachedAt
  return age < ttl && age >= -CLOCK_SKEW && (version === null || record.contentVersion === version)
}

export async function peek<T>(key: string): Promise<PublicContentRecord<T> | null> {
  const remembered = records.get(key) as PublicContentRecord<T> | undefined
  if (remembered) return remembered
  const stored = await withContentStore<PublicContentRecord<T>>('public_content', 'readonly', store => store.get(key))
  // A refresh may have brought a newer record during the read.
  const newer = records.get(key) as PublicContentRecord<T> | undefined
  if (newer) return newer
  if (stored?.schemaVersion !== SCHEMA || stored.data === null || stored.data === undefined) return null
  records.set(key, stored)
  return stored
}

/** Takes the place of the device's record. */
export function keep<T>(key: string, data: T, contentVersion: string | null = null, cachedAt = Date.now()): PublicContentRecord<T> {
  const record = { cacheKey: key, schemaVersion: SCHEMA, contentVersion, cachedAt, data }
  records.set(key, record)
  void withContentStore('public_content', 'readwrite', store => store.put(record))
  return record
}

/** Gives a key its first record; an existing one stays. */
export async function seed(key: string, data: unknown, options: { version?: string | null; cachedAt?: number } = {}): Promise<void> {
  if (!(await peek(key))) keep(key, data, options.version ?? null, options.cachedAt ?? 0)
}

/** Changes a record that is there, and the newer one that is on its way, which may have the change already. */
export async function changeContent<T>(key: string, edit: (data: T) => T): Promise<void> {
  if (refreshes.has(key)) edits.set(key, [...(edits.get(key) ?? []), edit as (data: unknown) => unknown])
  const record = await peek<T>(key)
  if (record) keep(key, edit(record.data), record.contentVersion, record.cachedAt)
}

/** The key of content that belongs to an account. */
export const ownedKey = (ownerId: string, name: string) => `account:${ownerId}:${name}`

/** Removes everything that belongs to an account. */
export async function forgetOwned(ownerId: string): Promise<void> {
  const first = ownedKey(ownerId, '')
  await withContentStore('public_content', 'readwrite', store => store.delete(IDBKeyRange.bound(first, `${first}\uffff`)))
}

export async function forget(key: string): Promise<void> {
  records.delete(key)
  await withContentStore('public_content', 'readwrite', store => store.delete(key))
}

function refresh<T>(key: string, loader: () => Promise<T>, version: string | null): Promise<PublicContentRecord<T>> {
  const running = refreshes.get(key) as Promise<PublicContentRecord<T>> | undefined
  if (running) return running
  const run = async () => {
    try {
      const data = await loader()
      if (data === null || data === undefined) throw new Error('词库数据为空')
      retryAt.delete(key)
      const edited = (edits.get(key) ?? []).reduce((now, edit) => edit(now), data as unknown) as T
      return keep(key, edited, version, Date.now())
    } catch (error) {
      retryAt.set(key, Date.now() + RETRY_DELAY)
      throw error
    } finally {
      refreshes.delete(key)
      edits.delete(key)
    }
  }
  const started = Promise.resolve().then(run)
  refreshes.set(key, started)
  // Who shows the cached record needn't wait for the new one.
  started.catch(() => {})
  return started
}

/** The device's record at once, with its refresh when it is stale; without a record the loader's answer. */
export async function load<T>(
  key: string,
  loader: () => Promise<T>,
  { ttl = CONTENT_TTL, version = null, force = false }: { ttl?: number; version?: string | null; force?: boolean } = {},
): Promise<LoadedContent<T>> {
  const record = await peek<T>(key)
  if (!record) return { record: await refresh(key, loader, version), source: 'network', refresh: null }
  const rests = !force && (isFresh(record, { ttl, version }) || (retryAt.get(key) ?? 0) > Date.now())
  return { record, source: 'cache', refresh: rests ? null : refresh(key, loader, version) }
}
