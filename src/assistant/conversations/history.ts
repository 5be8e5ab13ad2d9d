/*
 * Lists, opens, renames, moves and deletes saved conversations and their folders, and removes
 * attachments from the open one. Most requests to the store pass through `guarded`, which refuses
 * a result when the session has changed meanwhile. Names, folders and read marks are changed in
 * the store first, then copied to the conversation in memory and published. Opening goes through
 * `select`, which repeats its checks after each wait, since the user may have opened something
 * else. Attachment removal goes the other way: memory changes first and is put back if saving
 * fails.
 */
import { AppError } from '../../cloud/errors.ts'
import type { SessionIdentity } from '../../cloud/session.ts'
import { latest } from '../../core/pin.ts'
import type { Attachment } from '../tools/tool.ts'
import {
  catchUp,
  checkpoint,
  claim,
  countAsRestored,
  flushCheckpoint,
  forget,
  hold,
  inQueue,
  isKept,
  restoreRecord,
  saveUnsaved,
  unsavedRuns,
} from './checkpoints.ts'
import {
  background,
  bringToFront,
  current,
  currentIdentity,
  foreground,
  isCurrent,
  isIdentityCurrent,
  liveRun,
  publish,
  type Snapshot,
} from './in-memory.ts'
import { organize, report, setAttachments, setRead, type TaskRun, whileRunning } from './run.ts'
import * as store from './store.ts'
import { historyName } from './texts.ts'

/** The saved conversations as the page shows them: their list, their folders and the files of the open one. */

const busy = (message: string) => new AppError(message, { code: 'ASSISTANT_BUSY' })
const missing = (message: string) => new AppError(message, { code: 'ASSISTANT_HISTORY_MISSING' })

function account(): SessionIdentity {
  const identity = currentIdentity()
  if (!identity) throw new AppError('请先登录', { code: 'LOGIN_REQUIRED' })
  return identity
}

function assertSame(identity: SessionIdentity) {
  if (!isIdentityCurrent(identity)) throw stale()
}
const stale = (what = '记录') => new AppError(`账号或会话已变化，请重新打开${what}`, { code: 'ASSISTANT_STALE_ACCOUNT' })

/** Behind the writes that are queued; a result that comes after an account switch is nobody's. */
async function guarded<T>(work: (ownerId: string) => Promise<T>): Promise<T> {
  // Taken before the first wait, so that both checks below compare with the account that asked,
  // not with one that signed in later.
  const identity = account()
  await flushCheckpoint()
  assertSame(identity)
  const value = await work(identity.userId)
  // This withholds the result from a changed session; it doesn't undo what the work has already
  // written.
  assertSame(identity)
  return value
}

/** The conversation in memory: shown, at work, or waiting for room on the device. */
const inMemory = (id: string) => liveRun(id) ?? unsavedRuns().find(run => run.id === id)

// The list

function asItIs(entry: store.HistoryEntry): store.HistoryEntry {
  const run = inMemory(entry.id)
  if (run) {
    const { status, completionVersion } = run
    // What was read stays read, whichever side is ahead: 2 in memory and 3 in the stored entry
    // give 3.
    const readCompletionVersion = Math.max(run.readCompletionVersion, entry.readCompletionVersion)
    return store.historyMetadata({ ...entry, status, completionVersion, readCompletionVersion })
  }
  // Nothing in this page's memory is working on this entry, so it is listed as paused. The stored
  // entry isn't changed.
  const unfinished = entry.status === 'planning' || entry.status === 'running'
  return unfinished ? { ...entry, status: 'paused' } : entry
}

export async function listHistory(request: store.HistoryRequest = {}): Promise<store.Page<store.HistoryEntry>> {
  const { items, nextCursor } = await guarded(ownerId => store.list(ownerId, request))
  // What the device has had no room for yet belongs to the first page.
  const unkept = request.cursor ? [] : unsavedRuns().filter(run => !isKept(run) && (request.folderId ?? run.folderId) === run.folderId)
  // These come on top of the store's items, so a first page can be longer than the store's own: 2
  // of them and 20 items give 22. They are narrowed to the requested folder; without a `folderId`
  // they come from all folders, while an empty one means those in no folder. The sort is stable
  // and covers this page alone, so where `pinOrder` is equal they stay ahead of the stored ones.
  const all = [...unkept.map(run => store.historyMetadata(run)), ...items.map(asItIs)]
  return { items: all.sort((a, b) => b.pinOrder - a.pinOrder), nextCursor }
}

// Which one is shown

const newest = latest()

/** Shows the conversation, or with null an empty page. One that is at work goes on behind it. */
async function select(id: string | null): Promise<Snapshot | null> {
  const previous = foreground()
  if (previous?.savesAttachments) throw busy('正在保存附件更改，请稍后切换')
  const identity = account()
  // Each opening takes a new turn, which makes an earlier one that is still waiting fail its next
  // check.
  const isNewest = newest()
  const check = () => {
    if (!isNewest() || foreground() !== previous || !isIdentityCurrent(identity)) throw stale()
  }
  async function read(id: string): Promise<TaskRun> {
    const record = await store.getTask(identity.userId, id)
    // Before the test for a missing record, so that an outdated opening is reported as stale, not
    // as missing.
    check()
    if (!record) throw missing('会话记录不存在')
    const run = restoreRecord(record, identity)
    if (!run) throw missing('会话记录无法读取')
    return run
  }
  return inQueue(async () => {
    check()
    // Memory goes first: restoring a conversation that is still held there would make a second
    // object, and `isCurrent` compares objects, not ids.
    const run = id ? (inMemory(id) ?? (await read(id))) : null
    // On a full device the next start may bring back another conversation, but this one opens.
    await store.setActive(identity.userId, id).catch(error => console.warn('The open conversation could not be remembered', error))
    // The last check. Nothing below waits, so the switch happens in one go.
    check()
    // Must come before `bringToFront`: once another conversation is shown, `previous` is neither
    // shown nor in `background`, `isCurrent` is false, and its work would end at the next
    // `assertRunning`.
    if (previous?.running && previous !== run && isCurrent(previous)) background.set(previous.id, previous)
    bringToFront(run)
    countAsRestored(identity)
    publish(run, { activity: false })
    return current()
  })
}

export async function openHistory(id: string): Promise<Snapshot | null> {
  if (typeof id !== 'string' || !id) throw missing('会话记录不存在')
  await select(id)
  const run = foreground()
  // Asked again after the wait, because another conversation may be shown by now.
  if (run?.id === id && !run.running) await catchUp(run)
  return current()
}

/** Shows an empty page, on which another conversation can begin. */
export async function openEmpty(): Promise<void> {
  const run = foreground()
  if (run?.savesAttachments) throw busy('正在保存附件更改，请稍后新建对话')
  // What the device has no room for stays in memory, and in the list.
  if (run) void checkpoint(run, { allowStopped: true }).catch(() => {})
  await select(null)
}

/** The user has seen how the open conversation was completed. */
export async function markRead(id: string, version: number): Promise<boolean> {
  const run = foreground()
  // Asked before and after each wait. With a completion version of 3 and a read version of 2,
  // version 3 passes once; afterwards 3 is no longer greater than 3 and the answer is false.
  const isSeen = () =>
    run !== null &&
    run === foreground() &&
    isCurrent(run) &&
    run.id === id &&
    run.status === 'completed' &&
    run.completionVersion === version &&
    version > run.readCompletionVersion
  if (!run || !isSeen()) return false
  await flushCheckpoint()
  // A conversation that is kept has to be marked in the store before memory follows; one that
  // isn't kept is marked in memory alone.
  if (!isSeen() || (isKept(run) && !(await store.markRead(run.ownerId, id, version))) || !isSeen()) return false
  setRead(run, version)
  publish(run, { activity: false })
  return true
}

// Changing one

export type HistoryChanges = Partial<Pick<store.HistoryEntry, 'title' | 'pinned' | 'folderId'>>

export async function updateHistory(id: string, { title, pinned, folderId }: HistoryChanges): Promise<store.HistoryEntry> {
  // A field that is left out stays as it is, while an empty `folderId` takes the conversation out
  // of its folder.
  const patch: store.HistoryPatch = {
    updatedAt: Date.now(),
    ...(title !== undefined && { title: historyName(title), customTitle: true }),
    ...(pinned !== undefined && { pinned: pinned === true }),
    ...(folderId !== undefined && { folderId: folderId || '' }),
  }
  const entry = await guarded(ownerId => store.updateHistory(ownerId, id, patch))
  if (!entry) throw missing('会话或文件夹不存在')
  const run = inMemory(id)
  if (run) {
    // Copied from the stored entry, not from the request, so that memory holds the title as it was
    // saved.
    organize(run, { title: entry.title, customTitle: entry.customTitle, pinned: entry.pinned, folderId: entry.folderId })
    publish(run, { activity: false })
  }
  return entry
}

export async function deleteHistory(id: string): Promise<true> {
  const atWork = () => busy('请先停止当前任务后再删除记录')
  if (inMemory(id)?.running) throw atWork()
  const deleted = await guarded(async ownerId => {
    // Asked again, because work may have begun while `guarded` waited for the queued writes.
    const letGo = inMemory(id)?.running ? null : await hold(ownerId, id)
    if (!letGo) throw atWork()
    try {
      return await store.deleteHistory(ownerId, id)
    } finally {
      letGo()
    }
  })
  const run = inMemory(id)
  // A conversation that never reached the device can still be deleted: forgetting it counts, even
  // if the store found nothing.
  const unkept = run !== undefined && forget(run)
  if (!deleted && !unkept) throw missing('会话记录不存在')
  if (run && run === foreground()) {
    // Takes a turn without using it, so that an opening that still waits can't go through after
    // the deletion.
    newest()
    run.controller.abort()
    bringToFront(null)
    countAsRestored(run.identity)
    publish()
  }
  void saveUnsaved()
  return true
}

// Folders

export const listFolders = (request?: store.PageRequest) => guarded(ownerId => store.listFolders(ownerId, request))

export async function createFolder(title: string): Promise<store.Folder> {
  const now = Date.now()
  const folder = { id: crypto.randomUUID(), title: historyName(title), pinned: false, startedAt: now, updatedAt: now }
  return (await guarded(ownerId => store.putFolder(ownerId, folder, { create: true })))!
}

export async function updateFolder(id: string, { title, pinned }: Partial<Pick<store.Folder, 'title' | 'pinned'>>): Promise<store.Folder> {
  const patch = {
    id,
    updatedAt: Date.now(),
    ...(title !== undefined && { title: historyName(title) }),
    ...(pinned !== undefined && { pinned: pinned === true }),
  }
  const folder = await guarded(ownerId => store.putFolder(ownerId, patch))
  if (!folder) throw missing('文件夹不存在')
  return folder
}

/** Its conversations stay, in no folder. */
export async function deleteFolder(id: string): Promise<true> {
  if (!(await guarded(ownerId => store.deleteFolder(ownerId, id)))) throw missing('文件夹不存在')
  for (const run of new Set([foreground(), ...background.values(), ...unsavedRuns()])) {
    // Conversations in memory carry their own `folderId`, and `listHistory` filters the unkept
    // ones by it. The set keeps one that is both shown and unsaved from being published twice.
    if (run?.folderId !== id) continue
    organize(run, { folderId: '' })
    publish(run, { activity: false })
  }
  return true
}

// Attachments of the open conversation

function openRun(): TaskRun {
  const run = foreground()
  if (!run || !isCurrent(run)) throw new AppError('请先登录并打开原会话', { code: 'ASSISTANT_TASK_MISSING' })
  return run
}

function attachmentOf(run: TaskRun, id: string): Attachment {
  const attachment = run.attachments.find(attachment => attachment.id === id)
  if (!attachment) throw new AppError('附件已不存在', { code: 'ASSISTANT_ATTACHMENT_MISSING' })
  return attachment
}

/** With its content, which the published conversation doesn't carry. */
export const getAttachment = (id: string): Attachment => ({ ...attachmentOf(openRun(), id) })

const REMOVED = '用户已删除此附件，不能再读取或引用其内容。保留此前实际完成的业务操作及回执。'

async function withoutAttachment(run: TaskRun, id: string) {
  // The arrays from before the change. Changes replace arrays instead of altering them, so these
  // can be put back as they were.
  const { attachments, messages } = run
  const left = attachments.filter(attachment => attachment.id !== id)
  setAttachments(run, left)
  report(run, { name: 'attachment_removed', result: { attachmentId: id, removed: true, message: REMOVED } })
  try {
    await checkpoint(run, { allowStopped: true })
  } catch {
    // Put back only while the list is still the one set here, so that a later change isn't
    // overwritten. The messages return with it, or the planner would go on believing that the
    // attachment is gone.
    if (isCurrent(run) && run.attachments === left) setAttachments(run, attachments, messages)
    throw new AppError('附件删除未能保存，请重试', { code: store.CHECKPOINT_FAILED })
  }
}

/** The model is told that it is gone. When that can't be kept, the attachment stays. */
export async function removeAttachment(id: string): Promise<true> {
  const run = openRun()
  if (run.running || run.status === 'planning' || run.status === 'running') throw busy('请先停止当前任务后再删除附件')
  attachmentOf(run, id)
  const letGo = await claim(run)
  try {
    // All three conditions are tested again, because the conversation may have been left, started
    // or changed while the claim was awaited.
    if (run !== openRun()) throw stale('附件')
    if (run.running) throw busy('请先停止当前任务后再删除附件')
    attachmentOf(run, id)
    // While `savesAttachments` is set, `select` and `openEmpty` refuse to leave this conversation.
    await whileRunning(run, withoutAttachment(run, id), { savesAttachments: true })
  } finally {
    letGo()
  }
  if (!isCurrent(run)) throw stale('附件')
  publish(run, { activity: false })
  return true
}
