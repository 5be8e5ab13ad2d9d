import { inTime, STORAGE_REFUSED } from '../failure.ts'

/** What the learner is told when a database fails. */
interface Texts {
  /** The browser has none. */
  missing: string
  unopened: string
  /** Another page holds an older version of it. */
  busy: string
  failed: string
}

interface Settings {
  name: string
  version: number
  /** By default what is stored is on disk: what a learner has done outlives a dead battery. */
  durability?: IDBTransactionDurability
  /** Makes the stores and indexes that are missing. */
  upgrade(database: IDBDatabase, transaction: IDBTransaction): void
  texts: Texts
}

export const result = <T>(request: IDBRequest<T>, message = '本地记录读取失败') =>
  new Promise<T>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(new Error(message, { cause: request.error }))
  })

/** What browsers answer that keep nothing for the page. Older ones of Firefox have the second for private windows, Chromium tells it in the message. */
const isRefusal = (error: unknown) =>
  error instanceof DOMException &&
  (['SecurityError', 'InvalidStateError'].includes(error.name) || error.message.includes('denied permission'))

/** There is no room left. A Chromium that finds the device full while it writes tells it in the message alone. */
export const isFull = (error: unknown) =>
  error instanceof DOMException && (error.name === 'QuotaExceededError' || error.message.includes('NO_SPACE'))
const STORAGE_FULL = '浏览器存储空间已满，请清理空间后重试'

/** A browser that hasn't opened a database by then won't until it is started again. */
const PATIENCE_MS = 10_000
/** Once it has kept silent, nobody waits that long again. */
const SILENT_MS = 1000
let silent = false

/** The database, or a failure with this message when the browser doesn't answer. */
async function openedInTime(opening: Promise<IDBDatabase>, message: string): Promise<IDBDatabase> {
  let [waits, late] = [true, false]
  opening.then(
    database => {
      waits = silent = false
      // Whoever wanted it has given up.
      if (late) database.close()
    },
    () => {
      waits = false
    },
  )
  try {
    return await inTime(() => opening, silent ? SILENT_MS : PATIENCE_MS, message)
  } catch (error) {
    if (waits) late = silent = true
    throw error
  }
}

function abort(transaction: IDBTransaction) {
  try {
    transaction.abort()
  } catch {
    // It has ended already.
  }
}

/**
 * Safari and Firefox keep a page that is left, for the way back, and with it what this page has begun in a database. In Safari every other
 * page would wait for that without end, in Firefox the page itself, once it is back. So it ends with the page, and nothing new begins until
 * then. Only Chromium sees to that itself.
 */
const keepsTransactions = globalThis.navigator?.vendor !== 'Google Inc.' && typeof document !== 'undefined'
const running = new Set<IDBTransaction>()
let back: Promise<unknown> | null = null
if (keepsTransactions) {
  addEventListener('pagehide', ({ persisted }) => {
    if (!persisted) return
    back = new Promise(resolve => addEventListener('pageshow', resolve, { once: true }))
    for (const transaction of running) abort(transaction)
  })
}

/** Every transaction begins here. What a page does when it is hidden comes after its last moment. */
async function beginWithPage(begin: () => IDBTransaction): Promise<IDBTransaction> {
  await back
  const transaction = begin()
  if (!keepsTransactions) return transaction
  running.add(transaction)
  for (const end of ['complete', 'abort']) transaction.addEventListener(end, () => running.delete(transaction))
  return transaction
}

/** A database of this browser. Its one connection is opened when it is first needed, and again after the browser has closed it. */
export function browserDatabase<StoreName extends string>({ name, version, durability = 'strict', upgrade, texts }: Settings) {
  let connection: Promise<IDBDatabase> | null = null

  function open(): Promise<IDBDatabase> {
    if (!('indexedDB' in globalThis)) return Promise.reject(new Error(texts.missing))
    if (connection) return connection
    const forget = () => {
      if (connection === opened) connection = null
    }
    const opening = new Promise<IDBDatabase>((resolve, reject) => {
      const unopened = (cause: unknown) => {
        reject(new Error(isRefusal(cause) ? STORAGE_REFUSED : isFull(cause) ? STORAGE_FULL : texts.unopened, { cause }))
      }
      let request: IDBOpenDBRequest
      try {
        request = indexedDB.open(name, version)
      } catch (error) {
        return unopened(error)
      }
      request.onupgradeneeded = () => upgrade(request.result, request.transaction!)
      request.onblocked = () => reject(new Error(texts.busy))
      request.onerror = () => unopened(request.error)
      request.onsuccess = () => {
        const database = request.result
        database.onclose = forget
        database.onversionchange = () => {
          forget()
          database.close()
        }
        resolve(database)
      }
    })
    const opened = openedInTime(opening, texts.unopened)
    connection = opened
    opened.catch(forget)
    return opened
  }

  async function begin(stores: readonly StoreName[], mode: IDBTransactionMode) {
    const options = mode === 'readwrite' ? { durability } : undefined
    const start = async () => {
      const database = await open()
      return beginWithPage(() => database.transaction(stores, mode, options))
    }
    try {
      return await start()
    } catch (error) {
      if (!(error instanceof DOMException) || error.name !== 'InvalidStateError') throw error
      // The browser has closed the connection in the meantime.
      connection = null
      return start()
    }
  }

  /** What went wrong, as the learner is told. */
  function failure(error: unknown) {
    const origin = error instanceof Error && !(error instanceof DOMException) ? error.cause : error
    if (isFull(origin)) return new Error(STORAGE_FULL, { cause: origin })
    return error instanceof DOMException ? new Error(texts.failed, { cause: error }) : error
  }

  /** Runs `step` in one transaction: when it fails, nothing of it is kept. */
  return async function transact<T>(
    stores: readonly StoreName[],
    mode: IDBTransactionMode,
    step: (transaction: IDBTransaction) => Promise<T>,
  ): Promise<T> {
    const transaction = await begin(stores, mode)
    const ended = new Promise<void>((resolve, reject) => {
      transaction.oncomplete = () => resolve()
      transaction.onabort = () => reject(transaction.error ?? new Error(texts.failed))
    })
    ended.catch(() => {})
    try {
      const value = await step(transaction)
      await ended
      return value
    } catch (error) {
      abort(transaction)
      // Without room the whole transaction ends, and what was asked in it only tells that.
      throw failure(isFull(transaction.error) ? transaction.error : error)
    }
  }
}
