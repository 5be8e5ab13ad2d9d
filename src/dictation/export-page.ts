/*
 * Draws the form for a paper, previews how the paper begins and starts its exports. The draft is
 * what the parts share: a change in the form is written into it, and the page is then drawn again
 * from it. `renderExport` leaves gaps that `updateDictationExportControls` fills, along with the
 * count and the preview, so that a refresh can renew these without replacing the fields. A range
 * that has to be read first is previewed before and after the read. A lesson's outline has no form
 * and is drawn on a path of its own.
 */
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import type { Page } from '../core/features.ts'
import { busyButton } from '../core/forms.ts'
import { android } from '../core/host.ts'
import { content, drawPage, html, type Markup, put } from '../core/markup.ts'
import { meaningLines } from '../core/meanings.ts'
import { toast } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { icon } from '../core/page/room-icons.ts'
import { pinPage } from '../core/pin.ts'
import { canManageTeacherContent } from '../core/routes.ts'
import { signedInId } from '../core/state.ts'
import { withoutWord } from '../engine/asked-meaning.ts'
import { libraryStatus } from '../learning/current-book.ts'
import { libraryUnavailableMarkup } from '../library/page-parts.ts'
import { showStudyHistory } from '../practice/history-picker.ts'
import { warmWeakStudyItems } from '../study/content/review-items.ts'
import {
  captureDictationDraft,
  changeDictationDraft,
  currentDictationDraft,
  defaultTitle,
  localDateTimeInputValue,
  WHOLE,
} from './draft.ts'
import { saveDictationCsv, savePdf } from './offline-export.ts'
import { createOnlineDictationPdf, dictationAnswerUrlSettingsMarkup, dictationLastExportMarkup } from './online-paper.ts'
import { MOST_ITEMS, type PaperItem } from './paper.ts'
import {
  currentDictationReviewSelection,
  dictationRangeLabel,
  dictationSelection,
  dictationSupportedItems,
  lastTaken,
  RANGES,
  rangeItems,
  warmDictationReviewItems,
} from './selection.ts'
import {
  coachingSource,
  currentTeacherDictationSource,
  customSelection,
  dictationBookTitle,
  dropDictationSource,
  favoriteSelection,
  type PrintType,
  setCustomSelection,
  type TeacherDictationSource,
} from './source.ts'
import { buildTeachingGuide } from './teaching-guide.ts'

/** The page on which papers are made. */

const PRINT_TYPES: Record<PrintType, string> = {
  en_to_zh: '英文默中文',
  zh_to_en: '中文默英文',
  answers: '带答案词表',
  guide: '教师带背提纲',
}

const option = (value: string, label: string, chosen: string) =>
  html`<option value="${value}" ${value === chosen && html`selected`}>${label}</option>`
/**
 * The order of the keys is the order in the list.
 */
const options = (labels: Record<string, string>, chosen: string) =>
  Object.entries(labels).map(([value, label]) => option(value, label, chosen))

export function renderExport() {
  const source = currentTeacherDictationSource()
  // A teacher's source and a favourite selection bring their words along, so with either of them
  // the page is drawn even while the library isn't ready.
  if (libraryStatus !== 'ready' && !source && !favoriteSelection()) return drawPage(libraryUnavailableMarkup())
  const lesson = coachingSource()
  if (lesson?.printType === 'guide') return drawGuide(lesson)
  const draft = currentDictationDraft()
  const address = dictationAnswerUrlSettingsMarkup()
  // For a lesson the direction field is left out, because its print type decides the direction.
  // `captureDictationDraft` passes over fields that aren't on the page, so the draft keeps its
  // value for them.
  drawPage(html`<div class="export">
    ${headMarkup()}
    ${lesson && printTypesMarkup(lesson)}
    ${dictationLastExportMarkup()}
    <form class="form" id="dictationForm">
      <label>试卷标题<input class="field" id="dictationTitle" maxlength="160" autocomplete="off" value="${draft.title}"></label>
      ${source ? !lesson && fixedRangeMarkup : rangeMarkup()}
      ${spanMarkup()}
      <div class="pair">
        <label>试卷类型<select class="field" id="dictationOutputMode" ${lesson?.printType === 'answers' && html`disabled`}>${options(
          { online: '联网二维码版', offline: '离线普通版' },
          draft.outputMode,
        )}</select></label>
        ${
          !lesson &&
          html`<label data-online>出题方向<select class="field" id="dictationDirection">${options(
            { en_to_zh: '英文 → 中文', zh_to_en: '中文 → 英文' },
            draft.direction,
          )}</select></label>`
        }
      </div>
      <div class="pair opening" data-online>
        <label>答案开放<select class="field" id="dictationAnswerPolicy" ${!canManageTeacherContent() && html`disabled`}>${options(
          { immediate: '立即开放', ...(canManageTeacherContent() && { scheduled: '定时开放', manual: '手动开放' }) },
          draft.answerPolicy,
        )}</select></label>
        <label id="dictationScheduleField">开放时间<input class="field" type="datetime-local" id="dictationOpenAt"
          min="${localDateTimeInputValue(Date.now())}" value="${draft.openAt}"></label>
      </div>
      <p class="note" data-online>二维码使用随机访问令牌，不包含答案、试卷 ID 或单词内容。</p>
      ${address && html`<div class="form" data-online>${address}</div>`}
    </form>
    <section class="paper" aria-label="预览"></section>
    <footer class="action-bar">
      <span class="muted" id="dictationSelectionCount" role="status"></span>
      <button class="button text compact" type="button" data-action="export-csv">导出 CSV</button>
      <button class="button primary" type="button" data-action="export-dictation"></button>
    </footer>
  </div>`)
  // Has to follow `drawPage`, as it looks for the form in the page. Until then the main button,
  // the count and the preview are empty.
  updateDictationExportControls()
  // So that they are at hand when they are chosen.
  if (draft.range !== 'review' && signedInId()) void warmDictationReviewItems()
}

/**
 * A function, since the book can change while the page stands. Without a version number the title
 * stands alone; with one it reads `第三单元 · v2`.
 */
const headLine = () => {
  const { versionNo } = currentTeacherDictationSource() ?? {}
  return dictationBookTitle() + (versionNo ? ` · v${versionNo}` : '')
}
const headMarkup = () => html`<header class="page-head"><h1 class="page-title">默写试卷</h1><p>${headLine()}</p></header>`

/**
 * A lesson without a print type counts as `en_to_zh`, the same fallback that
 * `currentDictationDraft` has, so the pressed button agrees with the draft.
 */
const printTypesMarkup = ({ printType = 'en_to_zh' }: TeacherDictationSource) =>
  html`<div class="print-types" role="group" aria-label="打印类型">${Object.entries(PRINT_TYPES)
    // Learners have nobody to teach.
    .filter(([type]) => type !== 'guide' || canManageTeacherContent())
    .map(
      ([type, label]) =>
        html`<button type="button" data-coaching-print-type="${type}" aria-pressed="${String(type === printType)}">${label}</button>`,
    )}</div>`

const rangeMarkup = () => {
  const { range } = currentDictationDraft()
  // Spread after `RANGES` below, so that favourites appear under their own label instead of the
  // general one.
  const custom = favoriteSelection() ? { custom: dictationRangeLabel('custom') } : {}
  return html`<label>词汇范围<select class="field" id="exportStatus">${options({ ...RANGES, ...custom }, range)}</select>
      <small id="dictationCustomRange">当前：${dictationRangeLabel('custom')}</small></label>
    <button class="button text compact day" type="button" data-action="open-dictation-history">${icon('calendar', 'small')}选择某天的新学 / 复习</button>`
}

/**
 * Has no id on purpose of the capture: `captureDictationDraft` finds no `exportStatus` then, and
 * the range in the draft stays as the source has set it.
 */
const fixedRangeMarkup = html`<label>词汇范围<select class="field" disabled>${option('all', '按词书序号选择', 'all')}</select></label>`

/**
 * An end of null means an open range. An emptied field comes back the same way:
 * `captureDictationDraft` turns it into the value from `WHOLE`, 1 for the start and null for the
 * end.
 */
function spanMarkup() {
  const { rangeStart, rangeEnd } = currentDictationDraft()
  const field = (id: string, label: string, value: number | null) =>
    html`<label>${label}<input class="field" type="number" inputmode="numeric" id="${id}" min="1" value="${value}"></label>`
  // The fields and the note share `data-span`, so they are shown and hidden together. The note's
  // text is filled in by `updateDictationExportControls`.
  return html`<div class="pair" data-span>${field('dictationRangeStart', '开始序号', rangeStart)}${field('dictationRangeEnd', '结束序号', rangeEnd)}</div>
    <p class="note" data-span></p>`
}

// What follows the settings

/** A paper asks for something; a list tells it. */
function asksForAnswers(): boolean {
  // Online there are questions whatever the source. Offline it takes a lesson: one with `zh_to_en`
  // gives a paper, one with `answers` a list, and the studied book without a lesson a list too.
  const lesson = coachingSource()
  return currentDictationDraft().outputMode === 'online' || (lesson !== null && lesson.printType !== 'answers')
}

/** Shows what belongs to the settings, and how the paper begins. */
export function updateDictationExportControls() {
  // Looks for the form and not for `.export`, which the outline has as well. There, and on other
  // pages, nothing is left to do.
  const page = content().querySelector('#dictationForm')?.closest('.export')
  if (!page) return
  const { range, rangeStart, rangeEnd, outputMode, answerPolicy } = currentDictationDraft()
  const show = (selector: string, shown: boolean) => {
    for (const part of page.querySelectorAll<HTMLElement>(selector)) part.hidden = !shown
  }
  show('[data-online]', outputMode === 'online')
  // This field lies inside a `data-online` block, so an offline paper hides it even when the
  // policy is `scheduled`.
  show('#dictationScheduleField', answerPolicy === 'scheduled')
  show('#dictationCustomRange', range === 'custom')
  page.querySelector('.page-head p')!.textContent = headLine()
  const { length } = rangeItems(range)
  // What doesn't fit on one paper can be taken in parts.
  show('[data-span]', range === 'all' || length > MOST_ITEMS || rangeStart !== 1 || rangeEnd !== null)
  // The limit concerns questions, so the note for a mere word list doesn't mention it.
  page.querySelector('.note[data-span]')!.textContent = `共 ${length} 个词条${asksForAnswers() ? `，单份试卷最多 ${MOST_ITEMS} 题` : ''}。`
  // While the end field is empty, the placeholder tells where the range will stop.
  page.querySelector<HTMLInputElement>('#dictationRangeEnd')!.placeholder = String(lastTaken())
  const button = page.querySelector<HTMLButtonElement>('[data-action="export-dictation"]')!
  // A disabled button is left alone, because its text may tell of an export under way.
  // `exportDictation` calls this function again when it is done, and the label catches up.
  if (!button.disabled) button.textContent = outputMode === 'online' ? '创建试卷并导出 PDF' : '导出离线普通 PDF'
  void showPreview()
}

/** What has to be read before a range is whole. */
const READERS: Partial<Record<string, () => Promise<unknown>>> = {
  // A failed read is logged and goes no further, so `showPreview` continues and draws the weak
  // items that are at hand.
  weak: () => warmWeakStudyItems().catch((error: unknown) => console.warn('Weak items could not be read', error)),
  review: warmDictationReviewItems,
}

/**
 * Draws at once with what is known and once more after the read. Nothing waits for it, so several
 * calls can overlap, and a late one has to find out whether its result still matters.
 */
async function showPreview() {
  const { range } = currentDictationDraft()
  // A teacher's source holds its items already, so there is nothing to read for it.
  const read = currentTeacherDictationSource() ? undefined : READERS[range]
  // Reviews that are still missing are announced as being read, so that a partial count isn't
  // taken for the whole. Weak items are shown straight away, as far as they are there.
  drawPreview(Boolean(read) && range === 'review' && currentDictationReviewSelection().missing > 0)
  // Draws again without the reading note, which would otherwise stay for good when nobody is
  // signed in. The count then says how many reviews are missing.
  if (!read || !signedInId()) return drawPreview()
  const current = pinPage()
  await read()
  // The reader may have left the page or chosen another range during the read. Then a newer call
  // has drawn the preview, or there is none to draw.
  if (current() && currentDictationDraft().range === range) drawPreview()
}

/**
 * Three for each of the two sides.
 */
const SHOWN = 6

/**
 * With `reading` the lists stay empty and the texts say that words are on their way. On the
 * outline, which has no preview, it does nothing.
 */
function drawPreview(reading = false) {
  const paper = content().querySelector('.export .paper')
  const count = document.getElementById('dictationSelectionCount')
  if (!paper || !count) return
  const { range, direction, outputMode } = currentDictationDraft()
  const isPaper = asksForAnswers()
  const all = reading ? [] : dictationSelection()
  // Online papers take the supported items alone, offline ones the whole selection. With one word
  // and one official phrase that is 1 against 2, and `countText` explains the difference.
  const items = outputMode === 'online' && !reading ? dictationSupportedItems() : all
  const asked = !isPaper ? '离线词义对照' : direction === 'zh_to_en' ? '中译英' : '英译中'
  // A list shows words and meanings. A paper shows just the side that is asked from: words for
  // `en_to_zh`, meanings for `zh_to_en`.
  put(
    paper,
    html`<header><b>Quillora</b><span>${dictationRangeLabel()} · ${reading ? '正在读取' : asked}</span></header>
    <div class="sides">${sidesMarkup(items.slice(0, SHOWN), !isPaper || direction === 'en_to_zh', !isPaper || direction === 'zh_to_en')}</div>`,
  )
  count.textContent = countText(reading, items.length, all.length, range === 'review' && !currentTeacherDictationSource())
}

function countText(reading: boolean, count: number, all: number, review: boolean) {
  if (reading) return '正在读取今日复习词...'
  // Zeros for other ranges, so that missing reviews are reported for the review range alone. They
  // come before the count: 2 expected and 1 missing give `1/2`.
  const { expected, missing } = review ? currentDictationReviewSelection() : { expected: 0, missing: 0 }
  if (missing > 0) return `已读取 ${expected - missing}/${expected} 个今日复习词，请联网后重试`
  // Compared with at most `MOST_ITEMS`, because a selection cut by that limit must not be
  // explained by phrases. A count of 1 out of 2 gets the explanation, 500 out of 600 doesn't.
  return count < Math.min(all, MOST_ITEMS) ? `可生成 ${count} 题；当前范围中的官方词组暂不进入联网试卷。` : `共 ${count} 题`
}

function sidesMarkup(items: readonly PaperItem[], words: boolean, meanings: boolean): Markup[] {
  // Rounded up, so an odd item goes to the left: 5 become 3 and 2. A single item leaves the right
  // side empty, and its columns show `-`.
  const half = Math.ceil(items.length / 2)
  const column = (title: string, texts: string[], language?: string) =>
    html`<div ${language && html`lang="${language}"`}><h3>${title}</h3><ul>${(texts.length > 0 ? texts : ['-']).map(text => html`<li><span>${text}</span></li>`)}</ul></div>`
  const meaningOf = (item: PaperItem) => {
    const meaning = meaningLines(item.userMeaningZh || item).join(' ')
    // Where the word is the answer, the meaning goes through `withoutWord`, so as not to give it
    // away.
    return words ? meaning : withoutWord(meaning, item.word)
  }
  return [items.slice(0, half), items.slice(half)].map(
    side =>
      html`${column(
        'Word',
        side.map(({ word }) => (words ? word : '')),
        'en',
      )}${column(
        'Meaning',
        side.map(item => (meanings ? meaningOf(item) : '')),
      )}`,
  )
}

// The outline of a lesson

function drawGuide(lesson: TeacherDictationSource) {
  // The frame appears at once and `showGuide` fills in the outline later. The button has the same
  // action as on the form: for a guide the draft is offline, so `exportDictation` goes to
  // `savePdf`.
  drawPage(html`<div class="export guide">
    ${headMarkup()}
    ${printTypesMarkup(lesson)}
    <section class="outline" aria-live="polite"><p class="muted">正在读取已有例句…</p></section>
    <footer class="action-bar"><button class="button primary" type="button" data-action="export-dictation">${android()?.printCoachingHtml ? '打印 / 存为 PDF' : '下载 PDF'}</button></footer>
  </div>`)
  void showGuide(lesson)
}

async function showGuide(lesson: TeacherDictationSource) {
  // Looked up before the wait, so it is the element of this drawing. If the page is drawn anew
  // meanwhile, it is no longer connected and the late result is dropped.
  const outline = content().querySelector('.outline')!
  const show = (markup: Markup) => outline.isConnected && put(outline, markup)
  try {
    show(await buildTeachingGuide(lesson, lesson.items, true))
  } catch (error) {
    // The error ends here as a notice in the outline, since `drawGuide` doesn't wait for this
    // promise.
    show(html`<p class="notice error" role="alert">${failureText(error, '读取失败，请重试')}</p>`)
  }
}

// What the reader does

function showDictationHistoryPicker() {
  return showStudyHistory({
    title: '默写自定义范围',
    submitLabel: '用于默写',
    choose(items, { day, source }) {
      setCustomSelection({ ownerId: signedInId(), items: [...items], day, source })
      // The old start and end belonged to another list, so they go back to 1 and open. Both this
      // and the selection must be set before `render`, which reads them.
      changeDictationDraft({ ...WHOLE, range: 'custom' })
      render()
      toast(`已选择 ${day} 的${source === 'review' ? '复习' : '新学'}词汇，共 ${items.length} 项`)
    },
  })
}

function changeSettings(control: HTMLElement) {
  // Read before the capture: once the range has changed, `defaultTitle` may give another name, and
  // a title nobody chose would look like one of the reader's own.
  const { range, title } = currentDictationDraft()
  const named = title !== defaultTitle()
  // Without a chosen day there is nothing to make a custom range of. The list goes back to the old
  // range and the picker opens; if it is closed without a choice, the draft is unchanged.
  if (control.id === 'exportStatus' && (control as HTMLSelectElement).value === 'custom' && !customSelection()) {
    ;(control as HTMLSelectElement).value = range
    return showDictationHistoryPicker()
  }
  // Comes before the reset below, since it also takes the old numbers out of the fields. The other
  // way round they would overwrite `WHOLE`.
  captureDictationDraft()
  // Favourites and the book that is studied have names of their own.
  if (control.id === 'exportStatus') changeDictationDraft({ ...WHOLE, title: named ? title : defaultTitle() })
  renderExport()
}

function choosePrintType({ dataset }: HTMLElement) {
  // There is a lesson here because the command's `when` asks for one.
  const lesson = coachingSource()!
  const before = lesson.printType
  // Written into the source itself, from which `currentDictationDraft` derives direction and
  // output mode.
  lesson.printType = dataset.coachingPrintType as PrintType
  const isPaper = (type?: PrintType) => type !== 'answers' && type !== 'guide'
  // Lists and outlines force the draft offline, and that may have been stored with another change.
  // Coming back from them to a paper therefore sets it online; going from one paper to the other
  // keeps the reader's choice.
  if (isPaper(lesson.printType) && !isPaper(before)) changeDictationDraft({ outputMode: 'online' })
  render()
}

async function exportDictation(control: HTMLElement) {
  const button = control as HTMLButtonElement
  const { outputMode, range } = currentDictationDraft()
  // The online export is handed the button itself, while `savePdf` isn't, so the offline branch
  // marks it as busy here.
  if (outputMode === 'online') await createOnlineDictationPdf(button)
  else {
    const release = busyButton(button, '正在导出...')
    await savePdf(range)
    release()
  }
  // The settings may be others by now, and the button says what it does.
  updateDictationExportControls()
}

export const exportPage: Page = {
  draw: renderExport,
  // Renews what depends on the settings but leaves the fields, so that nobody loses what they are
  // typing. The result tells whether the page was there.
  refresh() {
    updateDictationExportControls()
    return content().querySelector('.export') !== null
  },
  leave: dropDictationSource,
}
export const exportCommands: Command[] = [
  { on: '[data-action="export-dictation"]', run: exportDictation },
  { on: '[data-action="export-csv"]', run: () => saveDictationCsv(currentDictationDraft().range) },
  { on: '[data-action="open-dictation-history"]', run: showDictationHistoryPicker },
  { on: '[data-coaching-print-type]', when: () => coachingSource() !== null, run: choosePrintType },
]
/**
 * The title is captured during typing without a redraw, which would replace the field under the
 * cursor. The other fields are taken over once their change is complete.
 */
export const exportInputs: Command[] = [{ on: '#dictationTitle', run: captureDictationDraft }]
export const exportChanges: Command[] = [{ on: '#dictationForm select, #dictationForm input', run: changeSettings }]
