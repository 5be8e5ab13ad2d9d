/*
 * Turns a request under `/private-library/v1/` into a single database procedure call. `answer`
 * finds the row that fits the method and path, checks the form of the sign-in header, reads the
 * body within the row's limit and lets the row's function build the parameters. Failures are
 * thrown as `Refusal`, which `privateLibrary` turns into a JSON error with its own status; other
 * errors become a plain 500. `tts` leaves before the table is searched and goes to `speak`.
 */
import { type Env, openHeaders, Refusal, readText, storable } from '../_shared/answers.ts'
import { ask } from '../_shared/backend.ts'
import { speak } from './speech.ts'

/** A procedure and its parameters, for what stands in the address, the query and the body. */
type Call = [procedure: string, parameters: Record<string, unknown>]
interface Given {
  path: string[]
  query: URLSearchParams
  body: unknown
}

/**
 * `limit=20` gives 20; a missing, zero or non-numeric limit gives 50. Without a cursor `p_cursor`
 * is null.
 */
const page = (query: URLSearchParams) => ({ p_cursor: query.get('cursor'), p_limit: Number(query.get('limit') ?? 50) || 50 })

const SMALL = 64 * 1024
const MEDIUM = 256 * 1024

/** Every request there is; `*` stands for an id. The third column is the greatest size of its body. */
const requests: [method: string, path: string, most: number, call: (given: Given) => Call][] = [
  ['GET', 'favorites', 0, ({ query }) => ['library_list_favorites', page(query)]],
  ['PUT', 'favorites/membership', SMALL, ({ body }) => ['library_set_membership', { p_request: body }]],
  ['GET', 'wordbooks', 0, ({ query }) => ['library_list_books', page(query)]],
  ['POST', 'wordbooks', SMALL, ({ body }) => ['library_create_book', { p_request: body }]],
  ['PUT', 'wordbooks/default', SMALL, ({ body }) => ['library_choose_default_book', { p_request: body }]],
  ['PATCH', 'wordbooks/*', SMALL, ({ path, body }) => ['library_change_book', { p_id: path[1], p_request: body }]],
  ['GET', 'wordbooks/*/practice', 0, ({ path }) => ['library_get_practice', { p_book_id: path[1] }]],
  ['PUT', 'wordbooks/*/practice', 4 * 1024 * 1024, ({ path, body }) => ['library_save_practice', { p_book_id: path[1], p_request: body }]],
  ['GET', 'notes', 0, ({ query }) => ['library_list_notes', { ...page(query), p_query: query.get('q') }]],
  [
    'GET',
    'notes/item',
    0,
    ({ query }) => ['library_get_note', { p_content_type: query.get('content_type'), p_target_key: query.get('target_key') }],
  ],
  ['PUT', 'notes/item', SMALL, ({ body }) => ['library_save_note', { p_request: body }]],
  ['POST', 'feedback', MEDIUM, ({ body }) => ['library_send_report', { p_request: body }]],
  ['GET', 'feedback', 0, ({ query }) => ['library_list_reports', page(query)]],
  ['GET', 'admin/feedback', 0, ({ query }) => ['library_list_reports', { ...page(query), p_all: true }]],
  [
    'PATCH',
    'admin/feedback/*/*',
    SMALL,
    ({ path, body }) => ['library_handle_report', { p_author: path[2], p_id: path[3], p_request: body }],
  ],
  ['GET', 'settings', 0, () => ['library_get_settings', {}]],
  ['PATCH', 'settings', MEDIUM, ({ body }) => ['library_save_settings', { p_request: body }]],
  ['GET', 'rich/*', 0, ({ path }) => ['library_get_document', { p_revision_id: path[1] }]],
  ['PUT', 'rich/*', 8 * 1024 * 1024, ({ path, body }) => ['library_save_document', { p_revision_id: path[1], p_request: body }]],
  ['GET', 'rich/*/items/*', 0, ({ path }) => ['library_get_document', { p_revision_id: path[1], p_item: path[3] }]],
  [
    'PUT',
    'rich/*/items/*',
    128 * 1024,
    ({ path, body }) => ['library_save_document', { p_revision_id: path[1], p_item: path[3], p_request: body }],
  ],
  ['POST', 'user-wordbooks/*/delete', SMALL, ({ path }) => ['library_delete_wordbook', { p_wordbook_id: path[1] }]],
  ['GET', 'user-wordbooks/deletions', 0, () => ['library_list_deletions', {}]],
  ['POST', 'legacy/favorites', MEDIUM, ({ body }) => ['library_import_favorites', { p_request: body }]],
  ['POST', 'legacy-feedback', SMALL, ({ body }) => ['library_find_reports', { p_request: body }]],
]

const headers = openHeaders('GET, POST, PUT, PATCH')

/** What learners keep for themselves. Each request is one procedure, called with the caller's own rights. */
export default async function privateLibrary(request: Request, env: Env): Promise<Response> {
  // A browser's preflight carries no Authorization header, so it has to be answered before
  // `answer` would refuse it with 401.
  if (request.method === 'OPTIONS') return new Response(null, { status: 204, headers })
  try {
    const reply = await answer(request, env)
    if (!(reply instanceof Response)) return Response.json(reply, { headers })
    // `speak` builds its own response without the shared headers, so they are put on it here.
    // Other replies are plain values that got them above.
    for (const [name, value] of Object.entries(headers)) reply.headers.set(name, value)
    return reply
  } catch (fault) {
    // `data` is spread into the error, which is how a 409 carries `remote` beside its code and
    // message.
    if (fault instanceof Refusal) {
      return Response.json({ error: fault.code, message: fault.message, ...fault.data }, { status: fault.status, headers })
    }
    console.error('private-library', fault instanceof Error ? fault.message : fault)
    return Response.json({ error: 'SERVICE_UNAVAILABLE', message: '私人词库服务暂时不可用，请稍后重试' }, { status: 500, headers })
  }
}

async function answer(request: Request, env: Env) {
  const { pathname, searchParams: query } = new URL(request.url)
  // `/functions/v1/private-library/v1/wordbooks/7` becomes `['wordbooks', '7']`. The parts are
  // still percent-encoded here: an id that holds `%2F` stays one part and is decoded only after a
  // row was found.
  const path = pathname.replace(/^.*?\/private-library\/v1\//, '').split('/')
  // `*` fits exactly one part. The first fitting row wins, so a literal path must stand before a
  // `*` path of the same method and length.
  const fits = (pattern: string[]) => pattern.length === path.length && pattern.every((part, i) => part === '*' || part === path[i])
  if (request.method === 'POST' && path.join('/') === 'tts') return speak(request, env, parsed(await readText(request, SMALL)))
  const row = requests.find(([method, pattern]) => method === request.method && fits(pattern.split('/')))
  if (!row) throw new Refusal(404, '没有这个请求', 'NOT_FOUND')
  const Authorization = request.headers.get('authorization') ?? ''
  // This checks only the form, before any body is read. Whether the token is valid shows when the
  // backend answers 401 further down.
  if (!/^Bearer \S+$/.test(Authorization)) throw new Refusal(401, '请重新登录', 'UNAUTHORIZED')

  const [, , most, call] = row
  // Rows without a body aren't read; `{}` stands in because `parsed` refuses anything but an
  // object.
  const text = most ? await readText(request, most) : '{}'
  // Hardly any body holds what can't be stored, and documents are large.
  const body = parsed(text, /\\u(0000|d[89a-f])/i.test(text) ? storablePart : undefined)
  const [procedure, parameters] = call({ path: path.map(decode), query, body })
  const caller = { apikey: env.SUPABASE_ANON_KEY, Authorization, 'Content-Type': 'application/json' }
  const [found, given] = await ask(env, procedure, parameters, caller)
  const value = given as Record<string, unknown> | null
  if (found.status === 401) throw new Refusal(401, '请重新登录', 'UNAUTHORIZED')
  // A procedure refuses by raising an SQLSTATE such as `PT404`, which PostgREST turns into HTTP
  // status 404. Its message and hint become the message and code of the refusal. This must come
  // before the check of `found.ok`, or it would end as a 500.
  if (String(value?.code).startsWith('PT')) throw new Refusal(found.status, String(value?.message), String(value?.hint))
  // What the database can't hold today it can't hold tomorrow.
  if (/^(22|23514)/.test(String(value?.code))) throw new Refusal(400, '内容无法保存', 'INVALID_CONTENT')
  // What is left is unexpected: the log gets procedure, status and code, the caller just the
  // general 500.
  if (!found.ok) throw new Error(`${procedure}: ${found.status} ${value?.code}`)
  // A conflict comes as a normal result, not as a database error, so that the other version of the
  // note can travel with it.
  if (value?.conflict) throw new Refusal(409, '笔记已在其他设备更新', 'NOTE_VERSION_CONFLICT', { remote: value.remote })
  return value
}

/**
 * `decodeURIComponent` throws on a broken escape such as `%zz`; that is the caller's mistake,
 * hence 400 rather than 500.
 */
function decode(part: string) {
  try {
    return decodeURIComponent(part)
  } catch {
    throw new Refusal(400, '请求地址无效', 'INVALID_PATH')
  }
}

const storablePart = (_: string, part: unknown) => (typeof part === 'string' ? storable(part) : part)

/**
 * Broken JSON and values such as `[1]`, `"a"` or `null` all reach the throw at the end, so callers
 * can rely on getting an object.
 */
function parsed(text: string, part?: typeof storablePart): unknown {
  try {
    const value = JSON.parse(text, part)
    if (value && typeof value === 'object' && !Array.isArray(value)) return value
  } catch {}
  throw new Refusal(400, '请求内容无效', 'INVALID_BODY')
}
