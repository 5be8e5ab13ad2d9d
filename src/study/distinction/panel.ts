/*
 * Runs the panel for two mixed-up words: it remembers what was asked and shown for each mistake,
 * draws it, fetches the AI's help and appends texts to the learner's note. Every command first
 * finds the entry of the mistake on the screen, changes it, and calls refresh to redraw from it.
 * Slow work pins its entry before the first await and checks the pin afterwards, so a result that
 * arrives after an account switch or an eviction is dropped. The request and noteLoading fields
 * serve both as locks against a second start and as the busy state that is drawn.
 */
import { generateWordDistinction } from '../../cloud/ai/ai.ts'
import { AppError, isAbortError, serverCode } from '../../cloud/errors.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { content, element, html, type Markup } from '../../core/markup.ts'
import { toast } from '../../core/page/display.ts'
import { patch } from '../../core/patch.ts'
import { pinAccount } from '../../core/pin.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { change } from '../../engine/change.ts'
import { isUnsaved, writeDraft } from '../../private_library/note-draft.ts'
import { loadNote, noteEditor, saveNote } from '../../private_library/note-editor.ts'
import { LONGEST_NOTE, noteLength } from '../../private_library/notes.ts'
import { enterItemStudy } from '../advance.ts'
import { loadItemWordRelations } from '../card/relations.ts'
import { loadFor } from '../source-materials.ts'
import { normalizeResult, requestInput, validateAI } from './answer.ts'
import { captureStudyDistinctionAmbiguity, type DistinctionContext, getStudyDistinctionContext } from './context.ts'
import { distinctionMarkup } from './markup.ts'
import { type NoteSection, noteContains, noteText } from './note-text.ts'
import type { Distinction } from './preset.ts'
import { currentQuota, loadQuota, quotaError, receiveQuota } from './quota.ts'

/** What the learner has seen and asked of two mixed-up words. The same mistake finds it again. */
interface Entry extends DistinctionContext {
  /**
   * Decides about the note too: the extra words are added to the comparison when they are shown.
   */
  expanded: boolean
  /** Asked for once; later taps only show or hide it. */
  aiResult: Distinction | null
  /**
   * Can change freely without losing aiResult, so showing the help again costs no request.
   */
  aiVisible: boolean
  /** Ends the running request. */
  request: AbortController | null
  noteLoading: boolean
  /**
   * Cleared when a request or a save begins. It hides a quota error while it is set.
   */
  error: string
}

const MOST_ENTRIES = 64
/**
 * Keyed by the preset's key. A Map keeps the order of insertion, which the eviction in current
 * relies on.
 */
const entries = new Map<string, Entry>()
// Requests are ended before the map is emptied, as their controllers can't be reached from here
// afterwards.
onAccountSwitch(() => {
  for (const { request } of entries.values()) request?.abort()
  entries.clear()
})

/** The panel of the mistake on the screen; null when no two words were mixed up. */
function current(): Entry | null {
  // The context is built anew on each call, because relations and book texts that were loaded
  // meanwhile can change what the preset says.
  const context = getStudyDistinctionContext()
  if (!context) return null
  const { key } = context.preset
  let entry = entries.get(key)
  if (!entry) {
    entry = { ...context, expanded: false, aiResult: null, aiVisible: false, request: null, noteLoading: false, error: '' }
    entries.set(key, entry)
    // The first entry of the map is the one inserted longest ago; looking at it again doesn't move
    // it back. When the 65th is added, the first goes, and its running request with it.
    const [[oldest, { request }]] = entries
    if (entries.size > MOST_ENTRIES) {
      request?.abort()
      entries.delete(oldest)
    }
  }
  // The entry stays the same object while its context is renewed. pinEntry and openNote compare by
  // identity, so a new object here would make running work look outdated.
  change(entry, context)
  // The AI result took over the options as they were when it was asked for; what has been loaded
  // since belongs to it as well.
  if (entry.aiResult) entry.aiResult = { ...entry.aiResult, options: context.preset.options }
  return entry
}

/**
 * The returned check holds while the account is the same and this very object is still stored
 * under its key. It doesn't ask whether the mistake is still on the screen.
 */
function pinEntry(entry: Entry) {
  const account = pinAccount()
  return () => account() && entries.get(entry.preset.key) === entry
}

// Drawing

export function panelMarkup(): Markup | null {
  const entry = current()
  return (
    entry &&
    html`<section class="card detail distinction" aria-label="词语辨析" data-study-distinction-key="${entry.preset.key}">${contentOf(entry)}</section>`
  )
}

function contentOf(entry: Entry): Markup {
  const { request, error, ...view } = entry
  // A section counts as added once the note is saved and free of conflict. A draft that merely
  // contains the text still offers the button, so that saving can be tried again.
  const { draft } = noteEditor(entry.target)
  const has = (section: NoteSection) =>
    !isUnsaved(draft) && !draft.remote && noteContains(draft.text, shownOf(entry), section, entry.expanded)
  const added = { comparison: has('comparison'), usage: has('usage') }
  return distinctionMarkup({ ...view, loading: request !== null, quota: currentQuota(), error: error || quotaError, added })
}

const shownOf = ({ aiResult, preset }: Entry) => aiResult ?? preset

/** Brings the panel on the screen up to date, or puts it in the place of the plain explanation. */
function refresh() {
  // Reads the screen afresh, whoever calls. A load that ends late therefore draws the mistake
  // shown by then, or nothing when there is none.
  const shown = content().querySelector<HTMLElement>('.feedback > .detail')
  const entry = current()
  const markup = panelMarkup()
  if (!shown || !entry || !markup) return
  // The same mistake is patched in place; another key, or the plain explanation without one, has
  // its whole section replaced.
  if (shown.dataset.studyDistinctionKey === entry.preset.key) patch(shown, contentOf(entry))
  else shown.replaceWith(element(markup))
}

/** On a phone the options cover the panel's end, where a failure is told. */
function showOutcome({ error }: Entry) {
  // The failure text has to be drawn before it can be scrolled to.
  refresh()
  if (error) content().querySelector('.distinction .failed')?.scrollIntoView({ block: 'nearest' })
}

/** Shows the panel, and then what is still being read. */
export function showPanel() {
  // Draws at once with what is known. The three loads run side by side, and each redraws when it
  // is done.
  refresh()
  void loadItemWordRelations().then(refresh)
  const target = current()?.target
  if (target) void loadFor(target).then(refresh, () => {})
  void loadQuota().then(refresh)
}

// The gateway's help

async function generate(entry: Entry) {
  // A second tap during a request does nothing. With a result at hand, a tap just folds or unfolds
  // it.
  if (entry.request) return
  if (entry.aiResult) {
    entry.aiVisible = !entry.aiVisible
    return refresh()
  }
  // Both are taken before the wait: the learner may be at another question when the answer comes,
  // and the exclusion has to concern this one.
  const wanted = pinEntry(entry)
  const exclude = captureStudyDistinctionAmbiguity(entry)
  // Held locally because current may renew entry.preset during the request, while the answer has
  // to be compared with what was asked.
  const { preset } = entry
  entry.request = new AbortController()
  entry.error = ''
  refresh()
  try {
    const { distinction, quota } = await generateWordDistinction(requestInput(preset), { signal: entry.request.signal })
    if (!wanted()) return
    // Comes before the checks, so the quota is brought up to date even when the answer turns out
    // to be unusable.
    receiveQuota(quota)
    const result = normalizeResult(distinction, preset)
    if (!result || !validateAI(result)) throw new AppError('辨析内容读取失败，请重试')
    entry.aiResult = result
    entry.aiVisible = true
  } catch (error) {
    // An outdated or aborted request leaves no message. The finally block still runs and frees the
    // entry.
    if (!wanted() || isAbortError(error)) return
    const ambiguous = serverCode(error) === 'AMBIGUOUS_QUESTION'
    if (ambiguous) exclude()
    entry.error = ambiguous
      ? '这两个选项在本题释义下均可成立，后续出题将替换该选项，本次辨析不扣次数。'
      : failureText(error, '辨析失败，请重试')
    void loadQuota(true).then(refresh)
  } finally {
    // Cleared before drawing, or the button would stay busy.
    entry.request = null
    if (wanted()) showOutcome(entry)
  }
}

// The learner's note

const OPEN_NOTE = '[data-action="study-distinction-open-note"]'

async function appendNote(entry: Entry, section: NoteSection) {
  // The text is fixed at the tap. An AI answer or a toggle that comes during the loading doesn't
  // change what is added.
  const distinction = shownOf(entry)
  const { expanded } = entry
  const block = noteText(distinction, section, expanded)
  if (entry.noteLoading || !block) return
  const wanted = pinEntry(entry)
  const editor = noteEditor(entry.target)
  const { draft } = editor
  const openWith = (notice: string) => {
    toast(notice)
    openNote(entry)
  }
  entry.noteLoading = true
  entry.error = ''
  refresh()
  try {
    // The note has to be read before anything is appended, since the new text is built from the
    // whole draft.
    await loadNote(editor)
    if (!wanted()) return
    if (!editor.loaded || editor.loading || editor.saving) throw new AppError(draft.error || '笔记正在读取，请稍后重试')
    if (draft.remote) return openWith('其他设备已修改笔记，请先处理冲突')
    // Text that is there already isn't appended twice, but a draft left unsaved by an earlier
    // failure still goes on to be saved below.
    if (!noteContains(draft.text, distinction, section, expanded)) {
      const text = draft.text.trim() ? `${draft.text}\n\n${block}` : block
      // Measured before writing, so a note that would be too long stays as it was.
      if (noteLength(text) > LONGEST_NOTE) return openWith('笔记最多1000字，请编辑后再添加')
      writeDraft(draft, text)
    }
    if (isUnsaved(draft)) await saveNote(editor)
    if (!wanted()) return
    // Saving can bring a conflict to light that wasn't there after loading, hence the second look.
    if (draft.remote) return openWith('其他设备已修改，辨析草稿已保留')
    if (isUnsaved(draft) || draft.error) throw new AppError(draft.error || '保存失败，辨析草稿已保留')
    toast(draft.offline || !navigator.onLine ? '已保存在本机，等待同步' : '已加入笔记')
  } catch (error) {
    if (wanted()) entry.error = failureText(error, '笔记保存失败，请重试')
  } finally {
    entry.noteLoading = false
    if (wanted()) showOutcome(entry)
    // In the place of its button stands the one that leads to the note.
    if (document.activeElement === document.body) content().querySelector<HTMLElement>(OPEN_NOTE)?.focus({ preventScroll: true })
  }
}

/** Only while the mistake is still on the screen. */
function openNote(entry: Entry) {
  // After a wait the learner may have moved on; another question must not be left for this note.
  if (current() !== entry) return
  state.ui.itemStudyTabs[entry.target.contentId] = 'notes'
  enterItemStudy()
}

// Commands

const onPanel = (run: (entry: Entry) => unknown) => (button: HTMLElement) => {
  const entry = current()
  const key = button.closest<HTMLElement>('[data-study-distinction-key]')?.dataset.studyDistinctionKey
  // The key on the pressed button must be that of the current mistake. A tap on a panel drawn for
  // an earlier one does nothing.
  return entry?.preset.key === key && entry ? run(entry) : undefined
}

function toggle(entry: Entry) {
  entry.expanded = !entry.expanded
  refresh()
}

export const distinctionCommands: Command[] = [
  { on: '[data-action="study-distinction-toggle"]', run: onPanel(toggle) },
  { on: '[data-action="study-distinction-ai"]', run: onPanel(generate) },
  { on: '[data-action="study-distinction-add-note"]', run: onPanel(entry => appendNote(entry, 'comparison')) },
  { on: '[data-action="study-distinction-add-usage"]', run: onPanel(entry => appendNote(entry, 'usage')) },
  { on: OPEN_NOTE, run: onPanel(openNote) },
]
