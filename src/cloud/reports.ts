import { cloud } from './cloud.ts'
import { AppError, sessionChangedError } from './errors.ts'
import { at, select } from './rest.ts'
import * as rows from './rows.ts'
import type { AuthUser, SessionIdentity } from './session.ts'

const AVATAR_LIMIT = 1024 * 1024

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
  if (!file.size || file.size >= AVATAR_LIMIT) throw new AppError('压缩后头像必须小于 1MB')
  const sessionIdentity = cloud.sessionIdentity()
  const user = await signedInUser(sessionIdentity)
  const folder = encodeURIComponent(user.id)
  await cloud
    .request(`/storage/v1/object/avatars/${folder}/avatar.jpg`, {
      method: 'POST',
      headers: { 'Content-Type': 'image/jpeg', 'Cache-Control': '3600', 'x-upsert': 'true' },
      body: file,
    })
    .catch(error => {
      const { message, error: reason } = (error.data ?? {}) as { message?: string; error?: string }
      throw error.status ? new AppError(message || reason || '头像上传失败', error) : error
    })
  cloud.assertSessionIdentity(sessionIdentity)
  const avatar_url = `${cloud.url}/storage/v1/object/public/avatars/${folder}/avatar.jpg?v=${Date.now()}`
  const body = { avatar_url, updated_at: new Date().toISOString() }
  await cloud.rest(at`profiles?id=eq.${user.id}`, { method: 'PATCH', prefer: 'return=minimal', body, sessionIdentity })
  return avatar_url
}

export async function updatePassword(password: string): Promise<AuthUser> {
  if (String(password ?? '').length < 6) throw new AppError('密码至少需要 6 位')
  const identity = cloud.sessionIdentity()
  if (!(await cloud.ensureSession(identity))) throw new AppError('请重新登录')
  return updateUser({ password }, identity)
}

function updateUser(changes: { password?: string; email?: string }, identity: SessionIdentity) {
  const body = JSON.stringify(changes)
  return cloud.withSessionRetry(() => cloud.request<AuthUser>('/auth/v1/user', { method: 'PUT', body }), identity)
}

export async function updateDisplayName(displayName: string): Promise<Omit<rows.Profile, 'custom_ai_enabled'>> {
  const name = String(displayName ?? '').trim()
  if (!name) throw new AppError('昵称不能为空')
  if ([...name].length > 30) throw new AppError('昵称不能超过 30 个字符')
  const sessionIdentity = cloud.sessionIdentity()
  const user = await signedInUser(sessionIdentity)
  const [row] = await cloud.rest<(typeof rows.profile)[]>(select('profiles', rows.profile) + at`&id=eq.${user.id}`, {
    method: 'PATCH',
    prefer: 'return=representation',
    body: { display_name: name, updated_at: new Date().toISOString() },
    sessionIdentity,
  })
  if (!row) throw new AppError('昵称保存失败')
  return { ...row, pending_email: user.new_email || null }
}

/** The address changes when the user confirms it by mail; where the service sends no mail, at once. */
export async function requestEmailChange(email: string): Promise<AuthUser & { email: string; pending_email: string | null }> {
  const address = String(email ?? '')
    .trim()
    .toLowerCase()
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw new AppError('请输入有效的新邮箱')
  const identity = cloud.sessionIdentity()
  const user = await signedInUser(identity)
  if (user.email?.toLowerCase() === address) throw new AppError('新邮箱不能与当前邮箱相同')
  const answer = await updateUser({ email: address }, identity)
  const pending_email = answer.new_email || (answer.email?.toLowerCase() === address ? null : address)
  return { ...answer, email: answer.email || user.email || '', pending_email }
}

// Students

export interface StudentWeakRow {
  student_id: string
  owner_id: string
  content_type: string
  content_id: string
  display_text: string
  meaning_zh: string
  wrong_count: number
  review_correct_streak: number
}

/** What a student needs to work on, as the backend orders it. Only for those who teach the student. */
export async function getStudentWeakItems(studentId: string): Promise<StudentWeakRow[]> {
  const id = studentId.trim()
  if (!id) throw new AppError('学生账号无效')
  const sessionIdentity = cloud.sessionIdentity()
  const rows = await cloud.rpc<StudentWeakRow[]>('get_student_weak_items', { p_student_id: id }, { sessionIdentity })
  cloud.assertSessionIdentity(sessionIdentity)
  if (!Array.isArray(rows) || rows.some(({ student_id, owner_id }) => student_id !== id || owner_id !== id))
    throw new AppError('学生重点加强数据作用域校验失败，请返回后重试', { code: 'STUDENT_WEAK_SCOPE_MISMATCH' })
  return rows
}
