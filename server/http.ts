import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'

/** A request as the interfaces read it. */
export interface Call {
  method: string
  /** Decoded, without the query. */
  path: string
  /** The address as it came. */
  url: string
  query: URLSearchParams
  headers: IncomingMessage['headers'] & { apikey?: string }
  body: Buffer
}

export interface Reply {
  status: number
  headers?: Record<string, string>
  body?: string | Uint8Array | ReadableStream<Uint8Array> | null
}

/** Ends a request with this status and body. */
export class Refusal extends Error {
  readonly status: number
  readonly body: object
  constructor(status: number, body: object) {
    super(`Refused with ${status}`)
    this.status = status
    this.body = body
  }
}

export function failureReply(error: unknown): Reply {
  if (error instanceof Refusal) return json(error.body, error.status)
  console.error(error)
  return json({ message: 'The server failed' }, 500)
}

export const json = (value: unknown, status = 200, headers: Record<string, string> = {}): Reply => ({
  status,
  headers: { 'Content-Type': 'application/json; charset=utf-8', ...headers },
  body: JSON.stringify(value),
})

export const MAX_BODY = 24 * 1024 * 1024

/** Reads a request whose body has at most `largest` bytes. */
export async function readCall(request: IncomingMessage, largest = MAX_BODY): Promise<Call> {
  const url = request.url ?? '/'
  const at = url.indexOf('?')
  return {
    method: request.method ?? 'GET',
    path: decodedPath(url),
    url,
    query: new URLSearchParams(at < 0 ? '' : url.slice(at)),
    headers: request.headers,
    body: await readBody(request, largest),
  }
}

export function decodedPath(url: string): string {
  try {
    return decodeURIComponent(url.split('?')[0]!)
  } catch {
    throw new Refusal(400, { message: 'The address is malformed' })
  }
}

async function readBody(request: IncomingMessage, largest: number): Promise<Buffer> {
  const tooLarge = new Refusal(413, { message: 'The request is too large' })
  if (Number(request.headers['content-length'] ?? 0) > largest) throw tooLarge
  const parts: Buffer[] = []
  let size = 0
  for await (const part of request.iterator({ destroyOnReturn: false })) {
    size += part.length
    if (size > largest) {
      // Who sends on reads the answer only after the last part.
      request.resume()
      throw tooLarge
    }
    parts.push(part)
  }
  return Buffer.concat(parts)
}

/** The fullest documents and practice records have fewer values. Many more would keep everybody waiting while they are read. */
const MAX_VALUES = 500_000

/** Has this JSON more values than any honest one? */
export function isFlood(body: Buffer, most = MAX_VALUES): boolean {
  let values = 0
  let inText = false
  for (let i = 0; i < body.length; i += 1) {
    const sign = body[i]
    if (sign === 0x22) inText = !inText
    else if (inText) i += Number(sign === 0x5c)
    else if (sign === 0x2c || sign === 0x5b || sign === 0x7b) values += 1
  }
  return values > most
}

/** The request, unless it is a flood. */
export function withoutFlood(call: Call, most?: number): Call {
  if (isFlood(call.body, most)) throw new Refusal(413, { message: 'The request has too many values' })
  return call
}

/** The body's JSON record or list; nothing for an empty body. */
export function readJson(call: Call): unknown {
  if (call.body.length === 0) return undefined
  try {
    return JSON.parse(call.body.toString('utf8'))
  } catch {
    throw new Refusal(400, { code: 'PGRST102', message: 'Empty or invalid json', details: null, hint: null })
  }
}

/** Any page may call the backend: what counts is the token, which no browser sends by itself. */
const CORS = {
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Expose-Headers': 'Content-Range, Content-Location, Content-Type, Date, Location, Retry-After',
}

export const allowed = (call: IncomingMessage): Reply => ({
  status: 204,
  headers: {
    ...CORS,
    'Access-Control-Allow-Methods': 'GET, POST, PUT, PATCH, DELETE, HEAD, OPTIONS',
    'Access-Control-Allow-Headers': String(call.headers['access-control-request-headers'] ?? '*'),
    'Access-Control-Max-Age': '86400',
  },
})

export async function send(response: ServerResponse, { status, headers = {}, body = null }: Reply, method: string | undefined) {
  response.statusCode = status
  // One by one: a function writes its names in lower case, and a doubled header is none.
  for (const [name, value] of Object.entries({ ...CORS, ...headers })) response.setHeader(name, value)
  if (body instanceof ReadableStream) return pipeline(Readable.fromWeb(body as Parameters<typeof Readable.fromWeb>[0]), response)
  const bytes = typeof body === 'string' ? Buffer.from(body) : body
  if (bytes) response.setHeader('Content-Length', bytes.byteLength)
  response.end(method === 'HEAD' ? undefined : (bytes ?? undefined))
}
