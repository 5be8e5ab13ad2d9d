/*
 * Tests accounts, sessions and tokens at three levels: over HTTP against the running backend, on
 * the token functions alone, and on `createAuth` and the database functions with a database opened
 * just for that. The HTTP tests use `raw`, which returns a refusal with its status instead of
 * throwing, and each makes accounts of its own. The separate database lets one test demand
 * confirmed addresses and another shift the times of tokens without touching the shared backend.
 */
import { readFile } from 'node:fs/promises'
import { afterAll, beforeAll, describe, expect, inject, test } from 'vitest'
import { ask, makeAccount } from '../tests/support/accounts.ts'
import { createAuth } from './auth.ts'
import { type Data, openData } from './database/data.ts'
import { ROOT } from './server.ts'
import { readSettings } from './settings.ts'
import { digest, hashPassword, readToken, signToken } from './tokens.ts'

async function raw(path: string, token: string | null, body?: object, method = body ? 'POST' : 'GET') {
  const headers = {
    apikey: inject('publishableKey'),
    'Content-Type': 'application/json',
    ...(token && { Authorization: `Bearer ${token}` }),
  }
  const answer = await fetch(inject('backendUrl') + path, { method, headers, body: body && JSON.stringify(body) })
  // Read as text first, because an answer such as the 204 of a logout has no body and would break
  // JSON parsing.
  const text = await answer.text()
  return { status: answer.status, body: text ? JSON.parse(text) : null }
}
const signIn = (email: string, password: string) => raw('/auth/v1/token?grant_type=password', null, { email, password })
const refresh = (refresh_token: string) => raw('/auth/v1/token?grant_type=refresh_token', null, { refresh_token })

test('signing up, in and out', async () => {
  const { email, password, id, session } = await makeAccount('user', { displayName: '小雨' })
  expect(await ask('service', `/rest/v1/profiles?id=eq.${id}&select=email,display_name,role`)).toEqual([
    { email, display_name: '小雨', role: 'user' },
  ])
  const { status, body } = await signIn(email.toUpperCase(), password)
  expect({ status, id: body.user.id }).toEqual({ status: 200, id })
  // A precision of -2 allows a difference of less than 50 seconds from the full hour.
  expect(body.expires_at - Date.now() / 1000).toBeCloseTo(3600, -2)
  expect((await raw('/auth/v1/user', body.access_token)).body).toMatchObject({ id, email })

  // The local scope ends this session only. Its access token hasn't expired but is refused because
  // the session is gone, its refresh token fails too, and the session from signing up goes on.
  expect((await raw('/auth/v1/logout?scope=local', body.access_token, {})).status).toBe(204)
  expect(await raw('/auth/v1/user', body.access_token)).toEqual({
    status: 403,
    body: { code: 403, error_code: 'session_not_found', msg: 'Session from session_id claim in JWT does not exist' },
  })
  expect((await refresh(body.refresh_token)).status).toBe(400)
  expect((await raw('/auth/v1/user', session.access_token)).status).toBe(200)
})

// A wrong password and an unknown account get the same status and message, so the answer doesn't
// tell which addresses have accounts. The limit of 72 counts bytes: 25 characters of three bytes
// each make 75. A space beside the address is refused, not trimmed.
test.each([
  ['a wrong password', 400, 'Invalid login credentials', (email: string) => signIn(email, 'wrong-password')],
  ['no account', 400, 'Invalid login credentials', () => signIn('nobody@example.com', 'wrong-password')],
  ['an address in use', 422, 'User already registered', (email: string) => raw('/auth/v1/signup', null, { email, password: '123456' })],
  [
    'a bad address',
    400,
    'Unable to validate email address: invalid format',
    () => raw('/auth/v1/signup', null, { email: 'x', password: '123456' }),
  ],
  [
    'a short password',
    422,
    'Password should be at least 6 characters.',
    () => raw('/auth/v1/signup', null, { email: 'a@b.cd', password: '12345' }),
  ],
  [
    'a password of more than 72 bytes',
    400,
    'Password cannot be longer than 72 characters',
    () => raw('/auth/v1/signup', null, { email: 'a@b.cd', password: '密'.repeat(25) }),
  ],
  [
    'a space beside the address',
    400,
    'Unable to validate email address: invalid format',
    () => raw('/auth/v1/signup', null, { email: ' a@b.cd', password: '123456' }),
  ],
  ['an unknown refresh token', 400, 'Invalid Refresh Token: Refresh Token Not Found', () => refresh('nothing')],
  ['no token', 403, expect.stringContaining('invalid JWT'), () => raw('/auth/v1/user', null)],
])('%s is refused', async (_what, status, msg, request) => {
  const { email } = await makeAccount()
  expect(await request(email)).toMatchObject({ status, body: { msg } })
})

test('a new password ends the other sessions; a new address holds at once', async () => {
  const { id, email, password, session } = await makeAccount()
  const other = (await signIn(email, password)).body
  const rival = await makeAccount()
  const change = (body: object) => raw('/auth/v1/user', session.access_token, body, 'PUT')
  // The session that changes the password stays open and makes the further changes below; the
  // other one is ended.
  expect(await change({ password: 'another one' })).toMatchObject({ status: 200, body: { id } })
  expect((await raw('/auth/v1/user', other.access_token)).status).toBe(403)
  expect(await change({ email: rival.email })).toMatchObject({ status: 422, body: { msg: expect.stringContaining('already') } })
  expect(await change({ email: `New.${email}` })).toMatchObject({ status: 200, body: { email: `new.${email}` } })
  expect((await signIn(`new.${email}`, 'another one')).status).toBe(200)
  expect(await ask('service', `/rest/v1/profiles?id=eq.${id}&select=email`)).toEqual([{ email: `new.${email}` }])
})

test('tokens: only our own, unchanged and in time', () => {
  const claims = { sub: 'a', role: 'authenticated', session_id: 's', exp: 100 }
  const token = signToken(claims, 'key')
  // `exp` is in seconds and the clock in milliseconds: 99,999 is still in time, while 100,000 is
  // exactly 100 seconds and already too late.
  expect(readToken(token, 'key', 99_999)).toEqual(claims)
  expect(() => readToken(token, 'key', 100_000)).toThrow(
    expect.objectContaining({ status: 401, body: expect.objectContaining({ msg: 'JWT expired' }) }),
  )
  const [header, , signature] = token.split('.')
  const unsigned = Buffer.from('{"alg":"none"}').toString('base64url')
  const admin = Buffer.from(JSON.stringify({ ...claims, role: 'service_role' })).toString('base64url')
  // Signed with another key, given a new role under the old signature, marked as needing no
  // signature, and two that are no tokens at all. The clock stands at 0, so none of them is
  // refused for its age.
  for (const forged of [signToken(claims, 'other'), `${header}.${admin}.${signature}`, `${unsigned}.${admin}.`, 'x', '..']) {
    expect(() => readToken(forged, 'key', 0)).toThrow(expect.objectContaining({ status: 401 }))
  }
})

describe('with a database of its own', () => {
  let data: Data
  beforeAll(async () => {
    data = await openData(null, `${ROOT}/supabase`)
  })
  afterAll(() => data.close())

  test('where addresses are confirmed by mail, nobody is signed in before, and nobody learns who has an account', async () => {
    const auth = createAuth(data.db, data.keys, { ...readSettings(`${ROOT}/supabase`), confirmations: true }, true)
    // Calls the handler without HTTP, with the same address and password each time. A refusal is
    // thrown here, unlike with `raw`.
    const ask = async (path: string) => {
      const body = Buffer.from(JSON.stringify({ email: 'ann@example.com', password: 'secret' }))
      const call = {
        method: 'POST',
        url: path,
        path: `/auth/v1${path.split('?')[0]}`,
        query: new URLSearchParams(path.split('?')[1]),
        headers: {},
        body,
      }
      return JSON.parse(String((await auth(call, null)).body))
    }
    const signUp = () => ask('/signup')
    const first = await signUp()
    expect(first).toMatchObject({ email: 'ann@example.com', identities: [{ provider: 'email' }] })
    expect(first).not.toHaveProperty('access_token')
    await expect(ask('/token?grant_type=password')).rejects.toMatchObject({ body: { msg: 'Email not confirmed' } })
    expect((await signUp()).id).toBe(first.id)
    await data.db.script(`update auth.users set email_confirmed_at = now() where email = 'ann@example.com'`)
    const again = await signUp()
    // For a confirmed address the answer still looks like a sign-up, but the identities are empty
    // and the id is not that of the account. Before confirmation, a repeated sign-up gave the same
    // id.
    expect(again).toMatchObject({ email: 'ann@example.com', identities: [] })
    expect(again.id).not.toBe(first.id)
    expect(await ask('/token?grant_type=password')).toHaveProperty('access_token')
  })

  test('a refresh token serves once, unless the answer was lost or two tabs ask together', async () => {
    const { db } = data
    const run = async (text: string, ...values: unknown[]) => (await db.transaction([{ text, values }]))[0]!
    await run(
      `with u as (insert into auth.users (email) values ('a@example.com') returning id), s as (insert into auth.sessions (user_id) select id from u returning id)
    insert into auth.refresh_tokens (digest, session_id) select $1, id from s`,
      digest('a'),
    )
    const exchange = async (old: string, fresh: string) =>
      (await run('select outcome from auth.rotate_refresh_token($1, $2)', digest(old), digest(fresh)))[0]!.outcome
    // Moves the time of use back instead of waiting; tokens not yet used have no such time and
    // stay as they are.
    const later = () => run(`update auth.refresh_tokens set used_at = used_at - interval '11 seconds'`)

    expect(await exchange('a', 'b')).toBe('ok')
    expect(await exchange('a', 'c')).toBe('ok')
    await later()
    // Eleven seconds on, a still serves, as b and c were never used and the answers may have been
    // lost. Then d, which also came from a, is used, so a counts as reused. After that even e, the
    // newest, is unknown.
    expect(await exchange('a', 'd')).toBe('ok')
    expect(await exchange('d', 'e')).toBe('ok')
    expect(await exchange('a', 'f')).toBe('reused')
    expect(await exchange('e', 'g')).toBe('unknown')
  })
})

test('files are read while many sign in', async () => {
  const done: string[] = []
  const passwords = Array.from({ length: 12 }, () => hashPassword('secret').then(() => done.push('password')))
  // Node reads files on the small pool of threads that its slow crypto functions share. Hashes
  // that filled the pool would hold up each step of this reading.
  await readFile(new URL(import.meta.url))
  done.push('file')
  await Promise.all(passwords)
  // At most seven of the twelve hashes may finish before the file.
  expect(done.indexOf('file')).toBeLessThan(8)
})
