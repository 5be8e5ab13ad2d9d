import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { LearningEvent } from '../engine/types.ts'
import { cloud } from './cloud.ts'
import { isSecureAddress } from './configuration.ts'
import { applyDailyIncrement, applyLearningSyncBatch, upsertLearningEvents } from './learning/events.ts'
import { getOwnProgress, getProgressHistory } from './learning/progress.ts'
import { CloudClient } from './rest.ts'
import type { CloudSession } from './session.ts'
import { upsertSettings } from './settings.ts'
import { getUserWordbookItems } from './wordbooks.ts'

const NOW = Date.parse('2026-03-31T10:00:00Z')
const configuration = { url: 'https://backend.example/', publishableKey: 'a-publishable-key-of-this-test' }

const token = (sub: string, seconds = 3600, nonce = '') =>
  `h.${btoa(JSON.stringify({ sub, exp: (Date.now() + seconds * 1000) / 1000, nonce }))}.s`
const session = (id: string, seconds?: number, nonce = '1'): CloudSession => ({
  access_token: token(id, seconds, nonce),
  refresh_token: `${id}-${nonce}`,
  user: { id },
})

interface Sent {
  method: string
  path: string
  token?: string
  body?: never
  headers: Record<string, string>
}
type Answer = { status?: number; body?: unknown } | Error
let sent: Sent[]
let answer: (request: Sent) => Answer | Promise<Answer>

/** A storage of one browser, for one or more tabs. */
function browser(stored?: CloudSession) {
  const entries = new Map<string, string>()
  const storage = {
    getItem: (key: string) => entries.get(key) ?? null,
    setItem: (key: string, value: string) => void entries.set(key, value),
    removeItem: (key: string) => void entries.delete(key),
  }
  if (stored) entries.set('quillora_supabase_session_v1', JSON.stringify(stored))
  return { storage, open: () => new CloudClient(configuration, storage) }
}

/** The calls go through the page's one client. */
function signInAs(id: string) {
  Object.assign(cloud, { url: 'https://backend.example', key: configuration.publishableKey })
  cloud.saveSession(session(id))
}

beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  sent = []
  answer = () => ({ body: [] })
  vi.stubGlobal('fetch', async (url: string, { method = 'GET', headers, body }: RequestInit) => {
    const given = headers as Record<string, string>
    const request = {
      method,
      path: url.replace('https://backend.example', ''),
      token: given.Authorization?.replace('Bearer ', ''),
      body: body ? JSON.parse(body as string) : undefined,
      headers: given,
    }
    sent.push(request)
    const result = await answer(request)
    if (result instanceof Error) throw result
    const text = typeof result.body === 'string' ? result.body : JSON.stringify(result.body ?? '')
    return new Response(result.body === undefined ? '' : text, { status: result.status ?? 200 })
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const whenUser = (id: string) => (request: Sent) => (request.path === '/auth/v1/user' ? { body: { id } } : { body: [] })

describe('the address of the backend', () => {
  it.each([
    ['https://project.example', true],
    ['http://127.0.0.1:8787', true],
    ['http://localhost:5173', true],
    ['http://[::1]:8787/base', true],
    ['http://project.example', false],
    ['http://127.0.0.1.evil.example', false],
    ['https://user:secret@project.example', false],
    ['https://project.example/?a=b', false],
    ['https://project.example/v1?', false],
    ['', false],
  ])('%s: %s', (address, secure) => expect(isSecureAddress(address)).toBe(secure))

  it('needs a key as well', () => {
    expect(new CloudClient(configuration).configured()).toBe(true)
    expect(new CloudClient({ ...configuration, publishableKey: 'x'.repeat(20) }).configured()).toBe(false)
    expect(new CloudClient().configured()).toBe(false)
  })
})

describe('a request', () => {
  it.each([
    [{ status: 400, body: { msg: 'first', message: 'second' } }, 'first'],
    [{ status: 400, body: { error_description: 'described', error: 'short' } }, 'described'],
    [{ status: 503, body: 'plain text' }, '503 '],
  ])('fails with the words of the server %#', async (reply, message) => {
    answer = () => reply
    await expect(new CloudClient(configuration).request('/x')).rejects.toMatchObject({ message, status: reply.status, data: reply.body })
  })

  it('that is late fails as such, also where the browser says that it was cancelled', async () => {
    answer = () => Object.assign(new Error(), { name: 'AbortError' })
    const late = new DOMException('late', 'TimeoutError')
    await expect(new CloudClient(configuration).request('/x', { signal: AbortSignal.abort(late) })).rejects.toBe(late)
  })
})

describe('the session', () => {
  it('is renewed once for all who need it, and work under way stays current', async () => {
    const client = browser(session('ann', 59)).open()
    const identity = client.sessionIdentity()
    answer = ({ path }) => ({ body: path.includes('refresh_token') ? session('ann', 3600, '2') : [] })
    await Promise.all([client.rest('a'), client.rest('b')])
    expect(sent.map(request => request.path)).toEqual(['/auth/v1/token?grant_type=refresh_token', '/rest/v1/a', '/rest/v1/b'])
    expect(sent[2].token).toBe(client.session?.access_token)
    expect(client.isSessionIdentityCurrent(identity)).toBe(true)
  })

  it('is renewed no more often by a device whose clock is ahead', async () => {
    const client = browser(session('ann', 59)).open()
    const [iat, exp] = [NOW / 1000 - 7200, NOW / 1000 - 3600]
    const renewed = { ...session('ann', 0, '2'), access_token: `h.${btoa(JSON.stringify({ sub: 'ann', iat, exp }))}.s` }
    answer = ({ path }) => ({ body: path.includes('refresh_token') ? renewed : [] })
    const renewals = () => sent.filter(({ path }) => path.includes('refresh_token')).length
    await client.rest('a')
    vi.setSystemTime(NOW + 3_500_000)
    await client.rest('b')
    expect(renewals()).toBe(1)
    vi.setSystemTime(NOW + 3_590_000)
    await client.rest('c')
    expect(renewals()).toBe(2)
  })

  it('is not given to a second account that signs in meanwhile', async () => {
    const client = browser(session('ann', 10)).open()
    answer = async ({ path }) => {
      if (!path.includes('refresh_token')) return { body: session('bob') }
      await client.signIn('bob@example.com', 'secret')
      return { body: session('ann', 3600, '2') }
    }
    await expect(client.rest('notes')).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
    expect(client.sessionUserId()).toBe('bob')
    expect(sent.some(request => request.path.includes('notes'))).toBe(false)
  })

  it('ends when the server refuses to renew it, not when the network fails', async () => {
    const client = browser(session('ann', 10)).open()
    answer = () => new TypeError('fetch failed')
    await expect(client.rest('a')).rejects.toThrow('fetch failed')
    expect(client.sessionUserId()).toBe('ann')
    answer = () => ({ status: 400, body: { msg: 'Invalid Refresh Token' } })
    await expect(client.rest('a')).rejects.toMatchObject({ code: 'AUTH_SESSION_EXPIRED', status: 401 })
    expect(client.session).toBeNull()
    await expect(client.rest('a')).rejects.toThrow('Not signed in')
  })

  it('is asked for anew only a little later when too many ask', async () => {
    const client = browser(session('ann', 10)).open()
    answer = () => ({ status: 429, body: { error_code: 'over_request_rate_limit', msg: 'Request rate limit reached' } })
    for (const path of ['a', 'b']) await expect(client.rest(path)).rejects.toThrow('Request rate limit reached')
    expect(sent).toHaveLength(1)
    answer = ({ path }) => ({ body: path.includes('refresh_token') ? session('ann', 3600, '2') : ['row'] })
    vi.advanceTimersByTime(5000)
    expect(await client.rest('a')).toEqual(['row'])
  })

  it('repeats a request whose token the server finds too new, first with the same token, then with a new one', async () => {
    const client = browser(session('ann')).open()
    answer = ({ path }) => {
      if (path.includes('refresh_token')) return { body: session('ann', 3600, '2') }
      return client.session?.refresh_token === 'ann-2' ? { body: ['row'] } : { status: 401, body: { message: 'JWT issued at future' } }
    }
    const result = client.rest('a')
    await vi.advanceTimersByTimeAsync(1799)
    expect(sent).toHaveLength(1)
    await vi.advanceTimersByTimeAsync(1201)
    expect(await result).toEqual(['row'])
    expect(sent).toHaveLength(4)
  })

  it('is renewed once more when the device has slept since the last renewal', async () => {
    const client = browser(session('ann')).open()
    let renewals = 0
    answer = ({ path }) => {
      if (path.includes('refresh_token')) return { body: session('ann', 3600, String(++renewals + 1)) }
      return renewals === 2 ? { body: ['row'] } : { status: 401, body: { message: 'JWT expired' } }
    }
    expect(await client.rest('a')).toEqual(['row'])
  })

  it.each([
    [403, { error_code: 'bad_jwt', msg: 'invalid JWT: unable to parse or verify signature, token has invalid claims: token is expired' }],
    [401, { code: 'PGRST301', message: 'No suitable key was found to decode the JWT' }],
    [401, { code: 'UNAUTHORIZED', error: '请重新登录' }],
  ])('is renewed when its token is refused with %i %j', async (status, body) => {
    const client = browser(session('ann')).open()
    answer = ({ path }) => {
      if (path.includes('refresh_token')) return { body: session('ann', 3600, '2') }
      return client.session?.refresh_token === 'ann-2' ? { body: ['row'] } : { status, body }
    }
    expect(await client.rest('a')).toEqual(['row'])
  })

  it.each([200, 400, 401, 404])('stays as it was when the network answers with a page of its own (%i)', async status => {
    const client = browser(session('ann', 10)).open()
    answer = () => ({ status, body: '<html>' })
    await expect(client.rest('a')).rejects.toThrow('服务器的回答不完整，请重试')
    expect(client.session).toEqual(session('ann', 10))
    await expect(client.signUp('ann@example.com', 'secret')).rejects.toThrow('服务器的回答不完整，请重试')
  })

  it('sends nothing into the void: what was written counts only when the backend has answered', async () => {
    signInAs('ann')
    answer = ({ path }) => ({ body: path === '/auth/v1/user' ? { id: 'ann' } : '<html>' })
    await expect(upsertLearningEvents([{ event_id: 'e1' }] as never)).rejects.toThrow('服务器的回答不完整，请重试')
    answer = () => ({ status: 200, body: '' })
    await expect(cloud.rpc('assign_dictation_paper')).rejects.toThrow('服务器的回答不完整，请重试')
  })

  it('is not promised for an address that has an account', async () => {
    answer = () => ({ body: { id: 'nobody', identities: [] } })
    await expect(browser().open().signUp('ann@example.com', 'secret')).rejects.toThrow('这个邮箱已经注册')
  })

  it('is asked about once by all who start, and anew after half a minute or a change', async () => {
    const client = browser(session('ann')).open()
    answer = whenUser('ann')
    await Promise.all([client.getUser(), client.getUser()])
    await client.getUser()
    expect(sent).toHaveLength(1)
    await client.changeUser({ email: 'new@example.com' })
    await client.getUser()
    expect(sent).toHaveLength(3)
    vi.advanceTimersByTime(30_000)
    await client.getUser()
    expect(sent).toHaveLength(4)
    // Whoever signs in is told at once who that is.
    answer = () => ({ body: session('bob') })
    await client.signIn('bob@example.com', 'secret')
    expect(await client.getUser()).toEqual({ id: 'bob' })
    expect(sent).toHaveLength(5)
  })

  it('ends at once, and with the reason, when the account has been deleted', async () => {
    const client = browser(session('ann')).open()
    client.onExpired = vi.fn()
    answer = () => ({ status: 403, body: { error_code: 'user_not_found', msg: 'User from sub claim in JWT does not exist' } })
    await expect(client.getUser()).rejects.toThrow('这个账号已注销')
    expect(client.onExpired).toHaveBeenCalledWith('这个账号已注销')
    expect(sent).toHaveLength(1)
  })

  it('passes other refusals on at once', async () => {
    answer = () => ({ status: 403, body: { message: 'permission denied' } })
    await expect(browser(session('ann')).open().rest('a')).rejects.toThrow('permission denied')
    expect(sent).toHaveLength(1)
  })

  it('is over on the device before the server hears of it', async () => {
    const client = browser(session('ann')).open()
    const { access_token } = client.session!
    answer = () => ({ status: 500 })
    const done = client.signOut()
    expect(client.session).toBeNull()
    await done
    expect(sent).toMatchObject([{ path: '/auth/v1/logout?scope=local', token: access_token }])
  })

  it('belongs to nobody when token and record disagree', () => {
    const mixed = { ...session('ann'), user: { id: 'bob' } }
    expect(browser(mixed).open().sessionIdentity()).toEqual({ generation: 1, userId: '' })
  })
})

describe('a second tab', () => {
  it('takes over the session that the first has renewed, instead of spending the old token again', async () => {
    const { open } = browser(session('ann', 10))
    const [first, second] = [open(), open()]
    answer = ({ path }) => ({ body: path.includes('refresh_token') ? session('ann', 3600, '2') : [] })
    await first.rest('a')
    await second.rest('b')
    expect(sent.filter(request => request.path.includes('refresh_token'))).toHaveLength(1)
    expect(second.session).toEqual(first.session)
  })

  it('ends with the account that left, and leaves the new one alone', async () => {
    const { open } = browser(session('ann', 10))
    const [first, second] = [open(), open()]
    answer = () => ({ body: session('bob') })
    await first.signIn('bob@example.com', 'secret')
    await expect(second.rest('a')).rejects.toMatchObject({ code: 'AUTH_SESSION_EXPIRED' })
    expect(open().sessionUserId()).toBe('bob')
  })
})

describe('tables', () => {
  it('are read page by page, all for one account', async () => {
    const client = browser(session('ann')).open()
    answer = ({ path }) => ({ body: Array(path.includes('offset=4') ? 1 : 2).fill(path) })
    expect(await client.pagedRest('t?select=a', 2)).toHaveLength(5)
    expect(sent.map(request => request.path.split('&')[2])).toEqual(['offset=0', 'offset=2', 'offset=4'])
    // There are more than was told, or less.
    for (const expected of [3, 9]) expect(await client.pagedRest('t?select=a', 2, { expected })).toHaveLength(5)
    // A bad line loses a page now and then.
    const whole = answer
    answer = request => (sent.length % 3 ? { status: 503 } : whole(request))
    expect(await client.pagedRest('t?select=a', 2)).toHaveLength(5)
    answer = ({ path }) => (path.includes('offset=2') ? {} : { body: [1, 2] })
    await expect(client.pagedRest('t', 2)).rejects.toThrow('服务器的回答不完整，请重试')
    sent.length = 0
    answer = () => {
      client.saveSession(session('bob'))
      return { body: [1, 2] }
    }
    await expect(client.pagedRest('t', 2)).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
    expect(sent).toHaveLength(1)
  })

  it('are read also when a bad line has lost who is signed in', async () => {
    signInAs('ann')
    answer = request => (sent.length === 1 ? new TypeError('Failed to fetch') : whenUser('ann')(request))
    expect(await getOwnProgress()).toEqual([])
    expect(sent.map(({ path }) => path.split('?')[0])).toEqual(['/auth/v1/user', '/auth/v1/user', '/rest/v1/user_word_progress'])
  })

  it.each([
    [undefined, 1200],
    [1200, 1200],
    [700, 1200],
    [1800, 1200],
    [undefined, 0],
  ])('give an own word book whole that was said to have %j entries', async (expected, total) => {
    signInAs('ann')
    const pageOf = (from: number) => Array.from({ length: Math.max(0, Math.min(500, total - from)) }, (_, i) => from + i)
    answer = ({ body }) => ({
      body: { revision: { id: 'r' }, items: pageOf((body as never as { p_offset: number }).p_offset), pagination: { total_count: total } },
    })
    const read = () => getUserWordbookItems('b', { expected })
    expect((await read())?.items).toEqual(Array.from({ length: total }, (_, i) => i))
    const whole = answer
    answer = request => ((request.body as never as { p_offset: number }).p_offset === 500 ? { body: {} } : whole(request))
    if (total) await expect(read()).rejects.toThrow('词书内容不完整，请重试')
  })

  it('keep working when the backend lacks newer columns', async () => {
    signInAs('ann')
    const lacks = (...columns: string[]) => {
      answer = request => {
        if (request.path === '/auth/v1/user') return { body: { id: 'ann' } }
        const text = request.path + JSON.stringify(request.body ?? '')
        const missing = columns.find(column => text.includes(column))
        return missing ? { status: 400, body: { message: `column t.${missing} does not exist` } } : { body: [{ user_id: 'ann' }] }
      }
    }
    lacks('source_revision_id', 'client_state_updated_at', 'relearning_step')
    await getProgressHistory('ann')
    expect(sent.at(-1)?.path).toContain('weakness_score')
    expect(sent.at(-1)?.path).not.toContain('review_stage')

    lacks('home_shortcut_order', 'theme_key')
    const row = { daily_new_words: 20, home_shortcut_order: ['quick'], theme_key: 'x', wordbook_prompt: 'p', updated_at: 'now' }
    await upsertSettings(row)
    expect(sent.at(-1)?.body).toEqual([{ user_id: 'ann', daily_new_words: 20, wordbook_prompt: 'p', updated_at: 'now' }])

    answer = () => ({ status: 400, body: { message: 'column t.unheard_of does not exist' } })
    await expect(getProgressHistory('ann')).rejects.toThrow('unheard_of')
  })
})

describe('a sync run', () => {
  const event = { event_id: 'e', word_id: 'w', created_at: 'now' } as unknown as LearningEvent

  it('asks once who it writes for, until half a minute or the token is over', async () => {
    signInAs('ann')
    answer = whenUser('ann')
    let syncScope = cloud.beginLearningSync()
    const write = () => upsertLearningEvents([event], { syncScope })
    const questions = () => sent.filter(request => request.path === '/auth/v1/user').length
    await Promise.all([write(), write()])
    cloud.endLearningSync(syncScope)
    syncScope = cloud.beginLearningSync()
    vi.advanceTimersByTime(29_000)
    await write()
    expect(questions()).toBe(1)
    vi.advanceTimersByTime(1_000)
    await write()
    expect(questions()).toBe(2)
    cloud.session = session('ann', 3600, '2')
    await write()
    expect(questions()).toBe(3)
  })

  it('writes nothing after it ended, after a sign-out, or for somebody else', async () => {
    signInAs('ann')
    const refused = (syncScope: ReturnType<typeof cloud.beginLearningSync>) =>
      expect(upsertLearningEvents([event], { syncScope })).rejects.toMatchObject({ code: 'SESSION_CHANGED' })
    const ended = cloud.beginLearningSync()
    cloud.endLearningSync(ended)
    await refused(ended)
    answer = whenUser('bob')
    await refused(cloud.beginLearningSync())
    const open = cloud.beginLearningSync()
    void cloud.signOut()
    await refused(open)
    expect(sent.some(request => request.path.startsWith('/rest'))).toBe(false)
  })

  it('sends rows with the same fields, only those that the table has, under the owner', async () => {
    signInAs('ann')
    answer = whenUser('ann')
    const fromBook = {
      event_id: 'f',
      user_id: 'bob',
      source_revision_id: 'r',
      viewed_correct_detail: true,
      _progress_key: 'id:1',
    } as unknown as LearningEvent
    await upsertLearningEvents([event, fromBook])
    const [plain, sourced] = sent.at(-1)!.body as unknown as Record<string, unknown>[]
    expect(Object.keys(plain)).toEqual(Object.keys(sourced))
    expect(plain).toMatchObject({ user_id: 'ann', source_revision_id: null, viewed_correct_detail: false })
    expect(sourced).toMatchObject({ user_id: 'ann', source_revision_id: 'r', viewed_correct_detail: true })
    expect(sourced).not.toHaveProperty('_progress_key')
  })

  it('falls back to single writes only when the backend has no batch procedure', async () => {
    signInAs('ann')
    const batch = {
      id: 'b',
      day: '2026-03-31',
      snapshot: {},
      delta: { studySeconds: 5 },
      floor: {},
      bookDelta: {},
      bookFloor: {},
      resetAt: 0,
    }
    const send = (events = [event]) => applyLearningSyncBatch([], events, batch)
    const reply = (result: Answer) => {
      answer = request => (request.path === '/auth/v1/user' ? { body: { id: 'ann' } } : result)
    }
    await expect(send([])).rejects.toThrow('学习同步批次无效')
    await expect(send(Array(101).fill(event))).rejects.toThrow('学习同步批次无效')
    reply({ body: { daily: { user_id: 'ann', study_date: '2026-03-30' } } })
    await expect(send()).rejects.toThrow('学习同步结果无效')
    reply({ status: 404, body: { message: 'gone' } })
    await expect(send()).rejects.toThrow('gone')
    reply({ status: 404, body: { code: 'PGRST202' } })
    expect(await send()).toBeNull()
    const before = sent.length
    expect(await send()).toBeNull()
    expect(sent).toHaveLength(before)
    await expect(applyDailyIncrement(batch)).rejects.toThrow('学习统计同步服务需要更新')
  })
})
