/*
 * Checks how a day's new words are chosen and counted, with a sample book of 100 words and a daily
 * setting of 30. Tests write progress straight into the state through studied or finishedToday,
 * then read the outcome with chosen, which gives the ids still to be finished, or with
 * todayTaskMetrics, which gives the counts. Both work the choice out anew on each read, from the
 * progress and the day's record. Order therefore matters: what happens before keepTodaysChoice
 * shapes the choice, and what happens after it shows how a kept choice gives way.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { state } from '../../core/state.ts'
import { applyAnswer } from '../../engine/answer.ts'
import { sampleBook } from '../../engine/book.fixture.ts'
import { completeInitialLearning, normalizeProgress } from '../../engine/progress.ts'
import { createSession } from '../../engine/session.ts'
import { DAY_MS, getCurrentStudyDay, setStudyTimeZones } from '../../engine/study-day.ts'
import type { ItemIdentityKey } from '../../engine/types.ts'
import { currentBookCode, setStudyItems } from '../../learning/current-book.ts'
import { dailyRecord } from '../../learning/daily-record.ts'
import { updateContentMark } from '../../learning/marks.ts'
import { progressFor, setProgress } from '../../learning/progress.ts'
import { processCurrentStudyDay } from '../../learning/study-day.ts'
import { toggleManualMaster } from '../mastery.ts'
import { progressByStudyItem } from '../modes.ts'
import { ensureStudySession } from '../session.ts'
import { openLearner } from '../study.fixture.ts'
import { keepTodaysChoice, todayNewWords } from './allocation.ts'
import { reconcileDailyRecord, todayTaskMetrics } from './today.ts'

const book = sampleBook(100)
/**
 * The end is left out: ids(12, 30) gives the 18 ids from word-12 to word-29.
 */
const ids = (from: number, to: number) => Array.from({ length: to - from }, (_, index) => `word-${from + index}`)
const keys = (names: string[]) => names.map(id => `word:${id}`)
const chosen = () => todayNewWords().map(({ contentId }) => contentId)

function studied(names: string[], { daysAgo = 0, finished = false }) {
  // Read from the clock on each call, so under a faked Date the words are learnt at the faked
  // moment.
  const firstStudied = Date.now() - daysAgo * DAY_MS
  for (const wordId of names) {
    const begun = normalizeProgress({ wordId, firstStudied, lastAttemptAt: firstStudied, updatedAt: firstStudied })
    // A finished word is finished at the moment it was begun, so with daysAgo 1 both fall on
    // yesterday.
    setProgress(`id:${wordId}`, finished ? completeInitialLearning(begun, firstStudied) : begun)
  }
}

/** Begun yesterday, and finished today. */
function finishedToday(names: string[]) {
  studied(names, { daysAgo: 1 })
  // Written over what studied stored, because the finish must be dated now while firstStudied
  // stays a day back.
  for (const id of names) setProgress(`id:${id}`, completeInitialLearning(state.progress[`id:${id}`], Date.now()))
}

beforeEach(() => openLearner({ book, dailyNew: 30 }))
afterEach(() => {
  vi.restoreAllMocks()
})

it("chooses the day's items once, when the first of them is begun", () => {
  // Reading the choice and the metrics must leave the state as it is; the session below is what
  // puts the choice into the day's record.
  const before = JSON.stringify(state)
  expect(chosen()).toEqual(ids(0, 30))
  todayTaskMetrics()
  expect(JSON.stringify(state)).toBe(before)
  ensureStudySession('new')
  // Without a kept choice the reversed book would offer word-99 first.
  setStudyItems([...book].reverse())
  expect(chosen()).toEqual(ids(0, 30))
})

it("never lets the day's work grow", () => {
  // The record holds 37 words against a target of 30, so the last seven are cut off.
  dailyRecord().chosen = { [currentBookCode()]: keys(ids(10, 47)) as ItemIdentityKey[] }
  expect(chosen()).toEqual(ids(10, 40))
})

it.each([
  ['finished today', { finished: true }, 12, ids(12, 30)],
  ['begun today', {}, 12, ids(0, 30)],
  ['left over from yesterday', { daysAgo: 1 }, 2, ids(0, 30)],
  ['learnt yesterday', { daysAgo: 1, finished: true }, 12, ids(12, 42)],
])('counts what was %s', (_, how, count, expected) => {
  studied(ids(0, count), how)
  expect(chosen()).toEqual(expected)
})

it('tells of no more new words than the book has left on its last day', () => {
  studied(ids(0, 88), { daysAgo: 1, finished: true })
  studied(ids(88, 90), {})
  // Ten words are unseen and two were begun today, so the target falls from 30 to 12. The two
  // begun ones count in newCount and are still pending, hence 10 to begin but 12 to finish.
  expect(todayTaskMetrics()).toMatchObject({ target: 12, newCount: 2, remainingNew: 10, pendingNewQueue: 12 })
})

it('counts a word of yesterday that another device has finished today', () => {
  finishedToday(ids(0, 1))
  expect(todayTaskMetrics().newCount).toBe(1)
  expect(chosen()).toEqual(ids(1, 30))
})

it('gives the place of a word that is known to another one', () => {
  keepTodaysChoice()
  updateContentMark(book[3], { isMasteredOverride: true })
  // Word-30 moves in at the end, which keeps the day at 30 words.
  expect(chosen()).toEqual([...ids(0, 3), ...ids(4, 31)])
})

it('asks for another word in place of a leftover one that was practised as weak', () => {
  studied(ids(0, 1), { daysAgo: 1 })
  keepTodaysChoice()
  const progress = progressFor(book[0])
  const session = createSession({ mode: 'weak', items: book.slice(0, 1), progressById: progressByStudyItem(book.slice(0, 1)) })
  setProgress('id:word-0', applyAnswer({ session, progress, firstAttemptCorrect: true }).progress)
  // The practised word is not counted as new today, yet 30 are still pending, so its place has
  // gone to another word.
  expect(todayTaskMetrics()).toMatchObject({ newCount: 0, remainingNew: 30, pendingNewQueue: 30 })
})

it('asks for no other word when one that was learnt today is marked as known', () => {
  finishedToday(ids(0, 1))
  studied(ids(1, 30), { finished: true })
  reconcileDailyRecord()
  toggleManualMaster(book[0])
  // Had the marked word lost its place in the count, a replacement would be pending and the day no
  // longer complete.
  expect(todayTaskMetrics()).toMatchObject({ newCount: 30, pendingNewQueue: 0, complete: true })
})

it('leaves the day finished when a word that was finished on it is practised as weak', () => {
  finishedToday(ids(0, 1))
  studied(ids(1, 30), { finished: true })
  reconcileDailyRecord()
  keepTodaysChoice()
  const session = createSession({ mode: 'weak', items: book.slice(0, 1), progressById: progressByStudyItem(book.slice(0, 1)) })
  setProgress('id:word-0', applyAnswer({ session, progress: state.progress['id:word-0'], firstAttemptCorrect: true }).progress)
  expect(todayTaskMetrics()).toMatchObject({ newCount: 30, remainingNew: 0, pendingNewQueue: 0, complete: true })
})

it('counts an entry of a word book once when it has become an official word since', () => {
  const yesterday = getCurrentStudyDay(Date.now() - DAY_MS)
  Object.assign(dailyRecord(yesterday), { newWordIds: ['unmatched:typo'], newLearned: 1 })
  // The entry now points to word-0, which is also learnt below. Reconciling joins the listed entry
  // with word-0 and word-1, then drops word-0 as the official form of an entry already listed: two
  // remain, not three.
  setProgress('unmatched:typo', normalizeProgress({ contentType: 'unmatched', mergedAt: Date.now(), mergedToWordId: book[0].contentId }))
  studied(ids(0, 2), { daysAgo: 1, finished: true })
  reconcileDailyRecord(yesterday)
  expect(dailyRecord(yesterday).newLearned).toBe(2)
})

it('leaves what was learnt on its day when the learner has travelled since', () => {
  // The signs of Etc zones are reversed: Etc/GMT+10 lies ten hours behind UTC. The zone is taken
  // from the other side of UTC, so that its study day differs from the local one for part of the
  // day.
  const timeZone = new Date().getTimezoneOffset() < 0 ? 'Etc/GMT+10' : 'Etc/GMT-10'
  const now = Date.now()
  const hours = Array.from({ length: 24 }, (_, hour) => now - (hour + 1) * 3_600_000)
  // Worked out before the zones are changed, since getCurrentStudyDay answers for the zones set at
  // that moment.
  const daysHere = hours.map(hour => getCurrentStudyDay(hour))
  setStudyTimeZones([{ timeZone, since: 0 }])
  // The latest past hour that falls on different study days in the two zones.
  const at = hours.findIndex((hour, place) => getCurrentStudyDay(hour) !== daysHere[place])
  const [there, here] = [getCurrentStudyDay(hours[at]), daysHere[at]!]
  // Only Date is faked; real timers go on running.
  vi.useFakeTimers({ toFake: ['Date'], now: hours[at] })
  studied(ids(0, 5), { finished: true })
  reconcileDailyRecord()
  vi.setSystemTime(now)
  state.timeZones = [{ timeZone, since: 0 }]
  processCurrentStudyDay()
  for (const day of [there, here]) reconcileDailyRecord(day)
  expect([dailyRecord(there).newLearned, dailyRecord(here).newLearned]).toEqual([5, 0])
  vi.useRealTimers()
  setStudyTimeZones()
})

it('asks in another book for all that it has for a day, whatever was learnt before', () => {
  keepTodaysChoice()
  studied(ids(0, 10), {})
  finishedToday(ids(10, 30))
  state.library.selectedBookCode = 'cet4'
  setStudyItems(book.slice(28))
  // Words 28 and 29 are in this book and were finished today, so they fill two of the 30 places
  // and 28 words are left to choose. The ten begun and eighteen finished outside it count in
  // newInAll alone.
  expect(chosen()).toEqual(ids(30, 58))
  expect(todayTaskMetrics()).toMatchObject({ newCount: 2, newInAll: 30, target: 30 })
  setStudyItems(book.slice(30, 35))
  expect(todayTaskMetrics()).toMatchObject({ newCount: 0, target: 5, remainingNew: 5, percent: 0, complete: false })
})

it("asks no more of a teacher's book when its words were finished in another one", () => {
  const revision = { activeUserWordbookId: 'book', activeUserRevisionId: 'revision', activeUserOwnerId: 'ann' }
  const assignment = { student_id: state.cloudProfile?.id, revision_id: 'revision', status: 'active', start_date: '2020-01-01' }
  Object.assign(state.library, revision, { activeUserAssignment: { ...assignment, due_date: null, daily_new_words: 3 } })
  setStudyItems(book.slice(2))
  studied(ids(4, 5), { daysAgo: 1 })
  finishedToday(ids(0, 4))
  // The teacher's three replace the setting of 30. Words 2 and 3 are in this book and finished
  // today, so one place is left, and the leftover word-4 takes it before any unseen word.
  expect(chosen()).toEqual(ids(4, 5))
  finishedToday(ids(4, 5))
  expect(todayTaskMetrics()).toMatchObject({ newCount: 3, target: 3, pendingNewQueue: 0, complete: true })
})
