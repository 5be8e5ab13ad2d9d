/*
 * Loads what the app shows of one student's learning and carries out the steps by which teachers
 * and students are linked. The student reads clean the id first, take the session identity before
 * any request and send it along, so that one session's rows aren't mixed with another's. Rows that
 * name an owner are then checked against the id before they are handed on. Weak items are also
 * scored afresh on this side, and stage counts are worked out from rows that are already loaded.
 */
import type { Loose } from '../../engine/loose.ts'
import { WEAKNESS_THRESHOLD } from '../../engine/progress.ts'
import { progressFromRow } from '../../engine/progress-rows.ts'
import { getCurrentStudyDay } from '../../engine/study-day.ts'
import type { ContentType, MasteryStage, ProgressEntry } from '../../engine/types.ts'
import { attentionAt, weakestFirst } from '../../engine/weakness.ts'
import { cloud } from '../cloud.ts'
import type { UnmatchedItemRow } from '../content-rows.ts'
import { AppError } from '../errors.ts'
import { getDailyHistory } from '../learning/events.ts'
import { getPhraseProgressHistory, getProgressHistory, getUnmatchedProgressHistory } from '../learning/progress.ts'
import { getProfilesByIds, PAGE, type ProfileSummary } from '../people.ts'
import { at, inBatches, select } from '../rest.ts'
import * as rows from '../rows.ts'
import type { CallOptions, SessionIdentity } from '../session.ts'
import { getSettingsForUser, type SettingsRow } from '../settings.ts'
import type { WordbookAssignment } from '../wordbooks.ts'
import type { KnownItem, WeeklyReport } from './reports.ts'
import { getLearningTasksForStudent } from './tasks.ts'

/** An item that a learner needs to work on. */
export interface WeakItem {
  owner_id: string
  content_type: ContentType
  content_id: string
  display_text: string
  meaning_zh: string
  weakness_score: number
  wrong_count: number
  correct_count: number
  /**
   * Built here from the flat columns of the backend's row; the answer itself has no such field.
   */
  progress: ProgressEntry
}

/** An entry of a word book that was assigned to a student. A book without entries has one row. */
export interface AssignedItemRow {
  student_id: string
  assignment_id: string
  assignment: WordbookAssignment
  wordbook: { id: string; revision_id: string; title: string; version_no: number }
  revision_item_id: string | null
  content_type: 'word' | 'phrase' | 'unmatched'
  content_id: string | null
  /**
   * Null passes the ownership check, as there is no owner to compare.
   */
  progress: (Partial<rows.WordProgressRow> & { user_id: string }) | null
  is_mastered_override: boolean
}

/** What a teacher sees of a student. */
export interface StudentData {
  profile: ProfileSummary
  progress: rows.Remote<rows.WordProgressRow>[]
  phrases: rows.Remote<rows.PhraseProgressRow>[]
  /** Entries that no official word or phrase matches. */
  ownEntries: rows.Remote<rows.UnmatchedProgressRow>[]
  known: KnownItem[]
  /** Newest first. */
  daily: rows.Remote<rows.PastDayRow>[]
  settings: SettingsRow | null
  /** Newest first. */
  tasks: rows.LearningTaskRow[]
  assignedWordbookItems: AssignedItemRow[]
}

/**
 * Callers must go on with the returned id, not with their argument: later checks compare owners by
 * strict equality, so a stray space would make every row look foreign.
 */
const idOf = (studentId: string) => {
  const id = studentId.trim()
  if (!id) throw new AppError('学生账号无效')
  return id
}

/** Rows that tell of somebody else are never shown. */
export function insistOn<Row>(
  rows: readonly Row[],
  isOfStudent: (row: Row) => boolean,
  what = '学生数据',
  code = 'STUDENT_SCOPE_MISMATCH',
) {
  // An empty list passes, because `every` is true of nothing. A caller that needs a row to exist
  // has to put a null or undefined in its place, which then fails the test.
  if (!Array.isArray(rows) || !rows.every(isOfStudent)) throw new AppError(`${what}作用域校验失败，请返回后重试`, { code })
}

/** How many words a learner has at each stage, own entries among them, as where a day's new words are counted. */
export function wordStages({
  progress,
  ownEntries,
  known,
}: Pick<WeeklyReport, 'progress' | 'ownEntries' | 'known'>): Record<MasteryStage, number> {
  // Returning an empty array from `flatMap` drops phrases, so that only words and own entries are
  // counted.
  const mastered = new Set(known.flatMap(({ content_type, content_id }) => (content_type === 'phrase' ? [] : content_id)))
  // Known items are counted up front, even those without a progress row, and the loop skips them
  // so that none counts twice. With w1 and a phrase known, and rows w1 learning, w2 learning and
  // w3 without a stage, the result is mastered 1, learning 1, unseen 1.
  const stages = { unseen: 0, learning: 0, consolidating: 0, mastered: mastered.size }
  // A merged entry is counted through its official word, so keeping it here would count it twice.
  // The weekly report's query leaves such entries out already; other callers may pass them.
  const entries = ownEntries.filter(entry => !entry.merged_at).map(entry => ({ ...entry, word_id: entry.user_entry_id }))
  for (const { word_id = '', mastery_stage } of [...progress, ...entries]) {
    if (!mastered.has(word_id)) stages[(mastery_stage || 'unseen') as MasteryStage] += 1
  }
  return stages
}

/**
 * The order names both columns because pages are cut from it: without a fixed order, a row could
 * be repeated or skipped between two pages.
 */
export const getKnownItems = (learnerId: string, options?: CallOptions): Promise<KnownItem[]> =>
  cloud.pagedRest(at`rpc/get_known_items?p_learner_id=${learnerId}&order=content_type,content_id`, 1000, options)

/** What a learner needs to work on, as their own list has it. For the learner, and for those who teach them. */
export async function getWeakItems(learnerId: string): Promise<WeakItem[]> {
  const id = idOf(learnerId)
  const sessionIdentity = cloud.sessionIdentity()
  const rows = await cloud.rpc<(Omit<WeakItem, 'progress'> & { student_id: string })[]>(
    'get_student_weak_items',
    { p_student_id: id },
    { sessionIdentity },
  )
  // The session can change while the request is under way, so the identity is checked again before
  // the rows are used.
  cloud.assertSessionIdentity(sessionIdentity)
  insistOn(rows, row => row.student_id === id && row.owner_id === id, '学生重点加强数据', 'STUDENT_WEAK_SCOPE_MISMATCH')
  // One moment serves both the filter and the sorting. Reading the clock twice could put them on
  // different study days.
  const now = Date.now()
  const day = getCurrentStudyDay(now)
  const attention = attentionAt(now, day)
  const items = rows.map(row => ({ ...row, progress: progressFromRow(row.content_type, row.content_id, row as unknown as Loose) }))
  // The backend's rows are only candidates: attention is computed from the progress, not taken
  // from `weakness_score`, and an item exactly at the threshold stays in.
  return weakestFirst(
    items.filter(({ progress }) => attention(progress) >= WEAKNESS_THRESHOLD),
    now,
    day,
  )
}

/** Entries that no official word matches, as a student has learned them. Only for those who teach the student. */
export function getStudentEntries(studentId: string, entryIds: readonly string[], options: CallOptions = {}): Promise<UnmatchedItemRow[]> {
  // This function isn't async, so a blank id throws at the call itself instead of giving a
  // rejected promise.
  const p_student_id = idOf(studentId)
  return inBatches(entryIds, p_entry_ids => cloud.rpc('get_student_unmatched_items', { p_student_id, p_entry_ids }, options))
}

/** What a student has learned of the assigned word books. */
async function getStudentAssignedWordbookProgress(id: string, sessionIdentity: SessionIdentity): Promise<AssignedItemRow[]> {
  const path = at`rpc/get_student_assigned_wordbook_progress?p_student_id=${id}&order=assignment_id,revision_item_id`
  const rows = await cloud.pagedRest<AssignedItemRow>(path, 1000, { sessionIdentity })
  // The row, its assignment and its progress must all belong to the student. The assignment must
  // also be the one the row names and point to the same book revision, or progress would be shown
  // against another version's entries.
  const fits = ({ student_id, assignment_id, assignment, wordbook, progress }: AssignedItemRow) =>
    [student_id, assignment.student_id, progress?.user_id ?? id].every(owner => owner === id) &&
    assignment.id === assignment_id &&
    assignment.revision_id === wordbook.revision_id
  insistOn(rows, fits, '学生词书数据')
  return rows
}

export async function getStudentDashboard(studentId: string): Promise<StudentData> {
  const id = idOf(studentId)
  const sessionIdentity = cloud.sessionIdentity()
  // The requests run side by side, and one failure fails the whole dashboard, so no part is
  // silently missing.
  const [[profile], progress, phrases, ownEntries, known, daily, settings, tasks, assignedWordbookItems] = await Promise.all([
    getProfilesByIds([id]),
    getProgressHistory(id, null, { sessionIdentity }),
    getPhraseProgressHistory(id, null, { sessionIdentity }),
    getUnmatchedProgressHistory(id, null, { sessionIdentity }),
    getKnownItems(id, { sessionIdentity }),
    getDailyHistory(id, null, { sessionIdentity }),
    getSettingsForUser(id, { sessionIdentity }),
    getLearningTasksForStudent(id),
    getStudentAssignedWordbookProgress(id, sessionIdentity),
  ])
  cloud.assertSessionIdentity(sessionIdentity)
  // A missing profile gives undefined and fails, so an unreadable student isn't shown as one
  // without learning. Missing settings are allowed: a substitute with the right id takes their
  // place. Known items carry no owner to compare, and the word book rows were checked when they
  // were loaded.
  insistOn(
    [
      profile?.id,
      ...[...progress, ...phrases, ...ownEntries, ...daily, settings ?? { user_id: id }].map(row => row.user_id),
      ...tasks.map(task => task.student_id),
    ],
    owner => owner === id,
  )
  return { profile, progress, phrases, ownEntries, known, daily, settings, tasks, assignedWordbookItems }
}

export interface TeachingRelationships {
  role: typeof rows.profile.role
  students: { id: string; display_name: string; email: string }[]
  teacher: { display_name?: string; teacher_name?: string; suspended?: boolean } | null
  invitations: { id: string; teacher_name: string }[]
}
// Teachers and students

export async function getTeachingRelationships(): Promise<TeachingRelationships> {
  const sessionIdentity = cloud.sessionIdentity()
  const relationships: TeachingRelationships = { role: 'user', students: [], teacher: null, invitations: [] }
  // Only a page shorter than `PAGE` ends the loop. With exactly two full pages of rows, a third
  // request brings an empty page and returns.
  for (let offset = 0; ; offset += PAGE) {
    const page = await cloud.rpc<{ kind: string; data: never }[]>(
      'get_teaching_relationship_rows',
      { p_offset: offset, p_limit: PAGE },
      { sessionIdentity },
    )
    if (!Array.isArray(page)) throw new AppError('师生关系加载失败')
    // One list mixes all kinds, told apart by `kind`. Students and invitations add up across
    // pages, a later teacher row replaces an earlier one, and unknown kinds are passed over.
    for (const { kind, data } of page) {
      if (kind === 'self') relationships.role = (data as TeachingRelationships).role || 'user'
      else if (kind === 'student') relationships.students.push(data)
      else if (kind === 'teacher') relationships.teacher = data
      else if (kind === 'invitation') relationships.invitations.push(data)
    }
    if (page.length < PAGE) return relationships
  }
}

const isEmail = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text)

/**
 * Trimming and lower-casing come before the check, so a pasted address with spaces around it is
 * accepted. Null becomes an empty text and is turned down.
 */
export async function inviteStudent(email: string) {
  const address = String(email ?? '')
    .trim()
    .toLowerCase()
  if (!isEmail(address)) throw new AppError('请输入有效邮箱')
  return cloud.rpc('invite_student', { p_email: address })
}

export async function respondToTeacherInvitation(invitationId: string, accept: boolean) {
  // The type is checked because a missing answer would otherwise pass for a refusal.
  if (!invitationId || typeof accept !== 'boolean') throw new AppError('请选择接受或拒绝')
  return cloud.rpc('respond_to_teacher_invitation', { p_invitation_id: invitationId, p_accept: accept })
}

/** A student who leaves a teacher passes the own id. */
export async function unlinkTeacherStudent(studentId: string) {
  if (!studentId) throw new AppError('请选择学生')
  return cloud.rpc('unlink_teacher_student', { p_student_id: studentId })
}

/** Every student who is taught, and by whom. */
export const getAllAssignments = (): Promise<rows.TeachingLink[]> =>
  cloud.pagedRest(`${select('teacher_student_assignments', rows.teachingLink)}&order=assigned_at.desc,student_id`)

/** The last study day of everybody whose records the caller may read. Who has learnt nothing yet is missing. */
export const getLatestStudyDays = (): Promise<{ user_id: string; study_date: string }[]> =>
  cloud.pagedRest('rpc/get_latest_study_days?order=user_id')
