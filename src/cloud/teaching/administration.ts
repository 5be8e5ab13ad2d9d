/*
 * Manages other people's accounts: lists them, changes their role, AI access and teacher, and
 * deletes them. Lists that take several requests hold on to one session identity from the start
 * and compare it after the waits, so a result isn't put together under two sign-ins. Changes of AI
 * access and deletions count as done only when the answer names the same account; the role and
 * teacher changes rely on the request not failing.
 */
import { isUuid } from '../../engine/uuid.ts'
import { type AccountDeletion, deletion } from '../account.ts'
import { cloud } from '../cloud.ts'
import { AppError } from '../errors.ts'
import { PAGE, type ProfileSummary, type Role, summaries } from '../people.ts'
import { at, MERGE } from '../rest.ts'

/** An account as administrators see it. */
export type ManagedProfile = ProfileSummary & { custom_ai_enabled: boolean }
/** A deletion that isn't finished. */
export interface DeletionJob {
  id: string
  user_id: string
  phase?: string
  status?: string
  completed_at?: string | null
}

/** Everybody, the oldest account first. */
export async function getAllProfiles(): Promise<ManagedProfile[]> {
  const options = { sessionIdentity: cloud.sessionIdentity() }
  // Both lists are read side by side under one identity. `id` settles the order of accounts with
  // the same `created_at`, which could otherwise change places between pages.
  const [profiles, grants] = await Promise.all([
    cloud.pagedRest<ProfileSummary>(`${summaries}&order=created_at,id`, 1000, options),
    cloud.pagedRest<{ user_id: string }>('user_custom_ai_access?select=user_id&order=user_id', 1000, options),
  ])
  cloud.assertSessionIdentity(options.sessionIdentity)
  const granted = new Set(grants.map(grant => grant.user_id))
  // An administrator has the access without a grant; a student has it only when the second list
  // holds their id.
  return profiles.map(profile => ({ ...profile, custom_ai_enabled: profile.role === 'admin' || granted.has(profile.id) }))
}

export async function setUserRole(userId: string, role: Role) {
  // The type doesn't bind at run time, so a role from a form or a stored value is checked here
  // before it is sent.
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
  // The answer must repeat both the account and the choice; an empty answer fails too. The error
  // leaves open whether the change was saved.
  if (saved?.user_id !== userId || saved.allowed !== allowed) throw new AppError('权限保存结果未确认，请刷新后重试')
}

/** Gives the student this teacher, in place of an earlier one. */
export const assignStudent = (teacherId: string, studentId: string) =>
  cloud.rest<void>('teacher_student_assignments?on_conflict=student_id', {
    method: 'POST',
    prefer: MERGE,
    body: [{ teacher_id: teacherId, student_id: studentId }],
  })

/**
 * The student's id is enough: `assignStudent` resolves conflicts on `student_id`, so a student has
 * one teacher at a time.
 */
export const unassignStudent = (studentId: string) =>
  cloud.rest<void>(at`teacher_student_assignments?student_id=eq.${studentId}`, { method: 'DELETE', prefer: 'return=minimal' })

/** Deletes somebody else's account, or goes on where an earlier attempt broke off. One attempt each time the password is given. */
export async function adminDeleteAccount(targetUserId: string, { password }: { password: string }): Promise<AccountDeletion> {
  // One spelling for the checks below: an id pasted with spaces or capitals still matches the own
  // account and the answer.
  const target = String(targetUserId ?? '')
    .trim()
    .toLowerCase()
  if (!isUuid(target)) throw new AppError('请选择有效的账号')
  // The password isn't trimmed, because spaces can belong to it. 1024 characters pass, 1025 don't.
  if (typeof password !== 'string' || !password || password.length > 1024) throw new AppError('请输入当前管理员密码')
  if (target === cloud.sessionIdentity().userId?.toLowerCase()) throw new AppError('不能从此入口注销当前账号')
  const answer = await deletion({ action: 'admin_delete_account', target_user_id: target, password })
  if (answer?.deleted !== true || answer.user_id?.toLowerCase() !== target) throw new AppError('注销结果未确认，请刷新后重试')
  return answer
}

/** Deletions that broke off. */
export async function getAdminAccountDeletions(): Promise<DeletionJob[]> {
  const sessionIdentity = cloud.sessionIdentity()
  // Keyed by job id to notice repetitions; a Map also keeps the order in which the backend listed
  // the jobs.
  const jobs = new Map<string, DeletionJob>()
  for (let offset = 0; ; offset += PAGE) {
    const page = await cloud.rpc<DeletionJob[]>('admin_list_account_deletions', { p_limit: PAGE, p_offset: offset }, { sessionIdentity })
    cloud.assertSessionIdentity(sessionIdentity)
    if (!Array.isArray(page) || page.length > PAGE) throw new AppError('未完成注销任务读取失败')
    for (const job of page) {
      // A job that turns up twice means that the list moved between two pages, so another may have
      // been skipped. The whole read fails rather than give a doubtful list.
      if (!job?.id || !job.user_id || jobs.has(job.id)) throw new AppError('注销任务分页结果无效，请重试')
      jobs.set(job.id, job)
    }
    // A short page is the last. With PAGE + 3 jobs the offsets are 0 and PAGE; with exactly PAGE
    // jobs a second, empty page ends the loop.
    if (page.length < PAGE) return [...jobs.values()]
  }
}
