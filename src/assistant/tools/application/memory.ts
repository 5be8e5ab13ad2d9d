import { onAccountSwitch, signedInId } from '../../../core/state.ts'
import { keepText } from '../../../core/store/kept-texts.ts'
import { ownerKey } from '../../../core/store/persist.ts'
import type { QuestionDirection } from '../../../engine/types.ts'
import { enumeration, object, text } from '../schema.ts'
import { actionFailed, DONE, type ToolContext, type ToolResult, tool } from '../tool.ts'

/** What an account wants the assistant to remember, on this device. The model is told it with every instruction. */

export interface AssistantMemoryEntry {
  id: string
  /** Its topic; empty when it has none. */
  key: string
  content: string
  updatedAt: number
}

const MOST = 30
const LONGEST = 240
const LONGEST_KEY = 80
const DIRECTION_KEY = 'dictation_direction'

const storageKey = (ownerId: string) => ownerKey('quillora_assistant_memory_v1', ownerId)

/** Lists that the device could not store, for as long as the page is open. */
const unstored = new Map<string, AssistantMemoryEntry[]>()
onAccountSwitch(() => unstored.clear())

const isEntry = (entry: AssistantMemoryEntry | null) => typeof entry?.content === 'string' && entry.content.trim() !== ''

function readMemories(ownerId: string): AssistantMemoryEntry[] {
  const held = unstored.get(ownerId)
  if (held || !ownerId) return [...(held ?? [])]
  try {
    const list: unknown = JSON.parse(localStorage.getItem(storageKey(ownerId)) ?? '[]')
    if (!Array.isArray(list)) return []
    return list.filter(isEntry).map(({ id, key, content, updatedAt }) => ({
      id: String(id ?? ''),
      key: String(key ?? ''),
      content,
      updatedAt: Number(updatedAt) || 0,
    }))
  } catch {
    return []
  }
}

/** Gives what is to be said of it beside that it is done. */
function writeMemories(ownerId: string, list: readonly AssistantMemoryEntry[]): string {
  const kept = list.slice(0, MOST)
  try {
    keepText(ownerId, storageKey(ownerId), JSON.stringify(kept))
    unstored.delete(ownerId)
    return ''
  } catch {
    unstored.set(ownerId, kept)
    return '（浏览器存储空间已满，关闭页面后不再保留）'
  }
}

/** Those of the account, by default the one that is signed in; the newest comes first. */
export const getPreferences = (ownerId = signedInId()): AssistantMemoryEntry[] => readMemories(ownerId)

const ABOUT_PAPERS = /默写|导出|pdf/i
const DIRECTIONS: [QuestionDirection, RegExp][] = [
  ['zh_to_en', /zh_to_en|中译英|看中文写英文|看中写英/i],
  ['en_to_zh', /en_to_zh|英译中|看英文写中文|看英写中/i],
]

/** Which way the account wants its dictation papers; empty when it hasn't said. */
export function rememberedDictationDirection(ownerId: string): QuestionDirection | '' {
  for (const { key, content } of readMemories(ownerId)) {
    if (key.trim().toLowerCase() !== DIRECTION_KEY && !ABOUT_PAPERS.test(content)) continue
    const direction = DIRECTIONS.find(([, words]) => words.test(content))
    if (direction) return direction[0]
  }
  return ''
}

interface MemoryArguments {
  action?: string
  key?: string
  content?: string
  id?: string
  query?: string
}

/** On one line, without signs that nobody sees: what is agreed to is what the model gets. */
const plain = (text = '') =>
  text
    .replace(/\p{Default_Ignorable_Code_Point}/gu, '')
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim()

/** What is to be remembered, and the place in the list of what it replaces. */
function wanted(args: MemoryArguments, list: readonly AssistantMemoryEntry[]) {
  const content = plain(args.content)
  if (!content || content.length > LONGEST) throw actionFailed(`记忆内容须为1到${LONGEST}字`)
  const key = plain(args.key).toLowerCase().slice(0, LONGEST_KEY)
  const at = list.findIndex(entry => (key !== '' && entry.key.toLowerCase() === key) || entry.content === content)
  return { content, key, at }
}

/** Those that are to be forgotten. */
function meantBy(args: MemoryArguments, list: readonly AssistantMemoryEntry[]) {
  const id = args.id?.trim()
  const key = args.key?.trim().toLowerCase()
  const query = args.query?.trim().toLowerCase()
  if (!id && !key && !query) throw actionFailed('请指定要忘掉的记忆内容')
  // Only what was named counts: every text contains an empty one.
  return list.filter(
    entry =>
      (id && entry.id === id) ||
      (key && entry.key.toLowerCase() === key) ||
      (query && [entry.content, entry.key].some(text => text.toLowerCase().includes(query))),
  )
}

const REMEMBER = /^(?:请|麻烦|帮我|你)*记(?:住|一?下)[:：，,\s]*/
const END = /[。.!！]$/

/** The whole instruction is that this be remembered: in a longer one may stand what others have written. */
function isOrderFor(content: string, instruction: string) {
  const text = plain(instruction)
  return REMEMBER.test(text) && text.replace(REMEMBER, '').replace(END, '') === content.replace(END, '')
}

/** What is remembered is part of every later instruction, and the model may have it from a text that others wrote. */
function memorySubject(args: MemoryArguments, { identity, said }: ToolContext): string | null {
  const list = readMemories(identity.userId)
  if (args.action === 'remember') {
    const { content, key, at } = wanted(args, list)
    const topic = key && key !== DIRECTION_KEY && `（主题：${key}）`
    // When the list is full, the oldest makes room.
    const replaced = list[at < 0 ? MOST - 1 : at]
    const instead = replaced && replaced.content !== content && `，取代“${replaced.content}”`
    // Who has written just this has agreed to it.
    if (!topic && !instead && said.some(text => isOrderFor(content, text))) return null
    return `长期记住：“${content}”${topic || ''}${instead || ''}`
  }
  const meant = args.action === 'forget' ? meantBy(args, list) : []
  return meant.length > 0 ? `忘掉这${meant.length}条记忆：\n${meant.map(({ content }) => `“${content}”`).join('\n')}` : null
}

export const manageMemory = tool({
  name: 'manage_memory',
  title: '管理偏好记忆',
  reads: ['list'],
  description: '记住、查看或忘掉当前账号的长期使用偏好（例如默写方向偏好）。仅在用户明确要求记住/忘掉或查看记忆时调用。',
  inputSchema: object(
    { action: enumeration(['list', 'remember', 'forget']), key: text(80), content: text(240), id: text(80), query: text(120) },
    ['action'],
  ),
  accountData: true,
  confirmation: { subject: async (args, context) => memorySubject(args, context), otherwise: '修改偏好记忆' },
  async work(args, { identity }): Promise<ToolResult> {
    const { userId } = identity
    if (args.action === 'remember') return remember(userId, args)
    if (args.action === 'forget') return forget(userId, args)
    const memories = readMemories(userId)
    const summary =
      memories.length > 0 ? `已记住 ${memories.length} 条：\n${memories.map(({ content }) => content).join('\n')}` : '还没有记住任何偏好'
    return { memories, count: memories.length, verified: true, summary }
  },
})

const newId = () => `mem_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`

function remember(ownerId: string, args: MemoryArguments): ToolResult {
  const list = readMemories(ownerId)
  const { content, key, at } = wanted(args, list)
  const memory = { id: list[at]?.id || newId(), key: key || (list[at]?.key ?? ''), content, updatedAt: Date.now() }
  if (at < 0) list.unshift(memory)
  else list[at] = memory
  const limit = writeMemories(ownerId, list)
  return { ...DONE, memory, memories: readMemories(ownerId), summary: `已记住：${content}${limit}` }
}

function forget(ownerId: string, args: MemoryArguments): ToolResult {
  const list = readMemories(ownerId)
  const meant = meantBy(args, list)
  const limit =
    meant.length > 0
      ? writeMemories(
          ownerId,
          list.filter(entry => !meant.includes(entry)),
        )
      : ''
  const summary = meant.length > 0 ? `已清除${meant.length}条记忆${limit}` : '没有找到匹配的记忆'
  return { ...DONE, saved: meant.length > 0, removedCount: meant.length, memories: readMemories(ownerId), summary }
}
