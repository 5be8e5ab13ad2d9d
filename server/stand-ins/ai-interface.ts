/*
 * Plays an AI provider without a model behind it. `faultOf` decides whether a request is taken,
 * `answerOf` fits a given text to the limits and thoughts of the model, and `whole` or `stream`
 * writes the resulting `Answer` in the form of the interface asked for. They share the table
 * `MODELS`; a name that isn't in it counts as a model without peculiarities. No function here
 * reads `refuses`, which callers find in the exported table.
 */
import { Readable } from 'node:stream'
import { setTimeout as wait } from 'node:timers/promises'

/**
 * The two interfaces that AI providers speak, as strict as their documentation, and models that differ in what real ones differ in. What
 * is taken here is taken by the services, too.
 */

export type Format = 'chat' | 'messages'
/**
 * Values come from outside and stay `unknown`, so each has to be checked before it is used.
 */
type Fields = Record<string, unknown>

/** How a model differs from one that takes whatever its interface allows. */
interface Model {
  /** It answers in this interface only. */
  format?: Format
  /** What it says to any temperature. */
  temperature?: string
  /** It knows the greatest length under its newer name only. */
  renamed?: true
  /** Its longest answer. */
  most?: number
  /** What question and answer may have together. */
  window?: number
  /** It answers only in streams, or never. */
  stream?: 'only' | 'never'
  /** It reads nothing but plain texts. */
  plain?: true
  /** It takes no words of the system, and says so in this way. */
  system?: string
  /** It knows no wishes about a stream, and counts its tokens unasked. */
  options?: false
  /** Where its thoughts stand: in fields of their own, in the text, or there without their beginning. They count as written. */
  thinks?: 'apart' | 'aloud' | 'unopened'
  /** It refuses everything, in its own way. */
  refuses?: [status: number, body: Fields]
  /** It breaks its streams off with this error. */
  fails?: string
}

const OWN_TEMPERATURE =
  "Unsupported value: 'temperature' does not support this value with this model. Only the default (1) value is supported."

/**
 * The name in a request selects the behaviour. Two of the refusals come with status 200 and
 * `choices: null`, so a client that looks at the status alone would take them for answers.
 */
export const MODELS: Record<string, Model> = {
  demonstration: {},
  'thinks-apart': { thinks: 'apart', plain: true },
  'thinks-aloud': { thinks: 'aloud' },
  'thinks-unopened': { thinks: 'unopened', options: false },
  'own-temperature': { thinks: 'apart', temperature: 'invalid temperature: only 1 is allowed for this model' },
  'renamed-length': { renamed: true, temperature: OWN_TEMPERATURE },
  'short-answers': { most: 8192 },
  'small-window': { window: 8192 },
  'streams-only': { stream: 'only', thinks: 'apart' },
  'no-system': { system: 'System role not supported' },
  'only-turns': { system: 'Conversation roles must alternate user/assistant/user/assistant/...' },
  'never-streams': { stream: 'never', renamed: true, temperature: OWN_TEMPERATURE },
  'typed-events': { format: 'messages', thinks: 'apart', temperature: '`temperature` is deprecated for this model.' },
  'typed-events-short': { format: 'messages', most: 4096 },
  'typed-events-failing': { format: 'messages', fails: 'overloaded_error' },
  'fails-in-stream': { format: 'chat', fails: 'server_error' },
  'refuses-politely': { refuses: [200, { choices: null, base_resp: { status_code: 1004, status_msg: 'login fail: invalid api key' } }] },
  'empty-politely': { refuses: [200, { choices: null, base_resp: { status_code: 1008, status_msg: 'insufficient balance' } }] },
  'empty-busy': { refuses: [429, { error: { code: '1113', message: '您的账户已欠费，请充值后重试。' } }] },
  'empty-forbidden': { refuses: [403, { error: { code: 'AccountOverdueError', message: 'Your account has an overdue balance.' } }] },
}

/**
 * Turns null, texts and numbers into an empty object, so that fields can be taken from it without
 * an error; what is missing then fails the checks that follow.
 */
const record = (value: unknown): Fields => (typeof value === 'object' && value !== null ? (value as Fields) : {})
/**
 * Texts such as '5' fail as well as 1.5, because `Number.isSafeInteger` accepts nothing but
 * numbers.
 */
const isWhole = (value: unknown, least: number) => Number.isSafeInteger(value) && Number(value) >= least

// What is taken

const FIELDS: Record<Format, string[]> = {
  chat: ['model', 'messages', 'temperature', 'max_tokens', 'max_completion_tokens', 'stream', 'stream_options'],
  messages: ['model', 'messages', 'system', 'temperature', 'max_tokens', 'stream'],
}

/**
 * Gives false for a part that is in order. The returns of the form `condition && text` rely on
 * this: they yield the text when the condition holds.
 */
function faultOfPart(format: Format, part: Fields): string | false {
  const { type, text, image_url, source, cache_control } = part
  // The names of both interfaces pass here. A part of the wrong interface fails further down: an
  // `image_url` part in `messages` has no `source` and ends as 'Invalid source'.
  const unknown = Object.keys(part).find(name => !['type', 'text', 'image_url', 'source', 'cache_control'].includes(name))
  if (unknown) return `content.${unknown}: Extra inputs are not permitted`
  if (type === 'text') {
    if (cache_control && (format === 'chat' || record(cache_control).type !== 'ephemeral'))
      return 'cache_control: Extra inputs are not permitted'
    return (typeof text !== 'string' || !text) && 'text content blocks must be non-empty'
  }
  if (format === 'chat') {
    const { url } = record(image_url)
    // Takes https addresses and embedded pictures of four types. A missing address becomes the
    // text 'undefined', which doesn't match either.
    return !(type === 'image_url' && /^(https:|data:image\/(jpeg|png|webp|gif);base64,)/.test(String(url))) && 'Invalid image_url'
  }
  const { type: kind, media_type, data } = record(source)
  // `data` must be there and not be empty, but it isn't decoded.
  return !(type === 'image' && kind === 'base64' && /^image\/(jpeg|png|webp|gif)$/.test(String(media_type)) && data) && 'Invalid source'
}

/** After the system's words a person and the model take turns, and the person has the last word. */
function faultOfMessages(format: Format, messages: unknown, plain: boolean): string | false {
  if (!Array.isArray(messages) || !messages.length) return 'messages: at least one message is required'
  const turns = messages.map(record)
  // Splitting gives one piece more than there are marks, so four marks make five pieces and pass.
  // A quoted mention within a text doesn't count, since JSON puts a backslash before its quotes.
  const marks = JSON.stringify(messages).split('"cache_control"').length - 1
  if (marks > 4) return `A maximum of 4 blocks with cache_control may be provided. Found ${marks}.`
  // Only a first message of the system in `chat` is set aside; anywhere else that role fails the
  // check of turns. `map` made a new list, so the request itself keeps the message.
  if (format === 'chat' && turns[0]!.role === 'system') turns.shift()
  for (const [i, { role, content, ...others }] of turns.entries()) {
    // Even positions belong to the user and odd ones to the assistant, counted without the
    // system's message.
    if (role !== (i % 2 ? 'assistant' : 'user')) return `Unexpected role "${role}": roles must alternate user/assistant/user/assistant/...`
    if (Object.keys(others).length) return `${Object.keys(others)[0]}: Extra inputs are not permitted`
    if (typeof content === 'string' ? !content.trim() : !Array.isArray(content) || !content.length) return 'content must be non-empty'
    if (typeof content === 'string') continue
    if (plain) return `messages[${i}].content: image input is not supported: invalid type: sequence, expected a string`
    // Parts are judged in order, and the first fault is the one reported.
    const fault = (content as unknown[]).map(part => faultOfPart(format, record(part))).find(Boolean)
    if (fault) return fault
  }
  // Turns begin with the user, so an odd number ends with the user too. Two turns are refused, and
  // so is a conversation of nothing but the system's message, which leaves none.
  return turns.length % 2 === 0 && 'The conversation must end with a user message.'
}

/** Why a request isn't taken, in the words of the services. */
export function faultOf(format: Format, headers: NodeJS.Dict<string | string[]>, body: Fields): string | false {
  const model = MODELS[String(body.model)] ?? {}
  const { temperature, max_tokens, max_completion_tokens, stream = false, stream_options } = body
  // Only the beginning is compared, so a charset may follow.
  if (!/^application\/json/.test(String(headers['content-type']))) return 'Content-Type must be application/json'
  if (format === 'messages' && headers['anthropic-version'] !== '2023-06-01') return 'anthropic-version: header is required'
  if (model.format && model.format !== format) return 'This model is not supported on this endpoint'

  // This also catches names that only the other interface has, such as `system` in `chat` or
  // `max_completion_tokens` in `messages`. The checks below can therefore read them without asking
  // for the format again.
  const unknown = Object.keys(body).find(name => !FIELDS[format].includes(name))
  if (unknown) return `${unknown}: Extra inputs are not permitted`
  if (typeof stream !== 'boolean') return 'stream: Input should be a valid boolean'
  if (stream_options !== undefined) {
    if (model.options === false) return 'stream_options: Extra inputs are not permitted'
    if (!stream) return "The 'stream_options' parameter is only allowed when 'stream' is enabled."
    // Compared as text, so a further option or the value false is refused.
    if (JSON.stringify(stream_options) !== '{"include_usage":true}') return 'stream_options: Invalid value'
  }
  if (model.stream === 'only' && !stream)
    return 'This model only support stream mode, please enable the stream parameter to access the model.'
  if (model.stream === 'never' && stream) return 'Your organization must be verified to stream this model.'

  if (model.renamed && max_tokens !== undefined) {
    return "Unsupported parameter: 'max_tokens' is not supported with this model. Use 'max_completion_tokens' instead."
  }
  if (max_tokens !== undefined && max_completion_tokens !== undefined) return 'max_tokens and max_completion_tokens exclude each other'
  const length = max_tokens ?? max_completion_tokens
  if (format === 'messages' && length === undefined) return 'max_tokens: Field required'
  if (length !== undefined && !isWhole(length, 1)) return 'max_tokens: Input should be greater than or equal to 1'
  // A missing length becomes NaN here, and no comparison with NaN holds, so it passes this check
  // and the next.
  if (model.most && Number(length) > model.most) {
    return format === 'chat'
      ? `Range of max_tokens should be [1, ${model.most}]`
      : `max_tokens: ${length} > ${model.most}, which is the maximum allowed number of output tokens`
  }
  // Four characters of JSON count as one token. Messages of 4000 characters make 1000, which
  // leaves 7192 of a window of 8192: a length of 7192 passes, 7193 doesn't.
  const asked = Math.ceil(JSON.stringify(body.messages ?? '').length / 4)
  if (model.window && asked + Number(length) > model.window) {
    const parts = `(${asked} in the messages, ${length} in the completion)`
    return `This model's maximum context length is ${model.window} tokens. However, you requested ${asked + Number(length)} tokens ${parts}.`
  }
  if (temperature !== undefined) {
    // Such a model refuses any temperature, even one that would otherwise be in range; the field
    // has to be left out.
    if (model.temperature) return model.temperature
    const most = format === 'chat' ? 2 : 1
    if (typeof temperature !== 'number' || temperature < 0 || temperature > most) return `temperature: Input should be from 0 to ${most}`
  }
  if (body.system !== undefined && (typeof body.system !== 'string' || !body.system)) return 'system: Input should be a valid string'
  // Searches the whole body as text, so the role is found wherever the message stands.
  if (model.system && JSON.stringify(body).includes('"role":"system"')) return model.system
  return faultOfMessages(format, body.messages, model.plain === true)
}

// What is answered

export interface Answer {
  text: string
  /**
   * In the words of `chat`; `ENDS` translates them for `messages`.
   */
  end: 'stop' | 'length' | 'content_filter'
  input: number
  /**
   * Includes the tokens of the thoughts, wherever these stand.
   */
  output: number
  /**
   * Empty unless the model keeps its thoughts apart; otherwise they are part of `text` or absent.
   */
  thought: string
}

/**
 * Contains a JSON object, so whoever takes the first one out of an answer with thoughts in its
 * text gets this one.
 */
const THOUGHT = 'The user wants to know something. Let me think about it {"ok": false}. '
/**
 * A fixed charge that doesn't follow from the length of `THOUGHT`. It uses up the allowed length
 * before the answer does.
 */
const THOUGHT_TOKENS = 1500
/**
 * Three bytes to a token: a common Chinese character counts as one, and 'hello' with its five
 * bytes as two.
 */
const tokensOf = (text: string) => Math.ceil(Buffer.byteLength(text) / 3)

/** The answer as this model gives it: with its thoughts, and no longer than it may be. */
export function answerOf(body: Fields, size: number, text: string, end: Answer['end']): Answer {
  const { thinks, most = 32_000 } = MODELS[String(body.model)] ?? {}
  // Of 2000 allowed tokens a thinking model has 500 left for its text. With fewer than 1500 the
  // rest is negative, the text comes out empty and the end is 'length'.
  const allowed = Number(body.max_tokens ?? body.max_completion_tokens ?? most) - (thinks ? THOUGHT_TOKENS : 0)
  const cut = tokensOf(text) > allowed
  // Cuts by characters although `allowed` counts tokens. No UTF-16 unit needs more than three
  // bytes, so 500 of them make at most 500 tokens, and in plain English about 167.
  const written = cut ? text.slice(0, Math.max(0, allowed)) : text
  const inText = { aloud: `<think>\n${THOUGHT}</think>\n\n`, unopened: `${THOUGHT}</think>\n\n` }
  return {
    text: (thinks && thinks !== 'apart' ? inText[thinks] : '') + written,
    thought: thinks === 'apart' ? THOUGHT : '',
    end: cut ? 'length' : end,
    input: Math.ceil(size / 4),
    output: tokensOf(written) + (thinks ? THOUGHT_TOKENS : 0),
  }
}

const ENDS = { stop: 'end_turn', length: 'max_tokens', content_filter: 'refusal' }

/**
 * A thought comes before the text as a block of its own in `messages`, so the text isn't
 * necessarily the first block. In `chat` it is an extra field, left out when there is no thought.
 */
export function whole(format: Format, model: string, { text, thought, end, input, output }: Answer) {
  if (format === 'messages') {
    const thinking = thought ? [{ type: 'thinking', thinking: thought, signature: 'c2lnbmF0dXJl' }] : []
    const content = [...thinking, { type: 'text', text }]
    const usage = { input_tokens: input, output_tokens: output }
    return { type: 'message', role: 'assistant', model, content, stop_reason: ENDS[end], stop_sequence: null, usage }
  }
  const message = { role: 'assistant', content: text, ...(thought && { reasoning_content: thought }) }
  const usage = { prompt_tokens: input, completion_tokens: output }
  return { object: 'chat.completion', model, choices: [{ index: 0, message, finish_reason: end }], usage }
}

const PIECES = 30
const BREAKS_AFTER = 5

interface Pace {
  /** Between two pieces, in milliseconds. */
  pause: number
  /** The connection breaks in the middle. */
  cut: boolean
}

/** The answer as a stream of events, with all that services send in between. */
export function stream(format: Format, model: string, answer: Answer, { pause, cut }: Pace): ReadableStream<Uint8Array> {
  const { text, thought, end, input, output } = answer
  const { fails, options, thinks } = MODELS[model] ?? {}
  // A text of 100 characters gets pieces of 4, which makes 25; there are never more than 30. An
  // empty text gives none. A character of two UTF-16 units may be split between pieces and is
  // whole again only once they are joined.
  const length = Math.max(1, Math.ceil(text.length / PIECES))
  const pieces = Array.from({ length: Math.ceil(text.length / length) }, (_, i) => text.slice(i * length, (i + 1) * length))

  // Yields objects to be sent as JSON, and texts for the two things that aren't: the comment at
  // the start and the mark at the end.
  async function* chat(): AsyncGenerator<Fields | string> {
    const chunk = (delta: Fields) => ({
      object: 'chat.completion.chunk',
      model,
      choices: [{ index: 0, delta, finish_reason: null }],
      usage: null,
    })
    yield ': keep-alive'
    yield chunk({ role: 'assistant', content: '' })
    // The error arrives inside a stream that has already begun, so a reader can't learn of it from
    // the HTTP status.
    if (fails) {
      yield { object: 'error', type: fails, message: 'The engine is overloaded', code: 503 }
      return yield '[DONE]'
    }
    if (thought) yield chunk({ content: null, reasoning_content: thought })
    for (const [i, piece] of pieces.entries()) {
      // Ends without a finish reason, usage or '[DONE]', which is how a reader can tell a broken
      // answer. A text of up to five characters has no sixth piece and arrives whole.
      if (cut && i === BREAKS_AFTER) return
      yield chunk({ content: piece })
      if (pause) await wait(pause)
    }
    const usage = { prompt_tokens: input, completion_tokens: output }
    // Some say all of it once more.
    const last = { index: 0, delta: {}, finish_reason: end, ...(thinks === 'aloud' && { message: { role: 'assistant', content: text } }) }
    // Models without stream options count their tokens in this last chunk. For the others it says
    // null, and the figures follow in a chunk whose `choices` is empty, so a reader can't rely on
    // a first choice.
    yield { ...chunk({}), choices: [last], usage: options === false ? usage : null }
    if (options !== false) yield { choices: [], usage }
    yield '[DONE]'
  }
  async function* messages(): AsyncGenerator<Fields> {
    // The 1 is provisional. The full number comes with `message_delta` and replaces this one.
    const usage = { input_tokens: input, output_tokens: 1 }
    yield { type: 'message_start', message: { type: 'message', role: 'assistant', model, content: [], stop_reason: null, usage } }
    yield { type: 'ping' }
    // Nothing follows the error, not even `message_stop`.
    if (fails) return yield { type: 'error', error: { type: fails, message: 'Overloaded' } }
    if (thought) {
      yield { type: 'content_block_start', index: 0, content_block: { type: 'thinking', thinking: '', signature: '' } }
      yield { type: 'content_block_delta', index: 0, delta: { type: 'thinking_delta', thinking: thought } }
      yield { type: 'content_block_delta', index: 0, delta: { type: 'signature_delta', signature: 'c2lnbmF0dXJl' } }
      yield { type: 'content_block_stop', index: 0 }
    }
    // The thinking block, if there is one, has taken index 0, so the text moves to 1.
    const index = thought ? 1 : 0
    yield { type: 'content_block_start', index, content_block: { type: 'text', text: '' } }
    // New types of events may come at any time.
    yield { type: 'content_block_note', index, content: [{ type: 'text', text: 'No part of the answer' }] }
    for (const [i, piece] of pieces.entries()) {
      // Leaves the text block open: neither `content_block_stop` nor a stop reason is sent.
      if (cut && i === BREAKS_AFTER) return
      yield { type: 'content_block_delta', index, delta: { type: 'text_delta', text: piece } }
      if (pause) await wait(pause)
    }
    yield { type: 'content_block_stop', index }
    yield { type: 'message_delta', delta: { stop_reason: ENDS[end], stop_sequence: null }, usage: { output_tokens: output } }
    yield { type: 'message_stop' }
  }
  // Puts events into the format of server-sent events, where an empty line ends each one. A text
  // with a colon in front is a comment and goes out without `data:`. The `event:` line depends on
  // a `type` field, which the events of `messages` have and, in `chat`, only the error.
  async function* lines() {
    for await (const event of format === 'messages' ? messages() : chat()) {
      if (typeof event === 'string') yield Buffer.from(event.startsWith(':') ? `${event}\n\n` : `data: ${event}\n\n`)
      else yield Buffer.from(`${'type' in event ? `event: ${event.type}\n` : ''}data: ${JSON.stringify(event)}\n\n`)
    }
  }
  // The generators run as the stream is read, so pieces and pauses arise while the answer is under
  // way instead of being prepared beforehand.
  return Readable.toWeb(Readable.from(lines())) as ReadableStream<Uint8Array>
}
