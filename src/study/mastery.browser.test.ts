/*
 * Marks words as mastered by hand and undoes it, checking progress, unsent changes and the running
 * session. Tests put entries or a whole session straight into the shared `state`, call the toggle
 * or the session's reconciling step, and read the same `state` again. Undoing has to bring back
 * earlier progress without overwriting newer learning, and a session has to lose marked items
 * while its cursor and task counts stay consistent.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { type AppStudySession, state } from '../core/state.ts'
import { normalizeProgress } from '../engine/progress.ts'
import type { ContentMark, StudyItem, StudyQueueItem } from '../engine/types.ts'
import { WORDS } from '../learning/current-book.ts'
import { setProgress, stageOf } from '../learning/progress.ts'
import { beginStudySession } from './begin.ts'
import { toggleManualMaster } from './mastery.ts'
import { currentStudyItem, reconcileStudySessionMastery } from './session.ts'
import { openLearner } from './study.fixture.ts'

afterEach(() => {
  vi.restoreAllMocks()
})

/**
 * Spread into entries that are past their first learning; together with a review stage of 1 or 3
 * they are expected to come back as `consolidating`.
 */
const PASSED = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }

it('gives back what the learner had achieved when the mark is undone', async () => {
  await openLearner()
  const [item] = WORDS
  const key = `id:${item.contentId}`
  const before = normalizeProgress({
    ...PASSED,
    contentId: item.contentId,
    firstStudied: 1000,
    reviewStage: 1,
    nextDue: 9000,
    weaknessScore: 4,
  })
  setProgress(key, before)
  expect(toggleManualMaster(item, { desiredActive: true })).toBe(true)
  // `desiredActive` sets the mark instead of flipping it, so a repeated call still returns true
  // and records no second event.
  expect(toggleManualMaster(item, { desiredActive: true })).toBe(true)
  expect(state.progress[key]).toMatchObject({ masteryStage: 'mastered', nextDue: null, weaknessScore: 0 })
  expect(toggleManualMaster(item)).toBe(false)
  expect(state.progress[key]).toMatchObject({ reviewStage: 1, nextDue: 9000, weaknessScore: 4, masteryStage: 'consolidating' })
  // The old values return, but the clock doesn't: undoing is a new change with a time of its own.
  expect(state.progress[key].updatedAt).toBeGreaterThan(9000)
  // Three calls leave two events, one for the mark and one for its removal.
  expect(state.pendingSync.events.map(({ to_status, metadata }) => [to_status, metadata.active])).toEqual([
    ['mastered', true],
    ['unknown', false],
  ])
  expect(Object.keys(state.pendingSync.marks)).toEqual([`word:${item.contentId}`])
})

it('keeps what another device has learned of an own entry when the mark is undone', async () => {
  await openLearner()
  const item = { contentId: 'U', userEntryId: 'U', contentType: 'unmatched', word: 'apple' } as StudyItem
  const entry = (reviewStage: number) => normalizeProgress({ ...item, ...PASSED, firstStudied: 1000, reviewStage, nextDue: 9000 })
  setProgress('unmatched:U', entry(1))
  toggleManualMaster(item)
  // Stands for progress that arrives while the mark is on. Undoing must keep this stage 3 and not
  // put back the stage 1 from before the mark.
  setProgress('unmatched:U', entry(3))
  toggleManualMaster(item)
  expect(state.progress['unmatched:U']).toMatchObject({ reviewStage: 3, nextDue: 9000, masteryStage: 'consolidating' })
})

it('marks the official word that a user entry has become, and keeps the pointer to it', async () => {
  await openLearner()
  // The user entry holds no progress of its own, only a pointer to the official word `W`.
  const alias = { mergedAt: 5, mergedToWordId: 'W' }
  Object.assign(state.progress, { 'unmatched:U': alias, 'id:W': normalizeProgress({ contentId: 'W', firstStudied: 1000 }) })
  const item = { contentId: 'U', userEntryId: 'U', contentType: 'unmatched', word: 'apple' } as StudyItem
  toggleManualMaster(item)
  // Compared by identity: the pointer must not be replaced by a progress entry, or the way to `W`
  // would be lost.
  expect(state.progress['unmatched:U']).toBe(alias)
  expect(state.progress['id:W']).toMatchObject({ contentType: 'word', contentId: 'W', masteryStage: 'mastered' })
  // The stage is found through the pointer, and only the official word's progress waits to be
  // sent.
  expect([stageOf(item), Object.keys(state.pendingSync.progress)]).toEqual(['mastered', ['id:W']])
})

it('goes on to the next item when the one on the screen is marked', async () => {
  await openLearner({ dailyNew: 3 })
  await beginStudySession('new')
  // Remembered before the toggle, because afterwards the current item is another one.
  const first = currentStudyItem()?.contentId
  const item = WORDS.find(({ contentId }) => contentId === first)
  toggleManualMaster(item, { advanceStudy: true })
  expect(currentStudyItem()?.contentId).not.toBe(first)
  expect(state.study).toMatchObject({ phase: 'QUESTION', feedback: null, previous: { contentId: first } })
  // The marked word is gone from the whole queue, not merely passed over, so it can't come up
  // again.
  expect(state.study.session?.queue.some(({ contentId }) => contentId === first)).toBe(false)
})

it('takes marked items out of a running review, but not from under its feedback', async () => {
  await openLearner()
  // The second argument tells a repeat from the first showing: both have content `c`, but only the
  // repeat has the item id `again`.
  const entry = (id: string, itemId = id) => ({ itemId, contentType: 'word', contentId: id }) as StudyQueueItem
  const keys = ['a', 'b', 'c', 'd'].map(id => `word:${id}`)
  const session = {
    mode: 'review',
    queue: [entry('a'), entry('b'), entry('c'), entry('d'), entry('c', 'again')],
    cursor: 2,
    taskItemIds: keys,
    completedTaskItemIds: [],
    reviewTaskTarget: 4,
    reviewTaskCompletedCount: 1,
    reviewTaskCompletedIds: ['word:a'],
    pendingAdvance: true,
  } as unknown as AppStudySession
  Object.assign(state.study, { session, phase: 'FEEDBACK', feedback: { correct: true } })
  for (const id of ['a', 'b', 'c']) state.marks.words[id] = { isMasteredOverride: true } as ContentMark

  expect(reconcileStudySessionMastery()).toBe(true)
  // With the cursor at the first `c`, marked `a` and `b` before it and the repeat after it go.
  // That `c` stays because its feedback is on the screen, and the cursor moves from 2 to 0 to keep
  // pointing at it.
  expect(session.queue.map(({ itemId }) => itemId)).toEqual(['c', 'd'])
  // The target falls from 4 to 3: `b` leaves the task, while `a` still counts as completed and `c`
  // is still shown.
  expect(session).toMatchObject({ cursor: 0, pendingAdvance: true, reviewTaskTarget: 3, reviewTaskCompletedIds: ['word:a'] })
  expect(reconcileStudySessionMastery()).toBe(false)
  // Now the shown item may go too. `d` takes its place at cursor 0, the feedback is cleared, and
  // completed `a` with open `d` make a target of 2.
  expect(reconcileStudySessionMastery(state.study, { dropCurrent: true })).toBe(true)
  expect(session.queue.map(({ itemId }) => itemId)).toEqual(['d'])
  expect(session).toMatchObject({ cursor: 0, pendingAdvance: false, reviewTaskTarget: 2 })
  expect(state.study).toMatchObject({ phase: 'QUESTION', feedback: null })
})
