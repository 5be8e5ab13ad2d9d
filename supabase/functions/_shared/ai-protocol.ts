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

/** What a whole answer says. */
export function aiAnswerText(format: AiFormat, answer: unknown): string {
  if (format === 'anthropic_messages') {
    const { content } = fields(answer)
    const blocks = Array.isArray(content) ? content.map(fields) : []
    return blocks
      .map(block => (block.type === 'text' ? text(block.text) : ''))
      .join('')
      .trim()
  }
  const { choices } = fields(answer)
  const { content } = fields(fields(Array.isArray(choices) ? choices[0] : null).message)
  return (Array.isArray(content) ? content.map(part => text(fields(part).text)).join('') : text(content)).trim()
}
