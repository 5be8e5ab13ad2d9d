import { AppError } from '../../cloud/errors.ts'
import { onAccountSwitch } from '../../core/state.ts'
import { checkpoint, claim, keepLeaving, ready } from '../conversations/checkpoints.ts'
import {
  background,
  bringToFront,
  cancelledError,
  current,
  currentIdentity,
  foreground,
  isCurrent,
  isIdentityCurrent,
  publish,
  type Snapshot,
} from '../conversations/in-memory.ts'
import type { ChatMessage } from '../conversations/parts.ts'
import {
  beginTurn,
  beginWork,
  endWith,
  isBusy,
  newRun,
  say,
  setAttachments,
  type TaskRun,
  tellPlanner,
  whileRunning,
} from '../conversations/run.ts'
import { conversationTitle, replyText } from '../conversations/texts.ts'
import type { Attachment } from '../tools/tool.ts'
import { appendReceipt } from './calls.ts'
import { loop } from './loop.ts'
import { agrees, isCancel } from './patterns.ts'
import { addUserMessage } from './reply.ts'
import { receiptsOf } from './results.ts'

/** What the user can do with the assistant: give an instruction, go on, stop. */

const LONGEST_INSTRUCTION = 16_000

interface Request {
  attachments?: Attachment[]
  /** The earlier instruction that this one replaces. */
  editedMessageId?: string
}
interface NewRequest extends Request {
  newTask?: boolean
  folderId?: string
}

const refusal = (message: string, code: string) => new AppError(message, { code })
const editMissing = () => refusal('原指令已不存在，请重新发送', 'ASSISTANT_EDIT_MISSING')

function checked(instruction: string): string {
  const text = instruction.trim()
  if (text.length > LONGEST_INSTRUCTION) throw refusal('指令不能超过16000字', 'INVALID_ASSISTANT_INPUT')
  return text
}

/** Brings back what was open before a start: an instruction goes to the conversation that is shown. */
async function restored(): Promise<void> {
  dropStale()
  const identity = currentIdentity()
  if (!identity) throw refusal('请先登录', 'LOGIN_REQUIRED')
  if (!foreground()) await ready()
  if (!isIdentityCurrent(identity)) throw refusal('账号或会话已变化，请重新发送指令', 'ASSISTANT_STALE_ACCOUNT')
}

// Working

/** From the moment in which a conversation goes on until its work has ended. */
const passes = new WeakMap<TaskRun, Promise<Snapshot | null>>()

/** Nothing more is done: the work was stopped, or is over and being kept. */
const isEnding = (run: TaskRun) => run.running !== null && !isBusy(run)

/** Lets the conversation go on, here and nowhere else. `begin` makes it ready; it may find that there is nothing to do. */
function start(run: TaskRun, begin: () => boolean): Promise<Snapshot | null> {
  const pass = work(run, begin).finally(() => passes.delete(run))
  passes.set(run, pass)
  return pass
}

async function work(run: TaskRun, begin: () => boolean): Promise<Snapshot | null> {
  const letGo = await claim(run)
  try {
    if (!isCurrent(run)) throw cancelledError()
    if (!begin()) return current()
    beginWork(run)
    const steps = Promise.resolve().then(() => loop(run))
    const done = whileRunning(run, steps)
    publish(run)
    await done
  } finally {
    // Behind the page it only stays while it works.
    if (background.get(run.id) === run) background.delete(run.id)
    letGo()
  }
  return isIdentityCurrent(run.identity) ? current() : null
}

// Instructions

const listed = (attachments: readonly Attachment[]) =>
  attachments.length ? `\n附件：${JSON.stringify(attachments.map(({ id, name, type }) => ({ id, name, type })))}` : ''

/** Gives an instruction: to the conversation that is shown, or to a new one. */
export async function submit(instruction: string, request: NewRequest = {}): Promise<Snapshot | null> {
  await restored()
  // From here on without a wait: a second tap finds the first one's work.
  const run = foreground()
  const text = checked(instruction)
  if (!text) throw refusal('请输入指令', 'INVALID_ASSISTANT_INPUT')
  if (run && passes.has(run) && !isEnding(run)) {
    throw refusal('当前任务正在进行，可先停止后发送新指令', 'ASSISTANT_BUSY')
  }
  if (request.editedMessageId && (!run || request.newTask)) throw editMissing()
  if (run && !request.newTask) return goOn(run, text, request)

  const { attachments = [], folderId = '' } = request
  const created = newRun(currentIdentity()!, { title: conversationTitle(text), attachments, folderId })
  tellPlanner(created, { role: 'user', content: text + listed(attachments) })
  bringToFront(created)
  addUserMessage(
    created,
    text,
    attachments.map(({ id }) => id),
  )
  return start(created, () => true)
}

/** Goes on where the conversation stopped, or takes a further instruction. Work that is under way goes on as it is. */
export async function resume(instruction = '', request: Request = {}): Promise<Snapshot | null> {
  await restored()
  const run = foreground()
  if (!run) throw refusal('没有可继续的任务', 'ASSISTANT_TASK_MISSING')
  return goOn(run, instruction, request)
}

async function goOn(run: TaskRun, instruction: string, request: Request): Promise<Snapshot | null> {
  const busy = passes.get(run)
  if (busy && !isEnding(run)) return busy
  if (busy || run.running) {
    // It ended a moment ago, or an attachment is being removed.
    await Promise.allSettled([busy, run.running])
    if (!isIdentityCurrent(run.identity)) return null
    if (foreground() !== run) {
      if (instruction.trim()) throw refusal('对话已切换，请重新发送指令', 'ASSISTANT_CONVERSATION_CHANGED')
      return null
    }
    // A second tap that has waited as well finds the first one's work.
    return instruction.trim() ? submit(instruction, request) : resume(instruction, request)
  }
  const text = checked(instruction)
  const { attachments = [], editedMessageId } = request
  const edited = () => run.chat.find(({ id, role }) => role === 'user' && id === editedMessageId)
  if (editedMessageId && !(text && edited())) throw editMissing()
  return start(run, () => {
    // Another page may have gone on with the conversation in the meantime.
    const replaced = editedMessageId ? edited() : undefined
    if (editedMessageId && !replaced) throw editMissing()
    if (!text && !attachments.length) return run.status !== 'completed'
    setAttachments(run, [...run.attachments, ...attachments])
    takeInstruction(run, text, attachments, replaced)
    return true
  })
}

const revision = (before: string, text: string) =>
  `用户修订了先前指令：${before}\n以下修订内容取代原指令。保留已完成操作及真实回执，不要重复创建或执行已经完成的内容；只处理修订要求的后续变更。\n修订指令：\n${text}`

function takeInstruction(run: TaskRun, text: string, attachments: readonly Attachment[], edited: ChatMessage | undefined) {
  // One that is done may still stand there: the page was closed, or the device full, before the next step.
  const unresolved = run.pendingCalls.find(({ status }) => status !== 'completed')
  if (unresolved) {
    const { status, error } = run
    const message = error || '执行已停止，结果尚未确认'
    appendReceipt(run, unresolved, { status, message, operationId: unresolved.operationId })
  }
  const chosen = run.choices.find(({ value }) => value === text)
  const open = unresolved ?? receiptsOf(run).find(({ userTurn, status }) => userTurn === run.userTurn && status === 'waiting')
  // What there is of a reply that was stopped has been read: the user may speak of it.
  if (!edited && say(run, 'assistant', run.replyPreview, { contentReply: true })) {
    tellPlanner(run, { role: 'assistant', content: JSON.stringify({ message: run.replyPreview, toolCalls: [], done: false }) })
  }
  // Only the planner asks and waits: the answer is for it.
  beginTurn(run, { edited, useAppTools: run.status === 'waiting' })
  // A yes wants it done: it is this instruction's work from now on. Who has filled in a form has done it, and may say so.
  const asked = open?.status !== 'waiting' || open.result?.requiresConfirmation
  if (open && (chosen ? !isCancel(text) : asked && agrees(text))) {
    // So is what waited behind it.
    const { userTurn } = open
    for (const call of receiptsOf(run)) {
      if (call === open || (call.userTurn === userTurn && call.status === 'pending')) call.userTurn = run.userTurn
    }
  }
  tellPlanner(run, { role: 'user', content: (edited ? revision(edited.content, text) : text) + listed(attachments) })
  const ids = attachments.length ? attachments.map(({ id }) => id) : edited?.attachmentIds
  const message = addUserMessage(run, chosen ? replyText(chosen.label) || '已选择' : text, ids)
  if (chosen && message) message.chosen = true
}

// Stopping

/** Stops the conversation that is shown; with `all` also those behind it. */
export function cancel({ all = false } = {}): Snapshot | null {
  for (const run of [foreground(), ...(all ? background.values() : [])]) {
    if (!run || !isBusy(run)) continue
    run.controller.abort()
    endWith(run, 'cancelled')
    publish(run)
    void checkpoint(run, { allowStopped: true }).catch(() => {})
  }
  return current()
}

/** Leaves every conversation: each is kept for its account, which can go on with it later. */
export function reset() {
  const shown = foreground()
  for (const run of [...background.values(), ...(shown ? [shown] : [])]) {
    if (isBusy(run)) endWith(run, 'paused')
    keepLeaving(run, { activate: run === shown })
    run.controller.abort()
  }
  background.clear()
  bringToFront(null)
  publish()
}
onAccountSwitch(reset)

/** The session has ended without an account switch, or another one of the same account has begun. */
function dropStale() {
  if ([foreground(), ...background.values()].some(run => run && !isIdentityCurrent(run.identity))) reset()
}
