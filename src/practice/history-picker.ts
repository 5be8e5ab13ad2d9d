/*
 * Asks for a study day and for new or reviewed words, reads them and hands them to whoever asked.
 * Both exported functions go through `pick`, which opens the sheet and keeps the request in
 * `asked`; submitting the form leads to `read`, which passes the result to the request's `found`.
 * `asked` is the one shared state: it is replaced by a new sheet and cleared on dismissal, account
 * switch or success. A read that outlives its request therefore changes nothing.
 */
import { isAbortError } from '../cloud/errors.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { busyButton, typedIn } from '../core/forms.ts'
import { html } from '../core/markup.ts'
import { cancelButton, closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { pinPage } from '../core/pin.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import type { StudyDay, StudyItem } from '../engine/types.ts'
import { type HistoryDay, wordsOfStudyDay } from '../learning/history-day.ts'
import { currentStudyDay } from '../learning/study-day.ts'

/** A sheet in which the learner picks a study day, and what was newly learnt or reviewed on it. */

interface HistoryChoice {
  day: StudyDay
  source: 'new' | 'review'
  /** So many of the day's words can't be read now. */
  unresolvedCount: number
  /** The day may hold more. */
  incomplete: boolean
}

interface Request {
  title: string
  help: string
  submitLabel: string
  /** What was found. False keeps the sheet open. */
  found(history: HistoryDay, choice: HistoryChoice): unknown
  /**
   * Called when the sheet is dismissed, not when a read fails or finds nothing.
   */
  cancel?(): unknown
}
/**
 * `page` tells whether the learner is still on the page where the sheet was opened; `reading`
 * belongs to the newest read and is null before the first.
 */
let asked: { request: Request; page(): boolean; reading: AbortController | null } | null = null
const forget = () => {
  asked?.reading?.abort()
  asked = null
}
onAccountSwitch(forget)

const SOURCES = [
  ['new', '新学'],
  ['review', '复习'],
] as const

function pick(request: Request) {
  if (!state.cloudProfile) return toast('请先登录')
  const today = currentStudyDay()
  // Aborts a read that an earlier sheet may still have running.
  forget()
  openDialog(
    request.title,
    html`<p class="note">选择某个学习日的词汇</p>
    <form class="form" id="studyHistoryForm">
      <label>学习日期<input class="field" type="date" name="day" value="${today}" max="${today}" required autofocus></label>
      <fieldset><legend>词汇类型</legend><div class="segmented wide" role="radiogroup" aria-label="词汇类型">${SOURCES.map(
        ([source, label], at) =>
          html`<button type="button" role="radio" data-history-source="${source}" aria-checked="${String(at === 0)}">${label}</button>`,
      )}</div></fieldset>
      <p class="note">${request.help}</p>
      <div class="actions">
        ${cancelButton}
        <button class="button primary">${request.submitLabel}</button>
      </div>
    </form>`,
    {
      dismiss() {
        const { cancel } = request
        forget()
        // Its sheet takes this one's place.
        if (cancel) setTimeout(cancel)
      },
    },
  )
  asked = { request, page: pinPage(), reading: null }
}

async function read(form: HTMLFormElement) {
  const day = typedIn(form, 'day')
  // The choice is made with buttons, which carry no form value, so it is read from `aria-checked`.
  // Anything but a checked review counts as new.
  const source = form.querySelector('[data-history-source="review"][aria-checked="true"]') ? 'review' : 'new'
  if (!asked?.page()) return
  // Dates in this form sort as text: `2024-03-10` is greater than `2024-03-09`. The pattern comes
  // first because the comparison only holds for strings of this shape; it also turns away an empty
  // field.
  if (!/^\d{4}-\d{2}-\d{2}$/.test(day) || day > currentStudyDay()) return toast('请选择今天或之前的日期')
  const mine = asked
  // Submitting again replaces the read before it. The older one then fails the `reading` check in
  // `current`, even if its answer still arrives.
  mine.reading?.abort()
  const reading = new AbortController()
  mine.reading = reading
  const open = pinDialog(form)
  const current = () => asked === mine && mine.reading === reading && mine.page() && open()
  const release = busyButton(form.querySelector('.primary'), '正在读取...')
  try {
    const history = await wordsOfStudyDay(day, source, reading.signal)
    if (!current()) return
    const { unresolvedCount, incomplete } = history
    // Only a strict false keeps the sheet's request; a `found` that returns nothing counts as
    // done.
    const kept = (await mine.request.found(history, { day, source, unresolvedCount, incomplete })) === false
    // `found` may have forgotten the request already, or a new sheet may have taken its place
    // while it was awaited. That one must not be cleared.
    if (!kept && asked === mine) forget()
  } catch (error) {
    // An aborted read was replaced or given up, so it is no failure to report.
    if (current() && !isAbortError(error)) toast(`读取失败：${failureText(error, '历史记录不可用')}`)
  } finally {
    release()
  }
}

/** What to say when a day has nothing to give. */
const nothing = ({ day, source, unresolvedCount }: HistoryChoice) =>
  unresolvedCount > 0 ? unreadable(unresolvedCount) : `${day} 还没有完成${source === 'review' ? '复习' : '新学'}的词汇`
const unreadable = (count: number) => `${count} 项词汇内容暂时无法读取`

interface StudyHistoryRequest {
  title?: string
  submitLabel?: string
  choose(items: readonly StudyItem[], choice: HistoryChoice): unknown
  cancel?(): unknown
}

/** Lets the learner choose a day's items for something else to work with. */
export const showStudyHistory = ({ title = '选择历史词汇', submitLabel = '使用这些词汇', choose, cancel }: StudyHistoryRequest) =>
  pick({
    title,
    submitLabel,
    help: '会读取当天已完成的记录，跨词书词条也会保留。',
    cancel,
    found({ items }, choice) {
      if (items.length === 0) {
        toast(nothing(choice))
        return false
      }
      // The request is dropped and the sheet closed before `choose` runs, so `choose` can open a
      // dialog of its own.
      forget()
      closeDialog()
      return choose(items, choice)
    },
  })

/** Adds a day's words to a text. `fill` tells how it went, and whether it did. */
export const showHistoryWords = (fill: (words: readonly string[], nothing: string, notes: string) => boolean) =>
  pick({
    title: '自定义词汇',
    submitLabel: '添加词汇',
    help: '会把当天已完成的词汇添加到输入框。',
    found({ words }, choice) {
      // Conditions that don't hold leave false in the list and are filtered out. With 2 unreadable
      // words and an incomplete day, both notes are joined by a comma; with neither, the text is
      // empty.
      const notes = [choice.unresolvedCount > 0 && unreadable(choice.unresolvedCount), choice.incomplete && '当前仅包含已读取到的记录']
      // `fill` gets the text for an empty day each time and decides itself whether to use it. When
      // it returns false the sheet stays open for another day.
      if (!fill(words, nothing(choice), notes.filter(Boolean).join('，'))) return false
      return closeDialog()
    },
  })

export const historyCommands: Command[] = [
  {
    on: '[data-history-source]',
    run(chosen) {
      // Sets the pressed button to true and its siblings to false, so one stays checked. `read`
      // relies on this.
      for (const choice of chosen.parentElement?.children ?? []) choice.setAttribute('aria-checked', String(choice === chosen))
    },
  },
]
export const historySubmits: Command<SubmitEvent>[] = [{ on: '#studyHistoryForm', run: form => read(form as HTMLFormElement) }]
