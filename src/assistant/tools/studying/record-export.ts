/*
 * Turns learning records into a downloaded JSON or CSV file for an assistant tool. The caller's
 * own records as JSON with no period go through the device's exporter; every other request reads
 * the cloud in one parallel batch. Those rows pass an ownership check and a date limit before they
 * are written as JSON or flattened into a table. Ownership or save failures are thrown, so a
 * result with the success flags is returned only once the export has reported success.
 */
import { getDailyHistory, getLearningEventsHistory, getOtherEventsHistory } from '../../../cloud/learning/events.ts'
import { getPhraseProgressHistory, getProgressHistory, getUnmatchedProgressHistory } from '../../../cloud/learning/progress.ts'
import { getSettingsForUser } from '../../../cloud/settings.ts'
import { saveFile, tableCell } from '../../../core/files/save-file.ts'
import { exportLearningRecords as exportOwnLearningRecords } from '../../../dictation/records-export.ts'
import { addStudyDays, studyDayStart, timestampOf } from '../../../engine/study-day.ts'
import { currentStudyDay } from '../../../learning/study-day.ts'
import { described, enumeration, idOrName, object } from '../schema.ts'
import { actionFailed, run, type ToolContext, type ToolResult, tool } from '../tool.ts'
import { studentFor } from './book-source.ts'

/** Learning records as a file: what this device knows of the learner's own, or what the backend has of anybody they may see. */

interface RecordArguments {
  format?: 'json' | 'csv'
  studentId?: string
  /**
   * Leaving this out is not the same as 'all': the caller's own JSON export then comes from the
   * device, while an explicit 'all' reads the cloud.
   */
  period?: keyof typeof DAYS
}

/**
 * Study days counted with today included; 0 means no lower limit.
 */
const DAYS = { all: 0, today: 1, week: 7, month: 30 }

async function exportRecords(args: RecordArguments, context: ToolContext): Promise<ToolResult> {
  const { format = 'json', period } = args
  const { userId } = context.identity
  // A blank or whitespace-only id counts as missing and means the caller.
  const ownerId = args.studentId?.trim() || userId
  // Prepared early, but both paths throw on a falsy export result before these flags can be
  // returned.
  const done = { exported: true, verified: true, goalCompleted: true, ownerId, format }
  if (ownerId === userId && format === 'json' && !period) {
    if (!(await run(context, () => exportOwnLearningRecords()))) throw actionFailed('学习记录尚未成功导出')
    return { ...done, eventHistory: 'device-retained', summary: '本人的学习记录已导出' }
  }
  // For another owner the student lookup comes before any record is read, so a lookup that throws
  // ends the export there.
  const whose = ownerId === userId ? '本人的' : `${(await studentFor(ownerId, context)).name}的`
  const records = await readRecords(ownerId, period ?? 'all', context)
  // Colons and dots in the time become dashes, so T08:30:00.000Z ends up as T08-30-00-000Z and the
  // only dot left is the one before the extension.
  const fileName = `Quillora_learning_${ownerId}_${records.exportedAt.replace(/[:.]/g, '-')}.${format}`
  const [type, text] = format === 'csv' ? ['text/csv', tableOf(records)] : ['application/json', JSON.stringify(records)]
  if (!(await run(context, () => saveFile(fileName, type, text)))) throw actionFailed('学习记录下载未完成')
  const { word, phrase, unmatched } = records.events
  // Counts answers only; progress and daily rows are in the JSON but not in this number.
  const recordCount = word.length + phrase.length + unmatched.length
  const days = DAYS[period ?? 'all']
  // Who wanted those of last month has to see that these are others.
  const when = days > 1 ? `最近${days}天的` : days ? '今天的' : '全部'
  const summary = `${whose}${when}学习记录已导出，共 ${recordCount} 次作答`
  return { ...done, fileName, recordCount, coverage: records.coverage, period: period ?? 'all', summary }
}

const mismatch = (message: string) => actionFailed(message, 'ASSISTANT_RECORD_SCOPE_MISMATCH')

/**
 * These can be constants because the reads are awaited together: one that rejects ends the export
 * before this object is returned. A read added or dropped there needs its key changed here.
 */
const COVERAGE = {
  wordProgress: true,
  phraseProgress: true,
  daily: true,
  wordEvents: true,
  unmatchedProgress: true,
  phraseEvents: true,
  unmatchedEvents: true,
}

/**
 * The owner picks the rows, while the session identity stays that of the caller, also when the two
 * differ.
 */
async function readRecords(ownerId: string, period: keyof typeof DAYS, context: ToolContext) {
  const { identity: sessionIdentity, signal } = context
  const options = { sessionIdentity, signal }
  // The order of these calls must match the destructuring of `read` below.
  const read = await run(context, () =>
    Promise.all([
      getProgressHistory(ownerId, null, options),
      getPhraseProgressHistory(ownerId, null, options),
      getUnmatchedProgressHistory(ownerId, null, options),
      getDailyHistory(ownerId, null, options),
      getLearningEventsHistory(ownerId, null, null, options),
      getOtherEventsHistory('phrase_learning_events', ownerId, options),
      getOtherEventsHistory('user_unmatched_learning_events', ownerId, options),
      getSettingsForUser(ownerId, options),
    ]),
  )
  const days = DAYS[period]
  // Today is one of the days: for a week, 1 - 7 = -6, so the range starts six study days before
  // the current one. For 'all' the 0 short-circuits and stays the limit.
  const earliest = days && studyDayStart(addStudyDays(currentStudyDay(), 1 - days))
  // Ownership is tested before time, so a foreign row stops the export even if its date would have
  // excluded it.
  const within = <Row extends object>(rows: readonly Row[]) => rows.filter(row => isOwn(row, ownerId) && timeOf(row) >= earliest)
  const [words, phrases, entries, daily, wordEvents, phraseEvents, entryEvents, settings] = read
  // Missing settings, or settings without an owner, pass; only a different owner is refused.
  if (settings?.user_id && settings.user_id !== ownerId) throw mismatch('设置与所选账号不匹配')
  return {
    format: 'quillora-cloud-learning-records',
    version: 1,
    ownerId,
    exportedAt: new Date().toISOString(),
    period,
    progress: { words: within(words), phrases: within(phrases), unmatched: within(entries) },
    activity: within(daily),
    events: { word: within(wordEvents), phrase: within(phraseEvents), unmatched: within(entryEvents) },
    settings,
    eventHistory: 'cloud-all-types',
    coverage: COVERAGE,
  }
}

/**
 * Throws where a filter would return false, so a foreign row, or one without an owner, fails the
 * whole export and is not silently dropped.
 */
function isOwn(row: object, ownerId: string) {
  if ((row as { user_id?: string }).user_id !== ownerId) throw mismatch('学习记录与所选账号不匹配')
  return true
}

/**
 * A creation time comes first. Rows with only a study date count from the start of that study day,
 * and the rest fall back to the first study and then the last update. So a word first studied 40
 * days ago and updated yesterday is outside 'month'.
 */
function timeOf(row: object): number {
  const { created_at, study_date, first_studied_at, updated_at } = row as Record<string, unknown>
  return created_at || !study_date ? timestampOf(created_at || first_studied_at || updated_at) : studyDayStart(study_date)
}

/**
 * Null and undefined become empty cells, while 0 stays "0"; `join()` without an argument puts
 * commas between them.
 */
const line = (...cells: unknown[]) => cells.map(cell => tableCell(String(cell ?? ''))).join()

interface Answer {
  created_at?: unknown
  /**
   * Wins when filled; otherwise the first attempt decides, and an answer with neither is written
   * as wrong.
   */
  question_result?: unknown
  first_attempt_correct?: unknown
  response_time_ms?: unknown
  voided_at?: unknown
}
/** Answers that were taken back are none. */
const answerLines = <Row extends Answer>(kind: string, rows: readonly Row[], idOf: (row: Row) => unknown) =>
  rows
    .filter(({ voided_at }) => !voided_at)
    .map(row =>
      line(
        ...[kind, row.created_at, idOf(row)],
        ...[row.question_result || (row.first_attempt_correct ? 'correct' : 'wrong'), row.response_time_ms],
      ),
    )

/**
 * Only answers and daily activity go into the table; progress and settings are in the JSON alone.
 * Daily rows leave content and result blank so that they keep the five columns of the header.
 */
function tableOf({ events, activity }: Awaited<ReturnType<typeof readRecords>>): string {
  const lines = [
    'kind,date,content_id,result,response_time_ms',
    ...answerLines('word', events.word, row => row.word_id),
    ...answerLines('phrase', events.phrase, row => row.phrase_id),
    ...answerLines('unmatched', events.unmatched, row => row.user_entry_id),
    ...activity.map(day => line('daily', day.study_date, '', '', day.study_seconds)),
  ]
  // Without the mark at its beginning, spreadsheets take Chinese for something else.
  return `\ufeff${lines.join('\r\n')}`
}

/**
 * Called without arguments, this takes the device path, since the format defaults to JSON and no
 * period is set.
 */
export const exportLearningRecords = tool({
  name: 'export_learning_records',
  title: '导出学习记录',
  description: '一次实际导出本人的学习记录，或studentId这一名学生的，可completeAfterTools:true；无须先把全量记录发送给模型。',
  inputSchema: object({
    format: enumeration(['json', 'csv']),
    studentId: idOrName('student'),
    period: described(enumeration(['all', 'today', 'week', 'month']), 'week是最近7天，month是最近30天'),
  }),
  stages: ['确认本人或学生范围', '分页读取', '生成导出文件', '下载'],
  accountData: true,
  confirmation: false,
  work: exportRecords,
})
