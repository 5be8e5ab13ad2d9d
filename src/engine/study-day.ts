import type { StudyDay } from './types.ts'

/** A study day begins at this local hour: who learns at 2 a.m. still works on yesterday's task. */
export const STUDY_DAY_START_HOUR = 4
export const DAY_MS = 86_400_000

const KEY = /^\d{4}-\d{2}-\d{2}$/

/** Any stored form of a time as epoch milliseconds; 0 when there is none or it can't be read. */
export function timestampOf(value: unknown): number {
  if (value === null || value === undefined || value === '') return 0
  const number = Number(value)
  const time = typeof value === 'number' || Number.isFinite(number) ? number : new Date(value as string).getTime()
  return Number.isFinite(time) ? time : 0
}

/** The clock of a change that follows one of `previous`, which a device whose clock is ahead may have made. */
export const clockAfter = (previous: number, now = Date.now()) => Math.max(now, previous + 1)

/**
 * The clock of an item's next state. Where the last one was made by a device whose clock is ahead, the moment after it is the same on all
 * devices: chance keeps the states apart that two of them make.
 */
export const stateClockAfter = (previous: number, now = Date.now()) =>
  now > previous ? now : previous + 1 + Math.floor(Math.random() * 1e6)

/** How many milliseconds the learners' clocks are ahead of this machine's at a moment. */
type Clock = (time: number) => number

function clockOf(timeZone: string | undefined): Clock {
  try {
    const clock = new Intl.DateTimeFormat('sv', { timeZone, dateStyle: 'short', timeStyle: 'medium' })
    return time => {
      if (!Number.isFinite(time)) return 0
      const second = Math.floor(time / 1000) * 1000
      return new Date(clock.format(second).replace(' ', 'T')).getTime() - second
    }
  } catch {
    // Some browsers don't know where they are.
    return () => 0
  }
}

/** Where the learners were, and from when on. */
export interface TimeZoneStay {
  timeZone?: string
  since: number
}

/** The last one first. Before the earliest nothing else is known. */
let stays: { clock: Clock; since: number }[] = [{ clock: () => 0, since: Number.NEGATIVE_INFINITY }]
const aheadAt = (time: number) => (stays.find(({ since }) => time >= since) ?? stays.at(-1)!).clock(time)

/**
 * A moment belongs to the day that the learner's clock showed then: whoever has travelled since keeps the days as they were. The list is
 * in order; without one, days are those of this machine's time zone.
 */
export function setStudyTimeZones(zones: readonly TimeZoneStay[] = [{ since: 0 }]) {
  const here = new Intl.DateTimeFormat().resolvedOptions().timeZone
  stays = zones
    .map(({ timeZone, since }, place) => ({
      clock: !timeZone || timeZone === here ? () => 0 : clockOf(timeZone),
      since: place === 0 ? Number.NEGATIVE_INFINITY : since,
    }))
    .reverse()
}

/** A date whose fields are the learner's. */
function dateOf(value: unknown): Date {
  const time = Number(value)
  return new Date(time + aheadAt(time))
}
/** The moment that such a date means. One that the clock jumped over on a journey is the moment of arrival. */
function momentOf(date: Date): number {
  const time = date.getTime()
  let end = Number.POSITIVE_INFINITY
  for (const { clock, since } of stays) {
    const moment = time - clock(time - clock(time))
    if (moment >= since) return Math.min(moment, end)
    end = since
  }
  return time
}

function keyOfDate(date: Date): string {
  const month = date.getMonth() + 1
  const day = date.getDate()
  return `${String(date.getFullYear()).padStart(4, '0')}-${month < 10 ? '0' : ''}${month}-${day < 10 ? '0' : ''}${day}`
}

/** The local calendar date, which changes at midnight. */
export function localDateKey(value: number | Date = Date.now()): string {
  const time = Number(value)
  return keyOfDate(new Date(time + stays[0]!.clock(time)))
}

/** The study day of a moment. */
export function getCurrentStudyDay(value: unknown = Date.now()): StudyDay {
  let date = dateOf(value)
  if (Number.isNaN(date.getTime())) date = dateOf(Date.now())
  if (date.getHours() < STUDY_DAY_START_HOUR) date.setDate(date.getDate() - 1)
  return keyOfDate(date)
}

/** A study day's key as it is, or the study day of a moment. */
export function studyDayOf(value: unknown): StudyDay {
  return typeof value === 'string' && KEY.test(value) ? value : getCurrentStudyDay(value)
}

/** The local time of a study day's date, some days later. */
function at(day: StudyDay, hour: number, days = 0): Date {
  return new Date(Number(day.slice(0, 4)), Number(day.slice(5, 7)) - 1, Number(day.slice(8, 10)) + days, hour)
}

/** 04:00 local time of the study day. */
export function studyDayStart(value: unknown = Date.now()): number {
  return momentOf(at(studyDayOf(value), STUDY_DAY_START_HOUR))
}

/** When the study day begins, and when the next one does. */
export function studyDaySpan(value: unknown): [start: number, end: number] {
  const day = studyDayOf(value)
  return [momentOf(at(day, STUDY_DAY_START_HOUR)), momentOf(at(day, STUDY_DAY_START_HOUR, 1))]
}

export function addStudyDays(value: unknown, days = 0): StudyDay {
  // Noon: no change of the clocks moves it to another date.
  return keyOfDate(at(studyDayOf(value), 12, Math.trunc(days)))
}

/** Whole days of 24 hours later, whatever the clocks do in between. */
export function addIntervalDays(value: number | Date, days = 0): number {
  return Number(value) + days * DAY_MS
}

/** When the next study day begins. */
export function nextNaturalDay(value: unknown = Date.now()): number {
  return studyDayStart(addStudyDays(getCurrentStudyDay(value), 1))
}

/** Monday and Sunday of the week of a date; without one, of the current study day. */
export function weekBounds(reference: StudyDay | number | Date = getCurrentStudyDay()): { start: StudyDay; end: StudyDay } {
  const day = typeof reference === 'string' ? reference : localDateKey(reference)
  const monday = -((at(day, 12).getDay() + 6) % 7)
  return { start: addStudyDays(day, monday), end: addStudyDays(day, monday + 6) }
}
