/*
 * Turns a request below `/rest/v1` into one SQL statement, runs it with the caller's rights and
 * shapes the reply. The path leads to a relation, which is read or written, or to a procedure;
 * names are looked up in the catalogue before they enter a statement, and values are bound through
 * a `StatementBuilder` made for that request. Reads, and procedures that return rows with columns,
 * share one path that applies filters, order, limits and counting. Postgres builds the JSON body
 * itself, and its errors are translated into refusals with an HTTP status.
 */
import { type Database, DatabaseError, type Statement } from '../database/database.ts'
import { type Call, json, Refusal, type Reply, readJson } from '../http.ts'
import type { Settings } from '../settings.ts'
import type { Catalogue, Procedure } from './catalogue.ts'
import { parseQuery, type Query } from './query.ts'
import { quote, type Source, StatementBuilder } from './sql.ts'

/** Whose rights a statement has. */
export interface Caller {
  /**
   * Becomes the database role of the statement. It also chooses limits here: `anon` gets the
   * shorter time, and `service_role` may write any number of rows.
   */
  role: string
  claims: object
}

/** What makes the following statements of a transaction the caller's. */
export const asCaller = ({ role, claims }: Caller): Statement => ({
  text: `select set_config('role', $1, true), set_config('request.jwt.claims', $2, true)`,
  values: [role, JSON.stringify(claims)],
})

/** How long the hosted service lets one statement work. */
const LIMIT_MS = 8000
/**
 * For the role `anon`. Like the limit above it is multiplied by `patience`: with 20, a guest's
 * statement gets 60 seconds.
 */
const GUEST_LIMIT_MS = 3000

/**
 * Only builds the refusal. Callers write `throw` themselves, which also lets TypeScript see that
 * the code after it is not reached.
 */
const refuse = (status: number, code: string, message: string, hint: string | null = null) =>
  new Refusal(status, { code, message, details: null, hint })

/** Tables, views and procedures, below `/rest/v1`. */
export function createRest(db: Database, catalogue: Catalogue, { maxRows }: Settings, patience: number) {
  // The role and claims are set for the current transaction only, so they must share it with the
  // statement and come first; the answer is therefore the second result. `text` has to come from
  // the same builder as `values`, because its `$n` are positions in that list. A procedure's `own`
  // limit replaces the one chosen by role.
  const run = async (caller: Caller, { values }: StatementBuilder, text: string, readOnly = false, own: number | null = null) => {
    const limit = own ?? (caller.role === 'anon' ? GUEST_LIMIT_MS : LIMIT_MS)
    return (await db.transaction([asCaller(caller), { text, values }], readOnly, limit * patience))[1]!
  }

  return async function rest(call: Call, caller: Caller): Promise<Reply> {
    // A single segment is a relation, and `rpc/` with one more segment a procedure. On any other
    // path both stay unset, `name` is empty and the lookup below decides.
    const [, name = '', procedure] = /^\/rest\/v1\/(?:([^/]+)|rpc\/([^/]+))$/.exec(call.path) ?? []
    try {
      // The `await` in these returns matters: without it a rejected promise would leave the `try`
      // before the `catch` could translate the error.
      if (procedure) return await callProcedure(call, caller, procedure)
      const relation = catalogue.relations.get(name)
      if (!relation) throw refuse(404, 'PGRST205', `Could not find the table 'public.${name}' in the schema cache`)
      // The name from the address enters SQL only here, after the catalogue has confirmed it, and
      // quoted.
      const source = { name, text: `public.${quote(name)}`, columns: relation.columns }
      if (call.method === 'GET' || call.method === 'HEAD')
        return await read(call, caller, source, parseQuery(call.query), new StatementBuilder(catalogue, maxRows))
      return await write(call, caller, source, relation.primaryKey)
    } catch (error) {
      throw error instanceof DatabaseError ? refusalOf(error, caller) : error
    }
  }

  /** `before`: what the statement begins with, and whether that only reads. */
  async function read(
    call: Call,
    caller: Caller,
    source: Source,
    query: Query,
    builder: StatementBuilder,
    { before = '', readOnly = true } = {},
  ): Promise<Reply> {
    // The header counts only when the query has no limit of its own. `1-2` adds 1 to the offset
    // and sets the limit to 2; `5-` sets no limit.
    const [, first, last] = /^(\d+)-(\d*)$/.exec(String(call.headers.range ?? '')) ?? []
    if (first && query.limit === null) {
      query.offset += Number(first)
      // A reversed range such as `5-2` would give a negative limit, which Postgres refuses; it
      // becomes 0.
      if (last) query.limit = Math.max(0, Number(last) - Number(first) + 1)
    }
    // Applies whether or not a limit was asked for, so an answer never has more than `maxRows`
    // rows.
    query.limit = Math.min(query.limit ?? maxRows, maxRows)
    // All three kinds lead to the same exact count.
    const counted = /count=(exact|planned|estimated)/.test(String(call.headers.prefer ?? ''))
    const rows = builder.select(source, query)
    // Binds the values of the filters a second time, at positions of their own. Without a count
    // the total is null, which the header shows as a star.
    const total = counted ? builder.count(source, query) : 'null::bigint'
    // `json_agg` over no rows gives null, hence the `coalesce`. The body stays text from here to
    // the reply.
    const text = `${before} select coalesce(json_agg(r), '[]')::text as body, count(*)::int as length, (${total})::int as total from (${rows}) r`
    const [answer] = await run(caller, builder, text, readOnly)
    const { body, length, total: all } = answer as { body: string; length: number; total: number | null }
    // Both ends are inclusive: offset 1 with 2 rows gives `1-2`. An empty answer has no last row,
    // so it gets a star.
    const range = length ? `${query.offset}-${query.offset + length - 1}` : '*'
    // 206 needs a known total: 2 rows of 3 give 206, but without a count the same rows give 200.
    return {
      status: all !== null && length < all ? 206 : 200,
      headers: { 'Content-Type': 'application/json; charset=utf-8', 'Content-Range': `${range}/${all ?? '*'}` },
      body,
    }
  }

  async function write(call: Call, caller: Caller, source: Source, primaryKey: string[]): Promise<Reply> {
    const prefer = String(call.headers.prefer ?? '')
    const query = parseQuery(call.query)
    const builder = new StatementBuilder(catalogue, maxRows)
    const returned = prefer.includes('return=representation')
    // Devices send a hundred at a time: many thousands would hold up everybody else.
    const most = caller.role === 'service_role' ? Infinity : maxRows
    const change = changeOf(call, source, query, builder, prefer, primaryKey, most)
    // An empty list or a record without fields to change never reaches the database.
    if (!change) return returned ? json([]) : { status: 204 }

    // Keeps the table's name and columns, so that embedded relations still find its foreign keys
    // and errors name the table.
    const written: Source = { ...source, text: 'written' }
    // The filters have already chosen the rows to change. Applied again they could hide them:
    // after a change from theme `a` to `b`, the filter `theme_key=eq.a` would find nothing. Order,
    // columns and embedded relations still apply.
    const asked = { ...query, filters: [], limit: null, offset: 0 }
    const text = returned
      ? `with written as (${change} returning ${returning(source, asked)})
         select coalesce(json_agg(r), '[]')::text as body from (${builder.select(written, asked)}) r`
      : change
    const [answer] = await run(caller, builder, text)
    const created = call.method === 'POST'
    if (!returned) return { status: created ? 201 : 204 }
    const headers = { 'Content-Type': 'application/json; charset=utf-8' }
    return { status: created ? 201 : 200, headers, body: answer!.body as string }
  }

  /** Only the columns that the answer needs: others may be closed to the caller. */
  function returning(source: Source, query: Query): string {
    const wanted = new Set([...query.columns.map(({ column }) => column), ...query.order.map(({ column }) => column)])
    // An embedded relation is joined on key columns, which must be returned even when the answer
    // doesn't show them. Foreign keys in both directions count, since the source may be on either
    // side.
    for (const { from, to, fromColumns, toColumns } of query.embeds.length ? catalogue.foreignKeys : []) {
      if (from === source.name) for (const column of fromColumns) wanted.add(column)
      if (to === source.name) for (const column of toColumns) wanted.add(column)
    }
    if (wanted.has('*')) return 't.*'
    // Unknown names are left out here; the `select` built next refuses them with 42703.
    const known = [...wanted].filter(column => source.columns.has(column))
    return known.map(column => `t.${quote(column)}`).join(', ')
  }

  // Gives the text of the change and binds its values in `builder`, or gives null when there is
  // nothing to write. Names of fields are checked against the columns before they are quoted into
  // the statement.
  function changeOf(
    call: Call,
    source: Source,
    query: Query,
    builder: StatementBuilder,
    prefer: string,
    primaryKey: string[],
    most: number,
  ) {
    const target = source.text
    // A function, so that only DELETE and PATCH demand a filter. The alias `t` must match the one
    // their statements give the target.
    const filtered = () => {
      if (query.filters.length === 0)
        throw refuse(400, '21000', `${call.method === 'DELETE' ? 'DELETE' : 'UPDATE'} requires a WHERE clause`)
      return builder.where(source, query.filters, 't')
    }
    if (call.method === 'DELETE') return `delete from ${target} t ${filtered()}`
    if (call.method !== 'POST' && call.method !== 'PATCH') throw refuse(405, 'PGRST117', `Unsupported HTTP method: ${call.method}`)

    const body = readJson(call)
    const rows = Array.isArray(body) ? body : [body]
    // Checked before the loops over the rows, so that an oversized list costs no more work.
    if (rows.length > most) throw refuse(413, 'PGRST102', `A request may write ${most} rows`)
    if (!rows.every(row => typeof row === 'object' && row !== null && !Array.isArray(row))) {
      throw refuse(400, 'PGRST102', 'The body must be a record or a list of records')
    }
    const names = Object.keys(rows[0] ?? {})
    // The same number of fields plus each name of the first row means the same set; their order
    // may differ. The insert needs this because it has a single column list for all rows.
    if (!rows.every(row => Object.keys(row).length === names.length && names.every(name => name in row))) {
      throw refuse(400, 'PGRST102', 'All object keys must match')
    }
    for (const name of names) {
      if (!source.columns.has(name)) {
        throw refuse(400, 'PGRST204', `Could not find the '${name}' column of '${source.name}' in the schema cache`)
      }
    }
    const columns = names.map(quote)
    if (call.method === 'PATCH') {
      if (Array.isArray(body)) throw refuse(400, 'PGRST102', 'The body must be a record')
      if (names.length === 0) return null
      const set = columns.map(name => `${name} = v.${name}`).join(', ')
      // `json_populate_record` converts the fields to the types of the table's own columns. A body
      // `{"theme_key":"a"}` becomes one bound JSON value and `set "theme_key" = v."theme_key"`.
      return `update ${target} t set ${set} from json_populate_record(null::${target}, ${builder.bind(JSON.stringify(body), 'json')}) v ${filtered()}`
    }
    if (rows.length === 0) return null
    if (names.length === 0) return `insert into ${target} as t default values`
    const given = columns.map(name => `v.${name}`).join(', ')
    const values = `json_populate_recordset(null::${target}, ${builder.bind(JSON.stringify(rows), 'json')}) v`
    // Only the fields sent are listed. The populated record has null for the rest, and naming
    // those columns would put null where the table's default belongs.
    return `insert into ${target} as t (${columns.join(', ')}) select ${given} from ${values} ${onConflict(call, source, names, prefer, primaryKey)}`
  }

  function onConflict(call: Call, source: Source, names: string[], prefer: string, primaryKey: string[]): string {
    const [, resolution] = /resolution=(merge|ignore)-duplicates/.exec(prefer) ?? []
    // With no clause a duplicate key fails with 23505, which becomes a 409.
    if (!resolution) return ''
    const key = call.query.get('on_conflict')?.split(',') ?? primaryKey
    for (const name of key) if (!source.columns.has(name)) throw refuse(400, '42703', `column "${name}" does not exist`)
    // `excluded` is the row that could not be inserted. Columns that were not sent don't appear
    // here, so they keep their stored values.
    const changed = names.map(name => `${quote(name)} = excluded.${quote(name)}`).join(', ')
    return `on conflict (${key.map(quote).join(', ')}) do ${resolution === 'ignore' ? 'nothing' : `update set ${changed}`}`
  }

  async function callProcedure(call: Call, caller: Caller, name: string): Promise<Reply> {
    // May be undefined; the check on the parameters below refuses that too, with the same 404.
    const procedure = catalogue.procedures.get(name)
    const inQuery = call.method === 'GET' || call.method === 'HEAD'
    if (!inQuery && call.method !== 'POST') throw refuse(405, 'PGRST101', 'Only GET, HEAD and POST are allowed on a procedure')
    const body = inQuery ? {} : (readJson(call) ?? {})
    if (typeof body !== 'object' || body === null || Array.isArray(body)) throw refuse(400, 'PGRST102', 'The body must be a record')
    const isParameter = (parameter: string) => procedure?.parameters.has(parameter) ?? false
    // In an address, keys that are no parameters are left for `parseQuery`, as filters on the
    // answer. In a body each key has to be a parameter, or the call is refused.
    const given = inQuery ? Object.fromEntries([...call.query].filter(([key]) => isParameter(key))) : (body as Record<string, unknown>)
    const names = Object.keys(given)
    if (!procedure || !names.every(isParameter) || !requiredParameters(procedure).every(parameter => parameter in given)) {
      const list = (inQuery ? [...call.query.keys()].filter(key => !['select', 'order', 'limit', 'offset'].includes(key)) : names).join(
        ', ',
      )
      throw refuse(404, 'PGRST202', `Could not find the function public.${name}${list && `(${list})`} in the schema cache`)
    }

    const builder = new StatementBuilder(catalogue, maxRows)
    const type = (parameter: string) => procedure.parameters.get(parameter)!
    // In an address a list is written as Postgres writes it; a body is JSON, whose lists the record conversion understands.
    const passed = inQuery
      ? names.map(parameter => `${quote(parameter)} => ${builder.bind(String(given[parameter]), type(parameter))}`)
      : names.map(parameter => `${quote(parameter)} => a.${quote(parameter)}`)
    // The whole body is one bound JSON value, unpacked into a row `a` with the types from the
    // catalogue. With `{"p_limit":9}` the call reads `"p_limit" => a."p_limit"`. A column list
    // can't be empty, so without parameters there is no record.
    const record =
      names.length && !inQuery
        ? `json_to_record(${builder.bind(JSON.stringify(given), 'json')}) a (${names.map(parameter => `${quote(parameter)} ${type(parameter)}`).join(', ')}), `
        : ''
    // Parameters are passed by name, so their order in the request doesn't matter. `lateral`
    // before the call lets it refer to `a`.
    const invoked = `public.${quote(name)}(${passed.join(', ')})`

    // Rows with known columns go through `read`, which treats them like a table's.
    if (procedure.returnsSet && procedure.columns) {
      const query = parseQuery(call.query, inQuery ? new Set(names) : undefined)
      // Called once, however often its rows are looked at.
      const before = `with called as materialized (select f.* from ${record}lateral ${invoked} f)`
      const called = { name, text: 'called', columns: procedure.columns }
      return read(call, caller, called, query, builder, { before, readOnly: inQuery || procedure.readOnly })
    }
    // A set without columns becomes one JSON list, `[]` when empty; a single value is converted as
    // it is.
    const value = procedure.returnsNothing ? 'null' : procedure.returnsSet ? `coalesce(json_agg(f), '[]')` : 'to_json(f)'
    const text = `select ${value}::text as body from ${record}lateral ${invoked} f`
    const [answer] = await run(caller, builder, text, inQuery || procedure.readOnly, procedure.limit)
    if (procedure.returnsNothing) return { status: 204 }
    const found = answer?.body as string | null | undefined
    // An SQL null arrives as null rather than as text, and the reply must still be valid JSON.
    return { status: 200, headers: { 'Content-Type': 'application/json; charset=utf-8' }, body: found ?? 'null' }
  }
}

/**
 * Postgres allows defaults only on the last input parameters, so the required ones come first:
 * with 3 parameters and 1 optional, the first 2. This relies on the map keeping the declared
 * order.
 */
const requiredParameters = ({ parameters, optional }: Procedure) => [...parameters.keys()].slice(0, parameters.size - optional)

/**
 * The first match wins, and a code that matches nothing becomes 400, as 22P02 does for a value of
 * the wrong type. Some patterns name whole codes, others only the class at the start.
 */
const STATUS: [code: RegExp, status: number][] = [
  [/^(23503|23505)$/, 409],
  [/^25006$/, 405],
  [/^(42883|42P01)$/, 404],
  [/^(08|53)/, 503],
  [/^(0L|0P|28)/, 403],
  [/^(09|2D|38|39|3B|40|54|55|57|58|F0|HV|XX|42P17)/, 500],
]

/** What the hosted service answers when Postgres refuses. */
export function refusalOf({ code, message, detail, hint }: DatabaseError, { role }: Caller): Refusal {
  // A function can choose the status itself: an error with code `PT402` is answered with 402.
  const own = /^PT(\d{3})$/.exec(code)?.[1]
  // A missing right means 401 for a guest, who could still sign in, and 403 for other roles.
  const status = own
    ? Number(own)
    : code === '42501'
      ? role === 'anon'
        ? 401
        : 403
      : (STATUS.find(([pattern]) => pattern.test(code))?.[1] ?? 400)
  return new Refusal(status, { code, message, details: detail, hint })
}
