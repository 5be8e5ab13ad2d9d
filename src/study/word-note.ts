import { html, type Markup } from '../core/markup.ts'
import { isGuestMode } from '../core/routes.ts'
import type { StudyItem } from '../engine/types.ts'
import { loadNote, noteEditor, noteEditorMarkup, saveNoteMarkup } from '../private_library/note-editor.ts'

/** The learner's note on the word card. */
export function wordNoteMarkup(item: StudyItem): Markup {
  if (isGuestMode())
    return html`<div class="note"><button class="button secondary compact" type="button" data-action="word-note-login">登录后记录笔记</button></div>`
  const editor = noteEditor(item)
  return noteEditorMarkup(editor, '笔记，最多1000字', '记录这个词的用法', saveNoteMarkup(editor, 'secondary compact', '保存'))
}

/** Reads the note of a card whose notes are shown. */
export function loadWordNote(item: StudyItem) {
  if (!isGuestMode()) void loadNote(noteEditor(item))
}
