/*
 * Changes the signed-in user's own account, builds daily and weekly reports with teacher notes,
 * and loads what a teacher sees of a student. Account changes check their input first, then the
 * session, and only then send anything. The report loaders start their queries together and add
 * their own parts to what `loadReport` returns. Rows about a student are compared with the
 * requested id in `insistOn`, which throws instead of filtering, both for foreign rows and where a
 * missing profile shows that the student can't be read.
 */
import { WEAKNESS_THRESHOLD } from '../engine/progress.ts'
import { type Columns, progressFromRow } from '../engine/progress-rows.ts'
import { addStudyDays, getCurrentStudyDay, studyDaySpan } from '../engine/study-day.ts'
import type { ContentType, MasteryStage, ProgressEntry, StudyDay } from '../engine/types.ts'
import { attentionAt, weakestFirst } from '../engine/weakness.ts'
import { cloud } from './cloud.ts'
import type { UnmatchedItemRow } from './content-rows.ts'
import { AppError, errorStatus, isSamePassword, sessionChangedError } from './errors.ts'
import { getDailyHistory } from './events.ts'
import { getLearningTasksForStudent, getProfilesByIds, type ProfileSummary } from './people.ts'
import { getPhraseProgressHistory, getProgressHistory, getUnmatchedProgressHistory } from './progress.ts'
import { getWordsByIds } from './records.ts'
import { at, inBatches, MERGE_AND_TELL, select } from './rest.ts'
import * as rows from './rows.ts'
import type { AuthUser, CallOptions, SessionIdentity } from './session.ts'
import { getSettingsForUser, type SettingsRow } from './training.ts'
import type { WordbookAssignment } from './wordbooks.ts'

// The own profile

const AVATAR_LIMIT = 1024 * 1024

/**
 * Take `identity` before calling: it is checked again after the wait, so a change of account in
 * between ends in an error and not in a write to the wrong account.
 */
async function signedInUser(identity: SessionIdentity): Promise<AuthUser> {
  const user = await cloud.getUser(identity)
  cloud.assertSessionIdentity(identity)
  if (!user) throw new AppError('请重新登录')
  if (user.id !== identity.userId) throw sessionChangedError()
  return user
}

/** Stores a picture that the device has compressed and returns its address, which is new with every upload. */
export async function uploadAvatar(file: Blob | null): Promise<string> {
  if (!file) throw new AppError('请选择头像')
  if (file.type.toLowerCase() !== 'image/jpeg') throw new AppError('头像上传前必须完成客户端压缩')
  // The limit itself is refused: 1024 × 1024 is 1,048,576 bytes, so 1,048,575 is the largest size
  // that passes. An empty file gets the same message.
  if (!file.size || file.size >= AVATAR_LIMIT) throw new AppError('压缩后头像必须小于 1MB')
  const sessionIdentity = cloud.sessionIdentity()
  const user = await signedInUser(sessionIdentity)
  const folder = encodeURIComponent(user.id)
  // Each upload of an account goes to the same path, and `x-upsert` lets it replace the picture
  // there. Without that header a second upload would be refused as a duplicate.
  await cloud
    .request(`/storage/v1/object/avatars/${folder}/avatar.jpg`, {
      method: 'POST',
      headers: { 'Content-Type': 'image/jpeg', 'Cache-Control': 'max-age=3600', 'x-upsert': 'true' },
      body: file,
    })
    .catch(error => {
      const { message, error: reason } = (error.data ?? {}) as { message?: string; error?: string }
      // Only an error with a status, which is an answer from the service, is reworded. One without
      // a status goes on unchanged, so callers can still tell the two apart.
      throw error.status ? new AppError(message || reason || '头像上传失败', error) : error
    })
  // The upload above isn't given the identity, so this check comes before the profile is pointed
  // at the picture.
  cloud.assertSessionIdentity(sessionIdentity)
  // The path stays the same, so the time in `v` is what makes the address new. Without it a
  // browser could go on showing the old picture from its cache, which the upload allows for 3600
  // seconds.
  const avatar_url = `${cloud.url}/storage/v1/object/public/avatars/${folder}/avatar.jpg?v=${Date.now()}`
  const body = { avatar_url, updated_at: new Date().toISOString() }
  await cloud.rest(at`profiles?id=eq.${user.id}`, { method: 'PATCH', prefer: 'return=minimal', body, sessionIdentity })
  return avatar_url
}

/** The sign-in service's hash reads no further. */
const LONGEST_PASSWORD_BYTES = 72

/** Tells what is wrong with a new password before it is sent. */
export function assertNewPassword(password: string) {
  if (password.length < 6) throw new AppError('密码至少需要 6 位')
  // The limit counts UTF-8 bytes and not characters. A common Chinese character takes three, so 24
  // of them fill the 72 bytes exactly and a 25th, at 75, is refused.
  if (new TextEncoder().encode(password).length > LONGEST_PASSWORD_BYTES) {
    throw new AppError('密码过长：最多 72 个字母或数字，汉字最多 24 个')
  }
}

export async function updatePassword(password: string): Promise<AuthUser> {
  assertNewPassword(password)
  const identity = cloud.sessionIdentity()
  // The same identity goes into both calls, so the password is meant for the account that was
  // signed in when the function began.
  if (!(await cloud.ensureSession(identity))) throw new AppError('请重新登录')
  return cloud.changeUser({ password }, identity)
}

/** Sets the password of the account that a link in a mail belongs to. Its `token` counts for this alone and signs nobody in. */
export async function setPasswordByLink(token: string, password: string) {
  assertNewPassword(password)
  const body = JSON.stringify({ password })
  // The request carries the link's token in place of a session, which is why no identity is taken
  // or checked here.
  await cloud.request('/auth/v1/user', { method: 'PUT', auth: token, body }).catch(error => {
    // An earlier attempt may have got through and its answer been lost.
    if (!isSamePassword(error)) throw error
  })
}

export async function updateDisplayName(displayName: string): Promise<Omit<rows.Profile, 'custom_ai_enabled'>> {
  const name = String(displayName ?? '').trim()
  if (!name) throw new AppError('昵称不能为空')
  // Spreading counts code points, so an emoji stored as two UTF-16 units counts once, where
  // `length` would count it twice.
  if ([...name].length > 30) throw new AppError('昵称不能超过 30 个字符')
  const sessionIdentity = cloud.sessionIdentity()
  const user = await signedInUser(sessionIdentity)
  const [row] = await cloud.rest<(typeof rows.profile)[]>(select('profiles', rows.profile) + at`&id=eq.${user.id}`, {
    method: 'PATCH',
    prefer: 'return=representation',
    body: { display_name: name, updated_at: new Date().toISOString() },
    sessionIdentity,
  })
  // An update that matches no row succeeds with an empty list, so the missing row is the only sign
  // that nothing was saved.
  if (!row) throw new AppError('昵称保存失败')
  return { ...row, pending_email: user.new_email || null }
}

/** The address changes when the user confirms it by mail; where the service sends no mail, at once. */
export async function requestEmailChange(email: string): Promise<AuthUser & { email: string; pending_email: string | null }> {
  const address = String(email ?? '')
    .trim()
    .toLowerCase()
  // A rough check of the form: a single `@`, no white space, and after the `@` a dot with
  // something on both sides.
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw new AppError('请输入有效的新邮箱')
  const identity = cloud.sessionIdentity()
  const user = await signedInUser(identity)
  // Both sides are compared in lower case, so a change of capitals alone doesn't count as a new
  // address.
  if (user.email?.toLowerCase() === address) throw new AppError('新邮箱不能与当前邮箱相同')
  const answer = await cloud.changeUser({ email: address }, identity)
  // There are three cases. The service names a pending address; or the account already has the new
  // one and nothing is pending; or the answer shows neither, and then the requested address is
  // taken as pending.
  const pending_email = answer.new_email || (answer.email?.toLowerCase() === address ? null : address)
  return { ...answer, email: answer.email || user.email || '', pending_email }
}

// Reports

export type ReportType = 'daily' | 'weekly'

/** A word whose first answer was wrong most often. */
export interface TopMistake {
  word_id: string
  word: string
  wrong_count: number
}

/**
 * A sample row: `loadTeacherNote` selects its columns and `TeacherNote` takes its type from it, so
 * a new field has to be added only here to be read.
 */
const note = {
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
/**
 * Counted in code points and for each text by itself: the comment and the plan of a daily report
 * may have 1000 each.
 */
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
  known: readonly KnownItem[]
  weakItems: readonly WeakItem[]
}

export async function loadDailyReport(studentId: string, day: StudyDay): Promise<DailyReport> {
  // A day without a row gives an empty list, which the default turns into null. The report of such
  // a day still loads.
  const [report, [daily = null]] = await Promise.all([loadReport(studentId, 'daily', day, day, 5), daysBetween(studentId, day, day)])
  return { ...report, daily }
}

export async function loadWeeklyReport(studentId: string, monday: StudyDay): Promise<WeeklyReport> {
  // Both ends belong to the week, so it is six days on and not seven. `monday` is taken as given:
  // another weekday would shift the whole period.
  const sunday = addStudyDays(monday, 6)
  // These are the two columns that `wordStages` needs to count a learner's words.
  const stages = select('user_word_progress', ['word_id', 'mastery_stage'])
  const [report, daily, progress, known, weakItems] = await Promise.all([
    loadReport(studentId, 'weekly', monday, sunday, 8),
    daysBetween(studentId, monday, sunday),
    cloud.pagedRest<Partial<rows.WordProgressRow>>(stages + at`&user_id=eq.${studentId}&order=word_id`),
    getKnownItems(studentId),
    getWeakItems(studentId),
  ])
  return { ...report, daily, progress, known, weakItems }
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

/**
 * Both days are included, unlike the time range in `loadTopMistakes`, which leaves out its end.
 */
const daysBetween = (studentId: string, first: StudyDay, last: StudyDay) =>
  cloud.pagedRest<Partial<rows.StudyDailyRow>>(
    select('study_daily', rows.studyDaily) + at`&user_id=eq.${studentId}&study_date=gte.${first}&study_date=lte.${last}&order=study_date`,
  )

/** On the study days whose answers the report counts. Of equal counts the word with the latest mistake comes first. */
async function loadTopMistakes(studentId: string, first: StudyDay, last: StudyDay, limit: number): Promise<TopMistake[]> {
  // From the start of the first study day to the end of the last. For a daily report both are the
  // same day, and the two bounds come from one span.
  const [start, end] = [studyDaySpan(first)[0], studyDaySpan(last)[1]].map(time => new Date(time))
  const events = await cloud.pagedRest<{ word_id: string }>(
    select('learning_events', ['word_id', 'created_at']) +
      at`&user_id=eq.${studentId}&first_attempt_correct=eq.false&voided_at=is.null&created_at=gte.${start}&created_at=lt.${end}` +
      '&order=created_at.desc,event_id',
  )
  const counts = new Map<string, number>()
  // Events come newest first and a Map keeps the order in which keys were first added, so words
  // stand in the order of their latest mistake. The answers B, A, A, B, C give B 2, A 2, C 1.
  for (const { word_id } of events) counts.set(word_id, (counts.get(word_id) ?? 0) + 1)
  // The sort is stable, so equal counts keep that order: in the example B stays before A, and a
  // limit of 2 drops C.
  const most = [...counts].sort(([, a], [, b]) => b - a).slice(0, limit)
  // Looked up only for the words that made the list, and by id, since the rows come back in no
  // promised order.
  const words = new Map((await getWordsByIds(most.map(([id]) => id))).map(({ id, lemma }) => [id, lemma]))
  return most.map(([word_id, wrong_count]) => ({ word_id, word: words.get(word_id) || '未知单词', wrong_count }))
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
  // Both ends have to match exactly, so a note is only found with the same type, first day and
  // last day that it was saved with.
  const period = at`&student_id=eq.${studentId}&report_type=eq.${type}&period_start=eq.${first}&period_end=eq.${last}` + written
  try {
    const [latest] = await cloud.rest<TeacherNote[]>(`${select('report_teacher_notes', note) + period}&order=updated_at.desc&limit=1`)
    return latest ?? null
  } catch (error) {
    // A backend without the notes table answers 404, and the report then loads without a note.
    // Other errors make the report fail, because null would claim that nobody wrote one.
    if (errorStatus(error) === 404) return null
    throw error
  }
}

/**
 * The conflict target allows one note for each student, teacher, type and period. Saving again
 * replaces the teacher's own earlier note and leaves those of other teachers alone.
 */
export async function saveTeacherNote(
  row: Pick<TeacherNote, 'student_id' | 'report_type' | 'period_start' | 'period_end' | 'teacher_comment' | 'next_period_plan'>,
): Promise<TeacherNote[]> {
  const sessionIdentity = cloud.sessionIdentity()
  const teacher = await cloud.getUser(sessionIdentity)
  if (!teacher) throw new AppError('请重新登录')
  // Picked by name, so anything else that the object holds isn't sent. The teacher's id comes from
  // the session and not from the caller.
  const { student_id, report_type, period_start, period_end, teacher_comment, next_period_plan } = row
  // Longer text is cut without an error: of 1003 characters in a daily comment the last three are
  // lost. Cutting by code points doesn't split a surrogate pair.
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

// Students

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
 * Trims the id and refuses a blank one before any request is made. Callers compare rows with the
 * trimmed result, so they must go on with that and not with their argument.
 */
const idOf = (studentId: string) => {
  const id = studentId.trim()
  if (!id) throw new AppError('学生账号无效')
  return id
}

/** Rows that tell of somebody else are never shown. */
function insistOn<Row>(rows: readonly Row[], isOfStudent: (row: Row) => boolean, what = '学生数据', code = 'STUDENT_SCOPE_MISMATCH') {
  // An empty list passes, because `every` holds for it. A caller for whom no rows is a failure has
  // to put something in that can't match, as `loadReport` does with `[null]`.
  if (!Array.isArray(rows) || !rows.every(isOfStudent)) throw new AppError(`${what}作用域校验失败，请返回后重试`, { code })
}

/** How many words a learner has at each stage. */
export function wordStages({ progress, known }: Pick<WeeklyReport, 'progress' | 'known'>): Record<MasteryStage, number> {
  // Marked words count as mastered even when they have no progress row. Phrases and unmatched
  // entries are dropped, since only words are counted here.
  const mastered = new Set(known.flatMap(({ content_type, content_id }) => (content_type === 'word' ? content_id : [])))
  const stages = { unseen: 0, learning: 0, consolidating: 0, mastered: mastered.size }
  for (const { word_id = '', mastery_stage } of progress) {
    // A marked word is skipped because `mastered` already includes it. With w1 marked, and
    // progress rows for w1 as `learning` and w2 without a stage, the result is mastered 1, unseen
    // 1 and learning 0.
    if (!mastered.has(word_id)) stages[(mastery_stage || 'unseen') as MasteryStage] += 1
  }
  return stages
}

/**
 * Calls a database function like a table, so that its rows can be ordered and read in pages of
 * 1000.
 */
const getKnownItems = (learnerId: string, options?: CallOptions): Promise<KnownItem[]> =>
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
  cloud.assertSessionIdentity(sessionIdentity)
  // Both ids are compared: the student whose list was asked for and the owner of each item have to
  // be the same learner.
  insistOn(rows, row => row.student_id === id && row.owner_id === id, '学生重点加强数据', 'STUDENT_WEAK_SCOPE_MISMATCH')
  // One moment serves the filter and the sorting, so both use the same study day even if a new one
  // begins while this runs.
  const now = Date.now()
  const day = getCurrentStudyDay(now)
  const attention = attentionAt(now, day)
  // The progress columns lie flat beside the item's own fields in the same row, so the whole row
  // is passed on to be read as columns.
  const items = rows.map(row => ({ ...row, progress: progressFromRow(row.content_type, row.content_id, row as unknown as Columns) }))
  // The backend's rows are only candidates: attention is worked out again for the present moment,
  // and items below the threshold are left out. The list can therefore be shorter than the answer,
  // or empty.
  return weakestFirst(
    items.filter(({ progress }) => attention(progress) >= WEAKNESS_THRESHOLD),
    now,
    day,
  )
}

/** Entries that no official word matches, as a student has learned them. Only for those who teach the student. */
export function getStudentEntries(studentId: string, entryIds: readonly string[], options: CallOptions = {}): Promise<UnmatchedItemRow[]> {
  const p_student_id = idOf(studentId)
  // The shorthand properties make these variable names the parameter names of the database
  // function, so renaming a variable would change the request.
  return inBatches(entryIds, p_entry_ids => cloud.rpc('get_student_unmatched_items', { p_student_id, p_entry_ids }, options))
}

/** What a student has learned of the assigned word books. */
async function getStudentAssignedWordbookProgress(id: string, sessionIdentity: SessionIdentity): Promise<AssignedItemRow[]> {
  const path = at`rpc/get_student_assigned_wordbook_progress?p_student_id=${id}&order=assignment_id,revision_item_id`
  const rows = await cloud.pagedRest<AssignedItemRow>(path, 1000, { sessionIdentity })
  // Apart from the student, the parts of a row have to agree with each other: the assignment with
  // its id, and the assigned revision with the word book's. An entry without progress names no
  // owner there, so `id` is filled in and that comparison passes.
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
  // The profile comes as a list of one or none; when it is missing, `profile` is undefined and the
  // check below rejects it.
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
  // The profile and the tasks are read without the identity, so this check after all reads is what
  // ties them to the session that the rest was asked under.
  cloud.assertSessionIdentity(sessionIdentity)
  // A missing profile puts undefined into the list and fails, so an unreadable student gives an
  // error and not an empty dashboard. Missing settings are allowed and get the right id for the
  // comparison. `known` isn't compared because its items name no owner, and the assigned items
  // were already checked by their own reader.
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
