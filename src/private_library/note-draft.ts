import { draftOf, keepDraft } from '../core/drafts.ts'
import { change } from '../engine/change.ts'
import { LONGEST_NOTE, noteLength, saveWordNote, type WordNoteResult } from './notes.ts'
import type { SavedNote } from './records.ts'
import { favoriteLibraryItem, type Keepable, type LibraryItem, targetKey } from './target.ts'

/**
 * The text in a note's editor, next to the note as it is saved. What isn't saved is kept as other texts are that somebody is writing; both
 * editors of a note share it.
 */
export interface NoteDraft {
  item: LibraryItem
  text: string
  /** The saved text that the learner changes; null when the service refuses what is saved here. */
  baseText: string | null
  /** Another device's note, between which and this one the learner has to choose. */
  remote: SavedNote | null
  /** The service's version that this text is built on. */
  version: string | null
  queued: boolean
  offline: boolean
  error: string
}

export const isUnsaved = ({ text, baseText }: NoteDraft) => text !== baseText
export const isTooLong = ({ text }: NoteDraft) => noteLength(text) > LONGEST_NOTE

const draftName = (item: Keepable) => `note-${targetKey(item)}`

/** What was left of an item's note. The note itself comes with `takeNote`. */
export function openDraft(source: Keepable): NoteDraft {
  const item = favoriteLibraryItem(source)
  const empty = { text: '', baseText: '', version: null }
  const { text, baseText, version } = { ...empty, ...JSON.parse(draftOf(draftName(item)) || '{}') }
  return { item, text, baseText, version, remote: null, queued: false, offline: false, error: '' }
}

function keep(draft: NoteDraft) {
  const { item, text, baseText, version, remote } = draft
  keepDraft(draftName(item), isUnsaved(draft) || remote ? JSON.stringify({ text, baseText, version }) : '')
}

export function writeDraft(draft: NoteDraft, text: string) {
  change(draft, { text, error: '' })
  keep(draft)
}

/** The note as it was read, saved or changed by somebody else. What is being written stays. */
export function takeNote(draft: NoteDraft, note: WordNoteResult) {
  const writing = isUnsaved(draft)
  const elsewhere = note.text !== draft.baseText && note.text !== draft.text
  draft.error = ''
  if (note.unsynced) {
    if (!writing) draft.text = note.text
    draft.baseText = null
    draft.error = note.syncError || '笔记尚未同步，请重试保存'
  } else if (note.conflict) {
    if (!writing) draft.text = note.text
    draft.baseText = null
    draft.remote = note.remote ?? draft.remote
  } else if (writing && elsewhere) {
    draft.remote = { text: note.text, version: note.version, updated_at: note.updated_at }
  } else {
    if (!writing) draft.text = note.text
    change(draft, { baseText: note.text, version: note.version, remote: null })
  }
  change(draft, { queued: note.queued, offline: note.offline })
  keep(draft)
}

/** Saves the text. With another device's note beside it, `choice` says whose text it is to be from now on. */
export async function saveDraft(draft: NoteDraft, choice?: 'own' | 'cloud'): Promise<void> {
  const { remote, baseText } = draft
  if (remote && !choice) return
  if (remote && choice === 'cloud') draft.text = remote.text
  if (isTooLong(draft)) return
  const { text } = draft
  // What comes back from this save isn't somebody else's text.
  draft.baseText = text
  try {
    const note = await saveWordNote(draft.item, text, { background: true, ...(remote && { version: remote.version }) })
    change(draft, { baseText: text, version: note.version, remote: null, error: '' })
    takeNote(draft, note)
  } catch (error) {
    draft.baseText = baseText
    throw error
  }
}
