/*
 * Checks that conversations survive on the device: through a reload, a full disk, a second page,
 * changes by the user and the removal of an account. The tests write to the browser's real
 * IndexedDB, which isn't emptied between them; each works with an account of its own instead. What
 * lives in memory is shared by the modules and is therefore cleared after each test. Another page
 * is imitated by writing to the store directly, past the revision that this page remembers.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import { type Account, makeAccount } from '../../../tests/support/accounts.ts'
import { signInAs } from '../../cloud/cloud.fixture.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { assistantOf } from '../tools/context.fixture.ts'
import { checkpoint, claim, clearOwner, flushCheckpoint, keepLeaving, ready } from './checkpoints.ts'
import * as history from './history.ts'
import { background, bringToFront, foreground } from './in-memory.ts'
import { beginConversation } from './run.fixture.ts'
import { say, type TaskRun } from './run.ts'
import * as store from './store.ts'

// A device on which an older version has kept its one conversation.
beforeAll(async () => {
  // Has to exist before the store is first used. `onupgradeneeded` creates the object store and
  // puts in a record without title, `updatedAt` or `pinned`.
  const request = indexedDB.open('quillora-assistant-tasks-v1', 1)
  request.onupgradeneeded = () => {
    const chat = [{ id: 'm', role: 'user', content: '以前的', at: 1 }]
    const record = { schemaVersion: 1, ownerId: 'old', id: '1', status: 'running', receipts: [], chat, startedAt: 5 }
    request.result.createObjectStore('tasks').put(record, 'old')
  }
  await new Promise(done => {
    request.onsuccess = done
  })
  // An open connection would hold up a later upgrade or deletion of this database.
  request.result.close()
})

let ann: Account
beforeEach(async () => {
  openTestPage()
  ann = await makeAccount()
  assistantOf(ann)
})
afterEach(() => {
  // Also undoes the failing `put` of a full device when a test ends early, so the next one can
  // write.
  vi.restoreAllMocks()
  background.clear()
  bringToFront(null)
})

const titles = async (request?: store.HistoryRequest) => (await history.listHistory(request)).items.map(({ title }) => title)
/** The page is loaded anew. */
const reload = () => {
  // `ready` gives back what is in front, and looks on the device just once for each sign-in. Both
  // have to be renewed before it reads again.
  bringToFront(null)
  signInAs(ann)
  return ready()
}
function fillDevice() {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Only writing fails; reading and deleting still work. The caller gets the spy, so that it can
  // make room again with `mockRestore`.
  return vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
}

/** What another page of this browser has made of the conversation. */
async function continueElsewhere(run: TaskRun, text: string) {
  const record = (await store.getTask(ann.id, run.id))!
  const chat = [...record.chat, { id: text, role: 'user' as const, content: text, at: Date.now() }]
  // `since` names the revision just read, so the store accepts this write. The device then has a
  // revision that this page doesn't know.
  expect(await store.put(ann.id, { ...record, chat, revision: text }, { since: record.revision })).toBe(true)
}

it('brings back a conversation with its calls and files, and lets what was interrupted wait for the user', async () => {
  const call = { id: '0:1:a', modelId: 'a', name: 'save_note', arguments: { apiKey: 'x' }, operationId: 'o', fingerprint: '' }
  // One receipt stands under two ids and is also pending, as when a call is met again in a later
  // step.
  const receipt = { ...call, readOnly: false, status: 'pending' as const, userTurn: 0, attempted: true }
  const run = beginConversation('请帮我做一本词书', {
    status: 'running',
    receipts: new Map([
      ['0:1:a', receipt],
      ['0:2:a', receipt],
    ]),
    pendingCalls: [receipt],
    steps: [{ id: '0:1:a', name: 'save_note', title: '', status: 'running', startedAt: 1, summary: '', error: '' }],
    attachments: [{ id: 'f', name: 'a.txt', kind: 'document', type: 'text/plain', content: 'text', file: new Blob(['text']) }],
  })
  // A spy without a replacement: the writes still happen and are merely counted.
  const written = vi.spyOn(IDBObjectStore.prototype, 'put')
  for (let i = 0; i < 3; i++) await checkpoint(run)
  // Three checkpoints, but the file itself is written once.
  expect(written.mock.calls.filter(([value]) => value instanceof Blob)).toHaveLength(1)
  expect(await reload()).toMatchObject({
    id: run.id,
    title: '做一本词书',
    status: 'paused',
    recovered: true,
    steps: [{ status: 'paused' }],
  })
  const back = foreground()!
  expect(back.pendingCalls[0]).toMatchObject({ operationId: 'o', attempted: true, arguments: { apiKey: '[已隐藏]' } })
  // Three references, two receipts and one pending call, have to be one object. With copies, a
  // change of status would reach only one of them.
  expect(new Set([...back.receipts.values(), ...back.pendingCalls]).size).toBe(1)
  expect(await history.getAttachment('f').file?.text()).toBe('text')
  await history.removeAttachment('f')
  expect(await reload()).toMatchObject({ attachments: [] })
  // The removal is also told in the last message, so a conversation that goes on doesn't count on
  // the file.
  expect(foreground()!.messages.at(-1)?.content).toContain('attachment_removed')
})

it('takes over what an older version has kept', async () => {
  // The title comes from the first user message, and `updatedAt` from `startedAt`, which is 5.
  expect(await store.get('old')).toMatchObject({ id: '1', title: '以前的', updatedAt: 5, pinned: false })
  expect((await store.list('old')).items).toHaveLength(1)
})

it('keeps every conversation while the device is full, and lets the user make room', async () => {
  const old = beginConversation('旧对话')
  // Written while there is still room, so that there is something to delete later.
  await checkpoint(old)
  const run = beginConversation('新对话')
  const device = fillDevice()
  await expect(checkpoint(run)).rejects.toMatchObject({ code: 'ASSISTANT_CHECKPOINT_FAILED', message: expect.stringContaining('已满') })
  await history.openHistory(old.id)
  // The new conversation was never written: it is listed from memory, together with the one on the
  // device.
  expect(await titles()).toEqual(['新对话', '旧对话'])
  expect(await history.openHistory(run.id)).toMatchObject({ messages: [{ content: '新对话' }] })
  await history.openEmpty()
  expect(foreground()).toBeNull()
  device.mockRestore()
  await history.deleteHistory(old.id)
  // Deleting makes room, and the waiting conversation is then written without a further step by
  // the user. That write goes through the queue, so the test waits for it before it looks.
  await flushCheckpoint()
  expect((await store.getTask(ann.id, run.id))?.chat).toMatchObject([{ content: '新对话' }])
  expect(await titles()).toEqual(['新对话'])
})

it('lets two pages go on with one conversation, and neither replaces what the other has added', async () => {
  const run = beginConversation('第一句')
  await checkpoint(run)
  await continueElsewhere(run, '第二句')
  // An idle copy says nothing new.
  await checkpoint(run)
  // Takes the lock first and then catches up, which is why the second sentence is there
  // afterwards.
  const letGo = await claim(run)
  expect(run.chat.map(({ content }) => content)).toEqual(['第一句', '第二句'])
  // Web Locks don't let a holder in twice, so a second claim from the same page is turned away as
  // one from another page would be.
  await expect(claim(run)).rejects.toMatchObject({ code: 'ASSISTANT_BUSY' })
  await expect(history.deleteHistory(run.id)).rejects.toMatchObject({ code: 'ASSISTANT_BUSY' })
  say(run, 'user', '第三句')
  // Accepted this time: catching up has given this page the revision that the device has.
  await checkpoint(run)
  letGo()
  expect(await reload()).toMatchObject({ messages: [{}, {}, { content: '第三句' }] })
})

it('keeps what the user has chosen for a conversation, and its folder only as long as that exists', async () => {
  const folder = await history.createFolder(' 考试 ')
  await history.openEmpty()
  const run = beginConversation('写作', { folderId: folder.id })
  await checkpoint(run)
  // Newer than the first conversation, which without its pin would be listed last.
  for (const name of ['一', '二', '三']) await checkpoint(beginConversation(name))
  expect(await titles({ folderId: folder.id })).toEqual(['写作'])
  expect(await history.updateHistory(run.id, { title: '雅思', pinned: true })).toMatchObject({ customTitle: true, folderId: folder.id })
  await history.openHistory(run.id)
  // A copy in memory with other values: the checkpoint must not write these over what the user
  // chose in the history.
  Object.assign(foreground()!, { title: '别的', pinned: false, folderId: '' })
  await checkpoint(foreground()!)
  // The pinned one leads, and the others follow from the newest to the oldest.
  expect(await titles()).toEqual(['雅思', '三', '二', '一'])
  const first = await history.listHistory({ limit: 3 })
  expect(first.items).toHaveLength(3)
  // Of four conversations the first three fill the page, so the cursor leads to the one that is
  // left.
  expect(await titles({ limit: 3, cursor: first.nextCursor })).toEqual(['一'])
  await expect(history.updateHistory(run.id, { folderId: 'gone' })).rejects.toThrow('会话或文件夹不存在')
  await history.deleteFolder(folder.id)
  // The conversation outlives its folder and counts as having none, together with the three
  // others.
  expect((await history.listHistory({ folderId: '' })).items).toHaveLength(4)
  await expect(history.updateFolder(folder.id, { title: '又来' })).rejects.toThrow('文件夹不存在')
})

it('tells once that a conversation was completed', async () => {
  const run = beginConversation('问', { status: 'completed', completionVersion: 1 })
  await checkpoint(run)
  expect((await history.listHistory()).items[0].unread).toBe(true)
  // Version 2 was never completed, so marking it changes nothing; version 1 was, and is now read.
  expect([await history.markRead(run.id, 2), await history.markRead(run.id, 1)]).toEqual([false, true])
  await reload()
  // Looked at after a reload, so the mark must have reached the device.
  expect((await history.listHistory()).items[0].unread).toBe(false)
})

it('leaves nothing of a deleted account, and everything of the others', async () => {
  const run = beginConversation('我的')
  await checkpoint(run)
  // This id begins with the whole id of the first account: a removal that went by the prefix would
  // take it along.
  const other = { ...(await store.getTask(ann.id, run.id))!, ownerId: `${ann.id}0` }
  await store.put(other.ownerId, other)
  // Not awaited: the write is still queued when the removal is asked for, and the removal has to
  // come after it.
  keepLeaving(run, { activate: true })
  await clearOwner(ann.id)
  expect([await store.get(ann.id), (await store.list(ann.id)).items]).toEqual([null, []])
  expect(await store.get(other.ownerId)).toMatchObject({ chat: [{ content: '我的' }] })
})
