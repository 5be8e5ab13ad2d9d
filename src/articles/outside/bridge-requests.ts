/*
 * Takes text messages from a WebSocket, has the articles room carry out the requests among them,
 * and sends each outcome back under the id it came with. The requests under way are kept in one
 * map per connection, where a later cancel or a repeated id finds them. Failures become ordinary
 * answers with a code, but nothing is sent once the connection is no longer the current one.
 */
import { AppError } from '../../cloud/errors.ts'
import { parsed } from '../../cloud/session.ts'
import { failureText } from '../../core/failure.ts'
import { openRoom } from '../../core/rooms.ts'

/** The largest message, either way. */
const MAX_BYTES = 32 * 1024 * 1024
/** As 1009, which a page may not send by itself. */
const TOO_LARGE = 4009
/** No request may be answered later than this. */
const MAX_MS = 120_000

const failures = {
  unsupported: new AppError('文章操作不受支持', { code: 'METHOD_NOT_ALLOWED' }),
  missing: new AppError('未找到这次文章操作', { code: 'OPERATION_NOT_FOUND' }),
  expired: new AppError('文章请求已过期', { code: 'REQUEST_EXPIRED' }),
  unanswered: new AppError('请求结果尚未确认，请按原 operationId 查询', { code: 'OPERATION_RESULT_UNKNOWN' }),
}
const late = new AppError('文章请求已过期，请查询原操作结果', { code: 'REQUEST_EXPIRED' })
const tooLarge = new AppError('文章响应超过接口上限，请分篇处理', { code: 'RESPONSE_TOO_LARGE' })

/**
 * A UTF-16 unit takes at most 3 bytes in UTF-8, so up to 11,184,810 units surely fit and needn't
 * be encoded to be counted.
 */
const fits = (text: string) => text.length * 3 <= MAX_BYTES || new TextEncoder().encode(text).length <= MAX_BYTES

/** A failure as programs are told it. */
export const failureAnswer = (error: unknown, code: string, text: string) => ({
  ok: false as const,
  error: { code: (error instanceof AppError && error.code) || code, message: failureText(error, text) },
})
const failed = (error: unknown) => failureAnswer(error, 'ARTICLE_OPERATION_FAILED', '文章操作失败，请重试')

interface Message {
  type?: unknown
  requestId?: unknown
  method?: unknown
  params?: unknown
  deadlineAt?: unknown
}

/** Answers what comes over one connection, as long as it is `isCurrent`. Requests run side by side. */
export function answerRequests(socket: WebSocket, isCurrent: () => boolean) {
  const running = new Map<string, { cancelled: boolean }>()

  async function run({ method, params }: Message, deadline: number, isActive: () => boolean) {
    const ahead = deadline - Date.now()
    // A missing deadline has become NaN by now and is refused here too.
    if (!Number.isSafeInteger(deadline) || ahead <= 0 || ahead > MAX_MS) throw late
    const { runRequest } = await openRoom('articles')
    return runRequest(method, params, { ...failures, isActive })
  }

  return async function answer(text: string) {
    if (!fits(text)) return socket.close(TOO_LARGE, 'Message too large')
    const message = (parsed(text) ?? {}) as Message
    const id = message.requestId
    if (typeof id !== 'string' || id.length > 100) return
    const known = running.get(id)
    // This stops no work by itself: isActive turns false, and the request fails at its next check.
    // The caller still gets an answer.
    if (message.type === 'cancel' && known) known.cancelled = true
    // An id that is still running isn't started twice; once it has been answered, it may be used
    // again.
    if (message.type !== 'request' || known) return
    const request = { cancelled: false }
    running.set(id, request)
    const deadline = Number(message.deadlineAt)
    const isActive = () => !request.cancelled && isCurrent() && Date.now() < deadline
    // Failures are turned into a value, so the id is taken out of the map either way.
    const outcome = await run(message, deadline, isActive).then(result => ({ ok: true as const, result }), failed)
    running.delete(id)
    // The account or the connection may have changed during the work.
    if (!isCurrent() || socket.readyState !== WebSocket.OPEN) return
    const result = JSON.stringify({ type: 'result', requestId: id, ...outcome })
    socket.send(fits(result) ? result : JSON.stringify({ type: 'result', requestId: id, ...failed(tooLarge) }))
  }
}
