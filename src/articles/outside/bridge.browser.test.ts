/*
 * Tests how the page connects to the endpoint and answers it, with Line in the place of the
 * browser's WebSocket. Each Line records what the page sends and how it closes the connection,
 * while say, ask and drop play the endpoint's part. The tests call syncAccount themselves instead
 * of starting the regular poll, so they decide when the bridge looks at account and keys. The
 * bridge keeps its state between tests, which is why each one begins with a cleared account and a
 * newly signed in one.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { cloud } from '../../cloud/cloud.ts'
import { QUILLORA_SUPABASE } from '../../cloud/configuration.ts'
import { type ExternalApiKey, listExternalApiKeys } from '../../cloud/tool-keys.ts'
import { features } from '../../core/features.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../../core/state.ts'
import { setAuthorizedKeys, syncAccount } from './bridge.ts'

// With spy, the module keeps its own functions, but single ones can be given other results, as
// beforeEach does for the list of keys.
vi.mock('../../cloud/tool-keys.ts', { spy: true })

const MINUTE = 60_000
/**
 * Usable unless `more` says otherwise: it has a scope for articles and is neither expired nor
 * revoked.
 */
const key = (more: Partial<ExternalApiKey> = {}) => ({ id: '1', label: 'a', scopes: ['articles:read'], created_at: '', ...more })

/** The endpoint's side of a connection. */
class Line extends EventTarget {
  /**
   * The bridge compares readyState with WebSocket.OPEN, which is read from this class once it is
   * stubbed in. Without it no answer would be sent.
   */
  static readonly OPEN = 1
  static all: Line[] = []
  readyState = 1
  answers: Record<string, unknown>[] = []
  ended: unknown[] | null = null
  onopen?: () => void
  onmessage?: (event: { data: unknown }) => void
  onclose?: () => void
  readonly url: URL
  readonly protocols: string[]
  constructor(url: URL, protocols: string[]) {
    super()
    this.url = url
    this.protocols = protocols
    Line.all.push(this)
  }
  send(text: string) {
    this.answers.push(JSON.parse(text))
  }
  close(code: number, reason: string) {
    // A page may close with 1000 or a code from 3000 to 4999. The bridge's 4009 passes, while 1009
    // would throw.
    if (code !== 1000 && code < 3000) throw new TypeError('Browsers refuse this code')
    // Unlike drop, this doesn't call onclose, so a closing by the page is recorded without an
    // echo.
    this.ended = [code, reason]
  }
  /** The endpoint, or the net, ends it. */
  drop() {
    this.onclose?.()
  }
  say(message: object) {
    this.onmessage?.({ data: JSON.stringify(message) })
  }
  async ask(method: string, params: unknown = {}, more: object = {}) {
    const requestId = crypto.randomUUID()
    // `more` comes last, so that a test can replace the deadline.
    this.say({ type: 'request', requestId, method, params, deadlineAt: Date.now() + MINUTE, ...more })
    await expect.poll(() => this.answers.some(answer => answer.requestId === requestId)).toBe(true)
    const { ok, result, error } = this.answers.find(answer => answer.requestId === requestId)!
    // A failure is returned as its bare code, which lets the tests compare both outcomes in one
    // line.
    return ok ? result : (error as { code: string }).code
  }
}
const line = () => Line.all.at(-1)!

function signIn(id: string = crypto.randomUUID()) {
  cloud.saveSession({ access_token: 'e30.e30.x', user: { id } })
  state.cloudProfile = { id, role: 'user' } as CloudProfile
}

beforeEach(async () => {
  openTestPage()
  const dictionary = async () => ({ prepareDictionary() {} })
  // The articles door leads to the real room, so requests run through to the stored articles.
  features.doors = { articles: () => import('../room.ts'), dictionary } as unknown as typeof features.doors
  vi.stubGlobal('WebSocket', Line)
  QUILLORA_SUPABASE.remoteMcpUrl = 'https://tools.example/mcp'
  clearAccountState()
  signIn()
  Line.all = []
  vi.mocked(listExternalApiKeys).mockResolvedValue([key()])
})

test('the page is connected as long as there is a key for articles', async () => {
  // Each of them fails one condition of a usable key: the scope, the revocation or the expiry.
  const useless = [
    key({ scopes: ['notes:read'] }),
    key({ revoked_at: '2026-01-01T00:00:00Z' }),
    key({ expires_at: '2026-01-01T00:00:00Z' }),
  ]
  vi.mocked(listExternalApiKeys).mockResolvedValue(useless)
  await syncAccount()
  expect(Line.all).toEqual([])
  // A list handed over like this counts at once, without another reading of the keys.
  setAuthorizedKeys([...useless, key()], cloud.sessionIdentity())
  expect(line().url.href).toMatch(/^wss:\/\/tools\.example\/article-bridge\?deviceId=[\da-f-]{36}&deviceName=/)
  // Another tab of this browser is the same device.
  expect(line().url.searchParams.get('deviceId')).toBe(localStorage.quillora_article_device_v1)
  expect(line().protocols).toEqual(['quillora.article.v1', 'quillora-token.e30.e30.x'])

  // The same account with a renewed token: the first connection is closed with 1000, and a second
  // one is made with the new token.
  cloud.session!.access_token = 'e30.e30.y'
  await syncAccount()
  expect(Line.all.map(({ ended }) => ended?.[0])).toEqual([1000, undefined])
  expect(line().protocols[1]).toBe('quillora-token.e30.e30.y')
  setAuthorizedKeys(useless, cloud.sessionIdentity())
  expect(line().ended).toEqual([1000, 'Account or authorization changed'])

  // Keys that come late are another account's.
  let tell = (_: ExternalApiKey[]) => {}
  // The reading is held open until `tell` is called, so that the account can change in between.
  vi.mocked(listExternalApiKeys).mockReturnValue(new Promise(resolve => (tell = resolve)))
  const reading = syncAccount(true)
  clearAccountState()
  signIn()
  tell([key()])
  await reading
  // The late keys were usable, yet they open no third connection, because the account they were
  // read for is no longer the owner.
  expect(Line.all).toHaveLength(2)
})

test('after an end it waits longer each time', async () => {
  // The bridge takes the time from Date.now, so moving `now` by hand replaces real waiting.
  let now = Date.now()
  const clock = vi.spyOn(Date, 'now').mockImplementation(() => now)
  try {
    await syncAccount()
    // The wait doubles with each failure: 1000 * 2 ** 5 would be 32 seconds, which the limit cuts
    // to 30. Nobody calls onopen here, so the count of failures never goes back to zero.
    for (const wait of [1, 2, 4, 8, 16, 30, 30]) {
      const count = Line.all.length
      line().drop()
      // One millisecond too early nothing may happen; the next one brings the connection.
      now += wait * 1000 - 1
      await syncAccount()
      expect(Line.all).toHaveLength(count)
      now += 1
      await syncAccount()
      expect(Line.all).toHaveLength(count + 1)
    }
  } finally {
    clock.mockRestore()
  }
})

test('requests are answered from the articles of this device', async () => {
  await syncAccount()
  const operationId = crypto.randomUUID()
  const text = { title: 'A fox', content: 'It ran.' }
  expect(await line().ask('articles.preview', text)).toMatchObject({ status: 'preview' })
  const saved = (await line().ask('articles.import', { ...text, operationId })) as { articleId: string }
  expect(await line().ask('articles.get', { articleId: saved.articleId })).toMatchObject(text)
  expect(await line().ask('articles.list')).toMatchObject({ total: 1 })
  expect(await line().ask('operations.get', { operationId })).toMatchObject({ status: 'saved' })
  expect(await line().ask('articles.open', { operationId })).toMatchObject({ status: 'saved' })
  expect(state).toMatchObject({ route: 'article-detail', ui: { articleId: saved.articleId } })

  expect(await line().ask('articles.delete')).toBe('METHOD_NOT_ALLOWED')
  // Parameters have to be a plain object; a list is refused with the same code as an unknown
  // method.
  expect(await line().ask('articles.list', [])).toBe('METHOD_NOT_ALLOWED')
  expect(await line().ask('articles.list', {}, { deadlineAt: Date.now() - 1 })).toBe('REQUEST_EXPIRED')
  // Three minutes ahead is more than the 120 seconds a request may ask for, so it is refused like
  // one whose time has passed.
  expect(await line().ask('articles.list', {}, { deadlineAt: Date.now() + 3 * MINUTE })).toBe('REQUEST_EXPIRED')
  expect(await line().ask('operations.get', { operationId: crypto.randomUUID() })).toBe('OPERATION_NOT_FOUND')

  const requestId = 'cancelled'
  line().say({ type: 'request', requestId, method: 'articles.list', params: {}, deadlineAt: Date.now() + MINUTE })
  // The same id again while the first is running: it is ignored, so one answer is expected below,
  // not two.
  line().say({ type: 'request', requestId, method: 'articles.list', params: {}, deadlineAt: Date.now() + MINUTE })
  // All three messages arrive before the first request gets past its first wait, so the cancel
  // still finds it running.
  line().say({ type: 'cancel', requestId })
  await line().ask('articles.list')
  expect(line().answers.filter(answer => answer.requestId === requestId)).toMatchObject([{ ok: false }])

  const answered = line().answers.length
  line().onmessage?.({ data: 'no JSON' })
  // One byte over the limit closes the connection, whereas the text before it, which is no JSON,
  // is passed over in silence.
  line().onmessage?.({ data: 'x'.repeat(32 * 1024 * 1024 + 1) })
  expect(line().ended).toEqual([4009, 'Message too large'])
  expect(line().answers).toHaveLength(answered)
})
