/*
 * Drives the history sheet through real document events: keys, clicks, input, submits and pointer
 * moves go to the app's own handlers, and the outcome is read from the page. Conversations and
 * folders are stored with the functions the app uses, under an account made for each test. Since
 * storing takes time, outcomes are mostly awaited with vi.waitFor. Listeners, dialogs and
 * conversations in memory outlive a test and are therefore cleared after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Account, makeAccount } from '../../../tests/support/accounts.ts'
import { handleClick, handleInput, handleSubmit } from '../../app/commands.ts'
import { handleDocumentKeydown } from '../../app/keys.ts'
import { closeDialog, dialogOpen } from '../../core/page/dialogs.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { addRoom } from '../../core/rooms.ts'
import { isHeld } from '../chat/chat-page.ts'
import { checkpoint } from '../conversations/checkpoints.ts'
import { createFolder, listHistory, updateHistory } from '../conversations/history.ts'
import { background, bringToFront, current, publish } from '../conversations/in-memory.ts'
import { beginConversation } from '../conversations/run.fixture.ts'
import { workOn } from '../conversations/run.ts'
import { assistantOf } from '../tools/context.fixture.ts'
import { historyCommands, historyInputs, historyKeys, historySubmits, openHistory } from './history-panel.ts'

/**
 * They sit on the document, so events made by hand must bubble. Removing them needs the same
 * functions again, hence one table for both.
 */
const listeners = { click: handleClick, input: handleInput, submit: handleSubmit, keydown: handleDocumentKeydown }

let ann: Account
beforeEach(async () => {
  openTestPage()
  // Makes the history commands known to the general handlers above.
  addRoom('assistant', { clicks: historyCommands, inputs: historyInputs, submits: historySubmits, keys: historyKeys })
  for (const [type, listener] of Object.entries(listeners)) document.addEventListener(type, listener as EventListener)
  ann = await makeAccount()
  assistantOf(ann)
})
afterEach(() => {
  for (const [type, listener] of Object.entries(listeners)) document.removeEventListener(type, listener as EventListener)
  // Closes one dialog after another until closeDialog returns something falsy.
  while (closeDialog());
  background.clear()
  bringToFront(null)
})

/**
 * Stores one conversation for each title, one after the other, so the last title is the newest and
 * comes first among the unpinned. The ids are returned in the order of the titles.
 */
async function keep(...titles: string[]) {
  const ids: string[] = []
  for (const title of titles) {
    const run = beginConversation(title)
    await checkpoint(run)
    ids.push(run.id)
  }
  return ids
}

const sheet = () => document.querySelector<HTMLElement>('#assistantHistory .sheet')!
const find = (selector: string) => sheet().querySelector<HTMLElement>(selector)!
/**
 * In the order of the page: each folder's name, then its open conversations, then those in no
 * folder. Folder names count too.
 */
const shown = () => [...sheet().querySelectorAll('[data-history-folder] b, [data-history-row] b')].map(({ textContent }) => textContent)
/**
 * Goes to the focused element, so a step also fails when the focus was left in the wrong place.
 */
const key = (name: string, more = {}) =>
  document.activeElement!.dispatchEvent(new KeyboardEvent('keydown', { key: name, bubbles: true, cancelable: true, ...more }))
const focused = () => document.activeElement?.textContent?.trim()

test('by keyboard: a conversation is named, filed, pinned and deleted', async () => {
  const [first, second] = await keep('第一段', '第二段')
  await createFolder('高考')
  await openHistory()
  expect(shown()).toEqual(['高考', '第二段', '第一段'])

  find(`[data-assistant-history="${first}"]`).focus()
  key('F10', { shiftKey: true })
  expect(focused()).toBe('置顶')
  // The first step back closes just the menu and returns the focus to its row.
  key('Escape')
  expect(focused()).toBe('第一段')
  key('ContextMenu')
  find('.ai-assistant-history-row-menu [data-history-operation="rename"]').click()
  const name = document.activeElement as HTMLInputElement
  name.value = ' '
  // Setting a value by script fires no event, and the panel would not learn of it.
  name.dispatchEvent(new Event('input', { bubbles: true }))
  const folders = find('select') as HTMLSelectElement
  // The first option stands for no folder; the second is the folder made above.
  folders.value = folders.options[1].value
  folders.dispatchEvent(new Event('input', { bubbles: true }))
  const form = find('form') as HTMLFormElement
  // Turns the browser's own checks off, so the refusal has to come from saving.
  form.noValidate = true
  form.requestSubmit()
  await vi.waitFor(() => expect(find('form [role=alert]').textContent).toBe('名称须为1至120个字'))
  name.value = '单词'
  name.dispatchEvent(new Event('input', { bubbles: true }))
  // The folder is not chosen again: the refused form has kept it.
  form.requestSubmit()
  await vi.waitFor(() => expect(shown()).toEqual(['高考', '单词', '第二段']))
  expect(find('.children b').textContent).toBe('单词')

  // Newer than the second, which can come before it only by being pinned.
  await keep('第三段')
  // The sheet is still open, so this just reads the list anew.
  await openHistory()
  find(`[data-assistant-history="${second}"]`).focus()
  key('ContextMenu')
  find('.ai-assistant-history-row-menu [data-history-operation="pin"]').click()
  await vi.waitFor(() => expect(shown()).toEqual(['高考', '单词', '第二段', '第三段']))
  find('[data-history-menu]').click()
  find('.ai-assistant-history-row-menu [data-history-operation="delete"]').click()
  find('[type=submit]').click()
  // The folder is gone but its conversation is kept, now among the loose ones, behind the pinned
  // and the newer.
  await vi.waitFor(() => expect(shown()).toEqual(['第二段', '第三段', '单词']))
  // Neither a form nor a menu is open any more, so one step back closes the sheet.
  key('Escape')
  expect(dialogOpen()).toBe(false)
})

test('reads on, page by page, and follows the work that goes on', async () => {
  const { id: folderId } = await createFolder('高考')
  const ids = await keep(...Array.from({ length: 45 }, (_, i) => `第${i}段`))
  // Files 22 of the 45, which leaves 23 loose; both groups are longer than one page of 20.
  for (const id of ids.slice(0, 22)) await updateHistory(id, { folderId })
  await openHistory()
  // One folder name, 20 of its conversations and 20 loose ones.
  expect(shown()).toHaveLength(41)
  find('[data-history-folder-more]').click()
  // The folder's other 2 are added.
  await vi.waitFor(() => expect(shown()).toHaveLength(43))
  find('[data-assistant-action="history-more"]').click()
  // The other 3 loose ones are added, which makes 45 conversations and one folder.
  await vi.waitFor(() => expect(shown()).toHaveLength(46))
  // The titles all differ, so an entry drawn twice would make the set smaller.
  expect(new Set(shown()).size).toBe(46)

  const run = beginConversation('新的')
  await checkpoint(run)
  // The new conversation must be in the list that was read, for news of an unknown one is ignored.
  await openHistory()
  workOn(run, 'planning')
  publish(run)
  // Not awaited: publishing is expected to redraw the row at once.
  expect(find(`[data-history-row="${run.id}"] .spinner`)).not.toBeNull()
  find(`[data-assistant-history="${ids[44]}"]`).click()
  await vi.waitFor(() => expect(dialogOpen()).toBe(false))
  expect(current()?.id).toBe(ids[44])
})

/**
 * The middle of the element, in the window coordinates that pointer events carry.
 */
const at = (element: Element) => {
  const { x, y, width, height } = element.getBoundingClientRect()
  return { clientX: x + width / 2, clientY: y + height / 2 }
}
/**
 * The fixed pointerId makes separate calls count as one finger.
 */
function point(type: string, target: Element, { clientX, clientY }: { clientX: number; clientY: number }) {
  target.dispatchEvent(new PointerEvent(type, { clientX, clientY, isPrimary: true, pointerId: 1, bubbles: true, cancelable: true }))
}

test('a row is drawn aside or dragged into a folder, and scrolling leaves it alone', async () => {
  // The browser knows no active pointer behind events made by hand, and the real method would
  // throw.
  vi.spyOn(Element.prototype, 'setPointerCapture').mockImplementation(() => {})
  const [other, id] = await keep('别的', '一段')
  const folder = await createFolder('高考')
  await openHistory()
  const row = () => find(`[data-history-row="${id}"]`)
  // One whole stroke from the middle of the row, which is looked up again each time because an
  // opened row may have moved.
  const go = (dx: number, dy = 0) => {
    const from = at(row())
    const to = { clientX: from.clientX + dx, clientY: from.clientY + dy }
    point('pointerdown', row(), from)
    point('pointermove', row(), to)
    point('pointerup', row(), to)
  }
  // Sideways and downward movement, then whether the row is open afterwards. Each case starts from
  // the state the last one left: 60 to the left does not open it and 61 does; then 113 to the
  // right leaves it open and 114 closes it. The stroke of -80 and 90 is mostly downward and counts
  // as scrolling.
  const cases = [
    [-60, 0, false],
    [-9, 0, false],
    [-80, 90, false],
    [-61, 0, true],
    [113, 0, true],
    [114, 0, false],
  ] as const
  for (const [dx, dy, open] of cases) {
    go(dx, dy)
    // The distances are compared along with the result so that a failure names its case.
    expect([dx, dy, row().hasAttribute('data-open'), row().querySelector<HTMLElement>('.rail')!.inert]).toEqual([dx, dy, open, !open])
  }
  go(-61)
  const next = find(`[data-assistant-history="${other}"]`)
  point('pointerdown', next, at(next))
  point('pointerup', next, at(next))
  next.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 }))
  // The tap on the other row has only put this one back; nothing is held, so no conversation is
  // being opened.
  expect([row().hasAttribute('data-open'), isHeld()]).toEqual([false, false])

  // No movement follows: keeping the finger still is what starts the drag.
  point('pointerdown', row(), at(row()))
  await vi.waitFor(() => expect(document.querySelector('.ai-assistant-history-drag-ghost')?.textContent).toBe('一段'))
  const target = at(find('[data-history-folder]'))
  point('pointermove', row(), target)
  await vi.waitFor(() => expect(find('.ai-assistant-history-drop-target').textContent).toContain('高考'))
  point('pointerup', row(), target)
  expect(document.querySelector('.ai-assistant-history-drag-ghost')).toBeNull()
  // First the store is asked, then the page, which follows once the list has been read again.
  await vi.waitFor(async () => expect((await listHistory({ folderId: folder.id })).items).toHaveLength(1))
  await vi.waitFor(() => expect(find('.children b').textContent).toBe('一段'))
  vi.restoreAllMocks()
})
