import type { AssistantQuota } from '../../cloud/ai/ai.ts'
import type { SessionIdentity } from '../../cloud/session.ts'
import { change } from '../../engine/change.ts'
import type { Attachment, Choice, ResultLink } from '../tools/tool.ts'
import type { CallReceipt, ChatMessage, DirectCall, ModelMessage, TaskStep, TokenUsage } from './parts.ts'

/** A conversation: what it consists of, and everything that changes it. Elsewhere its fields are only read. */

export type TaskStatus = 'planning' | 'running' | 'waiting' | 'paused' | 'completed' | 'cancelled' | 'error'

/** What belongs to one instruction. The next one begins without any of it. */
interface Turn {
  error: string
  /** What the assistant waits for, and answers to choose from. */
  question: string
  choices: readonly Choice[]
  /** The instruction replaces an earlier one. */
  editedTurn: boolean
  /** The request that is under way, or whose answer was lost: asked again, it is answered from what is settled. */
  planOperationId: string | null
  replyOperationId: string | null
  /** The reply as far as it is written; it stays when it is stopped. */
  replyPreview: string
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
  completionRechecks: number
}

/** What is kept of a conversation, beside its calls and attachments. */
export interface TaskFields extends Turn {
  id: string
  ownerId: string
  title: string
  /** The user has chosen the title. */
  customTitle?: boolean
  pinned?: boolean
  folderId: string
  status: TaskStatus
  chat: readonly ChatMessage[]
  messages: readonly ModelMessage[]
  steps: readonly TaskStep[]
  outputs: readonly ResultLink[]
  usage: TokenUsage
  /** What it had used when the user last let it work. */
  agreedTokens: number
  quota: AssistantQuota | null
  quotaUpdatedAt: number
  /** Rises with every instruction. */
  userTurn: number
  /** Accepted proposals; it never falls, so call ids stay unique. */
  planCount: number
  /** Where the planner has to stop and ask whether to go on. */
  nextPlanLimit: number
  /** Useless plans since the last good one. They stay through a new instruction: each of them has cost something. */
  planningCorrections: number
  /** Writes that are done. */
  mutationVersion: number
  completionVersion: number
  readCompletionVersion: number
  startedAt: number
  updatedAt: number
}

/** A conversation in memory. */
export interface TaskRun extends Readonly<TaskFields> {
  readonly identity: SessionIdentity
  readonly controller: AbortController
  readonly receipts: ReadonlyMap<string, CallReceipt>
  /** Entries of `receipts`, the next one first. */
  readonly pendingCalls: readonly CallReceipt[]
  readonly attachments: readonly Attachment[]
  /** Requests whose tokens are counted. */
  readonly usageOperations: ReadonlySet<string>
  readonly liveStatus: string
  /** Read from the device, and not continued since. */
  readonly recovered: boolean
  /** The work that goes on, or an attachment's removal that is being saved. */
  readonly running: Promise<unknown> | null
  /** It is that removal. */
  readonly savesAttachments: boolean
  readonly lastPublishedStatus?: TaskStatus
}

export const isBusy = ({ status }: Pick<TaskRun, 'status'>) => status === 'planning' || status === 'running'

// Conversations and their instructions

/** After so many plans the user is asked whether to go on. */
const MOST_PLANS = 64

const freshTurn = (): Turn & Pick<TaskRun, 'pendingCalls' | 'liveStatus'> => ({
  error: '',
  question: '',
  choices: [],
  editedTurn: false,
  planOperationId: null,
  replyOperationId: null,
  directPlan: null,
  directReply: false,
  useAppTools: false,
  requiresAction: false,
  verificationPending: false,
  correctionCount: 0,
  completionRechecks: 0,
  pendingCalls: [],
  replyPreview: '',
  liveStatus: '',
})

/** A conversation in which nothing has been said yet. */
export function newRun(identity: SessionIdentity, given: Partial<Pick<TaskRun, 'title' | 'folderId' | 'attachments'>> = {}): TaskRun {
  const now = Date.now()
  return {
    ...freshTurn(),
    id: crypto.randomUUID(),
    ownerId: identity.userId,
    identity,
    title: '',
    folderId: '',
    status: 'planning',
    recovered: false,
    chat: [],
    messages: [],
    steps: [],
    outputs: [],
    attachments: [],
    receipts: new Map(),
    usage: { inputTokens: 0, outputTokens: 0, totalTokens: 0 },
    usageOperations: new Set(),
    agreedTokens: 0,
    quota: null,
    quotaUpdatedAt: 0,
    userTurn: 0,
    planCount: 0,
    nextPlanLimit: MOST_PLANS,
    planningCorrections: 0,
    mutationVersion: 0,
    completionVersion: 0,
    readCompletionVersion: 0,
    startedAt: now,
    updatedAt: now,
    controller: new AbortController(),
    running: null,
    savesAttachments: false,
    ...given,
  }
}

/** The next instruction begins. One that replaces an earlier one takes back what was said since. */
export function beginTurn(run: TaskRun, { edited, useAppTools }: { edited?: ChatMessage; useAppTools: boolean }) {
  change(run, { ...freshTurn(), useAppTools, editedTurn: Boolean(edited), userTurn: run.userTurn + 1 })
  if (edited) change(run, { chat: run.chat.slice(0, run.chat.indexOf(edited)) })
}

// Work

/** The work goes on. Whoever lets it has agreed to what it has used so far, and to as many plans again. */
export function beginWork(run: TaskRun) {
  const { error, question, choices } = freshTurn()
  const controller = new AbortController()
  const agreed = { agreedTokens: run.usage.totalTokens, nextPlanLimit: run.planCount + MOST_PLANS }
  change(run, { controller, status: 'planning', error, question, choices, recovered: false, ...agreed })
}

/** Nobody else changes the conversation until this has ended. */
export async function whileRunning(run: TaskRun, work: Promise<unknown>, { savesAttachments = false } = {}) {
  change(run, { running: work, savesAttachments })
  try {
    await work
  } finally {
    if (run.running === work) change(run, { running: null, savesAttachments: false })
  }
}

/** `liveStatus`: what the user reads of it. */
export function workOn(run: TaskRun, status: 'planning' | 'running', liveStatus = run.liveStatus) {
  change(run, { status, liveStatus, replyPreview: '' })
}

/** The user has to answer first. */
export function askUser(run: TaskRun, question: string | undefined, choices: readonly Choice[] = []) {
  change(run, { status: 'waiting', liveStatus: '', question: question || '请补充必要信息', choices, pendingCalls: [] })
}

export type Ending = Exclude<TaskStatus, 'planning' | 'running' | 'waiting'>

/** The work is over. Where it was completed, nothing is left to go on with. */
export function endWith(run: TaskRun, status: Ending, error = '') {
  change(run, { status, error, question: '', liveStatus: '' })
  if (status !== 'completed') return
  const { pendingCalls, planOperationId, replyOperationId, directReply, replyPreview } = freshTurn()
  change(run, { pendingCalls, planOperationId, replyOperationId, directReply, replyPreview, planningCorrections: 0 })
}

// Plans

/** The planner is asked, or a command carried out that needs no planning. */
export function beginPlan(run: TaskRun, directPlan: DirectCall | null) {
  change(run, { planOperationId: crypto.randomUUID(), directPlan })
}

/** The request is settled: the next one is another. */
export function settlePlan(run: TaskRun) {
  change(run, { planOperationId: null })
}

export function countUselessPlan(run: TaskRun) {
  change(run, { planningCorrections: run.planningCorrections + 1 })
}

export function acceptPlan(run: TaskRun, { requiresAction, done }: { requiresAction?: boolean; done: boolean }) {
  const tried = [...run.receipts.values()].some(
    ({ userTurn, readOnly, attempted, status }) => userTurn === run.userTurn && !readOnly && (attempted || status !== 'pending'),
  )
  // What was read may show in the end that there was nothing to do. After an action was tried, no answer can say that any more.
  const onlyRead = done && requiresAction === false && !tried
  change(run, {
    directPlan: null,
    planningCorrections: 0,
    planCount: run.planCount + 1,
    requiresAction: !onlyRead && (run.requiresAction || requiresAction === true),
  })
}

// Replies in the model's own words

/** `direct`: it was chosen before any planning, and doesn't take the place of a plan. */
export function beginReply(run: TaskRun, { direct }: { direct: boolean }) {
  change(run, { replyOperationId: crypto.randomUUID(), directReply: direct })
}

export function showReply(run: TaskRun, replyPreview: string) {
  change(run, { replyPreview })
}

/** No words are enough: the application has to be used. */
export function useTools(run: TaskRun) {
  change(run, { replyPreview: '', liveStatus: '', useAppTools: true, directReply: false, replyOperationId: null })
}

// Calls

/** What is to be done next. */
export function queueCalls(run: TaskRun, pendingCalls: readonly CallReceipt[]) {
  change(run, { pendingCalls })
}

export function addReceipt(run: TaskRun, id: string, receipt: CallReceipt) {
  change(run, { receipts: new Map(run.receipts).set(id, receipt) })
}

export function addStep(run: TaskRun, step: TaskStep) {
  change(run, { steps: [...run.steps, step] })
}

export function dropSteps(run: TaskRun, names: readonly string[]) {
  change(run, { steps: run.steps.filter(({ name }) => !names.includes(name)) })
}

/** Gives the number of writes with this one. */
export function countWrite(run: TaskRun): number {
  change(run, { mutationVersion: run.mutationVersion + 1 })
  return run.mutationVersion
}

/** Calls that failed one after the other; one that succeeds ends their row. */
export function countCorrections(run: TaskRun, { succeeded }: { succeeded: boolean }) {
  change(run, { correctionCount: succeeded ? 0 : run.correctionCount + 1 })
}

export function countRecheck(run: TaskRun) {
  change(run, { completionRechecks: run.completionRechecks + 1 })
}

export function expectProof(run: Pick<TaskRun, 'verificationPending'>, verificationPending: boolean) {
  change(run, { verificationPending })
}

/** One for each place: a newer one takes the place of the older one, and so does a word book's newer revision. */
export function addOutput(run: Pick<TaskRun, 'outputs'>, link: ResultLink) {
  const place = ({ route, params }: ResultLink) => JSON.stringify([route, { ...params, revisionId: undefined }])
  const known = run.outputs.find(output => place(output) === place(link))
  change(run, { outputs: known ? run.outputs.map(output => (output === known ? link : output)) : [...run.outputs, link] })
}

// What is said

/** Adds a message to the chat; an empty one adds nothing. */
export function say(run: TaskRun, role: ChatMessage['role'], text: string, marks: Partial<ChatMessage> = {}): ChatMessage | null {
  const content = text.trim()
  if (!content) return null
  const message: ChatMessage = { id: crypto.randomUUID(), role, content, at: Date.now(), ...marks }
  change(run, { chat: [...run.chat, message] })
  return message
}

/** Adds what the assistant has said before it did what the chat tells already: it stands right below the instruction. */
export function sayFirst(run: TaskRun, text: string) {
  const said = say(run, 'assistant', text, { contentReply: true })
  if (!said) return
  const from = run.chat.findLastIndex(({ role, chosen }) => role === 'user' && !chosen) + 1
  change(run, { chat: [...run.chat.slice(0, from), said, ...run.chat.slice(from, -1)] })
}

/** Adds a message to what the planner is told. */
export function tellPlanner(run: Pick<TaskRun, 'messages'>, message: ModelMessage) {
  change(run, { messages: [...run.messages, message] })
}

/** Tells the planner what a call gave. It is data, marked as such, never the user's words. */
export function report(run: Pick<TaskRun, 'messages'>, toolResult: { id?: string; name: string; operationId?: string; result: unknown }) {
  tellPlanner(run, { role: 'user', receipt: true, content: JSON.stringify({ toolResult }) })
}

// What it has used

type Account = Pick<TaskRun, 'usage' | 'usageOperations' | 'quota' | 'quotaUpdatedAt'>

/** Adds what a request took. Nothing that belongs to the same operation is counted again. */
export function addTokens(run: Account, taken: TokenUsage, operationId?: string | null) {
  const usage = { ...run.usage }
  for (const [kind, tokens] of Object.entries(taken) as [keyof TokenUsage, number][]) usage[kind] = (usage[kind] ?? 0) + tokens
  change(run, { usage, usageOperations: operationId ? new Set(run.usageOperations).add(operationId) : run.usageOperations })
}

export function setQuota(run: Account, quota: AssistantQuota) {
  change(run, { quota, quotaUpdatedAt: Date.now() })
}

// The conversation in the list, and its files

/** What the user has chosen in the list. */
export function organize(run: TaskRun, chosen: Partial<Pick<TaskRun, 'title' | 'customTitle' | 'pinned' | 'folderId'>>) {
  change(run, chosen)
}

/** The user has seen how it was completed. */
export function setRead(run: TaskRun, readCompletionVersion: number) {
  change(run, { readCompletionVersion })
}

/** `activity`: something was done in it. Whenever it is completed, the user has something to read. */
export function countPublished(run: TaskRun, { activity }: { activity: boolean }) {
  const completed = run.status === 'completed' && run.lastPublishedStatus !== 'completed'
  change(run, {
    lastPublishedStatus: run.status,
    completionVersion: run.completionVersion + (completed ? 1 : 0),
    updatedAt: activity ? Date.now() : run.updatedAt,
  })
}

/** `messages`: what the planner was told, where a file is put back. */
export function setAttachments(run: TaskRun, attachments: readonly Attachment[], messages = run.messages) {
  change(run, { attachments, messages })
}

/** Another page has gone on with it. */
export function replaceWith(run: TaskRun, newer: TaskRun) {
  change(run, { ...newer, controller: run.controller })
}
