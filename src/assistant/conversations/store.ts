import { AppError } from '../../cloud/errors.ts'
import { browserDatabase, isFull, result } from '../../core/store/database.ts'
import type { Attachment } from '../tools/tool.ts'
import type { CallReceipt, ChatMessage } from './parts.ts'
import type { TaskFields, TaskStatus } from './run.ts'
import { conversationTitle } from './texts.ts'

/** The conversations of all accounts on this device, with the folders that they stand in. Nothing of it leaves the device. */

/** A conversation as it is kept. */
export interface TaskRecord extends TaskFields {
  schemaVersion: 1
  /** Another one with every change, so that a page knows whether another page has changed the conversation. */
  revision: string
  receipts: [string, CallReceipt][]
  pendingIds: string[]
  usageOperations: string[]
  attachments: Attachment[]
}

/** A line of the list of conversations. What the user sets here holds, whatever the conversation's own record says. */
export interface HistoryEntry {
  id: string
  ownerId: string
  title: string
  status: TaskStatus
  startedAt: number
  updatedAt: number
  completionVersion: number
  readCompletionVersion: number
  unread: boolean
  pinned: boolean
  /** 1 when it is pinned: the first key of the order. */
  pinOrder: number
  folderId: string
  customTitle: boolean
}

export interface Folder {
  id: string
  ownerId: string
  title: string
  pinned: boolean
  pinOrder: number
  startedAt: number
  updatedAt: number
}

/** The last item of a page; the next page begins behind it. */
export type Cursor = Pick<HistoryEntry, 'pinOrder' | 'updatedAt' | 'id'>
export interface Page<Item> {
  items: Item[]
  nextCursor: Cursor | null
}
export interface PageRequest {
  limit?: number
  cursor?: Cursor | null
}
/** A text: the conversations of this folder, the empty one for those in none. */
export type HistoryRequest = PageRequest & { folderId?: string }

/** The conversation that a start brings back. */
interface Pointer {
  schemaVersion: 2
  ownerId: string
  activeTaskId: string | null
}

const count = (value: unknown) => Math.max(0, Math.trunc(Number(value)) || 0)

/** The line of a conversation; that of a line is the line itself. */
export function historyMetadata(record: Partial<TaskFields> & { chat?: readonly ChatMessage[] }): HistoryEntry {
  const startedAt = Number(record.startedAt) || 0
  const status = record.status || 'paused'
  const completionVersion = count(record.completionVersion)
  const readCompletionVersion = count(record.readCompletionVersion)
  const pinned = record.pinned === true
  return {
    id: String(record.id),
    ownerId: String(record.ownerId),
    title: record.title || conversationTitle(record.chat?.find(({ role }) => role === 'user')?.content),
    status,
    startedAt,
    updatedAt: Number(record.updatedAt) || startedAt,
    completionVersion,
    readCompletionVersion,
    unread: status === 'completed' && completionVersion > readCompletionVersion,
    pinned,
    pinOrder: pinned ? 1 : 0,
    folderId: record.folderId ?? '',
    customTitle: record.customTitle === true,
  }
}

// The database

const TASKS = 'tasks'
const HISTORY = 'history'
const INDEX = 'history_index'
const FOLDERS = 'folders'
type StoreName = typeof TASKS | typeof HISTORY | typeof INDEX | typeof FOLDERS

const BY_CHANGE = ['pinOrder', 'updatedAt', 'id']

const run = browserDatabase<StoreName>({
  name: 'quillora-assistant-tasks-v1',
  version: 3,
  upgrade(database, transaction) {
    const store = (name: StoreName) =>
      database.objectStoreNames.contains(name) ? transaction.objectStore(name) : database.createObjectStore(name)
    const index = (of: IDBObjectStore, name: string, keys: string[]) => {
      if (!of.indexNames.contains(name)) of.createIndex(name, keys)
    }
    const [tasks, history, entries, folders] = [TASKS, HISTORY, INDEX, FOLDERS].map(name => store(name as StoreName))
    index(entries, 'owner_updated', ['ownerId', 'updatedAt', 'id'])
    index(entries, 'owner_pin_updated', ['ownerId', ...BY_CHANGE])
    index(entries, 'owner_folder_pin_updated', ['ownerId', 'folderId', ...BY_CHANGE])
    index(folders, 'owner_pin_updated', ['ownerId', ...BY_CHANGE])
    // Lines of an older form lack what the order needs.
    each(entries.openCursor(), row => row.update(historyMetadata(row.value)))
    // An account's one conversation once stood where the pointer to it stands now.
    each(tasks.openCursor(), row => {
      const record = row.value
      if (record?.schemaVersion !== 1 || record.ownerId !== row.key || !record.id || !Array.isArray(record.receipts)) return
      history.put(record, [record.ownerId, record.id])
      entries.put(historyMetadata(record), [record.ownerId, record.id])
      row.update(pointer(record.ownerId, record.id))
    })
  },
  texts: {
    missing: '任务恢复数据暂时无法读取',
    unopened: '任务恢复数据暂时无法读取',
    busy: '任务恢复数据暂时无法读取',
    failed: '任务恢复数据保存失败，请重试',
  },
})

const pointer = (ownerId: string, activeTaskId: string | null): Pointer => ({ schemaVersion: 2, ownerId, activeTaskId })

function each(request: IDBRequest<IDBCursorWithValue | null>, step: (row: IDBCursorWithValue) => void) {
  request.onsuccess = () => {
    const row = request.result
    if (!row) return
    step(row)
    row.continue()
  }
}

export const CHECKPOINT_FAILED = 'ASSISTANT_CHECKPOINT_FAILED'
/** The status of a failure that freeing space would mend. */
export const STORAGE_FULL = 507

async function transact<T>(stores: StoreName[], mode: IDBTransactionMode, step: (transaction: IDBTransaction) => Promise<T>): Promise<T> {
  try {
    return await run(stores, mode, step)
  } catch (error) {
    if (error instanceof AppError) throw error
    const { message, cause } = error as Error
    throw new AppError(message, { code: CHECKPOINT_FAILED, status: isFull(cause) ? STORAGE_FULL : undefined })
  }
}

const read = <T>(transaction: IDBTransaction, store: StoreName, key: IDBValidKey): Promise<T | undefined> =>
  result(transaction.objectStore(store).get(key), '任务恢复数据暂时无法读取')
const write = (transaction: IDBTransaction, store: StoreName, key: IDBValidKey, value: unknown) =>
  result(transaction.objectStore(store).put(value, key), '任务恢复数据保存失败，请重试')
const erase = (transaction: IDBTransaction, store: StoreName, key: IDBValidKey | IDBKeyRange) =>
  result(transaction.objectStore(store).delete(key), '任务恢复数据保存失败，请重试')

// Conversations

async function merged(transaction: IDBTransaction, ownerId: string, id: string): Promise<TaskRecord | null> {
  const [record, entry] = await Promise.all([
    read<TaskRecord>(transaction, HISTORY, [ownerId, id]),
    read<HistoryEntry>(transaction, INDEX, [ownerId, id]),
  ])
  if (!record) return null
  const attachments = await Promise.all(
    (record.attachments ?? []).map(async attachment => {
      const file = await read<Blob>(transaction, HISTORY, [ownerId, id, attachment.id])
      return file ? { ...attachment, file } : attachment
    }),
  )
  const readCompletionVersion = Math.max(count(record.readCompletionVersion), count(entry?.readCompletionVersion))
  return { ...record, ...entry, attachments, readCompletionVersion }
}

/** Keeps the files beside their conversation, each once: they are large and never change, and the conversation is written at every step. */
async function writeFiles(transaction: IDBTransaction, task: string[], attachments: readonly Attachment[]) {
  const beside = IDBKeyRange.bound([...task, ''], [...task, []])
  const kept = (await result(transaction.objectStore(HISTORY).getAllKeys(beside))) as string[][]
  const isKept = ({ id }: Attachment) => kept.some(([, , name]) => name === id)
  await Promise.all([
    ...attachments.map(each => each.file && !isKept(each) && write(transaction, HISTORY, [...task, each.id], each.file)),
    ...kept.map(key => !attachments.some(({ id }) => id === key[2]) && erase(transaction, HISTORY, key)),
  ])
}

export const getTask = (ownerId: string, id: string) =>
  transact([HISTORY, INDEX], 'readonly', transaction => merged(transaction, ownerId, id))

/** The conversation that the account had open. */
export const get = (ownerId: string) =>
  transact([TASKS, HISTORY, INDEX], 'readonly', async transaction => {
    const active = (await read<Pointer>(transaction, TASKS, ownerId))?.activeTaskId
    return active ? merged(transaction, ownerId, active) : null
  })

const withoutFiles = (attachments: readonly Attachment[]) => attachments.map(({ file, ...attachment }) => attachment)

interface PutOptions {
  /** Also the one that a start brings back. */
  activate?: boolean
  /** The revision that the caller has seen. If the kept one is another, or gone, nothing is written. */
  since?: string
}

/** Keeps a conversation. False: another page has changed or deleted it since the caller read it. */
export async function put(ownerId: string, record: TaskRecord, options?: PutOptions): Promise<boolean> {
  try {
    return await putWhole(ownerId, record, options)
  } catch (error) {
    if ((error as AppError).status === STORAGE_FULL || !record.attachments.some(({ file }) => file)) throw error
    // Safari stores no files in a private window. What was read from them stands in the conversation.
    return putWhole(ownerId, { ...record, attachments: withoutFiles(record.attachments) }, options)
  }
}

async function putWhole(ownerId: string, record: TaskRecord, { activate = true, since }: PutOptions = {}): Promise<boolean> {
  const { id } = record
  if (record.ownerId !== ownerId || !id) throw new AppError('会话账号不匹配', { code: 'ASSISTANT_STALE_ACCOUNT' })
  return transact([TASKS, HISTORY, INDEX, FOLDERS], 'readwrite', async transaction => {
    const key = [ownerId, id]
    const [kept, entry] = await Promise.all([read<TaskRecord>(transaction, HISTORY, key), read<HistoryEntry>(transaction, INDEX, key)])
    if (kept?.revision !== since) return false
    const folderId = entry?.folderId ?? ((await read(transaction, FOLDERS, [ownerId, record.folderId])) ? record.folderId : '')
    const line = historyMetadata({
      ...record,
      folderId,
      pinned: entry ? entry.pinned : record.pinned,
      customTitle: entry ? entry.customTitle : record.customTitle,
      title: entry?.customTitle ? entry.title : record.title,
      readCompletionVersion: Math.max(count(record.readCompletionVersion), count(entry?.readCompletionVersion)),
    })
    // Before all others: where Safari refuses files while other writes are under way, its database never answers again.
    await writeFiles(transaction, key, record.attachments)
    await Promise.all([
      write(transaction, HISTORY, key, { ...record, attachments: withoutFiles(record.attachments) }),
      write(transaction, INDEX, key, line),
      activate && write(transaction, TASKS, ownerId, pointer(ownerId, id)),
    ])
    return true
  })
}

/** Which conversation a start brings back; null: none. */
export const setActive = (ownerId: string, id: string | null) =>
  transact([TASKS], 'readwrite', transaction => write(transaction, TASKS, ownerId, pointer(ownerId, id)))

/** The user has seen how the conversation was completed. False when it has gone on since. */
export const markRead = (ownerId: string, id: string, version: number) =>
  transact([INDEX], 'readwrite', async transaction => {
    const entry = await read<HistoryEntry>(transaction, INDEX, [ownerId, id])
    if (entry?.status !== 'completed' || entry.completionVersion !== version) return false
    await write(transaction, INDEX, [ownerId, id], historyMetadata({ ...entry, readCompletionVersion: version }))
    return true
  })

export type HistoryPatch = Partial<Pick<HistoryEntry, 'title' | 'customTitle' | 'pinned' | 'folderId' | 'updatedAt'>>

/** Names, pins or moves a conversation. Null when it or the folder is gone. */
export const updateHistory = (ownerId: string, id: string, patch: HistoryPatch) =>
  transact([INDEX, FOLDERS], 'readwrite', async transaction => {
    const entry = await read<HistoryEntry>(transaction, INDEX, [ownerId, id])
    if (!entry || (patch.folderId && !(await read(transaction, FOLDERS, [ownerId, patch.folderId])))) return null
    const changed = historyMetadata({ ...entry, ...patch })
    await write(transaction, INDEX, [ownerId, id], changed)
    return changed
  })

/** False when there is none. */
export const deleteHistory = (ownerId: string, id: string) =>
  transact([TASKS, HISTORY, INDEX], 'readwrite', async transaction => {
    const key = [ownerId, id]
    if (!(await read(transaction, INDEX, key))) return false
    await Promise.all([erase(transaction, HISTORY, IDBKeyRange.bound(key, [...key, []])), erase(transaction, INDEX, key)])
    if ((await read<Pointer>(transaction, TASKS, ownerId))?.activeTaskId === id) {
      await write(transaction, TASKS, ownerId, pointer(ownerId, null))
    }
    return true
  })

// Pages: pinned first, then the last change

/** The entries whose index keys begin with `scope`, the last one first. */
async function page<Item extends Cursor>(index: IDBIndex, scope: string[], { limit, cursor }: PageRequest): Promise<Page<Item>> {
  const size = Math.min(40, Math.max(1, Math.trunc(Number(limit)) || 20))
  const valid = cursor && Number.isFinite(cursor.updatedAt) && typeof cursor.id === 'string'
  const end = valid ? [...scope, cursor.pinOrder || 0, cursor.updatedAt, cursor.id] : [...scope, 1, Number.MAX_SAFE_INTEGER, []]
  const range = IDBKeyRange.bound([...scope, 0, 0], end, false, true)
  const items = await new Promise<Item[]>((resolve, reject) => {
    const found: Item[] = []
    const request = index.openCursor(range, 'prev')
    request.onerror = () => reject(request.error)
    request.onsuccess = () => {
      const row = request.result
      if (row) found.push(row.value)
      if (!row || found.length > size) resolve(found)
      else row.continue()
    }
  })
  const shown = items.slice(0, size)
  const { pinOrder, updatedAt, id } = shown.at(-1) ?? ({} as Cursor)
  return { items: shown, nextCursor: items.length > size ? { pinOrder, updatedAt, id } : null }
}

export const list = (ownerId: string, { folderId, ...request }: HistoryRequest = {}): Promise<Page<HistoryEntry>> =>
  transact([INDEX], 'readonly', transaction => {
    const entries = transaction.objectStore(INDEX)
    return typeof folderId === 'string'
      ? page(entries.index('owner_folder_pin_updated'), [ownerId, folderId], request)
      : page(entries.index('owner_pin_updated'), [ownerId], request)
  })

// Folders

export const listFolders = (ownerId: string, request: PageRequest = {}): Promise<Page<Folder>> =>
  transact([FOLDERS], 'readonly', transaction => page(transaction.objectStore(FOLDERS).index('owner_pin_updated'), [ownerId], request))

/** Changes a folder, or makes a new one. Null when the one to change is gone. */
export const putFolder = (ownerId: string, folder: Partial<Folder> & Pick<Folder, 'id'>, { create = false } = {}) =>
  transact([FOLDERS], 'readwrite', async transaction => {
    const key = [ownerId, folder.id]
    const kept = await read<Folder>(transaction, FOLDERS, key)
    if (!kept && !create) return null
    const changed = { ...kept, ...folder, ownerId } as Folder
    changed.pinOrder = changed.pinned ? 1 : 0
    await write(transaction, FOLDERS, key, changed)
    return changed
  })

/** Its conversations stay, in no folder. False when there is no such folder. */
export const deleteFolder = (ownerId: string, id: string) =>
  transact([FOLDERS, INDEX], 'readwrite', async transaction => {
    if (!(await read(transaction, FOLDERS, [ownerId, id]))) return false
    const entries = transaction.objectStore(INDEX)
    const inside = IDBKeyRange.bound([ownerId, id], [ownerId, id, []])
    const lines: HistoryEntry[] = await result(entries.index('owner_folder_pin_updated').getAll(inside))
    await Promise.all([
      ...lines.map(line => write(transaction, INDEX, [ownerId, line.id], historyMetadata({ ...line, folderId: '' }))),
      erase(transaction, FOLDERS, [ownerId, id]),
    ])
    return true
  })

/** Removes all that is kept of an account. */
export const remove = (ownerId: string) =>
  transact([TASKS, HISTORY, INDEX, FOLDERS], 'readwrite', async transaction => {
    const own = IDBKeyRange.bound([ownerId], [ownerId, []])
    await Promise.all([
      erase(transaction, TASKS, ownerId),
      ...[HISTORY, INDEX, FOLDERS].map(name => erase(transaction, name as StoreName, own)),
    ])
  })
