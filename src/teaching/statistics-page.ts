/*
 * Counts a learner's study figures, draws them with a trend chart and a month calendar, and
 * handles the controls that change range and month. Preparing and drawing share `countFigures`, so
 * the copy kept in `state.ui.statsFirstFrame` has the shape that `statsMarkup` takes, plus its
 * key. While startup is pending that copy is drawn if its key still matches, and a loading notice
 * otherwise. Both commands write to `state.ui`, save and then render; the values are read back
 * through `shownRange` and `calendarOffset`, which repair what doesn't fit.
 */
import type { Command } from '../core/commands.ts'
import { android } from '../core/host.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { loadingMarkup, titleMarkup, two } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { render } from '../core/page/render.ts'
import { startupPending } from '../core/page/startup.ts'
import { signedInId, state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { newOnTwoDays } from '../engine/day-work.ts'
import { weekBounds } from '../engine/study-day.ts'
import type { StudyDay } from '../engine/types.ts'
import { progressRecords } from '../learning/roster.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { activeStudyDays, learningTotals, normalizeDailyRows, ownDailyRows, rowsBetween, streakFor } from './statistics.ts'
import { dailySeries, dailyTrendMarkup, LEARNT, monthSeries, type TrendPoint, trendCardMarkup } from './trend.ts'

/** The learner's own statistics. */

/** What the trend shows. */
const RANGES = { week: '最近7天', month: '最近1个月', months: '月份' } as const
type Range = keyof typeof RANGES
/**
 * Lengths of the daily series. `months` has no entry because `countFigures` sends that range to
 * `monthSeries` before it looks here.
 */
const DAYS = { week: 7, month: 30 } as const

/**
 * A stored 'long' is read as 'months', and a value that is no key of `RANGES` as 'week'.
 * `Object.hasOwn` keeps inherited names such as 'toString' from passing, so the cast holds.
 */
function shownRange(): Range {
  const { statsRange } = state.ui
  if (statsRange === 'long') return 'months'
  return Object.hasOwn(RANGES, statsRange) ? (statsRange as Range) : 'week'
}
/** Months from the current one to the one that the calendar shows; never above 0. */
const calendarOffset = () => Math.min(0, Math.trunc(state.ui.statsCalendarOffset) || 0)

/** What the page tells; numbers and days only. */
interface Figures {
  today: ReturnType<typeof learningTotals>
  week: ReturnType<typeof learningTotals>
  /**
   * Isn't broken by a day that has only just begun: `streakFor` then counts back from yesterday.
   */
  streak: number
  /** Items that were ever studied. */
  items: number
  /**
   * Over all rows, and kept in seconds until it is drawn. `minutes` rounds down, so 119 seconds
   * show as 1 minute.
   */
  seconds: number
  /**
   * One a month for the range 'months', otherwise one a day; the chart below must be chosen by the
   * same range.
   */
  points: readonly TrendPoint[]
  /** The days of study in the month that the calendar shows. */
  studied: readonly StudyDay[]
}

/** What the page told last: the next start can draw it before the learning records are read. */
export interface StatsFirstFrame extends Figures {
  /** For whom, which day, range and month: `frameKey` then. */
  key: string
}
/**
 * A change in any of the four parts gives another string, so a frame of another account, an
 * earlier day or another month isn't drawn.
 */
const frameKey = () => JSON.stringify([signedInId(), currentStudyDay(), shownRange(), calendarOffset()])

export const statsPage = {
  prepare() {
    // Counting before startup is over would replace a good frame with figures from records that
    // aren't read yet.
    if (state.cloudProfile && !startupPending()) state.ui.statsFirstFrame = { ...countFigures(), key: frameKey() }
  },
  draw: renderStats,
}

/** A phone's tab bar says it already. */
const pageTitle = () => (android() ? html`<h1 class="visually-hidden">今日数据</h1>` : titleMarkup('今日数据'))

export function renderStats() {
  // Without a frame, `frame?.key` is undefined and equals no key, so the loading notice is drawn.
  const { statsFirstFrame: frame } = state.ui
  if (!startupPending()) drawPage(statsMarkup(countFigures()))
  else if (frame?.key === frameKey()) drawPage(statsMarkup(frame))
  else drawPage(html`${pageTitle()}${loadingMarkup('正在读取学习记录…')}`)
}

function countFigures(): Figures {
  const rows = ownDailyRows()
  const today = currentStudyDay()
  const range = shownRange()
  const { start, end } = weekBounds(today)
  // A key such as '2026-03' is the beginning of each study day in that month, which is what the
  // filter for `studied` relies on.
  const month = shownMonth().key
  const items = progressRecords()
  // An item begun on one day and finished on the next stands in the rows of both. The week's total
  // takes one off for it if both days are in the week; the total of a single day needs no such
  // correction.
  const newTwice = newOnTwoDays(items.map(({ progress }) => progress))
  return {
    today: learningTotals([normalizeDailyRows(rows).get(today) ?? {}]),
    week: learningTotals(rowsBetween(rows, start, end), newTwice),
    streak: streakFor(rows).streak,
    items: items.filter(({ started }) => started > 0).length,
    seconds: learningTotals(rows).seconds,
    points: range === 'months' ? monthSeries(rows, newTwice) : dailySeries(rows, DAYS[range]),
    studied: [...activeStudyDays(rows)].filter(day => day.startsWith(month)),
  }
}

// What it looks like

const minutes = (seconds: number) => Math.floor(seconds / 60)

/**
 * Range, month and platform are read again here instead of coming with the figures, so the figures
 * must have been counted for the range and month that are set now.
 */
function statsMarkup(figures: Figures): Markup {
  const { today, week, streak, items, seconds } = figures
  // These dates aren't part of `Figures`. They fit a stored frame too, because its key holds the
  // same study day.
  const { start, end } = weekBounds(currentStudyDay())
  // '2026-03-08' loses its year and becomes '03/08'.
  const short = (day: StudyDay) => day.slice(5).replace('-', '/')
  return html`<div class="statistics">
    ${pageTitle()}
    <section class="card">${figuresMarkup([
      ['今日学习 / 复习', html`${today.newWords}<small>词 / </small>${today.reviewWords}<small>词</small>`],
      ['今日时长', html`${minutes(today.seconds)}<small>分钟</small>`],
      ['累计词数', html`${items}<small>词</small>`],
      ['累计时长', html`${minutes(seconds)}<small>分钟</small>`],
    ])}<p class="scope">全部词书的单词和词组</p></section>
    <div class="list diagnose"><button class="row" type="button" data-route="diagnosis">
      <span class="label">学习诊断<small>根据完整学习记录生成规则诊断</small></span><span class="value">查看</span>${icon('next', 'small')}
    </button></div>
    <section class="this-week">
      <header class="section-head"><h2>${android() ? '本周' : '本周数据'}</h2><span>${short(start)} - ${short(end)}</span></header>
      <div class="card">${figuresMarkup([
        ['连续学习天数', html`${streak}<small>天</small>`],
        ['本周学习词数', html`${week.newWords}<small>词</small>`],
        ['本周复习词数', html`${week.reviewWords}<small>词</small>`],
        ['本周学习时长', html`${minutes(week.seconds)}<small>分钟</small>`],
      ])}</div>
    </section>
    <section class="trend">
      <header class="section-head"><h2>数据趋势</h2></header>
      <div class="segmented wide" role="tablist">${Object.entries(RANGES).map(
        ([range, label]) =>
          html`<button type="button" role="tab" data-stats-range="${range}" aria-selected="${String(range === shownRange())}">${label}</button>`,
      )}</div>
      ${
        shownRange() === 'months'
          ? trendCardMarkup('每月学习词数', figures.points, [LEARNT])
          : dailyTrendMarkup('单词学习趋势', figures.points)
      }
    </section>
    ${calendarMarkup(new Set(figures.studied))}
  </div>`
}

const figuresMarkup = (cells: readonly (readonly [string, Markup])[]) =>
  html`<dl class="figures cells">${cells.map(([label, value]) => html`<div><dt>${label}</dt><dd>${value}</dd></div>`)}</dl>`

/** The month that the calendar shows, with the weekday of its first day: 0 is a Monday. */
function shownMonth() {
  // The study day and not the clock's date decides which month is current, so the small hours of
  // the first can still belong to the month before.
  const today = currentStudyDay()
  // `Date` carries months below 0 into the year before: January 2026 with an offset of -1 gives
  // December 2025. Noon keeps the date clear of clock changes around midnight.
  const first = new Date(Number(today.slice(0, 4)), Number(today.slice(5, 7)) - 1 + calendarOffset(), 1, 12)
  const [year, month] = [first.getFullYear(), first.getMonth() + 1]
  // `getDay` starts with Sunday as 0, so adding 6 modulo 7 makes Monday 0 and Sunday 6. `month`
  // counts from 1 here, so day 0 of that index is the last day of the month shown: `new Date(2026,
  // 2, 0)` is 28 February.
  return { year, month, key: `${year}-${two(month)}`, weekday: (first.getDay() + 6) % 7, days: new Date(year, month, 0).getDate() }
}

/**
 * Empty cells push the first day under its weekday. March 2026 begins on a Sunday, so six of them
 * come before the 1.
 */
function calendarMarkup(studied: ReadonlySet<StudyDay>): Markup {
  const { year, month, key, weekday, days } = shownMonth()
  const today = currentStudyDay()
  // The forward button is disabled at offset 0, and the selector of the command leaves disabled
  // buttons out.
  const shift = (by: number, label: string, name: 'back' | 'next', disabled = false) =>
    html`<button class="icon-button" type="button" data-calendar-shift="${by}" aria-label="${label}"${disabled && html` disabled`}>${icon(name)}</button>`
  return html`<section class="card calendar">
    <header>${shift(-1, '上个月', 'back')}<b>${year}年${two(month)}月</b>${shift(1, '下个月', 'next', calendarOffset() === 0)}</header>
    <ol>${[...'一二三四五六日'].map(name => html`<li class="weekday">${name}</li>`)}${Array.from({ length: weekday }, () => html`<li></li>`)}${Array.from(
      { length: days },
      (_, i) => {
        const day = `${key}-${two(i + 1)}`
        return html`<li${studied.has(day) && html` class="studied"`}${day === today && html` aria-current="date"`}>${i + 1}</li>`
      },
    )}</ol>
  </section>`
}

// Commands: a student's page has the same ones

export const statisticsCommands: Command[] = [
  {
    on: '[data-stats-range]',
    run({ dataset }) {
      // Stored unchecked, since `shownRange` checks on every read. It must be set before the two
      // calls below, which work from the state.
      state.ui.statsRange = dataset.statsRange ?? 'week'
      saveState()
      render()
    },
  },
  {
    on: '[data-calendar-shift]:not(:disabled)',
    run({ dataset }) {
      // Starts from the repaired offset, not the stored one, and stops at 0: from -1 a step
      // forward gives 0, and another one stays there.
      state.ui.statsCalendarOffset = Math.min(0, calendarOffset() + Number(dataset.calendarShift))
      saveState()
      render()
    },
  },
]
