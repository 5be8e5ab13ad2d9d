/*
 * Fills the state with a few days of study, sets the clock and checks the text that the statistics
 * page draws. Drawing and pressing are followed by expectations at once, with no polling. The
 * cases cover the turn of the study day at four in the morning and what is shown while records are
 * still being read.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { drawPage, html } from '../core/markup.ts'
import { beginStartupActivation } from '../core/page/startup.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../core/state.ts'
import { type DailyActivityRecord, ensureRecord } from '../engine/daily-sync.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { setProgress } from '../learning/progress.ts'
import { pages } from './room.ts'
import { statisticsCommands } from './statistics-page.ts'

const page = () => document.getElementById('content')?.textContent?.replace(/\s+/g, '') ?? ''
const press = (selector: string) => {
  const element = document.querySelector<HTMLElement>(selector)
  const command = statisticsCommands.find(({ on }) => element?.matches(on))
  command?.run(element!, new Event('click'))
}

beforeEach(() => {
  // Half past midnight on a Monday: the study day and its week are those of the Sunday.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 9, 0, 30) })
  openTestPage(pages)
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
  const day = (newLearned: number, phraseReviewActions = 0) =>
    ({ ...ensureRecord(null), newLearned, phraseReviewActions, studySeconds: 90 }) as DailyActivityRecord
  // The week from 2 to 8 March has 12 + 30 + 5 = 47 words and 3 × 90 s, shown as 4 whole minutes;
  // all four days make 360 s, or 6 minutes. The 7th and 8th are the streak of two. The total of 2
  // words comes from the progress entries below instead.
  state.activity = { '2026-03-08': day(12, 28), '2026-03-07': day(30), '2026-03-02': day(5), '2026-03-01': day(9) }
  for (const id of ['a', 'b']) setProgress(`id:${id}`, normalizeProgress({ contentType: 'word', contentId: id, firstStudied: 1 }))
  state.route = 'stats'
})
afterEach(() => {
  clearAccountState()
  vi.useRealTimers()
})

it("tells of the study day's numbers, its week and its month until four in the morning", () => {
  pages.stats.draw()
  for (const text of [
    '12词/28词',
    '累计词数2词',
    '累计时长6分钟',
    '03/02-03/08',
    '连续学习天数2天',
    '本周学习词数47词',
    '本周学习时长4分钟',
  ])
    expect(page()).toContain(text)
  expect(page()).toContain('单词学习趋势')
  expect(document.querySelector('[aria-current="date"]')?.textContent).toBe('8')
  expect([...document.querySelectorAll('.studied')].map(day => day.textContent)).toEqual(['1', '2', '7', '8'])

  // The calendar doesn't go past the current month, so a step forward stays in March.
  press('[data-calendar-shift="1"]')
  expect(page()).toContain('2026年03月')
  press('[data-calendar-shift="-1"]')
  expect(page()).toContain('2026年02月')
  press('[data-stats-range="months"]')
  expect(page()).toContain('每月学习词数')

  // The study day is now Monday the 9th: today and the new week are empty, yet the streak stays at
  // two because it ran up to yesterday.
  vi.setSystemTime(new Date(2026, 2, 9, 4))
  Object.assign(state.ui, { statsRange: 'week', statsCalendarOffset: 0 })
  pages.stats.draw()
  for (const text of ['今日学习/复习0词/0词', '03/09-03/15', '连续学习天数2天', '本周学习词数0词', '已记录2天学习数据'])
    expect(page()).toContain(text)
})

it('shows what it told last while the learning records are being read, unless that was another day', () => {
  pages.stats.prepare()
  pages.stats.draw()
  const told = page()
  Object.assign(state, { activity: {}, progress: {} })
  // Emptying both state and page proves that the text comes from what was remembered, not from a
  // leftover.
  drawPage(html``)
  const activation = beginStartupActivation()
  pages.stats.draw()
  expect(page()).toBe(told)
  vi.setSystemTime(new Date(2026, 2, 9, 4))
  pages.stats.draw()
  expect(page()).toBe('今日数据正在读取学习记录…')
  activation.complete()
})
