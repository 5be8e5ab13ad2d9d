/*
 * Browser tests that drive favourites practice through the study screen, from starring items to
 * answering, leaving and reopening. They act through the study run and then look at the shared
 * state, the toast and the outboxes. The line to the server is switched between good, offline and
 * silent to show what survives on the device and what reaches the account. A request made from
 * elsewhere plays the part of a second device.
 */
import { expect, it } from 'vitest'
import { id } from '../../../tests/support/ids.ts'
import { ownStudy, studyRun } from '../../core/borrowed.ts'
import { features } from '../../core/features.ts'
import { ownOutboxes, whatWaits } from '../../core/outbox.ts'
import { clearAccountState, state } from '../../core/state.ts'
import { setWebLearningHydratedOwner } from '../../core/store/persist.ts'
import { sampleBook } from '../../engine/book.fixture.ts'
import { sameItem, studyItemCacheKey } from '../../engine/items.ts'
import type { StudyItem } from '../../engine/types.ts'
import { setLibraryStatus, setStudyItems } from '../../learning/current-book.ts'
import { personalWordbooks } from '../../private_library/books.ts'
import { getPersonalWordbooks } from '../../private_library/favourite-lists.ts'
import { ann, eachWithLearner, elsewhere, openLibraryOf, setLine } from '../../private_library/library.fixture.ts'
import { flush } from '../../private_library/outbox.ts'
import { toggleFavorite } from '../../private_library/star.ts'
import { clearAccountLocalData, ready } from '../../private_library/store.ts'
import { studyPage } from '../../study/screen/screen.ts'
import { beginFavoritePractice } from './study.ts'

eachWithLearner()

const apple = { contentType: 'word' as const, contentId: id(1), word: 'apple', meaning: 'n. 苹果' }
/**
 * A phrase next to a word, so that the tests can tell whether marks go to the list of the right
 * kind.
 */
const takeOff = {
  contentType: 'phrase' as const,
  contentId: id(2),
  phraseKey: 'phr_0123456789abcdef',
  word: 'take off',
  meaning: '起飞；脱下',
}

/**
 * Used for the first visit and for later ones alike: calling it again after an exit is how the
 * tests check that a practice goes on. It needs a starred item, as it takes the first personal
 * book.
 */
async function openBook() {
  features.pages.study = studyPage
  setStudyItems([...sampleBook(30), ...sampleBook(30, 'phrase')] as StudyItem[])
  setLibraryStatus('ready')
  state.accessMode = 'auth'
  await beginFavoritePractice(personalWordbooks()[0].id)
}
const options = () => state.study.question?.options.map(studyItemCacheKey)
/**
 * Picks by meaning and not by position, as the order of options varies: true finds the option that
 * is the asked item, false the first one that isn't.
 */
const answer = (right: boolean) => {
  const { question } = state.study
  const option = question?.options.find(shown => sameItem(shown, question) === right)
  return studyRun()?.answer(studyItemCacheKey(option!), 0)
}

it('practises a book beside the own study, goes on on another device, and marks a phrase as a phrase', async () => {
  await toggleFavorite(apple)
  await toggleFavorite(takeOff)
  await openBook()
  // The phrase was starred last but is asked first.
  expect(state.study.question?.contentId).toBe(takeOff.contentId)
  answer(false)
  // The learner's own session and progress must stay empty, although an answer was just given on
  // the same screen.
  expect([state.study.phase, ownStudy().session, state.progress]).toEqual(['FEEDBACK', null, {}])
  studyRun()?.detail()
  studyRun()?.advance(0)
  // Kept to compare after both reopenings: the same options in the same order show that the
  // question was restored and not drawn anew.
  const asked = options()
  expect(state.study.question?.contentId).toBe(apple.contentId)
  // What couldn't be sent goes with the next visit.
  setLine('offline')
  answer(true)
  await expect.poll(() => document.getElementById('toast')?.textContent).toContain('练习保存失败')
  studyRun()?.exit()
  setLine('good')
  await openBook()
  expect([state.study.phase, options()]).toEqual(['ITEM_STUDY', asked])

  // Another device has nothing but the account.
  await flush()
  // Everything local goes after the flush, so what openBook finds next can have come from the
  // account alone.
  await clearAccountLocalData(ann.id)
  clearAccountState()
  openLibraryOf(ann)
  await ready()
  await getPersonalWordbooks()
  await openBook()
  expect([state.study.phase, options()]).toEqual(['ITEM_STUDY', asked])
  studyRun()?.advance(0)
  const { question } = state.study
  // Either item may be asked at this point, so the test looks up which one it is and later checks
  // the matching list of marks.
  const shown = [apple, takeOff].find(({ contentId }) => contentId === question?.contentId)!
  const master = () => studyRun()?.master?.({ ...shown, normalizedLemma: '', sourceOrder: 0 } as StudyItem, true)
  master()
  // What was learned of it before isn't here yet.
  expect([state.marks.words, state.marks.phrases]).toEqual([{}, {}])
  // Both are set before the second press: the learner's data counts as loaded for this account and
  // as fully synced. The same press that left no mark above now has to leave one.
  setWebLearningHydratedOwner(ann.id)
  state.ui.lastFullSyncAt = Date.now()
  master()
  expect(state.marks[shown === apple ? 'words' : 'phrases'][shown.contentId].isMasteredOverride).toBe(true)
  expect(state.study.question?.contentId).not.toBe(shown.contentId)
})

it('says with each press that another device has gone on', async () => {
  await toggleFavorite(apple)
  await toggleFavorite(takeOff)
  await openBook()
  await flush()
  // Written behind the page's back after the flush, so the answer that follows builds on a state
  // the account no longer has.
  await elsewhere(ann, 'PUT', `wordbooks/${personalWordbooks()[0].id}/practice`, { state: { queue: [] }, revision: 0 })
  const told = () => document.getElementById('toast')?.textContent
  answer(false)
  await expect.poll(told).toContain('练习已在其他设备更新')
  // Emptied so that the old message can't satisfy the next check; the second press has to bring
  // its own, and at once, as that check doesn't poll.
  document.getElementById('toast')!.textContent = ''
  studyRun()?.detail()
  expect(told()).toContain('练习已在其他设备更新')
})

it('goes on with what the device has while the line is silent', async () => {
  await toggleFavorite(apple)
  await toggleFavorite(takeOff)
  await openBook()
  await flush()
  answer(false)
  // The answer must be saved before the line falls silent; otherwise the test would be about
  // unsent work.
  await expect.poll(() => whatWaits()).toEqual([])
  const [asked, pressed] = [options(), performance.now()]
  openLibraryOf(ann)
  setLine('silent')
  await ready()
  await openBook()
  expect([state.study.phase, options()]).toEqual(['FEEDBACK', asked])
  studyRun()?.detail()
  studyRun()?.exit()
  // The last step is still on its way.
  await openBook()
  expect(state.study.phase).toBe('ITEM_STUDY')
  // Without replies, opening must give up waiting by itself. The bound lies below the test's limit
  // of 25 seconds, so a slow opening fails here with a clear number.
  expect(performance.now() - pressed).toBeLessThan(20_000)
}, 25_000)

it.each([
  ['goes on', false],
  ['was opened anew', true],
])('sends what was practised without a line from a page that %s', async (_what, anew) => {
  await toggleFavorite(apple)
  await toggleFavorite(takeOff)
  await openBook()
  await flush()
  const book = personalWordbooks()[0].id
  setLine('offline')
  answer(false)
  await expect.poll(() => document.getElementById('toast')?.textContent).toContain('练习保存失败')
  // Opens the library again before sending, so in this case the unsent answer must have been kept
  // outside the page's memory.
  if (anew) openLibraryOf(ann)
  await ready()
  expect(whatWaits()).toEqual(['练习进度'])
  setLine('good')
  for (const outbox of ownOutboxes) if (outbox.waits()) await outbox.send()
  expect(whatWaits()).toEqual([])
  // Read from the account itself, since an empty outbox alone doesn't show that the wrong answer
  // arrived.
  expect(await elsewhere(ann, 'GET', `wordbooks/${book}/practice`)).toMatchObject({ state: { feedback: { correct: false } } })
})
