/** The database of all accounts' learning data in this browser, and the word between the pages that share it. */

/** What a page has written, told to the other pages. */
export interface StoreChanges {
  ownerId: string
  progress: string[]
  days: string[]
  events: string[]
  /** Event ids that are no longer in the outbox. */
  sent: string[]
  runtime: boolean
  /** The whole history has been replaced. */
  replaced: boolean
}

export const STORES = { progress: 'progress', daily: 'daily', outbox: 'learning_outbox', runtime: 'runtime' } as const
export type StoreName = (typeof STORES)[keyof typeof STORES]
export const ALL = Object.values(STORES)

export const webLearningStoreAvailable = () => typeof indexedDB !== 'undefined'

// The database

let database: Promise<IDBDatabase> | null = null

function open(): Promise<IDBDatabase> {
  if (!webLearningStoreAvailable()) return Promise.reject(new Error('当前浏览器不支持 IndexedDB，无法安全保存学习记录'))
  if (database) return database
  const forget = () => {
    if (database === opened) database = null
  }
  const opened: Promise<IDBDatabase> = new Promise<IDBDatabase>((resolve, reject) => {
    const unopened = (cause: unknown) => reject(new Error('本地学习记录数据库打开失败', { cause }))
    let request: IDBOpenDBRequest
    try {
      request = indexedDB.open('quillora_learning_v1', 1)
    } catch (error) {
      // The browser keeps nothing for this page.
      return unopened(error)
    }
    request.onupgradeneeded = () => {
      for (const name of ALL) {
        const exists = request.result.objectStoreNames.contains(name)
        const store = exists
          ? request.transaction!.objectStore(name)
          : request.result.createObjectStore(name, { keyPath: name === STORES.runtime ? 'ownerId' : 'recordId' })
        if (name !== STORES.runtime && !store.indexNames.contains('ownerId')) store.createIndex('ownerId', 'ownerId')
      }
    }
    request.onblocked = () => reject(new Error('本地学习记录正在被其他页面占用'))
    request.onerror = () => unopened(request.error)
    request.onsuccess = () => {
      const connection = request.result
      connection.onclose = forget
      connection.onversionchange = () => {
        forget()
        connection.close()
      }
      resolve(connection)
    }
  })
  database = opened
  opened.catch(forget)
  return opened
}

export const result = <T>(request: IDBRequest<T>, message = '本地学习记录读取失败') =>
  new Promise<T>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(new Error(message, { cause: request.error }))
  })

async function begin(stores: readonly StoreName[], mode: IDBTransactionMode) {
  // On disk before it counts as stored: a learner's answer outlives a dead battery.
  const options = mode === 'readwrite' ? ({ durability: 'strict' } as const) : undefined
  try {
    return (await open()).transaction(stores, mode, options)
  } catch (error) {
    if (!(error instanceof DOMException) || error.name !== 'InvalidStateError') throw error
    // The browser has closed the connection in the meantime.
    database = null
    return (await open()).transaction(stores, mode, options)
  }
}

/** What went wrong, as the learner is told. */
function failure(error: unknown) {
  const origin = error instanceof Error && !(error instanceof DOMException) ? error.cause : error
  if (origin instanceof DOMException && origin.name === 'QuotaExceededError') {
    return new Error('浏览器存储空间已满，请清理空间后重试', { cause: origin })
  }
  return error instanceof DOMException ? new Error('本地学习记录事务失败', { cause: error }) : error
}

/** Runs `step` in one transaction: when it fails, nothing of it is kept. */
export async function transact<T>(
  stores: readonly StoreName[],
  mode: IDBTransactionMode,
  step: (transaction: IDBTransaction) => Promise<T>,
): Promise<T> {
  const transaction = await begin(stores, mode)
  const ended = new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onabort = () => reject(transaction.error ?? new Error('本地学习记录事务已取消'))
  })
  ended.catch(() => {})
  try {
    const value = await step(transaction)
    await ended
    return value
  } catch (error) {
    try {
      transaction.abort()
    } catch {
      // It has ended already.
    }
    throw failure(error)
  }
}

// Other pages of this browser

let channel: BroadcastChannel | null = null
const listeners: ((changes: StoreChanges) => void)[] = []

/** Calls `listener` whenever another page has written. */
export function onOtherPageWrite(listener: (changes: StoreChanges) => void) {
  listeners.push(listener)
}

/** Hears the other pages from now on. */
export function connect() {
  if (channel || typeof BroadcastChannel === 'undefined') return
  channel = new BroadcastChannel('quillora_learning_v1')
  channel.onmessage = ({ data }: MessageEvent<StoreChanges>) => {
    for (const listener of listeners) listener(data)
  }
}

export function tell(ownerId: string, changes: Partial<StoreChanges>) {
  connect()
  channel?.postMessage({ ownerId, progress: [], days: [], events: [], sent: [], runtime: false, replaced: false, ...changes })
}
