/*
 * Checks the server mostly from outside, by what it answers to sensible, excessive and malformed
 * requests. The first two tests work on a temporary folder, one with servers that must fail to
 * start and one with `createPage` alone. The others share one running backend, whose address and
 * keys come through `inject`; they use accounts and file names of their own, so that they don't
 * get in each other's way.
 */
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, request } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, inject, test } from 'vitest'
import { ask, makeAccount } from '../tests/support/accounts.ts'
import { createPage } from './page.ts'
import { startServer } from './server.ts'
import { HEADER } from './tokens.ts'

/**
 * Shared by the first two tests, which keep to different names inside it; whatever they leave is
 * removed at the end.
 */
const folder = mkdtempSync(join(tmpdir(), 'quillora-test-'))
afterAll(() => rmSync(folder, { recursive: true, force: true }))

test('what cannot start says why and touches nothing', async () => {
  // Port 0 gives this server a free port, which is then certain to be taken when `startServer`
  // asks for the same one.
  const other = createServer().listen(0, '127.0.0.1')
  await new Promise(done => other.once('listening', done))
  const { port } = other.address() as AddressInfo
  const dataDir = join(folder, 'data')
  await expect(startServer({ port, dataDir })).rejects.toThrow(`Port ${port} is in use: set PORT to another one.`)
  // Holds because `startServer` listens before it opens the data: the failed start has not even
  // made the folder.
  expect(existsSync(dataDir)).toBe(false)
  other.close()

  const foreign = join(folder, 'foreign')
  mkdirSync(foreign)
  writeFileSync(join(foreign, 'diary.txt'), 'mine')
  await expect(startServer({ port: 0, dataDir: foreign })).rejects.toThrow(`The data folder ${foreign} holds files of something else.`)
  expect(readdirSync(foreign)).toEqual(['diary.txt'])
  // Looks like a data folder, with its `quillora.json` and a `database` folder, but that one is
  // empty. The start must refuse it rather than fill it anew.
  const broken = join(folder, 'broken')
  mkdirSync(join(broken, 'database'), { recursive: true })
  writeFileSync(join(broken, 'quillora.json'), '{}')
  await expect(startServer({ port: 0, dataDir: broken })).rejects.toThrow('was left as it is: PG_VERSION is missing.')
  // A file in place of the folder, a folder beneath a file, and on Linux a place where no folder
  // can be made.
  const unusable = [
    join(foreign, 'diary.txt'),
    join(foreign, 'diary.txt/data'),
    ...(process.platform === 'linux' ? ['/proc/quillora/data'] : []),
  ]
  for (const dataDir of unusable) await expect(startServer({ port: 0, dataDir })).rejects.toThrow('cannot be used')
})

test('files: only those of the page, compressed, and kept by browsers as long as they hold', async () => {
  const dist = join(folder, 'dist')
  mkdirSync(join(dist, 'assets'), { recursive: true })
  writeFileSync(join(folder, 'secret.txt'), 'secret')
  // The name begins like `dist`, so a check that merely compares the beginning of paths would take
  // this folder for a part of the page.
  mkdirSync(join(folder, 'dist-old'))
  writeFileSync(join(folder, 'dist-old/secret.txt'), 'secret')
  writeFileSync(join(dist, 'index.html'), '<!doctype html>')
  writeFileSync(join(dist, 'assets/index-a1b2.js'), 'let a\n'.repeat(1000))
  const page = createPage(dist)
  // The page gets a bare object with the three fields given here instead of a real request.
  const get = (url: string, headers = {}) => page({ url, method: 'GET', headers } as Parameters<typeof page>[0])

  // The query plays no part in finding the file. `no-cache` lets a browser keep the index but
  // makes it ask each time, and the ETag turns that question into a 304 without a body.
  const index = await get('/?from=mail')
  expect(index).toMatchObject({ status: 200, headers: { 'Content-Type': 'text/html; charset=utf-8', 'Cache-Control': 'no-cache' } })
  expect(await get('/', { 'if-none-match': index.headers!.ETag })).toMatchObject({ status: 304 })
  // Of the two encodings offered, Brotli is taken. The 6000 bytes of repeated text must shrink
  // below 100, and the script may be kept for 31536000 seconds, which is 365 days.
  const script = await get('/assets/index-a1b2.js', { 'accept-encoding': 'gzip, br' })
  expect(script.headers).toMatchObject({ 'Content-Encoding': 'br', 'Cache-Control': 'public, max-age=31536000, immutable' })
  expect((script.body as Buffer).length).toBeLessThan(100)
  // Ways out of the folder, plain and encoded, then a folder, a missing file, a zero byte and a
  // file with a slash behind it: each is simply not found.
  for (const url of [
    '/../secret.txt',
    '/%2e%2e/secret.txt',
    '/..%2fdist-old%2fsecret.txt',
    '/assets',
    '/nothing',
    '/%00',
    '/index.html/',
  ]) {
    expect(await get(url), url).toMatchObject({ status: 404 })
  }
  // A lone percent sign can't be decoded, so this counts as a bad request and not as a missing
  // file.
  await expect(get('/%')).rejects.toMatchObject({ status: 400 })
})

test('a picture is its owner’s to change and everybody’s to see', async () => {
  const owner = await makeAccount()
  const other = await makeAccount()
  const url = inject('backendUrl')
  const path = `avatars/${owner.id}/avatar.jpg`
  // Gives the HTTP status together with the fields of the JSON answer. Refusals have status 400
  // throughout, and the actual reason stands as a text in `statusCode`.
  const upload = async (who: typeof owner, body: Uint8Array<ArrayBuffer>, type = 'image/jpeg', method = 'POST') => {
    const headers = { apikey: inject('publishableKey'), Authorization: `Bearer ${who.session.access_token}`, 'Content-Type': type }
    const answer = await fetch(`${url}/storage/v1/object/${path}`, {
      method,
      headers: { ...headers, 'x-upsert': 'true', 'Cache-Control': 'max-age=3600' },
      body,
    })
    return { status: answer.status, ...(await answer.json()) }
  }
  expect(await upload(other, new Uint8Array(3))).toMatchObject({ status: 400, statusCode: '403', message: expect.any(String) })
  expect(await upload(owner, new Uint8Array(3), 'image/png')).toMatchObject({ status: 400, statusCode: '415' })
  expect(await upload(owner, new Uint8Array(1024 * 1024))).toMatchObject({ status: 400, statusCode: '413' })
  expect(await upload(owner, new Uint8Array([1, 2]))).toMatchObject({ status: 200 })
  // Replaces the picture stored just before. The byte 255 occurs in no UTF-8 text, so bytes that
  // were treated as text on the way would come back changed.
  expect(await upload(owner, new Uint8Array([3, 4, 255]))).toMatchObject({ status: 200 })
  // The picture exists by now, so this tries to overwrite it, which is a different case from the
  // first refusal above.
  for (const method of ['POST', 'PUT']) expect((await upload(other, new Uint8Array(3), 'image/jpeg', method)).status).toBe(400)
  expect(await upload(owner, new Uint8Array(), 'application/json', 'DELETE')).toMatchObject({ status: 400 })

  const seen = await fetch(`${url}/storage/v1/object/public/${path}?v=1`)
  expect([seen.headers.get('content-type'), seen.headers.get('cache-control')]).toEqual(['image/jpeg', 'max-age=3600'])
  expect([...new Uint8Array(await seen.arrayBuffer())]).toEqual([3, 4, 255])
  const remove = { method: 'DELETE', body: { prefixes: [`${owner.id}/avatar.jpg`] } }
  // Deleting what belongs to somebody else is no error but removes nothing. The service key then
  // finds one file, which proves that the picture was still there.
  expect(await ask(other, '/storage/v1/object/avatars', remove)).toEqual([])
  expect(await ask('service', '/storage/v1/object/avatars', remove)).toHaveLength(1)
  expect(await (await fetch(`${url}/storage/v1/object/public/${path}`)).json()).toMatchObject({ statusCode: '404' })
})

test('the largest file that a bucket takes is stored within the limit that a transaction has', async () => {
  const key = inject('serviceKey')
  const headers = { apikey: key, Authorization: `Bearer ${key}` }
  const address = `${inject('backendUrl')}/storage/v1/object`
  const file = `app-releases/${crypto.randomUUID()}`
  // Random bytes can't be compressed, so the full 16 MiB have to pass through the database.
  const bytes = randomBytes(16 * 1024 * 1024)
  expect((await fetch(`${address}/${file}`, { method: 'POST', headers, body: bytes })).status).toBe(200)
  const stored = await fetch(`${address}/public/${file}`)
  expect(bytes.equals(new Uint8Array(await stored.arrayBuffer()))).toBe(true)
  // The backend is shared with other tests, so the file is taken away again.
  expect((await fetch(`${address}/${file}`, { method: 'DELETE', headers })).status).toBe(200)
})

test('many long requests of one account hold up nobody else', async () => {
  const [busy, other] = [await makeAccount(), await makeAccount()]
  // Sixty patterns, from `*q0z*` to `*q59z*`, each with a wildcard in front, so the beginning of a
  // word can't narrow the search.
  const long = `/rest/v1/words?select=id&or=(${Array.from({ length: 60 }, (_, i) => `lemma.ilike.*q${i}z*`)})`
  const answered: string[] = []
  // Each callback runs up to its first `await` at once, so all eight requests are under way before
  // the other account asks.
  const all = Array.from({ length: 8 }, async () => {
    await ask(busy, long)
    answered.push('busy')
  })
  await ask(other, '/rest/v1/wordbooks?select=id&limit=1')
  answered.push('other')
  await Promise.all(all)
  // It is enough that one long request outlasts the short one; how many were answered before it
  // doesn't matter.
  expect(answered.at(-1)).toBe('busy')
  expect(
    await ask(other, '/storage/v1/object/avatars', { method: 'DELETE', body: { prefixes: Array(1001).fill('') } }).catch(String),
  ).toMatch('400')
})

test.each(['/rest/v1/rpc/search_words', '/functions/v1/private-library'])(
  'an account has only so much in memory at once that it sends to %s',
  async path => {
    const account = await makeAccount()
    const headers = {
      apikey: inject('publishableKey'),
      Authorization: `Bearer ${account.session.access_token}`,
      'Content-Length': 24 * 1024 ** 2,
    }
    // Each announces 24 MiB and sends no body, 264 MiB in all. A refusal must therefore come from
    // the announced length.
    const open = Array.from({ length: 11 }, () => request(inject('backendUrl') + path, { method: 'POST', headers }))
    // The first response settles the promise and later ones change nothing. The empty error
    // handler is needed because an `error` event without a listener would end the process.
    const answer = new Promise<IncomingMessage>(resolve => {
      for (const call of open)
        call
          .on('error', () => {})
          .on('response', resolve)
          .flushHeaders()
    })
    expect((await answer).statusCode).toBe(429)
    for (const call of open) call.destroy()
    // Once the connections are gone, their share must be free again. The small request is repeated
    // until it gets 400 for its empty body instead of being turned away.
    await expect.poll(() => ask(account, '/functions/v1/account-management', { body: {} }).catch(String)).toContain('400')
  },
)

test('an account deletes itself through its function', async () => {
  const account = await makeAccount()
  const remove = (password: string) => ask(account, '/functions/v1/account-management', { body: { action: 'delete_account', password } })
  await expect(remove('wrong')).rejects.toThrow('403')
  expect(await remove(account.password)).toEqual({ deleted: true, user_id: account.id })
  // The account still sends the token of its old session, which must no longer lead to a user.
  await expect(ask(account, '/auth/v1/user')).rejects.toThrow('user_not_found')
})

test('requests that make no sense get an answer, and the next one too', async () => {
  const url = inject('backendUrl')
  const apikey = inject('publishableKey')
  // Headers from `init` come last and can replace the valid key, as the first check does.
  const status = async (path: string, init: RequestInit = {}) =>
    (await fetch(url + path, { ...init, headers: { apikey, ...init.headers } })).status
  expect(await status('/rest/v1/words', { headers: { apikey: 'x' } })).toBe(401)
  expect(await status('/rest/v1/words', { headers: { Authorization: 'Bearer x' } })).toBe(401)
  expect(await status('/rest/v1/%E0%A4%A')).toBe(400)
  expect(await status('/functions/v1/..%2f..%2fserver')).toBe(401)
  // `é` is one character but two bytes in UTF-8, so this signature has 43 characters and 86 bytes.
  // Mixing up the two lengths must not turn the refusal into an error.
  expect(await status('/auth/v1/user', { headers: { Authorization: `Bearer ${HEADER}.e30.${'é'.repeat(43)}` } })).toBe(403)
  const zero = { email: `${crypto.randomUUID()}@example.com`, password: '123456', data: { display_name: '\0' } }
  // Written by hand as text: 9000 arrays inside each other can exhaust the stack of code that
  // walks through them, and that has to end in 400.
  const deep = `{"email":"a@b.cd","password":"123456","data":{"a":${'['.repeat(9000)}${']'.repeat(9000)}}}`
  expect(await status('/auth/v1/signup', { method: 'POST', body: deep })).toBe(400)
  // A pattern that tries many ways to split the 300,000 dots would take very long over this
  // address.
  const slow = { email: `a@${'.'.repeat(300_000)}@`, password: '123456' }
  for (const body of [[], zero, slow]) expect(await status('/auth/v1/signup', { method: 'POST', body: JSON.stringify(body) })).toBe(400)
  // The server may break the connection while the body is still being sent, and then `fetch`
  // rejects instead of giving a status. Both outcomes count as 413.
  expect(await status('/auth/v1/signup', { method: 'POST', body: new Uint8Array(25 * 1024 * 1024) }).catch(() => 413)).toBe(413)
  const { access_token } = (await makeAccount()).session
  // Only about 1.2 MB, but 600,001 values, which take far more room once parsed.
  const flood = { method: 'POST', headers: { Authorization: `Bearer ${access_token}` }, body: `[${'1,'.repeat(600_000)}1]` }
  for (const path of ['/rest/v1/rpc/get_word_error_summary', '/functions/v1/ai-gateway']) expect(await status(path, flood)).toBe(413)
  // No key, and a body that is announced but not sent: the 401 must come without waiting for it.
  const unread = request(`${url}/rest/v1/words`, { method: 'POST', headers: { 'Content-Length': 1_000_000 } })
  unread.flushHeaders()
  expect((await once(unread, 'response'))[0].statusCode).toBe(401)
  unread.destroy()
  const preflight = await fetch(`${url}/rest/v1/words`, {
    method: 'OPTIONS',
    headers: { 'Access-Control-Request-Headers': 'apikey,prefer' },
  })
  expect([preflight.status, preflight.headers.get('access-control-allow-headers')]).toEqual([204, 'apikey,prefer'])

  const noise = connect(Number(new URL(url).port), '127.0.0.1')
  noise.end('NONSENSE\r\n\r\n')
  // Without a `data` listener the socket would stay paused and `close` would not come.
  await new Promise(done => noise.on('data', () => {}).on('close', done))
  expect(await status('/rest/v1/rpc/nothing')).toBe(404)
})
