/*
 * Opens the form that gives a student a task, creates the task, and ends a running one. Clicks,
 * typing and submits arrive through the three command lists at the bottom. Both changes finish in
 * showChange, which reports them and refreshes the student's dashboard. Each is tied to the
 * account that began it, and the remark is kept as a draft under the student's id.
 */
import { createLearningTask, updateLearningTaskStatus } from '../cloud/teaching/tasks.ts'
import type { Command } from '../core/commands.ts'
import { draftOf, keepDraft } from '../core/drafts.ts'
import { failureText } from '../core/failure.ts'
import { busyButton, runForm, typedIn } from '../core/forms.ts'
import { html } from '../core/markup.ts'
import { cancelButton, closeDialog, openDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { pinAccount } from '../core/pin.ts'
import { canManageTeacherContent } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { addStudyDays, localDateKey } from '../engine/study-day.ts'
import { BOOKS } from '../learning/current-book.ts'
import { invalidate, loadDashboard, peekDashboard } from './student-data.ts'

/** Giving a student so many new words of an official book every day, and taking that back. */

/** The remark outlives the page until the task is made. */
const draftName = (studentId = '') => `task:${studentId}`

export function showTaskForm(studentId: string | null) {
  if (!studentId || !canManageTeacherContent()) return toast('当前账号无权布置任务')
  // This looks at what is already loaded and waits for nothing. Without a dashboard no book is
  // preselected and the daily number starts at 30.
  const known = peekDashboard(studentId)
  const today = localDateKey()
  const date = (label: string, name: string, value: string) =>
    html`<label>${label}<input class="field" name="${name}" type="date" required min="${today}" value="${value}"></label>`
  // In the textarea the draft begins on a new line on purpose or not, with no effect: HTML drops a
  // line break that directly follows the opening tag.
  openDialog(
    '布置学习任务',
    html`<form class="form" id="taskForm" data-student-id="${studentId}">
      <label>词书<select class="field" name="bookId" required>${BOOKS.map(
        ({ id, name, unique_count }) =>
          html`<option value="${id}" ${id === known?.book?.id && html`selected`}>${name} · ${unique_count}词</option>`,
      )}</select></label>
      <div class="pair">
        <label>每日新词<input class="field" name="dailyNewWords" type="number" inputmode="numeric" min="1" max="1000" required value="${Number(known?.settings?.daily_new_words) || 30}"></label>
        <div class="fixed">复习方式<output>按系统到期复习</output></div>
      </div>
      <div class="pair">${date('开始日期', 'startDate', today)}${date('截止日期', 'dueDate', addStudyDays(today, 7))}</div>
      <label>备注<textarea class="field" name="note" rows="3" maxlength="500" placeholder="可选：给学生的学习提醒">
${draftOf(draftName(studentId))}</textarea></label>
      <p class="actions">${cancelButton}
        <button class="button primary" type="submit">创建任务</button></p>
    </form>`,
  )
}

/** The student's page tells it, wherever the teacher is by now. */
async function showChange(studentId: string, message: string) {
  toast(message)
  // The read is forced, as a copy from before the change would lack it. If it fails, the student's
  // entry is invalidated and the error goes no further.
  await loadDashboard(studentId, true).catch(() => invalidate(studentId))
  // Checked after the wait, because the teacher may have moved to another page or student in the
  // meantime.
  if (state.route === 'student-detail' && state.ui.studentId === studentId) render()
}

async function createTask(form: HTMLFormElement) {
  // The id comes from the form and not from state.ui, which may name somebody else by the time of
  // the submit.
  const { studentId = '' } = form.dataset
  const [start_date, due_date] = [typedIn(form, 'startDate'), typedIn(form, 'dueDate')]
  // Dates compare as text: 2024-05-09 sorts before 2024-05-10. An empty end date sorts before any
  // start, so it is turned away here as well.
  if (!start_date || due_date < start_date) return toast('截止日期不能早于开始日期')
  const task = {
    student_id: studentId,
    book_id: typedIn(form, 'bookId'),
    daily_new_words: Number(typedIn(form, 'dailyNewWords')) || 30,
    start_date,
    due_date,
    note: typedIn(form, 'note').trim(),
  }
  await runForm(form, {
    busy: '创建中...',
    work: () => createLearningTask(task),
    current: pinAccount(),
    // The draft is cleared here and not before the request, so a task that fails keeps its remark.
    done() {
      keepDraft(draftName(studentId), '')
      closeDialog(form)
      return showChange(studentId, '学习任务已创建')
    },
    failed: error => toast(`任务创建失败：${failureText(error, '请稍后重试')}`),
  })
}

async function endTask(button: HTMLElement) {
  // Read before the request, so that the refresh concerns the student whose task was ended even if
  // another page is open by then.
  const { studentId } = state.ui
  const account = pinAccount()
  const release = busyButton(button, '结束中...')
  try {
    await updateLearningTaskStatus(button.dataset.taskId ?? '', 'cancelled')
    // After a change of account neither the message nor the refresh may reach the new one. Because
    // showChange is awaited, the button stays busy until the refresh is over.
    if (account()) await showChange(studentId ?? '', '任务已结束')
  } catch (error) {
    if (account()) toast(`任务更新失败：${failureText(error, '请稍后重试')}`)
  } finally {
    release()
  }
}

export const taskCommands: Command[] = [
  { on: '[data-action="assign-task"]', run: () => showTaskForm(state.ui.studentId) },
  { on: '[data-action="cancel-task"]', run: endTask },
]
export const taskInputs: Command[] = [
  {
    on: '#taskForm [name="note"]',
    // The draft follows the id on the form, the same one that createTask clears.
    run: field => keepDraft(draftName(field.closest<HTMLElement>('form')?.dataset.studentId), (field as HTMLTextAreaElement).value),
  },
]
export const taskSubmits: Command<SubmitEvent>[] = [{ on: '#taskForm', run: form => createTask(form as HTMLFormElement) }]
