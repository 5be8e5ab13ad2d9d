import { change } from '../engine/change.ts'

interface Details {
  code?: string
  status?: number
  data?: unknown
  retryAfterMs?: number
  details?: Record<string, unknown>
  recoverable?: boolean
  field?: string
}

/** A failure with what callers decide by: the application's own code, the HTTP status and the answer's body. */
export class AppError extends Error {
  readonly code?: string
  readonly status?: number
  readonly data?: unknown
  /** How long the server asks to be left alone. */
  readonly retryAfterMs?: number
  /** What the assistant is told besides: the accounts to choose from, the ids concerned. */
  readonly details?: Record<string, unknown>
  /** The assistant may try again with other arguments. */
  readonly recoverable?: boolean
  /** The name of the form's field that has to be mended. */
  readonly field?: string

  constructor(message: string, { code, status, data, retryAfterMs, details, recoverable, field }: Details = {}) {
    super(message)
    this.name = 'AppError'
    this.code = code
    this.status = status
    this.data = data
    this.retryAfterMs = retryAfterMs
    this.details = details
    this.recoverable = recoverable
    this.field = field
  }
}

/** Code of an AI answer that doesn't fit its question. The same request would bring it again: the next one needs a new operation id. */
export const ANSWER_UNUSABLE = 'ANSWER_UNUSABLE'

const field = (value: unknown, name: string): unknown =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>)[name] : undefined

export const errorField = (error: unknown) => field(error, 'field') as string | undefined
export const errorStatus = (error: unknown) => field(error, 'status') as number | undefined
/** The code in the answer's body, as the backend gave it. The sign-in service has one beside the status, which it repeats as `code`. */
export function serverCode(error: unknown) {
  const data = field(error, 'data')
  return (field(data, 'error_code') ?? field(data, 'code')) as string | undefined
}
export const isAbortError = (error: unknown) => field(error, 'name') === 'AbortError'
/** Why a request with this signal has failed. Older browsers say of a late answer, too, that somebody has cancelled it. */
export const requestFailure = (error: unknown, signal: AbortSignal) => (isAbortError(error) && signal.aborted ? signal.reason : error)

/** What the failure says, in lower case, for the tests below. */
export function authErrorText(error: unknown): string {
  const data = field(error, 'data')
  return String(field(error, 'message') || field(data, 'message') || field(data, 'msg') || '').toLowerCase()
}

const says = (error: unknown, ...texts: string[]) => texts.some(text => authErrorText(error).includes(text))

const isRefused = (error: unknown) => [401, 403].includes(errorStatus(error) ?? 0)

/** The server's clock is behind the moment in which it issued the token. */
export const isJwtTimingError = (error: unknown) => isRefused(error) && says(error, 'jwt issued at future', 'token used before issued')

/** The account of the token has been deleted. */
export const isMissingUser = (error: unknown) =>
  errorStatus(error) === 403 && (serverCode(error) === 'user_not_found' || says(error, 'user from sub claim in jwt does not exist'))

export const isMissingAuthSession = (error: unknown) =>
  isMissingUser(error) ||
  (isRefused(error) && (serverCode(error) === 'session_not_found' || says(error, 'session from session_id claim in jwt does not exist')))

/** How tables, functions and the sign-in service refuse a token, whatever is wrong with it. */
const TOKEN_REFUSED = ['PGRST301', 'UNAUTHORIZED', 'bad_jwt']

/** A refusal that a new access token can mend. */
export const isRefreshableJwtError = (error: unknown) =>
  isMissingAuthSession(error) ||
  isJwtTimingError(error) ||
  (isRefused(error) &&
    (TOKEN_REFUSED.includes(serverCode(error) ?? '') || says(error, 'jwt expired', 'token is expired', 'invalid jwt', 'jwt claims')))

const STATEMENT_TIMEOUT = '57014'

/** The line or the backend has failed for a moment: the same question may be answered when it is asked again. */
export const isLost = (error: unknown) =>
  error instanceof TypeError || ((errorStatus(error) ?? 0) >= 500 && serverCode(error) !== STATEMENT_TIMEOUT)

/** Too many ask at this moment, perhaps a whole school behind one address: a little later there is room. Not so where too many mails were sent. */
export const isCrowded = (error: unknown) =>
  errorStatus(error) === 429 && serverCode(error) !== 'over_email_send_rate_limit' && !says(error, 'email', 'only request this after')

export const isSamePassword = (error: unknown) => serverCode(error) === 'same_password' || says(error, 'different from the old password')

export const expiredSessionError = () => new AppError('登录已失效，请重新登录', { code: 'AUTH_SESSION_EXPIRED', status: 401 })
export const deletedAccountError = () => new AppError('这个账号已注销', { code: 'AUTH_SESSION_EXPIRED', status: 401 })
/** Some network's own page in place of the answer, or half of one. */
export const incompleteAnswerError = () => new AppError('服务器的回答不完整，请重试')
export const sessionChangedError = () => new AppError('登录账号已变更，请重试', { code: 'SESSION_CHANGED' })

/** Somebody stopped an AI request: a cancellation like the browser's own. */
export const aiStoryCancelledError = () => change(new AppError('生成已取消', { code: 'AI_STORY_CANCELLED' }), { name: 'AbortError' })
