/*
 * Answers calls to backend functions inside this process. The name in the path picks a folder,
 * whose handler is imported and given a standard `Request` rebuilt from the `Call`, along with a
 * record of environment values. Its `Response` becomes a `Reply` with the body still a stream, so
 * a long answer needn't be gathered first.
 */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Keys } from './auth.ts'
import { type Call, Refusal, type Reply } from './http.ts'

type Handler = (request: Request, env: Record<string, string>) => Response | Promise<Response>

/** The functions of a folder, below `/functions/v1`: each has a `handler.ts`, which the hosted service's `index.ts` serves as well. */
export function createFunctions(folder: string, { publishableKey, serviceKey }: Keys, url: string) {
  return async function callFunction(call: Call): Promise<Reply> {
    // `/functions/v1/speak/x` gives `speak`. Dots and slashes can't be part of a name, so it can't
    // lead out of `folder`.
    const [, name = ''] = /^\/functions\/v1\/([a-z0-9-]+)(?:\/|$)/.exec(call.path) ?? []
    const file = join(folder, name, 'handler.ts')
    if (!name || !existsSync(file)) throw new Refusal(404, { code: 'NOT_FOUND', message: 'Requested function was not found' })
    const { default: handler } = (await import(pathToFileURL(file).href)) as { default: Handler }

    const headers = new Headers()
    for (const [key, value] of Object.entries(call.headers)) if (value !== undefined) headers.set(key, String(value))
    // `Request` throws when a GET or HEAD carries a body, even an empty one.
    const body = call.method === 'GET' || call.method === 'HEAD' || call.body.length === 0 ? undefined : new Uint8Array(call.body)
    // Later entries win: the process may set its own `STUDY_TIME_ZONE`, but not replace this
    // server's address and keys.
    const env = {
      // This machine's own clock often shows UTC, wherever its people are.
      STUDY_TIME_ZONE: 'page',
      ...definedEnvironment(),
      SUPABASE_URL: url,
      SUPABASE_ANON_KEY: publishableKey,
      SUPABASE_SERVICE_ROLE_KEY: serviceKey,
    }
    const answer = await handler(new Request(new URL(call.url, url), { method: call.method, headers, body }), env)
    return { status: answer.status, headers: Object.fromEntries(answer.headers), body: answer.body }
  }
}

const definedEnvironment = () =>
  Object.fromEntries(Object.entries(process.env).filter((entry): entry is [string, string] => entry[1] !== undefined))
