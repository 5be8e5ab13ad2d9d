import { getCurrentStudyDay } from '../engine/study-day.ts'
import { isUuid } from '../engine/uuid.ts'
import { cloud } from './cloud.ts'
import { AppError, isMissingUser } from './errors.ts'
import { at, distinct, inBatches, MERGE, select } from './rest.ts'
import * as rows from './rows.ts'
import { isMissing } from './schema.ts'

export type ProfileSummary = Omit<typeof rows.profile, 'updated_at'>
/** An account as administrators see it. */
export type ManagedProfile = typeof rows.profile & { custom_ai_enabled: boolean }
type Role = typeof rows.profile.role

export interface AccountDeletion {
  deleted?: boolean
  user_id?: string
}
/** A deletion that isn't finished. */
export interface DeletionJob {
  id: string
  user_id: string
  phase?: string
  status?: string
  completed_at?: string | null
}

/** The people around the signed-in user. */
export interface TeachingRelationships {
  role: typeof rows.profile.role
  students: { id: string; display_name: string; email: string }[]
  teacher: { display_name?: string; teacher_name?: string; suspended?: boolean } | null
  invitations: { id: string; teacher_name: string }[]
}

const PAGE = 100
const isEmail = (text: string) => /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(text)

/** The signed-in account, or null. */
export async function profile(): Promise<rows.Profile | null> {
  const sessionIdentity = cloud.sessionIdentity()
  const user = await cloud.getUser(sessionIdentity)
  cloud.assertSessionIdentity(sessionIdentity)
  if (!user) return null
  const path = select('profiles', rows.profile) + at`&id=eq.${user.id}`
  const [[row], custom_ai_enabled] = await Promise.all([
    cloud.rest<(typeof rows.profile)[]>(path, { sessionIdentity }),
    cloud.rpc<{ allowed: boolean }>('get_local_ai_access', {}, { sessionIdentity }).then(
      ({ allowed }) => allowed === true,
      () => false,
    ),
  ])
  cloud.assertSessionIdentity(sessionIdentity)
  if (row) return { ...row, custom_ai_enabled, email: user.email || row.email || '', pending_email: user.new_email || null }
  // Deleted since the server has said whose account it is? Then it says so now, and the session ends.
  cloud.forgetUser()
  await cloud.getUser(sessionIdentity)
  return null
}

const summaries = select(
  'profiles',
  Object.keys(rows.profile).filter(column => column !== 'updated_at'),
)

export const getProfilesByIds = (ids: readonly unknown[]): Promise<ProfileSummary[]> =>
  inBatches(distinct(ids), batch => cloud.pagedRest(summaries + at`&id=in.(${batch})&order=display_name,id`))

export const getRoleProfiles = (role: Role): Promise<ProfileSummary[]> =>
  cloud.pagedRest(summaries + at`&role=eq.${role}&order=created_at,id`)

// Teachers and students

export async function getTeachingRelationships(): Promise<TeachingRelationships> {
  const sessionIdentity = cloud.sessionIdentity()
  const relationships: TeachingRelationships = { role: 'user', students: [], teacher: null, invitations: [] }
  for (let offset = 0; ; offset += PAGE) {
    const page = await cloud.rpc<{ kind: string; data: never }[]>(
      'get_teaching_relationship_rows',
      { p_offset: offset, p_limit: PAGE },
      { sessionIdentity },
    )
    if (!Array.isArray(page)) throw new AppError('师生关系加载失败')
    for (const { kind, data } of page) {
      if (kind === 'self') relationships.role = (data as TeachingRelationships).role || 'user'
      else if (kind === 'student') relationships.students.push(data)
      else if (kind === 'teacher') relationships.teacher = data
      else if (kind === 'invitation') relationships.invitations.push(data)
    }
    if (page.length < PAGE) return relationships
  }
}

export async function inviteStudent(email: string) {
  const address = String(email ?? '')
    .trim()
    .toLowerCase()
  if (!isEmail(address)) throw new AppError('请输入有效邮箱')
  return cloud.rpc('invite_student', { p_email: address })
}

export async function respondToTeacherInvitation(invitationId: string, accept: boolean) {
  if (!invitationId || typeof accept !== 'boolean') throw new AppError('请选择接受或拒绝')
  return cloud.rpc('respond_to_teacher_invitation', { p_invitation_id: invitationId, p_accept: accept })
}

/** A student who leaves a teacher passes the own id. */
export async function unlinkTeacherStudent(studentId: string) {
  if (!studentId) throw new AppError('请选择学生')
  return cloud.rpc('unlink_teacher_student', { p_student_id: studentId })
}

export async function setMyRole(role: 'student' | 'teacher'): Promise<typeof rows.profile> {
  if (role !== 'student' && role !== 'teacher') throw new AppError('请选择学生或教师')
  const sessionIdentity = cloud.sessionIdentity()
  const saved = await cloud.rpc<typeof rows.profile>('set_my_role', { p_role: role }, { sessionIdentity })
  if (saved?.id !== sessionIdentity.userId) throw new AppError('身份保存失败')
  return saved
}

/** Every student who is taught, and by whom. */
export const getAllAssignments = (): Promise<rows.TeachingLink[]> =>
  cloud.pagedRest(`${select('teacher_student_assignments', rows.teachingLink)}&order=assigned_at.desc,student_id`)

/** The last study day of everybody whose records the caller may read. Who has learnt nothing yet is missing. */
export const getLatestStudyDays = (): Promise<{ user_id: string; study_date: string }[]> =>
  cloud.pagedRest('rpc/get_latest_study_days?order=user_id')

// What administrators decide

/** Everybody, the oldest account first. */
export async function getAllProfiles(): Promise<ManagedProfile[]> {
  const options = { sessionIdentity: cloud.sessionIdentity() }
  const [profiles, grants] = await Promise.all([
    cloud.pagedRest<typeof rows.profile>(`${select('profiles', rows.profile)}&order=created_at,id`, 1000, options),
    cloud.pagedRest<{ user_id: string }>('user_custom_ai_access?select=user_id&order=user_id', 1000, options),
  ])
  cloud.assertSessionIdentity(options.sessionIdentity)
  const granted = new Set(grants.map(grant => grant.user_id))
  return profiles.map(profile => ({ ...profile, custom_ai_enabled: profile.role === 'admin' || granted.has(profile.id) }))
}

export async function setUserRole(userId: string, role: Role) {
  if (!['user', 'student', 'teacher', 'admin'].includes(role)) throw new AppError('Invalid role')
  const body = { role, updated_at: new Date().toISOString() }
  await cloud.rest(at`profiles?id=eq.${userId}`, { method: 'PATCH', prefer: 'return=minimal', body })
}

export async function setUserLocalAiAccess(userId: string, allowed: boolean) {
  if (typeof allowed !== 'boolean') throw new AppError('请选择有效的权限')
  const sessionIdentity = cloud.sessionIdentity()
  const saved = await cloud.rpc<{ user_id: string; allowed: boolean }>(
    'admin_set_local_ai_access',
    { p_user_id: userId, p_allowed: allowed },
    { sessionIdentity },
  )
  if (saved?.user_id !== userId || saved.allowed !== allowed) throw new AppError('权限保存结果未确认，请刷新后重试')
}

/** Gives the student this teacher, in place of an earlier one. */
export const assignStudent = (teacherId: string, studentId: string) =>
  cloud.rest<void>('teacher_student_assignments?on_conflict=student_id', {
    method: 'POST',
    prefer: MERGE,
    body: [{ teacher_id: teacherId, student_id: studentId }],
  })

export const unassignStudent = (studentId: string) =>
  cloud.rest<void>(at`teacher_student_assignments?student_id=eq.${studentId}`, { method: 'DELETE', prefer: 'return=minimal' })

/** Deletes somebody else's account, or goes on where an earlier attempt broke off. One attempt each time the password is given. */
export async function adminDeleteAccount(targetUserId: string, { password }: { password: string }): Promise<AccountDeletion> {
  const target = String(targetUserId ?? '')
    .trim()
    .toLowerCase()
  if (!isUuid(target)) throw new AppError('请选择有效的账号')
  if (typeof password !== 'string' || !password || password.length > 1024) throw new AppError('请输入当前管理员密码')
  if (target === cloud.sessionIdentity().userId?.toLowerCase()) throw new AppError('不能从此入口注销当前账号')
  const answer = await deletion({ action: 'admin_delete_account', target_user_id: target, password })
  if (answer?.deleted !== true || answer.user_id?.toLowerCase() !== target) throw new AppError('注销结果未确认，请刷新后重试')
  return answer
}

/** Deletions that broke off. */
export async function getAdminAccountDeletions(): Promise<DeletionJob[]> {
  const sessionIdentity = cloud.sessionIdentity()
  const jobs = new Map<string, DeletionJob>()
  for (let offset = 0; ; offset += PAGE) {
    const page = await cloud.rpc<DeletionJob[]>('admin_list_account_deletions', { p_limit: PAGE, p_offset: offset }, { sessionIdentity })
    cloud.assertSessionIdentity(sessionIdentity)
    if (!Array.isArray(page) || page.length > PAGE) throw new AppError('未完成注销任务读取失败')
    for (const job of page) {
      if (!job?.id || !job.user_id || jobs.has(job.id)) throw new AppError('注销任务分页结果无效，请重试')
      jobs.set(job.id, job)
    }
    if (page.length < PAGE) return [...jobs.values()]
  }
}

// The account

export async function acceptLegalTerms(consent: { termsVersion: string; privacyVersion: string; crossBorderConsent: boolean }) {
  const { termsVersion, privacyVersion, crossBorderConsent } = consent
  if (!termsVersion || !privacyVersion) throw new AppError('请阅读并同意用户协议和隐私政策')
  if (crossBorderConsent !== true) throw new AppError('请单独阅读并同意境外处理说明')
  return cloud.rpc('accept_legal_terms', {
    p_terms_version: termsVersion,
    p_privacy_version: privacyVersion,
    p_cross_border_consent: true,
  })
}

export async function deleteMyAccount({ password }: { password: string }): Promise<AccountDeletion> {
  if (typeof password !== 'string' || !password) throw new AppError('请输入当前密码')
  const token = (await cloud.ensureSession())?.access_token
  try {
    return await deletion({ action: 'delete_account', password })
  } catch (error) {
    // Its answer may have been lost, or another tab have found the session ended before it came.
    if (await isGone(token)) return { deleted: true }
    throw error
  }
}

/** Does the backend say that there is no such account any more? */
const isGone = (token: string | undefined) => cloud.request('/auth/v1/user', { auth: token }).then(() => false, isMissingUser)

/** One attempt: after a deletion that succeeded the token may be void, so a repetition could only mislead. */
async function deletion(request: object): Promise<AccountDeletion> {
  const identity = cloud.sessionIdentity()
  if (!(await cloud.ensureSession(identity)) || !identity.userId) throw new AppError('请重新登录')
  // The answer counts whatever becomes of the session meanwhile: the backend ends that of a deleted account.
  return cloud.request('/functions/v1/account-management', { method: 'POST', body: JSON.stringify(request) })
}

// Learning tasks

/** Newest first. */
export async function getLearningTasksForStudent(studentId: string): Promise<rows.LearningTaskRow[]> {
  if (!studentId) return []
  const sessionIdentity = cloud.sessionIdentity()
  try {
    await cloud.rpc('expire_learning_tasks', {}, { sessionIdentity })
    const path = select('learning_tasks', rows.learningTask) + at`&student_id=eq.${studentId}&order=created_at.desc,id`
    return await cloud.pagedRest(path, 1000, { sessionIdentity })
  } catch (error) {
    if (isMissing(error, ['learning_tasks', 'expire_learning_tasks'])) return []
    throw error
  }
}

/** A task that the caller may see. */
export async function getLearningTask(id: string): Promise<rows.LearningTaskRow | null> {
  const [task] = await cloud.rest<rows.LearningTaskRow[]>(select('learning_tasks', rows.learningTask) + at`&id=eq.${id}`)
  return task ?? null
}

/** Of tasks, the newest first, the one that counts on a study day, or the newest of those that count until another one. */
export const taskOn = <Task extends rows.LearningTaskRow>(tasks: readonly Task[], day: string, last = day): Task | null =>
  tasks.find(task => task.status === 'active' && task.start_date <= last && task.due_date >= day) ?? null

export const getCurrentLearningTask = async (studentId: string): Promise<rows.LearningTaskRow | null> =>
  taskOn(await getLearningTasksForStudent(studentId), getCurrentStudyDay())

/**
 * The same task isn't given twice: the answer to the first request may have been lost. One that another has replaced on any of its
 * days is given anew. Without a note the one that stands may have any.
 */
export async function createLearningTask(
  task: Pick<rows.LearningTaskRow, 'student_id' | 'book_id' | 'daily_new_words' | 'start_date' | 'due_date'> &
    Partial<Pick<rows.LearningTaskRow, 'review_mode' | 'note'>>,
): Promise<rows.LearningTaskRow[]> {
  const sessionIdentity = cloud.sessionIdentity()
  const teacher = await cloud.getUser(sessionIdentity)
  if (!teacher) throw new AppError('请重新登录')
  const { student_id, book_id, daily_new_words, start_date, due_date, review_mode, note } = task
  const row = {
    student_id,
    teacher_id: teacher.id,
    book_id,
    daily_new_words: Number(daily_new_words),
    start_date,
    due_date,
    review_mode: review_mode || 'auto',
    status: 'active',
    ...(note !== undefined && { note: [...note].slice(0, 500).join('') }),
  }
  const newest = taskOn(await getLearningTasksForStudent(student_id), start_date, due_date)
  if (newest && Object.entries(row).every(([field, value]) => newest[field as keyof typeof row] === value)) return [newest]
  return cloud.rest('learning_tasks', { method: 'POST', prefer: 'return=representation', body: [row], sessionIdentity })
}

export async function updateLearningTaskStatus(taskId: string, status: 'completed' | 'expired' | 'cancelled') {
  if (!['completed', 'expired', 'cancelled'].includes(status)) throw new AppError('Invalid task status')
  const body = { status, updated_at: new Date().toISOString() }
  await cloud.rest(at`learning_tasks?id=eq.${taskId}`, { method: 'PATCH', prefer: 'return=minimal', body })
}
