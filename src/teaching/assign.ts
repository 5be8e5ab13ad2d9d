/*
 * Turns what a teacher typed into a checked request and sends it, for word books and for dictation
 * papers. The sheet is opened from the shared dashboard, which supplies the students and the
 * current revision of a book. Kind and target travel in the form's data attributes to the submit
 * handler, which normalizes the fields before anything is sent. Giving and cancelling both end in
 * a forced reading of the dashboard, whether they succeed or fail.
 */
import { AppError } from '../cloud/errors.ts'
import { assignDictationPaper, cancelDictationAssignment } from '../cloud/teaching/dictations.ts'
import { assignTeacherWordbook, cancelTeacherWordbookAssignment } from '../cloud/wordbooks.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { busyButton, runForm, typedIn } from '../core/forms.ts'
import { html } from '../core/markup.ts'
import { cancelButton, closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { toast, two } from '../core/page/display.ts'
import { latest, pinAccount, pinPage } from '../core/pin.ts'
import { canManageTeacherContent } from '../core/routes.ts'
import { textOf } from '../engine/loose.ts'
import { DAY_MS, localDateKey } from '../engine/study-day.ts'
import { isUuid } from '../engine/uuid.ts'
import { isDay } from '../learning/assignment.ts'
import { loadTeacherContentDashboard, refreshTeacherContentAfterFailure, refreshTeacherContentAfterMutation } from './content.ts'

/** Giving students a word book or a dictation paper, and taking it back. */

export type AssignmentKind = 'wordbook' | 'dictation'

// What is asked for

const MOST_STUDENTS = 200

/**
 * Gives the ids in lower case, each once, in the order of their first appearance. Ids are checked
 * before they are counted, and duplicates don't use up the limit: 250 entries naming 200 students
 * pass.
 */
function studentsOf(ids: readonly unknown[] | undefined): string[] {
  if (!ids?.length) throw new AppError('请至少选择一名学生')
  const known = ids.map(id => textOf(id).toLowerCase())
  if (!known.every(id => isUuid(id))) throw new AppError('学生标识无效，请刷新后重试')
  const students = [...new Set(known)]
  if (students.length > MOST_STUDENTS) throw new AppError(`一次最多布置给 ${MOST_STUDENTS} 名学生`)
  return students
}

/** What is to be learnt of a word book each day. */
export interface WordbookPlan {
  studentIds: string[]
  startDate: string
  dueDate: string | null
  dailyNewWords: number
}

/**
 * Fields come from a form, so nothing is assumed about their values; only the students must be a
 * list.
 */
type Typed<T> = { [field in keyof T]?: unknown } & { studentIds?: readonly unknown[] }

/** The request as it is sent; fails with what the teacher has to change. */
export function normalizeWordbookAssignment(typed: Typed<WordbookPlan> = {}): WordbookPlan {
  const studentIds = studentsOf(typed.studentIds)
  const [startDate, dueDate] = [textOf(typed.startDate), textOf(typed.dueDate)]
  if (!isDay(startDate)) throw new AppError('开始日期无效')
  if (dueDate && !isDay(dueDate)) throw new AppError('截止日期无效')
  // Days written as year, month and day with fixed widths sort as text: “2026-02-28” is less than
  // “2026-03-01”. Equal days pass, which makes a plan of a single day.
  if (dueDate && dueDate < startDate) throw new AppError('截止日期不能早于开始日期')
  const { dailyNewWords: daily } = typed
  // Number would read an empty text as 0, so a missing value is made NaN instead.
  const dailyNewWords = typeof daily === 'number' || textOf(daily) ? Number(daily) : Number.NaN
  // isInteger turns away NaN as well as fractions such as 30.5. Both 1 and 1000 are allowed.
  if (!Number.isInteger(dailyNewWords) || dailyNewWords < 1 || dailyNewWords > 1000) throw new AppError('每日词数须为 1 至 1000 的整数')
  return { studentIds, startDate, dueDate: dueDate || null, dailyNewWords }
}

/**
 * Captures the day, the time to the minute and the zone, if there is one; seconds and fractions
 * may follow the minutes but aren't captured. Hours end at 23, because Date by itself would take
 * 24:00 as the next day's midnight.
 */
const MOMENT = /^(\d{4}-\d\d-\d\d)T((?:[01]\d|2[0-3]):[0-5]\d)(?::[0-5]\d(?:\.\d{1,3})?)?(Z|[+-](?:[01]\d|2[0-3]):[0-5]\d)?$/i

/** A time as it was typed, which is the teacher's own; one that the clocks leave out in spring doesn't exist. */
function momentOf(typed: string): string {
  // Without a match the day stays empty, and isDay refuses it below.
  const [, day = '', time, zone] = MOMENT.exec(typed) ?? []
  // The pattern ignores case, so a small “t” or “z” may get this far; it is raised to the standard
  // form before parsing.
  const moment = new Date(typed.toUpperCase())
  // Without a zone, Date reads local time and moves a skipped one: where clocks jump from 02:00 to
  // 03:00, 02:30 comes back as another hour and no longer equals what was typed. With a zone the
  // comparison is left out, as the local clock may rightly show something else.
  if (!isDay(day) || Number.isNaN(moment.getTime()) || (!zone && minuteOf(moment) !== `${day}T${time}`)) throw new AppError('截止时间无效')
  return moment.toISOString()
}

/** A moment as a field for date and time takes it. */
function minuteOf(moment: Date) {
  // Uses the device's own time zone for day and time, as momentOf does for a text without a zone;
  // the two have to agree.
  return `${localDateKey(moment)}T${two(moment.getHours())}:${two(moment.getMinutes())}`
}

/**
 * An empty time means no deadline and gives null. A given one comes back in UTC: 10:00+08:00
 * becomes 02:00Z.
 */
export function normalizePaperAssignment(typed: Typed<{ studentIds: string[]; dueAt: string }> = {}) {
  const studentIds = studentsOf(typed.studentIds)
  const due = textOf(typed.dueAt)
  return { studentIds, dueAt: due ? momentOf(due) : null }
}

// The sheet

const newest = latest()

/** Asks whom to give a word book, as it was saved last, or a paper. */
export async function showTeacherAssignmentForm(kind: AssignmentKind, targetId: string) {
  if (!canManageTeacherContent() || !targetId) return
  // Taken before the read. Page, last and noSheet decide whether the form may still open; calling
  // newest also outdates an earlier opening that is still waiting.
  const [account, page, last, noSheet] = [pinAccount(), pinPage(), newest(), pinDialog(null)]
  try {
    const found = await loadTeacherContentDashboard()
    if (!found || !page() || !last() || !noSheet()) return
    // On a slow line the page may still show the version that the device knew.
    const book = found.wordbooks.find(({ id }) => id === targetId)
    if (found.students.length === 0) toast('暂无可布置的已关联学生')
    else openForm(kind, book?.current_revision_id ?? targetId, found.students)
  } catch (error) {
    // Asks only for the account, so the failure is told even when the teacher has gone to another
    // page.
    if (account()) toast(`学生列表读取失败：${failureText(error, '请稍后重试')}`)
  }
}

/**
 * The id passed in is the book's current revision or the paper itself. It is kept in data-target
 * together with data-kind, and submitTeacherAssignment reads both from there.
 */
function openForm(kind: AssignmentKind, targetId: string, students: { id: string; display_name: string }[]) {
  // Proposes a deadline seven days from now; the teacher may change or empty it.
  const inAWeek = new Date(Date.now() + 7 * DAY_MS)
  openDialog(
    kind === 'wordbook' ? '布置词书学习' : '布置默写试卷',
    html`<form class="form" id="teacherContentAssignmentForm" data-kind="${kind}" data-target="${targetId}">
      <fieldset><legend>选择学生</legend><div class="ticks">${students.map(
        ({ id, display_name }) => html`<label><input type="checkbox" name="studentId" value="${id}">${display_name || '学生'}</label>`,
      )}</div></fieldset>
      ${
        kind === 'wordbook'
          ? html`<label>每日新词<input class="field" name="dailyNewWords" type="number" inputmode="numeric" min="1" max="1000" required value="30"></label>
            <div class="pair"><label>开始日期<input class="field" name="startDate" type="date" required value="${localDateKey()}"></label>
              <label>截止日期<input class="field" name="dueDate" type="date" value="${localDateKey(inAWeek)}"></label></div>`
          : html`<label>截止时间（可选）<input class="field" name="dueAt" type="datetime-local" value="${minuteOf(inAWeek)}"></label>`
      }
      <p class="actions">${cancelButton}
        <button class="button primary" type="submit">确认布置</button></p>
    </form>`,
  )
}

/** Sends what the form says. A teacher who has closed the sheet meanwhile still hears what became of it. */
async function submitTeacherAssignment(form: HTMLFormElement) {
  const { kind, target = '' } = form.dataset
  const studentIds = new FormData(form).getAll('studentId')
  const field = (name: string) => typedIn(form, name)
  // Set in either branch only after the fields have passed, so a refusal ends in a message and
  // nothing is sent.
  let give: () => Promise<unknown>
  try {
    if (kind === 'wordbook') {
      const typed = { startDate: field('startDate'), dueDate: field('dueDate'), dailyNewWords: field('dailyNewWords') }
      const plan = normalizeWordbookAssignment({ studentIds, ...typed })
      give = () => assignTeacherWordbook({ revisionId: target, ...plan })
    } else {
      const plan = normalizePaperAssignment({ studentIds, dueAt: field('dueAt') })
      give = () => assignDictationPaper({ paperId: target, ...plan })
    }
  } catch (error) {
    return toast((error as Error).message)
  }
  await runForm(form, {
    busy: '正在布置...',
    work: give,
    current: pinAccount(),
    // The forced refresh shows the new assignment and brings the message. Its number counts each
    // ticked student once, as the request does.
    done() {
      closeDialog(form)
      return refreshTeacherContentAfterMutation(`已布置给 ${new Set(studentIds).size} 名学生`)
    },
    // The answer alone may have been lost, so the dashboard is read anew here, too.
    failed: error => refreshTeacherContentAfterFailure('布置失败', error),
  })
}

/**
 * Serves both kinds of assignment; the caller passes the request that fits.
 */
async function cancelTeacherAssignment(button: HTMLElement, cancel: () => Promise<unknown>) {
  if (!canManageTeacherContent()) return
  const account = pinAccount()
  const release = busyButton(button, '正在取消...')
  try {
    await cancel()
    // Awaited, so the button stays busy until the list is read anew. A failed refresh is put into
    // the message there and isn't thrown, so it isn't told as a failed cancellation.
    if (account()) await refreshTeacherContentAfterMutation('布置已取消，已有学习记录保留')
  } catch (error) {
    if (account()) refreshTeacherContentAfterFailure('取消失败', error)
  } finally {
    // Runs after an account switch, too, when neither message is shown.
    release()
  }
}

export const assignCommands: Command[] = [
  { on: '[data-assign-dictation-paper]', run: ({ dataset }) => showTeacherAssignmentForm('dictation', dataset.assignDictationPaper!) },
  {
    on: '[data-cancel-wordbook-assignment]',
    run: button => cancelTeacherAssignment(button, () => cancelTeacherWordbookAssignment(button.dataset.cancelWordbookAssignment!)),
  },
  {
    on: '[data-cancel-dictation-assignment]',
    run: button => cancelTeacherAssignment(button, () => cancelDictationAssignment(button.dataset.cancelDictationAssignment!)),
  },
]
export const assignSubmits: Command<SubmitEvent>[] = [
  { on: '#teacherContentAssignmentForm', run: form => submitTeacherAssignment(form as HTMLFormElement) },
]
