/*
 * Checks that the home page and the review backlog tell the truth about the learner's progress.
 * The tests read the figures as texts from the drawn page, after real study sessions, marks,
 * merges and changes of the study day. Some move the clock by replacing Date.now, which is put
 * back after each test. The expected figures build on one another, so the steps within a test
 * depend on their order.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { features } from '../core/features.ts'
import { content } from '../core/markup.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { state } from '../core/state.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { wordProgressRow } from '../engine/progress-rows.ts'
import { DAY_MS, nextNaturalDay } from '../engine/study-day.ts'
import type { StudyItem } from '../engine/types.ts'
import { setStudyItems, WORDS } from '../learning/current-book.ts'
import { historicalDueProgressEntries } from '../learning/lists.ts'
import { setProgress } from '../learning/progress.ts'
import { refreshStudyDayOnForeground } from '../learning/study-day.ts'
import { advanceStudyQuestion, enterItemStudy } from '../study/advance.ts'
import { beginStudySession } from '../study/begin.ts'
import { readUnreadRecords } from '../study/local-state.ts'
import { toggleManualMaster } from '../study/mastery.ts'
import { setTodayTarget } from '../study/plan/today.ts'
import { currentStudyItem } from '../study/session.ts'
import { openLearner, reopen, tap } from '../study/study.fixture.ts'
import { mergeRemoteMarks } from '../sync/marks.ts'
import { mergeRemoteProgress } from '../sync/merge.ts'
import { cachedHomeFirstFrame, keepFirstFrame, renderHome } from './home.ts'
import { studyWord } from './learner.fixture.ts'
import { renderReviewBacklog, setReviewHistoryDays } from './review-history.ts'

afterEach(() => {
  vi.restoreAllMocks()
})

async function open(options: Parameters<typeof openLearner>[0]) {
  // The learner is opened first, then the two pages under test are registered, so that navigating
  // to them draws the real thing.
  await openLearner(options)
  features.pages.home = { draw: () => renderHome() }
  features.pages['review-backlog'] = { draw: renderReviewBacklog }
}

/** The home page's texts, without the blanks between them. */
function home() {
  // Navigating draws the page anew, so each call reads the present state and not an earlier
  // drawing.
  navigateTo('home')
  const textsOf = (selector: string) => [...content().querySelectorAll(selector)].map(part => part.textContent?.replace(/\s+/g, ''))
  return {
    today: textsOf('.today .figure, .today button'),
    task: textsOf('.section-head span')[0],
    figures: textsOf('.figures div'),
    book: textsOf('.book small')[0],
    rows: textsOf('.list .row .value'),
  }
}

/** Answers what the session asks; `wrong` items at their first question wrongly. */
async function study(mode: 'new' | 'review', wrong: string[] = [], questions = 20) {
  await beginStudySession(mode)
  // Ends when the session has nothing more to ask or the number of questions is used up. A count
  // of 1 therefore stops in the middle of a session.
  for (let entry = currentStudyItem(); entry && questions-- > 0; entry = currentStudyItem()) {
    const right = !wrong.includes(entry.contentId)
    // An item is taken off the list after its first wrong answer, so it is answered rightly when
    // it comes back and the session can end.
    wrong = wrong.filter(id => id !== entry.contentId)
    await tap(right)
    // After a wrong answer the item's study view is entered before moving on.
    if (!right) enterItemStudy()
    advanceStudyQuestion()
  }
}

it('follows answers, marks, a reload and a new study day', async () => {
  await open({ words: 10, dailyNew: 2 })
  expect(home()).toEqual({
    today: ['今日新学0/2', '待复习0', '新学', '复习'],
    task: '0%',
    figures: ['今日新学0/2', '今日复习0/0', '剩余任务2'],
    book: '初学0/10·已掌握0·待复习0',
    rows: ['0词'],
  })

  // A word that was only begun is still to do.
  await study('new', [], 1)
  expect(home().figures).toEqual(['今日新学1/2', '今日复习0/0', '剩余任务2'])
  await study('new')
  const evening = {
    today: ['今日新学2/2', '待复习0', '再学10个', '复习'],
    task: '100%',
    figures: ['今日新学2/2', '今日复习0/0', '剩余任务0'],
    book: '初学2/10·已掌握0·待复习0',
    rows: ['0词'],
  }
  expect(home()).toEqual(evening)

  // This word is not among the two studied ones, so the mark raises the begun words from 2 to 3
  // and the mastered ones from 0 to 1. Taking it back must restore every figure.
  const item = WORDS[5] as StudyItem
  expect(toggleManualMaster(item)).toBe(true)
  expect(home().book).toBe('初学3/10·已掌握1·待复习0')
  expect(toggleManualMaster(item)).toBe(false)
  expect(home()).toEqual(evening)
  // The same figures must come from what was stored, not only from memory.
  await reopen()
  expect(home()).toEqual(evening)
  keepFirstFrame()
  expect(cachedHomeFirstFrame()?.task.newCount).toBe(2)

  const tomorrow = nextNaturalDay()
  vi.spyOn(Date, 'now').mockImplementation(() => tomorrow)
  // Moving the clock alone does not change the kept frame; the new day begins for the page with
  // the refresh in the next step.
  expect(cachedHomeFirstFrame()?.task.newCount).toBe(2)
  expect(refreshStudyDayOnForeground()).toBe(true)
  const morning = home()
  // Yesterday's two words are due and two new ones are planned, which makes four tasks.
  expect(morning).toMatchObject({ today: ['今日新学0/2', '待复习2', '新学', '复习'], figures: ['今日新学0/2', '今日复习0/2', '剩余任务4'] })

  // A wrong answer is one review done and one still due, and never makes the day longer.
  await study('review', [state.study.session?.taskItemIds[0] ?? 'word-0'], 1)
  expect(home().figures).toEqual(['今日新学0/2', '今日复习0/2', '剩余任务4'])
  await study('review')
  // Who leaves from the study screen begins with what was done there.
  keepFirstFrame()
  expect(cachedHomeFirstFrame()?.task.reviewCompletedCount).toBe(2)
  // Both reviews are done, so only the two new words remain of the four.
  expect(home().figures).toEqual(['今日新学0/2', '今日复习2/2', '剩余任务2'])
})

// Each change is read twice: first as the page tells it after the change, then after every
// progress entry has been replaced by a copy, which forces a recount. A difference means that a
// remembered figure was not brought up to date.
it('tells after every kind of change what a full recount tells', async () => {
  await open({ words: 30, dailyNew: 4 })
  const ago = (days: number) => Date.now() - days * DAY_MS
  // The next review falls three days after the last one. With 2 days ago it is due tomorrow, with
  // 3 it is due now, and with 11 it has been due for eight days.
  const reviewed = (days: number, more: object = {}) => {
    const last = { lastAttemptAt: ago(days), actualReviewedAt: ago(days), lastReviewed: ago(days), reviewStage: 2, reviewCorrectStreak: 1 }
    return { firstStudied: ago(90), ...last, nextDue: ago(days - 3), reviewCount: 4, ...more }
  }
  // The client time lies a second ahead, so the row is later than what this device has just
  // written for the word.
  const row = (id: string, changed: object) => ({
    ...wordProgressRow(normalizeProgress({ ...state.progress[`id:${id}`], ...changed, clientStateUpdatedAt: Date.now() + 1000 })),
    word_id: id,
    updated_at: new Date().toISOString(),
  })
  const mark = { word_id: 'word-14', is_mastered_override: true, updated_at: new Date().toISOString() }
  const book = WORDS as readonly StudyItem[]
  // The changes run in this order and add up. The second mark takes back the first, and the new
  // day comes last because the clock stays moved from then on.
  const changes: Record<string, () => unknown> = {
    'words of other books': () => {
      for (let i = 0; i < 20; i++) studyWord(`other-${i}`, reviewed(i * 4, { wrongCount: i % 4, weaknessScore: i % 4 }))
    },
    'words of this one': () => {
      // The days run from 2 to 11 ago, so the first of these words is not yet due and the others
      // are.
      for (let i = 10; i < 20; i++) studyWord(`word-${i}`, reviewed(i - 8))
    },
    'new words': () => study('new', ['word-1'], 7),
    reviews: () => study('review', ['word-12'], 5),
    'a mark': () => toggleManualMaster(book[15]),
    'a mark that is taken back': () => toggleManualMaster(book[15]),
    'a smaller review range': () => setReviewHistoryDays('7'),
    'a target': () => setTodayTarget(9),
    'answers of another device': () => mergeRemoteProgress([row('word-13', reviewed(0)), row('word-25', { firstStudied: Date.now() })]),
    'a mark of another device': () => mergeRemoteMarks({ words: [mark] } as never),
    'an entry that is gone': () => setProgress('id:word-11', null),
    'another book': () => setStudyItems(book.slice(12)),
    'four in the morning': () => {
      const tomorrow = nextNaturalDay()
      vi.spyOn(Date, 'now').mockImplementation(() => tomorrow)
      refreshStudyDayOnForeground()
    },
  }
  let before = ''
  for (const [what, change] of Object.entries(changes)) {
    await change()
    const told = home()
    // Every change must be seen on the page, otherwise the comparison below would prove nothing
    // about it.
    expect(JSON.stringify(told), what).not.toBe(before)
    before = JSON.stringify(told)
    // Nothing that was remembered of an entry fits its copy.
    state.progress = Object.fromEntries(Object.entries(state.progress).map(([key, entry]) => [key, { ...entry }]))
    expect(home(), what).toEqual(told)
  }
})

it('says that the records cannot be read, and shows them as soon as they can', async () => {
  await open({ words: 10, dailyNew: 2 })
  await study('new', [], 1)
  vi.spyOn(console, 'warn').mockReturnValue()
  // Makes every read through an index fail, so that opening the learner again cannot load the
  // records.
  const reading = vi.spyOn(IDBIndex.prototype, 'getAll').mockImplementation(() => {
    throw new Error('No')
  })
  await expect(reopen()).rejects.toThrow('No')
  navigateTo('home')
  expect(content().textContent).toContain('本机学习记录读取失败')
  reading.mockRestore()
  features.profileRefresh = { async refreshCloudProfileIfNeeded() {} }
  // Reads the records again without another reopening; the three figures must then take the place
  // of the error text.
  await readUnreadRecords()
  expect(home().figures).toHaveLength(3)
})

it('takes a mark for no review', async () => {
  await open({ words: 10 })
  const [item] = WORDS
  // The word was begun yesterday, is not finished and was attempted today, so a mark on it could
  // easily be mistaken for a review done today.
  studyWord(item.contentId, { day0Pass3Completed: false, firstStudied: Date.now() - DAY_MS, lastAttemptAt: Date.now() })
  for (const mastered of [true, false]) {
    expect(toggleManualMaster(item)).toBe(mastered)
    expect(home().figures[1]).toBe('今日复习0/0')
  }
})

it('keeps what lies outside the review-history window in the backlog', async () => {
  await open({ words: 91 })
  // One word of the 91 stays new; the other 90 were begun twenty days ago and are due.
  for (const { contentId } of WORDS.slice(0, 90)) studyWord(contentId, { firstStudied: Date.now() - 20 * DAY_MS })
  expect(home()).toMatchObject({ today: [expect.anything(), '待复习90', expect.anything(), expect.anything()], rows: ['0词'] })

  await beginStudySession('review')
  navigateTo('review-backlog')
  // A window of 45 days still holds words from twenty days ago, so the running session stays. One
  // of 7 days leaves them all out, and the session ends.
  setReviewHistoryDays('45')
  expect(state.study.session?.mode).toBe('review')
  setReviewHistoryDays('7')
  expect(state.study.session).toBe(null)
  expect(state.pendingSync.settings.reviewHistoryDays).toBeGreaterThan(0)
  // The 90 words are no longer due in the main review but appear in the backlog's row instead.
  expect(home()).toMatchObject({ today: [expect.anything(), '待复习0', expect.anything(), expect.anything()], rows: ['0词', '90词'] })

  // A page past the end is brought back to the last one. Pages count from 0 and hold 40 words, so
  // 90 words fill pages 0 and 1 and leave 10 on page 2.
  state.ui.reviewBacklogPage = 7
  navigateTo('review-backlog')
  expect(state.ui.reviewBacklogPage).toBe(2)
  expect(content().querySelectorAll('.list .row')).toHaveLength(10)
  expect(content().textContent).toContain(WORDS[89].word)
  // Zero stands for no limit, so nothing is left outside the window and the backlog is empty.
  setReviewHistoryDays(0)
  expect(historicalDueProgressEntries()).toEqual([])
  render()
  expect(content().textContent).toContain('已选择不限制，全部到期词都已纳入主复习')
})

it('leads to another book once this one has no new words', async () => {
  await open({ words: 4, dailyNew: 4 })
  // Draws the home page first and then looks for the link to the official books.
  const leads = () => home() && content().querySelector('.home-side .list [data-wordbook-section="official"]') !== null
  expect(leads()).toBe(false)
  // The limit of 60 leaves room for the repeated questions of four new words.
  await study('new', [], 60)
  expect(home().today[0]).toBe('整本初学4/4')
  expect(leads()).toBe(true)
})
