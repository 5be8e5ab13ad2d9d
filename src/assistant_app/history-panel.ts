/*
 * Shows saved conversations and their folders in a sheet, where they can be paged through, opened,
 * renamed, pinned, moved and deleted. One module-wide panel object holds what is shown; handlers
 * alter it and call draw, which patches fresh markup into the sheet. Work that waits takes a pin
 * on the open sheet first and touches the panel afterwards only while that pin holds. A saved
 * change is followed by reading the list anew from its first page. The command lists at the end
 * tie markup attributes to the handlers.
 */
import { createFolder, deleteFolder, deleteHistory, listFolders, listHistory, updateFolder, updateHistory } from '../assistant/history.ts'
import { current, type Snapshot, subscribe } from '../assistant/run.ts'
import type { Folder, HistoryEntry } from '../assistant/store.ts'
import type { Command } from '../core/commands.ts'
import { toast } from '../core/display.ts'
import { failureText } from '../core/failure.ts'
import { closeDialog, dismissTopLayer, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { patch } from '../core/patch.ts'
import { latest } from '../core/pin.ts'
import { holding, instructionField, isHeld } from './chat-page.ts'
import { chooseFolder, chosenFolder, emptyComposer } from './composer.ts'
import { newConversation, openConversation } from './conversations.ts'
import { cancelHistoryGesture, followHistoryGestures, isDragging, isRowHeld } from './history-gestures.ts'
import { type DialogKind, type EntryType, type HistoryDialog, type HistoryPanel, historyMarkup } from './history-markup.ts'

/** The sheet with the account's past conversations on this device, in their folders. */

const PAGE = 20
/** So many folders are read at the same time. */
const TOGETHER = 4

/**
 * A function, not a constant, so that each closing gets new Sets and a new Map. A shared object
 * would carry folded folders and old cursors into the next opening.
 */
const closedPanel = (): HistoryPanel => ({
  ...{ items: [], folders: [], collapsed: new Set(), childCursors: new Map(), folderLoading: new Set() },
  ...{ nextCursor: null, folderCursor: null, loading: false, error: '', menu: null, dialog: null, swipedId: '' },
})
let panel = closedPanel()
/**
 * Null while the list is closed. draw, button and entryButton then do nothing, and the `new`
 * command here does not apply.
 */
let sheet: HTMLElement | null = null

// The sheet

function openSheet() {
  // loadHistory comes through here for further pages and after changes too, so an open sheet must
  // be kept as it is.
  if (sheet) return
  const end = subscribe(followConversation)
  const root = openDialog('记录', historyMarkup(panel, { busy: isHeld(), saving: false }), {
    layer: 'assistantHistory',
    plain: true,
    dismiss: stepBack,
    closed() {
      end()
      cancelHistoryGesture()
      panel = closedPanel()
      sheet = null
    },
  })
  sheet = root.querySelector<HTMLElement>('.sheet')!
  button('history-close')?.focus({ preventScroll: true })
  followHistoryGestures(sheet, {
    // While a change is being saved, a drop would be lost: change returns at once when 'saving' is
    // held.
    isFree: () => !panel.dialog && !isHeld('saving'),
    swiped(id) {
      panel.swipedId = id
      panel.menu = null
    },
    dropped: moveConversation,
    ended: draw,
  })
  sheet.addEventListener('contextmenu', event => {
    const row = event.target instanceof Element && event.target.closest<HTMLElement>('[data-history-row]')
    if (!row) return
    // Reached only for a row, so elsewhere in the sheet the browser keeps its own menu.
    event.preventDefault()
    showConversationMenu(row.dataset.historyRow!)
  })
}

/** Out of the form, then of the menu, then of the list. */
function stepBack(): boolean {
  if (panel.dialog) closeHistoryDialog()
  else if (panel.menu) {
    // Taken out before the menu is cleared, because focus goes back to its row only after drawing.
    const { type, id } = panel.menu
    panel.menu = null
    draw()
    entryButton(type, id)?.focus({ preventScroll: true })
  } else return true
  // False as long as there was something to step out of; true means that only the list itself was
  // left.
  return false
}

export function closeHistory() {
  if (sheet) closeDialog(sheet)
}

const button = (verb: string) => sheet?.querySelector<HTMLElement>(`[data-assistant-action="${verb}"]`)
/**
 * Compares the ids in script instead of building a selector from them, so an id needs no escaping.
 * Gives undefined when the row is not drawn.
 */
const entryButton = (type: EntryType, id: string) =>
  [...(sheet?.querySelectorAll<HTMLElement>('[data-assistant-history], [data-history-folder]') ?? [])].find(
    ({ dataset }) => (type === 'folder' ? dataset.historyFolder : dataset.assistantHistory) === id,
  )

/** Where the list stood before a form took its place. */
let scrolled = 0

function draw() {
  // Under a finger nothing moves.
  if (!sheet || isDragging()) return
  cancelHistoryGesture()
  // Must be read before the patch, which may remove or disable the focused element. Focus then
  // goes to the close button, so the keyboard stays inside the sheet.
  const focused = document.activeElement
  const place = sheet.querySelector('.ai-assistant-history-list')
  const hadForm = sheet.querySelector('form') !== null
  // Only the list's own position is remembered. Say it stands at 340 when a form opens: 340 is
  // kept and the form starts at 0. Drawing the form again leaves 340 alone, and the drawing that
  // closes it still finds the old form, so 340 is restored.
  if (place && !hadForm) scrolled = place.scrollTop
  patch(sheet, historyMarkup(panel, { busy: isHeld(), saving: isHeld('saving'), currentId: current()?.id }))
  if (place) place.scrollTop = panel.dialog ? 0 : scrolled
  if (focused && (!focused.isConnected || focused.matches(':disabled'))) button('history-close')?.focus({ preventScroll: true })
}

/** A conversation goes on: its row tells how it stands. While the user is doing something with a row, the list waits. */
function followConversation(shown: Snapshot | null, { behind, streaming }: { behind?: Snapshot; streaming?: boolean }) {
  const changed = behind ?? shown
  const entry = panel.items.find(({ id }) => id === changed?.id)
  // Streaming reports and those that change neither status nor unread end here, so the list is not
  // drawn for every piece of an answer.
  if (streaming || !changed || !entry || (entry.status === changed.status && entry.unread === changed.unread)) return
  // Noted even when drawing has to wait; the next draw for any other reason then shows it.
  Object.assign(entry, { status: changed.status, unread: changed.unread })
  if (!panel.dialog && !panel.menu && !panel.swipedId && !isRowHeld()) draw()
}

// Reading

/** Each once; the later copy stands in the place of the earlier one. */
const merged = <Item extends { id: string }>(...lists: readonly Item[][]): Item[] => [
  ...new Map(lists.flat().map(item => [item.id, item])).values(),
]

const newest = latest()
/** Still the same list of the same account? */
function pinList(last = () => true) {
  // By default only the sheet counts. loadHistory adds its own check, so that an older reading
  // gives way to a newer one.
  const open = pinDialog(sheet)
  return () => open() && last()
}

async function folderPages(folders: readonly Folder[]) {
  const pages: { id: string; page: Awaited<ReturnType<typeof listHistory>> }[] = []
  // Ten folders are read as 4, 4 and 2, each group after the one before. The pages keep the order
  // of the folders, and one failed reading fails the whole call.
  for (let i = 0; i < folders.length; i += TOGETHER) {
    const some = folders.slice(i, i + TOGETHER)
    pages.push(...(await Promise.all(some.map(async ({ id }) => ({ id, page: await listHistory({ folderId: id, limit: PAGE }) })))))
  }
  return pages
}

function addFolders(pages: Awaited<ReturnType<typeof folderPages>>) {
  // Conversations of all folders lie in one flat list beside those without a folder; only the
  // cursors are kept per folder.
  panel.items = merged(panel.items, ...pages.map(({ page }) => page.items))
  for (const { id, page } of pages) panel.childCursors.set(id, page.nextCursor)
}

/** What is read for a list that is still open is drawn, and so is why it could not be read. */
async function reading(current: () => boolean, otherwise: string, work: () => Promise<unknown>) {
  // A failure ends here as text in the panel, so callers need not catch. Once the list is closed
  // or outdated, the result is dropped without a word.
  try {
    await work()
  } catch (error) {
    if (current()) panel.error = failureText(error, otherwise)
  }
  if (current()) draw()
}

/** Opens the list and reads it anew; `more`: its next page. What is shown stays until the new one is there. */
export async function loadHistory(more = false): Promise<void> {
  openSheet()
  // Must follow openSheet, since the pin is taken on the sheet.
  const current = pinList(newest())
  Object.assign(panel, { loading: true, error: '' })
  draw()
  await reading(current, '记录读取失败，请重试', async () => {
    try {
      const cursor = more ? panel.nextCursor : null
      const [page, folders] = await Promise.all([
        listHistory({ folderId: '', limit: PAGE, cursor }),
        more ? null : listFolders({ limit: PAGE }),
      ])
      // The first page of each folder is awaited before anything is assigned, so the old list
      // stays whole until the new one is complete.
      const pages = folders ? await folderPages(folders.items) : []
      // Nothing is awaited from here on, so items, folders and cursors change together.
      if (!current()) return
      panel.nextCursor = page.nextCursor
      // A further page is added to what is there: 20 shown and 20 read with one in common make 39.
      // A fresh reading drops the old items.
      panel.items = merged(more ? panel.items : [], page.items)
      // The folders start again at their first pages, so their old cursors must go. For a further
      // page `folders` is null and the folders stay untouched.
      if (folders) Object.assign(panel, { folders: folders.items, folderCursor: folders.nextCursor, childCursors: new Map() })
      addFolders(pages)
    } finally {
      // Runs before the draw in `reading`, so the loading state also disappears after a failure.
      if (current()) panel.loading = false
    }
  })
}

const moreFolders = () => {
  const current = pinList()
  const cursor = panel.folderCursor
  return reading(current, '文件夹读取失败', async () => {
    const folders = await listFolders({ limit: PAGE, cursor })
    const pages = await folderPages(folders.items)
    // Two quick presses read with the same cursor. The first to finish moves it on, and the second
    // is then dropped.
    if (!current() || panel.folderCursor !== cursor) return
    panel.folders = merged(panel.folders, folders.items)
    panel.folderCursor = folders.nextCursor
    addFolders(pages)
  })
}

async function moreFolderConversations(id: string) {
  const cursor = panel.childCursors.get(id)
  // No cursor means that the folder has no further page; a folder already being read is not read
  // twice.
  if (!cursor || panel.folderLoading.has(id)) return
  const current = pinList()
  panel.folderLoading.add(id)
  draw()
  await reading(current, '会话读取失败', async () => {
    try {
      const page = await listHistory({ folderId: id, limit: PAGE, cursor })
      // If the list was read anew meanwhile, this folder's cursor may have changed, and the page
      // no longer continues what is shown.
      if (current() && panel.childCursors.get(id) === cursor) addFolders([{ id, page }])
    } finally {
      if (current()) panel.folderLoading.delete(id)
    }
  })
}

// Changing

/** One change at a time; the list is read anew after it. */
async function change(otherwise: string, work: () => Promise<unknown>) {
  if (isHeld('saving')) return
  const current = pinList()
  Object.assign(panel, { menu: null, swipedId: '', error: '' })
  try {
    // Begun before the draw and awaited after it, so that the draw can already show the saving
    // state.
    const saved = holding('saving', work)
    draw()
    await saved
    // loadHistory reports a failed reading itself, so `otherwise` speaks of the change and not of
    // the list.
    if (current()) await loadHistory()
  } catch (error) {
    if (!current()) return
    panel.error = failureText(error, otherwise)
    draw()
  }
}

const entryOf = (type: EntryType, id: string) =>
  (type === 'folder' ? panel.folders : panel.items).find((entry: Folder | HistoryEntry) => entry.id === id)

async function operate({ dataset }: HTMLElement) {
  const type = dataset.historyType as EntryType
  const entry = entryOf(type, dataset.historyTarget!)
  if (!entry || isHeld('saving')) return
  const { id, pinned } = entry
  // Everything but pinning needs a form first; nothing is saved until that is submitted.
  if (dataset.historyOperation !== 'pin') return openHistoryDialog(dataset.historyOperation as DialogKind, type, entry)
  await change('置顶未能保存', () => (type === 'folder' ? updateFolder(id, { pinned: !pinned }) : updateHistory(id, { pinned: !pinned })))
  // The list has been read anew and the row may stand elsewhere, so its button is looked up again
  // by id.
  entryButton(type, id)?.focus()
}

function moveConversation(id: string, folderId: string) {
  if (!entryOf('folder', folderId)) return
  // Unfolds the target, so that the conversation can be seen where it was dropped.
  panel.collapsed.delete(folderId)
  return change('移动未能保存', () => updateHistory(id, { folderId }))
}

// The form

/** Asks for a name, or whether something may be deleted. */
export function openHistoryDialog(kind: DialogKind, type: EntryType, entry?: Folder | HistoryEntry) {
  const folderId = entry && 'folderId' in entry ? entry.folderId : ''
  // The form works on copies. Typing changes only the dialog, so cancelling leaves the entry in
  // the list as it was.
  const dialog: HistoryDialog = { kind, type, id: entry?.id ?? '', folderId, value: entry?.title ?? '', error: '' }
  Object.assign(panel, { menu: null, swipedId: '', dialog })
  draw()
  sheet?.querySelector<HTMLElement>('[name="title"], [data-assistant-action="history-dialog-cancel"]')?.focus({ preventScroll: true })
}

function closeHistoryDialog() {
  const { type, id } = panel.dialog!
  panel.dialog = null
  draw()
  // A folder still to be created has the id '', for which no row is found.
  entryButton(type, id)?.focus({ preventScroll: true })
}

async function save({ kind, type, id, value, folderId }: HistoryDialog) {
  if (kind === 'create') return createFolder(value)
  // A conversation's form also carries its folder, so renaming can move it in the same step.
  if (kind === 'rename') return type === 'folder' ? updateFolder(id, { title: value }) : updateHistory(id, { title: value, folderId })
  if (type === 'folder') {
    await deleteFolder(id)
    // Only after the deletion has succeeded, so a failed one leaves the user's chosen folder
    // alone.
    if (chosenFolder()?.id === id) chooseFolder(null)
  } else {
    await deleteHistory(id)
    emptyComposer(id)
  }
}

async function submitHistoryDialog() {
  const { dialog } = panel
  if (!dialog || isHeld('saving')) return
  const open = pinList()
  // Compares the dialog object itself: an answer that comes after the form was left must not close
  // or mark another one.
  const current = () => open() && panel.dialog === dialog
  dialog.error = ''
  try {
    const saved = holding('saving', () => save(dialog))
    draw()
    await saved
    if (!current()) return
    closeHistoryDialog()
    await loadHistory()
  } catch (error) {
    if (!current()) return
    // The form stays open with what was typed, ready for another try.
    dialog.error = failureText(error, '操作未能保存')
    draw()
    sheet?.querySelector<HTMLElement>('[name="title"]')?.focus({ preventScroll: true })
  }
}

// Menus

function toggleMenu(type: EntryType, id: string) {
  const isOpen = panel.menu?.type === type && panel.menu.id === id
  Object.assign(panel, { menu: isOpen ? null : { type, id }, swipedId: '' })
  draw()
  const menu = sheet?.querySelector('.ai-assistant-history-row-menu')
  // When the press closed the menu, none is found and focus is left alone.
  menu?.querySelector('button')?.focus({ preventScroll: true })
  menu?.scrollIntoView({ block: 'nearest' })
}

function showConversationMenu(id: string) {
  if (!entryOf('conversation', id)) return
  // Cleared first, because toggleMenu would close a menu already open for this conversation.
  panel.menu = null
  toggleMenu('conversation', id)
}

/** What a right click does, by keyboard. */
function openMenuByKey({ key, shiftKey, target }: KeyboardEvent): boolean {
  if (key !== 'ContextMenu' && !(shiftKey && key === 'F10')) return false
  const row = target instanceof Element && target.closest<HTMLElement>('[data-history-row]')
  if (row) showConversationMenu(row.dataset.historyRow!)
  return Boolean(row)
}

// Going on

async function openEntry({ dataset }: HTMLElement) {
  // A tap on a row that is drawn aside puts it back.
  if (panel.swipedId) {
    panel.swipedId = ''
    return draw()
  }
  const current = pinList()
  try {
    const opened = openConversation(dataset.assistantHistory!)
    draw()
    // Without a truthy result the list stays open and is only drawn again.
    if ((await opened) && current()) return closeHistory()
  } catch (error) {
    if (current()) panel.error = failureText(error, '记录无法打开')
  }
  if (current()) draw()
}

async function begin(folder: Folder | null, otherwise: string) {
  const current = pinList()
  try {
    const begun = newConversation(folder)
    draw()
    if ((await begun) && current()) {
      // The list goes first, so that focus lands in the instruction field and not behind the
      // sheet.
      closeHistory()
      instructionField()?.focus({ preventScroll: true })
    }
  } catch (error) {
    if (current()) toast(failureText(error, otherwise))
  }
  if (current()) draw()
}

function fold({ dataset }: HTMLElement) {
  const id = dataset.historyFolder!
  // Set.delete tells whether the id was there: a folded folder is unfolded by it, any other is
  // added and so folded.
  if (!panel.collapsed.delete(id)) panel.collapsed.add(id)
  Object.assign(panel, { menu: null, swipedId: '' })
  draw()
}

const verb = (name: string) => `[data-assistant-action="${name}"]`

/** Stand before those of the conversation, which begins a new one by the same name. */
export const historyCommands: Command[] = [
  { on: `${verb('history')}, ${verb('history-retry')}`, run: () => loadHistory() },
  { on: verb('history-more'), run: () => (panel.loading ? undefined : loadHistory(true)) },
  { on: verb('history-close'), run: () => dismissTopLayer('button') },
  { on: verb('history-dialog-cancel'), run: closeHistoryDialog },
  { on: verb('folder-create'), run: () => openHistoryDialog('create', 'folder') },
  { on: verb('folders-more'), run: moreFolders },
  { on: verb('new'), when: () => sheet !== null, run: () => begin(null, '新任务未能开始') },
  { on: '[data-history-operation]', run: operate },
  { on: '[data-history-menu]', run: ({ dataset }) => toggleMenu('folder', dataset.historyTarget!) },
  {
    on: '[data-history-folder-new]',
    run: ({ dataset }) => begin(panel.folders.find(({ id }) => id === dataset.historyFolderNew) ?? null, '新对话未能开始'),
  },
  { on: '[data-history-folder]', run: fold },
  { on: '[data-history-folder-more]', run: ({ dataset }) => moreFolderConversations(dataset.historyFolderMore!) },
  { on: '[data-assistant-history]', run: openEntry },
]

export const historyInputs: Command[] = [
  {
    on: '#aiAssistantHistoryActionForm .field',
    run(field) {
      const { name, value } = field as HTMLInputElement | HTMLSelectElement
      // Kept without drawing. save reads the values from the dialog and not from the fields.
      if (panel.dialog) panel.dialog[name === 'title' ? 'value' : 'folderId'] = value
    },
  },
]

export const historySubmits: Command<SubmitEvent>[] = [{ on: '#aiAssistantHistoryActionForm', run: submitHistoryDialog }]

export const historyKeys = [openMenuByKey]
