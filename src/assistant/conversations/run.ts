import type { AssistantQuota } from '../../cloud/ai/ai.ts'
import { cloud } from '../../cloud/cloud.ts'
import { AppError } from '../../cloud/errors.ts'
import type { SessionIdentity } from '../../cloud/session.ts'
import { signedInId } from '../../core/state.ts'
import { addUsage } from '../tasks/results.ts'
import type { Attachment, Choice, ResultLink, ToolResult } from '../tools/tool.ts'

/** The conversations that the page holds in memory: the one that is shown, and those whose work goes on behind it. */

export type TaskStatus = 'planning' | 'running' | 'waiting' | 'paused' | 'completed' | 'cancelled' | 'error'

/** What the user sees of the conversation. */
export interface ChatMessage {
  id: string
  role: 'user' | 'assistant'
  content: string
  at: number
  attachmentIds?: string[]
  /** An answer that was offered and pressed: names in it are other people's words. */
  chosen?: boolean
  /** The model's own formatted reply: one that was asked for, or one in place of a plan that failed. */
  contentReply?: boolean
  fallbackReply?: boolean
  /** The application's own line about what it has done. Nothing that a model writes has this mark. */
  receipt?: boolean
  /** Content that the application has shown: a list, a lesson, exercises with the answers to them. */
  shown?: { answers?: string }
  /** The model's words, where something was to be done, or is said to be, and nothing was. */
  onlyWords?: boolean
}

/** What the planner is told of it. Only `role` and `content` leave the device. */
export interface ModelMessage {
  role: 'user' | 'assistant'
  content: string
  /** The result of a call, or a note of the engine: not the user's words. */
  receipt?: boolean
  /** The calls that it proposes. */
  callIds?: string[]
  /** What is said once a direct command is done. */
  completionMessage?: string
}

/** A call as the user sees it. */
export interface TaskStep {
  id: string
  name: string
  title: string
  status: 'running' | 'waiting' | 'completed' | 'error' | 'cancelled' | 'paused'
  startedAt: number
  finishedAt?: number
  summary: string
  error: string
}

/** One call and what came of it. It may stand under several call ids; its operation id never changes. */
export interface CallReceipt {
  id: string
  modelId: string
  name: string
  arguments: Record<string, unknown>
  operationId: string
  /** The same for the same call with the same arguments. */
  fingerprint: string
  readOnly: boolean
  status: 'pending' | 'waiting' | 'completed' | 'failed'
  userTurn: number
  /** It has begun, so it may have been done even if no result came. */
  attempted?: boolean
  result?: ToolResult
  /** How many writes were done when this one was. */
  completedMutationVersion?: number
  /** How many were done when this one failed. */
  failedMutationVersion?: number
  /** The message that shows its result. */
  presentationMessageId?: string
  /** The line that tells what it has done. */
  lineId?: string
  /** The edited instruction that took it over. */
  reusedInUserTurn?: number
  directCommand?: boolean
}

export interface DirectCall {
  name: string
  arguments: Record<string, unknown>
  completionMessage?: string
}

export interface TokenUsage {
  inputTokens: number
  outputTokens: number
  totalTokens: number
  cachedInputTokens?: number
  uncachedInputTokens?: number
}

/** What is kept of a conversation, beside its calls and attachments. */
export interface TaskFields {
  id: string
  ownerId: string
  title: string
  /** The user has chosen the title. */
  customTitle?: boolean
  pinned?: boolean
  folderId: string
  status: TaskStatus
  error: string
  /** What the assistant waits for, and answers to choose from. */
  question: string
  choices: Choice[]
  chat: ChatMessage[]
  messages: ModelMessage[]
  steps: TaskStep[]
  outputs: ResultLink[]
  usage: TokenUsage
  /** What it had used when the user last let it work. */
  agreedTokens: number
  quota: AssistantQuota | null
  quotaUpdatedAt: number
  /** Rises with every instruction. */
  userTurn: number
  /** The instruction replaces an earlier one. */
  editedTurn: boolean
  /** Accepted proposals; it never falls, so call ids stay unique. */
  planCount: number
  /** Where the planner has to stop and ask whether to go on. */
  nextPlanLimit: number
  /** The request that is under way, or whose answer was lost: asked again, it is answered from what is settled. */
  planOperationId: string | null
  replyOperationId: string | null
  directPlan: DirectCall | null
  /** The reply was chosen before any planning. */
  directReply: boolean
  /** This instruction needs the application: no plain reply. */
  useAppTools: boolean
  /** Something has to be done in the application, not only said. */
  requiresAction: boolean
  /** A request was sent, and nothing has confirmed it yet. */
  verificationPending: boolean
  correctionCount: number
  planningCorrections: number
  completionRechecks: number
  /** Writes that are done. */
  mutationVersion: number
  completionVersion: number
  readCompletionVersion: number
  startedAt: number
  updatedAt: number
}

/** A conversation in memory. */
export interface TaskRun extends TaskFields {
  identity: SessionIdentity
  controller: AbortController
  receipts: Map<string, CallReceipt>
  /** Entries of `receipts`, the next one first. */
  pendingCalls: CallReceipt[]
  attachments: Attachment[]
  /** Requests whose tokens are counted. */
  usageOperations: Set<string>
  liveStatus: string
  replyPreview: string
  /** Read from the device, and not continued since. */
  recovered: boolean
  /** The work that goes on, or an attachment's removal that is being saved. */
  running: Promise<unknown> | null
  attachmentSave: Promise<unknown> | null
  lastPublishedStatus?: TaskStatus
}

/** What the page draws: a view of the conversation, not a copy. */
export interface Snapshot
  extends Pick<
    Readonly<TaskRun>,
    | 'id'
    | 'ownerId'
    | 'title'
    | 'folderId'
    | 'status'
    | 'error'
    | 'question'
    | 'choices'
    | 'liveStatus'
    | 'replyPreview'
    | 'steps'
    | 'outputs'
    | 'usage'
    | 'quota'
    | 'quotaUpdatedAt'
    | 'recovered'
    | 'completionVersion'
    | 'startedAt'
    | 'updatedAt'
  > {
  readonly pinned: boolean
  readonly unread: boolean
  readonly messages: readonly ChatMessage[]
  readonly attachments: readonly Pick<Attachment, 'id' | 'name' | 'type' | 'kind'>[]
}

// Which conversations there are

let shown: TaskRun | null = null
let shownSince = 0
/** Those whose work goes on while another one is shown. */
export const background = new Map<string, TaskRun>()

export const foreground = () => shown

/** Shows another conversation, or none. Whatever was read for the one before is outdated. */
export function bringToFront(run: TaskRun | null) {
  shownSince += 1
  shown = run
  if (run) background.delete(run.id)
}

/** Has no other conversation been shown since? */
export function pinForeground() {
  const since = shownSince
  return () => since === shownSince
}

export const liveRun = (id: string) => (shown?.id === id ? shown : background.get(id))

// Whose they are

/** The account that may talk to the assistant now. */
export function currentIdentity(): SessionIdentity | null {
  const identity = cloud.sessionIdentity()
  return identity.userId && identity.userId === signedInId() ? identity : null
}

export const isIdentityCurrent = (identity: SessionIdentity) => identity.userId === signedInId() && cloud.isSessionIdentityCurrent(identity)

/** Is the conversation still in memory, and its account's session the same? */
export const isCurrent = (run: TaskRun) => isIdentityCurrent(run.identity) && (run === shown || background.get(run.id) === run)

export const cancelledError = () => new AppError('任务已停止', { code: 'ASSISTANT_CANCELLED' })

/** Ends the work of a conversation that was stopped or has been left. Asked before each step and after every wait. */
export function assertRunning(run: TaskRun) {
  if (run.controller.signal.aborted || !isCurrent(run)) throw cancelledError()
}

// What the page is told

export const viewOf = (run: TaskRun): Snapshot => ({
  ...run,
  pinned: run.pinned === true,
  unread: run.status === 'completed' && run.completionVersion > run.readCompletionVersion,
  messages: run.chat,
  attachments: run.attachments.map(({ id, name, type, kind }) => ({ id, name, type, kind })),
})

/** The conversation that is shown. */
export const current = (): Snapshot | null => (shown && isIdentityCurrent(shown.identity) ? viewOf(shown) : null)

interface Change {
  /** A conversation behind the page has changed. */
  behind?: Snapshot
  /** Only the reply that is being written has grown. */
  streaming?: boolean
}
type Listener = (snapshot: Snapshot | null, change: Change) => void
const listeners = new Set<Listener>()

/** Gives the function that ends it. */
export function subscribe(listener: Listener) {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}

function tell(change: Change) {
  const snapshot = current()
  for (const listener of listeners) {
    try {
      listener(snapshot, change)
    } catch (error) {
      console.error(error)
    }
  }
}

/** Tells what has changed. `activity` false: nothing was done in the conversation, it was only read, named or moved. */
export function publish(run: TaskRun | null = null, { activity = true } = {}) {
  if (run) {
    if (!isCurrent(run)) return
    if (run.status === 'completed' && run.lastPublishedStatus !== 'completed') run.completionVersion += 1
    run.lastPublishedStatus = run.status
    if (activity) run.updatedAt = Date.now()
  }
  tell(run && run !== shown ? { behind: viewOf(run) } : {})
}

/** Shows how far the reply has come. */
export function publishPreview(run: TaskRun) {
  if (run === shown && isCurrent(run)) tell({ streaming: true })
}

/** Adds a message to the chat; an empty one adds nothing. */
export function say(run: TaskRun, role: ChatMessage['role'], text: string, marks: Partial<ChatMessage> = {}): ChatMessage | null {
  const content = text.trim()
  if (!content) return null
  const message: ChatMessage = { id: crypto.randomUUID(), role, content, at: Date.now(), ...marks }
  run.chat.push(message)
  return message
}

// Who works

export const isBusy = ({ status }: TaskRun) => status === 'planning' || status === 'running'

/** What goes on now; the shown conversation comes first. */
export function runningTask(): Pick<TaskRun, 'id' | 'ownerId' | 'status'> | null {
  const run = [shown, ...background.values()].find(run => run && isCurrent(run) && isBusy(run))
  return run ? { id: run.id, ownerId: run.ownerId, status: run.status } : null
}

/** Counts what a tool had the model write. */
export function recordUsage(
  usage: object | undefined,
  quota: unknown,
  { taskId, operationId }: { taskId: string; operationId: string },
): boolean {
  const run = liveRun(taskId) ?? shown
  if (!run || run.controller.signal.aborted || !isCurrent(run)) return false
  addUsage(run, usage, quota, operationId)
  publish(run)
  return true
}
