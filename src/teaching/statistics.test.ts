/*
 * Pins down how daily rows become totals, active days and streaks, and how they become points and
 * charts of the trend. The clock, the state and the remote history are shared by all cases, so
 * they are set anew before each one: noon on 8 March 2026, default state, no history. Cases that
 * depend on another moment move the clock with `at` before they call the code.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { type CloudProfile, defaultState, replaceState, state } from '../core/state.ts'
import { newOnTwoDays } from '../engine/day-work.ts'
import { setRemoteDailyHistory } from '../sync/daily.ts'
import { activeStudyDays, type DailyRow, dailyValue, learningTotals, ownDailyRows, rowsBetween, streakFor } from './statistics.ts'
import { chartMarkup, dailySeries, LEARNT, monthSeries, REVIEWED } from './trend.ts'

/** Local time. */
const at = (text: string) => vi.setSystemTime(new Date(text))
/**
 * One new word is just enough to make a day active, and a total over such rows equals their
 * number.
 */
const days = (...keys: string[]): DailyRow[] => keys.map(study_date => ({ study_date, new_words: 1 }))

beforeEach(() => {
  // Only `Date` is replaced; timers keep running for real.
  vi.useFakeTimers({ toFake: ['Date'] })
  at('2026-03-08T12:00')
  replaceState(defaultState())
  setRemoteDailyHistory([])
})
afterEach(() => {
  vi.useRealTimers()
})

describe('the days of a learner', () => {
  it('count words and phrases together', () => {
    const remote = { study_date: '2026-03-01', new_words: 3, new_phrases: 2, reviewed_words: null, study_seconds: 60 }
    const own = { study_date: '2026-03-02', new_words: 4, reviewed_phrases: 5, total_actions: 9, phrase_study_seconds: 30 }
    // New words are 3 + 2 + 4, and the null counts as 0. Seconds are 60 + 30, from a column of
    // words and one of phrases.
    expect(learningTotals([remote, own])).toEqual({ newWords: 9, reviewWords: 5, actions: 9, seconds: 90 })
    expect(dailyValue(undefined, 'actions')).toBe(0)
    // `target_new` is none of the counters, so a day with nothing but a target isn't active.
    expect([...activeStudyDays([own, { study_date: '2026-03-03', target_new: 20 } as DailyRow])]).toEqual(['2026-03-02'])
    // A page that was left open is seen again for a moment.
    const glimpse = { study_date: '2026-03-04', study_seconds: 31, phrase_study_seconds: 28 }
    // The glimpse has 31 + 28 = 59 seconds and falls short of a minute; exactly 60 are enough.
    expect([...activeStudyDays([remote, glimpse, { study_date: '2026-03-05', study_seconds: 60 }])]).toEqual(['2026-03-01', '2026-03-05'])
    expect(rowsBetween([remote, own], '2026-03-02', '2026-03-02')).toEqual([own])
  })

  it('count an item once that was begun on one of them and finished on another', () => {
    // Months count from 0 in `Date.UTC`, so 2 is March.
    const learnt = (from: number, to: number) => ({ firstStudied: Date.UTC(2026, 2, from, 12), day0FinishedAt: Date.UTC(2026, 2, to, 12) })
    const newTwice = newOnTwoDays([learnt(1, 2), learnt(2, 2), learnt(2, 3), { firstStudied: 1 }])
    // The rows add up to 2, and the item of the 1st and 2nd takes one off. The item of the 2nd and
    // 3rd takes nothing off, since the 3rd isn't among the rows.
    expect(learningTotals(days('2026-03-01', '2026-03-02'), newTwice).newWords).toBe(1)
  })

  it('come from the backend where the device has no record of its own', () => {
    setRemoteDailyHistory([
      { study_date: '2026-03-06', new_words: 9 },
      { study_date: '2026-03-07', new_words: 9, total_actions: 40 },
    ] as never)
    // The device's record replaces the whole remote row instead of being merged into it, so the 40
    // actions become 0.
    state.activity['2026-03-07'] = { newLearned: 2 } as never
    expect(ownDailyRows()).toMatchObject([
      { study_date: '2026-03-07', new_words: 2, total_actions: 0 },
      { study_date: '2026-03-06', new_words: 9 },
    ])
  })

  it.each([
    ['2026-03-08T12:00', ['2026-03-07', '2026-03-06', '2026-03-04'], 2],
    ['2026-03-08T12:00', ['2026-03-08'], 1],
    ['2026-03-08T12:00', ['2026-03-06'], 0],
    // Until four it is still the day before.
    ['2026-03-09T03:59', ['2026-03-07', '2026-03-06'], 2],
    ['2026-03-09T04:00', ['2026-03-07', '2026-03-06'], 0],
  ])('at %s make a streak of %j: %i', (now, studied, streak) => {
    at(now)
    // In the first case the 8th is still empty, so counting starts at the 7th, takes the 6th and
    // stops at the missing 5th: a streak of 2 out of 3 days.
    expect(streakFor(days(...studied))).toEqual({ streak, totalDays: studied.length })
  })
})

describe('the trend', () => {
  it('ends with the study day, which at half past midnight is yesterday', () => {
    at('2026-03-01T00:30')
    const row = { study_date: '2026-02-28', new_words: 6, reviewed_phrases: 2, study_seconds: 100 }
    const series = dailySeries([row], 7)
    expect(series.map(({ label }) => label)).toEqual(['2/22', '2/23', '2/24', '2/25', '2/26', '2/27', '今'])
    // 100 seconds are 1.67 minutes, rounded to one decimal. The reviewed phrases appear among the
    // review words.
    expect(series[6]).toEqual({ day: '2026-02-28', label: '今', newWords: 6, reviewWords: 2, minutes: 1.7 })
  })

  it.each([
    [undefined, ['25/11', '25/12', '26/1', '26/2', '26/3']],
    ['2026-02-10T00:00:00Z', ['26/2', '26/3']],
    ['2027-01-01T00:00:00Z', ['26/3']],
  ])('by months begins when the learner signed up (%s)', (created_at, labels) => {
    state.cloudProfile = { id: 'a', created_at } as CloudProfile
    // The key that is no date must neither add a month nor move the beginning.
    const series = monthSeries(days('2025-11-30', '2026-03-01', '2026-03-02', 'oddly'))
    // Without a sign-up date the earliest row sets the beginning; a sign-up after the current
    // month still leaves the current one.
    expect(series.map(({ label }) => label)).toEqual(labels)
    expect(series.at(-1)?.newWords).toBe(2)
  })

  it('is drawn to scale, with dots while there is room for them', () => {
    const week = chartMarkup(dailySeries([{ study_date: '2026-03-08', new_words: 4 }], 7), [LEARNT, REVIEWED]).text
    expect(week).toContain('width="320"')
    // Zero lies at 108 and the highest value, 4, at 14. Seven points from 34 to 308 stand 45.7
    // apart, which puts yesterday at 262.3.
    expect(week).toContain('262.3,108.0 308.0,14.0"')
    expect(week).toContain('<title>今 学习 4</title>')
    const month = chartMarkup(dailySeries([], 30), [LEARNT]).text
    expect(month).toContain('width="960"')
    expect(month).not.toContain('<circle')
    // The axis runs from 0 to 4 even when all values are 0.
    expect([...month.matchAll(/class="value"[^>]*>(\d)/g)].map(([, value]) => value)).toEqual(['0', '1', '2', '3', '4'])
    // A single point has no neighbour to be spaced from and takes the middle between 34 and 308.
    expect(chartMarkup(dailySeries([], 1), [LEARNT]).text).toContain('points="171.0,108.0"')
  })
})
