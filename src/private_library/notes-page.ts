/*
 * Shows a learner's notes as a list beside an editor for the open one. Loading, searching, opening
 * and library changes alter the shared `notes` object, and `refresh` then redraws the page from
 * it. `load` lays the sources over each other in a fixed order: the device's cached notes, those
 * not sent yet, the service's page, then the learner's own changes once more. The text being
 * written isn't held here but in the editor that `noteEditor` gives for the open note.
 */
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import type { Page } from '../core/features.ts'
import { typedIn } from '../core/forms.ts'
import { content, drawPage, html, type Markup } from '../core/markup.ts'
import { loadingMarkup, titleMarkup } from '../core/page/display.ts'
import { icon } from '../core/page/room-icons.ts'
import { latest, pinAccount } from '../core/pin.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { change } from '../engine/change.ts'
import { fillNote, loadNote, noteEditor, noteEditorMarkup, saveNoteMarkup } from './note-editor.ts'
import { cachedWordNotes, listWordNotes, PAGE, timeOfNote, unsentWordNotes } from './notes.ts'
import type { WordNote } from './records.ts'
import { onLibraryChange } from './store.ts'
import { keyOfTarget } from './target.ts'

/** All notes of the learner, newest first, and one of them to change. */

const nothing = () => ({
  rows: [] as WordNote[],
  query: '',
  cursor: null as string | null,
  status: 'idle' as 'idle' | 'loading' | 'ready' | 'error',
  error: '',
  /** What has changed while the list was being read: the answer may be older. */
  changed: [] as WordNote[],
  /** The note that is open. */
  open: null as WordNote | null,
})
let notes = nothing()
// Rows, query and open note all belong to one account. A fresh object also has no rows, so the
// next `draw` of the page reads the list anew.
onAccountSwitch(() => {
  notes = nothing()
})

// The list

/** Puts notes in their places; an emptied one goes. */
function take(changed: readonly WordNote[]) {
  const rows = new Map(notes.rows.map(row => [keyOfTarget(row), row]))
  for (const note of changed) {
    const key = keyOfTarget(note)
    // Whatever is taken in last wins, field by field; dates aren't compared. Callers must
    // therefore pass the more trustworthy notes later.
    if (note.text.trim()) rows.set(key, { ...rows.get(key), ...note })
    else rows.delete(key)
  }
  // A note without a readable date counts as 0 and goes to the end.
  notes.rows = [...rows.values()].sort((a, b) => timeOfNote(b) - timeOfNote(a))
}

/** Takes in notes as the device has them, but for those that the search doesn't find. */
function takeOwn(changed: readonly WordNote[]) {
  // A row on display takes every change, even one that no longer matches the search. Otherwise it
  // would keep its old text, and an emptied note would never reach `take` to be removed.
  const shown = new Set(notes.rows.map(keyOfTarget))
  const wanted = notes.query.toLowerCase()
  // The line break keeps a match inside one field: with "ab" and "cd" next to each other, "bc"
  // isn't found. An empty query finds everything.
  const found = ({ text, display_text, meaning_zh }: WordNote) => [text, display_text, meaning_zh].join('\n').toLowerCase().includes(wanted)
  take(changed.filter(note => shown.has(keyOfTarget(note)) || found(note)))
}

const newest = latest()

/** Reads the first page of notes, or the next one. */
async function load(more = false) {
  const [account, last] = [pinAccount(), newest()]
  // Asked again after each wait. Once it fails, this load ends without touching `notes`.
  const current = () => account() && last()
  // The rows and cursor stay, so the old list can be read meanwhile. `changed` starts empty and
  // gathers only what happens during this read.
  change(notes, { status: 'loading', error: '', changed: [] })
  refresh()
  try {
    if (!more && notes.rows.length === 0) {
      // An unreadable cache counts as an empty one, as the service may still answer.
      const cached = await cachedWordNotes().catch(() => [])
      if (!current()) return
      takeOwn(cached)
      refresh()
    }
    const unsent = await unsentWordNotes()
    if (!current()) return
    // They are there without a network as well.
    takeOwn(unsent)
    refresh()
    const page = await listWordNotes({ q: notes.query, cursor: more ? notes.cursor : null })
    if (!current()) return
    // Dropped only once the answer is here, so a failed read leaves the list standing. Notes that
    // were deleted elsewhere disappear this way.
    if (!more) notes.rows = []
    take(page.items)
    // The page may hold a text from before an edit made during the request, so the device's notes
    // go on top, the latest changes last.
    takeOwn([...unsent, ...notes.changed])
    change(notes, { status: 'ready', cursor: page.cursor })
  } catch (error) {
    if (!current()) return
    // The cursor hasn't moved, so loading more asks for the same page again.
    change(notes, { status: 'error', error: failureText(error, '笔记读取失败') })
  }
  refresh()
}

onLibraryChange('note', changed => {
  if (notes.status === 'idle') return
  const own = changed.map(({ data }) => data)
  // Shown at once below, but also remembered, because `load` may still empty the rows.
  if (notes.status === 'loading') notes.changed.push(...own)
  takeOwn(own)
  refresh()
})

function search(form: HTMLFormElement) {
  // The cursor belongs to the old query. Without rows, `load` searches the cached notes first.
  change(notes, { query: typedIn(form, 'q').trim().slice(0, 200), rows: [], cursor: null })
  void load()
}

// What it looks like

const dateOf = (note: WordNote) => (timeOfNote(note) ? new Date(timeOfNote(note)).toLocaleDateString('zh-CN') : '')

const rowMarkup = (note: WordNote) =>
  html`<button class="row" type="button" data-note="${keyOfTarget(note)}" ${
    notes.open && keyOfTarget(note) === keyOfTarget(notes.open) && html`aria-current="true"`
  }>
    <b lang="en">${note.display_text || note.target_key}</b><span class="value">${dateOf(note)}</span>
    ${note.meaning_zh && html`<small>${note.meaning_zh}</small>`}<p>${note.text}</p></button>`

function listMarkup(): Markup {
  const { rows, query, cursor, status, error } = notes
  if (status === 'loading' && rows.length === 0) return loadingMarkup('正在读取…')
  return html`${
    status === 'error' &&
    html`<p class="notice error" role="alert">${icon('alert', 'small')}<span>${error}</span>
      <button class="button text compact" type="button" data-action="retry-notes">重试</button></p>`
  }
    ${rows.length > 0 && html`<div class="list notes">${rows.map(rowMarkup)}</div>`}
    ${status === 'ready' && rows.length === 0 && html`<div class="card"><div class="empty">${icon('notes')}<b>${query ? '没有找到笔记' : '暂无笔记'}</b></div></div>`}
    ${status === 'loading' && html`<p class="muted" role="status">正在读取…</p>`}
    ${cursor && status !== 'loading' && html`<button class="button text" type="button" data-action="more-notes">加载更多</button>`}`
}

function editorMarkup(): Markup {
  const editor = notes.open && noteEditor(notes.open)
  if (!editor) return html`<div class="empty">${icon('notes')}<p>选择一条笔记查看和修改</p></div>`
  const { display_text, meaning_zh } = editor.draft.item
  return html`<header class="page-head"><h2 class="page-title">笔记</h2></header>
    <p class="note-subject"><b lang="en">${display_text}</b><span class="muted">${meaning_zh}</span></p>
    ${noteEditorMarkup(editor, '笔记内容', '添加笔记')}
    <footer class="action-bar">${saveNoteMarkup(editor, 'primary', '保存笔记')}</footer>`
}

const page = () => (state.route === 'my-notes' ? content().querySelector<HTMLElement>('.my-notes') : null)

const pageMarkup = () => html`<div class="split my-notes" ${notes.open && html`data-detail`}>
    <section class="list-side stack">
      ${titleMarkup('我的笔记')}
      <form class="search" role="search" id="noteSearch">${icon('search', 'small')}
        <input type="text" name="q" aria-label="搜索笔记" placeholder="搜索单词、释义或笔记" value="${notes.query}" maxlength="200">
        <button class="button text compact">搜索</button></form>
      <div class="rows stack">${listMarkup()}</div>
    </section>
    <section class="detail-side stack" tabindex="-1">${editorMarkup()}</section>
  </div>`

const refresh = () => page() && drawPage(pageMarkup())

/**
 * The page must be drawn before `load`, whose `refresh` does nothing without it. With 50 rows
 * after loading more, no new read starts, as it would cut the list back to the first 25.
 */
function draw() {
  if (page()) return refresh()
  drawPage(pageMarkup())
  // Also what another device has written since, or what couldn't be read the last time; but a reader who was further down stays there.
  if (notes.status === 'error' || notes.rows.length <= PAGE) void load()
}

/** Where the reader was in the list. */
let place = 0
const isWide = () => matchMedia('(min-width: 900px)').matches

function open(note: WordNote | null) {
  const root = page()
  if (!root) return
  const before = notes.open
  notes.open = note
  const editor = note && noteEditor(note)
  // The row's text makes the editor usable before `loadNote` answers. An editor that is loaded
  // already keeps its own state, which may be newer than the row.
  if (editor && !editor.loaded) fillNote(editor, { ...note, known: true, queued: false, offline: false })
  const detail = root.querySelector<HTMLElement>('.detail-side')!
  // Measured before the redraw, and used when the note is closed on a narrow screen.
  if (note) place = window.scrollY
  refresh()
  if (editor) void loadNote(editor)
  if (isWide()) return detail.focus({ preventScroll: true })
  // One lies over the other.
  window.scrollTo({ top: note ? 0 : place, behavior: 'instant' })
  const left = before && root.querySelector<HTMLElement>(`[data-note="${CSS.escape(keyOfTarget(before))}"]`)
  ;(note ? detail : left)?.focus({ preventScroll: true })
}

export const notesPage: Page = {
  draw,
  back() {
    // On a wide screen the list is visible beside the note, so there is nothing to step back from.
    if (!notes.open || isWide()) return false
    open(null)
    return true
  },
}

/**
 * A row whose note has gone from the list meanwhile gives null, which closes the open note.
 */
export const notesPageCommands: Command[] = [
  { on: '[data-note]', run: row => open(notes.rows.find(note => keyOfTarget(note) === row.dataset.note) ?? null) },
  { on: '[data-action="retry-notes"]', run: () => load() },
  { on: '[data-action="more-notes"]', run: () => load(true) },
]
export const notesPageSubmits: Command<SubmitEvent>[] = [{ on: '#noteSearch', run: form => search(form as HTMLFormElement) }]
