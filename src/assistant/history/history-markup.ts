/*
 * Turns the state of the history panel into the markup of its sheet: a header, and under it either
 * the list or the form that takes the list's place. It keeps no state and attaches no handlers.
 * What a button does is told by its data attributes, which the command tables of history-panel.ts
 * match by selector, so both sides must change together. A part whose condition fails is handed to
 * the html tag as false. The types of the panel state, which the neighbouring files share, are
 * declared here as well.
 */
import { weekMarkup } from '../../core/install-offer.ts'
import { html, type Markup } from '../../core/markup.ts'
import { icon } from '../../core/page/room-icons.ts'
import type { TaskStatus } from '../conversations/run.ts'
import type { Cursor, Folder, HistoryEntry } from '../conversations/store.ts'

/** The list of past conversations, as it is drawn. */

export type EntryType = 'conversation' | 'folder'
/**
 * 'rename' and 'delete' are also written into data-history-operation and come back from there by a
 * cast, so the spelling must agree. 'pin' is missing because it is carried out without a form.
 */
export type DialogKind = 'create' | 'rename' | 'delete'

/**
 * The state of one open form. Input writes into this same object, and a submit compares its
 * identity to tell whether the form it came from is still open, so it must not be replaced by a
 * copy meanwhile.
 */
export interface HistoryDialog {
  kind: DialogKind
  type: EntryType
  /** Of what is renamed or deleted. */
  id: string
  /** The conversation's folder, or the one chosen for it; empty: none. */
  folderId: string
  /** The name as it is typed. */
  value: string
  error: string
}

/** What has been read of the account's conversations, and what the user is doing with them. */
export interface HistoryPanel {
  /** Those in no folder, and those of the folders that are read; each once. */
  items: HistoryEntry[]
  /**
   * In the order they were read; they are sorted when they are drawn.
   */
  folders: Folder[]
  /** Folders whose conversations the user has folded away. */
  collapsed: Set<string>
  /**
   * Where the next page of conversations outside the folders begins; null leaves the button for
   * more out.
   */
  nextCursor: Cursor | null
  /**
   * The same for the list of folders. A page that arrives after this has changed is dropped.
   */
  folderCursor: Cursor | null
  /** Where the next page of each folder begins. */
  childCursors: Map<string, Cursor | null>
  /** Folders whose next page is being read. */
  folderLoading: Set<string>
  /**
   * The list itself is being read; the next page of a single folder is counted in folderLoading
   * instead.
   */
  loading: boolean
  /**
   * Why the list could not be read or changed. A form that fails keeps its message in
   * dialog.error.
   */
  error: string
  /**
   * At most one menu is open. The type is needed beside the id, since it decides which of the two
   * lists the id is looked up in.
   */
  menu: { id: string; type: EntryType } | null
  /**
   * While it is set, the form is drawn instead of the list, and rows cannot be swiped or dragged.
   */
  dialog: HistoryDialog | null
  /** The conversation whose actions a swipe has opened. */
  swipedId: string
}

/**
 * What the panel does not hold itself; draw() asks for it anew each time.
 */
interface Surroundings {
  /** A conversation can be neither begun nor opened now. */
  busy: boolean
  /** A change is being saved. */
  saving: boolean
  /** The conversation that the page shows. */
  currentId?: string
}

/**
 * The Record type makes the compiler demand a label when a status is added. The rows below show
 * planning, running and completed without their label.
 */
export const statusLabels: Record<TaskStatus, string> = {
  planning: '正在处理',
  running: '正在执行',
  waiting: '等待回复',
  paused: '任务待继续',
  completed: '已完成',
  cancelled: '已停止',
  error: '未完成',
}

/**
 * Higher pinOrder first, then the latest update, then the id, so that equal times still give a
 * fixed order. With pinOrder and updatedAt of 0/5, 0/9 and 1/2, the result is 1/2, 0/9, 0/5. It
 * sorts a copy, because sort() would reorder the panel's own array.
 */
const inOrder = <Item extends Cursor>(items: readonly Item[]) =>
  [...items].sort((a, b) => b.pinOrder - a.pinOrder || b.updatedAt - a.updatedAt || b.id.localeCompare(a.id))

/**
 * A completed conversation that has been read gets no mark: `unread` is then false and is returned
 * as it is.
 */
function statusMarkup({ status, unread }: HistoryEntry): Markup | false {
  if (status === 'planning' || status === 'running') return html`<i class="spinner" role="img" aria-label="正在处理"></i>`
  if (status === 'completed') return unread && html`<i class="state busy" role="img" aria-label="未读"></i>`
  return html`<span class="state">${statusLabels[status]}</span>`
}

const action = (name: string, label: string, disabled = false) =>
  html`<button class="button text compact" type="button" data-assistant-action="${name}" ${disabled && html`disabled`}>${label}</button>`

export function historyMarkup(panel: HistoryPanel, { busy, saving, currentId }: Surroundings): Markup {
  const { items, folders, collapsed, menu, dialog, swipedId, loading, error } = panel
  const off = (when: boolean) => when && html`disabled`

  // The same buttons serve the menu of a folder, the menu of a conversation and the rail behind a
  // row. operate() reads the three data attributes back to find the entry.
  const operations = (type: EntryType, { id, pinned }: HistoryEntry | Folder) =>
    [
      ['pin', pinned ? '取消置顶' : '置顶'],
      ['delete', '删除'],
      ['rename', '重命名'],
    ].map(
      ([name, label]) => html`<button type="button" ${name === 'delete' && html`class="danger"`} data-history-operation="${name}"
        data-history-target="${id}" data-history-type="${type}" ${off(saving)}>${label}</button>`,
    )
  // False for every entry but the one whose menu is open; with no menu, `menu?.type` is undefined
  // and matches neither type.
  const menuMarkup = (type: EntryType, entry: HistoryEntry | Folder) =>
    menu?.type === type &&
    menu.id === entry.id &&
    html`<div class="ai-assistant-history-row-menu" role="group" aria-label="${type === 'folder' ? '文件夹操作' : '会话操作'}">${operations(type, entry)}</div>`

  const rowMarkup = (entry: HistoryEntry) => {
    const { id, title, pinned, unread } = entry
    // The rail is in the markup of closed rows too, where `inert` keeps its buttons from focus and
    // clicks.
    const open = swipedId === id
    // A busy row gets aria-disabled and not disabled, so its button can still take the focus and
    // open the menu by keyboard.
    return html`<div class="slide${unread && ' unread'}" data-history-row="${id}" ${open && html`data-open`}>
      <div class="rail ai-assistant-history-swipe-actions" ${!open && html`inert`}>${operations('conversation', entry)}</div>
      <div class="row ai-assistant-history-surface" ${id === currentId && html`aria-current="true"`}>
        <button class="open" type="button" data-assistant-history="${id}" aria-haspopup="menu" aria-keyshortcuts="Shift+F10"
          ${busy && html`aria-disabled="true"`}><b>${title || '新任务'}</b></button>
        ${pinned && icon('pin', 'small')}${statusMarkup(entry)}
      </div>
      ${menuMarkup('conversation', entry)}</div>`
  }

  const folderMarkup = (folder: Folder) => {
    const { id, title } = folder
    // The set names the folded ones, so a folder that has just been read starts open.
    const isOpen = !collapsed.has(id)
    const isLoading = panel.folderLoading.has(id)
    // The children are picked out of the shared `items`. Folding leaves them there, so unfolding
    // reads nothing.
    return html`<section class="group" data-history-folder-group="${id}">
      <div class="row folder">
        <button class="open" type="button" data-history-folder="${id}" aria-expanded="${String(isOpen)}">${icon('folder')}<b>${title}</b>${icon('down', 'small')}</button>
        ${folder.pinned && icon('pin', 'small')}
        <button class="icon-button" type="button" data-history-folder-new="${id}" title="新建对话" aria-label="在${title}新建对话" ${off(busy || saving)}>${icon('plus')}</button>
        <button class="icon-button" type="button" data-history-menu="folder" data-history-target="${id}" aria-label="文件夹操作"
          aria-expanded="${String(menu?.type === 'folder' && menu.id === id)}">${icon('more')}</button>
      </div>
      ${menuMarkup('folder', folder)}
      ${
        isOpen &&
        html`<div class="children" data-history-folder-children="${id}">
          ${inOrder(items.filter(({ folderId }) => folderId === id)).map(rowMarkup)}
          ${
            panel.childCursors.get(id) &&
            html`<button class="button text compact" type="button" data-history-folder-more="${id}" ${off(isLoading)}>${isLoading ? '正在读取…' : '更多会话'}</button>`
          }</div>`
      }</section>`
  }

  // Used by the list and by the form, whose folder choice offers just the folders read so far.
  const moreFolders = panel.folderCursor && action('folders-more', '更多文件夹')
  // A function, so that no rows are built while a form is shown.
  const listMarkup = () => {
    const loose = inOrder(items.filter(({ folderId }) => !folderId))
    // Nothing is called empty while it is still being read or has failed to be read.
    const isEmpty = folders.length === 0 && loose.length === 0 && !loading && !error
    return html`${inOrder(folders).map(folderMarkup)}${moreFolders}
      ${loose.length > 0 && html`<section class="group loose">${loose.map(rowMarkup)}</section>`}
      ${isEmpty && html`<p class="muted">暂无记录</p>`}
      ${loading && html`<p class="muted" role="status">正在读取…</p>`}
      ${error && html`<p class="failed" role="alert">${error}</p>${action('history-retry', '重试')}`}
      ${panel.nextCursor && !loading && action('history-more', '更多记录')}
      ${weekMarkup('记录')}`
  }

  return html`<header>
      <h2 id="aiAssistantHistoryTitle">记录</h2>
      ${action('new', '新建对话', busy || dialog !== null)}
      <button class="icon-button" type="button" data-assistant-action="folder-create" aria-label="新建文件夹" ${off(saving)}>${icon('folderNew')}</button>
      <button class="icon-button" type="button" data-assistant-action="history-close" aria-label="关闭记录">${icon('close')}</button>
    </header>
    <div class="ai-assistant-history-list">${dialog ? dialogMarkup(dialog, folders, { saving, moreFolders }) : listMarkup()}</div>`
}

// The form for one of them

const labelOf = ({ kind, type }: HistoryDialog) =>
  kind === 'create' ? '新建文件夹' : kind === 'rename' ? '重命名' : type === 'folder' ? '删除文件夹' : '删除会话'

/**
 * Shown in the form before something is deleted.
 */
const CONSEQUENCES: Record<EntryType, string> = {
  folder: '删除文件夹后，其中会话会移回全部记录，保留会话和附件。',
  conversation: '删除本机会话和附件后无法恢复。已保存的词书和学习进度不受影响。',
}

function dialogMarkup(
  dialog: HistoryDialog,
  folders: readonly Folder[],
  { saving, moreFolders }: { saving: boolean; moreFolders: Markup | null },
): Markup {
  const { kind, type, folderId, value, error } = dialog
  // The choice for no folder has an empty id, which equals the empty folderId of a conversation
  // outside the folders.
  const option = (id: string, title: string) => html`<option value="${id}" ${id === folderId && html`selected`}>${title}</option>`
  // Placed just in the form that renames a conversation, which is therefore also where it can be
  // moved.
  const folderField = html`<label>文件夹<select class="field" name="folderId">${option('', '全部记录')}${inOrder(folders).map(({ id, title }) => option(id, title))}</select></label>${moreFolders}`
  const disabled = saving && html`disabled`
  return html`<form class="form" id="aiAssistantHistoryActionForm">
    <h3>${labelOf(dialog)}</h3>
    ${
      kind === 'delete'
        ? html`<p>${CONSEQUENCES[type]}</p>`
        : html`<label>名称<input class="field" name="title" maxlength="120" required autocomplete="off" value="${value}"></label>
          ${kind === 'rename' && type === 'conversation' && folderField}`
    }
    ${error && html`<p class="failed" role="alert">${error}</p>`}
    <div class="actions">
      <button class="button secondary" type="button" data-assistant-action="history-dialog-cancel" ${disabled}>取消</button>
      <button class="button primary${kind === 'delete' && ' danger'}" type="submit" ${disabled}>${kind === 'delete' ? '删除' : '保存'}</button>
    </div>
  </form>`
}
