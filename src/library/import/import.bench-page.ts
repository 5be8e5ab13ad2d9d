/*
 * Puts a full book into a draft, draws its preview and times a handful of changes to it in the
 * page. The book has to be opened before anything is timed. The changes act on that one draft and
 * sheet, so a second round begins with what the first has left. Nothing is dispatched as an event:
 * the command whose selector fits the element is looked up and run directly.
 */
import { openTestPage } from '../../core/page.fixture.ts'
import { type CloudProfile, state } from '../../core/state.ts'
import { fullBook } from '../full-book.fixture.ts'
import { parseCompleteVocabularyJson } from './complete-document.ts'
import { emptyDraft, takeDraft } from './import-draft.ts'
import { importEntries } from './import-entry.ts'
import { previewCommands, previewInputs, showUserWordbookPreview } from './import-preview.ts'
import { normalizePreviewMatches } from './vocabulary-rows.ts'
import './import.css'

/** Shows the preview of a full book. */
export function openFullBook(count: number) {
  openTestPage()
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
  const { items } = parseCompleteVocabularyJson(fullBook(count))
  takeDraft({ ...emptyDraft(), items: importEntries(normalizePreviewMatches(items, [])) })
  showUserWordbookPreview()
}

const painted = () =>
  new Promise<void>(done => {
    // The message is handled as a task of its own after the frame's callback, by which time the
    // browser has normally painted.
    requestAnimationFrame(() => {
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => done()
      port2.postMessage(null)
    })
  })

/** How long the page needs for each change until it can paint. */
export async function changeFullBook(): Promise<Record<string, number>> {
  const find = <E extends HTMLElement = HTMLElement>(selector: string) => document.querySelector<E>(`.import ${selector}`)!
  const press = (element: HTMLElement) =>
    [...previewCommands, ...previewInputs].find(({ on }) => element.matches(on))?.run(element, new Event('input'))
  const changes: Record<string, () => unknown> = {
    open: showUserWordbookPreview,
    remove: () => press(find('[data-action="delete-user-wordbook-preview"]')),
    grow: () => press(find('[data-complete-preview-list="senses"]:not([data-complete-preview-remove])')),
    type() {
      const field = find<HTMLInputElement>('[data-user-wordbook-english]')
      field.value += 'a'
      press(field)
    },
    scroll: () => find('.body').scrollBy(0, 800),
  }
  const times: Record<string, number> = {}
  for (const [name, change] of Object.entries(changes)) {
    await new Promise(done => setTimeout(done, 50))
    await painted()
    const began = performance.now()
    change()
    // Asking for a rectangle forces style and layout now, which brings their cost into the
    // measured time.
    document.body.getBoundingClientRect()
    times[name] = performance.now() - began
  }
  return times
}
