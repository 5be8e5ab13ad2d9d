/*
 * Reads what a learner knows, has done and gets wrong, for the account itself or, in two of the
 * three tools, for a student. Results with many rows come in two forms: the full data for the
 * program and a modelResult with capped lists and sums for the model. A study day takes a way of
 * its own through readExportHistory, the reader that the papers of a day use as well, so both
 * speak of the same words. Without a day, the figures come from the summaries and daily rows.
 */
import { getPublishedWordbooks } from '../../../cloud/content.ts'
import {
  type ErrorSummary,
  getLearningDiagnosisFacts,
  getRecentWordErrorSummary,
  getWordErrorSummary,
  type RecentErrors,
  type WordErrors,
} from '../../../cloud/learning/diagnosis.ts'
import { getCompletedVocabularyTests } from '../../../cloud/learning/vocabulary-tests.ts'
import { getStudentDashboard, getWeakItems, type StudentData, type WeakItem, wordStages } from '../../../cloud/teaching/students.ts'
import { getLearningTasksForStudent, taskOn } from '../../../cloud/teaching/tasks.ts'
import { newOnTwoDays } from '../../../engine/day-work.ts'
import type { ProgressEntry } from '../../../engine/types.ts'
import { progressSummary } from '../../../learning/counts.ts'
import { progressRecords } from '../../../learning/roster.ts'
import { directionGap } from '../../../teaching/diagnosis-rules.ts'
import { activeStudyDays, type DailyRow, dailyValue, learningTotals, ownDailyRows } from '../../../teaching/statistics.ts'
import { askingOf, assignedWordbooks, itemsOf } from '../../../teaching/student-data.ts'
import { calendarDay, dateKey } from '../keys.ts'
import { boolean, idOrName, integer, object, text } from '../schema.ts'
import { ownGiven } from '../teaching/assignments.ts'
import { pageOf, paging, run, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { studentFor } from './book-source.ts'
import { readExportHistory } from './day-history.ts'

/** What learners know, and what they get wrong. */

/** The weak items of the account itself, or of a student whom it may look after. */
export const weakItems = (context: ToolContext, ownerId: string): Promise<WeakItem[]> => run(context, () => getWeakItems(ownerId))

/**
 * The result keeps all weak items, while the model sees one page of them under shorter names.
 */
export const getWeakWords = tool({
  name: 'get_weak_words',
  title: '查询薄弱词',
  reads: true,
  description: '读取本人或有权查看学生的真实薄弱词和错误次数，可据此整理词书。',
  inputSchema: object({ studentId: idOrName('student'), ...paging }),
  accountData: true,
  async work({ studentId, ...wanted }, context) {
    // An empty studentId counts as none and means the account itself.
    const items = await weakItems(context, studentId || context.identity.userId)
    const page = pageOf(items, wanted)
    const shown = page.items.map(({ content_type, content_id, display_text, meaning_zh, wrong_count, weakness_score }) => ({
      word: display_text,
      meaning: meaning_zh,
      wrongCount: wrong_count,
      weaknessScore: weakness_score,
      contentType: content_type,
      contentId: content_id,
    }))
    return { items, modelResult: { ...page, items: shown } }
  },
})

// Everything about one learner

const DAYS_SHOWN = 35
/**
 * Also the limit for assessments and for the account's assigned word books.
 */
const TASKS_SHOWN = 20

/** Of several that are open on a day, the newest counts: whoever doesn't hear it adds them up. */
const tasksShown = (tasks: StudentData['tasks'], books: readonly { id: string; name: string }[]) =>
  tasks.slice(0, TASKS_SHOWN).map(({ id, book_id, daily_new_words, start_date, due_date, status, note }) => ({
    id,
    bookId: book_id,
    book: books.find(each => each.id === book_id)?.name,
    countsToday: id === taskOn(tasks, calendarDay())?.id,
    dailyNewWords: daily_new_words,
    startDate: start_date,
    dueDate: due_date,
    status,
    note,
  }))

/** Days as reports tell of them. The diagnosis has all answers that were ever given. */
const daysShown = (rows: readonly DailyRow[]) =>
  rows.slice(0, DAYS_SHOWN).map(day => ({
    date: day.study_date,
    newWords: day.new_words,
    reviewed: day.reviewed_words,
    correct: day.correct_answers,
    wrong: day.wrong_answers,
    newPhrases: day.new_phrases,
    reviewedPhrases: day.reviewed_phrases,
    correctPhrases: day.phrase_correct_answers,
    wrongPhrases: day.phrase_wrong_answers,
    seconds: dailyValue(day, 'seconds'),
  }))

/**
 * Reaches further back than the single days, so older work still shows up as sums.
 */
const MONTHS_SHOWN = 24

/** What the days of each month add up to, words and phrases together: the single days soon begin in the middle of one. */
function monthsShown(rows: readonly DailyRow[], progress: readonly ProgressEntry[]) {
  // Worked out once from the whole progress and handed to the totals of each month, since a single
  // month's rows can't show what was new on two days.
  const newTwice = newOnTwoDays(progress)
  // Cuts 2030-03-09 down to 2030-03; rows without a date share the empty month.
  const monthOf = ({ study_date = '' }: DailyRow) => study_date.slice(0, 7)
  // A Set keeps the order of first appearance, so the months stand as the rows do and the cut
  // keeps those that come first.
  return [...new Set(rows.map(monthOf))].slice(0, MONTHS_SHOWN).map(month => {
    const days = rows.filter(row => monthOf(row) === month)
    const { newWords, reviewWords, seconds } = learningTotals(days, newTwice)
    // Counts the days with activity, which can be fewer than the month's rows.
    return { month, studyDays: activeStudyDays(days).size, new: newWords, reviewed: reviewWords, seconds }
  })
}

/** What the model is shown of a student: sums in place of a row for every word. */
function studentSummary(student: StudentData, weak: number, books: Parameters<typeof tasksShown>[1]) {
  // Works on data already fetched and asks for nothing more; the weak items come in as a number,
  // as the caller has read them separately.
  const { profile, progress, phrases, ownEntries, known, daily, tasks, assignedWordbookItems, settings } = student
  // Own entries that were merged are left out: 300 progress records and 20 entries, 5 of them
  // merged, make 315.
  const studied = progress.length + ownEntries.filter(entry => !entry.merged_at).length
  return {
    profile: { id: profile.id, name: profile.display_name },
    selectedBook: settings?.selected_book_code ?? null,
    words: { studied, weak, stages: wordStages({ progress, ownEntries, known }) },
    phrases: { studied: phrases.length },
    days: daysShown(daily),
    months: monthsShown(
      daily,
      itemsOf(student).map(([, item]) => item),
    ),
    tasks: tasksShown(tasks, books),
    assignedWordbooks: assignedWordbooks(assignedWordbookItems, askingOf(student)).map(({ title, assignment, metrics }) => ({
      title,
      status: assignment.status,
      startDate: assignment.start_date,
      dueDate: assignment.due_date,
      items: metrics.total,
      learned: metrics.completed,
    })),
  }
}

/**
 * Limit for each of the three lists of a day, not for all together.
 */
const WORDS_SHOWN = 200

/** What a learner has newly learnt, reviewed and answered wrongly on one study day. */
async function wordsOfDay(day: string, ownerId: string, context: ToolContext): Promise<ToolResult> {
  // The order has to match the names the results are unpacked into below.
  const sources = ['new', 'review', 'wrong'] as const
  const found = await Promise.all(sources.map(source => readExportHistory(day, source, ownerId, context)))
  // Each list is reduced to word and meaning before it is paged, so the model gets no ids here.
  const [learned, reviewed, wrong] = found.map(({ items }) =>
    pageOf(
      items.map(({ word, meaning }) => ({ word, meaning })),
      { limit: WORDS_SHOWN },
    ),
  )
  // One list with a gap is enough. Unlike the export of a paper, which refuses such a day, this
  // still returns the words that were found and adds the advice to try again.
  const isPart = found.some(({ incomplete, unresolvedCount }) => incomplete || unresolvedCount > 0)
  return { studyDay: day, learned, reviewed, wrong, ...(isPart && { summary: '这一天的记录没有读全，请联网后重试' }) }
}

export const getLearningData = tool({
  name: 'get_learning_data',
  title: '读取学习数据',
  reads: true,
  description:
    '读取本人或有权查看学生的完整学情、最近的日记录、各月合计（months）、老师布置的任务、词书和默写（dictations，completed是已交）、测评；words是所有词书合计；不把生成内容记成真实成绩。要今天或某一天新学、复习、答错了哪些词，给studyDay（YYYY-MM-DD）。全班一起比用get_teacher_dashboard。',
  inputSchema: object({ studentId: idOrName('student'), studyDay: text(10) }),
  accountData: true,
  // Three ways lead out: the words of one study day, the dashboard of a student, or the account's
  // own data. The day is looked at first, so with one given the broader reading is skipped.
  async work({ studentId, studyDay }, context): Promise<ToolResult> {
    const own = context.identity.userId
    if (studyDay) {
      // Awaited for its refusal alone: its result isn't used, and the reading starts only once the
      // student has been accepted.
      if (studentId && studentId !== own) await studentFor(studentId, context)
      return wordsOfDay(dateKey(studyDay, '学习'), studentId || own, context)
    }
    // Needed by both ways below, to put names to the book ids of the tasks.
    const books = await run(context, getPublishedWordbooks)
    if (studentId && studentId !== own) {
      const student = await run(context, () => getStudentDashboard(studentId))
      const weak = await weakItems(context, studentId)
      // The whole dashboard stays in the result for the program; the summary is what the model
      // reads.
      return { ...student, modelResult: studentSummary(student, weak.length, books) }
    }
    const facts = await run(context, () => getLearningDiagnosisFacts())
    // Copies both levels, so the gap between the directions is added without changing the facts
    // that were fetched.
    const diagnosis = { ...facts, directions: { ...facts.directions, en_minus_zh_gap_pp: directionGap(facts) } }
    const assessments = await run(context, getCompletedVocabularyTests)
    const tasks = await run(context, () => getLearningTasksForStudent(own))
    const { wordbooks, dictations } = await ownGiven(context)
    const { learned: studied, mastered } = progressSummary()
    // Takes the end of the list, so of 30 assessments the last 20 are shown.
    const tests = assessments.slice(-TASKS_SHOWN).map(test => ({
      type: test.test_type,
      completedAt: test.completed_at,
      items: test.item_count,
      correct: test.correct_count,
      vocabularySize: test.estimated_vocabulary_size,
    }))
    // The months need all rows. The list of days is cut on its own, so the sums don't shrink with
    // it.
    const rows = ownDailyRows()
    const days = daysShown(rows)
    const months = monthsShown(
      rows,
      progressRecords().map(({ progress }) => progress),
    )
    // They hold ids alone.
    const { training_recommendations: _, ...told } = diagnosis
    // Tasks and word books are capped here; dictations go through as ownGiven returns them.
    const work = { tasks: tasksShown(tasks, books), assignedWordbooks: wordbooks.slice(0, TASKS_SHOWN), dictations }
    const modelResult = { words: { studied, mastered }, diagnosis: told, days, months, assessments: tests, ...work }
    // Assessments and tasks are returned in full beside the shortened lists in modelResult.
    return { diagnosis, assessments, tasks, days, modelResult }
  },
})

// Wrong answers

const summaryOf = <Item extends RecentErrors | WordErrors>(found: ErrorSummary<Item>) => ({
  totalErrorWords: found.total_error_words,
  totalWrongEvents: found.total_wrong_events,
  offset: found.offset,
  limit: found.limit,
  totalReturned: found.items.length,
  hasMore: found.has_more,
  nextOffset: found.next_offset,
  items: found.items,
})

/**
 * An empty later page means only that there are no further words, so it must not claim that there
 * were no mistakes. The heading says “前10个” when the first page holds 10 and more follow; later
 * pages leave it out, as theirs aren't the first.
 */
function errorsText(days: number, { items, hasMore, offset }: ReturnType<typeof summaryOf<RecentErrors>>) {
  if (!items.length) return offset > 0 ? '这页没有其他错词。' : `近${days}天没有答错的单词。`
  const title = `近${days}天错词${hasMore && offset === 0 ? `（前${items.length}个）` : ''}`
  return [title, ...items.map(item => `${item.word} · ${item.wrong_count} 次`)].join('\n')
}

/**
 * The 30 days named in the description are for the model to fill in. The code has no such default:
 * without days it reads the whole history.
 */
export const getWordErrorHistory = tool({
  name: 'get_word_error_history',
  title: '查询错题统计',
  reads: true,
  description:
    '读取本人实际背词首答错次。问最近错词时设置days，问今天、昨天或某一天的用studyDay（YYYY-MM-DD），未指定天数用30，按期间错次每词汇总；present:true直接显示。省略days时分页读取全部历史的累计错次、正确次数和最近答错时间。此统计不含具体错因或拼写输入。',
  inputSchema: object({
    days: integer(1, 999),
    studyDay: text(10),
    limit: integer(1, 500),
    offset: integer(0, 1_000_000),
    present: boolean,
  }),
  presentResult: true,
  accountData: true,
  // A study day wins over days if both are given. The limit stays in args, because its default
  // depends on which way is taken.
  async work({ days, studyDay, offset = 0, present, ...args }, context): Promise<ToolResult> {
    const { identity: sessionIdentity, signal } = context
    if (studyDay) {
      const { items } = await readExportHistory(dateKey(studyDay, '学习'), 'wrong', sessionIdentity.userId!, context)
      const page = pageOf(items, { offset, limit: args.limit })
      const shown = page.items.map(({ word, meaning }) => ({ word, meaning }))
      // Lists all words of the day, though the result itself is paged. Line breaks within a
      // meaning become spaces, so each word keeps to one line.
      const text = [`${studyDay} 的错词`, ...items.map(({ word, meaning }) => `${word} · ${meaning.replaceAll('\n', ' ')}`)].join('\n')
      const presentation = { text: items.length > 0 ? text : `${studyDay} 没有答错的单词。` }
      return { ...page, studyDay, items: shown, ...(present && { presentation }) }
    }
    // A period shows 10 words unless told otherwise, the whole history 100.
    const page = { offset, limit: args.limit ?? (days ? 10 : 100), sessionIdentity, signal }
    // Without days, present has no effect: the totals go to the model as data.
    if (!days) return summaryOf(await run(context, () => getWordErrorSummary(page)))
    const summary = summaryOf(await run(context, () => getRecentWordErrorSummary({ ...page, days })))
    // The text is made from the same page as the data, so both show the same words.
    return { ...summary, days, ...(present && { presentation: { text: errorsText(days, summary) } }) }
  },
})
