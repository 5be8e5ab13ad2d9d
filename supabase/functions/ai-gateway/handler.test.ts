/*
 * Runs the gateway end to end against a started server, with a demonstration provider or a
 * misbehaving local one behind its relays. One server serves all tests, so relays, budgets and
 * money spent carry over from one to the next. Before each test a new student signs up, whose
 * allowances are unused, and the two relays are put back to their usual settings. Tests then
 * change a relay, ask as the student and check the answer's code, the allowance or the budget.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { DEMONSTRATION_KEY } from '../../../server/stand-ins/ai-provider.ts'
import { chat, eventsOf, type GatewayAnswer, startGateway } from './gateway.fixture.ts'
import { generationJob, withoutMark } from './jobs.ts'
import type { Said } from './provider.ts'

let gateway: Awaited<ReturnType<typeof startGateway>>
let server: (typeof gateway)['server']
let admin: string
let student: string
/**
 * Keeps the expected failures out of the test output and records them, so that afterAll can check
 * that the demonstration key was in none of them.
 */
const logged = vi.spyOn(console, 'error').mockImplementation(() => {})

const ask = (body: object, token = student) => gateway.ask(token, body)
const manage: (typeof gateway)['manage'] = (...call) => gateway.manage(...call)
const person = (role: string) => gateway.person(role)
/**
 * Each call sets the variable anew, so the short patience of 1500 ms for one case doesn't last
 * into the next.
 */
const relay: (typeof gateway)['relay'] = (provider, settings = {}) => {
  // Only who never answers is left soon.
  process.env.AI_PATIENCE_MS = settings.model === 'slow' || settings.url?.endsWith('/endless') ? '1500' : ''
  return gateway.relay(provider, settings)
}

beforeAll(async () => {
  gateway = await startGateway()
  ;({ server, admin } = gateway)
})
afterAll(() => {
  expect(JSON.stringify(logged.mock.calls)).not.toContain(DEMONSTRATION_KEY)
  return server.close()
})
// The second relay is entered but disabled, so the first one answers alone unless a test enables
// the other.
beforeEach(async () => {
  student = await person('student')
  await relay('first')
  await relay('second', { enabled: false })
})

test('a key goes in and never comes out, and only administrators manage relays', async () => {
  const key = 'sk-a-secret-that-nobody-reads-1234'
  const saved = await relay('first', { key })
  expect(saved.body).toMatchObject({ provider: 'first', has_api_key: true, api_key_last_four: '1234' })
  // Casting whole rows to text searches every column at once. The key contains the word "secret",
  // which is what is looked for below.
  const rows = await server.db.transaction([
    { text: 'select r::text from public.ai_relays r union all select s::text from vault.secrets s' },
  ])
  expect(JSON.stringify([saved.body, (await manage('admin_list_ai_provider_configs', {})).body, rows])).not.toContain('secret')
  const binding = { p_provider: 'first', p_api_format: 'openai_chat_completions', p_base_url: 'https://host/v1', p_model: 'm' }
  const cleared = { ...binding, p_enabled: false, p_is_default: false, p_daily_user_limit: 20, p_api_key: null, p_clear_key: true }
  expect((await manage('admin_save_ai_provider_config', cleared)).body).toMatchObject({ has_api_key: false, api_key_last_four: '' })
  // Each statement gives its own list of rows, so [[]] means that the one query found nothing.
  expect(await server.db.transaction([{ text: "select from vault.secrets where name = 'ai_relay first'" }])).toEqual([[]])
  // A restored backup names keys that it doesn't hold: one that is entered anew counts.
  await relay('first')
  await server.db.transaction([{ text: 'delete from vault.secrets where true' }])
  await relay('first')
  expect((await ask({ action: 'word-translate', word: 'adapt' })).status).toBe(200)
  for (const name of ['admin_list_ai_provider_configs', 'admin_get_ai_money_budget', 'admin_get_ai_assistant_config']) {
    expect((await manage(name, {}, student)).status).toBe(403)
  }
  // This procedure is refused even to an administrator.
  expect((await manage('take_ai_relay', { p_user_id: null, p_id: null, p_input_tokens: 1, p_output_tokens: 1 }, admin)).status).toBe(403)
  expect((await ask({ action: 'test', provider: 'first' })).status).toBe(403)
  // In turn: a private address without TLS, a user name in the address, a query string, and a path
  // that already ends in an endpoint.
  for (const url of ['http://10.0.0.1/v1', 'https://user@host/v1', 'https://host/v1?x=1', 'https://host/v1/messages']) {
    expect((await relay('first', { url })).status).toBe(400)
  }
})

test('every failure of a provider has its sentence, costs no allowance, and a retry asks again', async () => {
  const cases = [
    [{ key: 'wrong' }, 502, 'PROVIDER_AUTH_FAILED', 'AI 接口密钥无效，请联系管理员'],
    [{ model: 'unknown' }, 502, 'PROVIDER_NOT_FOUND', 'AI 接口地址或模型名称无效，请联系管理员'],
    [{ model: 'broke' }, 502, 'PROVIDER_BALANCE_EMPTY', 'AI 服务余额不足，请联系管理员'],
    [{ model: 'refused' }, 502, 'PROVIDER_CONTENT_FILTER', '内容未通过 AI 服务的安全审核，请修改后重试'],
    [{ model: 'filter' }, 502, 'PROVIDER_CONTENT_FILTER', '内容未通过 AI 服务的安全审核，请修改后重试'],
    [{ model: 'cut' }, 502, 'PROVIDER_STREAM_INTERRUPTED', 'AI 回复中断，请稍后继续'],
    [{ model: 'broken' }, 502, 'ASSISTANT_INVALID_RESPONSE', 'AI 返回的内容格式不正确，请重试'],
    [{ model: 'long' }, 502, 'ASSISTANT_OUTPUT_INCOMPLETE', 'AI 的回答过长，没有写完，请缩小范围后重试'],
    [{ model: 'slow' }, 504, 'PROVIDER_TIMEOUT', 'AI 响应超时，请稍后重试'],
    [{ model: 'down' }, 503, 'PROVIDER_OVERLOADED', 'AI 服务暂时繁忙，请稍后重试'],
  ] as const
  // The object is shared by all cases and gets a new operation_id in each, so no case repeats the
  // operation of the one before.
  const request = { action: 'word-translate', word: 'adapt', operation_id: '' }
  for (const [settings, status, code, error] of cases) {
    await relay('first', settings)
    request.operation_id = crypto.randomUUID()
    const answer = await ask(request)
    expect([answer.status, answer.body.code, answer.body.error]).toEqual([status, code, error])
    expect(answer.body.quota).toMatchObject({ used: 0 })
  }
  // Each of them may have cost money: they end as well.
  await server.serviceRequest('/rest/v1/ai_operations?state=eq.failed', { method: 'PATCH', body: { attempts: 20 } })
  // The relay from the last case is still down, yet the answer is the daily limit and not
  // PROVIDER_OVERLOADED: failed attempts are counted although the quota above showed none used.
  expect((await ask({ ...request, operation_id: crypto.randomUUID() })).body.code).toBe('WORD_TRANSLATION_DAILY_LIMIT')
})

test('an overloaded relay gives way to the next, and only when all are, the service asks for a pause', async () => {
  await relay('first', { model: 'busy' })
  await relay('second')
  expect((await ask({ action: 'word-translate', word: 'adapt' })).status).toBe(200)
  // toEqual allows no further fields, so a test of a relay gives its name, its model and its
  // limits and nothing else.
  expect((await ask({ action: 'test', provider: 'second' }, admin)).body).toEqual({
    provider: 'second',
    model: 'demonstration',
    limits: [],
  })
  await relay('second', { model: 'busy' })
  const refused = await ask({ action: 'word-translate', word: 'adapt' })
  // The header tells the client when to come back. A test of one single relay, below, gets the
  // same status without it.
  expect([refused.status, refused.headers.get('retry-after')]).toEqual([503, '15'])
  const tested = await ask({ action: 'test', provider: 'second' }, admin)
  expect([tested.status, tested.headers.get('retry-after')]).toEqual([503, null])
})

test('fifty requests at once exceed neither an allowance nor a budget', async () => {
  // Gives a different word for each index: 0 is "wordaa", 27 is "wordbb" and 49 is "wordxb". The
  // second round adds an x, so it repeats no word of the first.
  const spell = (i: number) => `word${String.fromCharCode(97 + (i % 26), 97 + Math.floor(i / 26))}`
  const all = (price: number) =>
    Promise.all(Array.from({ length: 50 }, (_, i) => ask({ action: 'word-translate', word: spell(i) + (price ? 'x' : '') })))
  const codes = (answers: GatewayAnswer[]) => answers.map(({ status, body }) => (status === 200 ? 'ok' : String(body.code)))
  const first = codes(await all(0))
  // Relays are entered with a daily limit of 20 for each user, so 20 of the 50 pass and 30 are
  // refused, even though all arrive together.
  expect(first.filter(code => code === 'ok')).toHaveLength(20)
  expect(first.filter(code => code === 'WORD_TRANSLATION_DAILY_LIMIT')).toHaveLength(30)

  // Each of these costs at most 5000 tokens, and really some 300: all twenty fit neither at once nor one after the other.
  student = await person('student')
  // At this price a token costs one unit. Twenty answers of some 300 tokens would come to about
  // 6000, twice the limit.
  const limit = 3000
  await relay('first', { price: 1_000_000, limit })
  // The total is set far above the relay's own limit, so that it is the relay's limit that
  // refuses.
  await manage('admin_save_ai_money_budget', { p_scope: 'total', p_monthly_limit: 1_000_000 })
  const second = codes(await all(1))
  expect(second).toContain('ok')
  expect(second).toContain('MONTHLY_LIMIT')
  const { configs } = (await manage('admin_get_ai_money_budget', {})).body as unknown as { configs: { scope: string; used: number }[] }
  const [total, used] = ['total', 'first'].map(scope => configs.find(row => row.scope === scope)!.used)
  expect(used).toBeGreaterThan(0)
  expect(used).toBeLessThanOrEqual(limit)
  // Every relay before this one was free, so the total holds just what this relay has spent.
  expect(total).toBe(used)
})

test('a small budget pays for as long an answer as it has room for, and for nothing more', async () => {
  await manage('admin_save_ai_money_budget', { p_scope: 'total', p_monthly_limit: 1_000_000_000 })
  const spent = async (scope: string) => {
    const { configs } = (await manage('admin_get_ai_money_budget', {})).body as unknown as { configs: { scope: string; used: number }[] }
    return configs.find(row => row.scope === scope)!.used
  }
  // A millionth for each token. The greatest use would be 4000 for the answer, and some 800 for the question.
  for (const [model, outcome] of [
    ['demonstration', { word: 'adapt' }],
    ['thinks-apart', { code: 'MONTHLY_LIMIT', error: '本月 AI 预算不足，请联系管理员' }],
  ] as const) {
    // Money spent stays on the books between tests, so the room is counted from what is already
    // used. 2000 is less than the greatest use of some 4800: the request passes only if the answer
    // is allowed fewer tokens.
    const limit = (await spent('first')) + 2000
    await relay('first', { model, price: 1_000_000, limit })
    expect((await ask({ action: 'word-translate', word: 'adapt' })).body).toMatchObject(outcome)
    expect(await spent('first')).toBeLessThanOrEqual(limit)
  }
})

test('a reply is streamed, kept for a repetition, and says when only the application can do it', async () => {
  const request = chat('你好', { stream: true })
  // Reversing puts the result first, where it can be taken off. The pieces are then in reverse too
  // and are turned back before they are joined.
  const [last, ...deltas] = eventsOf(await ask(request)).reverse()
  expect(deltas.length).toBeGreaterThan(10)
  const written = deltas
    .reverse()
    .map(event => event.text)
    .join('')
  expect(last).toMatchObject({ type: 'result', result: { value: { answer: written, claims: false } } })

  // A settled operation has no pieces to send, so the repetition comes as plain JSON although it
  // asks for a stream. That is why value is at the top here and inside result above.
  const again = await ask(request)
  expect(again.body).toMatchObject({ value: { answer: written }, usage: last.result.usage, quota: last.result.quota })
  // The same id with other input is another request, and it is refused rather than given the kept
  // answer.
  expect((await ask({ ...request, input: {} })).body.code).toBe('ASSISTANT_STEP_SETTLED')
  const routed = { conversation: [{ role: 'user', content: '/open_page {"route":"home"}' }], autoRoute: true }
  // No piece was shown before the result was known, so this comes as plain JSON as well.
  expect((await ask(chat('', { stream: true, input: routed }))).body.value).toEqual({ requiresApp: true })

  const { read } = generationJob('chat_reply', '', { autoRoute: true })
  // The mark counts on a line of its own even with polite words before it and a code fence around
  // it.
  const polite = { text: '好的，我来看看。\n```\n[[APP]]\n```', end: 'stop' } as Said
  expect(read(polite, { provider: '', model: '' })).toEqual({ value: { requiresApp: true } })
  const seen: string[] = []
  const show = withoutMark(text => seen.push(text))
  // One sign at a time is the hardest way to cut the text. "[1]" and "[[A]]" begin like the mark
  // and have to come through in the end, while the mark goes together with the space before it and
  // the full stop after it.
  for (const sign of '\n[1] 好[[A]] [[APP]]。') show(sign)
  expect(seen.join('')).toBe('\n[1] 好[[A]]')

  await relay('first', { model: 'long' })
  // A chat reply that grew too long is kept with a note at its end, whereas a word translation
  // from the same model fails with ASSISTANT_OUTPUT_INCOMPLETE.
  expect((await ask(chat('你好'))).body.value).toMatchObject({ answer: expect.stringMatching(/^（演示回答.+没有写完/s) })

  await relay('first', { model: 'cut' })
  // By the time the reply is cut, the HTTP status has been sent. The failure therefore comes as
  // the last event and carries its status inside.
  expect(eventsOf(await ask(chat('你好'.repeat(50), { stream: true }))).at(-1)).toMatchObject({
    type: 'error',
    code: 'PROVIDER_STREAM_INTERRUPTED',
    status: 502,
  })
})

test('a provider that leads elsewhere, floods or never ends is left at once', async () => {
  const seen: string[] = []
  let closed = 0
  // The first part of the path chooses the misbehaviour. "/talk/endless" therefore talks, and its
  // ending only makes the relay helper set the short patience.
  const respond = (request: IncomingMessage, response: ServerResponse) => {
    const [, kind] = request.url!.split('/')
    seen.push(kind!)
    // Counts connections that were closed before the answer was finished, which shows that the
    // gateway hung up. The redirect is finished at once and doesn't count.
    response.on('close', () => {
      if (!response.writableFinished) closed += 1
    })
    if (kind === 'redirect') return response.writeHead(307, { Location: '/elsewhere' }).end()
    response.writeHead(200, { 'Content-Type': 'application/json' })
    const word = 'data: {"choices":[{"index":0,"delta":{"content":"more "}}]}\n\n'
    // Sends a piece that already carries its finish_reason and then leaves the connection open
    // without ending it.
    if (kind === 'held') return response.write(word.replace('"delta"', '"finish_reason":"stop","delta"'))
    // The flood is 50 blocks of 1 MiB, a millisecond apart. The others send 1000 small blocks 100
    // ms apart, about 100 seconds in all, far beyond the patience of 1.5 seconds.
    const block = kind === 'talk' ? word : Buffer.alloc(kind === 'flood' ? 1024 * 1024 : 1, ' ')
    const more = (left: number) => {
      if (response.destroyed || left === 0) return
      response.write(block)
      setTimeout(more, kind === 'flood' ? 1 : 100, left - 1)
    }
    more(kind === 'flood' ? 50 : 1000)
  }
  const bad = createServer(respond).listen(0, '127.0.0.1')
  await new Promise(done => bad.once('listening', done))
  const codes: unknown[] = []
  for (const kind of ['redirect', 'flood', 'endless']) {
    await relay('first', { url: `http://127.0.0.1:${(bad.address() as AddressInfo).port}/${kind}` })
    codes.push((await ask({ action: 'word-translate', word: 'adapt' })).body.code)
  }
  expect(codes).toEqual(['PROVIDER_REDIRECTED', 'PROVIDER_ANSWER_TOO_LARGE', 'PROVIDER_TIMEOUT'])
  // "elsewhere" is missing, so the redirect wasn't followed, and each address was asked only once.
  expect(seen).toEqual(['redirect', 'flood', 'endless'])
  // Flood and endless make two. The closing may reach this server after the gateway has answered,
  // hence the polling.
  await expect.poll(() => closed).toBe(2)

  // What it has written by then stays, in whatever way it was asked for.
  await relay('first', { url: `http://127.0.0.1:${(bad.address() as AddressInfo).port}/talk/endless` })
  const unfinished = { value: { answer: expect.stringMatching(/^more more .*没有写完/s) } }
  expect((await ask(chat('你好'))).body).toMatchObject(unfinished)
  expect(eventsOf(await ask(chat('你好', { stream: true }))).at(-1)).toMatchObject({ type: 'result', result: unfinished })
  // Both ways of asking the talking provider, whole and streamed, were hung up on: two more.
  await expect.poll(() => closed).toBe(4)

  // It had said all, and only left the connection open.
  await relay('first', { url: `http://127.0.0.1:${(bad.address() as AddressInfo).port}/held/endless` })
  expect((await ask(chat('你好'))).body).toMatchObject({ value: { answer: 'more' } })
  bad.close()
})

test('nobody makes others pay for more than the own allowances hold', async () => {
  const month = async () => {
    const { configs } = (await manage('admin_get_ai_money_budget', {})).body as unknown as { configs: { scope: string; used: number }[] }
    return configs.find(({ scope }) => scope === 'total')!.used
  }
  await relay('first', { price: 1_000_000, limit: 1_000_000_000 })
  await manage('admin_save_ai_money_budget', { p_scope: 'total', p_monthly_limit: 1_000_000_000 })
  const before = await month()
  // Each word carries 100,000 characters in a field that the question has no use for. If they were
  // sent on, the use checked below would far exceed 5000.
  const words = ['adapt', 'adopt'].map(word => ({ word, partOfSpeech: 'v.', meaning: '适应', more: 'x'.repeat(100_000) }))
  const mixedUp = { direction: 'en', question: 'adapt', correct_word: 'adapt', selected_word: 'adopt', words }
  expect((await ask({ action: 'word-distinction', ...mixedUp })).status).toBe(200)
  const plan = await ask({ action: 'story-plan', words: ['adapt', 'adopt', 'adept'] })
  // The token comes from a plan for three words, so a thousand words under it are refused.
  const supplement = { action: 'story-supplement', batch_token: plan.body.batch_token, words: Array(1000).fill('adapt') }
  expect((await ask(supplement)).body.code).toBe('INVALID_STORY_BATCH')
  expect((await month()) - before).toBeLessThan(5000)

  // The same id for something else doesn't make a failure forgotten.
  await relay('first', { model: 'broken' })
  const operation_id = crypto.randomUUID()
  await ask({ action: 'word-translate', word: 'adapt', operation_id })
  // The translation has failed under this id, and a chat may not take the id over. The row read
  // below has to be in its failed state still.
  expect((await ask(chat('你好', { operation_id }))).body.code).toBe('ASSISTANT_STEP_SETTLED')
  // The user's id is the sub claim in the second part of the access token.
  const { sub } = JSON.parse(atob(student.split('.')[1]!))
  const failed = await server.serviceRequest(`/rest/v1/ai_operations?user_id=eq.${sub}&allowance=eq.translations&select=state`)
  expect(failed).toEqual([{ state: 'failed' }])

  // The provider may have done all of the work for an answer that came too late.
  await relay('first', { model: 'slow' })
  const { status, body } = await ask(chat('x'.repeat(100_000)))
  expect([status, body.code]).toEqual([504, 'PROVIDER_TIMEOUT'])
  // A timeout is charged here, since points are gone although no answer came.
  expect((body.quota as { remaining_points: number }).remaining_points).toBeLessThan(980_000)
})
