import { AppError, incompleteAnswerError, isLost, sessionChangedError } from './errors.ts'
import { type AuthUser, type CallOptions, Session, type SessionIdentity } from './session.ts'

/** An open sync run: nothing is written for it once it has ended. */
export interface LearningSyncScope {
  readonly learningSync: true
}

export interface WriteOptions extends CallOptions {
  syncScope?: LearningSyncScope
}

export interface RestOptions extends CallOptions {
  method?: 'GET' | 'POST' | 'PATCH' | 'DELETE'
  body?: unknown
  prefer?: string
  headers?: Record<string, string>
}

export interface PagedOptions extends RestOptions {
  /** About how many rows there are: their pages come together. */
  expected?: number
}

const BATCH = 100
const PAGES_AT_ONCE = 8

export const MERGE = 'resolution=merge-duplicates,return=minimal'
export const MERGE_AND_TELL = 'resolution=merge-duplicates,return=representation'
export const KEEP_FIRST = 'resolution=ignore-duplicates,return=minimal'

type Value = string | number | boolean | Date | readonly string[]

/** A path of the REST layer. Every value in it is encoded; a list is joined by commas. */
export function at(parts: TemplateStringsArray, ...values: Value[]) {
  const written = (value: Value): string =>
    value instanceof Date
      ? encodeURIComponent(value.toISOString())
      : typeof value === 'object'
        ? value.map(encodeURIComponent).join(',')
        : encodeURIComponent(value)
  return parts.reduce((path, part, i) => path + written(values[i - 1]) + part)
}

/** The beginning of a read: the columns named, or those of the example row. */
export const select = (table: string, columns: readonly string[] | object) =>
  at`${table}?select=${Array.isArray(columns) ? columns : Object.keys(columns)}`

/** The ids as texts, each once, without empty ones. */
export const distinct = (ids: Iterable<unknown>) => [...new Set(Array.from(ids, id => String(id ?? '')))].filter(Boolean)

/** Reads 100 ids at a time, which keeps the addresses short. */
export async function inBatches<T, R>(list: readonly T[], read: (batch: T[]) => Promise<R[]>): Promise<R[]> {
  const rows: R[] = []
  for (let from = 0; from < list.length; from += BATCH) rows.push(...(await read(list.slice(from, from + BATCH))))
  return rows
}

/**
 * Asks again at once when a bad line has lost the request or its answer: whoever needs several would hardly ever get them all. For reads,
 * and for writes that do no harm when they come twice.
 */
export async function insist<T>(ask: () => Promise<T>, attempts = 3): Promise<T> {
  try {
    return await ask()
  } catch (error) {
    if (!isLost(error) || attempts === 1) throw error
    return insist(ask, attempts - 1)
  }
}

/** Pages that are sure to be there: on a slow line each would wait for the one before it. */
export async function readPages<Page>(offsets: readonly number[], read: (offset: number) => Promise<Page>): Promise<Page[]> {
  const pages: Page[] = []
  for (let from = 0; from < offsets.length; from += PAGES_AT_ONCE) {
    pages.push(...(await Promise.all(offsets.slice(from, from + PAGES_AT_ONCE).map(offset => read(offset)))))
  }
  return pages
}

/** The fields that the table has, as far as the row holds them. */
export const known = (columns: readonly string[], row: object) =>
  Object.fromEntries(Object.entries(row).filter(([name]) => columns.includes(name)))

/** Every column of the example row: the backend takes a list only when all its rows have the same fields. */
export const complete = <Row extends object>(example: Row, row: object) =>
  Object.fromEntries(Object.entries(example).map(([name, empty]) => [name, (row as Record<string, unknown>)[name] ?? empty]))

/** Tables and procedures. */
export class CloudClient extends Session {
  #scopes = new Map<LearningSyncScope, SessionIdentity>()

  override saveSession(...session: Parameters<Session['saveSession']>) {
    this.#scopes = new Map()
    super.saveSession(...session)
  }

  async rest<T>(path: string, { sessionIdentity, prefer, headers, body, method, signal }: RestOptions = {}): Promise<T> {
    const identity = sessionIdentity ?? this.sessionIdentity()
    if (!(await this.ensureSession(identity))) throw new AppError('Not signed in')
    const options = {
      method: method ?? 'GET',
      headers: { ...headers, ...(prefer && { Prefer: prefer }) },
      body: body === undefined || body === null ? undefined : JSON.stringify(body),
      signal,
    }
    return this.withSessionRetry(() => this.request<T>(`/rest/v1/${path}`, options), identity)
  }

  /** All rows of a query, which says in its order what comes next. All pages belong to one account. */
  async pagedRest<Row>(path: string, pageSize = 1000, { expected = 0, ...options }: PagedOptions = {}): Promise<Row[]> {
    const sessionIdentity = options.sessionIdentity ?? this.sessionIdentity()
    const read = async (offset: number) => {
      const page = `${path}${path.includes('?') ? '&' : '?'}limit=${pageSize}&offset=${offset}`
      const answer = await insist(() => this.rest<Row[]>(page, { ...options, sessionIdentity }))
      // What was read so far would pass for everything.
      if (!Array.isArray(answer)) throw incompleteAnswerError()
      return answer
    }
    const rows: Row[] = []
    let offsets = Array.from({ length: Math.floor(expected / pageSize) + 1 }, (_, page) => page * pageSize)
    for (;;) {
      for (const page of await readPages(offsets, read)) {
        rows.push(...page)
        if (page.length < pageSize) return rows
      }
      offsets = [rows.length]
    }
  }

  /** Calls a procedure with its named parameters. */
  rpc<T>(name: string, parameters: object = {}, options: CallOptions = {}): Promise<T> {
    return this.rest<T>(`rpc/${name}`, { ...options, method: 'POST', body: parameters })
  }

  // Writes of learning data

  beginLearningSync(identity = this.sessionIdentity()): LearningSyncScope {
    this.assertSessionIdentity(identity)
    const scope: LearningSyncScope = Object.freeze({ learningSync: true })
    this.#scopes.set(scope, identity)
    return scope
  }

  endLearningSync(scope?: LearningSyncScope | null) {
    if (scope) this.#scopes.delete(scope)
  }

  /** Whose rows a write makes, as the server sees it. No user: signed out, nothing to write. */
  async learningWriteContext({ syncScope, sessionIdentity }: WriteOptions = {}): Promise<{
    user: Pick<AuthUser, 'id'> | null
    identity: SessionIdentity
  }> {
    if (!syncScope) {
      const identity = sessionIdentity ?? this.sessionIdentity()
      const user = await insist(() => this.getUser(identity))
      this.assertSessionIdentity(identity)
      return { user, identity }
    }
    const identity = this.#scopes.get(syncScope)
    if (!identity) throw sessionChangedError()
    try {
      const user = await this.getUser(identity)
      // The run may have ended meanwhile, or the session with all runs.
      if (!this.#scopes.has(syncScope) || user?.id !== identity.userId) throw sessionChangedError()
      return { user, identity }
    } catch (error) {
      this.endLearningSync(syncScope)
      throw error
    }
  }
}
