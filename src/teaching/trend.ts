/*
 * Turns daily rows into evenly spaced points, by day or by month, and draws them as an SVG line
 * chart. Days and months without rows get a point too, so the chart has no gaps. The daily card
 * first checks that enough days hold some learning; the chart itself draws whatever points and
 * lines it is given, scaled to the greatest value among them.
 */
import { html, type Markup } from '../core/markup.ts'
import { state } from '../core/state.ts'
import { addStudyDays, localDateKey, timestampOf } from '../engine/study-day.ts'
import type { StudyDay } from '../engine/types.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { type DailyRow, dailyValue, learningTotals, type NewTwice, normalizeDailyRows } from './statistics.ts'

/** How learning goes from day to day, and its chart. */

export interface TrendPoint {
  /** A day, or a month. */
  day: string
  label: string
  newWords: number
  reviewWords: number
  /**
   * Rounded to one decimal, from seconds.
   */
  minutes: number
}

const oneDecimal = (value: number) => Math.round(value * 10) / 10

/** So many days up to today, the oldest first. */
export function dailySeries(rows: readonly DailyRow[], days: number, today: StudyDay = currentStudyDay()): TrendPoint[] {
  const known = normalizeDailyRows(rows)
  return Array.from({ length: days }, (_, i) => {
    // With 7 days, i runs from 0 to 6 and the offset from -6 to 0, so the last point is today.
    const day = addStudyDays(today, i - days + 1)
    const row = known.get(day)
    return {
      day,
      label: day === today ? '今' : `${Number(day.slice(5, 7))}/${Number(day.slice(8))}`,
      newWords: dailyValue(row, 'newWords'),
      reviewWords: dailyValue(row, 'reviewWords'),
      minutes: oneDecimal(dailyValue(row, 'seconds') / 60),
    }
  })
}

/**
 * Caps the length of the array at fifty years, counted from the first month.
 */
const MOST_MONTHS = 600
const monthOf = (day: string) => day.slice(0, 7)
/** Months since the year 0. */
const monthNumber = (day: string) => Number(day.slice(0, 4)) * 12 + Number(day.slice(5, 7)) - 1

/** A point for each month since the learner has signed up. */
export function monthSeries(rows: readonly DailyRow[], newTwice?: NewTwice, today: StudyDay = currentStudyDay()): TrendPoint[] {
  const months = new Map<string, DailyRow[]>()
  for (const [day, row] of normalizeDailyRows(rows)) {
    // Months are cut out by position, so a key of another shape would land in a month that doesn't
    // exist.
    if (!/^\d{4}-\d{2}-\d{2}$/.test(day)) continue
    const month = months.get(monthOf(day))
    if (month) month.push(row)
    else months.set(monthOf(day), [row])
  }
  const last = monthNumber(today)
  const registered = timestampOf(state.cloudProfile?.created_at)
  // Without a sign-up time the earliest month that has rows is taken, and without rows this month.
  // Keys such as 2024-11 sort correctly as text.
  const start = registered ? localDateKey(registered) : ([...months.keys()].sort()[0] ?? today)
  // A start after today is pulled back to this month, so at least one point remains. From 2024-11
  // (24298) to 2025-02 (24301) the length is 4.
  const first = Math.min(last, monthNumber(start))
  return Array.from({ length: Math.min(MOST_MONTHS, last - first + 1) }, (_, i) => {
    // Undoes monthNumber: 24299 gives the year 2024 and remainder 11, so month 12.
    const [year, month] = [Math.floor((first + i) / 12), ((first + i) % 12) + 1]
    const day = `${String(year).padStart(4, '0')}-${String(month).padStart(2, '0')}`
    const { newWords, reviewWords, seconds } = learningTotals(months.get(day) ?? [], newTwice)
    return { day, label: `${day.slice(2, 4)}/${month}`, newWords, reviewWords, minutes: oneDecimal(seconds / 60) }
  })
}

/** What is plotted: its name, and the class that gives it its colour. */
export interface TrendLine {
  /**
   * Names the field of a TrendPoint that the chart reads for this line.
   */
  key: 'newWords' | 'reviewWords'
  style: 'learn' | 'review'
  label: string
}
export const LEARNT: TrendLine = { key: 'newWords', style: 'learn', label: '学习' }
export const REVIEWED: TrendLine = { key: 'reviewWords', style: 'review', label: '复习' }

/**
 * Legend and chart get the same lines, so their names and colour classes agree.
 */
export const trendCardMarkup = (title: string, points: readonly TrendPoint[], lines: readonly TrendLine[]): Markup =>
  html`<article class="card task">
    <p class="head"><b>${title}</b><span class="legend">${lines.map(({ style, label }) => html`<span class="${style}">${label}</span>`)}</span></p>
    ${chartMarkup(points, lines)}
  </article>`

/** With fewer days there is no trend. */
const ENOUGH_DAYS = 3

/** The trend of some days, or how many of them there are as yet. */
export function dailyTrendMarkup(title: string, points: readonly TrendPoint[]): Markup {
  // Time alone counts from one minute: a day with no words and 54 seconds has 0.9 minutes and is
  // left out.
  const recorded = points.filter(({ newWords, reviewWords, minutes }) => newWords > 0 || reviewWords > 0 || minutes >= 1).length
  if (recorded >= ENOUGH_DAYS) return trendCardMarkup(title, points, [LEARNT, REVIEWED])
  return html`<article class="card forming"><i aria-hidden="true">↗</i><b>学习趋势正在形成</b>
    <p>已记录${recorded}天学习数据，再坚持几天，就可以看到自己的学习趋势</p></article>`
}

const HEIGHT = 148
/**
 * The first three are coordinates, with y growing downwards; RIGHT is a margin taken off the
 * width. The labels of the days sit below BOTTOM.
 */
const [TOP, BOTTOM, LEFT, RIGHT] = [14, 108, 34, 12]
/** With more points dots and labels would run into each other. */
const MOST_DOTS = 12
/** Between the lines of the scale. */
const GAPS = 4

export function chartMarkup(points: readonly TrendPoint[], lines: readonly TrendLine[]): Markup {
  // Marks today's label. The points of a month series hold a year and month, so none of them
  // matches.
  const today = currentStudyDay()
  // Seven points would need 308 and get the minimum of 320; thirty get 960.
  const width = Math.max(320, points.length * (points.length <= 7 ? 44 : 32))
  const end = width - RIGHT
  // At least 1, so that a chart of zeros still has a scale and y doesn't divide by zero.
  const greatest = Math.max(1, ...points.flatMap(point => lines.map(({ key }) => point[key])))
  // Whole words for each of its lines: 5 lies where the scale says 5.
  const top = Math.ceil(greatest / GAPS) * GAPS
  // A single point goes in the middle, as the spacing would otherwise divide by zero.
  const x = (i: number) => (points.length > 1 ? LEFT + ((end - LEFT) * i) / (points.length - 1) : (LEFT + end) / 2).toFixed(1)
  // Zero lies at 108 and the top value at 14; with a top of 8, the value 4 lies at 61.0.
  const y = (value: number) => (BOTTOM - (Math.max(0, value) / top) * (BOTTOM - TOP)).toFixed(1)
  const steps = Array.from({ length: GAPS + 1 }, (_, i) => (top * i) / GAPS).map(value => ({ value, at: y(value) }))
  // The position is text from toFixed, and without Number the plus would append the 3 instead of
  // adding it.
  const scale = steps.map(({ value, at }) => html`<text class="value" x="${LEFT - 6}" y="${Number(at) + 3}">${value}</text>`)
  // A dense chart has its scale in an SVG of its own outside the chart's box; otherwise the scale
  // is drawn inside.
  const dense = points.length > MOST_DOTS
  return html`${dense && html`<svg class="dense scale" width="${LEFT}" height="${HEIGHT}" aria-hidden="true">${scale}</svg>`}
    <div class="chart"><svg${dense && html` class="dense"`} width="${width}" height="${HEIGHT}" role="img" aria-label="学习数据趋势">
    ${steps.map(({ at }) => html`<line x1="${LEFT}" x2="${end}" y1="${at}" y2="${at}"/>`)}
    ${!dense && scale}
    ${lines.map(
      ({ key, style, label }) => html`<g class="${style}">
        <polyline points="${points.map((point, i) => `${x(i)},${y(point[key])}`).join(' ')}"/>
        ${
          points.length <= MOST_DOTS &&
          points.map(
            (point, i) =>
              html`<circle cx="${x(i)}" cy="${y(point[key])}" r="3"><title>${point.label} ${label} ${point[key]}</title></circle>`,
          )
        }
      </g>`,
    )}
    ${points.map(({ day, label }, i) => html`<text ${day === today && html`class="now" `}x="${x(i)}" y="137">${label}</text>`)}
  </svg></div>`
}
