import { AppError, isAbortError } from './errors.ts'

/** How a streamed reply ends. */
export type StreamEnd =
  { type: 'result'; result: unknown } | { type: 'error'; error: string; status?: unknown; retryAfter?: unknown; code?: unknown }

export interface TranslationPair {
  en: string
  zh: string
}

export interface ArticleTranslation {
  content: string
  provider: string
  model: string
  alignment?: 'sentence-v1'
  sentencePairs?: TranslationPair[]
  paragraphPairs?: TranslationPair[]
}

const STREAM_LIMIT = 2 * 1024 * 1024
const MEANING_LIMIT = 1200
const TRANSLATION_LIMIT = 24_000

const interrupted = () => new AppError('AI 回复中断，请稍后继续', { code: 'ASSISTANT_STREAM_INTERRUPTED' })

/** What a line of the stream says; undefined for a blank one. */
function streamEvent(line: string): { type: 'delta'; text: string } | StreamEnd | undefined {
  if (!line.trim()) return undefined
  const event = JSON.parse(line)
  const valid =
    (event?.type === 'delta' && typeof event.text === 'string') ||
    (event?.type === 'result' && event.result) ||
    (event?.type === 'error' && typeof event.error === 'string')
  if (!valid) throw interrupted()
  return event
}

/** Hands on the pieces of a streamed reply as they come, and returns its end. `assertCurrent` may end the reading before each line. */
export async function readAssistantStream(
  response: Response,
  onDelta: (text: string) => void,
  assertCurrent: () => void,
): Promise<StreamEnd> {
  const reader = response.body?.getReader()
  if (!reader) throw interrupted()
  const decoder = new TextDecoder('utf-8', { fatal: true })
  let size = 0
  let pending = ''
  let read: Awaited<ReturnType<typeof reader.read>>
  try {
    do {
      try {
        read = await reader.read()
        size += read.value?.byteLength ?? 0
        if (size > STREAM_LIMIT) throw interrupted()
        pending += decoder.decode(read.value, { stream: !read.done })
      } catch (error) {
        throw isAbortError(error) ? error : interrupted()
      }
      const lines = pending.split('\n')
      pending = read.done ? '' : lines.pop()!
      for (const line of lines) {
        assertCurrent()
        const event = parsedEvent(line)
        if (event?.type === 'delta') onDelta(event.text)
        else if (event) return event
      }
    } while (!read.done)
    throw interrupted()
  } finally {
    // Closes the connection when something has ended the reading early.
    reader.cancel().catch(() => {})
  }
}

function parsedEvent(line: string) {
  try {
    return streamEvent(line)
  } catch {
    throw interrupted()
  }
}

// Translations

const CONTROL = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/
const HAN = /\p{Script=Han}/u
const bare = (text: string) => text.replace(/\s+/g, '')

/** A text that is not blank and holds no control character but tabs and line ends. */
export const isCleanText = (value: unknown, most = Infinity): value is string =>
  typeof value === 'string' && value.trim() !== '' && value.length <= most && !CONTROL.test(value)

export const isWordMeaning = (value: unknown) => isCleanText(value, MEANING_LIMIT) && HAN.test(value) && !/[<>]/.test(value)

/** The whole translation of the source into the language. */
export function isTranslation(content: unknown, source: string, target: 'en' | 'zh'): boolean {
  if (!isCleanText(content, TRANSLATION_LIMIT)) return false
  if (target === 'zh') return true
  if (HAN.test(content) || content.includes('```')) return false
  return /\p{Script=Latin}/u.test(content) || (content === source && !/\p{L}/u.test(source))
}

/** The pairs, joined, are the source and its translation: nothing is missing, doubled or changed. */
export function isAligned({ alignment, content, sentencePairs, paragraphPairs }: ArticleTranslation, source: string, target: 'en' | 'zh') {
  const from = target === 'en' ? 'zh' : 'en'
  return (
    alignment === 'sentence-v1' &&
    [sentencePairs, paragraphPairs].every(
      pairs =>
        Array.isArray(pairs) &&
        pairs.length > 0 &&
        pairs.every(pair => isCleanText(pair?.en) && isCleanText(pair?.zh)) &&
        bare(pairs.map(pair => pair[from]).join('')) === bare(source) &&
        bare(pairs.map(pair => pair[target]).join('')) === bare(content),
    )
  )
}
