/*
 * Carries out what the user does in the history sheet. The tables at the end tie selectors,
 * inputs, submits and keys to handlers, which change the shared panel, draw it and wait for the
 * store. A handler that waits usually takes a pin from pinList first and asks it afterwards, so
 * that a late answer does not touch a list that has been closed. Changes run under the 'saving'
 * hold and are followed by loadHistory, so the list shows what was stored and not what was
 * guessed.
 */
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { dismissTopLayer } from '../../core/page/dialogs.ts'
import { toast } from '../../core/page/display.ts'
import { change } from '../../engine/change.ts'
import { holding, instructionField, isHeld } from '../chat/chat-page.ts'
import { chooseFolder, chosenFolder, emptyComposer } from '../chat/composer.ts'
import { newConversation, openConversation } from '../chat/shown-conversation.ts'
import { createFolder, deleteFolder, deleteHistory, updateFolder, updateHistory } from '../conversations/history.ts'
import type { Folder } from '../conversations/store.ts'
import type { DialogKind, EntryType, HistoryDialog } from './history-markup.ts'
import { loadHistory, moreFolderConversations, moreFolders } from './history-pages.ts'
import {
  closeHistory,
  closeHistoryDialog,
  draw,
  entryButton,
  entryOf,
  openHistoryDialog,
  openSheet,
  panel,
  pinList,
  sheet,
  showConversationMenu,
  toggleMenu,
} from './history-sheet.ts'

/** What the user does with past conversations. */

export function openHistory(): Promise<void> {
  // Does nothing when the sheet is already open, which lets the retry button run this same
  // function. The drop handler is passed in, so the sheet need not import this file, which imports
  // it.
  openSheet(moveConversation)
  return loadHistory()
}

// Changing

/** One change at a time; the list is read anew after it. */
async function arrange(otherwise: string, work: () => Promise<unknown>) {
  // A second change is dropped, not queued.
  if (isHeld('saving')) return
  const current = pinList()
  change(panel, { menu: null, swipedId: '', error: '' })
  try {
    // The work is started before the drawing and awaited after it: draw() reads the 'saving' hold
    // to disable the buttons, and would otherwise run when the change is already over.
    const saved = holding('saving', work)
    draw()
    await saved
    // Failures in reading are caught inside loadHistory and get their own message there.
    if (current()) await loadHistory()
  } catch (error) {
    if (!current()) return
    panel.error = failureText(error, otherwise)
    draw()
  }
}

async function operate({ dataset }: HTMLElement) {
  const type = dataset.historyType as EntryType
  // The button may name an entry that the panel no longer holds; then nothing happens.
  const entry = entryOf(type, dataset.historyTarget!)
  if (!entry || isHeld('saving')) return
  const { id, pinned } = entry
  if (dataset.historyOperation !== 'pin') return openHistoryDialog(dataset.historyOperation as DialogKind, type, entry)
  // arrange() does not reject when saving fails, so the focus goes back to the entry in both
  // cases. The button that was clicked is gone by then, with its menu or rail.
  await arrange('置顶未能保存', () => (type === 'folder' ? updateFolder(id, { pinned: !pinned }) : updateHistory(id, { pinned: !pinned })))
  entryButton(type, id)?.focus()
}

/**
 * Called when a conversation is dropped on a folder.
 */
function moveConversation(id: string, folderId: string) {
  if (!entryOf('folder', folderId)) return
  // Unfolds the folder, so that the moved row can be seen after the list is read again.
  panel.collapsed.delete(folderId)
  return arrange('移动未能保存', () => updateHistory(id, { folderId }))
}

// The form

async function save({ kind, type, id, value, folderId }: HistoryDialog) {
  if (kind === 'create') return createFolder(value)
  // Renaming a conversation also files it: an empty folderId takes it out of its folder.
  if (kind === 'rename') return type === 'folder' ? updateFolder(id, { title: value }) : updateHistory(id, { title: value, folderId })
  if (type === 'folder') {
    await deleteFolder(id)
    // The folder chosen for the next conversation may be the one just deleted, so that choice is
    // given up.
    if (chosenFolder()?.id === id) chooseFolder(null)
  } else {
    await deleteHistory(id)
    // Reached after the deletion has succeeded; a failure skips it and leaves the composer alone.
    emptyComposer(id)
  }
}

async function submitHistoryDialog() {
  const { dialog } = panel
  if (!dialog || isHeld('saving')) return
  const open = pinList()
  // Each opening of the form makes a new dialog object, so an answer to an earlier form neither
  // closes a later one nor writes an error into it.
  const current = () => open() && panel.dialog === dialog
  dialog.error = ''
  try {
    const saved = holding('saving', () => save(dialog))
    draw()
    await saved
    if (!current()) return
    // The form closes before the list is read, so a failed reading shows in the list and not as a
    // failed save.
    closeHistoryDialog()
    await loadHistory()
  } catch (error) {
    if (!current()) return
    dialog.error = failureText(error, '操作未能保存')
    draw()
    // The form for deleting has no such field, and the focus is then left where it is.
    sheet?.querySelector<HTMLElement>('[name="title"]')?.focus({ preventScroll: true })
  }
}

/** What a right click does, by keyboard. */
function openMenuByKey({ key, shiftKey, target }: KeyboardEvent): boolean {
  // The result tells whether the key was used here; false is also given for these keys outside a
  // row.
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
    // Drawn while the conversation is still opening, so that the rows show themselves busy.
    const opened = openConversation(dataset.assistantHistory!)
    draw()
    // When nothing was opened, the list stays and is drawn once more below.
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
      closeHistory()
      instructionField()?.focus({ preventScroll: true })
    }
  } catch (error) {
    // Shown as a toast, while a conversation that cannot be opened leaves its message in the list.
    if (current()) toast(failureText(error, otherwise))
  }
  if (current()) draw()
}

function fold({ dataset }: HTMLElement) {
  const id = dataset.historyFolder!
  // Set.delete returns true when the id was there: a folded folder is unfolded by it, and an open
  // one, for which it returns false, is added.
  if (!panel.collapsed.delete(id)) panel.collapsed.add(id)
  change(panel, { menu: null, swipedId: '' })
  draw()
}

const verb = (name: string) => `[data-assistant-action="${name}"]`

/** Stand before those of the conversation, which begins a new one by the same name. */
export const historyCommands: Command[] = [
  { on: `${verb('history')}, ${verb('history-retry')}`, run: openHistory },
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
    // A folder that is not among those read gives null, and the conversation begins in no folder.
    run: ({ dataset }) => begin(panel.folders.find(({ id }) => id === dataset.historyFolderNew) ?? null, '新对话未能开始'),
  },
  { on: '[data-history-folder]', run: fold },
  { on: '[data-history-folder-more]', run: ({ dataset }) => moreFolderConversations(dataset.historyFolderMore!) },
  { on: '[data-assistant-history]', run: openEntry },
]

export const historyInputs: Command[] = [
  {
    on: '#aiAssistantHistoryActionForm .field',
    // Keeps the panel level with the fields, because a later draw() builds the form from
    // panel.dialog and would bring back the old text.
    run(field) {
      const { name, value } = field as HTMLInputElement | HTMLSelectElement
      if (panel.dialog) panel.dialog[name === 'title' ? 'value' : 'folderId'] = value
    },
  },
]

export const historySubmits: Command<SubmitEvent>[] = [{ on: '#aiAssistantHistoryActionForm', run: submitHistoryDialog }]

export const historyKeys = [openMenuByKey]
