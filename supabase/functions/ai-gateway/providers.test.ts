/*
 * Starts one gateway for all cases and sends it requests over imitated AI relays, one kind of
 * behaviour per table row. Each case makes a new student, saves the row's model and format as the
 * relay `first`, runs the administrator's connection test and then asks as the student. The first
 * table holds relays that must answer, the second those that must fail with a given message. Since
 * the cases share the gateway, each one saves its relays before it asks anything.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { DEMONSTRATION_KEY } from '../../../server/stand-ins/ai-provider.ts'
import { directAiProviderRequest } from '../../../src/cloud/ai/direct.ts'
import { storyMessages } from '../_shared/story.ts'
import { chat, eventsOf, startGateway } from './gateway.fixture.ts'

let gateway: Awaited<ReturnType<typeof startGateway>>
beforeAll(async () => {
  // The spy is not restored in this file, so errors logged on purpose by the failing relays stay
  // out of the output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  gateway = await startGateway()
})
afterAll(() => gateway.server.close())

/**
 * Has to match the sentence that `testRelay` builds, character for character, because `limits` is
 * compared with `toEqual`.
 */
const SHORT = (most: number) => `一次最多写 ${most} token，长文章和大词书可能写不完`
const CHAT = 'openai_chat_completions'
const MESSAGES = 'anthropic_messages'

/** Each answers everything. `limits`: what the administrator is told that it can't do. */
const ANSWERING: [model: string, format: typeof CHAT | typeof MESSAGES, limits?: string[]][] = [
  ['demonstration', CHAT],
  ['demonstration', MESSAGES],
  ['thinks-apart', CHAT, ['不能识别图片']],
  ['thinks-aloud', CHAT],
  ['thinks-unopened', CHAT],
  ['own-temperature', CHAT],
  ['renamed-length', CHAT],
  ['short-answers', CHAT, [SHORT(8192)]],
  ['small-window', CHAT, [SHORT(4096)]],
  ['streams-only', CHAT],
  ['no-system', CHAT],
  ['only-turns', CHAT],
  ['never-streams', CHAT, ['回答写完才能显示，不能边写边看']],
  ['typed-events', MESSAGES],
  ['typed-events-short', MESSAGES, [SHORT(4096)]],
]

test.each(ANSWERING)('%s (%s) passes the test, translates, replies, streams, plans and writes', async (model, format, limits = []) => {
  const student = await gateway.person('student')
  await gateway.relay('first', { model, format })
  const ask = (body: object) => gateway.ask(student, body)
  // A row without limits expects an empty list, so a relay that is wrongly said to lack something
  // fails here too.
  expect((await gateway.ask(gateway.admin, { action: 'test', provider: 'first' })).body).toEqual({ provider: 'first', model, limits })

  const word = await ask({ action: 'word-translate', word: 'adapt' })
  expect(word.body).toMatchObject({ word: 'adapt', meaning_zh: expect.stringContaining('适应'), quota: { used: 1 } })

  const sentence = await ask({ action: 'article-translate', content: 'He came home.', target_language: 'zh', scope: 'sentence' })
  expect(sentence.body.content).toContain('He came home.')

  const whole = await ask(chat('你好'))
  const { answer } = whole.body.value as { answer: string }
  // The flag `s` lets `.*` run across line breaks. Both ends are fixed, so an answer that is cut
  // off, or has reasoning in front of it, does not match.
  expect(answer).toMatch(/^（演示回答.*> 管理员可以在“后台 AI 配置”里添加。$/s)
  // What it costs is what the provider has counted, not a guess.
  expect((whole.body.usage as { input_tokens: number }).input_tokens).toBeLessThan(500)
  // The last event carries the whole result, those before it pieces of text. Joined, the pieces
  // have to give the same answer, whether they came as many or as one.
  const streamed = eventsOf(await ask(chat('你好', { stream: true })))
  expect(streamed.at(-1)).toMatchObject({ type: 'result', result: { value: { answer } } })
  expect(
    streamed
      .slice(0, -1)
      .map(({ text }) => text)
      .join('')
      .trim(),
  ).toBe(answer)

  const tools = [{ name: 'open_page', description: '打开页面', inputSchema: {} }]
  const messages = [
    { role: 'user', content: '你好' },
    { role: 'assistant', content: '{}' },
    { role: 'user', content: '打开设置' },
  ]
  const step = await ask({ action: 'assistant', messages, tools, app_context: { role: 'student' } })
  expect(step.body.toolCalls).toMatchObject([{ name: 'open_page', arguments: { route: 'display-settings' } }])

  // As a provider of the learner's own.
  const own = { apiFormat: format, baseUrl: `${gateway.server.url}/ai-provider/v1`, model, apiKey: DEMONSTRATION_KEY }
  const story = storyMessages(['adapt'], 'beginner', [{ word: 'adapt', meaning_zh: '适应' }])
  expect((await directAiProviderRequest(own, story)).content).toMatch(/^# A Short Demonstration/)
  expect((await directAiProviderRequest(own, [{ role: 'user', content: 'Reply with OK only.' }], { minimal: true })).content).toBe('OK')
})

/** These can't answer, and say so in ways of their own. */
test.each([
  ['refuses-politely', CHAT, 'AI 接口密钥无效，请联系管理员'],
  ['empty-politely', CHAT, 'AI 服务余额不足，请联系管理员'],
  ['empty-busy', CHAT, 'AI 服务余额不足，请联系管理员'],
  ['empty-forbidden', CHAT, 'AI 服务余额不足，请联系管理员'],
  ['typed-events-failing', MESSAGES, 'AI 服务暂时繁忙，请稍后重试'],
  ['fails-in-stream', CHAT, 'AI 服务暂时繁忙，请稍后重试'],
  ['typed-events', CHAT, 'AI 服务没有接受这次请求，请稍后重试'],
  ['broken', CHAT, '能连接，但不按要求的格式（JSON）回答，翻译、词书和助手都用不了'],
])('%s (%s) says why it does not answer, costs nothing, and another one does', async (model, format, error) => {
  const student = await gateway.person('student')
  await gateway.relay('first', { model, format })
  // With `second` switched off, the failure of `first` reaches the student instead of being
  // covered by another relay.
  await gateway.relay('second', { enabled: false })
  expect((await gateway.ask(gateway.admin, { action: 'test', provider: 'first' })).body.error).toBe(error)
  // This message comes from the connection test's own check for JSON, so the chat below is not
  // expected to repeat it.
  if (model === 'broken') return
  const refused = await gateway.ask(student, chat('你好'))
  expect(refused.body).toMatchObject({ error, quota: { remaining_points: 1_000_000 } })
  await gateway.relay('second')
  expect((await gateway.ask(student, chat('你好'))).status).toBe(200)
})
