import { draftOf, keepDraft } from '../../core/drafts.ts'
import { onAccountSwitch } from '../../core/state.ts'
import type { Attachment } from '../tools/tool.ts'

/** What is being written to each conversation. It waits there while another one is shown. */

export interface Composer {
  text: string
  /** Files for the next instruction. */
  attachments: readonly Attachment[]
  /** The choice of files that is being read: it is added when that is done, and waited for. */
  reading: symbol | null
  /** The earlier instruction that is being revised, and what stood here before. */
  editing: { messageId: string; before: Pick<Composer, 'text' | 'attachments'> } | null
}
const EMPTY: Composer = { text: '', attachments: [], reading: null, editing: null }

/** By conversation; one that is still to begin has the empty id. */
const composers = new Map<string, Composer>()
let shownId = ''
/** The conversation that is shown next is the one to which the user is writing already. */
let expected = false
/** Where the next new conversation will stand. */
let folder: { id: string; title: string } | null = null

onAccountSwitch(() => {
  composers.clear()
  shownId = ''
  expected = false
  folder = null
})

/** Texts outlive the page; files and an edit don't. */
const draftName = (id: string) => `assistant-${id}`

export const composer = (id = shownId): Composer => composers.get(id) ?? { ...EMPTY, text: draftOf(draftName(id)) }
/** The conversation to which it belongs. */
export const composerId = () => shownId

export function changeComposer(changes: Partial<Composer>, id = shownId) {
  const changed = { ...composer(id), ...changes }
  composers.set(id, changed)
  keepDraft(draftName(id), (changed.editing?.before ?? changed).text)
}
export function emptyComposer(id = shownId) {
  composers.delete(id)
  keepDraft(draftName(id), '')
}

/** Files wait for an instruction, in whatever conversation. */
export const holdsFiles = () => [...composers.values()].some(({ attachments, reading }) => attachments.length > 0 || reading)

/** What was written first stands before what was written since. */
export const joined = (first: Pick<Composer, 'text' | 'attachments'>, since: Pick<Composer, 'text' | 'attachments'>) => ({
  text: [first.text, since.text].filter(Boolean).join('\n'),
  attachments: [...first.attachments, ...since.attachments],
})

/** A conversation is being brought back or begins: what is typed until it is there goes along. */
export function expectConversation(coming = true) {
  expected = coming
}

/** The page shows this conversation now. */
export function showComposer(id: string) {
  if (id === shownId) return
  const written = composers.get('')
  if (expected && !shownId && written) {
    emptyComposer('')
    // A text may have been left there before the page was loaded.
    changeComposer({ ...written, ...joined(composer(id), written) }, id)
  }
  expected = false
  shownId = id
  if (id) folder = null
}

export const chosenFolder = () => folder
export function chooseFolder(chosen: typeof folder) {
  folder = chosen
}
