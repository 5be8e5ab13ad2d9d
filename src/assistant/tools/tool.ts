import { cloud } from '../../cloud/cloud.ts'
import { AppError, isAbortError, serverCode } from '../../cloud/errors.ts'
import type { SessionIdentity } from '../../cloud/session.ts'
import { failureText } from '../../core/failure.ts'
import { normalizedProfileRole, type Role } from '../../core/routes.ts'
import { state } from '../../core/state.ts'
import { isUuid } from '../../engine/uuid.ts'
import { flush } from '../../private_library/outbox.ts'
import { flushCloudSync } from '../../sync/flush.ts'
import { confirm } from './confirm.ts'
import { isDictated } from './dictated.ts'
import { withIds } from './names.ts'
import { checkArguments, integer, type Schema } from './schema.ts'

/** What the assistant can do: each tool is one row, beside the function that does its work. All of them run in the same frame. */

/** A file that the user has added to an instruction. */
export interface Attachment {
  id: string
  name: string
  kind: 'image' | 'document'
  type: string
  /** The picture. */
  dataUrl?: string
  /** The text of a document. */
  content?: string
  file?: Blob
}

/** Whose call it is, and whether it is still wanted. */
export interface ToolContext {
  identity: SessionIdentity
  /** The same at every attempt: a write carries it, or one derived from it, so that its repetition is recognised. */
  operationId: string
  callId: string
  /** The conversation. */
  taskId: string
  userTurn: number
  signal: AbortSignal
  attachments: readonly Attachment[]
  /** The user's instructions as they were typed: nothing of them comes from the model, a file or other people. */
  said: readonly string[]
  /** All that stands in the chat, and what else the model knows: texts that were read, and what it says beside the call. */
  chat: readonly string[]
  /** The offered answer that the user has pressed in this turn, as it stood on its button. */
  pressed?: string
  isCurrent(): boolean
}

/** A button under the conversation. */
export interface ResultLink {
  label: string
  route: string
  params?: Record<string, unknown>
}

export interface Choice {
  label: string
  value: string
}

export interface ToolError {
  code: string
  message: string
  details?: Record<string, unknown>
}

/** What a tool gives back. The fields named here are the ones that the engine reads. */
export interface ToolResult {
  /** False: it failed. */
  ok?: boolean
  error?: ToolError
  recoverable?: boolean
  /** The user has to answer first. */
  status?: string
  requiresInput?: boolean
  requiresConfirmation?: boolean
  waitingForUser?: boolean
  question?: string
  options?: readonly Choice[]
  /** The argument that the chosen one gives: the same call then goes on with it. */
  fills?: string
  summary?: string
  message?: string
  /** Shown in the chat as it stands. `answers` are those to the exercises in it: the model gets them, the user doesn't see them. */
  presentation?: { text: string; answers?: string }
  /** What the model is shown in place of the whole result. */
  modelResult?: unknown
  links?: readonly ResultLink[]
  title?: string
  /** Read back from where it was written. */
  verified?: boolean
  goalCompleted?: boolean
  saved?: boolean
  assigned?: boolean
  deleted?: boolean
  archived?: boolean
  cancelled?: boolean
  exported?: boolean
  completed?: boolean
  submitted?: boolean
  opened?: boolean
  requiresVerification?: boolean
  /** An earlier attempt had done it. */
  reused?: boolean
  [field: string]: unknown
}

const WAITING = ['needs_input', 'requires_input', 'requires_confirmation', 'waiting']

/** Does the result ask the user for something? */
export const isWaiting = (result: ToolResult) =>
  result.requiresInput === true ||
  result.requiresConfirmation === true ||
  result.waitingForUser === true ||
  WAITING.includes(result.status ?? '')

/** A result that puts a question to the user. */
export const question = (text: string, options?: readonly Choice[], fills?: string): ToolResult => ({
  status: 'needs_input',
  requiresInput: true,
  question: text,
  ...(options && { options }),
  ...(fills && { fills }),
})

/** Of a write that was found again where it belongs. */
export const DONE = { saved: true, verified: true, goalCompleted: true } as const
/** The model speaks of something that doesn't exist, or isn't the user's. */
export const nothingThere = (what: string) => new AppError(`没有找到${what}`, { code: 'CONTENT_NOT_FOUND' })
/** The write was taken, but isn't found again: not done, as far as anybody knows. */
export const unread = (message: string) => new AppError(message, { code: 'SAVE_READBACK_FAILED' })
/** An action of the page could not be done. */
export const actionFailed = (message: string, code = 'ASSISTANT_ACTION_FAILED') => new AppError(message, { code })

/** What this call can't do without, though others of its tool can. Left out, a text isn't empty, nor is an answer a no. */
export function given<Value>(value: Value | undefined, name: string): Value {
  if (value === undefined) throw new AppError(`请给出${name}`, { code: 'INVALID_ARGUMENTS', recoverable: true })
  return value
}

type Arguments = Record<string, unknown>

/** What the user is asked on the confirmation sheet before anything is done. */
export interface Confirmation<Args> {
  /** Which calls ask; all of them when it isn't given. What the others do, only the user sees, and can undo in one step. */
  when?(args: Args): boolean
  /** Texts that take effect as they stand. Who has dictated them has agreed to them. */
  texts?(args: Args): readonly (string | undefined)[]
  /** What happens to what, in words that the user knows. Null: as it turns out, there is nothing to agree to. */
  subject?(args: Args, context: ToolContext): Promise<string | null | undefined>
  /** Shown where it has no name. */
  otherwise: string
  /** The sheet's heading, where something is lost. */
  loses?: string
  /** What is lost with it, or stays, as the page says it before the same. */
  consequence?(args: Args, context: ToolContext): Promise<string>
}

interface Row<Args> {
  name: string
  /** What the user sees while it runs. */
  title: string
  /** For the model. */
  description: string
  inputSchema: Schema<Args>
  /** Who may use it; everybody when it isn't given. */
  roles?: readonly Role[]
  /** It changes nothing: never, or not with these values of `action`. */
  reads?: boolean | readonly string[]
  /**
   * How it asks before it changes something: every call does that doesn't only read. False: only the user sees what it does, and can undo it in
   * one step; or it does its work by other tools, which ask.
   */
  confirmation?: Confirmation<Args> | false
  /** Its result carries a `presentation`. */
  presentResult?: boolean
  /** Calls that are kept, and not done again, when the user edits an earlier request. */
  preserveOnEdit?: (args: Args) => boolean
  /** The steps of a longer piece of work, as the model is told them. */
  stages?: readonly string[]
  /** It reads or writes what belongs to the account, always or with such arguments: no reply of the model alone may take its place. */
  accountData?: boolean | ((args: Args) => boolean)
  work(args: Args, context: ToolContext): Promise<ToolResult>
}

export interface Tool<Args = Arguments> {
  readonly name: string
  readonly title: string
  readonly description: string
  readonly inputSchema: Schema
  readonly presentResult: boolean
  readonly stages: readonly string[]
  /** May the account use it, in the role that it has now? */
  isOpen(): boolean
  accountData(args: Arguments): boolean
  readOnly(args: Arguments): boolean
  preserveOnEdit(args: Arguments): boolean
  /** What it does, and nothing around it: for what a person has pressed, or for a part of another tool's work. */
  work(args: Args, context: ToolContext): Promise<ToolResult>
  /** Fails only when the task was stopped or the account has changed; any other failure is a result. */
  execute(args: Arguments, context: ToolContext): Promise<ToolResult>
}

// Still the same account and task?

export function assertCurrent({ identity, signal, isCurrent }: ToolContext): void {
  const owner = identity.userId
  const changed = () => {
    throw new AppError('账号或AI任务已切换，请重新发出指令', { code: 'ACCOUNT_CHANGED' })
  }
  if (!owner || state.cloudProfile?.id !== owner || !cloud.isSessionIdentityCurrent(identity)) changed()
  if (signal.aborted) throw new DOMException('任务已停止', 'AbortError')
  if (!isCurrent()) changed()
}

/** Every step that waits goes through here: what it gives never reaches another account or a stopped task. */
export async function run<Value>(context: ToolContext, action: () => Value | Promise<Value>): Promise<Value> {
  assertCurrent(context)
  try {
    return await action()
  } finally {
    assertCurrent(context)
  }
}

/** The role as it is now. */
export function requireRole(...roles: readonly Role[]): void {
  if (!roles.includes(normalizedProfileRole())) throw new AppError('当前账号没有此操作权限', { code: 'ROLE_DENIED' })
}

/** A write to the private library that counts once the service has it. */
export async function confirmedPrivate<Value>(context: ToolContext, write: () => Promise<Value>): Promise<Value> {
  const written = await run(context, write)
  const { refused } = await run(context, flush)
  for (const refusal of refused.values()) throw refusal
  return written
}

/** Sends what waits. True when what was changed is among what was sent: a sending that was under way may have passed it. */
export async function sentToBackend(context: ToolContext, isSent: () => boolean): Promise<boolean> {
  for (let attempts = 0; attempts < 2 && !isSent(); attempts += 1) await run(context, flushCloudSync)
  return isSent()
}

// Confirmation

/** The name, when it is one that a person can read. Signs that turn the order of letters around could hide what a yes is for. */
export function visibleTitle(value: unknown, fallback: string): string {
  const title = String(value ?? '')
    .replace(/\p{Bidi_Control}/gu, '')
    .trim()
  return title && !isUuid(title) ? title : fallback
}

export const shortened = (text: string) => (text.length > 60 ? `${text.slice(0, 60)}…` : text)

/**
 * Asks the user before a call changes anything, whatever the model says of it: its order may stem from a name, a note, an article or a file that
 * others have written. Gives what was agreed to, or the question that stands in the chat until the answer is yes.
 */
async function unconfirmed<Args extends object>(
  action: string,
  { when, texts, subject, otherwise, loses, consequence }: Confirmation<Args>,
  args: Args,
  context: ToolContext,
): Promise<{ summary?: string; asked?: ToolResult }> {
  if ((when && !when(args)) || isDictated(texts?.(args) ?? [], context.said)) return {}
  const found = await run(context, () => subject?.(args, context))
  if (found === null) return {}
  const name = visibleTitle(found, otherwise)
  const details = { ...args, title: name, name }
  const summary = loses ? `${loses}“${shortened(name)}”` : shortened(name)
  const more = await run(context, () => consequence?.(args, context))
  if (await run(context, () => confirm(more ? `${name}\n\n${more}` : name, context, loses))) return { summary }
  const asked = { ...question(`没有执行：${summary}。回复“确认”可以继续`), requiresConfirmation: true }
  // The model has the arguments in its own call.
  return { asked: { ...asked, action, details, modelResult: asked } }
}

// The frame

const passedOn = (error: unknown) => isAbortError(error) || (error as AppError)?.code === 'ACCOUNT_CHANGED'

/** How the database and the private library refuse an id that is none. The model has made it up, or given a name. */
const NO_ID = ['22P02', 'INVALID_ID']
const NOTHING_THERE = ['CONTENT_NOT_FOUND', 'WORDBOOK_READ_DENIED', 'ARTICLE_NOT_FOUND', 'INVALID_BOOK', 'ACCOUNT_NOT_FOUND']
/** The model has named what there isn't, left something out, or wanted what the page doesn't do: it may look, call again, or say so. */
const MENDABLE = [...NOTHING_THERE, 'NOTE_VERSION_REQUIRED', 'ASSISTANT_ACTION_FAILED']

const ASKS_USER = ['AMBIGUOUS_ACCOUNT', 'STUDENT_REQUIRED', 'CONFLICT', 'NOTE_VERSION_CONFLICT']

function failed(error: unknown): ToolResult {
  if (passedOn(error)) throw error
  const { code: own, message, details, recoverable } = (error ?? {}) as Partial<AppError>
  const given = String(own || serverCode(error) || 'TOOL_FAILED')
  // What the browser says of a lost line is no text for people.
  const said = failureText(error, String(message || '操作未完成'))
  const [code, text] = NO_ID.includes(given) ? ['INVALID_ARGUMENTS', '标识无效，请先查询真实ID'] : [given, said]
  return {
    ok: false,
    ...((recoverable === true || MENDABLE.includes(code)) && { recoverable: true }),
    error: { code, message: text, ...(details && { details }) },
    ...(ASKS_USER.includes(code) && question(text)),
  }
}

interface Execution {
  fingerprint: string
  signal: AbortSignal
  outcome: Promise<ToolResult>
}
/** What was begun, by owner, operation, call and tool: the same call is never done twice. */
const executions = new Map<string, Execution>()

async function once(key: string, fingerprint: string, context: ToolContext, work: () => Promise<ToolResult>): Promise<ToolResult> {
  const known = executions.get(key)
  if (known && known.fingerprint !== fingerprint) throw new AppError('同一操作编号不能用于不同内容', { code: 'OPERATION_CONFLICT' })
  if (known?.signal.aborted) {
    // It was stopped, and the user goes on. Had it still been done, its repetition is recognised by the operation id.
    const done = await known.outcome.catch(() => null)
    if (done) return done
    if (executions.get(key) === known) executions.delete(key)
    return once(key, fingerprint, context, work)
  }
  if (known) return known.outcome
  const execution: Execution = { fingerprint, signal: context.signal, outcome: run(context, work) }
  executions.set(key, execution)
  const forget = () => {
    if (executions.get(key) === execution) executions.delete(key)
  }
  try {
    const result = await execution.outcome
    if (isWaiting(result)) forget()
    return result
  } catch (error) {
    forget()
    throw error
  }
}

/** Makes a tool of its row. */
export function tool<Args extends object>({
  inputSchema,
  roles,
  reads = false,
  confirmation,
  accountData = false,
  work,
  ...row
}: Row<Args>): Tool<Args> {
  const { name, title } = row
  const readOnly = (args: Arguments) => (typeof reads === 'object' ? reads.includes(String(args.action)) : reads)
  const made: Tool<Args> = {
    presentResult: false,
    stages: [],
    ...row,
    work,
    inputSchema,
    isOpen: () => !roles || roles.includes(normalizedProfileRole()),
    accountData: args => (typeof accountData === 'function' ? accountData(args as Args) : accountData),
    readOnly,
    preserveOnEdit: args => row.preserveOnEdit?.(args as Args) ?? false,
    async execute(given, context) {
      try {
        assertCurrent(context)
        checkArguments(given, inputSchema)
        if (roles) requireRole(...roles)
        const args = await withIds(given as Args, inputSchema, context)
        const asks = confirmation !== false && !readOnly(given)
        const { asked, summary } = asks ? await unconfirmed(name, confirmation ?? { otherwise: title }, args, context) : {}
        if (asked) return asked
        const key = [context.identity.userId, context.operationId, context.callId, name].join('|')
        // What was agreed to is what was done.
        return { ...(summary && { summary }), ...(await once(key, JSON.stringify(args), context, () => made.work(args, context))) }
      } catch (error) {
        return failed(error)
      }
    },
  }
  return made
}

// Long lists

/** Which part of a long list is wanted. */
export const paging = { offset: integer(0, 25_000), limit: integer(1, 200) }

/** What the model is shown of a long list: one page of it, and how long it is. */
export function pageOf<Item>(items: readonly Item[], { offset = 0, limit = 50 }: { offset?: number; limit?: number }) {
  const page = items.slice(offset, offset + limit)
  const end = offset + page.length
  const hasMore = end < items.length
  return { totalCount: items.length, offset, limit, returnedCount: page.length, hasMore, nextOffset: hasMore ? end : null, items: page }
}
