/*
 * Drives whole study sessions in a browser page, from opening a learner to the day's record.
 * openLearner sets up the book, beginStudySession starts a mode or resumes it, tap answers, and
 * advanceStudyQuestion leaves the word's card. A wrong answer stops at FEEDBACK, so enterItemStudy
 * has to open the card before the session can advance. Results are read from the shared state, the
 * daily record and the count on the screen.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getStudyCandidateItems } from '../cloud/content.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { state } from '../core/state.ts'
import { sampleBook } from '../engine/book.fixture.ts'
import { completeInitialLearning, day0Passed } from '../engine/progress.ts'
import { DAY_MS } from '../engine/study-day.ts'
import { setPhraseBooks, WORDS } from '../learning/current-book.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { rememberStudyItem, studyItemCache } from '../learning/item-cache.ts'
import { allDueProgressEntries } from '../learning/lists.ts'
import { setProgress } from '../learning/progress.ts'
import { advanceStudyQuestion, enterItemStudy, showPreviousStudyReview, skipCurrentQuestion } from './advance.ts'
import { beginStudySession } from './begin.ts'
import { studyContentForQueueItem } from './content/content.ts'
import { toggleManualMaster } from './mastery.ts'
import { syncStudyTimer } from './plan/timer.ts'
import { setTodayTarget, todayTaskMetrics } from './plan/today.ts'
import { generateStudyQuestion } from './question.ts'
import { reviewTaskSnapshotForSession } from './review-round.ts'
import { currentStudyItem } from './session.ts'
import { openLearner, reopen, tap } from './study.fixture.ts'

vi.mock('../cloud/content.ts', { spy: true })
afterEach(() => {
  vi.restoreAllMocks()
})

/** Answers until the session ends. `wrong`: the item's first question is answered wrongly. */
async function studyThrough(wrong = '') {
  const asked: string[] = []
  for (let entry = currentStudyItem(); entry; entry = currentStudyItem()) {
    // False only for the first question of `wrong`, while asked doesn't hold it yet. When the word
    // comes again it is answered rightly, so the loop can end.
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
  // A word stands here once for each of its answers: the length counts answers, a Set of it counts
  // words.
  return asked
}

const count = () => document.querySelector('.count')?.textContent

it("teaches the day's new words in three passes, and reviews them on the next day", async () => {
  await openLearner({ dailyNew: 3 })
  await beginStudySession('new')
  expect(state.route).toBe('study')
  // Three words in three passes make 9 answers. The wrong one for word-1 adds another: 10, of
  // which 9 are right.
  const asked = await studyThrough('word-1')
  expect(asked).toHaveLength(10)
  expect(new Set(asked)).toEqual(new Set(['word-0', 'word-1', 'word-2']))
  expect(Object.values(state.progress).filter(day0Passed)).toHaveLength(3)
  expect(dailyRecord()).toMatchObject({ newLearned: 3, totalActions: 10, correctAnswers: 9, wrongAnswers: 1, reviewActions: 0 })
  expect(state.pendingSync.learningEvents).toHaveLength(10)
  expect(todayTaskMetrics()).toMatchObject({ complete: true, remainingNew: 0, newCount: 3, due: 0 })

  // Worked out before the spy is set, so that Date.now stands still at one moment a day ahead.
  const tomorrow = Date.now() + DAY_MS
  vi.spyOn(Date, 'now').mockImplementation(() => tomorrow)
  await beginStudySession('review')
  expect(allDueProgressEntries()).toHaveLength(3)
  expect(reviewTaskSnapshotForSession(state.study.session)).toMatchObject({ completed: 0, total: 3 })
  // Two words need one answer each. word-2 is wrong once and then has to be right twice: 2 + 3 = 5
  // answers, which count as only 3 review actions.
  expect(await studyThrough('word-2')).toHaveLength(5)
  expect(reviewTaskSnapshotForSession(state.study.session)).toMatchObject({ completed: 3, total: 3 })
  expect(dailyRecord()).toMatchObject({ newLearned: 0, reviewActions: 3, totalActions: 5, wrongAnswers: 1 })
})

it('marks words as known, puts questions off, goes back to the last word, and comes to an end all the same', async () => {
  const book = sampleBook(40)
  book[3].meaning = ''
  await openLearner({ book, dailyNew: 4 })
  await beginStudySession('new')
  toggleManualMaster(studyContentForQueueItem(currentStudyItem()), { desiredActive: true, advanceStudy: true })
  render()
  expect(currentStudyItem()?.contentId).toBe('word-1')
  // Another word takes the place of the one that is known.
  expect(count()).toBe('0 / 4')
  // Skipping puts word-1 off without dropping it: studyThrough still meets it below.
  skipCurrentQuestion()
  expect(currentStudyItem()?.contentId).toBe('word-2')
  await tap()
  advanceStudyQuestion()

  // The next word has no meaning to ask for.
  expect(document.getElementById('content')?.textContent).toContain('当前词缺少可用于出题的内容')
  skipCurrentQuestion()
  const { session, question } = state.study
  expect(question?.contentId).toBe('word-4')
  showPreviousStudyReview()
  expect(state.study).toMatchObject({ previewOnly: true, phase: 'ITEM_STUDY' })
  expect(document.querySelector('[data-current-word]')?.textContent).toContain(book[2].word)
  advanceStudyQuestion()
  expect(state.study).toMatchObject({ previewOnly: false, session, question })

  // Three passes for word-1, word-2 and word-4 make 9 answers. word-2 has had one, so 8 are left.
  // word-3, which can't be asked, drops out of the total.
  const asked = await studyThrough()
  expect(new Set(asked)).toEqual(new Set(['word-1', 'word-2', 'word-4']))
  expect(asked).toHaveLength(8)
  expect(count()).toBe('3 / 3')
})

it('goes on at the same question when the page is killed after a word was marked as known', async () => {
  await openLearner({ dailyNew: 2 })
  await beginStudySession('new')
  // Answers word-0, word-1, and word-0 in its second pass. That last card stays open, so the mark
  // falls on a word already begun today, and no other word takes its place.
  await tap()
  advanceStudyQuestion()
  await tap()
  advanceStudyQuestion()
  await tap()
  // Nothing is stored in quiet moments, for there are none, and the mark's own write fails.
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  vi.spyOn(console, 'warn').mockReturnValue()
  // Only the next write fails. Later ones go through, so the new position can still be stored
  // before the page is reopened.
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementationOnce(() => {
    throw new DOMException('broken', 'UnknownError')
  })
  toggleManualMaster(studyContentForQueueItem(currentStudyItem()), { desiredActive: true, advanceStudy: true })
  const next = currentStudyItem()
  expect(next).toMatchObject({ contentId: 'word-1', passNumber: 2 })
  render()
  // It was one of today's two.
  expect(count()).toBe('1 / 2')
  await reopen()
  expect(currentStudyItem()).toEqual(next)
  expect(state.progress['id:word-0'].masteryStage).toBe('mastered')
})

it('times an answer from when its question was last come back to', async () => {
  await openLearner()
  await beginStudySession('new')
  // As if the question had been open for eight hours. Starting the timer has to set the start
  // anew, or the answer would be recorded with about 28,800,000 ms.
  state.study.questionStartedAt -= 8 * 3_600_000
  syncStudyTimer(true)
  await tap()
  syncStudyTimer(false)
  expect(state.pendingSync.learningEvents[0].response_time_ms).toBeLessThan(60_000)
})

it("trains what went wrong, and goes on with the day's words where they were left", async () => {
  await openLearner()
  await beginStudySession('new')
  // Six answers finish two passes of three words, and the seventh finishes the first word, hence 1
  // / 3.
  for (let answers = 0; answers < 7; answers++) {
    await tap()
    advanceStudyQuestion()
  }
  const left = count()
  expect(left).toBe('1 / 3')
  const yesterday = Date.now() - DAY_MS
  const learnt = completeInitialLearning({ contentId: 'word-5', reviewCount: 6, wrongCount: 3, weaknessScore: 5 }, yesterday)
  // Due only in nine days, so its weakness and not its date brings it into the session.
  setProgress('id:word-5', { ...learnt, nextDue: Date.now() + 9 * DAY_MS, lastAttemptAt: yesterday })
  await beginStudySession('weak')
  await tap(false)
  // Its questions come again: it isn't done.
  expect(count()).toBe('0 / 1')
  enterItemStudy()
  advanceStudyQuestion()
  // After the wrong answer two right ones are needed, and all three count as one review action.
  expect(await studyThrough()).toEqual(['word-5', 'word-5'])
  expect([count(), dailyRecord().reviewActions]).toEqual(['1 / 1', 1])
  await beginStudySession('new')
  expect(count()).toBe(left)
})

it('asks the only phrase of an own book beside official ones', async () => {
  // Sixteen phrases act as the official rows, the seventeenth becomes the own book. As that book
  // holds nothing else, the three wrong options have to come from the rows.
  const phrases = sampleBook(17, 'phrase')
  const own = { ...phrases[16], word: 'give up', meaning: '放弃' }
  vi.mocked(getStudyCandidateItems).mockResolvedValue(
    phrases.slice(0, 16).map(({ contentId, word, meaning }) => ({ phrase_id: contentId, display: word, meaning_zh: meaning })) as never,
  )
  await openLearner({ book: [own] })
  setPhraseBooks([{ id: 'p', code: 'phrase_zhongkao', name: '中考' } as never])
  await beginStudySession('new')
  expect(state.study.question).toMatchObject({ contentId: own.contentId, options: { length: 4 } })
  // It names no part of speech, so the others don't either.
  expect(state.study.question?.options.map(({ label }) => label).filter(label => /^[a-z]+\./.test(label))).toEqual([])
})

it('practises a weak phrase while a word book is studied, also when the page was closed meanwhile', async () => {
  const phrases = sampleBook(16, 'phrase')
  const rows = phrases.map(({ contentId, word, meaning }) => ({ phrase_id: contentId, display: word, meaning_zh: meaning }))
  vi.mocked(getStudyCandidateItems).mockResolvedValue(rows as never)
  await openLearner()
  setPhraseBooks([{ id: 'p', code: 'phrase_zhongkao', name: '中考' } as never])
  const { contentType, contentId } = phrases[0]
  setProgress(`phrase:${contentId}`, { ...completeInitialLearning({ contentType, contentId }), weaknessScore: 5 })
  rememberStudyItem(phrases[0] as never)
  await beginStudySession('weak')
  expect(state.study.question).toMatchObject({ contentId, options: { length: 4 } })

  await tap(false)
  enterItemStudy()
  await reopen()
  // With the cache emptied, the resumed session can't lean on the phrase that was remembered
  // above.
  studyItemCache.clear()
  navigateTo('home')
  await beginStudySession('weak')
  advanceStudyQuestion()
  expect(state.study.question).toMatchObject({ contentId, options: { length: 4 } })
})

it('reviews a word beside those of its own book, not only beside the easy ones in study', async () => {
  await openLearner()
  // Words 40 to 59 get ids of their own and count as learnt yesterday: all 20 are due, and the
  // book in study holds none of them.
  const hard = sampleBook(60).slice(40)
  for (const item of hard.map(word => ({ ...word, contentId: `hard-${word.contentId}` }))) {
    rememberStudyItem(item)
    setProgress(`id:${item.contentId}`, completeInitialLearning(item, Date.now() - DAY_MS))
  }
  await beginStudySession('review')
  const questions = state.study.session!.queue.map(entry => generateStudyQuestion(entry)!)
  // The right option is a hard- word itself, so a count of 1 means that the wrong ones all came
  // from elsewhere. That may happen at times, hence a bound of 10 in 20 and not zero.
  const alone = questions.filter(({ options }) => options.filter(({ contentId }) => contentId.startsWith('hard-')).length === 1)
  expect(questions).toHaveLength(20)
  expect(alone.length).toBeLessThan(10)
})

it('takes wrong options from the book in study, not from the one before', async () => {
  await openLearner()
  const [target] = WORDS
  // A spelling this close would make a tempting wrong option. The item is in the cache but not in
  // WORDS.
  rememberStudyItem({ ...target, contentId: 'old', word: `${target.word}s`, meaning: 'n. 旧书' })
  await beginStudySession('new')
  expect(state.study.question?.contentId).toBe(target.contentId)
  expect(state.study.question?.options.map(({ contentId }) => contentId)).not.toContain('old')
})

it("asks as many words as today's plan says, also when it was changed while a card was open", async () => {
  await openLearner({ dailyNew: 5 })
  await beginStudySession('new')
  await tap()
  // The answered word's card is still open when the target drops from 5 to 2. The session has to
  // show that card first and count by the new target once it advances.
  navigateTo('home')
  setTodayTarget(2)
  await beginStudySession('new')
  expect(state.study.phase).toBe('ITEM_STUDY')
  advanceStudyQuestion()
  expect(count()).toBe('0 / 2')
  // So does the day when it is sent on a later one.
  expect(dailyRecord().asked).toBe(2)
})
