/*
 * Checks in one table what an item's progress tells of the study day 8 March 2026. Each case gives
 * a name, the expected answer and the fields that matter to it; the entry is normalised before
 * `workOn` reads it. A study day starts at four in the morning, so 3:00 on the 8th still belongs
 * to the 7th.
 */
import { expect, it } from 'vitest'
import { type DayWork, workOn } from './day-work.ts'
import { normalizeProgress } from './progress.ts'
import type { ProgressEntry } from './types.ts'

/**
 * Months count from 0, so 2 is March.
 */
const at = (day: number, hour = 12) => new Date(2026, 2, day, hour).getTime()
const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
const known = { ...passed, firstStudied: at(1), reviewStage: 1 }

// A miss gives `tried` only when no review was done that day: with `relearningStep` 1, a last
// review on the 4th leads to `tried`, one on the 8th stays `reviewed`.
it.each<[string, DayWork | null, Partial<ProgressEntry>]>([
  ['never studied', null, {}],
  ['begun on the day', 'begun', { firstStudied: at(8), lastAttemptAt: at(9) }],
  ['begun before four in the morning', null, { firstStudied: at(8, 3), lastAttemptAt: at(8, 3) }],
  ['left over and finished', 'finished', { ...passed, firstStudied: at(7), lastAttemptAt: at(8), nextDue: at(9, 4) }],
  [
    'left over, finished and practised afterwards',
    'finished',
    { ...known, firstStudied: at(7), day0FinishedAt: at(8), lastAttemptAt: at(8, 14), actualReviewedAt: at(8, 14), nextDue: at(11) },
  ],
  ['left over and still unfinished', null, { firstStudied: at(7), lastAttemptAt: at(8), day0Pass1Completed: true }],
  ['reviewed', 'reviewed', { ...known, lastAttemptAt: at(8), actualReviewedAt: at(8), nextDue: at(11) }],
  ['missed in a review', 'tried', { ...known, lastAttemptAt: at(8), actualReviewedAt: at(4), nextDue: at(8, 4), relearningStep: 1 }],
  [
    'missed though it was not due',
    'tried',
    { ...known, lastAttemptAt: at(8), actualReviewedAt: at(4), nextDue: at(20), relearningStep: 1 },
  ],
  [
    'reviewed, and missed in practice afterwards',
    'reviewed',
    { ...known, lastAttemptAt: at(8, 14), actualReviewedAt: at(8), nextDue: at(11), relearningStep: 1 },
  ],
  ['reviewed on another day', null, { ...known, lastAttemptAt: at(7), actualReviewedAt: at(7), nextDue: at(10) }],
])('tells what an item was to a study day: %s', (_, work, progress) => {
  expect(workOn('2026-03-08')(normalizeProgress({ wordId: 'a', schedulerSchemaVersion: 6, ...progress }))).toBe(work)
})
