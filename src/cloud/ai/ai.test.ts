/*
 * Checks the AI gateway client from the caller's side: translations, the assistant, stories,
 * pauses, streamed replies and relay settings. The signed-in session is shared module state, so
 * the first group spends one student's allowance across its tests, while later tests sign in for
 * themselves. The pause and stream tests replace the global `fetch` with prepared responses, which
 * leaves only the client's own reading of headers, bodies and streams to be judged. Since a
 * remembered pause belongs to one session identity, a new sign-in also keeps one case from
 * blocking the next.
 */
import { beforeAll, describe, expect, it, test, vi } from 'vitest'
import { makeAccount } from '../../../tests/support/accounts.ts'
import { signInAs } from '../cloud.fixture.ts'
import {
  aiGatewayRequest,
  assistantGenerate,
  assistantStep,
  generateWordDistinction,
  getAssistantQuota,
  getWordDistinctionQuota,
  translateArticle,
  translateWord,
} from './ai.ts'
import { getAiProviderConfigs, saveAiMoneyBudget, saveAiProviderConfig } from './relays.ts'

beforeAll(async () => signInAs(await makeAccount('student')))

describe('through the gateway', () => {
  test('words are translated and told apart within a daily allowance', async () => {
    // The id goes out in upper case first and in lower case afterwards. Both are lowered before
    // sending, so the second call repeats the first operation and gets the same answer, with
    // `used` still at 1.
    const operationId = crypto.randomUUID()
    const first = await translateWord('Adapt', { operationId: operationId.toUpperCase() })
    expect(first).toMatchObject({ word: 'adapt', quota: { limit: 20, used: 1 } })
    expect(await translateWord('adapt', { operationId })).toEqual(first)
    // An operation id is bound to its word: using it again for another word is a conflict, not a
    // new translation.
    await expect(translateWord('adopt', { operationId })).rejects.toMatchObject({ code: 'WORD_TRANSLATION_OPERATION_CONFLICT' })

    const words = [
      { word: 'adapt', partOfSpeech: 'v.', meaning: '适应' },
      { word: 'adopt', partOfSpeech: 'v.', meaning: '采用；收养' },
    ]
    const question = { direction: 'en-to-zh', question: 'adapt', correct_word: 'adapt', selected_word: 'adopt', words } as const
    const { distinction, quota } = await generateWordDistinction({ ...question, words })
    expect(distinction).toMatchObject({ schemaVersion: 1, status: 'ok', words, examples: [{ word: 'adapt' }, { word: 'adopt' }] })
    // Reading the quota costs nothing, so it must equal the one that came with the distinction.
    expect((await getWordDistinctionQuota()).quota).toEqual(quota)
    expect(new Date(quota!.resets_at).getTime()).toBeGreaterThan(Date.now())
  })

  test('articles are translated whole or sentence by sentence', async () => {
    expect((await translateArticle('A short text.\r\n\r\nIt ends here.')).content).toContain('It ends here.')
    // Without `lineBreaks` a single line end only separates sentences, and a blank line starts a
    // paragraph. The first three sentences therefore form one paragraph, joined by spaces, and
    // `1984` is the second.
    const english = 'Mr. Lee came home. He was tired!\nThe end.\n\n1984'
    const aligned = await translateArticle(english, { alignment: 'sentence-v1' })
    expect(aligned.paragraphPairs!.map(pair => pair.en)).toEqual(['Mr. Lee came home. He was tired! The end.', '1984'])
    // With `lineBreaks` the single line end divides paragraphs as well: two sentences before it
    // and one after it make three sentence pairs in two paragraph pairs.
    const lines = await translateArticle('他回家了。他很累！\n完。', { alignment: 'sentence-v1', targetLanguage: 'en', lineBreaks: true })
    expect([lines.sentencePairs!.map(pair => pair.zh), lines.paragraphPairs!.length]).toEqual([['他回家了。', '他很累！', '完。'], 2])
  })

  test('the assistant plans steps, writes replies and word books, and tells what is left', async () => {
    const before = await getAssistantQuota()
    const tools = [{ name: 'open_page', description: '打开页面', inputSchema: {} }]
    const step = await assistantStep({ messages: [{ role: 'user', content: '打开设置' }], tools, operationId: crypto.randomUUID() })
    expect(step.toolCalls).toMatchObject([{ name: 'open_page', arguments: { route: 'display-settings' } }])
    // This message leads to a call of a tool that isn't among those offered. The step is refused,
    // but the error still carries the token usage, so the caller can tell what the failed step
    // took.
    const unknown = assistantStep({ messages: [{ role: 'user', content: '/fly {}' }], tools })
    await expect(unknown).rejects.toMatchObject({ code: 'ASSISTANT_INVALID_TOOL', data: { usage: { total_tokens: expect.any(Number) } } })

    const pieces: string[] = []
    const input = { conversation: [{ role: 'user', content: '你好' }] }
    // Streaming needs both the kind `chat_reply` and an `onDelta`. The pieces, joined, must be
    // exactly the final answer, so a caller may show them before the end arrives.
    const reply = await assistantGenerate({ kind: 'chat_reply', prompt: '回答', input, onDelta: piece => pieces.push(piece) })
    expect(reply.value).toEqual({ answer: pieces.join(''), claims: false })
    expect(reply.quota!.remaining_points).toBeLessThan(before.remaining_points)

    const material = { content: 'They had to adapt, then adopt the plan.' }
    // The material holds both words, but `adopt` is already in the book, so only `adapt` may come
    // back as an entry.
    const book = await assistantGenerate({
      kind: 'wordbook',
      prompt: '整理',
      input: { title: 'A', quantity: 10, material, existingLemmas: ['adopt'] },
    })
    const { entries } = book.value as { entries: { lemma: string }[] }
    expect(entries.map(entry => entry.lemma)).toEqual(expect.arrayContaining(['adapt']))
    expect(entries.map(entry => entry.lemma)).not.toContain('adopt')
  })

  test('a story is planned, and each of its parts is counted once', async () => {
    // Makes 61 distinct words by pairing a letter with a round number: index 0 gives `wa0`, 26
    // gives `wa1` and 60 gives `wi2`.
    const words = Array.from({ length: 61 }, (_, i) => `w${String.fromCharCode(97 + (i % 26))}${Math.floor(i / 26)}`)
    const plan = await aiGatewayRequest<{ groups: string[][]; batch_token: string }>('story-plan', {
      words,
      level: 'beginner',
      meaning_hints: [],
    })
    // The groups, laid end to end, are the list itself: no word is lost, doubled or moved.
    expect(plan.groups.flat()).toEqual(words)
    // `part_index` counts from zero, so index 1 has to go with the words of `groups[1]`.
    const part = { batch_token: plan.batch_token, part_index: 1, words: plan.groups[1], meaning_hints: [] }
    const ask = () => aiGatewayRequest<{ article: { content: string }; usage: { used: number } }>('story-part', part)
    // The second request waits for the first. It gets the same article, and the count stays at 1.
    const [one, other] = [await ask(), await ask()]
    expect(one.article.content).toContain('## English Story')
    expect([other.article, one.usage.used, other.usage.used]).toEqual([one.article, 1, 1])
    // The batch token belongs to the account that planned the story, so another student can't use
    // it.
    signInAs(await makeAccount('student'))
    await expect(ask()).rejects.toMatchObject({ code: 'INVALID_STORY_BATCH' })
  })
})

describe('when the service asks for a pause', () => {
  // Each call builds a new `Response`, because a body can be read only once.
  const answers = (retryAfter: string, status = 503) =>
    vi.spyOn(globalThis, 'fetch').mockImplementation(async () => new Response('{}', { status, headers: { 'Retry-After': retryAfter } }))

  // Seconds are multiplied by 1000 and capped at 300,000 ms, so 600 s becomes five minutes. A date
  // counts only in the full HTTP form: one minute after the frozen clock gives 60,000, while a
  // missing weekday or a two-digit year gives no pause.
  it.each([
    ['120', 120_000],
    ['600', 300_000],
    ['0', 0],
    ['-5', 0],
    ['Wed, 01 Jan 2020 00:01:00 GMT', 60_000],
    ['01 Jan 2020 00:01:00 GMT', 0],
    ['Wed, 01 Jan 20 00:01:00 GMT', 0],
  ])('%s leaves it alone for %i ms', async (retryAfter, expected) => {
    const account = await makeAccount()
    signInAs(account)
    // Only `Date` is faked. The remaining wait is then exact to the millisecond, while real timers
    // keep running.
    vi.useFakeTimers({ now: Date.parse('2020-01-01T00:00:00Z'), toFake: ['Date'] })
    const sent = answers(retryAfter)
    try {
      await expect(aiGatewayRequest('word-translate-quota', {})).rejects.toMatchObject({ message: 'AI 服务暂不可用', status: 503 })
      // While a pause holds, this request is refused before `fetch`, which is why the count below
      // stays at 1. Without a pause it is sent and fails like the first.
      const second = aiGatewayRequest('word-translate-quota', {})
      if (!expected) await expect(second).rejects.toMatchObject({ message: 'AI 服务暂不可用' })
      else await expect(second).rejects.toMatchObject({ data: { code: 'AI_RETRY_LATER' }, retryAfterMs: expected })
      expect(sent).toHaveBeenCalledTimes(expected ? 1 : 2)
      // Signing in again makes a new session identity even for the same account. The clock hasn't
      // moved, so it is this change that drops the pause.
      signInAs(account)
      await expect(aiGatewayRequest('word-translate-quota', {})).rejects.toMatchObject({ message: 'AI 服务暂不可用' })
    } finally {
      sent.mockRestore()
      vi.useRealTimers()
    }
  })

  it('says so also when the hosting service has refused', async () => {
    signInAs(await makeAccount())
    const sent = answers('', 429)
    // A 429 whose body has no Chinese message gets the busy text instead of the general one.
    await expect(aiGatewayRequest('word-translate-quota', {})).rejects.toThrow('AI 服务暂时繁忙，请稍后重试')
    sent.mockRestore()
  })
})

const stream = (...chunks: string[]) =>
  vi.spyOn(globalThis, 'fetch').mockImplementation(async () => {
    const body = new ReadableStream({
      start(controller) {
        for (const chunk of chunks) controller.enqueue(new TextEncoder().encode(chunk))
        controller.close()
      },
    })
    return new Response(body, { headers: { 'Content-Type': 'application/x-ndjson; charset=utf-8' } })
  })

// The first case cuts a line inside a key, puts in a blank line and leaves out the last line end.
// In the long one, 2 ** 21 spaces equal the size limit by themselves, and the 28 bytes before them
// exceed it. A failure that names no status becomes 502.
it.each<[name: string, chunks: string[], outcome: object]>([
  ['in pieces', ['{"type":"delta","te', 'xt":"a"}\n\n{"type":"result","result":{"value":1}}'], { value: 1 }],
  ['without an end', ['{"type":"delta","text":"a"}\n'], { code: 'ASSISTANT_STREAM_INTERRUPTED' }],
  ['with another line', ['{"type":"delta","text":1}\n'], { code: 'ASSISTANT_STREAM_INTERRUPTED' }],
  ['too long', ['{"type":"delta","text":"a"}\n', ' '.repeat(2 ** 21)], { code: 'ASSISTANT_STREAM_INTERRUPTED' }],
  [
    'with a failure',
    ['{"type":"error","error":"忙","status":429,"retryAfter":30}\n'],
    { message: '忙', status: 429, retryAfterMs: expect.any(Number) },
  ],
  ['with a failure of no status', ['{"type":"error","error":"坏了"}\n'], { message: '坏了', status: 502 }],
])('reads a reply that comes %s', async (_, chunks, outcome) => {
  signInAs(await makeAccount())
  const sent = stream(...chunks)
  // `onDelta` is what makes the client read the body as a stream. The `catch` turns a failure into
  // a value, so one assertion serves both results and errors.
  const answer = aiGatewayRequest('assistant-generate', {}, { onDelta: () => {} }).catch(error => error)
  expect(await answer).toMatchObject(outcome)
  sent.mockRestore()
})

test('relays and budgets are checked before anything is sent', async () => {
  signInAs(await makeAccount('admin'))
  expect((await getAiProviderConfigs()).find(row => row.provider === 'demonstration')).toMatchObject({ has_api_key: true })
  const relay = {
    provider: 'relay_x',
    apiFormat: 'openai_chat_completions',
    baseUrl: 'https://ai.example/v1/',
    model: 'm',
    enabled: false,
    dailyUserLimit: 20,
  }
  // Each change is laid over a valid relay, so the message can only come from that one field.
  const refused: [object, string][] = [
    [{ provider: 'total' }, '请选择有效的后台中转线路'],
    [{ priority: 1.5 }, '优先级须为正整数'],
    [{ baseUrl: 'http://ai.example' }, '接口地址必须使用 HTTPS，且不能包含账号、查询参数或锚点'],
    [{ baseUrl: 'https://ai.example/chat/completions/' }, '请填写基础地址，不要包含 chat/completions 或 messages'],
    [{ dailyUserLimit: 201 }, '每日次数必须是 1–200 的整数'],
    [{ apiKey: 'a\tb' }, 'API 密钥格式无效'],
  ]
  for (const [change, message] of refused) await expect(saveAiProviderConfig({ ...relay, ...change })).rejects.toThrow(message)
  const prices = { scope: 'relay_x', monthlyLimit: '1000000', inputPrice: '12.5', outputPrice: 0 }
  // A leading zero and a seventh decimal are errors of form. The amount after the loop is well
  // formed but a millionth above the limit, and so gets the message about range.
  for (const monthlyLimit of ['01', '0.1234567']) {
    await expect(saveAiMoneyBudget({ ...prices, monthlyLimit })).rejects.toThrow('金额须为 0–1000000 元，最多六位小数')
  }
  await expect(saveAiMoneyBudget({ ...prices, monthlyLimit: '1000000.000001' })).rejects.toThrow('金额超出范围')
  await expect(saveAiMoneyBudget({ ...prices, cachedInputPrice: 13 })).rejects.toThrow('缓存输入单价不能高于输入单价')

  expect(await saveAiProviderConfig(relay)).toMatchObject({ provider: 'relay_x', base_url: 'https://ai.example/v1', has_api_key: false })
  const binding = { baseUrl: 'https://ai.example/v1', model: 'm', apiFormat: relay.apiFormat }
  const confirmed = async () => (await saveAiMoneyBudget({ ...prices, ...binding })).configs.find(row => row.scope === 'relay_x')
  // Amounts are kept in millionths: 12.5 becomes 12,500,000, and 1,000,000 becomes 1e12.
  expect(await confirmed()).toMatchObject({ monthly_limit: 1e12, input_price: 12_500_000, price_confirmed: true })
  // A price is confirmed for one address, model and format. Once the relay uses `other`, a binding
  // that still names `m` no longer confirms it.
  await saveAiProviderConfig({ ...relay, model: 'other' })
  expect(await confirmed()).toMatchObject({ price_confirmed: false })
})
