/*
 * Pins down how stored progress is read, moved on and compared. Partial objects go in, and
 * normalizeProgress fills the gaps before the rules for passes, mastery and new learning apply, so
 * a case names just the fields that matter to it. The clock tests work on raw local entries and
 * backend rows instead, and the last one turns a backend row into an entry. The cases share
 * nothing but fixed times and a helper for the three passes.
 */
import { describe, expect, it } from 'vitest'
import {
  completeInitialLearning,
  deriveMasteryStage,
  excludeFromNew,
  localProgressStateClock,
  manualMasterProgress,
  nextIncompletePass,
  normalizeProgress,
  remoteProgressStateClock,
} from './progress.ts'
import { officialProgressFromRemote } from './progress-rows.ts'
import { nextNaturalDay } from './study-day.ts'

/**
 * Months count from zero: noon on 10 September 2026, local time. FIRST, 1 August, lies before the
 * moment from which words had separate passes (20 August), so the two fall on different sides of
 * that rule.
 */
const NOW = new Date(2026, 8, 10, 12).getTime()
const FIRST = Date.UTC(2026, 7, 1)
const passes = (done: boolean) => ({ day0Pass1Completed: done, day0Pass2Completed: done, day0Pass3Completed: done })

describe('a stored entry', () => {
  it('is complete even when nothing was stored', () => {
    const empty = {
      contentType: 'word',
      contentId: null,
      ...passes(false),
      reviewStage: 0,
      reviewCorrectStreak: 0,
      lapseCount: 0,
      day0LapseCount: 0,
      weaknessScore: 0,
      relearningStep: 0,
      nextDue: 0,
      lastReviewed: 0,
      firstStudied: 0,
      day0FinishedAt: 0,
      lastAttemptAt: 0,
      actualReviewedAt: 0,
      schedulerSchemaVersion: 6,
      masteryStage: 'unseen',
      learningStage: 'new',
    }
    // The last object has the right names with unusable values: -3 is raised to 0, and "soon" and
    // "two" become 0 instead of NaN.
    for (const stored of [undefined, null, {}, { weaknessScore: -3, nextDue: 'soon', reviewStage: 'two' }]) {
      expect(normalizeProgress(stored, NOW)).toEqual(empty)
    }
  })

  it('is read under both spellings, the client’s own first', () => {
    const entry = normalizeProgress({
      phrase_id: 12,
      day0Pass1Completed: false,
      day0_pass1_completed: true,
      day0_pass2_completed: true,
      review_stage: '3',
      first_studied_at: '2026-09-01T00:00:00Z',
      nextReview: NOW,
    })
    // A stored false counts as an answer, so the column's true doesn't replace it for pass 1. The
    // number 12 becomes the text "12", the text "3" a number, and nextReview stands in for
    // nextDue.
    expect(entry).toMatchObject({ contentType: 'phrase', contentId: '12', reviewStage: 3, nextDue: NOW })
    expect([entry.day0Pass1Completed, entry.day0Pass2Completed, entry.firstStudied]).toEqual([false, true, Date.UTC(2026, 8, 1)])
    // The mark sets nextDue to null. Had next_due_at stayed in the entry, reading it again would
    // bring the old time back.
    expect(normalizeProgress({ ...manualMasterProgress(normalizeProgress({ next_due_at: NOW, first_studied_at: FIRST })) }).nextDue).toBe(0)
  })

  // The first row meets all the conditions for filling in the passes. Each other row breaks one:
  // the type, the schema version, or the date, as 21 August is too late.
  it.each([
    ['a word from before the passes', {}, true],
    ['a phrase', { contentType: 'phrase' }, false],
    ['a word of the present scheduler', { schedulerSchemaVersion: 6 }, false],
    ['a word first studied later', { firstStudied: Date.UTC(2026, 7, 21) }, false],
  ])('of %s has its passes taken as done or not', (_name, more, done) => {
    const stored = { firstStudied: FIRST, schedulerSchemaVersion: 3, day0Pass1Completed: true, masteryStage: 'learning' as const, ...more }
    const entry = normalizeProgress(stored, NOW)
    expect([entry.day0Pass3Completed, entry.masteryStage, entry.learningStage]).toEqual(
      done ? [true, 'consolidating', 'review'] : [false, 'learning', 'day0'],
    )
    // Reading twice changes nothing, since the first reading has raised the version to 6.
    expect(normalizeProgress(entry, NOW)).toEqual(entry)
  })

  it('with the older status "mastered" is due on the next day, unless it has a time', () => {
    const stored = { firstStudied: FIRST, schedulerSchemaVersion: 6, status: 'Mastered' }
    expect(normalizeProgress(stored, NOW)).toMatchObject({ masteryStage: 'consolidating', nextDue: nextNaturalDay(NOW) })
    expect(normalizeProgress({ ...stored, nextDue: 5 }, NOW).nextDue).toBe(5)
  })

  it('is returned itself only when it is valid and may be shared', () => {
    const entry = normalizeProgress({ wordId: 'w', firstStudied: NOW })
    expect(normalizeProgress(entry, NOW, false)).toBe(entry)
    expect(normalizeProgress(entry, NOW)).not.toBe(entry)
    // A count kept as text, a learning stage at odds with the passes, a time that is no number and
    // version 5 each force a rebuild. With firstStudied at NOW, version 5 doesn't fill in the
    // passes, so the stage stays day0.
    for (const fault of [
      { reviewStage: '1' },
      { learningStage: 'review' },
      { wordId: 'v' },
      { nextDue: 'x' },
      { schedulerSchemaVersion: 5 },
    ]) {
      expect(normalizeProgress({ ...entry, ...fault }, NOW, false)).toMatchObject({ schedulerSchemaVersion: 6, learningStage: 'day0' })
    }
  })
})

it('tells the next pass and the mastery stage', () => {
  const done = { firstStudied: FIRST, ...passes(true) }
  // The first gap counts, not the number of passes done.
  expect(nextIncompletePass({ day0Pass1Completed: true, day0Pass3Completed: true })).toBe(2)
  expect(nextIncompletePass(done)).toBe(null)
  expect(deriveMasteryStage({ ...done, reviewStage: 5 })).toBe('mastered')
  expect(deriveMasteryStage({ ...done, reviewStage: 5, lastResult: 'wrong' })).toBe('consolidating')
  // Relearning is checked before the review stage, so even stage 5 doesn't help.
  expect(deriveMasteryStage({ ...done, reviewStage: 5, relearningStep: 1 })).toBe('learning')
})

it('marks an item as known: at least stage 4 when it was studied, unseen otherwise', () => {
  const studied = {
    firstStudied: FIRST,
    ...passes(true),
    masteryStage: 'consolidating' as const,
    reviewStage: 2,
    nextDue: NOW,
    weaknessScore: 5,
  }
  // Stage 2 is raised to 4, while a stage already above 4, such as 6 below, is kept.
  expect(manualMasterProgress(studied, NOW)).toMatchObject({ masteryStage: 'mastered', reviewStage: 4, nextDue: null, weaknessScore: 0 })
  expect(manualMasterProgress({ ...studied, reviewStage: 6 }, NOW).reviewStage).toBe(6)
  expect(manualMasterProgress({}, NOW)).toMatchObject({ masteryStage: 'unseen', status: 'unknown', firstStudied: null, ...passes(false) })
})

it('completes the first day at once', () => {
  const entry = completeInitialLearning({ contentId: 'w' }, NOW)
  expect(entry).toMatchObject({
    ...passes(true),
    firstStudied: NOW,
    masteryStage: 'consolidating',
    status: 'fuzzy',
    nextDue: nextNaturalDay(NOW),
  })
  // With the passes done the second call returns early, so the later time leaves no trace.
  expect(completeInitialLearning(entry, NOW + 1)).toEqual(entry)
})

it('compares copies by the client’s clock, never by the backend’s', () => {
  // The latest clock wins: 9 seconds are 9000 ms, against 0 and 5.
  expect(localProgressStateClock({ clientStateUpdatedAt: 0, updated_at: '1970-01-01T00:00:09Z', lastAttemptAt: 5 })).toBe(9000)
  expect(localProgressStateClock(null)).toBe(0)
  const row = { client_state_updated_at: null, actual_reviewed_at: null, last_reviewed_at: 7, updated_at: 99 }
  // The column is there, though null, so updated_at is passed over and the review time 7 counts. A
  // row without the column falls back on updated_at, unless the last argument forbids it.
  expect(remoteProgressStateClock(row)).toBe(7)
  expect(remoteProgressStateClock({ client_state_updated_at: null, updated_at: 99 }, 3)).toBe(3)
  expect(remoteProgressStateClock({ updated_at: 99, last_reviewed_at: 7 })).toBe(99)
  expect(remoteProgressStateClock({ updated_at: 99, last_reviewed_at: 7 }, 0, false)).toBe(7)
})

it('keeps studied items out of new learning, but not an unfinished first day', () => {
  // FIRST wouldn't do here: without a schema version, a word from that time has its passes taken
  // as done.
  const unfinished = { firstStudied: NOW, masteryStage: 'learning' as const }
  expect(excludeFromNew(unfinished, { enabled: true, keepUnfinished: true })).toBe(false)
  expect(excludeFromNew(unfinished, { enabled: true })).toBe(true)
  expect(excludeFromNew(unfinished, { enabled: false })).toBe(false)
  expect(excludeFromNew({}, { enabled: true })).toBe(false)
})

it.each([
  ['that was wrong', 'wrong', 1],
  ['that another device has begun to repeat', 'correct', 2],
])('knows when a review was given %s, also when its word has changed since', (_what, last_result, relearning_step) => {
  const [reviewed, wrong, changed] = ['2026-03-30T10:00:00Z', '2026-03-31T10:00:00Z', '2026-04-01T10:00:00Z']
  const row = { last_result, relearning_step, review_stage: 0, last_reviewed_at: reviewed, last_weak_event_at: wrong }
  // The row has no time of the last attempt. The weak event of 31 March supplies it, not the older
  // review or the later change of the word.
  expect(officialProgressFromRemote('word', 'a', row, null, Date.parse(changed)).lastAttemptAt).toBe(Date.parse(wrong))
})
