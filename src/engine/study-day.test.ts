/*
 * Checks how moments map to study days and back, in time zones that shift their clocks differently
 * and for learners who move between zones. Two pieces of state are shared by all cases: the
 * process's TZ, which decides what `Date` shows, and the list of stays that `setStudyTimeZones`
 * replaces. Cases that build moments with `local` need that list to mean the machine's own zone,
 * as it does until a later case sets another, so they come first. Cases after that set up the
 * zones they depend on themselves.
 */
import { afterAll, describe, expect, it } from 'vitest'
import {
  addIntervalDays,
  addStudyDays,
  DAY_MS,
  getCurrentStudyDay,
  localDateKey,
  nextNaturalDay,
  setStudyTimeZones,
  stateClockAfter,
  studyDayStart,
  timestampOf,
  weekBounds,
} from './study-day.ts'

const zone = process.env.TZ
afterAll(() => {
  // Assigning undefined to an environment variable would store the text "undefined", so an unset
  // zone has to be deleted.
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
  setStudyTimeZones()
})
/**
 * Months count from 1 here. The zone is read at each call, so this follows whichever TZ an earlier
 * case left.
 */
const local = (month: number, day: number, hour = 12, minute = 0, second = 0) =>
  new Date(2026, month - 1, day, hour, minute, second).getTime()

describe('a study day', () => {
  // Some change their clocks at midnight, by half an hour, or on the other half of the globe.
  it.each([
    'Asia/Shanghai',
    'America/New_York',
    'Europe/London',
    'America/Santiago',
    'Australia/Lord_Howe',
    'Asia/Kathmandu',
    'Pacific/Kiritimati',
  ])('covers every moment once in %s', name => {
    process.env.TZ = name
    // 800 days from here reach March 2028, past several clock changes and a 29 February.
    let time = Date.UTC(2025, 11, 28)
    for (let day = getCurrentStudyDay(time), days = 0; days < 800; days += 1) {
      const start = studyDayStart(day)
      const end = nextNaturalDay(time)
      expect([getCurrentStudyDay(start - 1), getCurrentStudyDay(start)]).toEqual([addStudyDays(day, -1), day])
      expect([getCurrentStudyDay(end - 1), getCurrentStudyDay(end)]).toEqual([day, addStudyDays(day, 1)])
      expect(new Date(end).getHours()).toBe(4)
      // A day may last 23 or 25 hours where the clocks change, or half an hour more or less on
      // Lord Howe.
      expect(Math.abs(end - start - DAY_MS)).toBeLessThanOrEqual(3_600_000)
      time = end
      day = getCurrentStudyDay(end)
    }
  })

  it('begins at four in the morning', () => {
    expect(getCurrentStudyDay(local(3, 10, 3, 59, 59))).toBe('2026-03-09')
    expect(getCurrentStudyDay(local(3, 10, 4))).toBe('2026-03-10')
    expect(getCurrentStudyDay(local(1, 1, 0))).toBe('2025-12-31')
    expect(localDateKey(local(3, 10, 0))).toBe('2026-03-10')
    expect(nextNaturalDay(local(3, 10, 2))).toBe(local(3, 10, 4))
    expect(nextNaturalDay(local(3, 10, 5))).toBe(local(3, 11, 4))
  })

  it('is counted on from a day or from a moment', () => {
    expect(addStudyDays('2026-01-31', 1)).toBe('2026-02-01')
    expect(addStudyDays('2026-03-01', -1)).toBe('2026-02-28')
    // 1 a.m. on 5 May still belongs to 4 May, so one day on is 5 May.
    expect(addStudyDays(local(5, 5, 1), 1)).toBe('2026-05-05')
    expect(addIntervalDays(local(3, 1), 3)).toBe(local(3, 1) + 259_200_000)
    expect(getCurrentStudyDay('2026-05-05')).toBe(getCurrentStudyDay())
  })
})

it('finds Monday and Sunday of a week', () => {
  const week = { start: '2026-03-09', end: '2026-03-15' }
  for (const day of ['2026-03-09', '2026-03-12', '2026-03-15', local(3, 15, 1)]) expect(weekBounds(day)).toEqual(week)
})

it.each([
  [null, 0],
  ['', 0],
  ['not a time', 0],
  [Number.NaN, 0],
  [1_700_000_000_000, 1_700_000_000_000],
  ['1700000000000', 1_700_000_000_000],
  ['2026-08-20T18:04:16Z', Date.UTC(2026, 7, 20, 18, 4, 16)],
])('reads the stored time %s', (value, time) => {
  expect(timestampOf(value)).toBe(time)
})

it.each(['UTC', 'America/New_York'])("is the learners' own on a machine in %s", name => {
  process.env.TZ = name
  setStudyTimeZones([{ timeZone: 'Asia/Shanghai', since: 0 }])
  for (const month of [0, 6]) {
    // 20:00 UTC is 04:00 the next morning in Shanghai all year, while New York's offset differs
    // between January and July.
    const four = Date.UTC(2026, month, 9, 20)
    expect([getCurrentStudyDay(four - 1), getCurrentStudyDay(four)]).toEqual([`2026-0${month + 1}-09`, `2026-0${month + 1}-10`])
    expect([studyDayStart(four), nextNaturalDay(four - 1)]).toEqual([four, four])
  }
})

it.each([
  // Arrived in the afternoon, and before the day that had begun at the start has begun there.
  ['Asia/Shanghai', 'Europe/London', Date.UTC(2026, 4, 12, 15)],
  ['Asia/Shanghai', 'America/New_York', Date.UTC(2026, 4, 12, 21)],
  // In the evening, and after the new day has begun there.
  ['Europe/London', 'Asia/Shanghai', Date.UTC(2026, 4, 12, 13)],
  ['Europe/London', 'Asia/Shanghai', Date.UTC(2026, 4, 12, 22)],
  ['Asia/Shanghai', 'Etc/Unknown', Date.UTC(2026, 4, 12, 15)],
])('stays as it was for who travels from %s to %s', (from, to, arrival) => {
  const hours = Array.from({ length: 240 }, (_, hour) => Date.UTC(2026, 4, 8, hour, 30))
  const daysIn = (zone: string) => {
    // For the unknown zone TZ stays at `from`, set by the call before, so the days expected after
    // arrival are the machine's own.
    if (zone !== 'Etc/Unknown') process.env.TZ = zone
    setStudyTimeZones()
    return hours.map(hour => getCurrentStudyDay(hour))
  }
  const [there, here] = [daysIn(from), daysIn(to)]
  setStudyTimeZones([
    { timeZone: from, since: arrival - 9e9 },
    { timeZone: to, since: arrival },
  ])
  const days = hours.map(hour => getCurrentStudyDay(hour))
  expect(days).toEqual(hours.map((hour, at) => (hour < arrival ? there : here)[at]))
  // What is counted by its span is counted on the same day, but for what was done on the way in a day that begins a second time.
  const spans = hours.map(hour => days.find(day => studyDayStart(day) <= hour && hour < nextNaturalDay(studyDayStart(day))))
  // Leaving Shanghai at 21:00 UTC, 13 May has begun there at 20:00, but New York is still on 12
  // May. The sample at 20:30 is thus on a day that starts again after arrival, and its span leaves
  // it out. Padded keys compare correctly as text.
  const twice = hours.map((hour, at) => hour < arrival && days[at]! > getCurrentStudyDay(arrival))
  expect(spans.filter((_, at) => !twice[at])).toEqual(days.filter((_, at) => !twice[at]))
})

it('keeps the states apart that two devices make after one whose clock is ahead', () => {
  const states = Array.from({ length: 20 }, () => stateClockAfter(9000, 5000))
  // Each draw is one of a million values from 9001 up, so twenty equal ones are practically
  // impossible.
  expect(new Set(states).size).toBeGreaterThan(1)
  expect(Math.min(...states)).toBeGreaterThan(9000)
  expect(stateClockAfter(5000, 9000)).toBe(9000)
})
