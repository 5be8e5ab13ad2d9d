/*
 * Lets learners report a mistake in the item they are studying, and shows them what became of
 * their reports. `open` remembers the item and its question, and `submit` checks the form and
 * sends a report built from both. The page draws the reports that `ownReports` has at hand, while
 * `read` refreshes them in the background and tracks only the state of that refresh. Changes to
 * the stored feedback redraw the page as well.
 */
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import type { Page } from '../../core/features.ts'
import { refuseForm, runForm, typedIn } from '../../core/forms.ts'
import { currentVersionCode, currentVersionName, isAndroidClient } from '../../core/host.ts'
import { drawPage, html, type Markup } from '../../core/markup.ts'
import { cancelButton, closeDialog, openDialog } from '../../core/page/dialogs.ts'
import { dateLabel, toast } from '../../core/page/display.ts'
import { render } from '../../core/page/render.ts'
import { icon } from '../../core/page/room-icons.ts'
import { pinPage } from '../../core/pin.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { change } from '../../engine/change.ts'
import type { StudyItem } from '../../engine/types.ts'
import { warmWordStudyDetails } from '../../learning/word-details.ts'
import type { ReportStatus, WordReport } from '../../private_library/records.ts'
import {
  feedbackStatusMeta,
  isUnsent,
  loadWordFeedbackRecords,
  ownReports,
  submitFeedback,
  WORD_FEEDBACK_LABELS,
} from '../../private_library/reports.ts'
import { onLibraryChange } from '../../private_library/store.ts'
import { hasTarget } from '../../private_library/target.ts'
import { studyContentForQueueItem } from '../content/content.ts'
import { currentStudyItem } from '../session.ts'
import { questionSnapshot, wordSnapshot } from '../word-snapshot.ts'

// The report

/** What the open form is about, and the question that was on the screen. */
let reported: { item: StudyItem; question: ReturnType<typeof questionSnapshot> } | null = null

/** Reports what is wrong with the item on the study screen. The form is there at once; what is still to be read of the item goes with it later. */
export function open() {
  const item = studyContentForQueueItem(currentStudyItem())
  if (!item || !hasTarget(item)) return toast('当前内容暂不支持反馈')
  // Kept from the moment of opening, so the report stays about this question even if the study
  // screen moves on.
  reported = { item, question: questionSnapshot(item) }
  // Not awaited, and a failure is merely logged: the form works without the details. `reportOf`
  // takes the word snapshot anew, so what has arrived by then is included.
  warmWordStudyDetails([item]).catch(error => console.warn('Word detail warm failed', error))
  const { source } = wordSnapshot(item)
  openDialog(
    '纠错反馈',
    html`<p class="note"><b lang="en">${item.word}</b> · ${source.name}</p>
    <form class="form" id="wordFeedbackForm">
      <label>反馈类型<select class="field" name="feedbackType" aria-required="true"><option value="">请选择</option>${Object.entries(
        WORD_FEEDBACK_LABELS,
      ).map(([type, label]) => html`<option value="${type}">${label}</option>`)}</select></label>
      <label>问题描述<textarea class="field" name="description" rows="4" maxlength="500" placeholder="可选；选择“其他”时必须填写"></textarea><small>最多 500 字</small></label>
      <div class="actions">${cancelButton}<button class="button primary" type="submit">提交反馈</button></div>
    </form>`,
  )
}

/**
 * The form is checked before anything is sent, and each refusal names its field. The description
 * is trimmed first, so one of mere spaces counts as empty and is refused for "other".
 */
function submit(form: HTMLFormElement) {
  const [type, description] = [typedIn(form, 'feedbackType'), typedIn(form, 'description').trim()]
  // The empty first option isn't a key of the labels and is refused here.
  if (!Object.hasOwn(WORD_FEEDBACK_LABELS, type)) return refuseForm(form, '请选择反馈类型', { field: 'feedbackType' })
  if (type === 'other' && !description) return refuseForm(form, '选择“其他”时请填写问题描述', { field: 'description' })
  if (!reported) return toast('词条快照已失效，请重新打开反馈')
  // Taken out now, so that a later `open` can't change what this submission is about.
  const { item, question } = reported
  return runForm(form, {
    busy: '提交中...',
    // The report is built when the work starts, not when the form opens.
    work: () => submitFeedback(reportOf(item, question, type, description)),
    // Being offline isn't a failure here: `navigator.onLine` chooses between the two messages, and
    // both follow a successful `submitFeedback`.
    done() {
      closeDialog(form)
      toast(navigator.onLine ? '反馈已提交，感谢你帮助完善词库' : '反馈已保存，联网后自动同步')
    },
    // The dialog stays open, so the learner can try again with what was typed.
    failed: error => refuseForm(form, failureText(error, '请稍后重试'), { what: '提交失败' }),
  })
}

/**
 * The identifying fields stand at the top level and again inside `word_snapshot`. The source is
 * split likewise: its id and name on top, the whole of it in the snapshot. `learning_options` is
 * the question from the opening of the form, while the word is read now.
 */
function reportOf(item: StudyItem, question: ReturnType<typeof questionSnapshot>, feedback_type: string, description: string) {
  const { source, ...snapshot } = wordSnapshot(item)
  const { content_type, target_key, word_id, phrase_id, user_entry_id, search_pack_version } = snapshot
  return {
    content_type,
    target_key,
    word_id,
    phrase_id,
    user_entry_id,
    search_pack_version,
    feedback_type,
    description,
    word_text: item.word,
    source_id: source.id,
    source_name: source.name,
    word_snapshot: { ...snapshot, source, learning_options: question },
    app_version: currentVersionName(),
    build: String(currentVersionCode()),
    platform: isAndroidClient() ? 'android' : 'web',
    locale: navigator.language || 'zh-CN',
  }
}

// What became of the reports

let reading: { status: 'idle' | 'loading' | 'ready' | 'error'; error: string } = { status: 'idle', error: '' }
/**
 * Puts a new object in place instead of changing the old one; a read still under way notices by
 * that that it has been replaced.
 */
const forgetReading = () => {
  reading = { status: 'idle', error: '' }
}
onAccountSwitch(forgetReading)

async function read() {
  const current = pinPage()
  // This read's own record. Whatever it writes after being replaced changes nothing on the page.
  const mine: typeof reading = { status: 'loading', error: '' }
  reading = mine
  try {
    // The returned list isn't used: `draw` asks `ownReports` for it.
    await loadWordFeedbackRecords()
    mine.status = 'ready'
  } catch (error) {
    change(mine, { status: 'error', error: failureText(error, '请稍后重试') })
  }
  // If the learner leaves and comes back while a read is out, a second one starts; the first then
  // finds another object in `reading` and doesn't draw.
  if (current() && reading === mine) render()
}

/** The colour of the dot beside a status. */
export const TONES: Record<ReportStatus, string> = { pending: '', in_progress: 'busy', resolved: 'correct', rejected: 'wrong' }

/**
 * The caption for each status, and the text that stands in when the administrator left no note.
 */
const ANSWERS: Record<ReportStatus, [caption: string, text: string]> = {
  pending: ['提交状态', '已提交，等待管理员处理'],
  in_progress: ['当前进度', '管理员正在核对这条反馈'],
  resolved: ['处理结果', '管理员已处理，未填写补充说明'],
  rejected: ['处理结果', '管理员已处理，未填写补充说明'],
}

function reportMarkup(report: WordReport): Markup {
  const { word_text, feedback_type, status, description, admin_note, created_at, handled_at } = report
  // The look and the answer go by `tone`, not by the raw status. For the answer, a report still
  // unsent comes first, then a note that isn't blank, then the standard text. A feedback type
  // without a label is shown as it is.
  const { label, tone } = feedbackStatusMeta(status)
  const [caption, text] = ANSWERS[tone]
  return html`<article class="card report">
    <header><b lang="en">${word_text || '未知单词'}</b><span class="state ${TONES[tone]}">${label}</span><small>${WORD_FEEDBACK_LABELS[feedback_type] ?? feedback_type}</small></header>
    ${description && html`<p>${description}</p>`}
    <p class="answer"><small>${caption}</small>${isUnsent(report) ? '等待联网提交' : admin_note?.trim() || text}</p>
    <small>${dateLabel(created_at)}${handled_at && ` · 处理于 ${dateLabel(handled_at)}`}</small>
  </article>`
}

/**
 * Reports at hand are shown in every state, so a refresh or an error doesn't hide them. The card
 * for an empty list waits for "ready", because before that an empty list may just not have been
 * read yet.
 */
function feedbackMarkup(reports: readonly WordReport[]): Markup {
  const { status, error } = reading
  // Takes several statuses: 2 resolved and 1 rejected make 3 handled.
  const count = (...statuses: ReportStatus[]) => reports.filter(report => statuses.includes(report.status)).length
  const figure = (label: string, value: number) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`
  const refresh = html`<button class="button secondary compact" type="button" data-action="refresh-my-feedback" ${status === 'loading' && html`disabled`}>${icon('refresh', 'small')}刷新</button>`
  return html`<div class="stack feedback">
    <header class="page-head"><h1 class="page-title">我的反馈</h1>${refresh}<p role="status">${
      status === 'loading' && reports.length === 0 ? '读取反馈记录...' : `${reports.length} 条提交记录`
    }</p></header>
    ${
      status === 'error' &&
      html`<p class="notice error" role="alert">${icon('alert', 'small')}<span><b>反馈记录读取失败</b>${error}</span>
        <button class="button text compact" type="button" data-action="refresh-my-feedback">重新读取</button></p>`
    }
    ${
      reports.length > 0 &&
      html`<section class="card"><dl class="figures">${figure('待处理', count('pending'))}${figure('处理中', count('in_progress'))}${figure('已处理', count('resolved', 'rejected'))}</dl></section>
      <div class="stack feedback-list">${reports.map(reportMarkup)}</div>`
    }
    ${
      reports.length === 0 &&
      status === 'ready' &&
      html`<section class="card"><div class="empty">${icon('report')}<b>还没有反馈记录</b><p>在单词学习页右上角“更多”中可以提交纠错反馈。</p></div></section>`
    }
  </div>`
}

export const feedbackPage: Page = {
  draw() {
    // `read` sets "loading" before its first await, so the markup below is already drawn with it,
    // and the render at its end doesn't start another read.
    if (reading.status === 'idle') void read()
    drawPage(feedbackMarkup(ownReports()))
  },
  // The answer may have come by the next visit.
  leave: forgetReading,
}
// During a read no redraw is needed, as the read draws the page itself when it ends.
onLibraryChange('feedback', () => {
  if (state.route === 'my-feedback' && reading.status !== 'loading') render()
})

export const feedbackCommands: Command[] = [
  { on: '[data-action="open-word-feedback"]', run: open },
  {
    on: '[data-action="refresh-my-feedback"]',
    // Back to "idle" first, since that is what makes the draw read again.
    run() {
      forgetReading()
      render()
    },
  },
]
export const feedbackSubmits: Command<SubmitEvent>[] = [{ on: '#wordFeedbackForm', run: form => submit(form as HTMLFormElement) }]
