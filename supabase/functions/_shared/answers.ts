export interface Env {
  SUPABASE_URL: string
  SUPABASE_ANON_KEY: string
  SUPABASE_SERVICE_ROLE_KEY: string
  [setting: string]: string | undefined
}

/** What the person is told, and the status that goes with it. */
export class Refusal extends Error {
  readonly status: number
  readonly code: string | undefined
  /** Further fields of the answer. */
  readonly data: object | undefined
  constructor(status: number, message: string, code?: string, data?: object) {
    super(message)
    this.status = status
    this.code = code
    this.data = data
  }
}

/** For a function that pages of any address call, with these methods. */
export const openHeaders = (methods: string) => ({
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Headers': 'apikey, authorization, content-type, x-client-info',
  'Access-Control-Allow-Methods': `${methods}, OPTIONS`,
  'Access-Control-Expose-Headers': 'Retry-After',
  // Otherwise browsers ask before each call.
  'Access-Control-Max-Age': '86400',
  'Cache-Control': 'no-store',
})

/** The body as text, refused as soon as it is longer than it may be. */
export async function readText(request: Request, most: number): Promise<string> {
  const tooLong = () => new Refusal(413, '内容过长，无法保存', 'TOO_LARGE')
  if (Number(request.headers.get('content-length') ?? 0) > most) throw tooLong()
  const decoder = new TextDecoder()
  let text = ''
  let size = 0
  for await (const chunk of (request.body ?? []) as AsyncIterable<Uint8Array>) {
    size += chunk.byteLength
    if (size > most) throw tooLong()
    text += decoder.decode(chunk, { stream: true })
  }
  return text + decoder.decode()
}

/** A text without what the database refuses: zeros, and halves of an emoji that was cut. */
export const storable = (text: string) => text.replace(/\u0000|\p{Surrogate}/gu, '')
