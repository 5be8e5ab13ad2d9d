/*
 * Runs the home screen code in a browser page against a fake phone that keeps snapshots in memory.
 * Before each test the clock is set, a learner with 450 words is opened and a new phone takes the
 * place of the Android host. The tests then change progress or the book, ask for a refresh and
 * compare what the phone kept with the log of its calls. The last two send requests as the widget
 * would and look at the route, the notice or the study session that follows.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { features } from '../core/features.ts'
import type { AndroidHost } from '../core/host.ts'
import { content } from '../core/markup.ts'
import { setAuthLoading } from '../core/page/gate.ts'
import { render } from '../core/page/render.ts'
import { state } from '../core/state.ts'
import { sampleBook } from '../engine/book.fixture.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { DAY_MS, nextNaturalDay } from '../engine/study-day.ts'
import type { StudyItem } from '../engine/types.ts'
import { setLibraryStatus, setStudyItems, WORDS } from '../learning/current-book.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { setProgress } from '../learning/progress.ts'
import { openLearner } from '../study/study.fixture.ts'
import { followSurfaces, handleLearningSurfaceAction } from './surface-actions.ts'
import { nativeLearningSurfaceSettings, refreshBeforeHiding, refreshLearningSurfaceSnapshot } from './surfaces.ts'
import { renderLearningSurfaces } from './surfaces-page.ts'

/** Keeps what it is given, as a phone does. */
function openPhone() {
  // `today` is the last snapshot, parsed, and `book` the rows last committed. `saves` logs the
  // calls in order; tests empty it to see only what comes next.
  const kept = { today: {} as Record<string, unknown>, book: [] as unknown[], generation: 0, saves: [] as string[] }
  let staged: unknown[] = []
  const host = {
    platform: () => 'android',
    // The count is laid over the snapshot's own, so it tells how many rows really arrived.
    learningSurfaceSettings: () => JSON.stringify({ ...kept.today, wholeBookItemCount: kept.book.length }),
    saveLearningSurfaceSnapshot(_owner: string, text: string) {
      kept.today = JSON.parse(text)
      kept.saves.push('today')
      return true
    },
    // Opens a new stage and leaves the kept book alone. The generation is only promised here; it
    // is stored with the commit, so a dropped queue uses up no number.
    beginLearningSurfaceQueue() {
      staged = []
      return kept.generation + 1
    },
    // The holes skip owner, source, id and generation.
    appendLearningSurfaceQueueChunk(...[, , , , start, rows]: [string, string, string, number, number, string]): boolean {
      staged.push(...JSON.parse(rows))
      kept.saves.push(`from ${start}`)
      return true
    },
    // Takes the staged rows over in one step, and refuses when their number differs from the count
    // that was announced.
    commitLearningSurfaceSnapshot(...[, , , generation, , count, text]: [string, string, string, number, string, number, string]) {
      if (staged.length !== count) return false
      Object.assign(kept, { today: JSON.parse(text), book: staged, generation })
      kept.saves.push('book')
      return true
    },
    abortLearningSurfaceQueue: () => void kept.saves.push('dropped'),
    clearLearningSurfaceUser() {},
  } satisfies AndroidHost
  // The tests also get `host` itself, so a spy set on it later replaces the method that the
  // application calls.
  vi.stubGlobal('QuilloraAndroid', host)
  return { kept, host }
}
type Phone = ReturnType<typeof openPhone>
let phone: Phone

/**
 * Records a word whose first day is complete, with all three passes done. The two times decide the
 * list: a `nextDue` in the past makes it a review, a `firstStudied` of today makes it learned
 * today.
 */
const study = (item: StudyItem, firstStudied: number, nextDue: number) => {
  const { contentType, contentId } = item
  const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
  const times = { firstStudied, lastAttemptAt: firstStudied, actualReviewedAt: firstStudied, nextDue }
  setProgress(`id:${contentId}`, normalizeProgress({ contentType, contentId, ...passed, ...times, reviewStage: 1 }, Date.now()))
}

beforeEach(async () => {
  // Without fake timers only the date is set. Timeouts and polling go on in real time, which the
  // waits below depend on. Noon keeps the day clear of midnight.
  vi.setSystemTime(new Date(2026, 2, 10, 12))
  await openLearner({ words: 450 })
  phone = openPhone()
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it('gives the phone what is due, what was learned today and the book, which it sends again only when it has changed', async () => {
  const now = Date.now()
  study(WORDS[0], now - 9 * DAY_MS, now - DAY_MS)
  study(WORDS[1], now, now + DAY_MS)
  const { kept } = phone
  expect(await refreshLearningSurfaceSnapshot()).toBe(true)
  // 450 rows go in chunks of 200, starting at 0, 200 and 400, and then comes the commit.
  expect(kept.saves).toEqual(['from 0', 'from 200', 'from 400', 'book'])
  expect(kept.today).toMatchObject({
    userId: 'ann',
    dueCount: 1,
    todayLearnedCount: 1,
    queues: { today_review: [{ display: WORDS[0].word }], today_learned: [{ display: WORDS[1].word }] },
    wholeBookGeneration: 1,
    wholeBookItemCount: 450,
  })

  kept.saves = []
  // Progress alone changes no row of the book, so its key stays the same and just today's part is
  // sent.
  study(WORDS[2], now - 9 * DAY_MS, now - DAY_MS)
  expect(await refreshLearningSurfaceSnapshot()).toBe(true)
  expect([kept.saves, kept.today.dueCount]).toEqual([['today'], 2])

  kept.saves = []
  // One new meaning changes the fingerprint and with it the book's key, so the whole book goes out
  // as generation 2.
  setStudyItems([{ ...WORDS[0], meaning: 'n. 新的释义' }, ...WORDS.slice(1)])
  expect(await refreshLearningSurfaceSnapshot()).toBe(true)
  expect([kept.saves.at(-1), kept.generation]).toEqual(['book', 2])

  // Of a word book that was deleted since, only the number is left.
  dailyRecord().gone = { newLearned: 3 }
  // One word with a record plus the 3 of the deleted book make 4, while the queue can show only
  // the one whose content is there.
  expect(await refreshLearningSurfaceSnapshot()).toBe(true)
  expect(kept.today).toMatchObject({ todayLearnedCount: 4, queues: { today_learned: [{ display: WORDS[1].word }] } })
})

it('never gives the phone an empty book because another one is being opened', async () => {
  const { kept, host } = phone
  await refreshLearningSurfaceSnapshot()
  const before = { ...kept.today }
  setStudyItems(sampleBook(300, 'phrase'))
  // Not awaited, so the book is emptied while the run is under way. The run then finds that
  // `WORDS` is no longer the list it began with, and gives up.
  const running = refreshLearningSurfaceSnapshot()
  setStudyItems([])
  expect(await running).toBe(false)
  expect([kept.book.length, kept.today]).toEqual([450, before])

  // Also when that happens while the new book is on its way.
  setStudyItems(sampleBook(300, 'phrase'))
  // The phone accepts the chunk, yet the book changes during the call. The check after each chunk
  // notices it and aborts the queue.
  vi.spyOn(host, 'appendLearningSurfaceQueueChunk').mockImplementation(() => {
    setStudyItems([])
    return true
  })
  expect(await refreshLearningSurfaceSnapshot()).toBe(false)
  expect([kept.saves.at(-1), kept.book.length]).toEqual(['dropped', 450])
})

it('drops what the phone refuses, and reads settings of any kind', async () => {
  const { kept, host } = phone
  // The first chunk is taken and the second refused. The mock answers in place of the real method,
  // so no `from` entry is logged for either.
  vi.spyOn(host, 'appendLearningSurfaceQueueChunk').mockReturnValueOnce(true).mockReturnValueOnce(false)
  expect(await refreshLearningSurfaceSnapshot()).toBe(false)
  expect(kept.saves).toEqual(['dropped'])
  const source = (surfaceSource: string, widgetSource: string) => {
    kept.today = { surfaceSource, widgetSource }
    return nativeLearningSurfaceSettings().surfaceSource
  }
  // The first valid name counts, `surfaceSource` before `widgetSource`; when neither is valid,
  // today's review is used.
  expect([source('?', 'whole_book'), source('?', '?'), source('today_learned', 'whole_book')]).toEqual([
    'whole_book',
    'today_review',
    'today_learned',
  ])
})

it('tells on its page what the phone has been given since the page was drawn', async () => {
  features.pages['learning-surfaces'] = { draw: renderLearningSurfaces }
  study(WORDS[0], Date.now() - 9 * DAY_MS, Date.now() - DAY_MS)
  state.route = 'learning-surfaces'
  render()
  const told = () => content().querySelector('.muted')?.textContent
  expect(told()).toBe('0 个待复习')
  // Starts the refresh without the usual pause. The page is drawn again once the snapshot is
  // stored, and the poll waits for that.
  refreshBeforeHiding()
  await expect.poll(told).toBe('1 个待复习')
})

it('does what the widget asks for as soon as the application is ready', async () => {
  const notice = () => document.getElementById('toast')!.textContent
  followSurfaces()
  setAuthLoading(true)
  setLibraryStatus('loading')
  expect(await handleLearningSurfaceAction('lookup', 'isle')).toBe(false)
  expect(await handleLearningSurfaceAction('review')).toBe(false)
  setAuthLoading(false)
  render()
  // The library is still loading, so this drawing must not set off the waiting request.
  expect(notice()).toBe('')
  state.route = 'me'
  setLibraryStatus('ready')
  render()
  // No word was studied in this test, so nothing is due and the review ends in this notice. It
  // belongs to the later of the two requests.
  await expect.poll(notice).toBe('今日复习已完成')
  expect(state.route).toBe('home')
  expect(document.querySelector('.modal')).toBeNull()
})

it('reviews what is due since the night when the phone wakes the page with a tap', async () => {
  const beginStudySession = vi.fn()
  features.doors = { study: async () => ({ beginStudySession }) } as unknown as typeof features.doors
  study(WORDS[0], Date.now() - DAY_MS, nextNaturalDay())
  // The elements are evaluated in order, so the calls are counted after the action has finished.
  // The word is due only from the next day on, hence 0.
  expect([await handleLearningSurfaceAction('review'), beginStudySession.mock.calls.length]).toEqual([true, 0])
  // The clock moves to the very moment at which the word falls due; nothing is loaded or drawn
  // again in between.
  vi.setSystemTime(nextNaturalDay())
  expect([await handleLearningSurfaceAction('review'), beginStudySession.mock.calls.length]).toEqual([true, 1])
})
