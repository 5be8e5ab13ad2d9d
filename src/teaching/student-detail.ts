/*
 * Draws the page about one student and the page of that student's latest answers. Both entry
 * points first settle whose page it is from state.ui.studentId and stop when nobody is chosen;
 * then they hand over the markup for waiting, for data and for failure, and the view behind them
 * picks which to draw. For the dashboard a single StudentDashboard object flows down through the
 * markup functions, which fetch nothing themselves. Its buttons carry their ids in data
 * attributes, where the task commands find them.
 */
import { getRecentLearningRecords, type LearningRecord } from '../cloud/learning/records.ts'
import type { LearningTaskRow } from '../cloud/rows.ts'
import { taskOn } from '../cloud/teaching/tasks.ts'
import { html, type Markup } from '../core/markup.ts'
import { avatarMarkup, formatTime, loadingMarkup } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { icon } from '../core/page/room-icons.ts'
import { normalizedProfileRole, ROLE } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { taskPercent } from '../engine/day-work.ts'
import { wordbookAssignmentState } from '../learning/assignment.ts'
import { BOOKS } from '../learning/current-book.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { effectiveTaskStatus, taskStatusLabel } from '../study/learning-task.ts'
import { controlsMarkup } from './admin-accounts.ts'
import { emptyMarkup, factsMarkup, phaseMarkup, sectionMarkup, taskStateMarkup } from './parts.ts'
import { activeStudyDays, dailyValue, normalizeDailyRows } from './statistics.ts'
import { type StudentAssignedWordbook, type StudentBookMetrics, type StudentDashboard, showDashboard } from './student-data.ts'
import { dailySeries, dailyTrendMarkup } from './trend.ts'
import { cachedView, unreadMarkup } from './views.ts'

/** One student, as the teacher sees them: how far they are, what is hard, and what they were given. */

/** The student whose page it is. Without one it is left. */
function chosenStudent(): string | null {
  const { studentId } = state.ui
  // Navigating away doesn't stop the caller: null still comes back, and both callers have to
  // return on it before they ask for data.
  if (!studentId) navigateTo('people', { recordParent: false })
  return studentId
}

export async function render(): Promise<void> {
  const student = chosenStudent()
  if (!student) return
  await showDashboard(student, {
    loading: loadingMarkup('读取学习数据...'),
    draw: studentMarkup,
    failed: error => unreadMarkup('读取失败', error),
  })
}

function studentMarkup(data: StudentDashboard): Markup {
  const { profile, assignedWordbooks, book, daily, accounts } = data
  // The search below takes the first row that fits, so it finds the latest day as long as daily
  // comes newest first. Days are compared as text, which works because year, month and day stand
  // in that order.
  const [active, today] = [activeStudyDays(daily), currentStudyDay()]
  // The student's clock may have been ahead once.
  const last = daily.find(({ study_date: day }) => day && day <= today && active.has(day))?.study_date
  // The official book is named up here just for a student without assigned wordbooks. With some,
  // the cards below carry the names, and the line shrinks to role and last day.
  const line = [
    ROLE[normalizedProfileRole(profile)],
    ...(assignedWordbooks.length > 0 ? [] : [book?.name ?? '尚未选择词书']),
    `最近学习 ${last ?? '暂无'}`,
  ]
  // The learning sections hang on the stored role, while the heading shows the normalized one.
  // Parts joined with && give false or undefined when they don't apply, so html has to leave such
  // values out.
  return html`<div class="student-detail">
    <header class="page-head">${avatarMarkup(profile)}<h1 class="page-title">${profile.display_name || '用户'}</h1><p>${line.join(' · ')}</p></header>
    ${
      profile.role === 'student' &&
      html`<div class="progress">${assignedMarkup(assignedWordbooks)}${officialMarkup(data)}${sectionMarkup('最近7天学习趋势', '', dailyTrendMarkup('最近7天', dailySeries(daily, 7)))}</div>
        <div class="follow">${linksMarkup(data)}${tasksMarkup(data)}</div>
        <footer class="action-bar"><button class="button primary" type="button" data-action="assign-task">布置任务</button></footer>`
    }
    ${accounts && controlsMarkup(profile, ...accounts)}
  </div>`
}

/**
 * The percent sign is added here, so callers pass a bare number on a scale of 0 to 100.
 */
const barMarkup = (percent: number) => html`<i class="bar" style="--value:${percent}%"></i>`

// How far the student is

function stagesMarkup({ unseen, learning, consolidating, mastered, percent }: Omit<StudentBookMetrics, 'learned'>) {
  // The labels double as keys, and their order here is the order on the page, since an object
  // keeps its text keys as they were inserted.
  const stages = { 未学习: unseen, 学习中: learning, 巩固中: consolidating, 已掌握: mastered }
  return html`<dl class="figures">${Object.entries(stages).map(
    ([label, count]) => html`<div><dt>${label}</dt><dd>${count}</dd></div>`,
  )}</dl>${barMarkup(percent)}`
}

const assignedMarkup = (books: readonly StudentAssignedWordbook[]) =>
  books.length > 0 && sectionMarkup('老师布置的词书', `${books.length} 本`, books.map(assignedBookMarkup))

function assignedBookMarkup({ title, versionNo, assignment, metrics }: StudentAssignedWordbook) {
  // One state decides three things on the card: the phase badge, the daily number of words, and
  // whether the line about today appears at all.
  const at = wordbookAssignmentState(assignment)
  const { total, started, completed, due, newToday, askedToday } = metrics
  const end = assignment.due_date ? `截止 ${assignment.due_date}` : '长期有效'
  return html`<article class="card task"><p class="head"><b>${title || '老师词书'}</b>${phaseMarkup(at)}</p>
    <p class="facts">${factsMarkup(`${total} 词`, `v${versionNo}`, `每日 ${at.dailyNewWords} 词`, end)}</p>
    <p class="facts">${factsMarkup(`已开始 ${started}`, `初学完成 ${completed}/${total}`, `待复习 ${due}`)}</p>
    ${at.taskActive && html`<p class="today-done">今日新学 ${newToday}/${askedToday}</p>`}
    ${stagesMarkup(metrics)}</article>`
}

function officialMarkup({ assignedWordbooks, book, metrics }: StudentDashboard) {
  // Next to assigned wordbooks this card needs its own title and the book's name. Alone it does
  // without, because the page heading has named the book already.
  const others = assignedWordbooks.length > 0
  const { learned, total, percent } = metrics
  return sectionMarkup(
    others ? '官方词书' : '学习状态',
    `已开始 ${learned}/${total} · ${percent}%`,
    html`<article class="card task">${others && html`<p class="head"><b>${book?.name ?? '尚未选择词书'}</b></p>`}${stagesMarkup(metrics)}</article>`,
  )
}

function linksMarkup({ profile, weakItems }: StudentDashboard) {
  // The first argument is Markup because it stands among the button's attributes; the others are
  // plain text. The student's id goes along on the button whichever way the row leads.
  const row = (to: Markup, label: string, what: string, value: string) =>
    html`<button class="row" type="button" ${to} data-student-id="${profile.id}"><span class="label">${label}<small>${what}</small></span><span class="value">${value}</span>${icon('next', 'small')}</button>`
  // An empty list of weak words is still truthy and shows as 0 词. 读取失败 appears when weakItems
  // itself is missing.
  return html`<div class="list">
    ${row(html`data-route="weak-words"`, '重点加强', '查看当前需要巩固的词', weakItems ? `${weakItems.length} 词` : '读取失败')}
    ${row(html`data-route="learning-records"`, '学习记录', '最近 30 条答题记录', '查看')}
    ${row(html`data-action="open-report-center" data-report-type="daily"`, '学习报告', '日报、周报与教师反馈', '查看')}
  </div>`
}

// Tasks

/** So many of the latest are shown, and every one that still runs. */
const SHOWN_TASKS = 6

function tasksMarkup(data: Pick<StudentDashboard, 'tasks' | 'assignedWordbooks' | keyof Today>): Markup | false {
  const { tasks, assignedWordbooks } = data
  // Without tasks the section is dropped for a student who has assigned wordbooks. One who has
  // neither gets the section with its empty note.
  if (tasks.length === 0 && assignedWordbooks.length > 0) return false
  const running = (task: LearningTaskRow) => effectiveTaskStatus(task) === 'active'
  const now = taskOn(tasks, currentStudyDay())
  // The index counts the current task too. If that is the first of nine and the one at index 7
  // still runs, the list holds indices 1 to 5 and 7. The comparison is by reference, so the
  // current task must be an element of tasks and not a copy.
  const others = tasks.filter((task, i) => task !== now && (i < SHOWN_TASKS || running(task)))
  const end = ({ id }: LearningTaskRow) =>
    html`<button class="button text compact danger" type="button" data-action="cancel-task" data-task-id="${id}">结束任务</button>`
  const nameOf = ({ book_id }: LearningTaskRow) => BOOKS.find(book => book.id === book_id)?.name ?? '学习任务'
  // A running task outside the current card shows both dates, as its start tells whether it is
  // waiting or has been overtaken. The rest show their end.
  const facts = (task: LearningTaskRow) =>
    factsMarkup(
      `每日新词 ${task.daily_new_words}`,
      '按系统到期复习',
      running(task) && task !== now ? `${task.start_date} 至 ${task.due_date}` : `截止 ${task.due_date}`,
    )
  // The student follows the newest. Should that be ended first, this one counts again.
  const isReplaced = (task: LearningTaskRow) => running(task) && task.start_date <= currentStudyDay()
  // Ask this just for tasks in the list: the current one also runs and has begun, so it would be
  // labelled cancelled. With B current since the 5th, an active A from the 1st reads as cancelled
  // on the 6th, while one that starts on the 9th keeps its own label. The stored status stays
  // untouched.
  const stateOf = (task: LearningTaskRow) =>
    isReplaced(task) ? phaseMarkup({ phase: 'cancelled', label: taskStatusLabel('cancelled') }) : taskStateMarkup(task)
  return sectionMarkup(
    '学习任务',
    '历史记录保留',
    tasks.length === 0
      ? emptyMarkup('暂无学习任务')
      : html`${
          now &&
          html`<article class="card task" aria-current="true"><p class="head"><b>${nameOf(now)}</b>${taskStateMarkup(now)}</p>
            <p class="facts">${facts(now)}</p>${now.note && html`<p class="note">${now.note}</p>`}
            ${todayMarkup(now, data)}${end(now)}</article>`
        }${
          others.length > 0 &&
          html`<ul class="list given">${others.map(
            task =>
              html`<li class="row"><span>${nameOf(task)}</span>${stateOf(task)}<small>${facts(task)}</small>${running(task) && end(task)}</li>`,
          )}</ul>`
        }`,
  )
}

/**
 * Also used through keyof in the parameter of tasksMarkup, so a field added here is asked of its
 * caller as well.
 */
type Today = Pick<StudentDashboard, 'daily' | 'dueToday' | 'begunToday'>

/** How much of the day's work is done, in whatever book. */
function todayMarkup({ daily_new_words: target }: LearningTaskRow, { daily, dueToday: due, begunToday }: Today) {
  // On a day without a row this is undefined, and dailyValue has to cope with that.
  const today = normalizeDailyRows(daily).get(currentStudyDay())
  const [learnt, reviewed] = [dailyValue(today, 'newWords'), dailyValue(today, 'reviewWords')]
  // The second argument says whether the day is finished. With 30 of 30 new words, 12 reviewed and
  // 8 due, the line reads 30/30 and 12/20, and the day isn't finished. Words counted in begunToday
  // hold it open too, though neither fraction shows them.
  const percent = taskPercent({ learnt, target, reviewed, due }, learnt >= target && due + begunToday === 0)
  return html`${barMarkup(percent)}<p class="head"><b>今日完成 ${percent}%</b><span>全部词书：新词 ${learnt}/${target} · 复习 ${reviewed}/${reviewed + due}</span></p>`
}

// Answers

/** Read anew on every visit. */
const records = cachedView(getRecentLearningRecords, 0)

export async function renderRecords(): Promise<void> {
  const student = chosenStudent()
  if (!student) return
  // A copy from an earlier visit is drawn at once while the new read runs; the loading and failure
  // pages appear when there is no such copy.
  await records.show(student, {
    loading: recordsPage('最近 30 条', loadingMarkup('读取学习记录...')),
    // The heading counts the rows that came, which may be fewer than the 30 named while loading.
    draw: rows => recordsPage(`最近 ${rows.length} 条`, recordsMarkup(rows)),
    failed: error => recordsPage('最近 30 条', unreadMarkup('学习记录读取失败', error)),
  })
}

const recordsPage = (line: string, body: Markup) =>
  html`<div class="stack"><header class="page-head"><h1 class="page-title">学习记录</h1><p>${line}</p></header>${body}</div>`

/**
 * Right or wrong goes by the first attempt at the word, not by later ones.
 */
const recordsMarkup = (rows: readonly LearningRecord[]) =>
  rows.length === 0
    ? emptyMarkup('暂无学习记录')
    : html`<ul class="list words">${rows.map(
        ({ word, created_at, first_attempt_correct: right }) =>
          html`<li class="row"><span class="label"><b lang="en">${word || '未知词条'}</b><small>${formatTime(created_at)}</small></span><span class="state ${right ? 'correct' : 'wrong'}">${right ? '正确' : '错误'}</span></li>`,
      )}</ul>`
