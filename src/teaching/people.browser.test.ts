/*
 * Follows one student from the reading of the page to the names that home shows. The cloud calls
 * get fixed answers, while `preload`, `askedBeside` and the learning state behind them run as they
 * are. The steps build on each other: `preload` fills the view that `askedBeside` looks into, and
 * later steps change only the book in study and the progress.
 */
import { expect, test, vi } from 'vitest'
import { getProfilesByIds } from '../cloud/people.ts'
import { learningTask } from '../cloud/rows.ts'
import { getMyDictationAssignments } from '../cloud/teaching/dictations.ts'
import { getLearningTasksForStudent } from '../cloud/teaching/tasks.ts'
import { getUserWordbooks, type UserWordbook, type WordbookAssignment } from '../cloud/wordbooks.ts'
import { state } from '../core/state.ts'
import { completeInitialLearning, normalizeProgress } from '../engine/progress.ts'
import { setBooks, userWordbookCode } from '../learning/current-book.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { setProgress } from '../learning/progress.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { openLearner } from '../study/study.fixture.ts'
import { askedBeside, preload } from './people.ts'

// With `spy`, a module keeps its real functions, and only those given an answer below are
// replaced.
vi.mock('../cloud/people.ts', { spy: true })
vi.mock('../cloud/teaching/dictations.ts', { spy: true })
vi.mock('../cloud/teaching/tasks.ts', { spy: true })
vi.mock('../cloud/wordbooks.ts', { spy: true })

test('a task that 任务 hears of first is the one that the student goes on with, and home names what is asked beside', async () => {
  await openLearner()
  // `preload` reads nothing for a plain user, so the role has to be set first.
  state.cloudProfile!.role = 'student'
  const day = currentStudyDay()
  vi.mocked(getLearningTasksForStudent).mockResolvedValue([
    { ...learningTask, id: 'given', book_id: 'id-cet4', status: 'active', start_date: day, due_date: day },
  ])
  vi.mocked(getMyDictationAssignments).mockResolvedValue([])
  // `readStudent` throws unless every assignment belongs to the account it reads for, so the
  // student's id matters here.
  const given = (title: string, status: WordbookAssignment['status']) =>
    ({ id: title, title, assignment: { student_id: 'ann', status, start_date: day, due_date: null } }) as UserWordbook
  vi.mocked(getUserWordbooks).mockResolvedValue([given('第二单元', 'active'), given('第一单元', 'completed')])
  // `askedBeside` finds the name of a task's book in this list; without it the task would have no
  // name.
  setBooks([{ id: 'id-cet4', code: 'cet4', name: '四级' }] as unknown as Parameters<typeof setBooks>[0])
  state.library.selectedBookCode = 'ielts'
  vi.mocked(getProfilesByIds).mockResolvedValue([])
  await preload()
  expect(state.ui.learningTask?.id).toBe('given')
  // Word books come before the task's book, and the completed one is left out.
  expect(askedBeside()).toEqual(['第二单元', '四级'])
  // Now the task's own book is the one in study, so it is no longer something beside.
  state.library.selectedBookCode = 'cet4'
  expect(askedBeside()).toEqual(['第二单元'])
  // Once its words of today are done, it isn't asked any more.
  dailyRecord().chosen = { [userWordbookCode('第二单元')]: ['word:w'] }
  // Having met the word isn't enough: the word book goes only once the initial learning is
  // complete.
  setProgress('id:w', normalizeProgress({ wordId: 'w', firstStudied: Date.now() }))
  expect(askedBeside()).toEqual(['第二单元'])
  setProgress('id:w', completeInitialLearning(state.progress['id:w'], Date.now()))
  expect(askedBeside()).toEqual([])
})
