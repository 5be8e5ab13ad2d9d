import {
  type AiFormat,
  type AiManner,
  type AiMessage,
  type AiProgress,
  type AiTokens,
  aiHeaders,
  aiReader,
  askInItsManner,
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
  /** The answer may only be that long, since the budgets have room for no more. */
  max_tokens?: number | null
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
  manner: AiManner
}

/** Why a provider gave no answer. `elsewhere`: another one may do better. `tokens`: what was used all the same; null when nobody knows. */
export class ProviderFault extends Refusal {
  readonly elsewhere: boolean
  tokens: AiTokens | null
  constructor(status: number, code: string, message: string, { elsewhere = true, tokens = NO_TOKENS as AiTokens | null } = {}) {
    super(status, message, code)
    this.elsewhere = elsewhere
    this.tokens = tokens
  }
}

const NO_TOKENS: AiTokens = { input: 0, cached: 0, output: 0 }
/** No answer is longer by far: what comes after it is not read. */
const LARGEST_ANSWER = 4 * 1024 * 1024
const LARGEST_REFUSAL = 64 * 1024
/** The hosted service ends a request that has sent nothing after 150 seconds. */
export const PATIENCE_MS = 120_000

/** Some leave the connection open after an answer's end. */
const LAST_WORD_MS = 3000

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
const BUSY = [503, 'PROVIDER_OVERLOADED', 'AI 服务暂时繁忙，请稍后重试'] as const

/** What a refusal says, whatever its form: only for telling kinds apart, never shown or logged. */
const KINDS: [sign: RegExp, ...fault: ConstructorParameters<typeof ProviderFault>][] = [
  [
    /insufficient[_ ]?(quota|balance|funds|credit)|credit balance|balance is (too low|insufficient)|arrear|account\b.{0,80}\bsuspended|billing hard limit|payment required|overdue|余额|欠费/i,
    ...([502, 'PROVIDER_BALANCE_EMPTY', 'AI 服务余额不足，请联系管理员'] as const),
  ],
  [
    /content[_ ]?(filter|policy|management)|moderation|sensitive (content|words?)|safety system|data_inspection|敏感|违规|安全审核/i,
    ...([502, 'PROVIDER_CONTENT_FILTER', '内容未通过 AI 服务的安全审核，请修改后重试', { elsewhere: false }] as const),
  ],
  // Some answer these with a plain 400.
  [/(invalid|incorrect)[_ ]api[_ ]key|api[_ ]key[_ ](not valid|invalid)/i, ...WRONG_KEY],
  [/model\b.{0,80}\bnot (exist|found)|unknown model/i, ...WRONG_ADDRESS],
  [/overloaded|rate[_ ]limit|too many requests/i, ...BUSY],
]

function refused(status: number, text: string, pictures: boolean): ProviderFault {
  if (status === 401) return new ProviderFault(...WRONG_KEY)
  const kind = status < 500 ? KINDS.find(([sign]) => sign.test(text)) : undefined
  if (kind) return new ProviderFault(...(kind.slice(1) as ConstructorParameters<typeof ProviderFault>))
  if (status === 402) return new ProviderFault(502, 'PROVIDER_BALANCE_EMPTY', 'AI 服务余额不足，请联系管理员')
  if (status === 403) return new ProviderFault(...WRONG_KEY)
  if (status === 408 || status === 429 || status >= 500) return new ProviderFault(...BUSY)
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

const filtered = (tokens: AiTokens) =>
  new ProviderFault(502, 'PROVIDER_CONTENT_FILTER', '内容未通过 AI 服务的安全审核，请修改后重试', { elsewhere: false, tokens })
const interrupted = () => new ProviderFault(502, 'PROVIDER_STREAM_INTERRUPTED', 'AI 回复中断，请稍后继续', { tokens: null })

/**
 * Asks a provider, for a stream: some answer in no other way, and long answers get through. `onText` takes the text's pieces as they come;
 * once it has begun, such an answer may take twice as long. However it ends, the connection is closed.
 */
export async function ask(relay: Relay, question: Question, patience: number, onText?: (piece: string) => void): Promise<Said> {
  const connection = new AbortController()
  const close = () => connection.abort()
  let silence = setTimeout(close, patience)
  const end = setTimeout(close, 2 * patience)
  const { api_format: format, model, base_url: address } = relay
  const pictures = question.messages.some(({ content }) => typeof content !== 'string' && content.some(({ type }) => type === 'image'))
  let reader = aiReader(format)
  let reached = false

  const send = async (body: object) => {
    const response = await fetch(directAiEndpoint(address, format), {
      method: 'POST',
      headers: aiHeaders(format, relay.api_key),
      body: JSON.stringify(body),
      // A redirect could lead the key, or our own services' answers, anywhere.
      redirect: 'manual',
      signal: connection.signal,
    })
    reached = true
    if (response.ok) return { response, status: response.status, refusal: '' }
    const reason = response.status < 400 ? '' : await whole(response, LARGEST_REFUSAL)
    return { response, status: response.status, refusal: reason || String(response.status) }
  }
  const said = ({ text, tokens, size, end }: AiProgress, manner: AiManner): Said => {
    // Of an answer that wasn't finished nobody knows how much was written.
    const most = {
      input: tokens?.input || mostTokens(question),
      cached: 0,
      output: end ? Math.min(size, question.maxTokens) : question.maxTokens,
    }
    return { text, end: end ?? 'length', tokens: (end && tokens) || most, manner }
  }

  let manner: AiManner = {}
  try {
    const asked = await askInItsManner(address, format, { ...question, model, stream: true }, send)
    manner = asked.manner
    reader = aiReader(format, manner)
    const { response, status, refusal } = asked.reply
    if (refusal) throw refused(status, refusal, pictures)
    try {
      for await (const piece of pieces(response, LARGEST_ANSWER)) {
        const text = reader.read(piece)
        const ended = reader.progress.end
        if ((text && onText) || ended) {
          clearTimeout(silence)
          silence = setTimeout(close, ended ? LAST_WORD_MS : patience)
        }
        if (text) onText?.(text)
        if (reader.isDone()) break
      }
    } catch (fault) {
      // Only the count of tokens can be missing.
      if (!reader.progress.end) throw fault
    }
    const streamed = reader.progress.text
    const answer = reader.finish()
    if (answer.refusal) {
      const fault = refused(400, answer.refusal, pictures)
      // What it had written by then may have its price.
      if (answer.size) fault.tokens = null
      throw fault
    }
    if (!answer.end) throw interrupted()
    if (answer.end === 'filter') throw filtered(said(answer, manner).tokens)
    if (!streamed && answer.text) onText?.(answer.text)
    return said(answer, manner)
  } catch (fault) {
    if (fault instanceof ProviderFault) throw fault
    // An answer that has begun breaks off at any sign.
    if (fault instanceof SyntaxError) throw reader.progress.size ? interrupted() : unreadable()
    // It was still writing: what there is has reached the greatest length as well.
    if (connection.signal.aborted && reader.progress.text) return said({ ...reader.progress, end: null }, manner)
    if (connection.signal.aborted) throw late()
    if (!reached) throw new ProviderFault(502, 'PROVIDER_UNREACHABLE', 'AI 服务暂时无法连接，请稍后重试')
    throw interrupted()
  } finally {
    clearTimeout(silence)
    clearTimeout(end)
    close()
  }
}
