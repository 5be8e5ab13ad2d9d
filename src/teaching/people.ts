import { getAdminAccountDeletions, getAllProfiles } from '../cloud/teaching/administration.ts'
import { getMyDictationAssignments } from '../cloud/teaching/dictations.ts'
import { getLatestStudyDays } from '../cloud/teaching/students.ts'
import { getLearningTasksForStudent, taskOn } from '../cloud/teaching/tasks.ts'
import { getUserWordbooks } from '../cloud/wordbooks.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render as redraw } from '../core/page/render.ts'
import { normalizedProfileRole } from '../core/routes.ts'
import { signedInId, state } from '../core/state.ts'
import { toldApart } from '../engine/names.ts'
import type { StudyDay } from '../engine/types.ts'
import { wordbookAssignmentState } from '../learning/assignment.ts'
import { BOOKS, hasActiveUserWordbookStudy, userWordbookCode } from '../learning/current-book.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { selectUserWordbook, userWordbookRevisionId } from '../library/own/user-wordbooks.ts'
import { loadUserWordbookDetails } from '../library/own/wordbook-items.ts'
import { loadWordFeedbackRecords } from '../private_library/reports.ts'
import { activeLearningTask, refreshTask } from '../study/learning-task.ts'
import { isDoneToday } from '../study/plan/allocation.ts'
import { loadStudents } from './class-list.ts'
import { adminMarkup, failedMarkup, loadingMarkup, studentMarkup, teacherMarkup } from './people-pages.ts'
import { cachedView, dropEveryView } from './views.ts'

/** The home of everybody who teaches or is taught. Each role sees another page. */

export type StudentView = Awaited<ReturnType<typeof readStudent>>
async function readStudent(id: string) {
  const [tasks, dictations, wordbooks] = await Promise.all([
    getLearningTasksForStudent(id),
    getMyDictationAssignments(),
    getUserWordbooks('assigned', { includeCancelled: true }),
  ])
  if (wordbooks.some(({ assignment }) => assignment?.student_id !== id)) throw new Error('词书任务账号不匹配，请重试')
  // The teacher has given or ended one since home has asked: 继续完成 follows what the page is going to show.
  if (taskOn(tasks, currentStudyDay())?.id !== currentTask()) await refreshTask()
  return { tasks, dictations, wordbooks }
}

/** Who learnt last on which day. */
const latestDays = async () => new Map<string, StudyDay>((await getLatestStudyDays()).map(row => [row.user_id, row.study_date]))

export type TeacherView = Awaited<ReturnType<typeof readTeacher>>
async function readTeacher() {
  const [students, latest] = await Promise.all([loadStudents(true), latestDays()])
  return { students, latest }
}

export type AdminView = Awaited<ReturnType<typeof readAdmin>>
async function readAdmin() {
  const [profiles, latest, reports, deletions] = await Promise.all([
    getAllProfiles(),
    latestDays(),
    loadWordFeedbackRecords(true),
    getAdminAccountDeletions().then(
      jobs => ({ jobs, error: '' }),
      error => ({ jobs: [], error: failureText(error, '请重试') }),
    ),
  ])
  return { profiles: toldApart(profiles), latest, pending: reports.filter(({ status }) => status === 'pending').length, deletions }
}

/** The home page hears first of a task that was given or ended: what was read before is old then. */
const currentTask = () => state.ui.learningTask?.id
/** In class, people look here for what was just given or agreed to. The copy is drawn at once anyway. */
const FRESH_MS = 10_000
const views = {
  student: cachedView(readStudent, FRESH_MS, currentTask),
  teacher: cachedView(readTeacher, FRESH_MS),
  admin: cachedView(readAdmin),
}

export function render() {
  const role = normalizedProfileRole()
  const page = { loading: loadingMarkup(role), failed: (error: unknown) => failedMarkup(role, error) }
  if (role === 'teacher') return views.teacher.show(signedInId(), { ...page, draw: teacherMarkup, follow: true })
  if (role === 'admin') return views.admin.show(signedInId(), { ...page, draw: adminMarkup })
  return views.student.show(signedInId(), { ...page, draw: studentMarkup, follow: true })
}

/** Reads what the page is going to show, unless that is fresh. */
export async function preload(): Promise<unknown> {
  const role = normalizedProfileRole()
  return role === 'user' ? undefined : views[role].load(signedInId())
}

/** The names of what a student's teacher still asks for today besides the book in study. */
export function askedBeside(): string[] {
  const { tasks = [], wordbooks = [] } = views.student.peek(signedInId()) ?? {}
  const inStudy = hasActiveUserWordbookStudy() ? state.library.activeUserWordbookId : ''
  const given = wordbooks.filter(
    ({ id, assignment }) => id !== inStudy && wordbookAssignmentState(assignment).taskActive && !isDoneToday(userWordbookCode(id)),
  )
  const task = activeLearningTask() ? null : taskOn(tasks, currentStudyDay())
  return [
    ...new Set([
      ...given.map(({ title }) => title),
      ...BOOKS.flatMap(({ id, code, name }) => (id === task?.book_id && !isDoneToday(code) ? name : [])),
    ]),
  ]
}

/** Something that the page shows has changed. */
export function clear() {
  for (const view of Object.values(views)) view.drop()
}

/** An administrator has deleted an account: nothing tells of it any more. Fails when the new list can't be read. */
export async function finishAdminAccountDeletion(targetId: string) {
  dropEveryView()
  const { ui, route } = state
  const shown = ui.studentId === targetId
  if (shown) ui.studentId = null
  if (shown && (route === 'student-detail' || ui.routeParents[route] === 'student-detail')) navigateTo('people', { recordParent: false })
  else redraw()
  await preload()
}

// What is pressed on it

function openAssignedWordbook({ dataset }: HTMLElement) {
  const { wordbooks = [] } = views.student.peek(signedInId()) ?? {}
  const book = wordbooks.find(({ assignment }) => assignment?.id === dataset.openAssignedWordbook && assignment?.status !== 'cancelled')
  if (!book) return
  selectUserWordbook('assigned', book.id, userWordbookRevisionId(book))
  void loadUserWordbookDetails(book)
  navigateTo('user-wordbook')
}

function openBooks(section: 'personal' | 'assigned') {
  state.library.wordbookSection = section
  navigateTo('books')
}

export const peopleCommands: Command[] = [
  { on: '[data-open-assigned-wordbook]', run: openAssignedWordbook },
  { on: '[data-action="open-assigned-wordbooks"]', run: () => openBooks('assigned') },
  { on: '[data-action="open-teacher-wordbooks"]', run: () => openBooks('personal') },
  {
    on: '[data-action="retry-admin-account-deletions"]',
    run() {
      clear()
      redraw()
    },
  },
  {
    on: '[data-user-dashboard]',
    run({ dataset }) {
      state.ui.studentId = dataset.userDashboard!
      navigateTo('student-detail')
    },
  },
]
