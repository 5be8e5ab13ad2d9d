import {
  type AiFormat,
  type AiMessage,
  type AiProgress,
  type AiTokens,
  aiAnswer,
  aiBody,
  aiBodyAnew,
  aiHeaders,
  aiStreamPiece,
  directAiEndpoint,
} from '../_shared/ai-protocol.ts'
import { Refusal } from '../_shared/answers.ts'

/** A provider that an administrator has entered, with its key. */
export interface Relay {
  provider: string
  api_format: AiFormat
  base_url: string
  model: string
  api_key: string
}

export interface Question {
  messages: AiMessage[]
  maxTokens: number
  temperature?: number
}

export interface Said {
  text: string
  end: NonNullable<AiProgress['end']>
  tokens: AiTokens
}

/** Why a provider gave no answer. `elsewhere`: another one may do better. `tokens`: what was used all the same; null when nobody knows. */
export class ProviderFault extends Refusal {
  readonly elsewhere: boolean
  readonly tokens: AiTokens | null
  constructor(status: number, code: string, message: string, { elsewhere = true, tokens = NO_TOKENS as AiTokens | null } = {}) {
    super(status, message, code)
    this.elsewhere = elsewhere
    this.tokens = tokens
  }
}

export const NO_TOKENS: AiTokens = { input: 0, cached: 0, output: 0 }
/** No answer is longer by far: what comes after it is not read. */
const LARGEST_ANSWER = 4 * 1024 * 1024
const LARGEST_REFUSAL = 64 * 1024
/** The hosted service ends a request that has sent nothing after 150 seconds. */
export const PATIENCE_MS = 120_000

const bytes = (text: string) => new TextEncoder().encode(text).length
/** More than any model makes of a picture. */
const PICTURE_TOKENS = 6000

/** No model makes more tokens of a text than it has bytes. */
export const mostTokens = ({ messages }: Question) =>
  messages.reduce((sum, { content }) => {
    const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content
    return sum + 50 + parts.reduce((size, part) => size + (part.type === 'text' ? bytes(part.text) : PICTURE_TOKENS), 0)
  }, 0)

const late = () => new ProviderFault(504, 'PROVIDER_TIMEOUT', 'AI 响应超时，请稍后重试', { tokens: null })
const unreadable = () => new ProviderFault(502, 'PROVIDER_INVALID_FORMAT', 'AI 服务返回的内容无法识别，请稍后重试')

const WRONG_KEY = [502, 'PROVIDER_AUTH_FAILED', 'AI 接口密钥无效，请联系管理员'] as const
const WRONG_ADDRESS = [502, 'PROVIDER_NOT_FOUND', 'AI 接口地址或模型名称无效，请联系管理员'] as const

/** What a refusal says, whatever its form: only for telling kinds apart, never shown or logged. */
const KINDS: [sign: RegExp, ...fault: ConstructorParameters<typeof ProviderFault>][] = [
  [
    /insufficient[_ ]?(quota|balance|funds|credit)|credit balance|balance is (too low|insufficient)|arrear|account\b.{0,80}\bsuspended|billing hard limit|payment required|余额|欠费/i,
    ...([502, 'PROVIDER_BALANCE_EMPTY', 'AI 服务余额不足，请联系管理员'] as const),
  ],
  [
    /content[_ ]?(filter|policy|management)|moderation|sensitive (content|words?)|safety system|data_inspection|敏感|违规|安全审核/i,
    ...([502, 'PROVIDER_CONTENT_FILTER', '内容未通过 AI 服务的安全审核，请修改后重试', { elsewhere: false }] as const),
  ],
  // Some answer these with a plain 400.
  [/(invalid|incorrect)[_ ]api[_ ]key|api[_ ]key[_ ](not valid|invalid)/i, ...WRONG_KEY],
  [/model\b.{0,80}\bnot (exist|found)|unknown model/i, ...WRONG_ADDRESS],
]

function refusal(status: number, text: string, pictures: boolean): ProviderFault {
  if (status === 401) return new ProviderFault(...WRONG_KEY)
  const kind = status < 500 ? KINDS.find(([sign]) => sign.test(text)) : undefined
  if (kind) return new ProviderFault(...(kind.slice(1) as ConstructorParameters<typeof ProviderFault>))
  if (status === 402) return new ProviderFault(502, 'PROVIDER_BALANCE_EMPTY', 'AI 服务余额不足，请联系管理员')
  if (status === 403) return new ProviderFault(...WRONG_KEY)
  if (status === 408 || status === 429 || status >= 500) return new ProviderFault(503, 'PROVIDER_OVERLOADED', 'AI 服务暂时繁忙，请稍后重试')
  if (status < 400) return new ProviderFault(502, 'PROVIDER_REDIRECTED', 'AI 接口地址发生了跳转，请联系管理员检查地址')
  if (pictures && /image|vision|multi-?modal|图片|图像/i.test(text)) {
    return new ProviderFault(502, 'PROVIDER_IMAGE_UNSUPPORTED', '当前 AI 模型不能识别图片，请改用文字')
  }
  if (status === 404) return new ProviderFault(...WRONG_ADDRESS)
  return new ProviderFault(502, 'PROVIDER_REJECTED', 'AI 服务没有接受这次请求，请稍后重试')
}

/** The pieces of a body, refused as soon as they are more than they may be. */
async function* pieces(response: Response, most: number): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let size = 0
  for await (const chunk of (response.body ?? []) as AsyncIterable<Uint8Array>) {
    size += chunk.byteLength
    if (size > most) throw new ProviderFault(502, 'PROVIDER_ANSWER_TOO_LARGE', 'AI 服务的回答异常，已停止接收', { tokens: null })
    yield decoder.decode(chunk, { stream: true })
  }
}

async function whole(response: Response, most: number) {
  let text = ''
  for await (const piece of pieces(response, most)) text += piece
  return text
}

/**
 * Asks a provider. `onText` takes the answer's pieces as they come; once it has begun, such an answer may take twice as long. However it
 * ends, the connection is closed.
 */
export async function ask(relay: Relay, question: Question, patience: number, onText?: (piece: string) => void): Promise<Said> {
  const connection = new AbortController()
  const [silence, end] = [patience, 2 * patience].map(limit => setTimeout(() => connection.abort(), limit))
  const tell = (piece: string) => {
    clearTimeout(silence)
    onText?.(piece)
  }
  const { api_format: format, model } = relay
  let reached = false
  const send = async (body: object) => {
    const response = await fetch(directAiEndpoint(relay.base_url, format), {
      method: 'POST',
      headers: aiHeaders(format, relay.api_key),
      body: JSON.stringify(body),
      // A redirect could lead the key, or our own services' answers, anywhere.
      redirect: 'manual',
      signal: connection.signal,
    })
    reached = true
    return { response, reason: response.status < 400 ? '' : await whole(response, LARGEST_REFUSAL) }
  }
  try {
    const body = aiBody(format, { ...question, model, stream: onText !== undefined })
    let { response, reason } = await send(body)
    const anew = aiBodyAnew(format, body, response.status, reason)
    if (anew) ({ response, reason } = await send(anew))
    if (!response.ok) {
      const pictures = question.messages.some(({ content }) => typeof content !== 'string')
      throw refusal(response.status, reason, pictures)
    }
    const streamed = onText !== undefined && /^text\/event-stream/i.test(response.headers.get('content-type') ?? '')
    const said = streamed ? await readStream(response, format, tell) : readWhole(await whole(response, LARGEST_ANSWER), format)
    if (!streamed && said.text) tell(said.text)
    const tokens = said.tokens ?? { input: mostTokens(question), cached: 0, output: bytes(said.text) }
    if (said.end === 'filter') {
      throw new ProviderFault(502, 'PROVIDER_CONTENT_FILTER', '内容未通过 AI 服务的安全审核，请修改后重试', { elsewhere: false, tokens })
    }
    return { text: said.text, end: said.end ?? 'stop', tokens }
  } catch (fault) {
    if (fault instanceof ProviderFault) throw fault
    if (connection.signal.aborted) throw late()
    if (!reached) throw new ProviderFault(502, 'PROVIDER_UNREACHABLE', 'AI 服务暂时无法连接，请稍后重试')
    throw interrupted()
  } finally {
    clearTimeout(silence)
    clearTimeout(end)
    connection.abort()
  }
}

const interrupted = () => new ProviderFault(502, 'PROVIDER_STREAM_INTERRUPTED', 'AI 回复中断，请稍后继续', { tokens: null })

function readWhole(text: string, format: AiFormat): AiProgress {
  const answer = parsedEvent(text)
  if (typeof answer !== 'object') throw unreadable()
  // Some refuse with a status of 200.
  if (answer.error || answer.base_resp?.status_code) throw refusal(400, text, false)
  return aiAnswer(format, answer)
}

async function readStream(response: Response, format: AiFormat, onText: (piece: string) => void): Promise<AiProgress> {
  const progress: AiProgress = { text: '', tokens: null, end: null }
  let pending = ''
  for await (const piece of pieces(response, LARGEST_ANSWER)) {
    const lines = (pending + piece).split(/\r?\n/)
    pending = lines.pop()!
    for (const line of lines) {
      const data = /^data:\s*(.*)$/s.exec(line)?.[1]
      if (!data) continue
      if (data === '[DONE]') return { ...progress, end: progress.end ?? 'stop' }
      const event = parsedEvent(data)
      if (event.type === 'message_stop') return { ...progress, end: progress.end ?? 'stop' }
      if (event.error) throw refusal(event.error.type === 'overloaded_error' ? 529 : 400, JSON.stringify(event.error), false)
      const text = aiStreamPiece(format, event, progress)
      if (text) onText(text)
    }
  }
  if (!progress.end) throw interrupted()
  return progress
}

function parsedEvent(data: string) {
  try {
    return JSON.parse(data) ?? {}
  } catch {
    throw unreadable()
  }
}
