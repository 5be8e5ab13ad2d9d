/*
 * Checks the report models from raw rows to finished texts: first how a single row is read, then a
 * whole day, then a whole week. The bundles hold only the fields that the builders read and are
 * cast to the full types. Expected values are the literal labels and texts, so a change of wording
 * or rounding shows up here.
 */
import { expect, it } from 'vitest'
import type { DailyReport, WeeklyReport } from '../cloud/teaching/reports.ts'
import { buildDaily, buildWeekly, dailyStats, type Figure } from './report-models.ts'

const nobody = { profile: null, note: null, topMistakes: [] }
/**
 * Keyed by label, so a missing or additional figure fails the comparison, though a changed order
 * doesn't.
 */
const written = (figures: readonly Figure[]) => Object.fromEntries(figures.map(({ label, value }) => [label, value]))

it("reads a day's counters", () => {
  // Covers null, negative and unreadable counters, which all become 0. Time alone leaves a day
  // inactive, while a single phrase action makes it active.
  const cases: [row: object | null, wordNew: number, active: boolean][] = [
    [{ new_words: 5 }, 5, true],
    [{ new_words: null }, 0, false],
    [{ new_words: -4, correct_answers: 'x' }, 0, false],
    [{ study_seconds: 900 }, 0, false],
    [{ phrase_total_actions: 1 }, 0, true],
    [null, 0, false],
  ]
  for (const [row, wordNew, active] of cases) expect(dailyStats(row), JSON.stringify(row)).toMatchObject({ wordNew, active })
})

it('tells of a day', () => {
  // 2 right of 3 are 66.7, written as 67%. 59.5 seconds round to 60 and so make a minute. 35 of 30
  // stays 35/30 in the figure, but the PDF's percentage stops at 100.
  const daily = { new_words: 35, target_new: 30, reviewed_words: 9, correct_answers: 2, wrong_answers: 1, study_seconds: 59.5 }
  const report = buildDaily({ ...nobody, daily } as DailyReport, '2026-03-07')
  expect(written(report.core)).toEqual({ 新学单词: '35', 复习单词: '9', 首次作答正确率: '67%', 学习时长: '1分钟' })
  expect(written(report.completion)).toEqual({ 新词目标: '35/30', 有效作答: '3次' })
  expect(report).toMatchObject({ studentName: '学生', phraseStats: [], pdf: { title: '学生学习日报', newWordCompletionPercent: 100 } })

  const targetOn = (daily: object) => written(buildDaily({ ...nobody, daily } as DailyReport, '2026-03-07').completion).新词目标
  expect(targetOn({ new_words: 4, new_phrases: 2, target_new: 10 }), 'phrases count as well').toBe('6/10')
  expect(targetOn({ new_words: 5, target_new: 40, asked_new: 5 }), 'what was asked, not what was planned').toBe('5/5')
  // An `asked_new` of 0 is an answer, so the planned 40 doesn't step in and the figure is left
  // out.
  expect(targetOn({ new_words: 0, target_new: 40, asked_new: 0 }), 'there was only something to review').toBe(undefined)

  const flawlessWith = (daily: object) => buildDaily({ ...nobody, daily } as DailyReport, '2026-03-07').flawless
  // A right phrase answer spoils nothing; a wrong one does, whether for a phrase or a word.
  expect([{ phrase_correct_answers: 1 }, { phrase_wrong_answers: 1 }, { wrong_answers: 1 }].map(flawlessWith)).toEqual([true, false, false])

  const empty = buildDaily({ ...nobody, daily: null }, '2026-03-07')
  expect(empty.core.map(({ value }) => value)).toEqual(['0', '0', '—', '0秒'])
  expect(written(empty.completion)).toEqual({ 有效作答: '0次' })
})

it('tells of a week', () => {
  const day = (study_date: string, more: object) => ({ study_date, new_words: 0, ...more })
  // The second day has only time, so two days are active. New words are 10 + 19 - 4 learnt twice =
  // 25, or 12.5 for each active day. The times add up to 5,400 seconds, an hour and a half.
  const bundle = {
    ...nobody,
    profile: { id: 'a', display_name: '', email: 'lin@example.com' },
    daily: [
      day('2026-12-21', { new_words: 10, target_new: 10, correct_answers: 1, wrong_answers: 1, study_seconds: 3660 }),
      day('2026-12-22', { study_seconds: 1740 }),
      day('2026-12-27', { new_words: 19, phrase_total_actions: 3 }),
    ],
    newTwice: { words: 4, phrases: 0 },
    progress: [
      { word_id: 'a', mastery_stage: 'mastered' },
      { word_id: 'b', mastery_stage: 'learning' },
      { word_id: 'known', mastery_stage: 'learning' },
    ],
    ownEntries: [{ user_entry_id: 'e', mastery_stage: 'consolidating' }],
    known: [{ content_type: 'word', content_id: 'known' }],
    weakItems: [{}],
  } as unknown as WeeklyReport
  const report = buildWeekly(bundle, '2026-12-21')
  expect(written(report.core)).toEqual({
    有效学习天数: '2天',
    新学单词: '25',
    复习单词: '0',
    首次作答正确率: '50%',
    学习总时长: '1小时30分钟',
    日均新词: '12.5',
  })
  // The last day keeps its own 19: words learnt twice are taken off the week's sum, not off a day.
  expect([report.dailyRows[0], report.dailyRows[6]]).toEqual([
    ['12/21', '10', '0', '50%', '1小时01分钟', '10/10'],
    ['12/27', '19', '0', '—', '0秒', '—'],
  ])
  // The word marked as known counts as mastered although its stage says learning, which makes two.
  expect(written(report.vocabularyStates)).toEqual({ 学习中: '1', 巩固中: '1', 已掌握: '2', 重点加强: '1' })
  // The display name is empty, so the part of the address before the @ is used. Phrase actions
  // alone bring no phrase figures into a week.
  expect(report).toMatchObject({ studentName: 'lin', phraseStats: [], period: { end: '2026-12-27' }, pdf: { endDate: '2026-12-27' } })
})
