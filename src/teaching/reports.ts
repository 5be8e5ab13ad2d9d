import { AppError, errorStatus } from '../cloud/errors.ts'
import {
  type DailyReport,
  loadDailyReport,
  loadTeacherNote,
  loadWeeklyReport,
  type ReportType,
  saveTeacherNote,
} from '../cloud/teaching/reports.ts'
import type { Command } from '../core/commands.ts'
import { draftOf, keepDraft } from '../core/drafts.ts'
import { failureText } from '../core/failure.ts'
import { runForm } from '../core/forms.ts'
import { android, hostTakes } from '../core/host.ts'
import { content, drawPage } from '../core/markup.ts'
import { loadingMarkup, toast } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render as renderPage } from '../core/page/render.ts'
import { latest, pinPage } from '../core/pin.ts'
import { canManageTeacherContent } from '../core/routes.ts'
import { signedInId, state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { openPrintWindow, reserveWindow } from '../dictation/print-window.ts'
import { change } from '../engine/change.ts'
import { addStudyDays, localDateKey, weekBounds } from '../engine/study-day.ts'
import type { StudyDay } from '../engine/types.ts'
import { asListed } from './class-list.ts'
import { answersToday, sendAnswers } from './own-answers.ts'
import { bodyMarkup, type Notes, pageMarkup, type ReportPeriod, waitingMarkup } from './report-markup.ts'
import { buildDaily, buildWeekly, dailyStats, type LearningReportModel, noteOf } from './report-models.ts'
import { ownDailyRows } from './statistics.ts'
import { loadDashboard } from './student-data.ts'
import { cachedView, unreadMarkup } from './views.ts'

/** A student's days and weeks, with what the teacher says of them. */

// Which report is shown

const keyOf = (studentId: string, type: ReportType, start: StudyDay) => `${studentId}:${type}:${start}`

/** The day by the calendar, the week by the study day. */
const latestOf = (type: ReportType) => (type === 'weekly' ? weekBounds().start : localDateKey())

function periodShown(): ReportPeriod {
  const { reportType: type, reportDate, reportWeekStart } = state.ui
  const last = latestOf(type)
  return { type, selected: (type === 'weekly' ? reportWeekStart : reportDate) ?? last, latest: last }
}
const keyShown = ({ type, selected } = periodShown()) => keyOf(state.ui.studentId ?? '', type, selected)

/** The last day on which the student has learnt anything, else today. */
export async function defaultDailyReportDate(studentId: string): Promise<StudyDay> {
  const today = localDateKey()
  const rows =
    studentId === signedInId()
      ? ownDailyRows()
      : await loadDashboard(studentId).then(
          dashboard => dashboard?.daily ?? [],
          () => [],
        )
  const days = rows.flatMap(row => (dailyStats(row).active && row.study_date ? row.study_date : [])).filter(day => day <= today)
  return days.sort().at(-1) ?? today
}

// Reading

/** Any day may still grow: a phone that was put away sends the rest when it is opened next. */
const FRESH_MS = 60_000

async function named<Report extends Pick<DailyReport, 'profile'>>(read: Promise<Report>): Promise<Report> {
  const report = await read
  return { ...report, profile: await asListed(report.profile) }
}

const reports = cachedView(
  async (key): Promise<LearningReportModel> => {
    const [studentId, type, start] = key.split(':')
    if (studentId === signedInId()) await sendAnswers()
    return type === 'weekly'
      ? buildWeekly(await named(loadWeeklyReport(studentId, start)), start)
      : buildDaily(await named(loadDailyReport(studentId, start)), start)
  },
  FRESH_MS,
  answersToday,
)

const draftName = (key: string) => `report:${key}`
/** What was typed for a report and isn't saved: only the fields that the teacher has changed. */
const typedNotes = (key: string): Partial<Notes> => JSON.parse(draftOf(draftName(key)) || '{}')

// The page

const newest = latest()

export async function render(): Promise<void> {
  const { studentId } = state.ui
  if (!studentId) return navigateTo('people', { recordParent: false })
  const [page, last] = [pinPage(), newest()]
  const current = () => page() && last()
  if (!state.ui.reportDate) {
    drawPage(waitingMarkup(periodShown(), loading))
    const date = await defaultDailyReportDate(studentId)
    if (!current()) return
    state.ui.reportDate = date
  }
  const key = keyShown()
  await reports.show(key, {
    loading: waitingMarkup(periodShown(), loading),
    draw: report => pageMarkup(report, periodShown(), canManageTeacherContent() ? written(report, key) : null),
    failed: error => waitingMarkup(periodShown(), unreadMarkup('报告读取失败', error)),
    current,
  })
}

const loading = loadingMarkup('读取报告...')

const written = ({ note }: LearningReportModel, key: string): Notes => ({ ...note, ...typedNotes(key) })

/** Shows another day, week or kind. */
function choose(changes: Partial<Pick<typeof state.ui, 'reportType' | 'reportDate' | 'reportWeekStart'>>) {
  change(state.ui, changes)
  saveState()
  renderPage()
}

function periodOf(day: StudyDay) {
  const { type, latest: last } = periodShown()
  const start = type === 'weekly' ? weekBounds(day).start : day
  // A date can be typed that can't be picked.
  const [selected] = [start, last].sort()
  return type === 'weekly' ? { reportWeekStart: selected } : { reportDate: selected }
}
const chooseDay = (day: StudyDay) => choose(periodOf(day))

/** The field in which a date is being typed. Browsers tell of every digit that makes one: it counts when the field is left, or with Enter. */
let typing: HTMLInputElement | null = null

function followTyping({ key, target }: KeyboardEvent) {
  if (!(target instanceof HTMLInputElement) || !target.matches('[data-report-date]')) return false
  if (key === 'Enter') {
    target.blur()
    return true
  }
  if (typing !== target && /^(\d|Arrow(Up|Down)|Backspace|Delete)$/.test(key)) {
    typing = target
    target.onblur = () => takeTyped(target)
    // From now on the date is picked.
    target.onpointerdown = () => {
      typing = null
    }
  }
  return false
}

function takeTyped(field: HTMLInputElement) {
  // Whoever looks at another window comes back to it.
  if (typing !== field || document.activeElement === field) return
  typing = null
  const { value } = field
  // What is no date, or none that can be shown, doesn't stay.
  field.value = field.defaultValue
  if (value) chooseDay(value)
}

export function openReports(studentId: string, reportType: ReportType = 'daily') {
  change(state.ui, { studentId, reportType, reportDate: null, reportWeekStart: null })
  navigateTo('reports')
}

/** An older address of the same page. */
export function renderWeekly() {
  state.route = 'reports'
  choose({ reportType: 'weekly' })
}

// Notes

function keepNotes(key: string, typed: Partial<Notes>, saved = reports.peek(key)?.note) {
  const left = Object.entries(typed).filter(([name, text]) => text !== saved?.[name as keyof Notes])
  keepDraft(draftName(key), left.length > 0 ? JSON.stringify(Object.fromEntries(left)) : '')
}

function noteTyped({ name, value }: HTMLTextAreaElement) {
  const key = keyShown()
  keepNotes(key, { ...typedNotes(key), [name]: value })
}

async function saveNotes(form: HTMLFormElement) {
  if (!canManageTeacherContent()) return toast('当前账号只能查看教师内容')
  const key = keyShown()
  const report = reports.peek(key)
  if (!report) return
  const { studentId, reportType, period } = report
  const changed = typedNotes(key)
  await runForm(form, {
    busy: '保存中...',
    async work() {
      // The other field may have been written elsewhere since this page was read.
      const newest = noteOf({ note: await loadTeacherNote(studentId, reportType, period.start, period.end) })
      const note = { ...newest, ...changed }
      await saveTeacherNote({
        student_id: studentId,
        report_type: reportType,
        period_start: period.start,
        period_end: period.end,
        teacher_comment: note.teacherComment,
        next_period_plan: note.nextPeriodPlan,
      })
      return note
    },
    done(note) {
      const shown = reports.peek(key) ?? report
      shown.note = note
      if (shown.reportType === 'daily') change(shown.pdf, { teacherComment: note.teacherComment, tomorrowSuggestion: note.nextPeriodPlan })
      keepNotes(key, typedNotes(key), note)
      if (form.isConnected) renderPage()
      toast('教师内容已保存')
      reports.load(key, true).catch(error => console.warn('Report refresh failed', error))
    },
    // The student may have another teacher by now.
    failed: error => toast(`保存失败：${failureText(error, errorStatus(error) === 403 ? '只能评价自己的学生' : '请稍后重试')}`),
  })
}

/** Saves what was typed for a report. False when that has failed, which the teacher has heard then. */
async function saveTyped(key: string): Promise<boolean> {
  const form = content().querySelector<HTMLFormElement>('#reportNoteForm')
  if (form && draftOf(draftName(key))) await saveNotes(form)
  return !draftOf(draftName(key))
}

/** Shows the report as it is printed, with the browser's own way to save that as a PDF. */
export async function exportReportPdf() {
  const key = keyShown()
  const report = reports.peek(key)
  if (!report) return toast('请先读取报告')
  const { title, studentName, period, reportType } = report
  const host = android()
  const save = reportType === 'daily' ? 'saveDailyReportPdf' : 'saveWeeklyReportPdf'
  const popup = host?.[save] ? null : reserveWindow()
  if (!(await saveTyped(key))) return popup?.close()
  const saved = reports.peek(key) ?? report
  if (host?.[save]) {
    const name = `Quillora_${reportType}_report_${period.start}_${period.end}.pdf`
    const taken = hostTakes('Report', () => Boolean(host[save]?.(name, JSON.stringify(saved))))
    return taken || toast('报告 PDF 导出失败，请检查存储空间后重试')
  }
  try {
    const { reportDocument } = await import('../dictation/print-documents.ts')
    const text = reportDocument({ title, studentName, period: period.label, body: bodyMarkup(saved) })
    if (!openPrintWindow(text, popup)) throw new AppError('浏览器阻止了打印窗口')
    toast('已打开打印窗口，请选择“另存为 PDF”')
  } catch (error) {
    popup?.close()
    toast(`报告 PDF 导出失败：${failureText(error, '请稍后重试')}`)
  }
}

export const clicks: Command[] = [
  {
    on: '[data-action="open-report-center"]',
    run: ({ dataset }) => openReports(dataset.studentId ?? '', dataset.reportType === 'weekly' ? 'weekly' : 'daily'),
  },
  { on: '[data-action="export-report-pdf"]', run: exportReportPdf },
  { on: '[data-report-tab]', run: ({ dataset }) => choose({ reportType: dataset.reportTab === 'weekly' ? 'weekly' : 'daily' }) },
  {
    on: '[data-report-shift]',
    run({ dataset }) {
      const { type, selected } = periodShown()
      chooseDay(addStudyDays(selected, Number(dataset.reportShift) * (type === 'weekly' ? 7 : 1)))
    },
  },
]
export const changes: Command[] = [
  {
    on: '[data-report-date]',
    when: field => typing !== field && (field as HTMLInputElement).value !== '',
    run: field => chooseDay((field as HTMLInputElement).value),
  },
]
export const inputs: Command[] = [{ on: '#reportNoteForm textarea', run: field => noteTyped(field as HTMLTextAreaElement) }]
export const keys = [followTyping]
export const submits: Command<SubmitEvent>[] = [{ on: '#reportNoteForm', run: form => saveNotes(form as HTMLFormElement) }]
