/*
 * Holds the state of the history sheet and puts it on the page. Other modules read `panel` and
 * `sheet` and change the panel's properties, but as imports these can be reassigned only here.
 * After a change, draw() builds the markup from the panel and patches the sheet with it. openSheet
 * ties in the dialog, the gestures and the news of the conversation in memory; closing ends these
 * ties and puts an empty panel in place, so the next opening starts afresh.
 */
import { closeDialog, openDialog, pinDialog } from '../../core/page/dialogs.ts'
import { patch } from '../../core/patch.ts'
import { change } from '../../engine/change.ts'
import { isHeld } from '../chat/chat-page.ts'
import { current, type Snapshot, subscribe } from '../conversations/in-memory.ts'
import type { Folder, HistoryEntry } from '../conversations/store.ts'
import { cancelHistoryGesture, followHistoryGestures, isDragging, isRowHeld } from './history-gestures.ts'
import { type DialogKind, type EntryType, type HistoryDialog, type HistoryPanel, historyMarkup } from './history-markup.ts'

/** The sheet with the account's past conversations on this device, in their folders. */

const closedPanel = (): HistoryPanel => ({
  items: [],
  folders: [],
  collapsed: new Set(),
  childCursors: new Map(),
  folderLoading: new Set(),
  nextCursor: null,
  folderCursor: null,
  loading: false,
  error: '',
  menu: null,
  dialog: null,
  swipedId: '',
})
/**
 * Replaced by a new object when the sheet closes. Code that has waited must ask its pin before
 * writing, or it would write into the panel of a later opening.
 */
export let panel = closedPanel()
/**
 * Null while the list is closed, which the functions below take as the sign to do nothing.
 */
export let sheet: HTMLElement | null = null

/** `dropped`: a conversation was drawn onto a folder. */
export function openSheet(dropped: (id: string, folderId: string) => unknown) {
  if (sheet) return
  // The returned function ends the subscription and must run on closing, or each opening would
  // leave one more behind.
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
    isFree: () => !panel.dialog && !isHeld('saving'),
    // Changes the state without drawing; `ended` does that.
    swiped(id) {
      panel.swipedId = id
      panel.menu = null
    },
    dropped,
    ended: draw,
  })
  // Elsewhere than on a row, the browser's own menu is left to appear.
  sheet.addEventListener('contextmenu', event => {
    const row = event.target instanceof Element && event.target.closest<HTMLElement>('[data-history-row]')
    if (!row) return
    event.preventDefault()
    showConversationMenu(row.dataset.historyRow!)
  })
}

/** Out of the form, then of the menu, then of the list. */
function stepBack(): boolean {
  if (panel.dialog) closeHistoryDialog()
  else if (panel.menu) {
    // Noted before the menu is cleared, because the focus can return to the entry only after the
    // drawing has taken the menu away.
    const { type, id } = panel.menu
    panel.menu = null
    draw()
    entryButton(type, id)?.focus({ preventScroll: true })
  } else return true
  return false
}

export function closeHistory() {
  // Goes through the dialog, whose closed() above does the tidying.
  if (sheet) closeDialog(sheet)
}

const button = (verb: string) => sheet?.querySelector<HTMLElement>(`[data-assistant-action="${verb}"]`)
/**
 * Compares the ids in code, so they need no escaping for a selector.
 */
export const entryButton = (type: EntryType, id: string) =>
  [...(sheet?.querySelectorAll<HTMLElement>('[data-assistant-history], [data-history-folder]') ?? [])].find(
    ({ dataset }) => (type === 'folder' ? dataset.historyFolder : dataset.assistantHistory) === id,
  )

/** Where the list stood before a form took its place. */
let scrolled = 0

export function draw() {
  // Under a finger nothing moves.
  if (!sheet || isDragging()) return
  // A gesture that has begun but not become a drag refers to rows that are about to be patched.
  cancelHistoryGesture()
  const focused = document.activeElement
  const place = sheet.querySelector('.ai-assistant-history-list')
  const hadForm = sheet.querySelector('form') !== null
  // Measured just while the list is shown. A list at 300 stores 300 when the form opens and the
  // form starts at 0; redrawing the form leaves the 300 alone, and closing it returns there.
  if (place && !hadForm) scrolled = place.scrollTop
  patch(sheet, historyMarkup(panel, { busy: isHeld(), saving: isHeld('saving'), currentId: current()?.id }))
  if (place) place.scrollTop = panel.dialog ? 0 : scrolled
  // When the patch has removed or disabled the focused element, the keyboard would lose its place
  // in the sheet.
  if (focused && (!focused.isConnected || focused.matches(':disabled'))) button('history-close')?.focus({ preventScroll: true })
}

/** A conversation goes on: its row tells how it stands. While the user is doing something with a row, the list waits. */
function followConversation(shown: Snapshot | null, { behind, streaming }: { behind?: Snapshot; streaming?: boolean }) {
  // `behind` goes first: when it is given, the news is about that conversation and not the one on
  // the page.
  const changed = behind ?? shown
  const entry = panel.items.find(({ id }) => id === changed?.id)
  if (streaming || !changed || !entry || (entry.status === changed.status && entry.unread === changed.unread)) return
  // Written even when the drawing has to wait, so the next draw() shows it.
  change(entry, { status: changed.status, unread: changed.unread })
  if (!panel.dialog && !panel.menu && !panel.swipedId && !isRowHeld()) draw()
}

/** Still the same list of the same account? */
export function pinList(last = () => true) {
  // The list must still be open and `last` must agree; loadHistory uses the latter to let a newer
  // reading win over an older one.
  const open = pinDialog(sheet)
  return () => open() && last()
}

export const entryOf = (type: EntryType, id: string) =>
  (type === 'folder' ? panel.folders : panel.items).find((entry: Folder | HistoryEntry) => entry.id === id)

// The form

/** Asks for a name, or whether something may be deleted. */
export function openHistoryDialog(kind: DialogKind, type: EntryType, entry?: Folder | HistoryEntry) {
  // Folders carry no folderId, and a form for creating has no entry; both give the empty one.
  const folderId = entry && 'folderId' in entry ? entry.folderId : ''
  const dialog: HistoryDialog = { kind, type, id: entry?.id ?? '', folderId, value: entry?.title ?? '', error: '' }
  change(panel, { menu: null, swipedId: '', dialog })
  draw()
  // A name field stands before the cancel button and is found first. The form for deleting has
  // none, so the focus goes to cancel and not to the button that deletes.
  sheet?.querySelector<HTMLElement>('[name="title"], [data-assistant-action="history-dialog-cancel"]')?.focus({ preventScroll: true })
}

export function closeHistoryDialog() {
  // The form must be open here. After 'create' the id is empty, no entry matches, and the focus
  // stays where draw() has put it.
  const { type, id } = panel.dialog!
  panel.dialog = null
  draw()
  entryButton(type, id)?.focus({ preventScroll: true })
}

// Menus

export function toggleMenu(type: EntryType, id: string) {
  // Asking again for the open menu closes it.
  const isOpen = panel.menu?.type === type && panel.menu.id === id
  change(panel, { menu: isOpen ? null : { type, id }, swipedId: '' })
  draw()
  const menu = sheet?.querySelector('.ai-assistant-history-row-menu')
  menu?.querySelector('button')?.focus({ preventScroll: true })
  menu?.scrollIntoView({ block: 'nearest' })
}

export function showConversationMenu(id: string) {
  if (!entryOf('conversation', id)) return
  // Cleared first, so that toggleMenu opens the menu even when it was open on this row already.
  panel.menu = null
  toggleMenu('conversation', id)
}
