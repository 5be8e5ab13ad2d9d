import { state } from '../core/state.ts'
import { columnsOf, type RemoteDailyRow } from '../engine/daily-sync.ts'
import type { newOnTwoDays } from '../engine/day-work.ts'
import { addStudyDays } from '../engine/study-day.ts'
import type { StudyDay } from '../engine/types.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { todaysRecord } from '../study/plan/today.ts'
import { remoteDailyHistory } from '../sync/daily.ts'

/** What a learner's days add up to. Every page that tells of it counts here. */

/** A study day's counters, as the backend spells them. */
export type DailyRow = Partial<RemoteDailyRow>

/** Each with its column of words and the one of phrases. */
const COUNTERS = {
  newWords: ['new_words', 'new_phrases'],
  reviewWords: ['reviewed_words', 'reviewed_phrases'],
  actions: ['total_actions', 'phrase_total_actions'],
  seconds: ['study_seconds', 'phrase_study_seconds'],
} as const
export type Measure = keyof typeof COUNTERS
const MEASURES = Object.keys(COUNTERS) as Measure[]

/** Words and phrases together; 0 for a day without a row. */
export const dailyValue = (row: DailyRow | null | undefined, measure: Measure): number =>
  COUNTERS[measure].reduce((sum, column) => sum + (row?.[column] || 0), 0)

const dayOf = ({ study_date }: DailyRow) => study_date ?? ''

/** By day; of two rows of one day the later counts. */
export const normalizeDailyRows = <Row extends DailyRow>(rows: readonly Row[] | null | undefined) =>
  new Map((rows ?? []).filter(dayOf).map(row => [dayOf(row), row]))

/** The learner's own days, newest first. A day that the device knows is told as the device knows it. */
export function ownDailyRows(): (DailyRow & { study_date: StudyDay })[] {
  const days = new Map<StudyDay, DailyRow>(normalizeDailyRows(remoteDailyHistory))
  for (const [day, record] of Object.entries(state.activity)) days.set(day, columnsOf(record))
  // The home page counts it anew as well.
  const today = currentStudyDay()
  if (Object.hasOwn(state.activity, today)) days.set(today, columnsOf(todaysRecord()))
  return [...days].map(([study_date, row]) => ({ ...row, study_date })).sort((a, b) => (a.study_date < b.study_date ? 1 : -1))
}

/** The days on which anything was learnt. Time counts by the minute, as it is told: a page that was left open is seen again for a moment. */
export const activeStudyDays = (rows: readonly DailyRow[]): Set<StudyDay> =>
  new Set(rows.filter(row => MEASURES.some(measure => dailyValue(row, measure) >= (measure === 'seconds' ? 60 : 1))).map(dayOf))

/** Both ends belong to it. */
export const rowsBetween = <Row extends DailyRow>(rows: readonly Row[], start: StudyDay, end: StudyDay): Row[] =>
  rows.filter(row => dayOf(row) >= start && dayOf(row) <= end)

export type NewTwice = ReturnType<typeof newOnTwoDays>

/** `newTwice`: the days of the items that were new on two, which count once in a sum of both. */
export function learningTotals(rows: readonly DailyRow[], newTwice: NewTwice = []): Record<Measure, number> {
  const totals = { newWords: 0, reviewWords: 0, actions: 0, seconds: 0 }
  for (const row of rows) for (const measure of MEASURES) totals[measure] += dailyValue(row, measure)
  const days = new Set(rows.map(dayOf))
  totals.newWords -= newTwice.filter(both => both.every(day => days.has(day))).length
  return totals
}

/** Days on end, up to today, or to yesterday while today has nothing yet; and all days. */
export function streakFor(rows: readonly DailyRow[], today: StudyDay = currentStudyDay()): { streak: number; totalDays: number } {
  const active = activeStudyDays(rows)
  let day = active.has(today) ? today : addStudyDays(today, -1)
  let streak = 0
  for (; active.has(day); day = addStudyDays(day, -1)) streak += 1
  return { streak, totalDays: active.size }
}
