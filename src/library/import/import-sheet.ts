import { html, type Markup, put } from '../../core/markup.ts'
import { openDialog } from '../../core/page/dialogs.ts'
import { change } from '../../engine/change.ts'
import { keepImportDrafts, wordbookDraft } from './import-draft.ts'
import type { VocabularyImportIssue } from './vocabulary-rows.ts'

/** The sheets in which a word book is made, one after the other. */

const TYPING_PAUSE_MS = 300

/** Opens one with its form. However it is closed, what was typed stays; while a book is being saved it doesn't close. */
export function openImportSheet(title: string, form: Markup): HTMLFormElement {
  const root = openDialog(title, form, {
    dismiss() {
      void keepImportDrafts()
      return !root.querySelector('.body[inert]')
    },
  })
  const sheet = root.querySelector<HTMLFormElement>('.import')!
  // A page that is thrown away has no time to store it any more.
  let waits: ReturnType<typeof setTimeout> | undefined
  for (const type of ['input', 'click']) {
    sheet.addEventListener(type, ({ target }) => {
      const draft = wordbookDraft()
      // The buttons below only lead to the next step.
      if (draft && (type === 'input' || (target as Element).closest('.body button'))) draft.changed = true
      clearTimeout(waits)
      waits = setTimeout(keepImportDrafts, TYPING_PAUSE_MS)
    })
  }
  return sheet
}

/** Nothing can be changed any more; the result gives it back. */
export function holdForm(form: HTMLFormElement): () => void {
  const parts = form.querySelectorAll<HTMLElement>('.body, .actions > [type="button"]')
  for (const part of parts) part.inert = true
  return () => {
    for (const part of parts) part.inert = false
  }
}

/** For an answer to what was written before: shown, it would take the place of what is being written. */
export const CHANGED_MEANWHILE = '内容已修改，请重新匹配'

/** What is wrong with a text: the first of it, and where. */
export function issuesText(issues: readonly (VocabularyImportIssue & { entryNumber?: number })[]): string {
  const shown = issues.slice(0, 4).map(({ lineNumber, entryNumber, message }) => {
    if (lineNumber) return `第 ${lineNumber} 行：${message}`
    return entryNumber ? `第 ${entryNumber} 个词条：${message}` : message
  })
  if (issues.length > 4) shown.push(`另有 ${issues.length - 4} 处`)
  return shown.join('；')
}

/** The status line and the two buttons of every step: the way on, and the way back. */
export const footMarkup = (back: { action: string; label: string }, next: string) =>
  html`<p class="status" role="status"></p>
    <footer class="actions">
      <button class="button secondary" type="button" data-action="${back.action}">${back.label}</button>
      <button class="button primary" type="submit">${next}</button>
    </footer>`

// Long lists

interface Rows {
  /** How many there are by now. */
  count(): number
  className: string
  /** Enough to fill the sheet: they are drawn at once. */
  first: number
  markup(at: number): Markup
}

/** Rows that are laid out in one frame. */
const BATCH = 200

/** Lays out a long list, the first rows at once and the others in the next frames. A row that comes near is filled: of thousands only few are ever drawn. */
export function drawRows(list: Element, { count, className, first, markup }: Rows) {
  const fill = (row: Element) => {
    if (!row.firstChild) put(row, markup(placeOf(row)))
  }
  const observer = new IntersectionObserver(
    entries => {
      for (const { isIntersecting, target } of entries) {
        if (!isIntersecting) continue
        observer.unobserve(target)
        fill(target)
      }
    },
    { root: list.closest('.body'), rootMargin: '100% 0px' },
  )
  function add(most: number) {
    const missing = count() - list.children.length
    const rows = Array.from({ length: Math.min(missing, most) }, () => change(document.createElement('li'), { className }))
    list.append(...rows)
    for (const row of rows) observer.observe(row)
    if (missing > most) requestAnimationFrame(() => list.isConnected && add(BATCH))
  }
  list.replaceChildren()
  add(first)
  for (const row of list.children) fill(row)
}

/** The place of the row that an element is or lies in. */
export function placeOf(inside: Element): number {
  const row = inside.closest('.import li')!
  return Array.prototype.indexOf.call(row.parentElement!.children, row)
}

/** In a row the Enter key ends a correction, not the whole import. */
export const enterInRow = ({ key, target }: KeyboardEvent) =>
  key === 'Enter' && target instanceof HTMLInputElement && target.closest('.import li') !== null
