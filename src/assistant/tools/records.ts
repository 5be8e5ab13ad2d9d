/*
 * Keeps JSON copies of assistant records in one IndexedDB object store and reads, replaces or
 * deletes them by string key. Callers build a key with `recordKey` and pass it to `get`, `put` or
 * `remove`. Those three take the key as it is, so the account prefix is what separates owners, and
 * `clearOwner` relies on it to find a whole account's records.
 */
import { AppError } from '../../cloud/errors.ts'
import { browserDatabase, result } from '../../core/store/database.ts'
import type { ToolContext } from './tool.ts'

/** What the assistant's tools keep on the device: drafts, the progress of long work, receipts of writes. Each record belongs to one account. */
type Kind = 'draft' | 'generation' | 'assignment' | 'note-append' | 'wordbook-workflow' | `workflow:${string}` | 'translation'

const transact = browserDatabase<'records'>({
  name: 'quillora_ai_assistant_tools_v1',
  version: 1,
  upgrade(database) {
    database.createObjectStore('records')
  },
  texts: {
    missing: 'AI任务草稿暂时无法读取',
    unopened: 'AI任务草稿暂时无法读取',
    busy: 'AI任务草稿暂时无法读取',
    failed: 'AI任务草稿保存失败',
  },
})

/**
 * User `u1` with kind `draft` and id `7` gives `u1|draft:7`. The part up to `|` must stay in step
 * with the range in `clearOwner`.
 */
export const recordKey = ({ identity }: Pick<ToolContext, 'identity'>, kind: Kind, id: string) => `${identity.userId}|${kind}:${id}`

export const get = <Value>(key: string): Promise<Value | undefined> =>
  transact(['records'], 'readonly', transaction => result(transaction.objectStore('records').get(key), 'AI任务草稿读取失败'))

export async function put(key: string, value: object): Promise<void> {
  // The round trip drops undefined fields and turns dates into strings; a circular value throws
  // here, before any transaction starts.
  const copy: unknown = JSON.parse(JSON.stringify(value))
  await transact(['records'], 'readwrite', transaction => result(transaction.objectStore('records').put(copy, key), 'AI任务草稿保存失败'))
}

export const remove = (key: string): Promise<void> =>
  transact(['records'], 'readwrite', transaction => result(transaction.objectStore('records').delete(key), 'AI任务草稿保存失败'))

/** Removes the account's records and tells how many there were. */
export async function clearOwner(ownerId: string): Promise<number> {
  if (!ownerId) throw new AppError('清理任务资料须指定账号', { code: 'INVALID_ARGUMENTS' })
  return transact(['records'], 'readwrite', async transaction => {
    const records = transaction.objectStore('records')
    // `}` is the character behind `|`.
    const own = IDBKeyRange.bound(`${ownerId}|`, `${ownerId}}`, false, true)
    // Counted first, in the same transaction, because an IndexedDB delete doesn't report how many
    // records it removed.
    const count = await result(records.count(own), '助手本机资料清理失败')
    await result(records.delete(own), '助手本机资料清理失败')
    return count
  })
}
