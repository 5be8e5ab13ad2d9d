import { AppError } from '../../cloud/errors.ts'
import type { SessionIdentity } from '../../cloud/session.ts'
import { harderGrammarCommand } from '../tasks/patterns.ts'
import { safeData } from '../tools/schema.ts'
import {
  bringToFront,
  current,
  currentIdentity,
  foreground,
  isCurrent,
  isIdentityCurrent,
  pinForeground,
  publish,
  type Snapshot,
} from './in-memory.ts'
import type { CallReceipt } from './parts.ts'
import { beginReply, endWith, replaceWith, type TaskRun } from './run.ts'
import { CHECKPOINT_FAILED, get, getTask, put, remove, STORAGE_FULL, type TaskRecord } from './store.ts'
import { conversationTitle } from './texts.ts'

/** Keeps the conversations on the device after every step, and brings them back. */

// One write after the other

let queue: Promise<unknown> = Promise.resolve()

/** Runs `work` after every write that is queued, whatever became of them: a full device must not keep the user from making room. */
export function inQueue<T>(work: () => Promise<T>): Promise<T> {
  const done = queue.then(work)
  queue = done.catch(() => {})
  return done
}

/** Settles after every write that is queued now. */
export const flushCheckpoint = async (): Promise<void> => {
  await queue
}

/** The revision of each conversation that this page has read or written last. */
const revisions = new WeakMap<TaskRun, string | undefined>()
/** Those whose last write has failed: they stay in memory until there is room for them. */
const unsaved = new Set<TaskRun>()

export const unsavedRuns = () => [...unsaved].filter(run => isIdentityCurrent(run.identity))
/** Has the device kept anything of it yet? */
export const isKept = (run: TaskRun) => revisions.has(run)
export const forget = (run: TaskRun) => unsaved.delete(run)

function recordOf(run: TaskRun): TaskRecord {
  const {
    identity,
    controller,
    receipts,
    pendingCalls,
    attachments,
    usageOperations,
    liveStatus,
    recovered,
    running,
    savesAttachments,
    lastPublishedStatus,
    ...fields
  } = run
  return {
    ...safeData({
      ...fields,
      schemaVersion: 1 as const,
      revision: crypto.randomUUID(),
      title: run.title || conversationTitle(run.chat.find(({ role }) => role === 'user')?.content),
      receipts: [...receipts],
      pendingIds: pendingCalls.map(({ id }) => id),
      usageOperations: [...usageOperations],
      updatedAt: Date.now(),
    }),
    attachments: attachments.map(attachment => ({ ...attachment })),
  }
}

async function write(run: TaskRun, record: TaskRecord, activate: boolean) {
  let written: boolean
  try {
    written = await put(run.ownerId, record, { activate, since: revisions.get(run) })
  } catch (error) {
    unsaved.add(run)
    const full = (error as AppError).status === STORAGE_FULL
    throw new AppError(full ? (error as AppError).message : '无法保存任务恢复点，请重试后继续', { code: CHECKPOINT_FAILED })
  }
  unsaved.delete(run)
  void saveUnsaved()
  if (written) revisions.set(run, record.revision)
  // What another page has added since is worth more than a copy that only lies here; work that goes on must not pass it over.
  else if (run.running) throw new AppError('这段对话已在另一个页面中继续，请重新打开', { code: CHECKPOINT_FAILED })
}

/** Keeps the conversation as it is now. `allowStopped`: also when the user has stopped it. */
export function checkpoint(run: TaskRun, { allowStopped = false } = {}): Promise<void> {
  const record = recordOf(run)
  return inQueue(async () => {
    if (isCurrent(run) && (allowStopped || !run.controller.signal.aborted)) await write(run, record, run === foreground())
  })
}

/**
 * Keeps how the work has ended. An answer stands even if the device has no room for it: it stays in memory until there is some. When the
 * page is closed before that, going on brings it again, and it isn't paid twice.
 */
export const checkpointEnd = (run: TaskRun): Promise<void> =>
  checkpoint(run, { allowStopped: true }).catch(error => console.warn('A conversation could not be kept', error))

/** Keeps a conversation whose account leaves the page. `activate`: it is the one to come back. */
export function keepLeaving(run: TaskRun, { activate = false } = {}) {
  const record = recordOf(run)
  void inQueue(() => write(run, record, activate)).catch(error => console.warn('A conversation could not be kept', error))
}

/** There may be room again for what could not be kept. */
export async function saveUnsaved() {
  for (const run of unsaved) {
    if (!isIdentityCurrent(run.identity)) unsaved.delete(run)
    // What is worked on is written with its next step.
    else if (!run.running) return inQueue(() => write(run, recordOf(run), run === foreground())).catch(() => {})
  }
}

/** Removes all conversations of a deleted account, behind the writes that would bring them back. */
export const clearOwner = (ownerId: string) => inQueue(() => remove(ownerId))

// Bringing back

/** A call may stand under several ids: it has to stay one. */
function joined(receipts: readonly [string, CallReceipt][]): Map<string, CallReceipt> {
  const calls = new Map(receipts.map(([, call]) => [call.id, call]))
  return new Map(receipts.map(([id, call]) => [id, calls.get(call.id)!]))
}

/** The conversation as it is worked with. What was under way when its page closed waits for the user. Null when it can't be read. */
export function restoreRecord(record: TaskRecord, identity: SessionIdentity): TaskRun | null {
  const { schemaVersion, revision, receipts, pendingIds = [], usageOperations = [], ...fields } = record
  if (schemaVersion !== 1 || record.ownerId !== identity.userId || !record.id || !Array.isArray(receipts)) return null
  const calls = joined(receipts)
  const status = record.status === 'planning' || record.status === 'running' ? 'paused' : record.status
  const run: TaskRun = {
    ...fields,
    // Older records lack some of these.
    attachments: record.attachments ?? [],
    choices: record.choices ?? [],
    replyPreview: record.replyPreview ?? '',
    quotaUpdatedAt: record.quotaUpdatedAt || (record.quota ? record.updatedAt : 0),
    status,
    lastPublishedStatus: status,
    identity,
    controller: new AbortController(),
    receipts: calls,
    pendingCalls: pendingIds.flatMap(id => calls.get(id) ?? []),
    usageOperations: new Set(usageOperations),
    steps: record.steps.map(step => (step.status === 'running' ? { ...step, status: 'paused' } : step)),
    liveStatus: '',
    recovered: true,
    running: null,
    savesAttachments: false,
  }
  revisions.set(run, revision)
  // Its plan could not be used: the model answers in its own words when it goes on.
  if (run.status === 'error' && PLAN_UNUSABLE.test(run.error)) {
    endWith(run, 'paused')
    if (!run.replyOperationId && !harderGrammarCommand(run)) beginReply(run, { direct: false })
  }
  return run
}

const PLAN_UNUSABLE = /^AI 操作(?:参数格式无效|计划(?:格式无效|不完整))/

/** Whose last conversation has been looked for. */
let restoredFor: SessionIdentity | null = null
let restoring: { identity: SessionIdentity; done: Promise<Snapshot | null> } | null = null

/** The user has chosen what is shown: a start no longer decides it. */
export function countAsRestored(identity: SessionIdentity) {
  restoredFor = identity
  restoring = null
}

async function restore(identity: SessionIdentity): Promise<Snapshot | null> {
  const still = pinForeground()
  await queue
  const record = await get(identity.userId!)
  if (!still() || !isIdentityCurrent(identity)) return null
  restoredFor = identity
  const run = record && restoreRecord(record, identity)
  if (!run) return null
  bringToFront(run)
  publish(run, { activity: false })
  return current()
}

/** Shows the conversation that the account had open, once after every start. */
export function ready(): Promise<Snapshot | null> {
  const identity = currentIdentity()
  if (restoring && isIdentityCurrent(restoring.identity)) return restoring.done
  if (!identity || current() || (restoredFor && isIdentityCurrent(restoredFor))) return Promise.resolve(current())
  const done = restore(identity).finally(() => {
    if (restoring?.done === done) restoring = null
  })
  restoring = { identity, done }
  return done
}

// Several pages

/** Takes over what another page has added to a conversation that lies idle here. */
export async function catchUp(run: TaskRun) {
  if (!revisions.has(run)) return
  const known = revisions.get(run)
  await queue
  const record = await getTask(run.ownerId, run.id)
  if (run.running || known !== revisions.get(run) || record?.revision === known) return
  // Deleted by another page: who goes on with it here wants it.
  if (!record) return void revisions.delete(run)
  const newer = restoreRecord(record, run.identity)
  if (!newer) return
  replaceWith(run, newer)
  revisions.set(run, record.revision)
  publish(run, { activity: false })
}

/** Keeps other pages from the conversation until the function that it gives is called; null while another page does so. */
export const hold = (ownerId: string, id: string) =>
  new Promise<(() => void) | null>(resolve => {
    if (!navigator.locks) return resolve(() => {})
    const name = `quillora_assistant:${ownerId}:${id}`
    void navigator.locks.request(name, { ifAvailable: true }, held => (held ? new Promise<void>(resolve) : resolve(null)))
  })

/**
 * Before a conversation goes on: this page has it to itself until the function that it gives is called, and knows what others have
 * added. So nothing is done twice, in whatever page the user continues.
 */
export async function claim(run: TaskRun): Promise<() => void> {
  const letGo = await hold(run.ownerId, run.id)
  if (!letGo) throw new AppError('这段对话正在另一个页面中进行，请在那里继续或先停止', { code: 'ASSISTANT_BUSY' })
  try {
    await catchUp(run)
  } catch (error) {
    letGo()
    throw error
  }
  return letGo
}
