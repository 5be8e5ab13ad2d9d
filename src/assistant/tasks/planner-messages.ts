import { isRecord } from '../../engine/loose.ts'
import type { ModelMessage } from '../conversations/parts.ts'
import type { TaskRun } from '../conversations/run.ts'

/** The conversation as the planner is told it: short, and with the same beginning from step to step. */

const LONG_TEXT = 320
const LONG_RECEIPT = 1600
const MOST_MESSAGES = 30
const KEPT_MESSAGES = 16
/** So many more are left out at once: in between, every step begins with the same, for which providers charge little. */
const LEFT_OUT = MOST_MESSAGES + 1 - KEPT_MESSAGES
/** With the tools and the conversation, as much as small models take. */
const MOST_RESULTS = 40_000
/**
 * Who never begins a new conversation has hundreds of instructions in one after a month. Of what came earlier, about this much is told, but all
 * that was done for the present instruction: what the planner doesn't know of, it does again.
 */
const MOST_EARLIER = 6000

/** A value's compact form. */
export function summary(value: unknown, depth = 0): unknown {
  if (typeof value === 'string') return value.length > LONG_TEXT ? { characters: value.length, preview: value.slice(0, 120) } : value
  if (Array.isArray(value)) {
    return value.length > 6
      ? { count: value.length, sample: value.slice(0, 2).map(item => summary(item, depth + 1)) }
      : value.map(item => summary(item, depth + 1))
  }
  if (!isRecord(value)) return value
  if (depth > 4) return { fields: Object.keys(value) }
  return Object.fromEntries(Object.entries(value).map(([name, field]) => [name, summary(field, depth + 1)]))
}

type Conversation = Pick<TaskRun, 'messages' | 'receipts' | 'userTurn'>

/** Calls that are done travel as their ids, never with all that they wrote. */
function proposal({ content, callIds = [] }: ModelMessage, receipts: TaskRun['receipts']): string {
  const { usage, quota, toolCalls, ...said } = JSON.parse(content)
  if (!Array.isArray(toolCalls)) return JSON.stringify(said)
  const calls = toolCalls.map((call, at) => {
    const receipt = receipts.get(callIds[at] ?? '')
    if (receipt?.status !== 'completed') return call
    const { operationId } = receipt
    return { id: call.id, name: call.name, completed: true, operationId, argumentsSummary: summary(call.arguments ?? {}) }
  })
  return JSON.stringify({ ...said, toolCalls: calls })
}

const resultOf = (content: string) => JSON.parse(content).toolResult

/** The newest results of an instruction, as many as a model takes whole: an answer may be about several pages of a book together. */
function wholeResults({ messages, receipts, userTurn }: Conversation): ReadonlySet<ModelMessage> {
  const whole = new Set<ModelMessage>()
  let size = 0
  for (const message of [...messages].reverse()) {
    if (!message.receipt || receipts.get(resultOf(message.content).id)?.userTurn !== userTurn) continue
    size += message.content.length
    if (size > MOST_RESULTS) break
    whole.add(message)
  }
  return whole
}

/** The last of these messages, until they have said enough. */
function newest(messages: readonly ModelMessage[], tell: (message: ModelMessage) => unknown) {
  let size = 0
  const enough = messages.findLastIndex(message => {
    const isEnough = size > MOST_EARLIER
    size += JSON.stringify(tell(message)).length
    return isEnough
  })
  return messages.slice(enough + 1)
}

export function plannerMessages(conversation: Conversation): Pick<ModelMessage, 'role' | 'content'>[] {
  const { messages, receipts, userTurn } = conversation
  const whole = wholeResults(conversation)
  const lastProposal = messages.findLastIndex(({ callIds }) => callIds?.length)
  // The user speaks of what was shown last.
  const shown = messages.findLastIndex(({ receipt, content }) => receipt && receipts.get(resultOf(content).id)?.presentationMessageId)
  const told = messages.map((message, at) => {
    const { role, receipt, content } = message
    if (role === 'assistant') return { role, content: proposal(message, receipts) }
    const long = receipt && at !== shown && at < lastProposal && !whole.has(message) && content.length > LONG_RECEIPT
    return { role, content: long ? JSON.stringify(summary(JSON.parse(content))) : content }
  })
  if (told.length <= MOST_MESSAGES) return told

  const from = Math.floor((told.length - KEPT_MESSAGES) / LEFT_OUT) * LEFT_OUT
  const removed = messages.slice(0, from)
  const isWhole = (message: ModelMessage) => message === messages[shown] || whole.has(message)
  const operation = (message: ModelMessage) => (isWhole(message) ? resultOf(message.content) : summary(resultOf(message.content)))
  const instructions = removed.filter(({ role, receipt }) => role === 'user' && !receipt)
  const operations = removed.filter(({ receipt }) => receipt)
  const isKept = (message: ModelMessage) => isWhole(message) || receipts.get(resultOf(message.content).id)?.userTurn === userTurn
  const recent = newest(
    operations.filter(message => !isKept(message)),
    operation,
  )
  const earlier = {
    previousUserInstructions: newest(instructions, ({ content }) => content).map(({ content }) => content),
    earlierOperations: operations.filter(message => isKept(message) || recent.includes(message)).map(operation),
    note: '这些是已经执行过的操作回执，更早的也执行过，只是不再列出。保留已有结果，按当前用户要求继续；不要重复创建已有内容。',
  }
  return [{ role: 'user', content: JSON.stringify(earlier) }, ...told.slice(from)]
}
