/*
 * Runs study sessions in a page and changes the learner's progress behind them, as another device
 * or page would, then checks the open question, the counter and the answers that wait to be sent.
 * A test opens a learner, begins a session, writes progress with `learnElsewhere` and lets the
 * page take it in through `showNews`. All of them work on the one shared `state`, so each begins
 * with a freshly opened learner.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { render } from '../core/page/render.ts'
import { state } from '../core/state.ts'
import { webLearningWritesSettled } from '../core/store/persist.ts'
import { STORAGE_KEY } from '../core/store/save.ts'
import { applyAnswer } from '../engine/answer.ts'
import { completeInitialLearning } from '../engine/progress.ts'
import { createSession } from '../engine/session.ts'
import { DAY_MS } from '../engine/study-day.ts'
import { WORDS } from '../learning/current-book.ts'
import { updateContentMark } from '../learning/marks.ts'
import { isManualMastered } from '../learning/mastery.ts'
import { setProgress } from '../learning/progress.ts'
import { advanceStudyQuestion } from './advance.ts'
import { beginStudySession } from './begin.ts'
import { toggleManualMaster } from './mastery.ts'
import { reviewTaskSnapshotForSession } from './review-round.ts'
import { studyPage } from './screen/screen.ts'
import { currentStudyItem, reconcileRetainedStudyMastery } from './session.ts'
import { openLearner, reopen, tap } from './study.fixture.ts'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue()
})
// This also gives back `document.hidden`, which the last test replaces.
afterEach(() => {
  vi.restoreAllMocks()
})

/** Another device or page has answered right. */
function learnElsewhere(mode: 'new' | 'review', ids: readonly string[], now = Date.now()) {
  // Each word is answered in a throwaway session of its own. Only its progress is kept and no
  // learning event is queued, so the events counted by the tests are the answers given on this
  // page.
  for (const id of ids) {
    const progress = state.progress[`id:${id}`]
    const session = createSession({ mode, items: [{ contentType: 'word', contentId: id }], progressById: { [`word:${id}`]: progress } })
    setProgress(`id:${id}`, applyAnswer({ session, progress, firstAttemptCorrect: true, now }).progress)
  }
  // Nothing is drawn here. Until `showNews` is called the page still shows its old question, and a
  // test can tap on it.
  state.ui.studyProgressRefreshRevision += 1
}

/** The same, and a sync shows it. */
function answeredElsewhere(mode: 'new' | 'review', ids: readonly string[]) {
  learnElsewhere(mode, ids)
  showNews()
}

/**
 * The whole page is drawn when the screen has no refresh of its own or its refresh returns nothing
 * true.
 */
const showNews = () => studyPage.refresh?.() || render()

const count = () => document.querySelector('.count')?.textContent
/**
 * Null while no question is on the page, for example while the card of an answer is shown.
 */
const shown = () => document.querySelector('[data-study-phase="QUESTION"]') && state.study.question?.contentId

/**
 * Answers everything that is left and returns the ids in the order asked. A word that comes up
 * twice is in the list twice.
 */
async function studyToTheEnd() {
  const asked: string[] = []
  for (let entry = currentStudyItem(); entry; entry = currentStudyItem()) {
    asked.push(entry.contentId)
    await tap()
    advanceStudyQuestion()
  }
  return asked
}

/**
 * Words whose first learning ended a day ago are due today. Their progress has to be set before
 * the session begins, because the round is made of what is due then.
 */
async function openReview(words: number) {
  await openLearner()
  const yesterday = Date.now() - DAY_MS
  for (const { contentId } of WORDS.slice(0, words)) setProgress(`id:${contentId}`, completeInitialLearning({ contentId }, yesterday))
  await beginStudySession('review')
}

it('asks no word twice when a session comes back without what its words show', async () => {
  await openLearner()
  await beginStudySession('new')
  await tap()
  advanceStudyQuestion()
  const session = state.study.session!
  const length = session.queue.length
  // Neither the emptied pool nor the answer to word-3 may make the queue longer.
  session.contentPool = []
  showNews()
  answeredElsewhere('new', ['word-3'])
  expect(state.study.session!.queue).toHaveLength(length)
})

it('asks no word again that was reviewed on another device, and comes to the end of the round', async () => {
  await openReview(10)
  await tap()
  advanceStudyQuestion()
  const open = state.study.question
  answeredElsewhere('review', ['word-3', 'word-4', 'word-5'])
  // One answer given here and three elsewhere make 4 of 10, while the question that was open
  // stays.
  expect([state.study.question, count()]).toEqual([open, '4 / 10'])

  // While the card of an answer is shown, it stays.
  await tap()
  answeredElsewhere('review', ['word-6'])
  expect(state.study.phase).toBe('ITEM_STUDY')
  advanceStudyQuestion()
  expect(count()).toBe('6 / 10')

  // The open question was answered elsewhere.
  answeredElsewhere('review', ['word-2'])
  expect(shown()).toBe('word-7')
  // Words 0 and 1 were answered here and 2 to 6 elsewhere, so three are left. That makes 2 + 3 = 5
  // events of this page.
  expect(await studyToTheEnd()).toEqual(['word-7', 'word-8', 'word-9'])
  expect(reviewTaskSnapshotForSession(state.study.session)).toEqual({ completed: 10, total: 10 })
  expect(state.pendingSync.learningEvents).toHaveLength(5)
})

it('takes out of the round what another device had reviewed on the evening before', async () => {
  await openReview(10)
  learnElsewhere('review', ['word-3', 'word-4', 'word-5'], Date.now() - DAY_MS)
  showNews()
  // Reviews of the same day count as done in the round; those of the day before leave it, so the
  // total falls from 10 to 7.
  expect(count()).toBe('0 / 7')
  await studyToTheEnd()
  expect(reviewTaskSnapshotForSession(state.study.session)).toEqual({ completed: 7, total: 7 })
})

it("takes no answer to what was answered elsewhere, and goes on with what is left of the day's words", async () => {
  await openLearner({ dailyNew: 3 })
  await beginStudySession('new')
  // The page isn't told before the tap.
  learnElsewhere('new', ['word-0', 'word-20', 'word-21'])
  await tap()
  expect(state.pendingSync.learningEvents).toEqual([])
  // The three words begun elsewhere fill the daily target of 3, so no other word is taken up. The
  // ids are compared as sets because the six answers go to only three words.
  expect(new Set(await studyToTheEnd())).toEqual(new Set(['word-0', 'word-20', 'word-21']))
  expect([state.pendingSync.learningEvents.length, count()]).toEqual([6, '3 / 3'])
})

it('shows the next question when its word was marked as known on another device', async () => {
  await openLearner()
  await beginStudySession('new')
  updateContentMark(WORDS[0], { isMasteredOverride: true })
  reconcileRetainedStudyMastery()
  showNews()
  expect(shown()).toBe('word-1')
  await tap()
  expect(state.pendingSync.learningEvents).toHaveLength(1)
})

it('keeps a mark and its progress together when the browser dies', async () => {
  await openLearner()
  await beginStudySession('new')
  await webLearningWritesSettled()
  const copy = localStorage.getItem(STORAGE_KEY)!
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  toggleManualMaster(WORDS[0], { advanceStudy: true })
  // The writes have to be finished before the old copy is put back, or the reopened page could
  // read a database that lacks the mark.
  await webLearningWritesSettled()
  // The text storage reaches the disk later.
  localStorage.setItem(STORAGE_KEY, copy)
  await reopen()
  expect([isManualMastered(WORDS[0]), Object.keys(state.pendingSync.marks), state.pendingSync.events.length]).toEqual([
    true,
    ['word:word-0'],
    1,
  ])
  expect(currentStudyItem()?.contentId).toBe('word-1')
})
