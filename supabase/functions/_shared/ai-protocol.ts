/** The two interfaces that providers of AI models speak. The page talks to a learner's own provider, the gateway to the relays. */
export type AiFormat = 'openai_chat_completions' | 'anthropic_messages'

/** A picture is a data address. */
export type AiPart = { type: 'text'; text: string } | { type: 'image'; url: string }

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

function openAiContent(content: AiMessage['content']) {
  if (typeof content === 'string') return content
  return content.map(part => (part.type === 'text' ? part : { type: 'image_url', image_url: { url: part.url } }))
}

function anthropicContent(content: AiMessage['content']) {
  if (typeof content === 'string') return content
  return content.map(part => {
    if (part.type === 'text') return part
    const [, media_type = 'image/jpeg', data = ''] = /^data:([^;,]+);base64,(.*)$/s.exec(part.url) ?? []
    return { type: 'image', source: { type: 'base64', media_type, data } }
  })
}

export function aiBody(format: AiFormat, { model, messages, temperature = 0.7, maxTokens = 6000, stream = false, minimal }: AiRequest) {
  const said = messages.flatMap(({ role, content }) =>
    content.length ? [{ role: role === 'system' || role === 'assistant' ? role : 'user', content }] : [],
  )
  const limits = { temperature, max_tokens: maxTokens, stream }
  if (format === 'openai_chat_completions') {
    const all = said.map(({ role, content }) => ({ role, content: openAiContent(content) }))
    // Without this the last event of a stream has no count of tokens.
    return { model, messages: all, ...(!minimal && limits), ...(stream && { stream_options: { include_usage: true } }) }
  }
  const system = said.flatMap(({ role, content }) => (role === 'system' ? [plain(content)] : [])).join('\n\n')
  const rest = said.flatMap(({ role, content }) => (role === 'system' ? [] : [{ role, content: anthropicContent(content) }]))
  return { model, ...(system && { system }), messages: rest, ...limits }
}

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
  // Thoughts are long, and only their end matters.
  progress.held = end < 0 ? THOUGHT + held.slice(THOUGHT.length).slice(-THOUGHT_END.length) : ''
  return end < 0 ? '' : held.slice(end + THOUGHT_END.length).trimStart()
}

/** What a whole answer says. */
export const aiAnswerText = (format: AiFormat, answer: unknown) => withoutThought(answerText(format, answer), {}).trim()

function answerText(format: AiFormat, answer: unknown): string {
  if (format === 'anthropic_messages') {
    const { content } = fields(answer)
    const blocks = Array.isArray(content) ? content.map(fields) : []
    return blocks.map(block => (block.type === 'text' ? text(block.text) : '')).join('')
  }
  const { choices } = fields(answer)
  const { content } = fields(fields(Array.isArray(choices) ? choices[0] : null).message)
  return Array.isArray(content) ? content.map(part => text(fields(part).text)).join('') : text(content)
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
  tokens: AiTokens | null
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
  ...{ length: 'length', max_tokens: 'length', model_context_window_exceeded: 'length' },
  ...{ insufficient_system_resource: 'length', network_error: 'length' },
  ...{ content_filter: 'filter', refusal: 'filter', sensitive: 'filter' },
}
const endOf = (reason: unknown) => (typeof reason === 'string' && reason ? (ENDS[reason] ?? 'stop') : null)

/** Reads a whole answer. */
export function aiAnswer(format: AiFormat, answer: unknown): AiProgress {
  const { usage, choices, stop_reason } = fields(answer)
  const choice = fields(Array.isArray(choices) ? choices[0] : null)
  return {
    text: aiAnswerText(format, answer),
    tokens: usage ? tokensOf(format, fields(usage), null) : null,
    end: endOf(format === 'anthropic_messages' ? stop_reason : choice.finish_reason) ?? 'stop',
  }
}

/** Takes an event of a streamed answer into account and returns the piece of text that it brought. */
export function aiStreamPiece(format: AiFormat, event: unknown, progress: AiProgress): string {
  const { type, delta, message, choices, usage } = fields(event)
  const choice = fields(Array.isArray(choices) ? choices[0] : null)
  const told = usage ?? fields(message).usage
  if (told) progress.tokens = tokensOf(format, fields(told), progress.tokens)
  const piece = format === 'anthropic_messages' ? (type === 'content_block_delta' ? fields(delta).text : '') : fields(choice.delta).content
  progress.end = endOf(format === 'anthropic_messages' ? fields(delta).stop_reason : choice.finish_reason) ?? progress.end
  const said = progress.text ? text(piece) : withoutThought(text(piece), progress)
  progress.text += said
  return said
}

/**
 * The same request as a refusal wants it: models that reason take no temperature and have another name for the greatest length, others
 * write less than we allow. Null: it was refused for something else.
 */
export function aiBodyAnew(format: AiFormat, body: Fields, status: number, refusal: string): Fields | null {
  if (status !== 400 || !/temperature|max_(completion_)?tokens/.test(refusal)) return null
  const { temperature: _, max_tokens, ...rest } = body
  if (format === 'anthropic_messages' || !refusal.includes('max_')) return { ...rest, max_tokens }
  return refusal.includes('max_completion_tokens') ? { ...rest, max_completion_tokens: max_tokens } : rest
}
