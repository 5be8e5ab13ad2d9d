import { textOf } from '../engine/loose.ts'
import { type Configuration, isSecureAddress } from './configuration.ts'
import {
  AppError,
  deletedAccountError,
  errorStatus,
  expiredSessionError,
  incompleteAnswerError,
  isCrowded,
  isJwtTimingError,
  isMissingAuthSession,
  isMissingUser,
  isRefreshableJwtError,
  requestFailure,
  sessionChangedError,
} from './errors.ts'

/** Where the browser's tabs share the session. */
export const SESSION_KEY = 'quillora_supabase_session_v1'
/** A token that ends sooner is renewed before it is used. */
const EXPIRY_MARGIN_MS = 60_000
/** No tab keeps the others waiting for longer. */
const REFRESH_TIMEOUT_MS = 30_000
/** On a line that has gone dead a request would never end, and what waits for it neither. */
const REQUEST_TIMEOUT_MS = 90_000
/** Whoever signs in or up sees nothing meanwhile: on a line that keeps silent they hear soon that they may try again. */
export const SIGN_IN_TIMEOUT_MS = 20_000
/** Where too many ask, one refusal serves all who need a new token in this time. */
const CROWDED_MS = 5000
/** What the server says of who is signed in serves all who ask in this time: a class that starts together has one address, and the service counts. */
const USER_LASTS_MS = 30_000

/** The auth service's token answer, kept as it came. */
export interface CloudSession {
  access_token?: string
  refresh_token?: string
  user?: AuthUser
  [field: string]: unknown
}

export interface AuthUser {
  id: string
  email?: string
  /** An address that waits for confirmation. */
  new_email?: string
  [field: string]: unknown
}

/** Whose work a step is. Taken before a wait, compared after it. */
export interface SessionIdentity {
  readonly generation: number
  /** Empty when signed out. */
  readonly userId: string
}

export interface CallOptions {
  /** The account that the call belongs to; without it the one that is signed in when the call starts. */
  sessionIdentity?: SessionIdentity
  signal?: AbortSignal
}

export interface RequestOptions extends Omit<RequestInit, 'headers'> {
  headers?: Record<string, string>
  /** False: no token of the session. A text: this token in its place. */
  auth?: boolean | string
}

export type SessionStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>

const signInOptions = (body: string): RequestOptions => ({
  method: 'POST',
  auth: false,
  body,
  signal: AbortSignal.timeout(SIGN_IN_TIMEOUT_MS),
})
const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

export function parsed(text: string): unknown {
  if (!text) return null
  try {
    return JSON.parse(text)
  } catch {
    return text
  }
}

const REFUSALS = [400, 401, 403, 404]

/**
 * The backend takes and refuses in JSON. Anything else, or nothing, is some network's own answer: what was sent may not have arrived, and
 * nobody has refused it.
 */
export async function answerOf(response: Response, mayBeEmpty = false): Promise<unknown> {
  const text = await response.text()
  const data = parsed(text)
  const isForeign = text ? data === text && (response.ok || REFUSALS.includes(response.status)) : response.status === 200 && !mayBeEmpty
  if (isForeign) throw incompleteAnswerError()
  return data
}

function failure(response: Response, data: unknown) {
  const body = (typeof data === 'object' && data !== null ? data : {}) as Record<string, unknown>
  const message = body.msg || body.message || body.error_description || body.error || `${response.status} ${response.statusText}`
  return new AppError(String(message), { status: response.status, data })
}

/** The claims of a JSON Web Token; its signature is the server's business. */
export function claims(token: string | undefined): { sub?: unknown; email?: unknown; exp?: unknown; iat?: unknown } {
  try {
    const base64 = token!.split('.')[1].replaceAll('-', '+').replaceAll('_', '/')
    const bytes = Uint8Array.from(atob(base64), sign => sign.charCodeAt(0))
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(bytes)) ?? {}
  } catch {
    return {}
  }
}

/** The user whom token and record agree on. */
function userIdOf(session: CloudSession | null) {
  const fromToken = String(claims(session?.access_token).sub ?? '').trim()
  const fromRecord = textOf(session?.user?.id)
  return fromToken && fromRecord && fromToken !== fromRecord ? '' : fromToken || fromRecord
}

/** The browser's storage, or none: reading the property can fail where the page may not store anything. */
function browserStorage(): SessionStorage | undefined {
  try {
    return typeof window === 'undefined' ? undefined : window.localStorage
  } catch {
    return undefined
  }
}

/** Requests to the backend, and the account that they are made for. */
export class Session {
  readonly url: string
  readonly key: string
  session: CloudSession | null
  /** Runs when the backend has ended the session, with the reason where it's a special one. */
  onExpired?: (reason?: string) => void

  #generation = 1
  /** How far this device's clock is ahead of the server's, as the last token showed. */
  #clockLead = 0
  #storage: SessionStorage | undefined
  /** The storage holds this tab's session, and other tabs' newer ones. */
  #shared: boolean
  #refresh: { generation: number; token: string; result: Promise<CloudSession> } | null = null
  /** Who the token belongs to, as the server has said or is about to say. */
  #user: { token: string; answer: Promise<AuthUser>; since: number } | null = null

  constructor(configuration: Configuration = {}, storage = browserStorage()) {
    this.url = String(configuration.url ?? '')
      .trim()
      .replace(/\/+$/, '')
    this.key = String(configuration.publishableKey || configuration.anonKey || '').trim()
    this.#storage = storage
    this.#shared = Boolean(storage)
    this.session = this.#stored()
  }

  configured() {
    return isSecureAddress(this.url) && this.key.length > 20
  }

  /** One request; never repeated. `path` begins with a slash. */
  async request<T = unknown>(path: string, { auth = true, headers, ...options }: RequestOptions = {}): Promise<T> {
    if (!this.configured()) throw new AppError('Supabase is not configured')
    const sent: Record<string, string> = { apikey: this.key, 'Content-Type': 'application/json', ...headers }
    const token = auth === true ? this.session?.access_token : auth
    if (token) sent.Authorization = `Bearer ${token}`
    const signal = options.signal ?? AbortSignal.timeout(REQUEST_TIMEOUT_MS)
    try {
      const response = await fetch(this.url + path, { ...options, headers: sent, signal })
      const data = await answerOf(response, sent.Prefer?.includes('minimal'))
      if (!response.ok) throw failure(response, data)
      return data as T
    } catch (error) {
      throw requestFailure(error, signal)
    }
  }

  // The session

  #stored(): CloudSession | null {
    try {
      const session = JSON.parse(this.#storage?.getItem(SESSION_KEY) ?? 'null')
      return typeof session === 'object' ? session : null
    } catch {
      return null
    }
  }

  #store() {
    try {
      if (this.session) this.#storage?.setItem(SESSION_KEY, JSON.stringify(this.session))
      else this.#storage?.removeItem(SESSION_KEY)
      this.#shared = Boolean(this.#storage)
    } catch {
      // The session lasts as long as the page.
      this.#shared = false
    }
  }

  /** The only way to another session or to none: whatever runs for the old one is no longer current. */
  saveSession(session: CloudSession | null) {
    const leaving = userIdOf(this.session)
    this.#generation += 1
    this.#refresh = null
    this.#user = null
    this.session = session
    // Another tab may have signed in to another account since: its session is not ours to remove.
    if (session || userIdOf(this.#stored()) === leaving) this.#store()
  }

  /** False when the browser can't store the session: it ends with the page. */
  get remembered() {
    return this.#shared
  }

  sessionUserId(session = this.session) {
    return userIdOf(session)
  }

  sessionIdentity(): SessionIdentity {
    return Object.freeze({ generation: this.#generation, userId: userIdOf(this.session) })
  }

  isSessionIdentityCurrent(identity: SessionIdentity | null | undefined) {
    return identity?.generation === this.#generation && identity.userId === userIdOf(this.session)
  }

  assertSessionIdentity(identity: SessionIdentity) {
    if (!this.isSessionIdentityCurrent(identity)) throw sessionChangedError()
  }

  /** Installs a sign-in's or refresh's answer: work that is under way stays current. */
  #replaceSession(session: CloudSession, identity: SessionIdentity, spentToken?: string) {
    this.assertSessionIdentity(identity)
    if (!session?.access_token) throw incompleteAnswerError()
    const userId = userIdOf(session)
    if (spentToken && spentToken !== this.session?.refresh_token) throw sessionChangedError()
    if (identity.userId && userId && identity.userId !== userId) throw sessionChangedError()
    this.session = session
    if (session.user?.id) this.#keepUser(session.access_token, Promise.resolve(session.user))
    const issued = Number(claims(session.access_token).iat ?? 0) * 1000
    if (issued) this.#clockLead = Date.now() - issued
    this.#store()
  }

  /** When the token ends, by this device's clock; 0 when it doesn't say. */
  #expiry(session: CloudSession) {
    const ends = Number(claims(session.access_token).exp ?? 0) * 1000
    return ends && ends + this.#clockLead
  }

  #expire(special?: AppError) {
    this.saveSession(null)
    this.onExpired?.(special?.message)
    return special ?? expiredSessionError()
  }

  // Signing in and out

  /** The answer has no tokens when the address must be confirmed first. */
  async signUp(email: string, password: string, displayName = ''): Promise<CloudSession> {
    const identity = this.#beginAttempt()
    const body = JSON.stringify({ email, password, data: { display_name: displayName } })
    const answer = await this.request<CloudSession>('/auth/v1/signup', signInOptions(body))
    this.assertSessionIdentity(identity)
    if (answer?.access_token) this.#replaceSession(answer, identity)
    else if (!answer?.id) throw incompleteAnswerError()
    // An address that has an account is answered with a user who can't sign in by any way.
    else if ((answer.identities as unknown[] | undefined)?.length === 0) throw new AppError('这个邮箱已经注册', { field: 'email' })
    return answer
  }

  async signIn(email: string, password: string): Promise<CloudSession> {
    const identity = this.#beginAttempt()
    const body = JSON.stringify({ email, password })
    const answer = await this.request<CloudSession>('/auth/v1/token?grant_type=password', signInOptions(body))
    this.#replaceSession(answer, identity)
    return answer
  }

  #beginAttempt() {
    this.saveSession(null)
    return this.sessionIdentity()
  }

  /** The device is signed out when this returns; the server hears of it afterwards. Never fails. */
  async signOut() {
    const token = this.session?.access_token
    this.saveSession(null)
    if (token) await this.endSession(token)
  }

  /** The server forgets the token's session, and no other of the account. Never fails. */
  async endSession(token: string) {
    await this.request('/auth/v1/logout?scope=local', { method: 'POST', auth: token }).catch(() => {})
  }

  // Keeping the session fresh

  /** Callers with the same refresh token share one request. */
  async refreshSession(identity = this.sessionIdentity()): Promise<CloudSession | null> {
    this.assertSessionIdentity(identity)
    const token = this.session?.refresh_token
    if (!token) return null
    if (this.#refresh?.generation === identity.generation && this.#refresh.token === token) return this.#refresh.result
    const refresh = { generation: identity.generation, token, result: this.#renew(identity, token) }
    this.#refresh = refresh
    const forget = () => {
      if (this.#refresh === refresh) this.#refresh = null
    }
    refresh.result.then(forget, error => (isCrowded(error) ? setTimeout(forget, CROWDED_MS) : forget()))
    return refresh.result
  }

  async #renew(identity: SessionIdentity, token: string): Promise<CloudSession> {
    try {
      return await this.#alone(async () => {
        this.assertSessionIdentity(identity)
        const session = this.#newestSession(identity)
        if (session.refresh_token !== token && this.#expiry(session) >= Date.now() + EXPIRY_MARGIN_MS) return session
        const answer = await this.request<CloudSession>('/auth/v1/token?grant_type=refresh_token', {
          method: 'POST',
          auth: false,
          body: JSON.stringify({ refresh_token: session.refresh_token }),
          signal: AbortSignal.timeout(REFRESH_TIMEOUT_MS),
        })
        this.#replaceSession(answer, identity, session.refresh_token)
        return answer
      })
    } catch (error) {
      this.assertSessionIdentity(identity)
      throw [400, 401].includes(errorStatus(error) ?? 0) || isMissingAuthSession(error) ? this.#expire() : error
    }
  }

  /** A refresh token can be spent once, and every tab holds the same one: they take turns. */
  #alone<T>(work: () => Promise<T>): Promise<T> {
    const locks = typeof navigator === 'undefined' ? undefined : navigator.locks
    return locks && this.#shared ? locks.request(SESSION_KEY, work) : work()
  }

  /** Every session is stored as soon as it is held: a different one there is what another tab has made of it since. */
  #newestSession({ userId }: SessionIdentity): CloudSession {
    if (!this.#shared) return this.session!
    const stored = this.#stored()
    if (!stored || userIdOf(stored) !== userId) throw expiredSessionError()
    return (this.session = stored)
  }

  /** The session with a token that lasts a little longer, or none. */
  async ensureSession(identity = this.sessionIdentity()): Promise<CloudSession | null> {
    this.assertSessionIdentity(identity)
    if (!this.session?.access_token) return null
    const ends = this.#expiry(this.session)
    if (ends && ends < Date.now() + EXPIRY_MARGIN_MS && this.session.refresh_token) await this.refreshSession(identity)
    this.assertSessionIdentity(identity)
    return this.session?.access_token ? this.session : null
  }

  /** Runs one request, and again when its token was refused but can be renewed. `beforeRefresh` may end the call before each repetition. */
  async withSessionRetry<T>(operation: () => Promise<T>, identity = this.sessionIdentity(), beforeRefresh?: () => void): Promise<T> {
    const attempt = async () => {
      this.assertSessionIdentity(identity)
      const outcome = await operation().then(
        result => ({ result }),
        (error: unknown) => ({ error }),
      )
      this.assertSessionIdentity(identity)
      return outcome
    }
    let outcome = await attempt()
    if ('result' in outcome) return outcome.result
    if (isMissingUser(outcome.error)) throw this.#expire(deletedAccountError())
    if (!isRefreshableJwtError(outcome.error)) throw outcome.error
    beforeRefresh?.()
    const early = isJwtTimingError(outcome.error)
    if (early) {
      await wait(1800)
      outcome = await attempt()
      if ('result' in outcome) return outcome.result
      if (!isRefreshableJwtError(outcome.error)) throw outcome.error
    }
    if (!this.session?.refresh_token) throw this.#expire()
    for (let renewals = 0; renewals < 2; renewals++) {
      beforeRefresh?.()
      await this.refreshSession(identity)
      if (early) await wait(1200)
      outcome = await attempt()
      if ('result' in outcome) return outcome.result
      // A device that fell asleep after the renewal has asked with a token that had ended again.
      if (isMissingAuthSession(outcome.error) || !isRefreshableJwtError(outcome.error)) break
    }
    throw isMissingAuthSession(outcome.error) ? this.#expire() : outcome.error
  }

  /** Who is signed in, as the server sees it. */
  async getUser(identity = this.sessionIdentity()): Promise<AuthUser | null> {
    const token = (await this.ensureSession(identity))?.access_token
    if (!token) return null
    const known = this.#user
    if (known?.token === token && Math.abs(Date.now() - known.since) < USER_LASTS_MS) return known.answer
    return this.#keepUser(token, this.#askUser(identity))
  }

  async #askUser(identity: SessionIdentity) {
    const user = await this.withSessionRetry(() => this.request<AuthUser>('/auth/v1/user'), identity)
    if (!user?.id) throw incompleteAnswerError()
    return user
  }

  #keepUser(token: string, answer: Promise<AuthUser>) {
    const known = { token, answer, since: Date.now() }
    this.#user = known
    answer.catch(() => {
      if (this.#user === known) this.#user = null
    })
    return answer
  }

  /** Changes the signed-in user's address or password. */
  async changeUser(changes: { password?: string; email?: string }, identity = this.sessionIdentity()): Promise<AuthUser> {
    const body = JSON.stringify(changes)
    try {
      return await this.withSessionRetry(() => this.request<AuthUser>('/auth/v1/user', { method: 'PUT', body }), identity)
    } finally {
      // Also when the answer was lost.
      this.forgetUser()
    }
  }

  /** Whoever asks next who is signed in hears it from the server. */
  forgetUser() {
    this.#user = null
  }
}
