import { AppError } from '../../cloud/errors.ts'
import { sha256Hex } from '../../core/files/digest.ts'
import { browserDatabase, result } from '../../core/store/database.ts'
import { wordKey } from '../../engine/meaning.ts'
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

export const recordKey = ({ identity }: Pick<ToolContext, 'identity'>, kind: Kind, id: string) => `${identity.userId}|${kind}:${id}`

export const get = <Value>(key: string): Promise<Value | undefined> =>
  transact(['records'], 'readonly', transaction => result(transaction.objectStore('records').get(key), 'AI任务草稿读取失败'))

export async function put(key: string, value: object): Promise<void> {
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
    const count = await result(records.count(own), '助手本机资料清理失败')
    await result(records.delete(own), '助手本机资料清理失败')
    return count
  })
}

const asText = (value: unknown) => (typeof value === 'string' ? value : (JSON.stringify(value) ?? ''))

/** The same id for the same values, on every device and at every attempt: the backend recognises a repeated step by it. */
export async function stableId(...values: unknown[]): Promise<string> {
  const digits = await sha256Hex(values.map(asText).join('\u0001'))
  return `${digits.slice(0, 8)}-${digits.slice(8, 12)}-5${digits.slice(13, 16)}-a${digits.slice(17, 20)}-${digits.slice(20, 32)}`
}

/** The date in China, `2026-12-31`. Study days begin later; this is the calendar's. */
export const calendarDay = (moment: number | Date = Date.now()) =>
  new Date(moment).toLocaleDateString('sv-SE', { timeZone: 'Asia/Shanghai' })

/** The text, when it is a date that exists. */
export function dateKey(value: string, label: string): string {
  const date = /^\d{4}-\d\d-\d\d$/.test(value) ? new Date(`${value}T00:00:00Z`) : null
  if (!date || Number.isNaN(date.getTime()) || !date.toISOString().startsWith(value)) {
    throw new AppError(`${label}日期无效`, { code: 'INVALID_ARGUMENTS' })
  }
  return value
}

/** A text as names, addresses and words are compared. */
export const normalize = (value: unknown) => wordKey(String(value ?? ''))

const PARTS_OF_SPEECH: Record<string, string> = Object.fromEntries(
  [
    ['verb', 'v', 'vt', 'vi', 'verb', '动词'],
    ['noun', 'n', 'noun', '名词'],
    ['adjective', 'adj', 'adjective', '形容词'],
    ['adverb', 'adv', 'adverb', '副词'],
  ].flatMap(([key, ...labels]) => labels.map(label => [label, key])),
)

/** A part of speech as it is compared. */
export function posKey(value: unknown): string {
  const label = normalize(value).replaceAll('.', '')
  return Object.hasOwn(PARTS_OF_SPEECH, label) ? PARTS_OF_SPEECH[label] : label
}
