import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { content, html, type Markup, put } from '../../core/markup.ts'
import { icon } from '../../core/page/room-icons.ts'
import { pinAccount } from '../../core/pin.ts'
import { onAccountSwitch, signedInId } from '../../core/state.ts'
import { askBackend, complete, open, type ReadingMark, type ReadText, sync } from './reading-marks.ts'

/** The button under a text that says it was read. */

interface Shown {
  text: ReadText
  mark: ReadingMark | null
  saving: boolean
  error: string
}
/** That of the text on the page. */
let shown: Shown | null = null
onAccountSwitch(() => {
  shown = null
})

const isRead = () => Boolean(shown?.mark?.completedAt)
const label = () => (isRead() ? html`${icon('check', 'small')}已读` : shown?.saving ? '保存中…' : '已经阅读')

/** Its place is between a text and the way to the next one. */
export const completionMarkup = (): Markup =>
  html`<button class="button primary wide" type="button" data-reader-complete ${(isRead() || shown?.saving) && html`disabled`}>${label()}</button>
    <p role="status" data-reader-completion-status>${shown?.error}</p>`

function draw() {
  const button = content().querySelector<HTMLButtonElement>('[data-reader-complete]')
  const status = content().querySelector('[data-reader-completion-status]')
  if (!button || !status) return
  button.disabled = isRead() || Boolean(shown?.saving)
  put(button, html`${label()}`)
  status.textContent = shown?.error ?? ''
}

/** Runs a step for the text on the page, and shows what came of it if that is still there. */
async function update(of: Shown, step: () => Promise<ReadingMark | null>, failure?: string) {
  const account = pinAccount()
  const current = () => account() && shown === of
  try {
    const mark = await step()
    if (current() && mark && !of.mark?.completedAt) of.mark = mark
  } catch (error) {
    if (current() && failure) of.error = failureText(error, failure)
  }
  if (current()) draw()
}

/** A text is about to be drawn: its button tells whether it was read before. Null for a page without one. */
export function mountReadingCompletion(text: ReadText | null) {
  if (!text || !signedInId()) {
    shown = null
    return
  }
  const isSame = shown?.text.articleId === text.articleId && shown.text.chapterId === text.chapterId
  if (isSame) return
  const mine: Shown = { text, mark: null, saving: false, error: '' }
  shown = mine
  void update(mine, () => open(text), '阅读记录读取失败，请重新打开文章').then(() => refresh(mine))
}

/** Another device may have marked it. Offline the device's own mark holds. */
const refresh = (of: Shown) => update(of, async () => (of.mark && !of.mark.completedAt ? askBackend(of.mark.key) : null))

async function completeReading() {
  const of = shown
  if (!of || of.saving || isRead()) return
  of.saving = true
  of.error = ''
  draw()
  await update(of, async () => complete((of.mark ?? (await open(of.text))).key), '保存失败，请重试')
  of.saving = false
  draw()
}

/** Sends what was read, and looks what other devices have marked. */
export async function syncReadingProgress() {
  if (!signedInId()) return
  // What could not be sent goes with the next sync.
  await sync().catch(() => {})
  if (shown) await refresh(shown)
}

export const completionCommands: Command[] = [{ on: '[data-reader-complete]', run: completeReading }]
