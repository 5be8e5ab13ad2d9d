/*
 * Turns a table of named actions into one request handler. Method, sign-in, body and action name
 * are checked in that order, so an action runs only for a known caller with a parsed object.
 * Checks and actions alike report by throwing, and a single catch shapes the JSON answer.
 */
import { type Env, openHeaders, Refusal, readText } from './answers.ts'
import { type Caller, signedIn } from './backend.ts'

export type Fields = Record<string, unknown>

/** A request `{ action, … }` of somebody who is signed in. */
export interface Asked {
  env: Env
  caller: Caller
  body: Fields
}

const headers = openHeaders('POST')
/**
 * Lower case only: an id with `A` to `F` is refused, not converted.
 */
const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/

export const invalid = (message = '请求内容无效') => new Refusal(400, message, 'INVALID_INPUT')

export function uuidOf(value: unknown, refusal?: string): string {
  if (typeof value !== 'string' || !UUID.test(value)) throw invalid(refusal)
  return value
}

/** Answers each action with what its function gives. A refusal says why in words; any other failure only that the service is out of order. */
export function actionsHandler(
  name: string,
  outOfOrder: string,
  actions: Record<string, (asked: Asked) => Promise<unknown>>,
  largest = 64 * 1024,
) {
  return async function handle(request: Request, env: Env): Promise<Response> {
    // A browser's preflight carries no credentials, so it must be answered before `signedIn`.
    if (request.method === 'OPTIONS') return new Response(null, { status: 204, headers })
    try {
      if (request.method !== 'POST') throw new Refusal(405, '请求方式无效')
      const caller = await signedIn(request, env)
      const body = parsed(await readText(request, largest))
      const action = String(body.action)
      // Own keys only, or `toString` would be found on the prototype and called.
      if (!Object.hasOwn(actions, action)) throw new Refusal(400, '操作无效', 'INVALID_ACTION')
      return Response.json(await actions[action]!({ env, caller, body }), { headers })
    } catch (fault) {
      if (fault instanceof Refusal) {
        // `data` is spread first so that it can't overwrite `error` or `code`.
        return Response.json({ ...fault.data, error: fault.message, code: fault.code }, { status: fault.status, headers })
      }
      console.error(name, fault instanceof Error ? fault.message : fault)
      return Response.json({ error: outOfOrder }, { status: 503, headers })
    }
  }
}

function parsed(text: string): Fields {
  try {
    const value = JSON.parse(text)
    if (typeof value === 'object' && value !== null && !Array.isArray(value)) return value
  } catch {}
  // Reached by broken JSON through the empty catch, and by `null`, `[]` or `5`.
  throw invalid()
}
