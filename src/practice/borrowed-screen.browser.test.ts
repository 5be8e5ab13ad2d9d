/*
 * Checks that whoever borrows the study screen gives it back unchanged. A test opens a fresh
 * learner, puts their own study into a known state, notes what it showed, lets a borrower run,
 * leaves, and studies again to compare. The borrowers, such as a book review, favourites,
 * coaching, a class or a single looked-up word, come from one table of steps and expected text.
 * Everything works on the shared account state and the real page, so the steps have to run one
 * after another, and the order of setup matters.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { makeAccount } from '../../tests/support/accounts.ts'
import { doors } from '../app/rooms.ts'
import { studyRun } from '../core/borrowed.ts'
import { features } from '../core/features.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { clearAccountState, state } from '../core/state.ts'
import { setWebLearningHydratedOwner } from '../core/store/persist.ts'
import { sampleBook } from '../engine/book.fixture.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { completeInitialLearning } from '../engine/progress.ts'
import { DAY_MS } from '../engine/study-day.ts'
import type { StudyItem } from '../engine/types.ts'
import { setLibraryStatus, setStudyItems, WORDS } from '../learning/current-book.ts'
import { dropStudySession } from '../learning/drop-session.ts'
import { rememberStudyItem } from '../learning/item-cache.ts'
import { setProgress } from '../learning/progress.ts'
import { personalWordbooks } from '../private_library/books.ts'
import { openLibraryOf } from '../private_library/library.fixture.ts'
import { toggleFavorite } from '../private_library/star.ts'
import { ready } from '../private_library/store.ts'
import { advanceStudyQuestion } from '../study/advance.ts'
import { beginStudySession } from '../study/begin.ts'
import { hydrateLocalLearningState } from '../study/local-state.ts'
import { toggleManualMaster } from '../study/mastery.ts'
import { openQuickStudy } from '../study/preview.ts'
import { studyPage } from '../study/screen/screen.ts'
import { currentStudyItem } from '../study/session.ts'
import { tap } from '../study/study.fixture.ts'
import { beginDemonstration } from './coaching/demonstration.ts'
import { beginCoaching } from './coaching/run.ts'
import { startPractice } from './favourites/practice.ts'
import { beginFavoritePractice } from './favourites/study.ts'
import { beginBookReviewStudy } from './review/book-review-study.ts'

beforeEach(() => {
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => {
  clearAccountState()
  vi.restoreAllMocks()
})

const text = (selector: string) => document.querySelector(selector)?.textContent?.replace(/\s+/g, ' ').trim()
const notice = () => text('#toast')
/**
 * Ten words, with prefixed ids that keep them apart from the four words of the book in study.
 */
const DUE = sampleBook(30)
  .slice(20)
  .map(item => ({ ...item, contentId: `due-${item.contentId}` }))
const yesterday = () => Date.now() - DAY_MS

/** A learner whose words of an earlier book are due. The book in study is new to them, or learnt. */
async function openLearner(learnt: boolean) {
  // One test opens several learners in turn, so clearing after each test is not enough.
  clearAccountState()
  openTestPage({ study: studyPage })
  Object.assign(features, { doors, profileRefresh: { async refreshCloudProfileIfNeeded() {} } })
  const ann = await makeAccount()
  openLibraryOf(ann)
  Object.assign(state, { cloudOwnerId: ann.id, accessMode: 'auth' })
  await ready()
  setWebLearningHydratedOwner(null)
  await hydrateLocalLearningState()
  state.ui.lastFullSyncAt = Date.now()
  state.settings.dailyNew = 2
  setStudyItems(sampleBook(4))
  setLibraryStatus('ready')
  // These words are not in the current book, so the items themselves are put into the cache beside
  // their progress.
  for (const item of DUE) {
    rememberStudyItem(item)
    setProgress(`id:${item.contentId}`, completeInitialLearning(item, yesterday()))
  }
  if (!learnt) return
  for (const item of WORDS) {
    // The later nextDue replaces the one that initial learning gives. Nine days ahead, the learnt
    // book stays out of the daily review, which leaves the DUE words for it.
    setProgress(`id:${item.contentId}`, { ...completeInitialLearning(item, yesterday()), nextDue: Date.now() + 9 * DAY_MS })
  }
}

/** Goes through what the screen asks, whoever asks it. */
async function answerAll() {
  // Ends when the session has no current item. The wait holds back the next step while a borrowed
  // run is saving; the learner's own study has no run, so it passes at once. Advancing is skipped
  // where a question is already up.
  while (currentStudyItem()) {
    await tap()
    await vi.waitFor(() => expect(state.study.phase === 'QUESTION' || !studyRun()?.saving).toBe(true))
    if (state.study.phase !== 'QUESTION') advanceStudyQuestion()
  }
}

type Mode = 'new' | 'review'
/**
 * What the own study is when the screen is borrowed: open at a question, without a session, or
 * answered to the end.
 */
const OWN = ['a question', 'nothing', 'a finished day'] as const

/** What the learner is asked next, and how far they are. */
async function study(mode: Mode) {
  await beginStudySession(mode)
  const shown = [text('h1'), text('.study-toolbar .count')]
  return { shown, question: state.study.question }
}

async function makeOwn(own: (typeof OWN)[number], mode: Mode) {
  await study(mode)
  if (own === 'a finished day') await answerAll()
  // Studying again after the answers gives the view that must come back later. For 'nothing' it is
  // noted before the session is dropped, so a newly built session has to show the same.
  const before = await study(mode)
  navigateTo('home')
  if (own === 'nothing') dropStudySession()
  return before
}

const favourites = () => personalWordbooks()[0].id
const keep = async (words: number) => {
  // Words 30 and up with random ids, so no favourite shares an id with the book or with the due
  // words.
  for (const item of sampleBook(40).slice(30, 30 + words)) await toggleFavorite({ ...item, contentId: crypto.randomUUID() })
}
const demonstrate = (items: readonly StudyItem[]) => beginDemonstration({ items, pool: WORDS, bookName: '雅思' })
function coach(phase: 'QUESTION' | 'COMPLETE') {
  const { state: run, question } = startPractice(WORDS, WORDS)
  const context = { id: 'run', studentId: 'bob', bookId: 'book', items: [], progress: [], masteredIds: [] }
  // The phase handed over below is 'QUESTION' in both cases. Only a null question makes the run
  // one that is over.
  const asked = phase === 'QUESTION' && question ? { ...question, id: 'q', eventId: 'e' } : null
  beginCoaching({
    context: { ...context, state: { session: run.session, question: asked, phase: 'QUESTION' } },
    student: { id: 'bob', name: 'Bob' },
    bookName: '雅思',
    items: WORDS,
  })
}
function knowAll() {
  for (const item of WORDS) toggleManualMaster(item, { desiredActive: true })
}

/**
 * Turns the first due word into the only weak one, with 3 of 6 reviews wrong, hence the expected
 * '0 / 1'. The rest of its progress is kept.
 */
function makeWeak() {
  const [{ contentId }] = DUE
  const progress = state.progress[`id:${contentId}`]
  setProgress(`id:${contentId}`, { ...progress, reviewCount: 6, wrongCount: 3, weaknessScore: 5, lastAttemptAt: yesterday() })
}
/** They are the learner's own study: its session takes the place of the one before. */
const trainWeak = () => beginStudySession('weak')

/** Who borrows the screen: the learner's own mode beside it, what opens it, and what it shows or says. */
const borrowers: [string, Mode, (() => unknown)[], string][] = [
  ['a review of the book', 'review', [beginBookReviewStudy], '全书复习 0 / 4'],
  [
    'a finished review of the book',
    'review',
    [beginBookReviewStudy, answerAll, leave, beginBookReviewStudy],
    '全书复习完成 本轮通过 4 / 4',
  ],
  ['a review of a book that is known', 'review', [knowAll, beginBookReviewStudy], '没有需要复习的词'],
  ['a practice of favourites', 'new', [() => keep(2), () => beginFavoritePractice(favourites())], '0 / 2'],
  [
    'a finished practice of favourites',
    'new',
    [() => keep(1), () => beginFavoritePractice(favourites()), answerAll, leave, () => beginFavoritePractice(favourites())],
    '练习完成 1 个单词',
  ],
  ['a practice without favourites', 'new', [() => beginFavoritePractice(favourites())], '单词本中没有可练习的词'],
  ['a student who is coached', 'new', [() => coach('QUESTION')], 'Bob · 雅思'],
  ['a coaching that is over', 'new', [() => coach('COMPLETE')], '本次带背完成'],
  ['a class', 'review', [() => demonstrate(WORDS)], '小班课 · 雅思'],
  ['a class without words', 'review', [() => demonstrate([])], '本次带背完成'],
  ['weak words', 'new', [makeWeak, trainWeak], '0 / 1'],
  ['weak words that are done', 'new', [makeWeak, trainWeak, answerAll], '当前队列已完成'],
  ['no weak words', 'new', [trainWeak], '当前队列已完成'],
  ['a word that is looked at', 'new', [() => openQuickStudy(WORDS[3])], '完成查看'],
]

function leave() {
  // Going back may stay on the study route; the second check then goes home directly.
  if (state.route === 'study') studyPage.back?.()
  if (state.route === 'study') navigateTo('home')
}

it.each(borrowers)('gives the study screen to %s, and back as it was', async (_, mode, steps, shown) => {
  for (const own of OWN) {
    // Found by function identity: a step that wraps beginBookReviewStudy in an arrow would get a
    // learner whose book is still new. The same holds for trainWeak below.
    await openLearner(steps.includes(beginBookReviewStudy))
    const before = await makeOwn(own, mode)
    const mine = JSON.stringify(state.study)
    for (const step of steps) await step()
    // Some borrowers show a page and others only a notice, so both texts are searched together.
    expect(`${text('.study-screen')} ${notice()}`, own).toContain(shown)
    leave()
    const isOwn = steps.includes(trainWeak)
    // Weak words replace the learner's own session, so for them both sides become true and the
    // stored study is not compared. For the others it must be the same to the letter.
    expect([state.route, studyRun(), isOwn || JSON.stringify(state.study)], own).toEqual(['home', null, isOwn || mine])
    const after = await study(mode)
    expect(after.shown, own).toEqual(before.shown)
    // The same options in the same order prove that the question was kept and not asked anew. That
    // can be expected only where a session was open and nobody replaced it.
    if (own === 'a question' && !isOwn)
      expect(after.question?.options.map(studyItemCacheKey)).toEqual(before.question?.options.map(studyItemCacheKey))
  }
})

it('takes the screen back for the own study, whoever has borrowed it', async () => {
  await openLearner(false)
  const own = await makeOwn('a question', 'review')
  // The own study starts while the borrower still has the screen, with no leave() between them.
  for (const borrow of [() => coach('QUESTION'), () => openQuickStudy(WORDS[3])]) {
    borrow()
    const { shown } = await study('review')
    expect([shown, studyRun(), state.study.previewOnly]).toEqual([own.shown, null, false])
    leave()
    expect(state.route).toBe('home')
  }
})

it('goes on with a class where its teacher has left it', async () => {
  await openLearner(false)
  const teach = (roster: string) => {
    beginDemonstration({ items: WORDS, pool: WORDS, bookName: '雅思', roster })
    // Read before the skip, so it tells where the lesson opened and not where it was left.
    const { cursor } = state.study.session!
    studyRun()!.skip()
    leave()
    return cursor
  }
  // The first class opens at 0 and skips one word, so the same roster goes on at 1. Another roster
  // does not match what was left and starts at 0.
  expect(['ann,ben', 'ann,ben', 'ann,cleo'].map(teach)).toEqual([0, 1, 0])
})
