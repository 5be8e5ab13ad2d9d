import { AppError, isAbortError } from '../errors.ts'

/** How a streamed reply ends. */
export type StreamEnd =
  { type: 'result'; result: unknown } | { type: 'error'; error: string; status?: unknown; retryAfter?: unknown; code?: unknown }

const STREAM_LIMIT = 2 * 1024 * 1024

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
