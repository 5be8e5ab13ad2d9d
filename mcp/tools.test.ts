/*
 * Drives the remote tools from both ends: an MCP client calls a tool with a key, while a WebSocket
 * plays the application's page and answers what arrives. The tests share two accounts and the same
 * device ids, so the pages that were opened are closed after each test. The last test also starts
 * the service by itself, through `serveTools`, and repeats some checks there.
 */
import { once } from 'node:events'
import { connect as openSocket } from 'node:net'
import type { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { afterEach, beforeAll, expect, inject, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import { type Account, makeAccount } from '../tests/support/accounts.ts'
import { connect, makeKey } from './client.fixture.ts'
import serveTools from './serve.ts'

interface Asked {
  type: string
  requestId: string
  method: string
  params: object
}
/**
 * 36 letters from a to f, just enough to pass the check of a device id: 36 hex digits or hyphens.
 */
const DEVICES = ['a', 'b'].map(sign => sign.repeat(36))
const ORIGIN = 'https://app.example'

let owner: Account
let stranger: Account
const open = new Set<WebSocket>()
beforeAll(async () => {
  owner = await makeAccount()
  stranger = await makeAccount()
})
// A page left open would count as a device of the next test, which could then get
// `DEVICE_REQUIRED` where it expects an answer.
afterEach(async () => {
  for (const page of open) page.close()
  await expect.poll(() => [...open].every(page => page.readyState === WebSocket.CLOSED)).toBe(true)
  open.clear()
})

/** Opens a line as the application's page does; gives the status of a refusal. */
function openPage(
  token: string,
  deviceId: string,
  { answer = (_: Asked) => ({}) as object | null, origin = 'http://localhost:1', url = inject('backendUrl') } = {},
) {
  // Replacing `http` also turns `https` into `wss`. The name has a space and Chinese letters, so
  // it must be encoded, and the last test expects it back unchanged.
  const address = `${url.replace('http', 'ws')}/article-bridge?deviceId=${deviceId}&deviceName=${encodeURIComponent('网页版词屿 · 1')}`
  const page = new WebSocket(address, ['quillora.article.v1', `quillora-token.${token}`], { origin })
  const asked: Asked[] = []
  page.on('message', data => {
    const message: Asked = JSON.parse(String(data))
    asked.push(message)
    const told = message.type === 'request' && answer(message)
    // `told` is spread last, so an answer can replace `ok: true` with a failure. With null the
    // page stays silent, and a `cancel` is recorded but not answered.
    if (told) page.send(JSON.stringify({ type: 'result', requestId: message.requestId, ok: true, result: {}, ...told }))
  })
  return new Promise<{ asked: Asked[]; page: WebSocket } | number>(done => {
    // A set keeps the order of insertion, so the last one is the page just added. Refused lines
    // never get into `open`.
    page.on('open', () => done({ asked, page: [...open.add(page)].at(-1)! }))
    page.on('unexpected-response', (_, { statusCode }) => done(statusCode!))
  })
}
const token = (account: Account) => account.session.access_token

test('a key opens the tools of its rights, and nothing from the moment it is revoked', async () => {
  await expect(connect('ql_wrong')).rejects.toMatchObject({ code: 403 })
  const [reading, writing, other] = await Promise.all([
    makeKey(owner, 'articles:read'),
    makeKey(owner, 'articles:read', 'articles:write'),
    makeKey(owner, 'notes:write'),
  ])
  const names = async ({ client }: { client: Client }) => (await client.listTools()).tools.map(({ name }) => name.replace('quillora_', ''))
  const reader = await connect(reading.key)
  expect(reader.client.getInstructions()).toContain('权限：读取文章。')
  expect(await names(reader)).toEqual(['list_article_devices', 'list_articles', 'get_article'])
  expect(await names(await connect(writing.key))).toHaveLength(9)
  expect(await names(await connect(other.key))).toEqual(['save_word_note'])
  // A tool that isn't listed can still be called by its name, so the scopes are judged again when
  // it runs.
  expect(await reader.call('quillora_open_import', { operationId: 'x' })).toBe('SCOPE_REQUIRED')

  // What was on its way isn't handed out any more, either.
  let answered = () => {}
  const page = await openPage(token(owner), DEVICES[0]!, {
    // Keeps the answer back until the test calls `answered`, so that the key can be revoked in
    // between.
    answer: ({ requestId }) => {
      answered = () =>
        (page as { page: WebSocket }).page.send(JSON.stringify({ type: 'result', requestId, ok: true, result: { content: 'secret' } }))
      return null
    },
  })
  const late = reader.call('quillora_get_article', { articleId: 'x' })
  // Only when the page has been asked is the call past the first check of its key; revoking sooner
  // could end it with a 403 instead.
  await expect.poll(() => (page as { asked: Asked[] }).asked.length).toBe(1)
  await reading.revoke()
  answered()
  // The page did answer, but the key is looked up once more before its result is handed on.
  expect(await late).toBe('KEY_INVALID')
  await expect(reader.client.listTools()).rejects.toMatchObject({ code: 403 })
})

test('calls go to the page of the device that is meant, and never to another account', async () => {
  const { key } = await makeKey(owner, 'articles:read', 'articles:write')
  const { call } = await connect(key)
  // The stranger's page has the same device id as one of the owner's, so only the account can keep
  // them apart.
  const theirs = await openPage(token(stranger), DEVICES[0]!)
  expect(await call('quillora_list_article_devices')).toEqual({ devices: [] })
  expect(await call('quillora_list_articles', { deviceId: DEVICES[0] })).toBe('DEVICE_OFFLINE')

  const [first, second] = (await Promise.all(
    DEVICES.map(id =>
      openPage(token(owner), id, { answer: ({ method }) => ({ result: { method, items: [{ title: 'x', revision: 1 }], total: 1 } }) }),
    ),
  )) as { asked: Asked[]; page: WebSocket }[]
  expect((await call('quillora_list_article_devices')).devices).toHaveLength(2)
  expect(await call('quillora_list_articles')).toBe('DEVICE_REQUIRED')
  // `more` is no property of the tool and must be dropped on the way to the page; the `revision`
  // of each item must not come back.
  expect(await call('quillora_list_articles', { deviceId: DEVICES[1], limit: 5, more: 1 })).toEqual({
    deviceId: DEVICES[1],
    method: 'articles.list',
    total: 1,
    items: [{ title: 'x' }],
  })
  expect(second!.asked).toMatchObject([{ method: 'articles.list', params: { limit: 5 } }])
  // `toMatchObject` above would let extra fields in `params` pass. This shows that neither
  // `deviceId` nor `more` reached the page.
  expect(second!.asked[0]!.params).toEqual({ limit: 5 })
  expect([first!.asked, (theirs as { asked: Asked[] }).asked]).toEqual([[], []])
})

test('a long article is read piece by piece, and only who has come to its end can change it', async () => {
  // Each text has 18,000 UTF-16 units (20 × 900 and 12 × 1500), far more than the 8000 characters
  // of one result. An emoji takes two units, so a cut may fall inside one, and the joined pieces
  // must still equal the original.
  const article = { content: '“Rain”, she said.\n😀'.repeat(900), translation: '😀她说：“下雨了”。\n'.repeat(1500) }
  let updatedAt = 1
  await openPage(token(owner), DEVICES[0]!, { answer: () => ({ result: { ...article, title: 'Rain', revision: 7, updatedAt } }) })
  const { call } = await connect((await makeKey(owner, 'articles:read')).key)
  const read = { content: '', translation: '' }
  const revisions: unknown[] = []
  for (let offset: number | undefined = 0; offset !== undefined; ) {
    const piece = await call('quillora_get_article', { articleId: 'x', offset, updatedAt })
    read.content += piece.content
    read.translation += piece.translation
    revisions.push(piece.revision)
    offset = piece.nextOffset
  }
  expect(read).toEqual(article)
  // The first piece with a `revision` must be the last piece: whoever stops early doesn't learn
  // it.
  expect([revisions.length > 2, revisions.findIndex(Boolean)]).toEqual([true, revisions.length - 1])
  // The learner changes it between two pieces.
  updatedAt = 2
  // The call still names version 1 while the page now answers with 2, so pieces of two versions
  // can't be joined.
  expect(await call('quillora_get_article', { articleId: 'x', offset: 8000, updatedAt: 1 })).toBe('ARTICLE_CHANGED')
})

test('a call ends with its page, with what the page refuses, and when its client takes it back', async () => {
  const { key } = await makeKey(owner, 'articles:write')
  const { call } = await connect(key)
  const silent = (await openPage(token(owner), DEVICES[0]!, { answer: () => null })) as { asked: Asked[]; page: WebSocket }
  const taken = new AbortController()
  const cancelled = call('quillora_get_import', { operationId: 'x' }, taken.signal).catch(() => 'taken back')
  await expect.poll(() => silent.asked.length).toBe(1)
  // The client gives up at once and sends the cancellation as a request of its own. The session id
  // in its header leads to the running call, whose signal then sends `cancel` to the page.
  taken.abort()
  expect(await cancelled).toBe('taken back')
  await expect.poll(() => silent.asked[1]).toEqual({ type: 'cancel', requestId: silent.asked[0]!.requestId })

  const broken = call('quillora_get_import', { operationId: 'x' })
  // Three messages by now: the first request, its `cancel`, and this second request.
  await expect.poll(() => silent.asked.length).toBe(3)
  silent.page.close()
  expect(await broken).toBe('OPERATION_RESULT_UNKNOWN')

  // What would take everybody's time to read isn't read.
  await openPage(token(owner), DEVICES[0]!, { answer: () => ({ result: { flood: Array(600_000).fill([]) } }) })
  // The answer is about 1.8 MB, well below the 32 MiB that a message may have, so it is `isFlood`
  // that ends the line. Closing it settles the call as unknown.
  expect(await call('quillora_get_import', { operationId: 'x' })).toBe('OPERATION_RESULT_UNKNOWN')

  // A closed page is removed before its calls are settled, so this device is the only one left and
  // the call needs no `deviceId`.
  await openPage(token(owner), DEVICES[1]!, {
    answer: () => ({ ok: false, error: { code: 'ARTICLE_DELETED', message: '这篇文章已删除' } }),
  })
  expect(await call('quillora_open_import', { operationId: 'x' })).toBe('ARTICLE_DELETED')
})

test('pages prove their account and come from no strange address; clients with a key come from anywhere', async () => {
  expect(await openPage('wrong', DEVICES[0]!)).toBe(401)
  // The token is good here: the form of the request is checked before the account. The origin
  // below is judged earlier still.
  expect(await openPage(token(owner), 'x')).toBe(400)
  expect(await openPage(token(owner), DEVICES[0]!, { origin: 'https://evil.example' })).toBe(403)
  const { key } = await makeKey(owner, 'articles:read')
  // A `ping` without a handshake is enough, since each request gets a server and transport of its
  // own.
  const post = (url: string, headers: Record<string, string>) =>
    fetch(`${url}/mcp`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${key}`, ...headers },
      body: JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'ping' }),
    }).then(({ status }) => status)
  const accept = 'application/json, text/event-stream'
  const ping = { 'Content-Type': 'application/json', Accept: accept, Origin: 'app://obsidian.md' }
  expect(await post(inject('backendUrl'), ping)).toBe(200)
  expect(await post(inject('backendUrl'), { ...ping, Authorization: 'Bearer no' })).toBe(403)
  // 50,000 values exceed `MOST_VALUES` (20,000) though they are small in bytes. They are refused
  // before anyone notices that there is no tool `x`.
  const flood = Object.fromEntries(Array.from({ length: 50_000 }, (_, i) => [i, i]))
  await expect((await connect(key)).client.callTool({ name: 'x', arguments: flood })).rejects.toMatchObject({ code: 413 })

  // By itself the service runs beside a backend elsewhere, for the pages that it is told.
  const env = { SUPABASE_URL: inject('backendUrl'), SUPABASE_SERVICE_ROLE_KEY: inject('serviceKey'), PAGE_ORIGINS: ORIGIN, PORT: '0' }
  // Port 0 lets the system choose a free one, which is read from the server afterwards.
  const server = await serveTools(env)
  onTestFinished(() => void server.close())
  const url = `http://127.0.0.1:${(server.address() as { port: number }).port}`
  expect(await post(url, { Origin: ORIGIN, Authorization: 'Bearer no' })).toBe(403)
  // The default origin is on this machine, which the list of origins no longer lets in.
  expect(await openPage(token(owner), DEVICES[0]!, { url })).toBe(403)
  // Who has gone before the refusal doesn't take the service along.
  for (let i = 0; i < 20; i += 1) {
    const socket = openSocket(Number(new URL(url).port), '127.0.0.1')
    const headers = 'Host: localhost\r\nConnection: Upgrade\r\nUpgrade: websocket\r\nOrigin: https://evil.example'
    // The reset follows the write directly, so the refusal may meet a socket that is already gone.
    // Timing varies, hence twenty rounds; the calls below show that the service still runs.
    socket.write(`GET /article-bridge?deviceId=x HTTP/1.1\r\n${headers}\r\n\r\n`, () => socket.resetAndDestroy())
    await once(socket, 'close')
  }
  await openPage(token(owner), DEVICES[0]!, { url, origin: ORIGIN })
  // Open pages are kept by each instance, so the client has to connect to the same `url` as the
  // page.
  expect((await (await connect(key, url)).call('quillora_list_article_devices')).devices).toEqual([
    { deviceId: DEVICES[0], deviceName: '网页版词屿 · 1' },
  ])
})
