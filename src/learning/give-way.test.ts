/*
 * Checks on a fixed clock whether the book in study yields to a teacher's. Each row gives a book,
 * the time the other was given and the verdict for that day; some rows are then asked again for
 * the next day.
 */
import { expect, test } from 'vitest'
import { addStudyDays, DAY_MS, getCurrentStudyDay } from '../engine/study-day.ts'
import { givesWay } from './give-way.ts'

/**
 * Local noon lies well inside a study day: an hour earlier is still the same day, a whole day
 * earlier is the one before.
 */
const NOON = new Date(2026, 2, 9, 12).getTime()
const HOUR = 3_600_000
const LAST_WEEK = NOON - 7 * DAY_MS
const official = { isWanted: false, isBegun: false }
const unfinished = { isWanted: true, isBegun: false }
/** Finished, or overdue. */
const done = { isWanted: false, isBegun: false }

test.each([
  ['an official book that nobody chose', { ...official, openedAt: 0 }, LAST_WEEK, true],
  [
    'an official book that was chosen on an earlier day, or by a task that is over',
    { ...official, openedAt: NOON - DAY_MS },
    LAST_WEEK,
    true,
  ],
  ['an official book that was chosen today', { ...official, openedAt: NOON - HOUR }, LAST_WEEK, false],
  ['an official book that was chosen today, before the other was given', { ...official, openedAt: NOON - HOUR }, NOON, true],
  ['an own word book, or a given one whose task runs', { ...unfinished, openedAt: LAST_WEEK }, NOON, false],
  ['a word book that was finished today', { ...done, isBegun: true, openedAt: LAST_WEEK }, NOON, false],
  ['a word book that was finished earlier, or is overdue', { ...done, openedAt: LAST_WEEK }, LAST_WEEK, true],
  ['one of those that was opened again today', { ...done, openedAt: NOON - HOUR }, LAST_WEEK, false],
])('%s gives way to what a teacher has given: %#', (_, book, givenAt, expected) => {
  const day = getCurrentStudyDay(NOON)
  expect(givesWay(book, givenAt, day)).toBe(expected)
  // With neither flag set, being opened today holds a book only until the day changes. Flagged
  // rows are skipped, because their flags would still hold it.
  if (!book.isWanted && !book.isBegun) expect(givesWay(book, givenAt, addStudyDays(day, 1)), 'on the next day').toBe(true)
})
