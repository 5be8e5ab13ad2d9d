/*
 * Draws the daily and the weekly report as markup, from a finished model and the period that is
 * chosen. `pageMarkup` puts the controls of `headMarkup` above the report, and `waitingMarkup`
 * puts the same controls above whatever stands in for it, so the period can be changed either way.
 * `bodyMarkup` joins the facts with the teacher's notes, either as text or as a form. Nothing here
 * handles a press: the data attributes, the form's id and the field names are what other code can
 * take hold of.
 */
import { NOTE_LIMIT, type ReportType } from '../cloud/teaching/reports.ts'
import { html, type Markup } from '../core/markup.ts'
import { icon } from '../core/page/room-icons.ts'
import type { StudyDay } from '../engine/types.ts'
import type { Figure, LearningReportModel } from './report-models.ts'

/** What a teacher writes: a comment, and a plan for the next day or week. */
export type Notes = LearningReportModel['note']

/** What the page shows, and what it leads on to. */
export interface ReportPeriod {
  /**
   * Picks the tab, the labels of the arrows, the title of the plan and the length limit of the
   * notes.
   */
  type: ReportType
  /** The day, or the Monday. */
  selected: StudyDay
  /** The last one that can be chosen. */
  latest: StudyDay
}

/**
 * Back first, then on: `headMarkup` takes them apart by position.
 */
const STEPS = { daily: ['前一天', '后一天'], weekly: ['上一周', '下一周'] }
const TABS = { daily: '日报', weekly: '周报' }

/**
 * An empty `line` leaves the paragraph out, as `waitingMarkup` needs while there is no student's
 * name to show.
 */
function headMarkup(title: string, line: string, { type, selected, latest }: ReportPeriod): Markup {
  const tab = (name: ReportType) =>
    html`<button type="button" role="tab" data-report-tab="${name}" aria-selected="${String(name === type)}">${TABS[name]}</button>`
  const [back, on] = STEPS[type]
  // Days are written like 2026-03-07, so comparing them as text puts them in order of time. Once
  // `selected` reaches `latest`, the arrow onwards is disabled, and `max` sets the same bound for
  // the date field.
  return html`<header class="page-head"><h1 class="page-title">${title}</h1>${line && html`<p>${line}</p>`}</header>
    <div class="when">
      <div class="segmented wide" role="tablist">${tab('daily')}${tab('weekly')}</div>
      <div class="period">
        <button class="icon-button" type="button" data-report-shift="-1" aria-label="${back}">${icon('back')}</button>
        <input class="field" type="date" data-report-date aria-label="日期" required value="${selected}" max="${latest}">
        <button class="icon-button" type="button" data-report-shift="1" aria-label="${on}" ${selected >= latest && html`disabled`}>${icon('next')}</button>
      </div>
    </div>`
}

/** Stands in the report's place until there is one. */
export const waitingMarkup = (period: ReportPeriod, inPlace: Markup): Markup =>
  html`<div class="reports">${headMarkup('学习报告', '', period)}${inPlace}</div>`

/** `written`: what the reader, who may write notes, has in the fields. */
export const pageMarkup = (report: LearningReportModel, period: ReportPeriod, written: Notes | null): Markup =>
  html`<div class="reports">${headMarkup(report.title, `${report.studentName} · ${report.period.label}`, period)}
    <article class="card report">${bodyMarkup(report, written)}</article>
    <button class="button secondary wide" type="button" data-action="export-report-pdf">${icon('export', 'small')}导出 PDF</button>
  </div>`

/** The report itself, on the screen and on paper. */
export const bodyMarkup = (report: LearningReportModel, written: Notes | null = null): Markup =>
  html`<div class="facts">${factsMarkup(report)}</div>${written ? formMarkup(report, written) : notesMarkup(report)}`

/**
 * Gives only the pairs; the caller puts the `dl` around them, each with its own class.
 */
const pairs = (figures: readonly Figure[]) => figures.map(({ label, value }) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)
const section = (title: string, body: Markup) => html`<section class="report-section"><h2>${title}</h2>${body}</section>`
/**
 * Without figures it gives `false` instead of a section, so the title disappears too. That is how
 * a day without phrases shows nothing about them.
 */
const figuresMarkup = (title: string, figures: readonly Figure[]) =>
  figures.length > 0 && section(title, html`<dl class="report-key-values">${pairs(figures)}</dl>`)

/**
 * The order is that of the cells that `buildWeekly` puts into `dailyRows`. A column changed here
 * has to change there as well.
 */
const COLUMNS = ['日期', '新学', '复习', '正确率', '时长', '目标']

export function factsMarkup(report: LearningReportModel): Markup {
  const mistakes = report.topMistakes.map(
    ({ word, wrong_count }) => html`<li><b lang="en">${word}</b> <span>首次答错 ${wrong_count} 次</span></li>`,
  )
  // There are three cases. Mistakes give a list; no mistakes and a flawless period give a sentence
  // that says so. If something was wrong but no list came with it, the result is `false` and the
  // whole section is left out below.
  const words =
    mistakes.length > 0
      ? html`<ol class="report-mistakes">${mistakes}</ol>`
      : report.flawless && html`<p class="report-empty-copy">本期没有首次答错记录</p>`
  const row = (cells: readonly string[]) => html`<tr>${cells.map(cell => html`<td>${cell}</td>`)}</tr>`
  // Both kinds begin with the core figures. The week's table is drawn even if nothing was learnt,
  // because its rows are there for all seven days.
  return html`<dl class="report-metrics">${pairs(report.core)}</dl>${
    report.reportType === 'daily'
      ? [
          figuresMarkup('今日完成情况', report.completion),
          figuresMarkup('单词学习', report.wordStats),
          figuresMarkup('词组学习', report.phraseStats),
          words && section('今日重点词汇', words),
        ]
      : [
          section(
            '每日学习明细',
            html`<table class="report-table"><thead><tr>${COLUMNS.map(name => html`<th>${name}</th>`)}</tr></thead><tbody>${report.dailyRows.map(row)}</tbody></table>`,
          ),
          figuresMarkup('当前词汇状态', report.vocabularyStates),
          figuresMarkup('本周词组学习', report.phraseStats),
          words && section('本周重点词汇', words),
        ]
  }`
}

/**
 * Titles the same note, `nextPeriodPlan`, in the text and in the form.
 */
const PLAN = { daily: '明日建议', weekly: '下周建议' }

function notesMarkup({ reportType, note: { teacherComment, nextPeriodPlan } }: LearningReportModel) {
  // Trimming only decides whether there is anything to show: a note of mere spaces counts as
  // empty, but a real one is shown as it was written.
  const text = (written: string) => (written.trim() ? html`<p>${written}</p>` : html`<p class="report-empty-copy">教师暂未填写</p>`)
  return html`<div class="remarks">${section('教师评语', text(teacherComment))}${section(PLAN[reportType], text(nextPeriodPlan))}</div>`
}

function formMarkup({ reportType: type, period }: LearningReportModel, { teacherComment, nextPeriodPlan }: Notes) {
  // The line break after the opening tag belongs there. HTML drops the first one in a `textarea`,
  // so a note that itself begins with an empty line keeps it.
  const field = (name: string, title: string, text: string, hint: string) =>
    section(
      title,
      html`<textarea class="field" name="${name}" aria-label="${title}" rows="4" maxlength="${NOTE_LIMIT[type]}" placeholder="${hint}">
${text}</textarea>`,
    )
  // `data-period` holds the kind and first day, such as "daily 2026-03-07", so the form itself
  // tells which report its notes belong to. The field names are the keys of `Notes`.
  return html`<form class="remarks report-note-form" id="reportNoteForm" data-period="${type} ${period.start}">
    ${field('teacherComment', '教师评语', teacherComment, '由教师人工填写')}
    ${field('nextPeriodPlan', PLAN[type], nextPeriodPlan, '由教师人工填写，系统不会自动生成')}
    <button class="button primary" type="submit">保存教师内容</button>
  </form>`
}
