import { browserDatabase } from './database.ts'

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

export const webLearningStoreAvailable = () => 'indexedDB' in globalThis

export const transact = browserDatabase<StoreName>({
  name: 'quillora_learning_v1',
  version: 1,
  upgrade(database, transaction) {
    for (const name of ALL) {
      const store = database.objectStoreNames.contains(name)
        ? transaction.objectStore(name)
        : database.createObjectStore(name, { keyPath: name === STORES.runtime ? 'ownerId' : 'recordId' })
      if (name !== STORES.runtime && !store.indexNames.contains('ownerId')) store.createIndex('ownerId', 'ownerId')
    }
  },
  texts: {
    missing: '当前浏览器不支持 IndexedDB，无法安全保存学习记录',
    unopened: '本地学习记录数据库打开失败',
    busy: '本地学习记录正在被其他页面占用',
    failed: '本地学习记录事务失败',
  },
})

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
