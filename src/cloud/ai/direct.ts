/*
 * Sends one chat from the client straight to a provider that the user has set up, without the
 * gateway. `directAiProviderRequest` checks the input and hands `askInItsManner` a `send`
 * function, which tries the application's window first and falls back to the page's `fetch` when
 * there is none. `send` returns failures as values, so that they can be looked at before one is
 * finally thrown. A successful reply then goes through the reader for its format to become plain
 * text.
 */
import {
  type AiFormat,
  type AiMessage,
  aiHeaders,
  aiReader,
  askInItsManner,
  directAiEndpoint,
} from '../../../supabase/functions/_shared/ai-protocol.ts'
import { AppError, aiStoryCancelledError, errorStatus } from '../errors.ts'
import { parsed } from '../session.ts'
import { pauseLength } from './ai.ts'

/** A provider of the learner's own, and the key to it. */
export interface DirectProvider {
  apiFormat: AiFormat
  baseUrl: string
  model: string
  apiKey: string
}

export interface DirectOptions {
  signal?: AbortSignal
  timeoutMs?: number
  temperature?: number
  maxTokens?: number
  /** Only what every provider takes. */
  minimal?: boolean
}

export interface DirectAnswer {
  content: string
  model: string
  provider: 'custom'
  status: number
  raw: unknown
}

interface HostRequest {
  url: string
  headers: Record<string, string>
  body: string
}

interface HostReply {
  ok: boolean
  status?: number
  body?: string
  error?: string
}

/** What the application's own windows offer: their requests are bound by no rule about origins. */
interface Hosts {
  /** Answered by `quillora:ai-native-response`. */
  QuilloraAndroid?: { requestAiProvider?(request: string, callbackId: string): void }
  QuilloraDesktop?: { invoke?(command: string, parameters: object): Promise<unknown> }
}

const TOO_LATE = '客户端直连超时，请检查当前网络是否能访问该中转'

/**
 * Brings a host's reply into the same shape as a page's. A failure keeps its parsed body in
 * `data`, from which `send` makes the refusal.
 */
const settled = ({ ok, status, body, error }: HostReply) => {
  const data = parsed(body ?? '')
  if (!ok) throw new AppError(error || `中转请求失败（${status ?? 0}）`, { status, data })
  return { status: status ?? 200, data }
}

/** Sends a request through the application's window; null in a browser. */
async function nativeAiRequest(request: HostRequest, { signal, timeoutMs = 35_000 }: DirectOptions) {
  const { QuilloraAndroid: android, QuilloraDesktop: desktop } = globalThis as Hosts
  if (!android?.requestAiProvider && !desktop?.invoke) return null
  // A signal that is already aborted fires no further event, so the listener below would never
  // hear of it.
  if (signal?.aborted) throw aiStoryCancelledError()
  // Without a signal this promise never settles, and the race is left to the reply.
  const cancelled = new Promise<never>((_, reject) =>
    signal?.addEventListener('abort', () => reject(aiStoryCancelledError()), { once: true }),
  )
  if (android?.requestAiProvider) {
    // Replies arrive as events on the shared window, so each request needs an id to pick out its
    // own.
    const callbackId = `ai-${Date.now()}-${Math.random().toString(36).slice(2)}`
    const done = new AbortController()
    try {
      const reply = new Promise<HostReply>((resolve, reject) => {
        const listen = (event: Event) => {
          const { detail } = event as CustomEvent<HostReply & { callbackId: string }>
          if (detail?.callbackId === callbackId) resolve(detail)
        }
        // Listening starts before the request is handed over, so that even an immediate reply is
        // caught.
        addEventListener('quillora:ai-native-response', listen, { signal: done.signal })
        const timer = setTimeout(() => reject(new AppError(TOO_LATE)), Math.max(1000, timeoutMs))
        done.signal.addEventListener('abort', () => clearTimeout(timer))
        android.requestAiProvider!(JSON.stringify(request), callbackId)
      })
      return settled(await Promise.race([reply, cancelled]))
    } finally {
      // Removes the listener and, through the abort event, clears the timer, whether the request
      // succeeded, failed or was cancelled.
      done.abort()
    }
  }
  return settled((await Promise.race([desktop!.invoke!('request_ai_provider', { request }), cancelled])) as HostReply)
}

async function pageRequest({ url, headers, body }: HostRequest, { signal, timeoutMs = 20_000 }: DirectOptions) {
  const patience = AbortSignal.timeout(timeoutMs)
  const ends = signal ? AbortSignal.any([signal, patience]) : patience
  try {
    // A redirect fails instead of being followed, so the headers with the key go to no other
    // address, and cookies are left out.
    const response = await fetch(url, { method: 'POST', headers, body, redirect: 'error', credentials: 'omit', signal: ends })
    const data = parsed(await response.text())
    if (!response.ok) {
      const retryAfterMs = pauseLength(response.headers.get('retry-after'))
      throw new AppError(refusalText(data) || `中转请求失败（${response.status}）`, { status: response.status, data, retryAfterMs })
    }
    return { status: response.status, data }
  } catch (error) {
    // The order matters: an abort by the caller comes before a timeout, and an error with a status
    // is a real answer from the provider. What is left, such as a `fetch` that was blocked, is
    // reported as a cross-origin problem.
    if (signal?.aborted) throw aiStoryCancelledError()
    if (patience.aborted) throw new AppError(TOO_LATE)
    if (errorStatus(error) !== undefined) throw error
    throw new AppError('客户端直连被中转的跨域策略拦截；Android 客户端会走原生网络，网页版需中转开放 CORS')
  }
}

/** What a provider says about its refusal: a text, or a record with one. */
function refusalText(data: unknown): string {
  // A list speaks through its first item. A record's own text comes before its `error`, which may
  // be nested: `{"error":{"message":"x"}}` gives `x`.
  if (Array.isArray(data)) return refusalText(data[0])
  const { error, ...said } = (typeof data === 'object' && data !== null ? data : {}) as Record<string, unknown>
  const text = said.message || said.msg || said.status_msg
  if (typeof text === 'string' && text) return text
  return typeof error === 'string' ? error : error ? refusalText(error) : ''
}

/** Sends one chat to the learner's own provider. */
export async function directAiProviderRequest(
  { apiFormat, baseUrl, model, apiKey }: DirectProvider,
  messages: readonly AiMessage[],
  options: DirectOptions = {},
): Promise<DirectAnswer> {
  const { signal, temperature, maxTokens, minimal, timeoutMs = 20_000 } = options
  if (signal?.aborted) throw aiStoryCancelledError()
  if (!apiKey) throw new AppError('请先在本机输入并保存该中转的 API 密钥')
  if (!model) throw new AppError('请填写模型名称')
  const url = directAiEndpoint(baseUrl, apiFormat)
  // That service answers a page only when it is told that the key may be seen there.
  const open = /^https:\/\/api\.anthropic\.com\//i.test(url) && { 'anthropic-dangerous-direct-browser-access': 'true' }
  // For other addresses `open` is false, and spreading false adds no header.
  const headers = { ...aiHeaders(apiFormat, apiKey), ...open }
  const patient = { signal, timeoutMs }
  const send = async (body: object) => {
    const request = { url, headers, body: JSON.stringify(body) }
    try {
      return { ...((await nativeAiRequest(request, patient)) ?? (await pageRequest(request, patient))), refusal: '' }
    } catch (error) {
      // An error without a status or data becomes 0 and null. Its refusal is then the text `null`,
      // which still counts as a failure below, whereas success is marked by an empty refusal.
      const { status = 0, data = null } = error instanceof AppError ? error : {}
      return { status, data, refusal: JSON.stringify(data), error }
    }
  }
  const { reply, manner } = await askInItsManner(baseUrl, apiFormat, { model, messages, temperature, maxTokens, minimal }, send)
  if (reply.refusal) throw reply.error
  const { status, data } = reply
  const content = answerText(aiReader(apiFormat, manner), data)
  if (!content) throw new AppError('中转已响应，但没有返回可用文本')
  return { content, model, provider: 'custom', status, raw: data }
}

/** What a reply says, also when it has come as a stream. */
function answerText(reader: ReturnType<typeof aiReader>, data: unknown): string {
  try {
    // The reader takes text, so a reply that was parsed is written out as JSON again.
    reader.read(typeof data === 'string' ? data : JSON.stringify(data))
    const { text, refusal } = reader.finish()
    if (refusal !== undefined) throw new AppError(refusalText(parsed(refusal)))
    return text
  } catch (error) {
    // A refusal with words of its own reaches the user. One without them, or a reply that can't be
    // read, gives an empty text, which the caller reports as no usable answer.
    if (error instanceof AppError && error.message) throw error
    return ''
  }
}
