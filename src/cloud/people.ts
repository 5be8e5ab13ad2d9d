import { getCurrentStudyDay } from '../engine/study-day.ts'
import { cloud } from './cloud.ts'
import { AppError } from './errors.ts'
import { at, distinct, inBatches, select } from './rest.ts'
import * as rows from './rows.ts'
import { isMissing } from './schema.ts'

export type ProfileSummary = Omit<typeof rows.profile, 'updated_at'>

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
  return row ? { ...row, custom_ai_enabled, email: user.email || row.email || '', pending_email: user.new_email || null } : null
}

export function getProfilesByIds(ids: readonly unknown[]): Promise<ProfileSummary[]> {
  const columns = Object.keys(rows.profile).filter(column => column !== 'updated_at')
  return inBatches(distinct(ids), batch => cloud.pagedRest(select('profiles', columns) + at`&id=in.(${batch})&order=display_name,id`))
}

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

/** One attempt: after a deletion that succeeded the token is void, so a repetition could only mislead. */
export async function deleteMyAccount({ password }: { password: string }): Promise<{ deleted?: boolean; user_id?: string }> {
  if (typeof password !== 'string' || !password) throw new AppError('请输入当前密码')
  const identity = cloud.sessionIdentity()
  if (!(await cloud.ensureSession(identity)) || !identity.userId) throw new AppError('请重新登录')
  const body = JSON.stringify({ action: 'delete_account', password })
  const answer = await cloud.request<{ deleted?: boolean }>('/functions/v1/account-management', { method: 'POST', body })
  cloud.assertSessionIdentity(identity)
  return answer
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

/** The newest active task whose dates hold today's study day. */
export async function getCurrentLearningTask(studentId: string): Promise<rows.LearningTaskRow | null> {
  const today = getCurrentStudyDay()
  const tasks = await getLearningTasksForStudent(studentId)
  return tasks.find(task => task.status === 'active' && task.start_date <= today && task.due_date >= today) ?? null
}

export async function createLearningTask(
  task: Pick<rows.LearningTaskRow, 'student_id' | 'book_id' | 'daily_new_words' | 'start_date' | 'due_date'> &
    Partial<Pick<rows.LearningTaskRow, 'review_mode' | 'note'>>,
): Promise<rows.LearningTaskRow[]> {
  const sessionIdentity = cloud.sessionIdentity()
  const teacher = await cloud.getUser(sessionIdentity)
  if (!teacher) throw new AppError('请重新登录')
  const { student_id, book_id, daily_new_words, start_date, due_date, review_mode, note } = task
  const row = {
    ...{ student_id, teacher_id: teacher.id, book_id, daily_new_words: Number(daily_new_words), start_date, due_date },
    ...{ review_mode: review_mode || 'auto', note: String(note ?? '').slice(0, 500), status: 'active' },
  }
  return cloud.rest('learning_tasks', { method: 'POST', prefer: 'return=representation', body: [row], sessionIdentity })
}

export async function updateLearningTaskStatus(taskId: string, status: 'completed' | 'expired' | 'cancelled') {
  if (!['completed', 'expired', 'cancelled'].includes(status)) throw new AppError('Invalid task status')
  const body = { status, updated_at: new Date().toISOString() }
  await cloud.rest(at`learning_tasks?id=eq.${taskId}`, { method: 'PATCH', prefer: 'return=minimal', body })
}
