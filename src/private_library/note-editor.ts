import type { Command } from '../core/commands.ts'
import { failureText, inTime, NEWS_MS } from '../core/failure.ts'
import { content, html, type Markup } from '../core/markup.ts'
import { patch } from '../core/patch.ts'
import { onAccountSwitch } from '../core/state.ts'
import { isTooLong, isUnsaved, type NoteDraft, openDraft, saveDraft, takeNote, writeDraft } from './note-draft.ts'
import { getWordNote, LONGEST_NOTE, noteLength, noteResult, type WordNoteResult } from './notes.ts'
import { isUnanswered } from './requests.ts'
import { onLibraryChange } from './store.ts'
import { type Keepable, keyOfTarget, type TargetKey, targetKey } from './target.ts'

/** Where a learner writes a note. The word card and the page of all notes show the same editor of an item. */
interface NoteEditor {
  draft: NoteDraft
  /** There is a text that can be changed. */
  loaded: boolean
  loading: boolean
  saving: boolean
  /** When the note was read last. */
  readAt: number
}

const editors = new Map<TargetKey, NoteEditor>()
onAccountSwitch(() => editors.clear())

/** The editor of an item's note. */
export function noteEditor(item: Keepable): NoteEditor {
  const key = targetKey(item)
  const editor = editors.get(key) ?? { draft: openDraft(item), loaded: false, loading: false, saving: false, readAt: 0 }
  editors.set(key, editor)
  return editor
}

const keyOf = ({ draft }: NoteEditor) => keyOfTarget(draft.item)
const isCurrent = (editor: NoteEditor) => editors.get(keyOf(editor)) === editor

// Reading and saving

const FRESH_MS = 30_000

/** Takes in a note that is at hand already. */
export function fillNote(editor: NoteEditor, note: WordNoteResult) {
  takeNote(editor.draft, note)
  editor.loaded = true
}

/** Reads the note, unless that was done just now. */
export async function loadNote(editor: NoteEditor, force = false) {
  if (editor.loading || editor.saving || (!force && Date.now() - editor.readAt < FRESH_MS)) return
  const { draft } = editor
  editor.loading = true
  draft.error = ''
  showNote(editor)
  try {
    const note = await inTime(() => getWordNote(draft.item, { cacheFirst: !force }), NEWS_MS)
    if (!isCurrent(editor)) return
    fillNote(editor, note)
    editor.readAt = Date.now()
  } catch (error) {
    if (!isCurrent(editor)) return
    // A first note can be written all the same. Should the service have one, it comes later, and the learner will choose.
    editor.loaded ||= isUnanswered(error)
    if (editor.loaded) draft.offline = true
    else draft.error = `读取失败：${failureText(error, '请重试')}`
  } finally {
    editor.loading = false
    showNote(editor)
  }
}

export async function saveNote(editor: NoteEditor, choice?: 'own' | 'cloud') {
  if (editor.saving || !editor.loaded) return
  const { draft } = editor
  editor.saving = true
  draft.error = ''
  const saved = saveDraft(draft, choice)
  showNote(editor)
  try {
    await saved
  } catch (error) {
    if (isCurrent(editor)) draft.error = `保存失败：${failureText(error, '请重试')}`
  } finally {
    editor.saving = false
    showNote(editor)
  }
}

onLibraryChange('note', changed => {
  for (const { id, data, ...record } of changed) {
    const editor = editors.get(id.slice('note:'.length) as TargetKey)
    if (!editor?.loaded) continue
    takeNote(editor.draft, noteResult(data, { id, data, ...record }))
    showNote(editor)
  }
})

// What it looks like

function statusOf({ draft, loaded, loading, saving }: NoteEditor): [tone: string, text: string] {
  if (isTooLong(draft)) return ['wrong', `最多${LONGEST_NOTE}字`]
  if (loading && !loaded) return ['busy', '正在读取…']
  if (saving) return ['busy', '正在保存…']
  if (draft.error) return ['wrong', draft.error]
  if (draft.remote) return ['fuzzy', '其他设备已修改，草稿已保留']
  if (isUnsaved(draft)) return ['fuzzy', '未保存']
  if (draft.queued) return ['fuzzy', '已保存在本机，等待同步']
  if (draft.offline) return ['', '当前为离线内容']
  return loaded && (draft.text || draft.version) ? ['correct', '已保存'] : ['', '']
}

const countOf = ({ draft }: NoteEditor) => `${noteLength(draft.text)}/${LONGEST_NOTE}`
const canSave = ({ draft, loaded }: NoteEditor) => loaded && !draft.remote && !isTooLong(draft)
/** Before the note is read there is nothing to change; but who has begun to write is never stopped. */
const canWrite = ({ draft, loaded }: NoteEditor) => loaded || draft.error !== '' || isUnsaved(draft)

/** What the learner is asked: which of two notes it is to be, or to read again. */
function choiceMarkup({ draft, loaded }: NoteEditor): Markup {
  if (draft.remote)
    return html`<section class="conflict" aria-label="云端内容">
      <p class="cloud"><b>云端内容</b>${draft.remote.text || '（空白）'}</p>
      <button class="button secondary compact" type="button" data-action="word-note-use-cloud">使用云端内容</button>
      <button class="button secondary compact" type="button" data-action="word-note-overwrite">保存我的内容</button>
    </section>`
  if (loaded || !draft.error) return html``
  return html`<button class="button secondary compact" type="button" data-action="retry-word-note">重新读取</button>`
}

const keyMarkup = (editor: NoteEditor) => html`data-word-note-key="${keyOf(editor)}"`

/** `save`: the button, where it stands in the editor's last line. */
export function noteEditorMarkup(editor: NoteEditor, label: string, placeholder: string, save?: Markup): Markup {
  const [tone, text] = statusOf(editor)
  return html`<div class="note-editor" ${keyMarkup(editor)}>
    <textarea class="field" rows="4" aria-label="${label}" placeholder="${placeholder}" data-word-note-input ${!canWrite(editor) && html`disabled`}>
${editor.draft.text}</textarea>
    <footer><span class="state ${tone}" role="status">${text}</span><span class="count${isTooLong(editor.draft) && ' over-limit'}">${countOf(editor)}</span>${save}</footer>
    <div class="choice">${choiceMarkup(editor)}</div>
  </div>`
}

export const saveNoteMarkup = (editor: NoteEditor, look: string, label: string) =>
  html`<button class="button ${look}" type="button" data-action="save-word-note" ${keyMarkup(editor)} ${!canSave(editor) && html`disabled`}>${label}</button>`

/** Brings the editor on the screen up to date. The field stays as it is, with all that somebody is typing. */
function showNote(editor: NoteEditor) {
  if (!isCurrent(editor)) return
  const root = content().querySelector(`.note-editor[data-word-note-key="${CSS.escape(keyOf(editor))}"]`)
  if (!root) return
  const part = <E extends HTMLElement>(selector: string) => root.querySelector(selector) as E
  const field = part<HTMLTextAreaElement>('textarea')
  if (field.value !== editor.draft.text) field.value = editor.draft.text
  field.disabled = !canWrite(editor)
  const [tone, text] = statusOf(editor)
  const state = part('.state')
  state.className = `state ${tone}`
  if (state.textContent !== text) state.textContent = text
  const count = part('.count')
  count.textContent = countOf(editor)
  count.classList.toggle('over-limit', isTooLong(editor.draft))
  const save = content().querySelector<HTMLButtonElement>('[data-action="save-word-note"]')
  if (save) save.disabled = !canSave(editor)
  patch(part('.choice'), choiceMarkup(editor))
}

// What is pressed and typed

/** Runs on the editor in which a control lies. */
const inEditor = (run: (editor: NoteEditor, control: HTMLElement) => unknown) => (control: HTMLElement) => {
  const key = control.closest<HTMLElement>('[data-word-note-key]')?.dataset.wordNoteKey
  const editor = editors.get(key as TargetKey)
  return editor && run(editor, control)
}

export const noteCommands: Command[] = [
  { on: '[data-action="save-word-note"]', run: inEditor(editor => saveNote(editor)) },
  { on: '[data-action="word-note-use-cloud"]', run: inEditor(editor => saveNote(editor, 'cloud')) },
  { on: '[data-action="word-note-overwrite"]', run: inEditor(editor => saveNote(editor, 'own')) },
  { on: '[data-action="retry-word-note"]', run: inEditor(editor => loadNote(editor, true)) },
]
export const noteInputs: Command[] = [
  {
    on: '[data-word-note-input]',
    run: inEditor((editor, field) => {
      writeDraft(editor.draft, (field as HTMLTextAreaElement).value)
      showNote(editor)
    }),
  },
]
