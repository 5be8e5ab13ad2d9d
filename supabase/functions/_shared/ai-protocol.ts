/** The two interfaces that providers of AI models speak. The page talks to a learner's own provider, the gateway to the relays. */
export type AiFormat = 'openai_chat_completions' | 'anthropic_messages'

/** A picture is a data address. `again`: later requests begin with the same up to here. */
export type AiPart = { type: 'text'; text: string; again?: boolean } | { type: 'image'; url: string }

export interface AiMessage {
  role: string
  content: string | AiPart[]
}

export interface AiRequest {
  model: string
  messages: readonly AiMessage[]
  temperature?: number
  maxTokens?: number
  stream?: boolean
  /** Only what every provider takes: for a test of the connection. */
  minimal?: boolean
}

/** What a model takes otherwise than most, as its refusals tell. */
export interface AiManner {
  /** It has its own temperature. */
  temperature?: false
  /** It answers in one of the two ways only. */
  stream?: boolean
  /** Its name for the greatest length. */
  length?: 'max_completion_tokens'
  /** It writes no more than that. */
  most?: number
  /** It doesn't know the wish for a stream's count of tokens, or the marks of a beginning that comes again. */
  counts?: false
  marks?: false
  /** It takes the system's words only from the person who asks. */
  system?: false
  /** Its answers have begun with a thought of which only the end was told. */
  thinks?: true
}

type Fields = Record<string, unknown>

const fields = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {})
const text = (value: unknown) => (typeof value === 'string' ? value : '')
const LOOPBACK = /^http:\/\/(localhost|[^/]+\.localhost|127(\.\d{1,3}){3}|\[::1\])(:\d+)?(\/|$)/i

export const isAiFormat = (value: unknown): value is AiFormat => value === 'openai_chat_completions' || value === 'anthropic_messages'

/** Where the requests of a base address go. */
export function directAiEndpoint(baseUrl: string, apiFormat: string): string {
  const base = String(baseUrl ?? '')
    .trim()
    .replace(/\/+$/, '')
  if (!/^https:\/\//i.test(base) && !LOOPBACK.test(base)) throw new Error('接口地址必须使用 HTTPS')
  if (/\/(chat\/completions|messages)$/i.test(base)) throw new Error('请填写基础地址，不要包含 chat/completions 或 messages')
  if (apiFormat === 'openai_chat_completions') return `${base}/chat/completions`
  if (apiFormat === 'anthropic_messages') return base + (/\/v1$/i.test(base) ? '/messages' : '/v1/messages')
  throw new Error('不支持的接口协议')
}

export const aiHeaders = (format: AiFormat, key: string): Record<string, string> =>
  format === 'anthropic_messages'
    ? { 'x-api-key': key, 'anthropic-version': '2023-06-01', 'content-type': 'application/json' }
    : { authorization: `Bearer ${key}`, 'content-type': 'application/json' }

/** The text of a content, whatever its form. */
const plain = (content: AiMessage['content']) =>
  typeof content === 'string' ? content : content.map(part => (part.type === 'text' ? part.text : '')).join('')

/** Many services read a text only as such, not in parts. */
function openAiContent(content: AiMessage['content']) {
  if (typeof content === 'string' || content.every(({ type }) => type === 'text')) return plain(content)
  return content.map(part =>
    part.type === 'text' ? { type: 'text', text: part.text } : { type: 'image_url', image_url: { url: part.url } },
  )
}

function anthropicContent(content: AiMessage['content'], marks: boolean) {
  if (typeof content === 'string') return content
  return content.map(part => {
    if (part.type === 'text') {
      return { type: 'text', text: part.text, ...(part.again && marks && { cache_control: { type: 'ephemeral' } }) }
    }
    const [, media_type = 'image/jpeg', data = ''] = /^data:([^;,]+);base64,(.*)$/s.exec(part.url) ?? []
    return { type: 'image', source: { type: 'base64', media_type, data } }
  })
}

const systemOf = (messages: readonly AiMessage[]) =>
  messages.flatMap(({ role, content }) => (role === 'system' ? [plain(content)] : [])).join('\n\n')

function withSystemInside(messages: readonly AiMessage[]): AiMessage[] {
  const [first, ...others] = messages.filter(({ role }) => role !== 'system')
  const system = systemOf(messages)
  if (!first || !system) return [...messages]
  const content = typeof first.content === 'string' ? [{ type: 'text' as const, text: first.content }] : first.content
  return [{ ...first, content: [{ type: 'text', text: `${system}\n\n`, again: true }, ...content] }, ...others]
}

function aiBody(format: AiFormat, request: AiRequest, manner: AiManner = {}): Fields {
  const { model, messages, temperature = 0.7, maxTokens = 6000, minimal } = request
  const said = (manner.system === false ? withSystemInside(messages) : messages).flatMap(({ role, content }) =>
    content.length ? [{ role: role === 'system' || role === 'assistant' ? role : 'user', content }] : [],
  )
  const stream = manner.stream ?? request.stream ?? false
  const limits = {
    ...(manner.temperature !== false && { temperature }),
    [manner.length ?? 'max_tokens']: Math.min(maxTokens, manner.most ?? maxTokens),
  }
  if (format === 'openai_chat_completions') {
    const all = said.map(({ role, content }) => ({ role, content: openAiContent(content) }))
    return {
      model,
      messages: all,
      ...(!minimal && limits),
      ...((!minimal || stream) && { stream }),
      // Without this the last event of a stream has no count of tokens.
      ...(stream && manner.counts !== false && { stream_options: { include_usage: true } }),
    }
  }
  const system = systemOf(said)
  const rest = said.flatMap(({ role, content }) =>
    role === 'system' ? [] : [{ role, content: anthropicContent(content, manner.marks !== false) }],
  )
  return { model, ...(system && { system }), messages: rest, ...limits, stream }
}

// What a model takes

/** Shorter answers are of no use. */
const SHORTEST = 256

/** The greatest length that a refusal speaks of, or half of what was asked for: a smaller number may be the question's. */
function lengthIn(refusal: string, asked: number) {
  const told = Array.from(refusal.replace(/(\d),(?=\d{3}\b)/g, '$1').matchAll(/\d+/g), Number)
  return Math.max(...told.filter(length => length < asked), Math.floor(asked / 2))
}

const hasSystem = ({ system, messages }: Fields) => Boolean(system) || (messages as AiMessage[]).some(({ role }) => role === 'system')

/** How to ask the same again after a refusal. Null: it was refused for something else. */
function mannerAfter(format: AiFormat, body: Fields, manner: AiManner, { status, refusal }: AiReply): AiManner | null {
  if (status !== 400 && status !== 422) return null
  const asked = Number(body[manner.length ?? 'max_tokens'])
  if (format === 'openai_chat_completions' && 'max_tokens' in body && /max_completion_tokens/.test(refusal)) {
    return { ...manner, length: 'max_completion_tokens' }
  }
  // With some, question and answer have one limit.
  if (/max_\w*tokens|(completion|output) tokens|token limit|context length/i.test(refusal) && asked >= 2 * SHORTEST)
    return { ...manner, most: lengthIn(refusal, asked) }
  if ('temperature' in body && /temperature/i.test(refusal)) return { ...manner, temperature: false }
  if ('stream_options' in body && /stream_options|include_usage/.test(refusal)) return { ...manner, counts: false }
  if (manner.marks !== false && /cache_control/.test(refusal)) return { ...manner, marks: false }
  if (manner.stream === undefined && /stream/i.test(refusal)) return { ...manner, stream: !body.stream }
  // There are too many ways to say that the system may say nothing, and to ask once more costs nothing.
  return hasSystem(body) ? { ...manner, system: false } : null
}

/** What came back: `refusal` is empty when the request was taken. */
export interface AiReply {
  status: number
  refusal: string
}

/** What each model has told. Short answers may have been a matter of one long question. */
const manners = new Map<string, AiManner>()
const MANY = 100
const SHORT = 2000

/** Sends a request in the way in which the model takes it. A refusal costs nothing, and what it says is known the next time. */
export async function askInItsManner<Reply extends AiReply>(
  address: string,
  format: AiFormat,
  request: AiRequest,
  send: (body: Fields) => Promise<Reply>,
): Promise<{ reply: Reply; manner: AiManner }> {
  const name = `${format} ${address} ${request.model}`
  for (let manner = manners.get(name) ?? {}; ; ) {
    const body = aiBody(format, request, manner)
    const reply = await send(body)
    const other = reply.refusal ? mannerAfter(format, body, manner, reply) : null
    if (other) manner = other
    else {
      if (manners.size >= MANY) manners.clear()
      if (!reply.refusal && (manner.most ?? SHORT) >= SHORT) manners.set(name, manner)
      return { reply, manner }
    }
  }
}

// Answers

const THOUGHT = '<think>'
const THOUGHT_END = '</think>'

/** What a text says that comes in pieces, up to its first words. Some services leave before them what the model has thought. */
function withoutThought(piece: string, progress: Pick<AiProgress, 'held'>): string {
  const held = ((progress.held ?? '') + piece).trimStart()
  if (!held.startsWith(THOUGHT)) {
    progress.held = held
    return THOUGHT.startsWith(held) ? '' : held
  }
  const end = held.indexOf(THOUGHT_END)
  progress.held = end < 0 ? held : ''
  return end < 0 ? '' : held.slice(end + THOUGHT_END.length).trimStart()
}

/** What an answer took. */
export interface AiTokens {
  input: number
  /** The part of the input that the provider still had. */
  cached: number
  output: number
}

/** How far a provider has come with an answer. */
export interface AiProgress {
  text: string
  /** What came before the text: a thought, or the beginning of one. */
  held?: string
  /** The size of all that was written, thoughts as well. */
  size: number
  tokens: AiTokens | null
  /** Some refuse in an answer that has begun. */
  refusal?: string
  /** Why it ended: in the usual way, at the greatest length, or because the provider doesn't answer that. Null: it hasn't. */
  end: 'stop' | 'length' | 'filter' | null
}

const count = (value: unknown) => (Number.isSafeInteger(value) && Number(value) > 0 ? Number(value) : 0)

function tokensOf(format: AiFormat, usage: Fields, before: AiTokens | null): AiTokens {
  if (format === 'anthropic_messages') {
    const cached = count(usage.cache_read_input_tokens)
    const input = count(usage.input_tokens) + count(usage.cache_creation_input_tokens) + cached
    // In a stream the input is told at the beginning, the output at the end.
    return { input: input || (before?.input ?? 0), cached: cached || (before?.cached ?? 0), output: count(usage.output_tokens) }
  }
  const input = count(usage.prompt_tokens)
  const cached = count(fields(usage.prompt_tokens_details).cached_tokens) || count(usage.prompt_cache_hit_tokens)
  return { input, cached: Math.min(cached, input), output: count(usage.completion_tokens) }
}

/** A provider that breaks off leaves the answer as unfinished as one that has reached its greatest length. */
const ENDS: Record<string, AiProgress['end']> = {
  length: 'length',
  max_tokens: 'length',
  model_context_window_exceeded: 'length',
  insufficient_system_resource: 'length',
  network_error: 'length',
  content_filter: 'filter',
  refusal: 'filter',
  sensitive: 'filter',
}
const endOf = (reason: unknown) => (typeof reason === 'string' && reason ? (ENDS[reason] ?? 'stop') : null)

const bytes = (value: string) => new TextEncoder().encode(value).length
const joined = (parts: unknown) => (Array.isArray(parts) ? parts.map(part => text(fields(part).text)).join('') : text(parts))

/** What a record of an answer brings: the `whole`, or an event of a stream. Events that we don't know bring nothing. */
function broughtBy(format: AiFormat, record: Fields, whole: boolean) {
  if (format === 'openai_chat_completions') {
    const choice = fields(Array.isArray(record.choices) ? record.choices[0] : null)
    // Some streams end with the whole message once more.
    const { content, reasoning_content, reasoning } = fields(whole ? choice.message : choice.delta)
    const thought = text(reasoning_content) + text(reasoning)
    return { piece: joined(content), thought, reason: choice.finish_reason, usage: record.usage }
  }
  const { type, delta, message, content, usage, stop_reason } = record
  const written = fields(delta)
  return {
    piece: whole ? joined(content) : type === 'content_block_delta' ? text(written.text) : '',
    thought: text(written.thinking),
    reason: written.stop_reason ?? stop_reason,
    usage: usage ?? fields(message).usage,
  }
}

const isAnswer = ({ choices, content }: Fields) => Array.isArray(choices) || Array.isArray(content)

/** Takes a record into account and returns the text that it has added. */
function take(format: AiFormat, record: Fields, progress: AiProgress, whole = false): string {
  const { error, base_resp, message } = record
  const refusal = error || (fields(base_resp).status_code && base_resp) || (!isAnswer(record) && text(message) && record)
  if (refusal) progress.refusal = JSON.stringify(refusal)
  const { piece, thought, reason, usage } = broughtBy(format, record, whole)
  if (usage) progress.tokens = tokensOf(format, fields(usage), progress.tokens)
  progress.end = endOf(reason) ?? progress.end
  progress.size += bytes(thought + piece)
  const said = progress.text ? piece : withoutThought(piece, progress)
  progress.text += said
  return said
}

/**
 * Reads an answer while it comes, in whatever form: as one record, or as a stream of events. What can't be read is a `SyntaxError`. How the
 * model tells its thoughts is noted in its manner.
 */
export function aiReader(format: AiFormat, manner: AiManner = {}) {
  const progress: AiProgress = { text: '', size: 0, tokens: null, end: null, held: manner.thinks && THOUGHT }
  let pending = ''
  let streamed = false
  let done = false

  function line(text: string): string {
    const data = /^data:\s*(.*)$/s.exec(text)?.[1]
    if (!data || done || progress.refusal !== undefined) return ''
    const event = data === '[DONE]' ? {} : fields(JSON.parse(data))
    done = data === '[DONE]' || event.type === 'message_stop'
    return take(format, event, progress)
  }

  return {
    progress,
    /** Nothing more will come that matters. */
    isDone: () => done || progress.refusal !== undefined,
    /** Returns the text that the piece has brought. */
    read(piece: string): string {
      pending += piece
      streamed ||= /^\s*(data|event|id|retry)?:/.test(pending)
      if (!streamed) return ''
      const lines = pending.split(/\r?\n/)
      pending = lines.pop()!
      return lines.map(line).join('')
    },
    /** How it has ended, after its last piece. `end` is null when it has broken off. */
    finish(): AiProgress {
      if (streamed) line(pending)
      else {
        const answer = fields(JSON.parse(pending))
        if (isAnswer(answer)) take(format, answer, progress, true)
        else progress.refusal = pending
        done = true
      }
      if (done) progress.end ??= 'stop'
      // This time it hasn't thought.
      if (manner.thinks && !progress.text && progress.end === 'stop') progress.text = progress.held!.slice(THOUGHT.length)
      const end = progress.text.indexOf(THOUGHT_END)
      if (end >= 0) {
        manner.thinks = true
        progress.text = progress.text.slice(end + THOUGHT_END.length)
      }
      progress.text = progress.text.trim()
      return progress
    },
  }
}
