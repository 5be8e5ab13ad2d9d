import {
  type ArticleTranslation,
  isAligned,
  isCleanText,
  isTranslation,
  isWordMeaning,
} from '../../../supabase/functions/_shared/translations.ts'
import { textOf } from '../../engine/loose.ts'
import { cloud } from '../cloud.ts'
import { isSecureAddress, QUILLORA_SUPABASE } from '../configuration.ts'
import { ANSWER_UNUSABLE, AppError, aiStoryCancelledError, requestFailure, sessionChangedError } from '../errors.ts'
import { answerOf, type CallOptions, type SessionIdentity } from '../session.ts'
import { readAssistantStream } from './answers.ts'

/** The tokens that an answer took, or the day's requests, as far as the gateway tells. */
export interface AiUsage {
  input_tokens?: number
  output_tokens?: number
  total_tokens?: number
  cached_input_tokens?: number
  used?: number
  limit?: number
}

/** Today's allowance of a feature that is counted in requests. */
export interface RequestQuota {
  limit: number
  used: number
  /** When the count begins anew. */
  resets_at: string
}

/** What the caller may still ask of the assistant today. */
export interface AssistantQuota {
  remaining_points: number
  /** An administrator has entered a provider. */
  configured: boolean
  enabled: boolean
}

export interface AssistantStepInput {
  messages: { role: string; content: string }[]
  tools?: { name: string; description: string; inputSchema: object }[]
  appContext?: unknown
  operationId?: string
}

export interface AssistantStepAnswer {
  message?: string
  toolCalls?: { id?: string; name: string; arguments?: Record<string, unknown> }[]
  done?: boolean
  /** It tells the user of something that was or will be done for them, or of data that it hasn't read. Small models leave this out. */
  claims?: boolean
  requiresAction?: boolean
  completeAfterTools?: boolean
  usage?: AiUsage
  quota?: AssistantQuota
}

export type GenerationKind = 'general' | 'chat_reply' | 'image_transcription' | 'article_translation' | 'story' | 'wordbook'

export interface GenerationInput {
  kind?: GenerationKind
  prompt: string
  input?: object
  operationId?: string
  /** Takes the pieces of a chat reply as they are written. */
  onDelta?: (text: string) => void
}

export interface GenerationAnswer {
  value: unknown
  usage?: AiUsage
  quota?: AssistantQuota
}

export interface DistinctionWord {
  word: string
  partOfSpeech: string
  meaning: string
  collocation?: string
}

/** What the gateway is asked about two words that a learner mixed up. */
export interface DistinctionRequest {
  direction: 'en-to-zh' | 'zh-to-en'
  question: string
  correct_word: string
  selected_word: string
  words: DistinctionWord[]
  /** The difference as it is known already. */
  preset?: object
}

export interface DistinctionAnswer {
  /** For the caller to check against its question. */
  distinction: unknown
  quota?: RequestQuota
}

export interface WordTranslation {
  word: string
  meaning_zh: string
  quota?: RequestQuota
}

export interface ArticleTranslationOptions extends CallOptions {
  scope?: 'article' | 'sentence'
  targetLanguage?: 'zh' | 'en'
  /** Asks for the pairs of sentences and paragraphs as well. */
  alignment?: 'sentence-v1'
  lineBreaks?: boolean
  operationId?: string
}

// The gateway

const PAUSE_LIMIT_MS = 300_000
/** Longer than any answer takes; on a line that has gone dead a request would never end. */
const ANSWER_TIMEOUT_MS = 300_000

const BUSY = 'AI 服务暂时繁忙，请稍后重试'

/** The service has asked this account to wait. */
let pause: { identity: SessionIdentity; status: number; until: number } | null = null

function assertNoPause(identity: SessionIdentity) {
  cloud.assertSessionIdentity(identity)
  if (!pause) return
  const retryAfterMs = pause.until - Date.now()
  if (!cloud.isSessionIdentityCurrent(pause.identity) || retryAfterMs <= 0) {
    pause = null
    return
  }
  throw new AppError(BUSY, { status: pause.status, data: { code: 'AI_RETRY_LATER' }, retryAfterMs })
}

const HTTP_DATE = /^[A-Z][a-z]{2}, \d{2} [A-Z][a-z]{2} \d{4} \d{2}:\d{2}:\d{2} GMT$/

/** The wait that a `Retry-After` asks for: seconds, or the end of the pause. */
export function pauseLength(retryAfter: unknown): number {
  const text = textOf(retryAfter)
  if (/^\d+$/.test(text)) return Number(text) * 1000
  const end = HTTP_DATE.test(text) ? new Date(text) : null
  return end && !Number.isNaN(end.getTime()) && end.toUTCString() === text ? end.getTime() - Date.now() : 0
}

function rememberPause(status: number, retryAfter: unknown, identity: SessionIdentity) {
  if ((status !== 429 && status !== 503) || !cloud.isSessionIdentityCurrent(identity)) return
  const length = pauseLength(retryAfter)
  if (!(length > 0)) return
  const until = Date.now() + Math.min(length, PAUSE_LIMIT_MS)
  if (!pause || !cloud.isSessionIdentityCurrent(pause.identity) || pause.until < until) pause = { identity, status, until }
}

function gatewayFailure(status: number, data: unknown) {
  const body = (typeof data === 'object' && data !== null ? data : {}) as Record<string, unknown>
  const told = String(body.msg || body.message || body.error_description || body.error || '')
  // Where too many ask, the hosting service refuses before the gateway, in English.
  const message = status === 429 && !/\p{Script=Han}/u.test(told) ? BUSY : told || 'AI 服务暂不可用'
  const left = pause && (status === 429 || status === 503) ? pause.until - Date.now() : 0
  return new AppError(message, { status, data, code: String(body.code ?? ''), retryAfterMs: left > 0 ? left : undefined })
}

export interface GatewayOptions extends CallOptions {
  /** Asks for a streamed reply. */
  onDelta?: (text: string) => void
}

/** Sends one action to the gateway, unless the service has asked for a pause. */
export async function aiGatewayRequest<T>(action: string, payload: object, options: GatewayOptions = {}): Promise<T> {
  const { sessionIdentity: identity = cloud.sessionIdentity(), signal, onDelta } = options
  assertNoPause(identity)
  if (!(await cloud.ensureSession(identity))) throw new AppError('请重新登录')
  const address = (QUILLORA_SUPABASE.aiGatewayUrl || `${cloud.url}/functions/v1/ai-gateway`).replace(/\/+$/, '')
  if (!isSecureAddress(address) || !cloud.key) throw new AppError('Supabase is not configured')
  const body = JSON.stringify({ action, ...payload })

  async function send(ends: AbortSignal): Promise<T> {
    const response = await fetch(address, {
      method: 'POST',
      headers: { apikey: cloud.key, Authorization: `Bearer ${cloud.session!.access_token}`, 'Content-Type': 'application/json' },
      body,
      redirect: 'error',
      signal: ends,
    })
    cloud.assertSessionIdentity(identity)
    rememberPause(response.status, response.headers.get('retry-after'), identity)
    if (response.ok && onDelta && /^application\/x-ndjson(;|$)/i.test(response.headers.get('content-type') ?? '')) {
      const end = await readAssistantStream(response, onDelta, () => cloud.assertSessionIdentity(identity))
      cloud.assertSessionIdentity(identity)
      if (end.type === 'result') return end.result as T
      const status = Number.isInteger(end.status) && Number(end.status) >= 400 && Number(end.status) <= 599 ? Number(end.status) : 502
      rememberPause(status, end.retryAfter, identity)
      throw gatewayFailure(status, end)
    }
    const data = await answerOf(response)
    cloud.assertSessionIdentity(identity)
    if (!response.ok) throw gatewayFailure(response.status, data)
    return data as T
  }

  return cloud.withSessionRetry(
    async () => {
      assertNoPause(identity)
      const patience = AbortSignal.timeout(ANSWER_TIMEOUT_MS)
      const ends = signal ? AbortSignal.any([signal, patience]) : patience
      return send(ends).catch(error => Promise.reject(requestFailure(error, ends)))
    },
    identity,
    () => assertNoPause(identity),
  )
}

// The assistant

/** One step of the assistant's planning. A repeated operation id is answered with the step that is already settled. */
export function assistantStep(input: AssistantStepInput, options: CallOptions = {}): Promise<AssistantStepAnswer> {
  const { messages, tools = [], appContext, operationId } = input
  return aiGatewayRequest('assistant', { messages, tools, app_context: appContext, operation_id: operationId }, options)
}

export function assistantGenerate(request: GenerationInput, options: CallOptions = {}): Promise<GenerationAnswer> {
  const { kind = 'general', prompt, input = {}, operationId, onDelta } = request
  const streamed = kind === 'chat_reply' && onDelta
  const payload = { kind, prompt, input, operation_id: operationId, ...(streamed && { stream: true }) }
  return aiGatewayRequest('assistant-generate', payload, { ...options, ...(streamed && { onDelta }) })
}

export const getAssistantQuota = (options?: CallOptions) => cloud.rpc<AssistantQuota>('get_ai_assistant_quota', {}, options)

// Words

export const getWordDistinctionQuota = (options?: CallOptions) =>
  aiGatewayRequest<{ quota: RequestQuota }>('word-distinction-quota', {}, options)

export const generateWordDistinction = (request: DistinctionRequest, options?: CallOptions) =>
  aiGatewayRequest<DistinctionAnswer>('word-distinction', request, options)

export const getWordTranslationQuota = (options?: CallOptions) =>
  aiGatewayRequest<{ quota: RequestQuota }>('word-translate-quota', {}, options)

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

function operation(id: string | undefined, refusal: string) {
  const text = (id ?? crypto.randomUUID()).trim().toLowerCase()
  if (!UUID.test(text)) throw new AppError(refusal)
  return text
}

/** Sends a translation; an answer that comes after a cancellation or an account switch is dropped. */
async function translation<T>(action: string, payload: object, { sessionIdentity, signal }: CallOptions): Promise<T> {
  if (signal?.aborted) throw aiStoryCancelledError()
  const identity = sessionIdentity ?? cloud.sessionIdentity()
  const answer = await aiGatewayRequest<T>(action, payload, { sessionIdentity: identity, signal })
  if (!cloud.isSessionIdentityCurrent(identity)) throw sessionChangedError()
  if (signal?.aborted) throw aiStoryCancelledError()
  return answer
}

/** Whether the text is one English word, in lower case. */
export const canTranslateWord = (word: string) => word.length <= 80 && /^[a-z]+(['-][a-z]+)*$/.test(word)

/** The Chinese meaning of one English word. The same operation id repeats a translation without counting it again. */
export async function translateWord(text: string, options: CallOptions & { operationId?: string } = {}): Promise<WordTranslation> {
  const word = String(text ?? '')
    .trim()
    .toLowerCase()
    .replaceAll('’', "'")
  if (!canTranslateWord(word)) throw new AppError('请选择一个英文单词')
  const operation_id = operation(options.operationId, '翻译请求标识无效，请重新打开单词')
  const answer = await translation<WordTranslation>('word-translate', { word, operation_id }, options)
  if (answer?.word !== word || !isWordMeaning(answer.meaning_zh)) throw new AppError('未返回有效中文释义，请重试')
  return answer
}

// Articles

const unusable = (message: string) => new AppError(message, { code: ANSWER_UNUSABLE })

export async function translateArticle(text: string, options: ArticleTranslationOptions = {}): Promise<ArticleTranslation> {
  const { scope = 'article', targetLanguage: target = 'zh', alignment, lineBreaks } = options
  if (scope !== 'article' && scope !== 'sentence') throw new AppError('翻译范围无效，请重新打开文章')
  if (target !== 'en' && target !== 'zh') throw new AppError('翻译语言无效，请重新选择')
  const aligned = alignment === 'sentence-v1'
  const unknownForm = (alignment && !aligned) || (aligned && scope !== 'article')
  if (unknownForm || (lineBreaks !== undefined && typeof lineBreaks !== 'boolean')) {
    throw new AppError('翻译对照格式无效，请重新打开文章')
  }
  const content = String(text ?? '')
    .replace(/\r\n?/g, '\n')
    .trim()
  if (!isCleanText(content, 30_000)) throw new AppError(`请提供不超过 30,000 字符的${scope === 'sentence' ? '句子' : '文章'}原文`)

  const payload = {
    content,
    operation_id: operation(options.operationId, '翻译请求标识无效，请重新打开文章'),
    target_language: target,
    ...(scope === 'sentence' && { scope }),
    ...(aligned && { alignment, line_breaks: lineBreaks === true }),
  }
  const answer = await translation<ArticleTranslation>('article-translate', payload, options)
  if (!isTranslation(answer?.content, content, target)) {
    const what = (target === 'en' ? '英文' : '中文') + (scope === 'sentence' ? '句子' : '')
    throw unusable(`未返回完整${what}译文，请重试`)
  }
  if (aligned && !isAligned(answer, content, target)) throw unusable('未返回完整逐句对照译文，请重试')
  return answer
}
