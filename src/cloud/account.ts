import { textOf } from '../engine/loose.ts'
import { cloud } from './cloud.ts'
import { AppError, errorStatus, isMissingUser, isSamePassword, sessionChangedError } from './errors.ts'
import { at, insist, select } from './rest.ts'
import * as rows from './rows.ts'
import type { AuthUser, SessionIdentity } from './session.ts'

// The own profile

const AVATAR_LIMIT = 1024 * 1024

async function signedInUser(identity: SessionIdentity): Promise<AuthUser> {
  const user = await cloud.getUser(identity)
  cloud.assertSessionIdentity(identity)
  if (!user) throw new AppError('请重新登录')
  if (user.id !== identity.userId) throw sessionChangedError()
  return user
}

/** Changes columns of the own profile, and gives all of them. `failure` is what people are told when there is none. */
async function saveProfile(
  changes: Partial<typeof rows.profile>,
  failure: string,
  sessionIdentity = cloud.sessionIdentity(),
): Promise<Omit<rows.Profile, 'custom_ai_enabled'>> {
  const user = await signedInUser(sessionIdentity)
  const save = () =>
    cloud.rest<(typeof rows.profile)[]>(select('profiles', rows.profile) + at`&id=eq.${user.id}`, {
      method: 'PATCH',
      prefer: 'return=representation',
      body: { ...changes, updated_at: new Date().toISOString() },
      sessionIdentity,
    })
  const [row] = await insist(save)
  if (!row) throw new AppError(failure)
  return { ...row, pending_email: user.new_email || null }
}

/** Stores a picture that the device has compressed and returns its address, which is new with every upload. */
export async function uploadAvatar(file: Blob | null): Promise<string> {
  if (!file) throw new AppError('请选择头像')
  if (file.type.toLowerCase() !== 'image/jpeg') throw new AppError('头像上传前必须完成客户端压缩')
  if (!file.size || file.size >= AVATAR_LIMIT) throw new AppError('压缩后头像必须小于 1MB')
  const sessionIdentity = cloud.sessionIdentity()
  const user = await signedInUser(sessionIdentity)
  const folder = encodeURIComponent(user.id)
  const send = () =>
    cloud.request(`/storage/v1/object/avatars/${folder}/avatar.jpg`, {
      method: 'POST',
      headers: { 'Content-Type': 'image/jpeg', 'Cache-Control': 'max-age=3600', 'x-upsert': 'true' },
      body: file,
    })
  await insist(send).catch(error => {
    const { message, error: reason } = (error.data ?? {}) as { message?: string; error?: string }
    throw error.status ? new AppError(message || reason || '头像上传失败', error) : error
  })
  cloud.assertSessionIdentity(sessionIdentity)
  const avatar_url = `${cloud.url}/storage/v1/object/public/avatars/${folder}/avatar.jpg?v=${Date.now()}`
  await saveProfile({ avatar_url }, '头像上传失败', sessionIdentity)
  return avatar_url
}

/** The sign-in service's hash reads no further. */
const LONGEST_PASSWORD_BYTES = 72

/** Tells what is wrong with a new password before it is sent. */
export function assertNewPassword(password: string) {
  if (password.length < 6) throw new AppError('密码至少需要 6 位', { field: 'password' })
  if (new TextEncoder().encode(password).length > LONGEST_PASSWORD_BYTES) {
    throw new AppError('密码过长：最多 72 个字母或数字，汉字最多 24 个', { field: 'password' })
  }
}

/** Whose last change of password or address got no answer: it may have got through all the same. */
let unanswered = ''

async function changeUser(changes: { password?: string; email?: string }, identity: SessionIdentity) {
  try {
    return await cloud.changeUser(changes, identity)
  } catch (error) {
    if ((errorStatus(error) ?? 500) >= 500) unanswered = identity.userId
    throw error
  }
}

export async function updatePassword(password: string) {
  assertNewPassword(password)
  const identity = cloud.sessionIdentity()
  if (!(await cloud.ensureSession(identity))) throw new AppError('请重新登录')
  const change = () =>
    changeUser({ password }, identity).catch(error => {
      if (!isSamePassword(error) || unanswered !== identity.userId) throw error
    })
  await insist(change)
  unanswered = ''
}

/** Sets the password of the account that a link in a mail belongs to. Its `token` counts for this alone and signs nobody in. */
export async function setPasswordByLink(token: string, password: string) {
  assertNewPassword(password)
  const body = JSON.stringify({ password })
  await cloud.request('/auth/v1/user', { method: 'PUT', auth: token, body }).catch(error => {
    // An earlier attempt may have got through and its answer been lost.
    if (!isSamePassword(error)) throw error
  })
}

export async function updateDisplayName(displayName: string): Promise<Omit<rows.Profile, 'custom_ai_enabled'>> {
  const name = textOf(displayName)
  if (!name) throw new AppError('昵称不能为空', { field: 'displayName' })
  if ([...name].length > 30) throw new AppError('昵称不能超过 30 个字符', { field: 'displayName' })
  return saveProfile({ display_name: name }, '昵称保存失败')
}

/** The address changes when the user confirms it by mail; where the service sends no mail, at once. */
export async function requestEmailChange(email: string): Promise<AuthUser & { email: string; pending_email: string | null }> {
  const address = String(email ?? '')
    .trim()
    .toLowerCase()
  if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw new AppError('请输入有效的新邮箱', { field: 'email' })
  const identity = cloud.sessionIdentity()
  const answer = await insist(async () => {
    const user = await signedInUser(identity)
    const isCurrent = user.email?.toLowerCase() === address
    if (unanswered === identity.userId && (isCurrent || user.new_email?.toLowerCase() === address)) return user
    if (isCurrent) throw new AppError('新邮箱不能与当前邮箱相同', { field: 'email' })
    return changeUser({ email: address }, identity)
  })
  unanswered = ''
  const pending_email = answer.new_email || (answer.email?.toLowerCase() === address ? null : address)
  return { ...answer, email: answer.email ?? '', pending_email }
}

export interface AccountDeletion {
  deleted?: boolean
  user_id?: string
}

// The account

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
export async function deletion(request: object): Promise<AccountDeletion> {
  const identity = cloud.sessionIdentity()
  if (!(await cloud.ensureSession(identity)) || !identity.userId) throw new AppError('请重新登录')
  // The answer counts whatever becomes of the session meanwhile: the backend ends that of a deleted account.
  return cloud.request('/functions/v1/account-management', { method: 'POST', body: JSON.stringify(request) })
}
