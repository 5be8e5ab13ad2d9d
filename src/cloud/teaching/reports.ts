import { newOnTwoDays } from '../../engine/day-work.ts'
import { addStudyDays, studyDaySpan, timestampOf } from '../../engine/study-day.ts'
import type { StudyDay } from '../../engine/types.ts'
import { cloud } from '../cloud.ts'
import { AppError, errorStatus } from '../errors.ts'
import { getWordsByIds, getWrongAnswersByPeriod } from '../learning/records.ts'
import { getProfilesByIds, type ProfileSummary } from '../people.ts'
import { at, inBatches, MERGE_AND_TELL, select } from '../rest.ts'
import * as rows from '../rows.ts'
import { getKnownItems, getStudentEntries, getWeakItems, insistOn, type WeakItem } from './students.ts'

export type ReportType = 'daily' | 'weekly'

/** A word, phrase or entry whose first answer was wrong most often. */
export interface TopMistake {
  /** Its own id, whichever of these it is. */
  word_id: string
  word: string
  wrong_count: number
}

export const note = {
  id: '',
  student_id: '',
  teacher_id: '',
  report_type: 'daily' as ReportType,
  period_start: '',
  period_end: '',
  teacher_comment: '',
  next_period_plan: '',
  created_at: '',
  updated_at: '',
}
/** What a teacher writes into a report. */
export type TeacherNote = typeof note
export const NOTE_LIMIT: Record<ReportType, number> = { daily: 1000, weekly: 1500 }

interface Report {
  profile: ProfileSummary | null
  topMistakes: TopMistake[]
  note: TeacherNote | null
}
export interface DailyReport extends Report {
  daily: Partial<rows.StudyDailyRow> | null
}
/** An item that its learner has marked as known: whatever its progress says, it is mastered, and never due or weak. */
export type KnownItem = Pick<WeakItem, 'content_type' | 'content_id'>

export interface WeeklyReport extends Report {
  /** Oldest first. */
  daily: Partial<rows.StudyDailyRow>[]
  /** Of all words that the student has ever studied. */
  progress: Partial<rows.WordProgressRow>[]
  /** Of entries that no official word or phrase matches. */
  ownEntries: Partial<rows.UnmatchedProgressRow>[]
  /** How many items two days of the week count as new. */
  newTwice: { words: number; phrases: number }
  known: readonly KnownItem[]
  weakItems: readonly WeakItem[]
}

export async function loadDailyReport(studentId: string, day: StudyDay): Promise<DailyReport> {
  const [report, [daily = null]] = await Promise.all([loadReport(studentId, 'daily', day, day, 5), daysBetween(studentId, day, day)])
  return { ...report, daily }
}

export async function loadWeeklyReport(studentId: string, monday: StudyDay): Promise<WeeklyReport> {
  const sunday = addStudyDays(monday, 6)
  const stages = select('user_word_progress', ['word_id', 'mastery_stage'])
  const ownStages = select('user_unmatched_word_progress', ['user_entry_id', 'mastery_stage'])
  const [report, daily, progress, ownEntries, known, weakItems, words, phrases, entries] = await Promise.all([
    loadReport(studentId, 'weekly', monday, sunday, 8),
    daysBetween(studentId, monday, sunday),
    cloud.pagedRest<Partial<rows.WordProgressRow>>(stages + at`&user_id=eq.${studentId}&order=word_id`),
    cloud.pagedRest<Partial<rows.UnmatchedProgressRow>>(ownStages + at`&user_id=eq.${studentId}&merged_at=is.null&order=user_entry_id`),
    getKnownItems(studentId),
    getWeakItems(studentId),
    countNewTwice('user_word_progress', 'order=word_id', studentId, monday, sunday),
    countNewTwice('user_phrase_progress', 'order=phrase_id', studentId, monday, sunday),
    // What became an official word or phrase is counted as that.
    countNewTwice('user_unmatched_word_progress', 'merged_at=is.null&order=user_entry_id', studentId, monday, sunday),
  ])
  return { ...report, daily, progress, ownEntries, newTwice: { words: words + entries, phrases }, known, weakItems }
}

async function countNewTwice(table: string, which: string, studentId: string, first: StudyDay, last: StudyDay): Promise<number> {
  const [start, end] = timesOf(first, last)
  const learnt = await cloud.pagedRest<Pick<rows.WordProgressRow, 'first_studied_at' | 'day0_finished_at'>>(
    select(table, ['first_studied_at', 'day0_finished_at']) +
      at`&user_id=eq.${studentId}&first_studied_at=gte.${start}&day0_finished_at=lt.${end}` +
      `&${which}`,
  )
  const times = learnt.map(row => ({ firstStudied: timestampOf(row.first_studied_at), day0FinishedAt: timestampOf(row.day0_finished_at) }))
  return newOnTwoDays(times).length
}

async function loadReport(studentId: string, type: ReportType, first: StudyDay, last: StudyDay, mistakes: number): Promise<Report> {
  const [profiles, topMistakes, written] = await Promise.all([
    getProfilesByIds([studentId]),
    loadTopMistakes(studentId, first, last, mistakes),
    loadTeacherNote(studentId, type, first, last),
  ])
  // Who may not read a student gets no rows: that would look like a day without learning.
  insistOn(profiles.length > 0 ? profiles : [null], row => row?.id === studentId)
  const [profile] = profiles
  return { profile, topMistakes, note: written }
}

const daysBetween = (studentId: string, first: StudyDay, last: StudyDay) =>
  cloud.pagedRest<Partial<rows.StudyDailyRow>>(
    select('study_daily', rows.studyDaily) + at`&user_id=eq.${studentId}&study_date=gte.${first}&study_date=lte.${last}&order=study_date`,
  )

const timesOf = (first: StudyDay, last: StudyDay) => [studyDaySpan(first)[0], studyDaySpan(last)[1]].map(time => new Date(time))

/**
 * On the study days whose answers the report counts: words, phrases and entries that nothing official matches. Of equal counts the one with
 * the latest mistake comes first.
 */
async function loadTopMistakes(studentId: string, first: StudyDay, last: StudyDay, limit: number): Promise<TopMistake[]> {
  const [start, end] = timesOf(first, last)
  const { words, phrases, unmatched } = await getWrongAnswersByPeriod(start, end, { userId: studentId })
  const missed = [
    ...words.map(row => ({ id: row.word_id, at: timestampOf(row.created_at) })),
    ...phrases.map(row => ({ id: row.phrase_id, at: timestampOf(row.created_at) })),
    // What became an official word or phrase is among those.
    ...unmatched
      .filter(row => !row.merged_word_id && !row.merged_phrase_id)
      .map(row => ({ id: row.user_entry_id, at: timestampOf(row.created_at) })),
  ]
  const counts = new Map<string, number>()
  for (const { id } of missed.sort((a, b) => b.at - a.at)) counts.set(id, (counts.get(id) ?? 0) + 1)
  const most = [...counts].sort(([, a], [, b]) => b - a).slice(0, limit)
  const texts = await textsOf(
    studentId,
    most.map(([id]) => id),
  )
  return most.map(([word_id, wrong_count]) => ({ word_id, word: texts.get(word_id) || '未知单词', wrong_count }))
}

/** How the items are written, of whichever kind each is. */
async function textsOf(studentId: string, ids: string[]): Promise<Map<string, string>> {
  const [words, phrases, entries] = await Promise.all([
    getWordsByIds(ids),
    inBatches(ids, batch => cloud.rest<{ id: string; display: string }[]>(select('phrases', ['id', 'display']) + at`&id=in.(${batch})`)),
    getStudentEntries(studentId, ids),
  ])
  return new Map([
    ...words.map(({ id, lemma }) => [id, lemma] as const),
    ...phrases.map(({ id, display }) => [id, display] as const),
    ...entries.map(({ user_entry_id, display_text }) => [user_entry_id, display_text] as const),
  ])
}

/** The latest, whichever teacher wrote it, or a certain teacher's. */
export async function loadTeacherNote(
  studentId: string,
  type: ReportType,
  first: StudyDay,
  last: StudyDay,
  teacherId = '',
): Promise<TeacherNote | null> {
  const written = teacherId && at`&teacher_id=eq.${teacherId}`
  const period = at`&student_id=eq.${studentId}&report_type=eq.${type}&period_start=eq.${first}&period_end=eq.${last}` + written
  try {
    const [latest] = await cloud.rest<TeacherNote[]>(`${select('report_teacher_notes', note) + period}&order=updated_at.desc&limit=1`)
    return latest ?? null
  } catch (error) {
    if (errorStatus(error) === 404) return null
    throw error
  }
}

export async function saveTeacherNote(
  row: Pick<TeacherNote, 'student_id' | 'report_type' | 'period_start' | 'period_end' | 'teacher_comment' | 'next_period_plan'>,
): Promise<TeacherNote[]> {
  const sessionIdentity = cloud.sessionIdentity()
  const teacher = await cloud.getUser(sessionIdentity)
  if (!teacher) throw new AppError('请重新登录')
  const { student_id, report_type, period_start, period_end, teacher_comment, next_period_plan } = row
  const cut = (text: string) => [...text].slice(0, NOTE_LIMIT[report_type]).join('')
  return cloud.rest('report_teacher_notes?on_conflict=student_id,teacher_id,report_type,period_start,period_end', {
    method: 'POST',
    prefer: MERGE_AND_TELL,
    body: [
      {
        student_id,
        teacher_id: teacher.id,
        report_type,
        period_start,
        period_end,
        updated_at: new Date().toISOString(),
        teacher_comment: cut(teacher_comment),
        next_period_plan: cut(next_period_plan),
      },
    ],
    sessionIdentity,
  })
}
