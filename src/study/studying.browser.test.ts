import { afterEach, expect, it, vi } from 'vitest'
import { state } from '../core/state.ts'
import { day0Passed } from '../engine/progress.ts'
import { DAY_MS } from '../engine/study-day.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { allDueProgressEntries } from '../learning/lists.ts'
import { advanceStudyQuestion, enterItemStudy } from './advance.ts'
import { beginStudySession } from './begin.ts'
import { currentStudyItem, reviewTaskSnapshotForSession } from './session.ts'
import { openLearner, tap } from './study.fixture.ts'
import { todayTaskMetrics } from './today.ts'

afterEach(() => {
  vi.restoreAllMocks()
})

/** Answers until the session ends. `wrong`: the item's first question is answered wrongly. */
async function studyThrough(wrong = '') {
  const asked: string[] = []
  for (let entry = currentStudyItem(); entry; entry = currentStudyItem()) {
    const right = entry.contentId !== wrong || asked.includes(wrong)
    asked.push(entry.contentId)
    await tap(right)
    if (!right) {
      expect(state.study.phase).toBe('FEEDBACK')
      enterItemStudy()
    }
    expect(state.study.phase).toBe('ITEM_STUDY')
    advanceStudyQuestion()
  }
  return asked
}

it("teaches the day's new words in three passes, and reviews them on the next day", async () => {
  await openLearner({ dailyNew: 3 })
  await beginStudySession('new')
  expect(state.route).toBe('study')
  const asked = await studyThrough('word-1')
  expect(asked).toHaveLength(10)
  expect(new Set(asked)).toEqual(new Set(['word-0', 'word-1', 'word-2']))
  expect(Object.values(state.progress).filter(day0Passed)).toHaveLength(3)
  expect(dailyRecord()).toMatchObject({ newLearned: 3, totalActions: 10, correctAnswers: 9, wrongAnswers: 1, reviewActions: 0 })
  expect(state.pendingSync.learningEvents).toHaveLength(10)
  expect(todayTaskMetrics()).toMatchObject({ complete: true, remainingNew: 0, newCount: 3, due: 0 })

  const tomorrow = Date.now() + DAY_MS
  vi.spyOn(Date, 'now').mockImplementation(() => tomorrow)
  await beginStudySession('review')
  expect(allDueProgressEntries()).toHaveLength(3)
  expect(reviewTaskSnapshotForSession(state.study.session)).toMatchObject({ completed: 0, total: 3 })
  expect(await studyThrough('word-2')).toHaveLength(5)
  expect(reviewTaskSnapshotForSession(state.study.session)).toMatchObject({ completed: 3, total: 3 })
  expect(dailyRecord()).toMatchObject({ newLearned: 0, reviewActions: 3, totalActions: 5, wrongAnswers: 1 })
})
