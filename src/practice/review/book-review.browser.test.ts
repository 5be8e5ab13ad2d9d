/*
 * Runs book reviews on a real page against the backend, with a fresh account for each test. Tests
 * put a book on the page with openDevice, begin a round with beginBookReviewStudy, answer with
 * tap, and read the result from the count in the toolbar and the word in the heading. What the
 * page shows can come from three places: the round in memory, the rows in the browser's database
 * and the backend. The tests cut one or two of these off, by setLine, a cleared store or a moved
 * clock, to prove that the rest still holds the answers.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { type Account, makeAccount } from '../../../tests/support/accounts.ts'
import { doors } from '../../app/rooms.ts'
import { signInAs } from '../../cloud/cloud.fixture.ts'
import { getWordbookEntries } from '../../cloud/content.ts'
import { upsertLearningEvents } from '../../cloud/learning/events.ts'
import { submitBookReviewAnswers } from '../../cloud/learning/training.ts'
import { ownStudy, studyRun } from '../../core/borrowed.ts'
import { features } from '../../core/features.ts'
import { ownOutboxes } from '../../core/outbox.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../../core/state.ts'
import { setWebLearningHydratedOwner } from '../../core/store/persist.ts'
import { applyAnswer } from '../../engine/answer.ts'
import { sampleBook } from '../../engine/book.fixture.ts'
import { sameItem, studyItemCacheKey } from '../../engine/items.ts'
import { normalizeProgress } from '../../engine/progress.ts'
import { createSession } from '../../engine/session.ts'
import { setLibraryStatus, setStudyItems, WORDS } from '../../learning/current-book.ts'
import { progressStateKey, setProgress } from '../../learning/progress.ts'
import { wordStudyItemFromRow } from '../../learning/study-items.ts'
import { setLine } from '../../private_library/library.fixture.ts'
import { hydrateLocalLearningState } from '../../study/local-state.ts'
import { studyPage } from '../../study/screen/screen.ts'
import { tap } from '../../study/study.fixture.ts'
import { round } from './book-review.ts'
import { beginBookReviewStudy, followOtherDevices } from './book-review-study.ts'
import { clearRounds } from './round-store.ts'

let ann: Account
/**
 * Runs of white space become one blank, so that a text spread over several elements compares as '0
 * / 4'. Gives undefined when nothing matches the selector.
 */
const text = (selector: string) => document.querySelector(selector)?.textContent?.replace(/\s+/g, ' ').trim()
const counted = () => text('.study-toolbar .count')

/** The page on a device, with a book whose every word has been learnt. `knows`: it has been used before. */
async function openDevice(words: number, { knows = false, book = sampleBook(words) } = {}) {
  // With the stored rounds and answers gone, the page stands for a second device: what it then
  // shows of earlier answers must come from the backend.
  if (!knows) await clearRounds(ann.id)
  clearAccountState()
  openTestPage({ study: studyPage })
  // A study day may begin meanwhile.
  Object.assign(features, { doors, profileRefresh: { async refreshCloudProfileIfNeeded() {} } })
  Object.assign(state, { cloudProfile: { id: ann.id, role: 'user' } as CloudProfile, cloudOwnerId: ann.id, accessMode: 'auth' })
  setWebLearningHydratedOwner(null)
  await hydrateLocalLearningState()
  state.ui.lastFullSyncAt = Date.now()
  setStudyItems(book)
  setLibraryStatus('ready')
  // WORDS is read only after setStudyItems, so these are the words of this book. All three passes
  // of the first day are marked as done for each of them.
  for (const item of WORDS) {
    const { contentType, contentId } = item
    const passes = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
    setProgress(progressStateKey(item), normalizeProgress({ contentType, contentId, firstStudied: 1, ...passes }))
  }
}
const send = async () => {
  for (const outbox of ownOutboxes) if (outbox.waits()) await outbox.send()
}

beforeEach(async () => {
  // Rows in the round store are keyed by account, so a new account also keeps the tests apart
  // there.
  ann = await makeAccount()
  signInAs(ann)
})
afterEach(() => {
  // A test may end offline or with a moved clock. Without this the next one would have to make its
  // account in that condition.
  setLine('good')
  clearAccountState()
  vi.restoreAllMocks()
})

it('keeps every answer of a large book: offline, with a slow clock, on two devices', async () => {
  await openDevice(5000)
  await beginBookReviewStudy()
  expect(counted()).toBe('0 / 5000')
  // The review runs beside the learner's own study, which still has no session.
  expect(ownStudy().session).toBeNull()

  // The value is worked out once, so the clock is an hour behind and also stands still. The start
  // of the round comes from the backend, so each answer is given at a reading that lies before it.
  const slow = vi.spyOn(Date, 'now').mockReturnValue(Date.now() - 3_600_000)
  setLine('offline')
  const [first, second] = WORDS
  await tap(false)
  expect(text('[data-study-phase]')).toContain(first.word)
  // The first word comes again at the end.
  studyRun()?.detail()
  studyRun()?.advance(0)
  expect(text('h1')).toBe(second.word)
  // Ten answers make 9 here: the words after the first are passed with one right answer each,
  // while the first, answered wrongly, stays open.
  for (let answers = 0; answers < 9; answers++) await tap()
  expect(counted()).toBe('9 / 5000')

  // The page is closed and opened again, still offline.
  await openDevice(5000, { knows: true })
  // Offline this can only be the stored round, as it was when it was received, with the ten stored
  // answers counted into it again.
  await beginBookReviewStudy()
  expect([counted(), text('h1')]).toEqual(['9 / 5000', first.word])
  slow.mockRestore()
  setLine('good')
  await send()
  expect(ownOutboxes.some(outbox => outbox.waits())).toBe(false)

  // The store is emptied this time, so the 9 passed words and the open first one have to come from
  // the backend.
  await openDevice(5000)
  await beginBookReviewStudy()
  expect([counted(), text('h1')]).toEqual(['9 / 5000', first.word])
  // After the mistake it takes three right answers.
  await tap()
  expect(counted()).toBe('9 / 5000')
})

it('keeps the answers to a book while another one is reviewed', async () => {
  await openDevice(4)
  await beginBookReviewStudy()
  await tap()
  await send()
  // The answer is sent by now, but the stored round of the first book was written before it.
  // Opening the other book must not drop that answer from the device, or the first book would show
  // 0 / 4 when it is opened offline.
  const [first, second] = [state.library.selectedBookCode, 'other']
  state.library.selectedBookCode = second
  await beginBookReviewStudy()
  expect(counted()).toBe('0 / 4')
  setLine('offline')
  state.library.selectedBookCode = first
  await beginBookReviewStudy()
  expect(counted()).toBe('1 / 4')
})

it('stays away when its learner goes home while an answer is stored', async () => {
  await openDevice(4)
  await beginBookReviewStudy()
  // Not awaited, so that the learner leaves while the answer is still on its way to the store. The
  // late answer must not bring the run back, yet it has to count in the next one.
  const stored = tap()
  studyRun()?.exit()
  await stored
  expect(studyRun()).toBeNull()
  await beginBookReviewStudy()
  expect(counted()).toBe('1 / 4')
})

it('goes on with its book when another device has chosen a new one', async () => {
  await openDevice(4)
  await beginBookReviewStudy()
  await tap()
  // The new book has 6 words. A run that took it up would show a total of 6 instead of going on
  // from 1 / 4 to 2 / 4.
  state.library.selectedBookCode = 'new'
  setStudyItems(sampleBook(6))
  await followOtherDevices()
  await tap()
  expect(counted()).toBe('2 / 4')
})

it('leaves out the word on the page when another device has passed it', async () => {
  await openDevice(4)
  await beginBookReviewStudy()
  const [first, second] = WORDS
  const answer = { event_id: crypto.randomUUID(), round_id: round!.id, content_key: studyItemCacheKey(first), correct: true }
  // Goes straight to the backend and past answerInRound, so this page has no trace of the answer
  // until it asks.
  await submitBookReviewAnswers([{ ...answer, occurred_at: new Date().toISOString() }])
  // openRound takes a round read less than 60 seconds ago as fresh and doesn't ask again. Two
  // minutes later it does.
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 120_000)
  // Nobody waits long for the backend: it may answer only the next time.
  await expect.poll(() => followOtherDevices().then(() => [text('h1'), counted()])).toEqual([second.word, '1 / 4'])
})

it('counts what was reviewed beside the round, also when it is opened again at once', async () => {
  // Rows of a wordbook that the backend has, because the ordinary review below is stored there
  // under the word's own id.
  const rows = (await getWordbookEntries({ code: 'zhongkao' })).slice(0, 4)
  await openDevice(4, { book: rows.map(wordStudyItemFromRow) })
  await beginBookReviewStudy()
  expect(counted()).toBe('0 / 4')
  studyRun()?.exit()
  const [word] = WORDS
  const answered = createSession({ mode: 'review', items: [word], sessionId: 's' })
  const progress = state.progress[progressStateKey(word)]
  const options = { firstAttemptCorrect: true, firstClickedOptionId: word.contentId, eventId: crypto.randomUUID(), userId: ann.id }
  const answer = applyAnswer({ session: answered, progress, ...options })
  // isFresh compares the last attempt at each word with the time when the round was read. This
  // progress is what lets a round be read anew before its 60 seconds are over.
  setProgress(progressStateKey(word), answer.progress)
  // Sent directly instead of waiting in state.pendingSync, where takeReviews would find it. The 1
  // / 4 therefore has to come from the backend.
  await upsertLearningEvents([{ ...answer.event, book_id: null }])
  // Nobody waits long for the backend: it may answer after the page is open.
  await expect.poll(() => beginBookReviewStudy().then(counted)).toBe('1 / 4')
})

it('shows other options when one could be right as well', async () => {
  await openDevice(12)
  await beginBookReviewStudy()
  const { session, question } = state.study
  const shown = () => [...document.querySelectorAll<HTMLElement>('[data-study-option]')].map(({ dataset }) => dataset.studyOption)
  const [target] = WORDS
  const wrong = question!.options.find(option => !sameItem(option, question!))!
  // One wrong option now has the meaning of the asked word, so choosing it could not be held
  // against the learner. The page must keep the word, pass nothing and replace that option.
  session!.contentPool = WORDS.map(item => (sameItem(item, wrong) ? { ...item, meaning: target.meaning } : item))
  await tap(false)
  expect([text('h1'), counted()]).toEqual([target.word, '0 / 12'])
  expect(shown()).toEqual(state.study.question!.options.map(studyItemCacheKey))
  expect(shown()).not.toContain(studyItemCacheKey(wrong))
})

it('ends when every word and the only phrase are passed, and begins again', async () => {
  await openDevice(4, { book: [...sampleBook(3), ...sampleBook(1, 'phrase')] })
  await beginBookReviewStudy()
  await tap(false)
  studyRun()?.detail()
  studyRun()?.advance(0)
  // Six right answers are needed: one for each of the three other items, and three for the word
  // that was missed.
  for (let answers = 0; answers < 6; answers++) {
    await tap()
    expect(text('#announcement')).toBe('答对了')
  }
  expect(text('.completion')).toContain('全书复习完成 本轮通过 4 / 4 再复习一轮')
  // The argument asks for a new round. Without it the finished one would be opened again with its
  // 4 passed items.
  await beginBookReviewStudy(true)
  expect(counted()).toBe('0 / 4')
})
