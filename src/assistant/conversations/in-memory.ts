import { cloud } from '../../cloud/cloud.ts'
import { AppError } from '../../cloud/errors.ts'
import type { SessionIdentity } from '../../cloud/session.ts'
import { signedInId } from '../../core/state.ts'
import type { Attachment } from '../tools/tool.ts'
import type { ChatMessage } from './parts.ts'
import { countPublished, isBusy, type TaskRun } from './run.ts'

/** The conversations that the page holds in memory: the one that is shown, and those whose work goes on behind it. */

/** What the page draws: a view of the conversation, not a copy. */
export interface Snapshot
  extends Pick<
    TaskRun,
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
    countPublished(run, { activity })
  }
  tell(run && run !== shown ? { behind: viewOf(run) } : {})
}

/** Shows how far the reply has come. */
export function publishPreview(run: TaskRun) {
  if (run === shown && isCurrent(run)) tell({ streaming: true })
}

// Who works

/** What goes on now; the shown conversation comes first. */
export function runningTask(): Pick<TaskRun, 'id' | 'ownerId' | 'status'> | null {
  const run = [shown, ...background.values()].find(run => run && isCurrent(run) && isBusy(run))
  return run ? { id: run.id, ownerId: run.ownerId, status: run.status } : null
}
