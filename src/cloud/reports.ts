import { AppError, sessionChangedError } from './errors.ts'
import { PeopleLayer } from './people.ts'
import { at, select } from './rest.ts'
import * as rows from './rows.ts'
import type { AuthUser, SessionIdentity } from './session.ts'

const AVATAR_LIMIT = 1024 * 1024

/** The signed-in user's own profile. */
export class ReportsLayer extends PeopleLayer {
  async #signedInUser(identity: SessionIdentity): Promise<AuthUser> {
    const user = await this.getUser(identity)
    this.assertSessionIdentity(identity)
    if (!user) throw new AppError('请重新登录')
    if (user.id !== identity.userId) throw sessionChangedError()
    return user
  }

  /** Stores a picture that the device has compressed and returns its address, which is new with every upload. */
  async uploadAvatar(file: Blob | null): Promise<string> {
    if (!file) throw new AppError('请选择头像')
    if (file.type.toLowerCase() !== 'image/jpeg') throw new AppError('头像上传前必须完成客户端压缩')
    if (!file.size || file.size >= AVATAR_LIMIT) throw new AppError('压缩后头像必须小于 1MB')
    const sessionIdentity = this.sessionIdentity()
    const user = await this.#signedInUser(sessionIdentity)
    const folder = encodeURIComponent(user.id)
    await this.request(`/storage/v1/object/avatars/${folder}/avatar.jpg`, {
      method: 'POST',
      headers: { 'Content-Type': 'image/jpeg', 'Cache-Control': '3600', 'x-upsert': 'true' },
      body: file,
    }).catch(error => {
      const { message, error: reason } = (error.data ?? {}) as { message?: string; error?: string }
      throw error.status ? new AppError(message || reason || '头像上传失败', error) : error
    })
    this.assertSessionIdentity(sessionIdentity)
    const avatar_url = `${this.url}/storage/v1/object/public/avatars/${folder}/avatar.jpg?v=${Date.now()}`
    const body = { avatar_url, updated_at: new Date().toISOString() }
    await this.rest(at`profiles?id=eq.${user.id}`, { method: 'PATCH', prefer: 'return=minimal', body, sessionIdentity })
    return avatar_url
  }

  async updatePassword(password: string): Promise<AuthUser> {
    if (String(password ?? '').length < 6) throw new AppError('密码至少需要 6 位')
    const identity = this.sessionIdentity()
    if (!(await this.ensureSession(identity))) throw new AppError('请重新登录')
    return this.#updateUser({ password }, identity)
  }

  #updateUser(changes: { password?: string; email?: string }, identity: SessionIdentity) {
    const body = JSON.stringify(changes)
    return this.withSessionRetry(() => this.request<AuthUser>('/auth/v1/user', { method: 'PUT', body }), identity)
  }

  async updateDisplayName(displayName: string): Promise<rows.Profile> {
    const name = String(displayName ?? '').trim()
    if (!name) throw new AppError('昵称不能为空')
    if ([...name].length > 30) throw new AppError('昵称不能超过 30 个字符')
    const sessionIdentity = this.sessionIdentity()
    const user = await this.#signedInUser(sessionIdentity)
    const [row] = await this.rest<(typeof rows.profile)[]>(select('profiles', rows.profile) + at`&id=eq.${user.id}`, {
      method: 'PATCH',
      prefer: 'return=representation',
      body: { display_name: name, updated_at: new Date().toISOString() },
      sessionIdentity,
    })
    if (!row) throw new AppError('昵称保存失败')
    return { ...row, pending_email: user.new_email || null }
  }

  /** The address changes when the user confirms it by mail; where the service sends no mail, at once. */
  async requestEmailChange(email: string): Promise<AuthUser & { email: string; pending_email: string | null }> {
    const address = String(email ?? '')
      .trim()
      .toLowerCase()
    if (!/^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(address)) throw new AppError('请输入有效的新邮箱')
    const identity = this.sessionIdentity()
    const user = await this.#signedInUser(identity)
    if (user.email?.toLowerCase() === address) throw new AppError('新邮箱不能与当前邮箱相同')
    const answer = await this.#updateUser({ email: address }, identity)
    const pending_email = answer.new_email || (answer.email?.toLowerCase() === address ? null : address)
    return { ...answer, email: answer.email || user.email || '', pending_email }
  }
}
