/*
 * Lets the learner mend or dismiss the lines of a pasted list that couldn't be read. They share
 * the draft's `unread` array: typing changes a line's source there, and taking it parses that
 * source, matches the entries and merges them into the draft's items. The page refers to a line by
 * its position in the array, so the lines are drawn again after one is removed.
 */
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { pinForm } from '../../core/forms.ts'
import { toast } from '../../core/page/display.ts'
import { wordbookDraft } from './import-draft.ts'
import { importEntries } from './import-entry.ts'
import { drawEntries, drawUnread } from './import-preview.ts'
import { matchOfficialContent } from './official-matches.ts'
import { addMeaning, parsePastedVocabularyPairs } from './pasted-list.ts'

/** Lines of a pasted list that couldn't be read. They stay above the entries until they are mended or dismissed. */

const lines = () => wordbookDraft()?.unread ?? []

const placeOf = (inside: Element) => Number(inside.closest<HTMLElement>('[data-unread]')!.dataset.unread)
const formOf = (inside: Element) => inside.closest('form')!

/** Draws the lines that are left, with the focus on the next one. */
function goOn(form: HTMLFormElement, at: number) {
  // Drawing comes first, as the fields are counted afterwards. With the last of three lines gone,
  // `at` is 2 and two fields are left, so field 1 gets the focus; with none left, the submit
  // button does.
  drawUnread(form)
  const fields = form.querySelectorAll<HTMLElement>('.unread input')
  ;(fields[Math.min(at, fields.length - 1)] ?? form.querySelector<HTMLElement>('[type="submit"]'))?.focus()
}

function dismiss(button: HTMLElement) {
  const [at, form] = [placeOf(button), formOf(button)]
  lines().splice(at, 1)
  goOn(form, at)
}

function dismissAll(button: HTMLElement) {
  // Emptied in place, because the draft holds this very array.
  lines().length = 0
  goOn(formOf(button), 0)
}

/** Puts a mended line in its place among the entries. */
async function take(button: HTMLButtonElement) {
  const [at, form] = [placeOf(button), formOf(button)]
  const line = lines()[at]
  const { items, errors } = parsePastedVocabularyPairs(line.source)
  // One error holds back the whole line, even if other entries in it could be read, so nothing is
  // taken by halves here.
  if (errors.length > 0 || items.length === 0) {
    line.message = errors[0]?.message ?? '请按“英文 中文释义”填写'
    return goOn(form, at)
  }
  const current = pinForm(form)
  button.disabled = true
  try {
    const entries = importEntries(await matchOfficialContent(items.map(item => ({ ...item, lineNumber: line.lineNumber }))))
    if (!current()) return
    const book = wordbookDraft()!
    const known = new Map(book.items.map(item => [item.normalizedText, item]))
    const added = entries.filter(({ normalizedText }) => !known.has(normalizedText))
    let refusal = ''
    for (const { normalizedText, meaningZh } of entries) {
      const item = known.get(normalizedText)
      // `||=` stops merging at the first refusal.
      if (item) refusal ||= addMeaning(meaningZh, item)
    }
    if (added.length < entries.length && !refusal) toast('词条已在列表中，释义已合并')
    const next = book.items.findIndex(({ lineNumber }) => lineNumber > line.lineNumber)
    book.items.splice(next < 0 ? book.items.length : next, 0, ...added)
    // A refused line stays although its new entries are in. Taking it again doesn't double them:
    // they are known by then, and `addMeaning` skips a meaning that is already there.
    if (refusal) line.message = refusal
    else lines().splice(lines().indexOf(line), 1)
    drawEntries(form)
    goOn(form, at)
  } catch (error) {
    button.disabled = false
    if (current()) toast(failureText(error, '匹配失败，请稍后重试'))
  }
}

export const unreadCommands: Command[] = [
  { on: '[data-action="take-unread-line"]', run: button => take(button as HTMLButtonElement) },
  { on: '[data-action="dismiss-unread-line"]', run: dismiss },
  { on: '[data-action="dismiss-unread-lines"]', run: dismissAll },
]
export const unreadInputs: Command[] = [
  {
    on: '[data-unread] input',
    run(field) {
      lines()[placeOf(field)].source = (field as HTMLInputElement).value
    },
  },
]
