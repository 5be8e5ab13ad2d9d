/*
 * Turns what was read about a student's day or week into a model of finished texts, for the screen
 * and for the PDF. `dailyStats` makes plain numbers of each row; `buildDaily` takes one such day,
 * while `weekOf` lines up seven and sums them for `buildWeekly`. The helpers between them write
 * accuracy, durations and targets the same way everywhere. Each model carries a `pdf` part made
 * from the same numbers under other names, so a change of a figure usually concerns both. Nothing
 * is fetched or stored here; the only outside state is the chosen student's id, used when the
 * profile has none.
 */
import type { DailyReport, ReportType, TeacherNote, TopMistake, WeeklyReport } from '../cloud/teaching/reports.ts'
import { wordStages } from '../cloud/teaching/students.ts'
import { state } from '../core/state.ts'
import type { Loose } from '../engine/loose.ts'
import { addStudyDays } from '../engine/study-day.ts'
import type { StudyDay } from '../engine/types.ts'
import { type DailyRow, normalizeDailyRows } from './statistics.ts'

/** What a report says of a day or a week. Hosts write it into a file of their own: its names and texts are fixed. */

/** What the reports call a day's counters. */
const COUNTERS = {
  wordNew: 'new_words',
  wordReviewed: 'reviewed_words',
  wordCorrect: 'correct_answers',
  wordWrong: 'wrong_answers',
  wordSeconds: 'study_seconds',
  phraseNew: 'new_phrases',
  phraseReviewed: 'reviewed_phrases',
  phraseCorrect: 'phrase_correct_answers',
  phraseWrong: 'phrase_wrong_answers',
  phraseSeconds: 'phrase_study_seconds',
  targetNew: 'target_new',
  totalActions: 'total_actions',
  phraseActions: 'phrase_total_actions',
} as const
type Counter = keyof typeof COUNTERS
/**
 * Both `dailyStats` and the sums of `weekOf` go through this list, so a counter added above is
 * read and summed without further code.
 */
const NAMES = Object.keys(COUNTERS) as Counter[]

export interface ReportDailyStats extends Record<Counter, number> {
  totalSeconds: number
  hasPhrase: boolean
  /** Something was answered; time alone doesn't count. */
  active: boolean
}

/**
 * Null and missing become 0, "12" becomes 12, -4 becomes 0, and "x" or an infinite value becomes
 * 0. Everything later can therefore add and divide without looking again.
 */
const count = (value: unknown) => {
  const number = Number(value ?? 0)
  return Number.isFinite(number) ? Math.max(0, number) : 0
}

/** 0 everywhere for a day without a row. */
export function dailyStats(row?: DailyRow | null): ReportDailyStats {
  const columns: Loose = row ?? {}
  const stats = Object.fromEntries(NAMES.map(name => [name, count(columns[COUNTERS[name]])])) as Record<Counter, number>
  const { phraseNew, phraseReviewed, phraseCorrect, phraseWrong, phraseSeconds, phraseActions } = stats
  // Time is kept out of this sum because `active` mustn't see it; `hasPhrase` adds it again.
  const phrases = phraseNew + phraseReviewed + phraseCorrect + phraseWrong + phraseActions
  const words = stats.wordNew + stats.wordReviewed + stats.wordCorrect + stats.wordWrong + stats.totalActions
  // The spread has to come first, so that the `targetNew` below replaces the one read from
  // `target_new` alone. With 5 asked and 40 planned the target is 5. An asked 0 stays 0, since
  // only null or a missing value falls back to the plan.
  return {
    ...stats,
    // Older devices tell only what was planned.
    targetNew: count(row?.asked_new ?? row?.target_new),
    totalSeconds: stats.wordSeconds + phraseSeconds,
    hasPhrase: phrases + phraseSeconds > 0,
    active: words + phrases > 0,
  }
}

export interface Figure {
  label: string
  value: string
}

/**
 * `Type` is a literal, so checking `reportType` tells TypeScript which of the two models it has,
 * and with it which other fields there are.
 */
interface Report<Type extends ReportType, Pdf> {
  reportType: Type
  title: string
  studentId: string
  studentName: string
  period: { start: StudyDay; end: StudyDay; label: string }
  core: Figure[]
  /** Empty when no phrases were studied. */
  phraseStats: Figure[]
  /**
   * At most 4 for a day and 6 for a week, cut by the builders.
   */
  topMistakes: TopMistake[]
  /** No first answer was wrong, of whatever kind. */
  flawless: boolean
  /**
   * Never null: a note that isn't there gives two empty strings.
   */
  note: { teacherComment: string; nextPeriodPlan: string }
  pdf: Pdf
}
/**
 * The PDF's type is taken from the function that makes it, so a field changed there changes here
 * too.
 */
export interface DailyReportModel extends Report<'daily', ReturnType<typeof dailyPdf>> {
  completion: Figure[]
  wordStats: Figure[]
}
export interface WeeklyReportModel extends Report<'weekly', ReturnType<typeof weeklyPdf>> {
  /** Date, new, reviewed, accuracy, time, target. */
  dailyRows: string[][]
  vocabularyStates: Figure[]
}
export type LearningReportModel = DailyReportModel | WeeklyReportModel

// How figures are written

const figures = (values: Record<string, string | number>): Figure[] =>
  Object.entries(values).map(([label, value]) => ({ label, value: String(value) }))

/**
 * No answers give a dash rather than 0%, which would read as everything wrong. 2 right and 1 wrong
 * give 67%.
 */
const accuracy = (correct: number, wrong: number) => (correct + wrong > 0 ? `${Math.round((correct * 100) / (correct + wrong))}%` : '—')

function duration(time: number) {
  // Rounded before the unit is chosen: 59.5 becomes 60 and so one minute, not 60 seconds.
  const seconds = Math.round(time)
  const minutes = Math.floor(seconds / 60)
  if (seconds < 60) return `${seconds}秒`
  if (minutes < 60) return `${minutes}分钟`
  // Seconds are dropped from a minute on, and minutes have two digits after an hour: 3,660 seconds
  // are 1小时01分钟, and 7,200 are just 2小时.
  return `${Math.floor(minutes / 60)}小时${minutes % 60 ? `${String(minutes % 60).padStart(2, '0')}分钟` : ''}`
}

const learntOn = ({ wordNew, phraseNew }: ReportDailyStats) => wordNew + phraseNew
/** What was learnt in all books, and what the day asked for. */
const targetOf = (day: ReportDailyStats) => (day.targetNew > 0 ? `${learntOn(day)}/${day.targetNew}` : '')

type Bundle = Pick<DailyReport, 'profile' | 'note'>
/**
 * Uses `||`, so an empty display name is passed over as well as a missing one: then comes the
 * address up to the @, and last a general word for a student.
 */
const nameOf = ({ profile }: Bundle) => profile?.display_name || profile?.email?.split('@')[0] || '学生'
export const noteOf = ({ note }: { note: TeacherNote | null }) => ({
  teacherComment: note?.teacher_comment ?? '',
  nextPeriodPlan: note?.next_period_plan ?? '',
})
/**
 * Without a profile this is the student chosen at the moment of building, or an empty string if
 * there is none.
 */
const studentIdOf = ({ profile }: Bundle) => profile?.id || String(state.ui.studentId ?? '')

// The reports

export function buildDaily(bundle: DailyReport, date: StudyDay): DailyReportModel {
  // A day without a row becomes all zeros, so a whole report is still built.
  const day = dailyStats(bundle.daily)
  const { wordNew, wordReviewed, wordCorrect, wordWrong } = day
  const right = accuracy(wordCorrect, wordWrong)
  // Empty without a target. Spreading an empty string adds no keys, so `completion` then has no
  // target figure at all.
  const target = targetOf(day)
  // Cut once, so that the screen and the PDF list the same words.
  const topMistakes = bundle.topMistakes.slice(0, 4)
  return {
    reportType: 'daily',
    title: '学习日报',
    studentId: studentIdOf(bundle),
    studentName: nameOf(bundle),
    period: { start: date, end: date, label: date },
    core: figures({ 新学单词: wordNew, 复习单词: wordReviewed, 首次作答正确率: right, 学习时长: duration(day.totalSeconds) }),
    completion: figures({ ...(target && { 新词目标: target }), 有效作答: `${wordCorrect + wordWrong}次` }),
    wordStats: figures({
      新学: `${wordNew}词`,
      复习: `${wordReviewed}词`,
      答对: `${wordCorrect}次`,
      答错: `${wordWrong}次`,
      正确率: right,
      单词学习时长: duration(day.wordSeconds),
    }),
    phraseStats: day.hasPhrase
      ? figures({
          新学词组: `${day.phraseNew}组`,
          复习词组: `${day.phraseReviewed}组`,
          答对: `${day.phraseCorrect}次`,
          答错: `${day.phraseWrong}次`,
          正确率: accuracy(day.phraseCorrect, day.phraseWrong),
          词组学习时长: duration(day.phraseSeconds),
        })
      : [],
    topMistakes,
    flawless: day.wordWrong + day.phraseWrong === 0,
    note: noteOf(bundle),
    pdf: dailyPdf(bundle, date, day, topMistakes),
  }
}

function dailyPdf(bundle: DailyReport, date: StudyDay, day: ReportDailyStats, topMistakes: TopMistake[]) {
  // Right and wrong are those of words only, as in the core figures, while the percentage counts
  // new phrases too. 35 of 30 would be 117 and is held at 100; without a target it is 0.
  const { wordNew, wordReviewed, wordCorrect, wordWrong, targetNew } = day
  const { teacherComment, nextPeriodPlan } = noteOf(bundle)
  return {
    title: `${nameOf(bundle)}学习日报`,
    reportDate: date,
    newWords: wordNew,
    reviewWords: wordReviewed,
    firstAttemptAccuracy: accuracy(wordCorrect, wordWrong),
    studyDuration: duration(day.totalSeconds),
    dailyNewWordGoal: targetNew,
    newWordCompletionPercent: targetNew > 0 ? Math.min(100, Math.round((learntOn(day) * 100) / targetNew)) : 0,
    effectiveAnswers: wordCorrect + wordWrong,
    correctAnswers: wordCorrect,
    wrongAnswers: wordWrong,
    wordStudyDuration: duration(day.wordSeconds),
    topMistakes,
    teacherComment,
    tomorrowSuggestion: nextPeriodPlan,
  }
}

type Week = ReturnType<typeof weekOf>

function weekOf(bundle: WeeklyReport, monday: StudyDay) {
  const known = normalizeDailyRows(bundle.daily)
  // Always seven entries in order from Monday. A date without a row gives `undefined`, which
  // `dailyStats` turns into zeros, so the table has no gaps and `days[6]` is there.
  const days = Array.from({ length: 7 }, (_, i) => {
    const date = addStudyDays(monday, i)
    return { date, ...dailyStats(known.get(date)) }
  })
  const sum = Object.fromEntries(NAMES.map(name => [name, days.reduce((total, day) => total + day[name], 0)])) as Record<Counter, number>
  // What was counted as new twice in the week comes off the sums only. Days with 10 and 19 keep
  // those numbers, while the week with 4 twice says 25. This has to happen before `newPerDay` is
  // worked out.
  sum.wordNew -= bundle.newTwice.words
  sum.phraseNew -= bundle.newTwice.phrases
  const activeDays = days.filter(day => day.active).length
  // `newPerDay` divides by the active days, not by seven, and keeps one decimal: 25 words on 2
  // days give 250 / 2 = 125, then 12.5. Phrases aren't in it, and a week without an active day
  // gets a dash.
  return {
    ...sum,
    days,
    activeDays,
    right: accuracy(sum.wordCorrect, sum.wordWrong),
    time: duration(sum.wordSeconds + sum.phraseSeconds),
    newPerDay: activeDays > 0 ? String(Math.round((sum.wordNew * 10) / activeDays) / 10) : '—',
  }
}

/** Of all words of the student, not only the week's. What needs work is of every kind, and counts at its stage as well. */
function vocabularyStates(bundle: WeeklyReport) {
  const { learning, consolidating, mastered } = wordStages(bundle)
  // These names go into the PDF part unchanged, so renaming one changes what the PDF is given.
  return { learningCount: learning, consolidatingCount: consolidating, masteredCount: mastered, intensiveCount: bundle.weakItems.length }
}

export function buildWeekly(bundle: WeeklyReport, monday: StudyDay): WeeklyReportModel {
  const week = weekOf(bundle, monday)
  // Counts six days on from whatever it is given; that `monday` is a Monday is up to the caller.
  const sunday = addStudyDays(monday, 6)
  const states = vocabularyStates(bundle)
  const topMistakes = bundle.topMistakes.slice(0, 6)
  // Time counts, so phrases that were only looked at still bring their figures. Phrase actions
  // alone don't, although they make a day active.
  const phrases = week.phraseNew + week.phraseReviewed + week.phraseCorrect + week.phraseWrong + week.phraseSeconds
  return {
    reportType: 'weekly',
    title: '学习周报',
    studentId: studentIdOf(bundle),
    studentName: nameOf(bundle),
    period: { start: monday, end: sunday, label: `${monday} 至 ${sunday}` },
    core: figures({
      有效学习天数: `${week.activeDays}天`,
      新学单词: week.wordNew,
      复习单词: week.wordReviewed,
      首次作答正确率: week.right,
      学习总时长: week.time,
      日均新词: week.newPerDay,
    }),
    dailyRows: week.days.map(day => [
      day.date.slice(5).replace('-', '/'),
      String(day.wordNew),
      String(day.wordReviewed),
      accuracy(day.wordCorrect, day.wordWrong),
      duration(day.totalSeconds),
      targetOf(day) || '—',
    ]),
    vocabularyStates: figures({
      学习中: states.learningCount,
      巩固中: states.consolidatingCount,
      已掌握: states.masteredCount,
      重点加强: states.intensiveCount,
    }),
    phraseStats:
      phrases > 0
        ? figures({
            新学词组: `${week.phraseNew}组`,
            复习词组: `${week.phraseReviewed}组`,
            词组正确率: accuracy(week.phraseCorrect, week.phraseWrong),
            词组学习时长: duration(week.phraseSeconds),
          })
        : [],
    topMistakes,
    flawless: week.wordWrong + week.phraseWrong === 0,
    note: noteOf(bundle),
    pdf: weeklyPdf(bundle, week, states, topMistakes),
  }
}

function weeklyPdf(bundle: WeeklyReport, week: Week, states: ReturnType<typeof vocabularyStates>, topMistakes: TopMistake[]) {
  // Takes the same week and states as the screen, so nothing is counted anew. Its rows have named
  // fields instead of positions, and full dates where the table writes 12/21.
  return {
    title: `${nameOf(bundle)}学习周报`,
    startDate: week.days[0].date,
    endDate: week.days[6].date,
    effectiveStudyDays: week.activeDays,
    newWords: week.wordNew,
    reviewWords: week.wordReviewed,
    firstAttemptAccuracy: week.right,
    totalStudyDuration: week.time,
    avgDailyNewWords: week.newPerDay,
    dailyRows: week.days.map(day => ({
      date: day.date,
      newWords: day.wordNew,
      reviewWords: day.wordReviewed,
      accuracy: accuracy(day.wordCorrect, day.wordWrong),
      duration: duration(day.totalSeconds),
      goalCompletion: targetOf(day) || '—',
    })),
    vocabularyStates: states,
    topMistakes,
  }
}
