/*
 * Draws a teacher's dictation papers and carries out what the buttons on them ask for. The page
 * and its dialogs read the copy that `teacherContent` holds, and no handler here alters that copy:
 * each sends its change to the cloud and then has the copy refreshed. Buttons and forms carry the
 * paper's id in data attributes, through which the command tables at the end connect them to their
 * handlers. The account is pinned before each change, so that a result arriving after a switch of
 * account isn't shown to someone else.
 */
import {
  type AnswerPolicy,
  deleteDictationPaper,
  openDictationAnswers,
  revokeDictationAccessToken,
  setDictationAnswerPolicy,
} from '../cloud/teaching/dictations.ts'
import type { TeacherPaper } from '../cloud/wordbooks.ts'
import type { Command } from '../core/commands.ts'
import type { Page } from '../core/features.ts'
import { busyButton, runForm, typedIn } from '../core/forms.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { cancelButton, closeDialog, openDialog } from '../core/page/dialogs.ts'
import { failureMarkup, loadingMarkup, toast } from '../core/page/display.ts'
import { icon } from '../core/page/room-icons.ts'
import { pinAccount } from '../core/pin.ts'
import { dictationOpenTimeLabel, directionLabel } from '../dictation/answer-parts.ts'
import { errorLabel, scoreLabel } from '../dictation/assessment.ts'
import { localDateTimeInputValue } from '../dictation/draft.ts'
import { forgetDictationPaper } from '../dictation/last-paper.ts'
import {
  loadTeacherContentDashboard,
  refreshTeacherContentAfterFailure,
  refreshTeacherContentAfterMutation,
  teacherContent,
  teacherContentError,
} from './content.ts'

/** A teacher's dictation papers: whose answers are open, and what the students say of their own. */

const MOST_MISSED = 10

/**
 * Serves both as the refresh button in the head and as the retry button beside an error; both
 * trigger the same action.
 */
const retryMarkup = (label: string) =>
  html`<button class="button text compact" type="button" data-action="retry-teacher-content">${label}</button>`

/**
 * Whatever copy is held comes first: papers, or the empty state for a list of none. An error or
 * the loading text shows only while there is no copy at all, so a failed refresh doesn't take the
 * papers off the page.
 */
function renderTeacherDictations() {
  const papers = teacherContent()?.papers
  drawPage(html`<div class="papers stack">
    <header class="page-head"><h1 class="page-title">默写管理</h1>${retryMarkup('刷新')}<p>${papers && `${papers.length} 份试卷 · `}成绩均为学生自评</p></header>
    ${
      papers?.length
        ? papers.map(teacherPaperCard)
        : papers
          ? html`<div class="empty">${icon('notes')}<b>还没有默写试卷</b><p>从教师词书选择词条，生成并导出试卷。</p>
            <button class="button secondary compact" type="button" data-action="open-teacher-wordbooks">打开教师词书</button></div>`
          : teacherContentError
            ? failureMarkup('试卷读取失败', teacherContentError, retryMarkup('重试'))
            : loadingMarkup('正在读取教学试卷...')
    }
  </div>`)
}

/** Whoever comes here wants to know what the students have done since: it is read anew, while the copy is shown. */
let visited = false
export const teacherDictationsPage: Page = {
  draw() {
    // Drawing happens again whenever the content changes, and the flag keeps those later draws
    // from each starting another read. The failure isn't handled here, since the page takes its
    // error from `teacherContentError`.
    if (!visited) loadTeacherContentDashboard(true).catch(() => {})
    visited = true
    renderTeacherDictations()
  },
  // Makes the next visit read anew, even when the copy is still held.
  leave() {
    visited = false
  },
}

/**
 * The order decides: a paper that is no longer active shows that first, even if its answers are
 * open. The policy matters only for an active paper whose answers are still closed.
 */
function stateMarkup({ status, answers_open, answer_policy }: TeacherPaper) {
  if (status !== 'active') return html`<span class="state">${status === 'revoked' ? '已撤销' : '已归档'}</span>`
  if (answers_open) return html`<span class="state correct">答案已开放</span>`
  return html`<span class="state busy">${answer_policy === 'scheduled' ? '定时开放' : '等待手动开放'}</span>`
}

/** Tells papers of the same title apart. */
const madeAt = ({ created_at }: TeacherPaper) =>
  new Date(created_at).toLocaleString('zh-CN', { hourCycle: 'h23', dateStyle: 'short', timeStyle: 'short' })

/**
 * Builds the card of one paper from its row alone. Assigning, opening, settings and revoking are
 * offered only while the paper is active, and opening and settings only until the answers are
 * open. Deleting is offered in any state.
 */
export function teacherPaperCard(paper: TeacherPaper): Markup {
  const { id, title, status, direction, item_count, answers_open, scheduled_open_at, active_token_count, assignments } = paper
  const opens = scheduled_open_at && !answers_open && ` · ${dictationOpenTimeLabel(scheduled_open_at)}`
  // Cancelled assignments don't count in the figures, yet they stay in the list of students below.
  // With 5 assignments of which 1 is cancelled, the card says 4 assigned and lists 5 rows.
  const given = assignments.filter(({ status }) => status !== 'cancelled')
  const assessed = (outcome: string) => given.filter(({ assessment_status }) => assessment_status === outcome).length
  const errors = paper.error_distribution.filter(({ count }) => count > 0)
  // Takes the first ten with a mistake in the order given; nothing is sorted here, so the order of
  // `wrong_items` decides which ones are shown.
  const missed = paper.wrong_items.filter(({ wrong_count }) => wrong_count > 0).slice(0, MOST_MISSED)
  return html`<section class="card arrangement" aria-label="${title || '默写试卷'}">
    <p class="head"><b>${title || '默写试卷'}</b>${stateMarkup(paper)}</p>
    <p class="note">${directionLabel(direction)} · ${item_count} 题 · ${madeAt(paper)} 创建${opens}</p>
    <dl class="figures">
      <div><dt>已布置</dt><dd>${given.length}</dd></div>
      <div><dt>已提交自评</dt><dd>${assessed('submitted')}</dd></div><div><dt>跳过自评</dt><dd>${assessed('skipped')}</dd></div>
    </dl>
    <p class="work">${
      status === 'active' &&
      html`<button class="button secondary compact" type="button" data-assign-dictation-paper="${id}">布置学生</button>
        ${
          !answers_open &&
          html`<button class="button secondary compact" type="button" data-open-dictation-answers="${id}">立即开放</button>
          <button class="button secondary compact" type="button" data-edit-dictation-policy="${id}">开放设置</button>`
        }
        ${
          active_token_count > 0
            ? html`<button class="button text compact" type="button" data-revoke-dictation-paper="${id}">撤销二维码</button>`
            : html`<span class="muted">无有效二维码</span>`
        }`
    }<button class="button text compact danger" type="button" data-delete-dictation-paper="${id}">删除此试卷</button></p>
    ${
      errors.length > 0 &&
      html`<p class="errors">${errors.map(({ error_type, count }) => html`<span>${errorLabel(error_type)} <b>${count}</b></span>`)}</p>`
    }
    ${
      assignments.length > 0
        ? foldedMarkup(`students-${id}`, '学生完成情况', html`<ul class="given">${assignments.map(assignmentMarkup)}</ul>`)
        : html`<p class="note">尚未布置给学生</p>`
    }
    ${
      missed.length > 0 &&
      foldedMarkup(
        `missed-${id}`,
        '错题分布',
        html`<ul class="given">${missed.map(
          ({ sort_order, prompt_text, wrong_count }) =>
            html`<li class="row"><span>${sort_order}. ${prompt_text}</span><small>${wrong_count} 次</small></li>`,
        )}</ul>`,
      )
    }
  </section>`
}

/**
 * The key joins the kind of list with the paper's id, so the two folds of one card differ from
 * each other and from those of other cards.
 */
const foldedMarkup = (key: string, title: string, list: Markup) =>
  html`<details data-key="${key}"><summary>${title}${icon('down', 'small')}</summary>${list}</details>`

function assignmentMarkup(assignment: TeacherPaper['assignments'][number]): Markup {
  const { id, status } = assignment
  const name = assignment.student_name || '学生'
  return html`<li class="row"><span>${name}</span>${
    status !== 'cancelled' &&
    html`<button class="icon-button" type="button" data-cancel-dictation-assignment="${id}" aria-label="取消布置给${name}">取消布置</button>`
  }<small>${outcomeOf(assignment)}</small></li>`
}

/**
 * Goes from the strongest statement to the weakest. Cancelling hides even a submitted result, and
 * an assignment that is both `opened` and `submitted` shows its score rather than that the answers
 * were viewed. A submitted one without a score counts as 0.
 */
function outcomeOf({ status, assessment_status, score_percent, wrong_count }: TeacherPaper['assignments'][number]) {
  if (status === 'cancelled') return '已取消'
  if (assessment_status === 'submitted') return `学生自评 ${scoreLabel(score_percent ?? 0)} 分 · 错 ${wrong_count} 题`
  if (assessment_status === 'skipped') return '已跳过自评'
  return status === 'opened' ? '已查看答案' : '待查看'
}

// What the teacher does

const paperOf = (id: string | undefined) => teacherContent()?.papers.find(paper => paper.id === id)

/** Runs what a button asks for, and shows what has become of the papers. */
async function change(button: HTMLElement, busy: string, failure: string, work: () => Promise<unknown>, done: string) {
  // Pinned before the work starts, because the check afterwards has to compare with the account
  // that clicked.
  const account = pinAccount()
  const release = busyButton(button, busy)
  try {
    // Nothing on the page changes until the cloud has agreed. If this throws, the dialog stays
    // open and the failure text is shown.
    await work()
    if (!account()) return
    closeDialog(button)
    // Awaited so that the button stays busy until the papers have been read again, which prevents
    // a second click on an outdated card.
    await refreshTeacherContentAfterMutation(done)
  } catch (error) {
    if (account()) refreshTeacherContentAfterFailure(failure, error)
  } finally {
    // Also runs after the early return, so a switch of account doesn't leave the button busy.
    release()
  }
}

function revoke(button: HTMLElement) {
  const id = button.dataset.revokeDictationPaper!
  // The paper is forgotten on this device only once the cloud has revoked its token. After a
  // failure the device keeps it, in step with the cloud.
  const work = () => revokeDictationAccessToken(id).then(() => forgetDictationPaper(id))
  return change(button, '正在撤销...', '操作失败', work, '二维码已撤销，布置和自评记录仍保留')
}

/**
 * Only asks. The deletion itself hangs on the dialog's own button, which carries the id as
 * `data-paper-id`. If the paper has vanished from the copy since the card was drawn, no dialog
 * opens.
 */
function showDeleteTeacherPaperConfirmation({ dataset }: HTMLElement) {
  const paper = paperOf(dataset.deleteDictationPaper)
  if (!paper) return
  openDialog(
    `删除“${paper.title || '默写试卷'}”？`,
    html`<p class="note">${madeAt(paper)} 创建，${paper.item_count} 题。删除后会同时删除这份试卷的布置记录、二维码和学生自评，且不可恢复。</p>
      <div class="actions">
        <button class="button primary danger" type="button" data-action="confirm-delete-dictation-paper" data-paper-id="${paper.id}">确认删除</button>
        ${cancelButton}
      </div>`,
  )
}

function deleteTeacherPaper(button: HTMLElement) {
  const id = button.dataset.paperId!
  const work = () => deleteDictationPaper(id).then(() => forgetDictationPaper(id))
  return change(button, '正在删除...', '删除失败', work, '试卷已删除，布置记录、二维码和学生自评已清理')
}

/**
 * The order here is the order of the choices in the form. As a full `Record`, it won't compile if
 * a policy lacks its label.
 */
const POLICIES: Record<AnswerPolicy, string> = { manual: '手动开放', scheduled: '定时开放', immediate: '立即开放' }

function showTeacherPaperPolicy({ dataset }: HTMLElement) {
  const paper = paperOf(dataset.editDictationPolicy)
  // Checks the copy once more, since the answers may have been opened after the card with this
  // button was drawn.
  if (!paper || paper.answers_open) return
  const { id, answer_policy, scheduled_open_at } = paper
  openDialog(
    '答案开放设置',
    html`<form class="form" id="teacherPaperPolicyForm" data-paper-id="${id}">
      <label>开放方式<select class="field" name="answerPolicy">${Object.entries(POLICIES).map(
        ([policy, label]) => html`<option value="${policy}" ${policy === answer_policy && html`selected`}>${label}</option>`,
      )}</select></label>
      <label class="scheduled">定时开放时间<input class="field" name="scheduledOpenAt" type="datetime-local"
        value="${localDateTimeInputValue(scheduled_open_at ? Date.parse(scheduled_open_at) : undefined)}"></label>
      <p class="actions">${cancelButton}
        <button class="button primary" type="submit">保存设置</button></p>
    </form>`,
  )
}

async function saveTeacherPaperPolicy(form: HTMLFormElement) {
  const answerPolicy = typedIn(form, 'answerPolicy') as AnswerPolicy
  // The time field is read only for the scheduled policy. With another one `opens` is null, and a
  // time left in the field is not sent.
  const opens = answerPolicy === 'scheduled' ? new Date(typedIn(form, 'scheduledOpenAt')) : null
  // Written as a negation to catch an empty field too: its date is invalid, `getTime()` gives NaN,
  // and every comparison with NaN is false. With `<=` it would pass, and `toISOString()` would
  // throw below.
  if (opens && !(opens.getTime() > Date.now())) return toast('请选择未来的开放时间')
  await runForm(form, {
    busy: '正在保存...',
    // The field gives local time without a zone, and the cloud gets UTC: at UTC+8,
    // `2030-01-01T08:00` is sent as `2030-01-01T00:00:00.000Z`.
    work: () => setDictationAnswerPolicy({ paperId: form.dataset.paperId!, answerPolicy, scheduledOpenAt: opens?.toISOString() ?? null }),
    // Also when the sheet was closed meanwhile.
    current: pinAccount(),
    // Returns the refresh, so the form's runner receives its promise and not just the end of the
    // closing.
    done() {
      closeDialog(form)
      return refreshTeacherContentAfterMutation('开放设置已保存')
    },
    failed: error => refreshTeacherContentAfterFailure('保存失败', error),
  })
}

export const paperCommands: Command[] = [
  {
    on: '[data-open-dictation-answers]',
    // Opens the answers at once, without a dialog in between, unlike deleting.
    run: button =>
      change(button, '正在开放...', '操作失败', () => openDictationAnswers(button.dataset.openDictationAnswers!), '答案已开放'),
  },
  { on: '[data-revoke-dictation-paper]', run: revoke },
  { on: '[data-delete-dictation-paper]', run: showDeleteTeacherPaperConfirmation },
  { on: '[data-action="confirm-delete-dictation-paper"]', run: deleteTeacherPaper },
  { on: '[data-edit-dictation-policy]', run: showTeacherPaperPolicy },
]
export const paperSubmits: Command<SubmitEvent>[] = [
  { on: '#teacherPaperPolicyForm', run: form => saveTeacherPaperPolicy(form as HTMLFormElement) },
]
