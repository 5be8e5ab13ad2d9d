/*
 * Checks how a teacher's task takes its place in a student's day: which book is in study, how many
 * new words are due, and when the learner's own choice stands. Most cases hand a made-up task to
 * `refreshTaskContext` and then read the shared `state`. Taking up a book is reduced to a change
 * of the selected code, except where the loading itself matters. Each test begins with a newly
 * opened learner, on the book "ielts" with 30 new words a day, while the task asks for 40 from
 * "cet4".
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getWordbookEntries } from '../cloud/content.ts'
import { getProfilesByIds } from '../cloud/people.ts'
import { type LearningTaskRow, learningTask } from '../cloud/rows.ts'
import { getLearningTasksForStudent } from '../cloud/teaching/tasks.ts'
import { unsentMark } from '../core/outbox.ts'
import { learningStoreOwnerId, state } from '../core/state.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { addStudyDays, DAY_MS } from '../engine/study-day.ts'
import { setBooks, WORDS } from '../learning/current-book.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { setProgress } from '../learning/progress.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { takeUpBook } from '../library/book.ts'
import { effectiveTaskStatus, readLearningTask, refreshTaskContext, taskSourceLabel } from './learning-task.ts'
import { noteAsked, setGlobalDailyTarget, setTodayTarget, todayTarget } from './plan/today.ts'
import { studyStartCommands } from './start-commands.ts'
import { openLearner } from './study.fixture.ts'

// With `spy` the modules keep their real behaviour and record their calls, until a test puts
// something else in place.
vi.mock('../cloud/content.ts', { spy: true })
vi.mock('../cloud/people.ts', { spy: true })
vi.mock('../cloud/teaching/tasks.ts', { spy: true })
vi.mock('../library/book.ts', { spy: true })

const today = currentStudyDay()
/**
 * Created a second ahead, so that it counts as given after whatever the learner has planned or
 * opened in the test.
 */
const task = (changes: Partial<LearningTaskRow> = {}) => ({
  ...learningTask,
  id: 'one',
  book_id: 'id-cet4',
  daily_new_words: 40,
  start_date: today,
  due_date: addStudyDays(today, 7),
  created_at: new Date(Date.now() + 1000).toISOString(),
  takenUp: '',
  ...changes,
  teacher: { display_name: '林老师', email: '', role: 'teacher' as const },
})
const choose = (code: string) => {
  state.library.selectedBookCode = code
}

beforeEach(async () => {
  await openLearner({ dailyNew: 30 })
  state.cloudProfile!.role = 'student'
  setBooks(['ielts', 'cet4'].map(code => ({ id: `id-${code}`, code, name: code })) as unknown as Parameters<typeof setBooks>[0])
  // Ignores the third argument, the question whether the book is still wanted. Tests about that
  // put in their own version.
  vi.mocked(takeUpBook).mockImplementation(async (_, code) => choose(code))
})
// This forgets the calls, not the implementations; `beforeEach` sets the one for `takeUpBook`
// anew.
afterEach(() => vi.clearAllMocks())

it("makes a teacher's task the learner's day: its book, and never fewer words than it asks for", async () => {
  // A plan made before the task came gives way to it, so 50 becomes 40 and not 50.
  setTodayTarget(50)
  await refreshTaskContext(task())
  expect([state.library.selectedBookCode, todayTarget(), taskSourceLabel()]).toEqual(['cet4', 40, '林老师教师布置'])
  // The task is a lower limit: a plan of 20 still gives 40, while 60 stands, also when the same
  // task is read again.
  setTodayTarget(20)
  setGlobalDailyTarget(10)
  expect(todayTarget()).toBe(40)
  setTodayTarget(60)
  await refreshTaskContext(task())
  expect(todayTarget()).toBe(60)
  // It isn't known whether it still stands.
  await refreshTaskContext(undefined)
  expect(todayTarget()).toBe(60)
  // Null says that the task has ended, so the plan of 60 goes with it and the general target of 10
  // is left.
  await refreshTaskContext(null)
  expect([todayTarget(), taskSourceLabel()]).toEqual([10, ''])
})

it('sends the day again when the teacher asks for another number after it was told, though nothing more is answered', async () => {
  const isSent = async (daily_new_words: number) => {
    await refreshTaskContext(task({ daily_new_words }))
    return unsentMark('daily', today) !== undefined
  }
  // Nothing has been told yet, so there is no number to correct.
  expect(await isSent(2)).toBe(false)
  noteAsked(dailyRecord(today))
  // The two run one after the other: 2 is what was told, 1 differs from it and leaves a mark to
  // send.
  expect([await isSent(2), await isSent(1)]).toEqual([false, true])
})

it.each([
  ['no task again that was ended while an earlier answer was on its way', async () => [], undefined],
  ['the task that was read when the question after it got no answer', () => Promise.reject(new TypeError('Failed to fetch')), 'one'],
])('shows %s', async (_, later, shown) => {
  vi.mocked(getLearningTasksForStudent).mockResolvedValueOnce([task()]).mockImplementationOnce(later)
  vi.mocked(getProfilesByIds).mockResolvedValueOnce([])
  // Both reads are done here; what counts is that the later one is taken over first. An empty
  // answer then makes the earlier one undefined, whereas a failed one doesn't count as taken over.
  const [before, after] = [await readLearningTask('lin'), await readLearningTask('lin')]
  await refreshTaskContext(after())
  await refreshTaskContext(before())
  expect(state.ui.learningTask?.id).toBe(shown)
})

it('begins each day with the task, and leaves alone what the learner chooses after that', async () => {
  await refreshTaskContext(task())
  // The task has already had its turn today, so this choice stays, and with another book in study
  // the learner's own 30 applies.
  choose('ielts')
  await refreshTaskContext(task())
  expect([state.library.selectedBookCode, todayTarget()]).toEqual(['ielts', 30])
  // Another device hears of the choice, and of the day on which it was made.
  for (const [days, book] of [
    [0, 'ielts'],
    [1, 'cet4'],
  ] as const) {
    // Without a known task there is no `takenUp` either, so only the time of the choice can
    // decide.
    state.ui.learningTask = null
    state.settings.changedAt.selectedBookCode = Date.now() - days * DAY_MS
    await refreshTaskContext(task({ created_at: new Date(Date.now() - 3 * DAY_MS).toISOString() }))
    expect(state.library.selectedBookCode).toBe(book)
  }
  choose('ielts')
  // It has to be changed in the state: for a task with the same id, `refreshTaskContext` keeps the
  // day noted there and ignores the one passed in.
  state.ui.learningTask!.takenUp = addStudyDays(today, -1)
  await refreshTaskContext(task())
  expect(state.library.selectedBookCode).toBe('cet4')
})

it('goes back to the task when a word book that was studied beside it is finished', async () => {
  Object.assign(state.library, { activeUserWordbookId: 'unit', activeUserOwnerId: learningStoreOwnerId() })
  await refreshTaskContext(task())
  expect(takeUpBook).not.toHaveBeenCalled()
  const passed = { firstStudied: 1, day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
  // With every word through its three passes the book is complete, and so no longer wanted in
  // place of the task.
  for (const { contentId, contentType } of WORDS) setProgress(`id:${contentId}`, normalizeProgress({ ...passed, contentId, contentType }))
  await refreshTaskContext(task())
  expect(state.library.selectedBookCode).toBe('cet4')
})

it('leaves who has opened an overdue word book with it for that day', async () => {
  // Still marked active, but its last day is long over, so the book is held only by having been
  // opened today.
  const activeUserAssignment = { status: 'active', start_date: '2020-01-01', due_date: '2020-01-02' }
  Object.assign(state.library, { activeUserWordbookId: 'unit', activeUserOwnerId: learningStoreOwnerId(), activeUserAssignment })
  state.settings.changedAt.wordbookInStudy = Date.now()
  const given = task({ created_at: new Date(Date.now() - DAY_MS).toISOString() })
  await refreshTaskContext(given)
  expect(takeUpBook).not.toHaveBeenCalled()
  // Now it was opened the day before, and the task may lead again.
  state.settings.changedAt.wordbookInStudy -= DAY_MS
  await refreshTaskContext(given)
  expect(state.library.selectedBookCode).toBe('cet4')
})

it('begins with the task later when its book could not be read at first', async () => {
  // The failure is caught and only logged. As the book hasn't changed, the day isn't noted as
  // begun, and the next refresh tries again.
  vi.mocked(takeUpBook).mockRejectedValueOnce(new TypeError('Failed to fetch'))
  await refreshTaskContext(task())
  expect(state.library.selectedBookCode).toBe('ielts')
  await refreshTaskContext(task())
  expect(state.library.selectedBookCode).toBe('cet4')
})

it("disturbs nobody who has begun to study, or gone elsewhere, while the task's book was on its way", async () => {
  let arrive = (_: never) => {}
  // Brings back the real `takeUpBook`, which asks whether the book is still wanted once its words
  // have arrived.
  vi.mocked(takeUpBook).mockReset()
  vi.mocked(getWordbookEntries).mockReturnValue(new Promise(resolve => (arrive = resolve)))
  const coming = refreshTaskContext(task())
  await vi.waitFor(() => expect(getWordbookEntries).toHaveBeenCalled())
  // Studying begins while the words are still loading; the answer that comes next must not change
  // the book.
  state.route = 'study'
  arrive([{ word_id: 'one', lemma: 'one' }] as never)
  await coming
  expect(state.library.selectedBookCode).toBe('ielts')

  // The task has its turn after that. Its button begins to study only from the page on which it was pressed.
  state.route = 'home'
  vi.mocked(takeUpBook).mockImplementation(async (_, code) => {
    choose(code)
    // Stands for a learner who leaves the page during the loading: the button may change the book,
    // but not pull them into studying.
    state.route = 'me'
  })
  const button = document.createElement('button')
  await studyStartCommands.find(({ on }) => on.includes('continue-learning'))?.run(button, new MouseEvent('click'))
  expect([state.library.selectedBookCode, state.route]).toEqual(['cet4', 'me'])
})

it("waits for the task's book also when it was taken up a moment earlier, and is still loading", async () => {
  const wanted: unknown[] = []
  vi.mocked(takeUpBook).mockImplementation(async (_, code, isWanted) => {
    choose(code)
    // Asked after the code has changed, as when the book is already selected but loading: the
    // task's own code has to count as wanted, not just the earlier one.
    wanted.push(isWanted?.())
  })
  await refreshTaskContext(task())
  expect(wanted).toEqual([true])
})

it('is for students, and ends with its last day', async () => {
  state.cloudProfile!.role = 'user'
  await refreshTaskContext(task())
  expect(state.ui.learningTask).toBeNull()
  expect(takeUpBook).not.toHaveBeenCalled()
  const yesterday = addStudyDays(today, -1)
  // The arrow keeps `map` from passing the index as the day. A cancelled task stays cancelled,
  // whatever its dates.
  expect([task(), task({ due_date: yesterday }), task({ status: 'cancelled' })].map(row => effectiveTaskStatus(row))).toEqual([
    'active',
    'expired',
    'cancelled',
  ])
})
