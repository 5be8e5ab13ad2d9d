/*
 * Builds the home pages of students, teachers and administrators as markup from views that were
 * read elsewhere; nothing here fetches or changes data. The student's page sorts word books and
 * tasks by the current study day into what is due now, what comes later and what is past. The
 * pages of teachers and administrators share their navigation and the rows of people, which differ
 * in the facts passed in. Buttons carry only data attributes, so their handlers depend on these
 * names staying as they are.
 */
import type { LearningTaskRow } from '../cloud/rows.ts'
import type { DictationAssignment } from '../cloud/teaching/dictations.ts'
import { taskOn } from '../cloud/teaching/tasks.ts'
import type { UserWordbook } from '../cloud/wordbooks.ts'
import { html, type Markup } from '../core/markup.ts'
import { avatarMarkup, loadingMarkup as loading, titleMarkup } from '../core/page/display.ts'
import { icon } from '../core/page/room-icons.ts'
import { normalizedProfileRole, ROLE, type Role } from '../core/routes.ts'
import { signedInId } from '../core/state.ts'
import type { StudyDay } from '../engine/types.ts'
import { wordbookAssignmentState } from '../learning/assignment.ts'
import { BOOKS } from '../learning/current-book.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { effectiveTaskStatus } from '../study/learning-task.ts'
import { pendingMarkup } from './admin-accounts.ts'
import { emptyMarkup, factsMarkup, phaseMarkup, sectionMarkup, taskStateMarkup } from './parts.ts'
import type { AdminView, StudentView, TeacherView } from './people.ts'
import { unreadMarkup } from './views.ts'

/** What the home of students, teachers and administrators looks like. */

const next = icon('next', 'small')

// Before anything is there, and when nothing can be

const studentHead = html`<header class="page-head"><h1 class="page-title">任务</h1>
  <button class="button secondary compact" type="button" data-room="classroom" data-student-class="join">${icon('video', 'small')}上课</button>
  <button class="button text compact" type="button" data-room="classroom" data-student-class="history">上课记录</button></header>`
/**
 * Roles other than teacher and admin get the student's head. Loading and failure use the same
 * heads, so the title is there before any data is.
 */
const headOf = (role: Role) => (role === 'teacher' ? titleMarkup('学生管理') : role === 'admin' ? titleMarkup('工作台') : studentHead)

export const loadingMarkup = (role: Role) =>
  html`<div class="workspace">${headOf(role)}<div class="stack now">${loading(role === 'student' ? '读取任务...' : '加载中...')}</div></div>`

export const failedMarkup = (role: Role, error: unknown) =>
  html`<div class="workspace">${headOf(role)}<div class="now">${unreadMarkup(role === 'student' ? '任务读取失败' : '加载失败', error)}</div></div>`

// Students

const MOST_PAST = 10
/**
 * Undefined when the id isn't among `BOOKS`; the callers then put a general title in its place.
 */
const bookName = ({ book_id }: LearningTaskRow) => BOOKS.find(({ id }) => id === book_id)?.name

/**
 * Books and tasks are grouped separately, because a book's standing comes from its assignment and
 * a task's from its own dates and status. The sorting happens before any markup, so the counts and
 * the empty message rest on the same groups as the lists.
 */
export function studentMarkup({ tasks, dictations, wordbooks }: StudentView): Markup {
  // Read once for all the grouping below, so that an entry isn't judged by two different days when
  // the page is drawn as the day changes.
  const day = currentStudyDay()
  const given = wordbooks.map(book => ({ book, at: wordbookAssignmentState(book.assignment, day) }))
  const isPlanned = ({ at }: (typeof given)[number]) => at.phase === 'running' || at.phase === 'planned'
  // The task for today gets the large card, while tasks that start later go into the list beneath
  // it.
  const current = taskOn(tasks, day)
  const coming = tasks.filter(task => task.status === 'active' && task.start_date > day)
  const now = given.filter(({ at }) => at.taskActive)
  // Running or planned, but not active as a task today. A book in phase `planned` with
  // `taskActive` false lands here, and one in phase `completed` goes to the past.
  const later = given.filter(row => isPlanned(row) && !row.at.taskActive)
  const pastBooks = given.filter(row => !isPlanned(row)).map(givenMarkup)
  // Goes by the status as of today rather than the stored one, which is what the check for coming
  // tasks above looks at.
  const pastTasks = tasks.filter(task => effectiveTaskStatus(task, day) !== 'active').map(taskRow)
  // Books come before tasks, and the cut to ten is made afterwards. With 4 books and 9 tasks the
  // heading says 13, and the list shows the 4 books and the first 6 tasks.
  const past = [...pastBooks, ...pastTasks]
  return html`<div class="workspace student">
    ${studentHead}
    <section class="now">
      ${now.map(({ book, at }) => bookCard(book, at))}
      ${later.length > 0 && html`<ul class="list given">${later.map(givenMarkup)}</ul>`}
      ${current && taskCard(current)}
      ${coming.length > 0 && html`<ul class="list given">${coming.map(taskRow)}</ul>`}
      ${!current && now.length + later.length + coming.length === 0 && emptyMarkup('当前没有教师任务，请按自己的每日目标学习。')}
    </section>
    <div class="beside">
      <div class="list links">
        <button class="row" type="button" data-action="open-report-center" data-report-type="daily" data-student-id="${signedInId()}"><span class="label">学习报告</span>${next}</button>
        <button class="row" type="button" data-action="open-assigned-wordbooks"><span class="label">老师布置的词书</span>${next}</button>
      </div>
      ${sectionMarkup('默写任务', `${dictations.length} 份`, dictations.length > 0 ? html`<ul class="list">${dictations.map(dictationRow)}</ul>` : emptyMarkup('暂无默写任务'))}
    </div>
    ${sectionMarkup('历史任务', `${past.length} 项`, past.length > 0 ? html`<ul class="list given">${past.slice(0, MOST_PAST)}</ul>` : emptyMarkup('暂无历史任务'), 'history')}
  </div>`
}

/**
 * Taken from the function's result, so the markup below follows whatever the assignment state
 * contains.
 */
type At = ReturnType<typeof wordbookAssignmentState>

/**
 * Shared by the large card and the rows. A book without a revision reads as 0 words in version 1,
 * and one without a due date as valid without limit.
 */
const bookFacts = ({ revision, assignment }: UserWordbook, { dailyNewWords }: At) =>
  factsMarkup(
    `${revision?.item_count ?? 0} 词`,
    `v${revision?.version_no ?? 1}`,
    `每日 ${dailyNewWords} 词`,
    assignment?.due_date ? `截止 ${assignment.due_date}` : '长期有效',
  )

const bookCard = (book: UserWordbook, at: At) =>
  html`<article class="card task" aria-current="true">
    <p class="head"><b>${book.title || '老师词书'}</b>${phaseMarkup(at)}</p><p class="facts">${bookFacts(book, at)}</p>
    <button class="button primary wide" type="button" data-open-assigned-wordbook="${book.assignment?.id}">继续学习</button></article>`

/**
 * Used for later and past books alike. A cancelled assignment keeps its row but loses the button
 * that opens the book. The function is passed straight to `map`, so a second parameter would
 * receive the index.
 */
const givenMarkup = ({ book, at }: { book: UserWordbook; at: At }) =>
  html`<li class="row"><span>${book.title || '老师词书'}</span>${phaseMarkup(at)}<small>${bookFacts(book, at)}</small>${
    book.assignment?.status !== 'cancelled' &&
    html`<button class="button text compact" type="button" data-open-assigned-wordbook="${book.assignment?.id}">查看词书</button>`
  }</li>`

/**
 * Also passed straight to `map`. It serves coming and past tasks; the state beside the name tells
 * them apart.
 */
const taskRow = (task: LearningTaskRow) =>
  html`<li class="row"><span>${bookName(task) ?? '学习任务'}</span>${taskStateMarkup(task)}
    <small>${factsMarkup(`每日新词 ${task.daily_new_words}`, `${task.start_date} 至 ${task.due_date}`)}</small></li>`

/**
 * Only for the task of today, hence the button that leads into studying, which the rows don't
 * have. The teacher's note appears here alone.
 */
const taskCard = (task: LearningTaskRow) =>
  html`<article class="card task" aria-current="true">
    <p class="head"><b>${bookName(task) ?? '当前学习任务'}</b>${taskStateMarkup(task)}</p>
    <p class="facts">${factsMarkup(`每日新词 ${task.daily_new_words}`, '按系统到期复习', `截止 ${task.due_date}`)}</p>
    ${task.note && html`<p class="note">${task.note}</p>`}
    <button class="button secondary wide" type="button" data-room="study" data-action="continue-learning">继续完成</button></article>`

/**
 * Statuses that aren't listed here read as still to be viewed.
 */
const DICTATION_STATES: Partial<Record<DictationAssignment['status'], string>> = { completed: '已提交自评', opened: '已查看' }

/**
 * Missing parts are left out or replaced: without a paper, with status `opened` and no due date,
 * the line reads `0 题 · 已查看`.
 */
function dictationRow({ paper_id, status, due_at, paper }: DictationAssignment): Markup {
  const due = due_at && `截止 ${new Date(due_at).toLocaleDateString('zh-CN')}`
  const known = [`${paper?.item_count ?? 0} 题`, DICTATION_STATES[status] ?? '待查看', due]
  return html`<li class="row"><span class="label">${paper?.title || '默写试卷'}<small>${known.filter(Boolean).join(' · ')}</small></span>
    <button class="button text compact" type="button" data-room="dictation" data-open-assigned-dictation="${paper_id}">查看答案</button></li>`
}

// Teachers and administrators

const linkRow = (route: string, title: string, note: string, value = '') =>
  html`<button class="row" type="button" data-route="${route}"><span class="label">${title}<small>${note}</small></span>${value && html`<span class="value">${value}</span>`}${next}</button>`

/** What there is to manage besides people; `corrections`: how many reports of faulty entries wait. */
const navigationMarkup = (corrections?: number) =>
  html`<div class="list links">${linkRow('teacher-dictations', '默写管理', '开放答案与学生自评')}${
    corrections !== undefined &&
    linkRow('word-corrections', '词库纠错', '筛选、聚合并处理用户提交的词条问题', corrections > 0 ? `${corrections} 待处理` : '暂无待处理')
  }</div>`

/**
 * The few fields that a row needs, so that a teacher's students and an administrator's profiles
 * both fit.
 */
interface Person {
  id: string
  display_name: string
  avatar_url: string | null
}

/**
 * The name is passed in because the two pages fall back differently when there is none. Facts that
 * are `false` drop out before joining, so no stray separator remains, and a missing day is shown
 * as no study yet.
 */
const personRow = (person: Person, name: string, known: readonly (string | false)[], day: StudyDay | undefined) =>
  html`<button class="row" type="button" data-user-dashboard="${person.id}">${avatarMarkup(person)}<span class="label">${name}<small>${[
    ...known,
    `最近学习 ${day ?? '暂无'}`,
  ]
    .filter(Boolean)
    .join(' · ')}</small></span><span class="visually-hidden">查看详情</span>${next}</button>`

/**
 * Calls the navigation without a number, which leaves out the row for corrections. That differs
 * from 0, with which the row appears and says that none wait.
 */
export const teacherMarkup = ({ students, latest }: TeacherView): Markup =>
  html`<div class="workspace">
    <header class="page-head"><h1 class="page-title">教学管理</h1><p>${students.length} 名已分配学生</p></header>
    ${navigationMarkup()}
    ${sectionMarkup(
      '我的学生',
      '',
      students.length > 0
        ? html`<div class="list roster">${students.map(student => personRow(student, student.display_name || '学生', ['学生'], latest.get(student.id)))}</div>`
        : emptyMarkup('暂无已分配学生。在“我的”里点身份，可以邀请学生。'),
    )}
  </div>`

export function adminMarkup({ profiles, latest, pending, deletions }: AdminView): Markup {
  // Counts by the normalized role, while the rows below label each person by the role as stored.
  const count = (...roles: Role[]) => profiles.filter(profile => roles.includes(normalizedProfileRole(profile))).length
  // Administrators have no figure of their own here, but the head counts them with the teachers.
  // With 6 users, 2 students, 1 teacher and 1 administrator, the figures are 10, 6, 2 and 1, and
  // the head says 6, 2 and 2.
  const figures = { 全部账号: profiles.length, 普通用户: count('user'), 学生: count('student'), 教师: count('teacher') }
  return html`<div class="workspace">
    <header class="page-head"><h1 class="page-title">工作台</h1>
      <p>${count('user')} 名普通用户 · ${count('student')} 名学生 · ${count('teacher', 'admin')} 名教学人员</p></header>
    <section class="card"><dl class="figures">${Object.entries(figures).map(([label, value]) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl></section>
    ${navigationMarkup(pending)}
    ${pendingMarkup(deletions.jobs)}
    ${
      deletions.error &&
      html`<p class="notice error" role="alert">${icon('alert', 'small')}<span>未完成注销任务读取失败：${deletions.error}</span>
        <button class="button text compact" type="button" data-action="retry-admin-account-deletions">重新读取</button></p>`
    }
    ${sectionMarkup(
      '全部账号',
      '',
      html`<div class="list roster">${profiles.map(person =>
        personRow(
          person,
          person.display_name || person.email || '用户',
          [ROLE[person.role] ?? person.role, person.id === signedInId() && '当前账号'],
          latest.get(person.id),
        ),
      )}</div>`,
    )}
  </div>`
}
