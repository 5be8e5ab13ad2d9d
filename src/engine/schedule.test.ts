/*
 * Checks which new items a study day takes on, and which entries are due on it and in what order.
 * Progress is built from local times in September 2026 and goes through `normalizeProgress`, here
 * or within `isDue`, because the scheduler reads normalised entries. Orders are compared as
 * strings of joined keys.
 */
import { describe, expect, it } from 'vitest'
import { normalizeProgress } from './progress.ts'
import { dueRows, isDue, newItemsForStudyDay, scheduleRow } from './schedule.ts'
import type { ProgressEntry } from './types.ts'

/**
 * Months count from 0, so 8 is September, as in '2026-09-10' below.
 */
const at = (day: number, hour = 12) => new Date(2026, 8, day, hour).getTime()
const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true, masteryStage: 'consolidating' as const }
const interrupted = { firstStudied: at(1), day0Pass1Completed: true, masteryStage: 'learning' as const, schedulerSchemaVersion: 6 }

it('learns interrupted items first, then new ones as far as there is room', () => {
  const progress: Record<string, ProgressEntry> = {
    B: normalizeProgress(interrupted),
    done: normalizeProgress({ ...passed, firstStudied: at(1) }),
  }
  const ids = (target: number, ...counted: string[]) =>
    newItemsForStudyDay({
      target,
      counted: new Set(counted),
      leftOver: ['B'],
      unseen: ['A', 'C', 'D'],
      isUnseen: key => !progress[key],
    }).join('')
  // With target 3, B leaves room for A and C; once `done` counts, two places remain, for B and A.
  // With target 1, `done` fills the day and even B has to wait.
  expect([ids(3), ids(3, 'done'), ids(1), ids(1, 'done')]).toEqual(['BAC', 'doneBA', 'B', 'done'])
})

describe('an item is due', () => {
  const studied = { ...passed, firstStudied: at(9), actualReviewedAt: 0 }
  it.each([
    ['not on the day it was first studied', { ...studied, firstStudied: at(10, 5), nextDue: at(1) }, false],
    ['after its first day even without a time', studied, true],
    ['not before its time', { ...studied, nextDue: at(13) }, false],
    ['on the study day of its time, even at a later hour', { ...studied, reviewStage: 2, nextDue: at(11, 3) }, true],
    ['never without a time once it was reviewed', { ...studied, reviewStage: 2 }, false],
    ['not before it is studied', {}, false],
  ])('%s', (_name, progress, due) => {
    // Three ways to name one study day: 03:00 on the 11th still belongs to the 10th, while 04:00
    // on the 10th already does.
    expect([isDue(progress, '2026-09-10'), isDue(progress, at(10, 4)), isDue(progress, at(11, 3))]).toEqual([due, due, due])
  })

  it('in the order of days, times and places', () => {
    const due = (nextDue: number) => normalizeProgress({ ...studied, firstStudied: at(1), reviewStage: 1, nextDue })
    const progress = { A: due(at(9, 9)), B: due(at(8)), C: due(at(9, 5)), D: due(at(9, 5)), E: due(at(11)) }
    const rows = Object.entries(progress).map(([key, entry]) => ({ key, ...scheduleRow(entry) }))
    // C and D tie, so the stable sort keeps their row order; E, at noon on the 11th, lies past the
    // day's end.
    expect(
      dueRows(rows, '2026-09-10')
        .map(({ key }) => key)
        .join(''),
    ).toBe('BCDA')
  })
})
