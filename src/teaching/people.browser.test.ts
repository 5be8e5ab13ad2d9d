import { expect, test, vi } from 'vitest'
import { getProfilesByIds } from '../cloud/people.ts'
import { learningTask } from '../cloud/rows.ts'
import { getMyDictationAssignments } from '../cloud/teaching/dictations.ts'
import { getLearningTasksForStudent } from '../cloud/teaching/tasks.ts'
import { getUserWordbooks } from '../cloud/wordbooks.ts'
import { state } from '../core/state.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { openLearner } from '../study/study.fixture.ts'
import { preload } from './people.ts'

vi.mock('../cloud/people.ts', { spy: true })
vi.mock('../cloud/teaching/dictations.ts', { spy: true })
vi.mock('../cloud/teaching/tasks.ts', { spy: true })
vi.mock('../cloud/wordbooks.ts', { spy: true })

test('a task that 任务 hears of first is the one that the student goes on with', async () => {
  await openLearner()
  state.cloudProfile!.role = 'student'
  const day = currentStudyDay()
  vi.mocked(getLearningTasksForStudent).mockResolvedValue([
    { ...learningTask, id: 'given', status: 'active', start_date: day, due_date: day },
  ])
  vi.mocked(getMyDictationAssignments).mockResolvedValue([])
  vi.mocked(getUserWordbooks).mockResolvedValue([])
  vi.mocked(getProfilesByIds).mockResolvedValue([])
  await preload()
  expect(state.ui.learningTask?.id).toBe('given')
})
