import { getProfilesByIds, type ProfileSummary } from '../cloud/people.ts'
import type { LearningTaskRow } from '../cloud/rows.ts'
import { getLearningTasksForStudent, taskOn } from '../cloud/teaching/tasks.ts'
import { features } from '../core/features.ts'
import { render } from '../core/page/render.ts'
import { pinAccount } from '../core/pin.ts'
import { openRoom } from '../core/rooms.ts'
import { normalizedProfileRole } from '../core/routes.ts'
import { onAccountSwitch, signedInId, state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import type { StudyDay } from '../engine/types.ts'
import { activeUserWordbookAssignment } from '../learning/assignment.ts'
import { currentBookCompletionMetrics } from '../learning/counts.ts'
import { BOOKS, bookArrived, currentBook, currentBookCode, hasActiveUserWordbookStudy, isBookInHand } from '../learning/current-book.ts'
import { readDailyRecord } from '../learning/daily-record.ts'
import { type BookInStudy, givesWay } from '../learning/give-way.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { takeUpBook } from '../library/book.ts'
import { newToday, planDay, tellAsked } from './plan/today.ts'

/** What a teacher has set the learner: so many new words of an official book on every study day. */

/** The task as the device knows it; it holds without a network, too. */
export interface LearningTask extends LearningTaskRow {
  teacher: Pick<ProfileSummary, 'display_name' | 'email' | 'role'> | null
  /** The day that began with the task's book. Another one that the learner chooses later that day stays. */
  takenUp: StudyDay | ''
}

/** A task whose last day is over has expired, before the backend says so. */
export const effectiveTaskStatus = ({ status, due_date }: LearningTaskRow, day: StudyDay = currentStudyDay()) =>
  status === 'active' && due_date < day ? 'expired' : status

const LABELS = { active: '进行中', completed: '已完成', expired: '已到期', cancelled: '已替换' }
export const taskStatusLabel = (status: LearningTaskRow['status']): string => LABELS[status] ?? status

/** The task that decides how much is new on a day: the learner studies its book. */
export function activeLearningTask(day: StudyDay = currentStudyDay()): LearningTask | null {
  const task = state.ui.learningTask
  if (!task || !taskOn([task], day) || hasActiveUserWordbookStudy() || state.library.contentType === 'phrase') return null
  return currentBook()?.id === task.book_id ? task : null
}

/** Who has set today's task; empty without one. */
export function taskSourceLabel(): string {
  const task = activeLearningTask()
  if (!task) return ''
  const { display_name, email, role } = task.teacher ?? {}
  return `${display_name || email?.split('@')[0] || ''}${role === 'admin' ? '管理员' : '教师'}布置`
}

type FoundTask = LearningTask | null | undefined
/** How many reads were begun, and the latest of them that was taken over. */
let begun = 0
let taken = 0

/**
 * Ask the answer when you take it over: the learner's present task, or null; undefined when it could not be read, or when what a later
 * read found was taken over before.
 */
export async function readLearningTask(studentId: string): Promise<() => FoundTask> {
  const mine = ++begun
  const found = await read(studentId)
  return () => {
    if (found === undefined || mine < taken) return undefined
    taken = mine
    return found
  }
}

async function read(studentId: string): Promise<FoundTask> {
  try {
    const found = taskOn(await getLearningTasksForStudent(studentId), currentStudyDay())
    if (!found) return null
    const [teacher = null] = await getProfilesByIds([found.teacher_id])
    return { ...found, teacher, takenUp: '' }
  } catch (error) {
    console.warn('Task context refresh failed', error)
    return undefined
  }
}

/** Takes over what was read, and the task's book as soon as the catalogue is there. */
export async function refreshTaskContext(found: FoundTask, catalogue?: Promise<unknown>): Promise<void> {
  if (found === undefined) return
  const [before, day] = [state.ui.learningTask, currentStudyDay()]
  const task = normalizedProfileRole() === 'student' ? found : null
  state.ui.learningTask = task && { ...task, takenUp: before?.id === task.id ? before.takenUp : '' }
  // What the learner had planned for today gives way to a task that came later, and goes with one that was ended.
  const { plannedAt = 0, plannedFor } = readDailyRecord(day)
  const givesWay = task ? task.id !== before?.id && plannedAt < Date.parse(task.created_at) : before && before.due_date >= day
  if (plannedFor && givesWay) planDay(state.settings.dailyNew)
  saveState()
  const current = pinAccount()
  await catalogue
  if (current()) await takeUpWhenFree()
}

/** A book was in hand when what a teacher has given was to be taken up. Who begins to study at once would never come to it. */
let isDelayed = false
onAccountSwitch(() => {
  isDelayed = false
})

async function takeUpWhenFree() {
  const current = pinAccount()
  if (!isBookInHand()) await takeUpGiven(state.ui.learningTask)
  if (!current()) return
  isDelayed = isBookInHand()
  tellAsked()
}

/** Call it when a page of the book in hand is left, while the next page is still to come. */
export function takeUpDelayed() {
  if (isDelayed) queueMicrotask(takeUpWhenFree)
}

/** What a teacher has given becomes the book in study, where the present one gives way. */
async function takeUpGiven(task: LearningTask | null) {
  if (normalizedProfileRole() !== 'student') return
  const leads = (givenAt: number) => givesWay(bookInStudy(), givenAt, currentStudyDay())
  const isOpenedBeside = () => !hasActiveUserWordbookStudy() && state.settings.wordbookInStudy !== ''
  try {
    // The day after, the word book beside which a phrase book was chosen comes back first, as other devices have it.
    if (isOpenedBeside() && state.library.contentType === 'phrase' && leads(0))
      await (await openRoom('library')).leavePhraseBook(task !== null)
    // It is on its way, or the phrase book stays.
    if (isOpenedBeside()) return
    if (!task) await openGiven(leads)
    else if (leads(Date.parse(task.created_at))) await beginWithTask()
  } catch (error) {
    console.warn('What the teacher has given was not taken up', error)
  }
}

function bookInStudy(): BookInStudy {
  const { selectedBookCode = 0, wordbookInStudy = 0 } = state.settings.changedAt
  const { contentType, phraseBookOpenedAt } = state.library
  const openedAt = contentType === 'phrase' ? phraseBookOpenedAt : selectedBookCode
  if (!hasActiveUserWordbookStudy()) return { openedAt, isWanted: false, isBegun: false }
  const isOver = state.library.activeUserAssignment && !activeUserWordbookAssignment()
  const isWanted = !isOver && !currentBookCompletionMetrics().complete
  return { openedAt: wordbookInStudy, isWanted, isBegun: newToday().length > 0 }
}

async function openGiven(leads: (givenAt: number) => boolean) {
  // Otherwise nothing does, however late it was given.
  if (leads(Number.POSITIVE_INFINITY)) await (await openRoom('library')).openGivenWordbook(leads)
}

/** Reads the task anew. Whatever is pressed afterwards follows it; pages show it as soon as its book is there. */
export async function refreshTask(): Promise<void> {
  const account = pinAccount()
  const found = await readLearningTask(signedInId())
  if (!account()) return
  // The reader may have gone on to a page that shows it.
  void refreshTaskContext(found(), bookArrived()).then(() => account() && !features.pages[state.route]?.refresh?.() && render())
}

/** The first time on a day, the task's book becomes the one in study. `again`: also after the learner has chosen another. */
export async function beginWithTask(again = false): Promise<void> {
  const task = state.ui.learningTask
  const book = BOOKS.find(({ id }) => id === task?.book_id)
  const day = currentStudyDay()
  if (!task || !book || (task.takenUp === day && !again)) return
  if (activeLearningTask()) {
    task.takenUp = day
    return
  }
  const before = currentBookCode()
  const sameBook = () => currentBookCode() === before
  try {
    // Who has begun to study meanwhile, or chosen another book, goes on with that. The task's own may still be loading.
    await takeUpBook('word', book.code, () => [before, book.code].includes(currentBookCode()) && !isBookInHand())
  } finally {
    // Otherwise the day has yet to begin with it. The task may have been read anew meanwhile.
    if (!sameBook() && state.ui.learningTask?.id === task.id) state.ui.learningTask.takenUp = day
  }
}
