/*
 * Answers the account requests of a backend by turning each into SQL on the `auth` tables and a
 * JSON reply or a thrown `Refusal`. Signing up without confirmation and signing in both lead to a
 * new session, and refreshing continues an existing one; these three end in the same token answer.
 * Requests about an existing account first pass through `session`, which looks the token's user
 * and session up in the database. The database holds the state: between requests the code itself
 * keeps only the settings and the signing key it was created with.
 */
import { randomUUID } from 'node:crypto'
import { type Database, DatabaseError, type Statement } from './database/database.ts'
import { type Call, json, Refusal, type Reply, readJson } from './http.ts'
import type { Settings } from './settings.ts'
import { type Claims, digest, hashPassword, passwordMatches, randomToken, signToken } from './tokens.ts'

const TOKEN_SECONDS = 3600
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/
/** The hosted service's hash reads no further. */
const MAX_PASSWORD_BYTES = 72

/**
 * A row of `auth.users` as the queries return it. While `email_confirmed_at` is null, the right
 * password still opens no session.
 */
interface User {
  id: string
  email: string
  encrypted_password: string | null
  raw_user_meta_data: object
  raw_app_meta_data: object
  email_confirmed_at: Date | null
  last_sign_in_at: Date | null
  created_at: Date
  updated_at: Date
}

export interface Keys {
  tokenKey: string
  publishableKey: string
  serviceKey: string
}

const refuse = (status: number, error_code: string, msg: string) => new Refusal(status, { code: status, error_code, msg })
/** Where every other service answers with 401. */
export const badToken = () => refuse(403, 'bad_jwt', 'invalid JWT: unable to parse or verify signature')

/** Accounts, sessions and their tokens, below `/auth/v1`. A `passing` system keeps nothing. */
export function createAuth(db: Database, { tokenKey }: Keys, settings: Settings, passing: boolean) {
  // Runs one statement as a transaction of its own and gives its first row, or undefined if there
  // is none. `Row` is only asserted, so the query has to select what the caller names.
  const one = async <Row>(text: string, ...values: unknown[]) => (await db.transaction([{ text, values }]))[0]![0] as Row | undefined

  return async function auth(call: Call, claims: Claims | null): Promise<Reply> {
    const path = call.path.slice('/auth/v1'.length)
    if (call.method === 'POST' && path === '/signup') return signUp(call)
    if (call.method === 'POST' && path === '/token') {
      const grant = call.query.get('grant_type')
      if (grant === 'password') return signIn(call)
      if (grant === 'refresh_token') return refresh(call)
      throw refuse(400, 'validation_failed', 'Unsupported grant type')
    }
    if (path === '/logout' && call.method === 'POST') return signOut(call, await session(claims))
    if (path === '/user' && call.method === 'GET') return json(userRecord((await session(claims)).user))
    if (path === '/user' && call.method === 'PUT') return change(call, await session(claims))
    throw new Refusal(404, { code: 404, msg: 'Not found' })
  }

  async function signUp(call: Call) {
    const { email, password, data } = fields(call)
    const text = addressOf(email)
    // `newPassword` throws before the costly hash begins. The hash is made before the address is
    // looked up, so a known address costs this work too.
    const hash = await hashPassword(newPassword(password), passing)
    const values = [text, hash, JSON.stringify(typeof data === 'object' && data ? data : {})]
    // The `case` has no `else`, so `add(false)` leaves `email_confirmed_at` null.
    const add = async (confirmed: boolean) =>
      (await one<User>(
        `insert into auth.users (email, encrypted_password, raw_user_meta_data, raw_app_meta_data, email_confirmed_at)
         values ($1, $2, $3::text::jsonb, '{"provider": "email", "providers": ["email"]}', case when $4 then now() end) returning *`,
        ...values,
        confirmed,
      ))!
    if (!settings.confirmations)
      return json(await openSession(await taken('user_already_exists', 'User already registered', () => add(true))))
    const known = await one<User>('select * from auth.users where email = $1', text)
    // An address still waiting for confirmation gets its existing record back, and nothing is
    // written. Only an unknown one is inserted.
    if (!known?.email_confirmed_at) return json(userRecord(known ?? (await add(false))))
    // Nobody learns from the status who has an account.
    return json({ ...userRecord({ ...known, id: randomUUID(), email_confirmed_at: null }), identities: [] })
  }

  async function signIn(call: Call) {
    const { email, password } = fields(call)
    // Addresses are stored in lower case by `addressOf`, so the search has to use the same form.
    const text = typeof email === 'string' ? email.toLowerCase() : ''
    // Since the hash reads only 72 bytes, a longer password could match by its beginning alone.
    // `newPassword` accepts none that long, so it isn't compared.
    const given = typeof password === 'string' && isShort(password) ? password : ''
    const user = await one<User>('select * from auth.users where email = $1', text)
    // The comparison comes before `!user`, so that an unknown address goes through it as well.
    // Both failures give the same answer.
    if (!(await passwordMatches(given, user?.encrypted_password)) || !user) {
      throw refuse(400, 'invalid_credentials', 'Invalid login credentials')
    }
    if (!user.email_confirmed_at) throw refuse(400, 'email_not_confirmed', 'Email not confirmed')
    return json(await openSession(user))
  }

  // The session, its refresh token and the sign-in time are written together or not at all. Only
  // the digest of the token is stored: the token itself exists just in the answer, and can't be
  // read back later.
  async function openSession(user: User) {
    const id = randomUUID()
    const token = randomToken()
    await db.transaction([
      { text: 'insert into auth.sessions (id, user_id) values ($1, $2)', values: [id, user.id] },
      { text: 'insert into auth.refresh_tokens (digest, session_id) values ($1, $2)', values: [digest(token), id] },
      { text: 'update auth.users set last_sign_in_at = now() where id = $1', values: [user.id] },
    ])
    return tokenAnswer(user, id, token)
  }

  async function refresh(call: Call) {
    const { refresh_token } = fields(call)
    const token = randomToken()
    // The database gets the digests of the old token and of its successor in one call, and its
    // `outcome` decides. The new token leaves here only after `ok`.
    const values = [digest(String(refresh_token ?? '')), digest(token)]
    const found = await one<{ outcome: string; user_id: string; session_id: string }>(
      'select * from auth.rotate_refresh_token($1, $2)',
      ...values,
    )
    if (found?.outcome === 'reused') throw refuse(400, 'refresh_token_already_used', 'Invalid Refresh Token: Already Used')
    if (found?.outcome !== 'ok') throw refuse(400, 'refresh_token_not_found', 'Invalid Refresh Token: Refresh Token Not Found')
    // Read anew, so that the next access token carries the current address and metadata.
    const user = await one<User>('select * from auth.users where id = $1', found.user_id)
    return json(tokenAnswer(user!, found.session_id, token))
  }

  function tokenAnswer(user: User, session_id: string, refresh_token: string) {
    // JWT times are whole seconds, not milliseconds: issued at 1000, a token expires at 4600.
    const now = Math.floor(Date.now() / 1000)
    const exp = now + TOKEN_SECONDS
    const { id: sub, email, raw_user_meta_data: user_metadata, raw_app_meta_data: app_metadata } = user
    const claims = { sub, aud: 'authenticated', role: 'authenticated', email, session_id, iat: now, exp, user_metadata, app_metadata }
    return {
      access_token: signToken(claims, tokenKey),
      token_type: 'bearer',
      expires_in: TOKEN_SECONDS,
      expires_at: exp,
      refresh_token,
      user: userRecord(user),
    }
  }

  /** The user of a token whose session still exists. */
  async function session(claims: Claims | null) {
    // Callers with only the publishable or the service key arrive with null claims and end here.
    if (!claims?.sub) throw badToken()
    // A signature stays valid until the token expires, so signing out takes effect through this
    // lookup. No row means that the user is gone; a row with `in_session` false means that only
    // the session is.
    const user = await one<User & { in_session: boolean }>(
      'select u.*, exists (select from auth.sessions s where s.user_id = u.id and s.id = $2) as in_session from auth.users u where u.id = $1',
      claims.sub,
      claims.session_id,
    )
    if (!user) throw refuse(403, 'user_not_found', 'User from sub claim in JWT does not exist')
    if (!user.in_session) throw refuse(403, 'session_not_found', 'Session from session_id claim in JWT does not exist')
    return { user, id: claims.session_id }
  }

  async function signOut({ query }: Call, { user, id }: { user: User; id: string }) {
    const scope = query.get('scope') ?? 'global'
    // The scope only picks one of three fixed conditions and never enters the SQL itself. Any
    // other value ends all sessions, like `global`. That third condition is true for every row,
    // but it must mention `$2`, because Postgres refuses a value that the statement has no place
    // for.
    const which = scope === 'local' ? 'id = $2' : scope === 'others' ? 'id <> $2' : '$2::uuid is not null'
    await one(`delete from auth.sessions where user_id = $1 and ${which}`, user.id, id)
    return { status: 204 }
  }

  /** A new password ends the account's other sessions; a new address holds at once, for no mail is sent here. */
  async function change(call: Call, { user, id }: { user: User; id: string }) {
    const { password, email, data } = fields(call)
    // Collected first and run as one transaction: if the new address is taken, the new password
    // isn't kept either.
    const changes: Statement[] = []
    if (password !== undefined) {
      const text = newPassword(password)
      if (await passwordMatches(text, user.encrypted_password)) {
        throw refuse(422, 'same_password', 'New password should be different from the old password.')
      }
      changes.push({
        text: 'update auth.users set encrypted_password = $2 where id = $1',
        values: [user.id, await hashPassword(text, passing)],
      })
      changes.push({ text: 'delete from auth.sessions where user_id = $1 and id <> $2', values: [user.id, id] })
    }
    if (email !== undefined) changes.push({ text: 'update auth.users set email = $2 where id = $1', values: [user.id, addressOf(email)] })
    if (typeof data === 'object' && data) {
      // `||` merges the top level only: `{"a":1,"b":2}` with `{"b":3}` becomes `{"a":1,"b":3}`. A
      // key sent as null stays, with the value null.
      const text = 'update auth.users set raw_user_meta_data = raw_user_meta_data || $2::text::jsonb where id = $1'
      changes.push({ text, values: [user.id, JSON.stringify(data)] })
    }
    // Must stay last: it sees what the statements before it changed, and its row becomes the
    // answer. It also gives a row when the request changes nothing else.
    changes.push({ text: 'update auth.users set updated_at = now() where id = $1 returning *', values: [user.id] })
    const results = await taken('email_exists', 'A user with this email address has already been registered', () => db.transaction(changes))
    return json(userRecord(results.at(-1)![0] as unknown as User))
  }

  function newPassword(password: unknown): string {
    const shortest = settings.minimumPasswordLength
    if (typeof password !== 'string' || password.length < shortest) {
      throw refuse(422, 'weak_password', `Password should be at least ${shortest} characters.`)
    }
    // The minimum counts UTF-16 units, this limit UTF-8 bytes: 40 times `é` has length 40 but
    // takes 80 bytes, and is refused.
    if (!isShort(password)) throw refuse(400, 'validation_failed', `Password cannot be longer than ${MAX_PASSWORD_BYTES} characters`)
    return password
  }
}

const isShort = (password: string) => Buffer.byteLength(password) <= MAX_PASSWORD_BYTES

/**
 * Names each column it passes on, so that `encrypted_password` and the extra `in_session` stay out
 * of replies.
 */
function userRecord(user: User) {
  return {
    id: user.id,
    aud: 'authenticated',
    role: 'authenticated',
    email: user.email,
    email_confirmed_at: user.email_confirmed_at,
    last_sign_in_at: user.last_sign_in_at,
    app_metadata: user.raw_app_meta_data,
    user_metadata: user.raw_user_meta_data,
    identities: [{ id: user.id, user_id: user.id, provider: 'email' }],
    created_at: user.created_at,
    updated_at: user.updated_at,
  }
}

/**
 * Null and arrays are refused, but the values remain unknown: each caller has to check the types
 * of those it uses.
 */
function fields(call: Call): Record<string, unknown> {
  const body = readJson(call)
  if (typeof body !== 'object' || !body || Array.isArray(body)) throw refuse(400, 'bad_json', 'Could not read the request as a JSON record')
  return body as Record<string, unknown>
}

function addressOf(email: unknown): string {
  const text = typeof email === 'string' ? email.toLowerCase() : ''
  if (text.length > 255 || !EMAIL.test(text)) {
    throw refuse(400, 'validation_failed', 'Unable to validate email address: invalid format')
  }
  return text
}

/** Gives an address that somebody else has its own refusal. */
async function taken<T>(code: string, message: string, write: () => Promise<T>): Promise<T> {
  try {
    // Without `await` the rejection would pass by the `catch` below.
    return await write()
  } catch (error) {
    // 23505 is the Postgres code for a unique violation. Other errors go on unchanged.
    if (error instanceof DatabaseError && error.code === '23505') throw refuse(422, code, message)
    throw error
  }
}
