/*
 * Checks how story text is cleaned and searched for its words, then runs whole story generations
 * through the gateway. The first tests are pure text work. Those under the gateway sign in a new
 * account each and let requests go to the real backend, except where a test puts failures in front
 * of it. Progress notices and the recorded gateway calls show which parts were asked for, in what
 * order, and what a later run may reuse.
 */
import { afterEach, beforeEach, describe, expect, it, test, vi } from 'vitest'
import { withoutFence } from '../../../supabase/functions/_shared/marks.ts'
import { aiStoryEnglishSection, storyOf } from '../../../supabase/functions/_shared/story.ts'
import { makeAccount } from '../../../tests/support/accounts.ts'
import { signInAs } from '../cloud.fixture.ts'
import { AppError } from '../errors.ts'
import * as ai from './ai.ts'
import { type AiStoryProgress, generateAiStory, type StoryRequest } from './stories.ts'
import { aiStoryMissingLimit, aiStoryMissingWords } from './story-text.ts'

// With `spy` the real functions keep running and their calls are recorded, until a test sets an
// implementation of its own.
vi.mock('./ai.ts', { spy: true })
const gateway = vi.mocked(ai.aiGatewayRequest)
/** What the gateway was asked for, and which part of it. */
const asked = () => gateway.mock.calls.map(([action, payload]) => [action, ...Object.values(payload).filter(Number.isInteger)].join(' '))

it.each([
  ['abandon', true],
  ['ABANDONED', true],
  ['take off', true],
  ['take … into account', true],
  ['go', true],
  ['well-known', true],
  ['teacher', true],
  ['ban', false],
  ['off take', false],
  ['Chinese', false],
  ['…', false],
])('%s is in the English text: %s', (word, isThere) => {
  // Each trap has its place here: `ban` is only part of `abandoned`, `off take` has the wrong
  // order, and `Chinese` stands only in the title and after the translation heading. The last line
  // repeats the refused words, so searching beyond the English section would find them.
  const story = `# Chinese\n## English Story\nThe teacher's well-known plane took off,\nthen abandoned its way and went home; nobody took the heavy rain into account.\n## 中文译文\nban off take Chinese`
  expect(aiStoryMissingWords([story], [word])).toEqual(isThere ? [] : [word])
})

it('reads whatever a provider sends at once', () => {
  // Measures processor time, not the clock, so waiting for other processes doesn't count. The
  // result is in microseconds; divided by 1000 it must stay below 3000 ms.
  const begun = process.cpuUsage()
  expect(aiStoryMissingWords([`${'## English Story\n'.repeat(100_000)}中`], ['go'])).toEqual(['go'])
  const story = `## English Story\n${'a b '.repeat(2000)}\n## 中文译文`
  // The first phrase has twelve gaps and a `z` that never comes, which would make a backtracking
  // search try a vast number of combinations. The second is there, so exactly one is missing.
  expect(aiStoryMissingWords([story], [`a ${'… '.repeat(12)}z`, 'a … b'])).toHaveLength(1)
  expect(process.cpuUsage(begun).user / 1000).toBeLessThan(3000)
})

test('a story has no marks and words around it', () => {
  const story = '# The Lamp\n## English Story\nShe kindled a fire. 2 * 3 * 4\n## 中文译文\n她点燃了火。'
  // Emphasis must go while the lone asterisks in `2 * 3 * 4` stay.
  const marked = story.replace('kindled', '**kindled**').replace('fire', '*fire*').replace('The Lamp', '__The Lamp__')
  for (const answer of [marked, `好的，以下是结果：\n\`\`\`markdown\n${marked}\n\`\`\`\n希望你喜欢！`]) expect(storyOf(answer)).toBe(story)
  const untitled = story.slice(story.indexOf('## '))
  // Each pair is a title as sent and as expected; with no second entry the title must stay as it
  // is.
  for (const [title, bare] of [
    ['**The Lamp**', 'The Lamp'],
    ['### The Lamp'],
    ['Title: The Lamp'],
    ['**Title:** The Lamp', 'Title: The Lamp'],
  ]) {
    // The greeting goes, and so does the rule `---`, but its line break stays, hence three breaks
    // after the title.
    expect(storyOf(`好的，以下是结果：\n\n${title}\n\n---\n${untitled}`)).toBe(`${bare ?? title}\n\n\n${untitled}`)
  }
  for (const greeting of ['好的，以下是结果：', "Sure! Here's your story 😊"]) expect(storyOf(`${greeting}\n\n${untitled}`)).toBe(untitled)
  // Headings come in other wordings and marks, and in the last case the English one is missing
  // altogether, yet the same section must be found.
  for (const [english, chinese] of [
    ['English Story:', '中文译文：'],
    ['**📖 English Story**', '### 【中文翻译】'],
    ['', '**Chinese Translation**'],
  ]) {
    const written = `好的！\n\n**The Lamp**\n\n${english}\n\nShe kindled a fire.\n\n${chinese}\n\n她点燃了火。`
    expect(aiStoryEnglishSection(storyOf(written)), chinese).toBe('She kindled a fire.')
  }
  expect(withoutFence(`\`\`\`text\n${story}\n\`\`\`\n`)).toBe(story)
})

test('so many words may be missing', () => {
  // The four results fit a twentieth of the words, rounded up: 61 / 20 = 3.05 gives 4, and 3 / 20
  // = 0.15 still gives 1.
  expect([3, 60, 61, 500].map(count => aiStoryMissingLimit(Array(count).fill('a')))).toEqual([1, 3, 4, 25])
})

describe('through the gateway', () => {
  beforeEach(async () => signInAs(await makeAccount()))
  // Drops the recorded calls and the test's own implementation, so failures set in one test don't
  // reach the next.
  afterEach(() => gateway.mockReset())

  const words = (count: number, start = 'w') => Array.from({ length: count }, (_, i) => `${start}${i}`)
  const request = (changes: Partial<StoryRequest> = {}): StoryRequest => ({
    words: words(130),
    level: 'beginner',
    hints: [],
    signal: new AbortController().signal,
    ...changes,
  })

  test('the words become stories, and those that are left out get another one', async () => {
    const notices: AiStoryProgress[] = []
    const all = [...words(70), ...words(5, 'zz')]
    const result = await generateAiStory(request({ words: all, onProgress: notice => notices.push(notice) }))
    // The total grows from 2 to 3 only after the supplement is announced, because the missing
    // words are known only once both stories are there.
    expect(notices.map(({ stage, completed, total }) => [stage, completed, total].join(' '))).toEqual([
      ...['planning 0 0', 'generating 0 2', 'generating 1 2', 'generating 2 2', 'supplement 2 2', 'generating 3 3'],
    ])
    expect(notices[4].missingCount).toBe(5)
    expect(result).toMatchObject({ missing_words: [], incomplete: false, usage: { used: 3 } })
    // 37 + 38 = 75 covers all the words, the five `zz` ones included. These appear a second time
    // in the supplement.
    expect(result.articles.map(({ words, supplement }) => [words.length, supplement])).toEqual([
      [37, undefined],
      [38, undefined],
      [5, true],
    ])
  })

  test('what failed is asked for again when the service has said so, and nothing that is there is paid for twice', async () => {
    // The imported `ai` module is the mocked one; calling its function from the mock's own
    // implementation would recurse without end.
    const { aiGatewayRequest } = await vi.importActual<typeof ai>('./ai.ts')
    const pauses: number[] = []
    const { setTimeout: later } = globalThis
    const timeout = vi.spyOn(globalThis, 'setTimeout').mockImplementation(((run: () => void, ms: number, ...rest: []) => {
      // Only the two expected retry pauses are recorded and cut to zero; other timers keep their
      // time.
      if (ms !== 15_000 && ms !== 2200) return later(run, ms, ...rest)
      pauses.push(ms)
      return later(run, 0)
    }) as typeof setTimeout)
    // Thrown one after another: the first names its own wait, the second leaves the wait to the
    // generator (2200 ms), and the third isn't tried again.
    const failures = [
      new AppError('忙', { status: 503, retryAfterMs: 15_000 }),
      new AppError('忙', { status: 502 }),
      new AppError('不行', { data: { code: 'PROVIDER_CONTENT_FILTER' } }),
    ]
    gateway.mockImplementation(async (action, payload, options) => {
      // `part_index` counts from zero, so this is the story that the message calls 2/3. Once the
      // three failures are used up, the part goes through.
      if ((payload as { part_index?: number }).part_index === 1 && failures.length > 0) throw failures.shift()
      return aiGatewayRequest(action, payload, options)
    })
    const notices: AiStoryProgress[] = []
    const onProgress = (notice: AiStoryProgress) => notices.push(notice)
    await expect(generateAiStory(request({ onProgress }))).rejects.toMatchObject({
      message: '第 2/3 篇生成失败：不行',
      code: 'PROVIDER_CONTENT_FILTER',
    })
    timeout.mockRestore()
    expect(pauses).toEqual([15_000, 2200])

    const { plan } = notices.find(notice => notice.plan)!
    // The last notice with a result holds the first and third stories, which were kept although
    // the second failed.
    const { articles } = notices.findLast(notice => notice.result)!.result!
    expect(articles).toHaveLength(2)
    // Forgets the calls but keeps the implementation, so the next check sees only the second run.
    gateway.mockClear()
    const result = await generateAiStory(request({ earlier: { plan, articles } }))
    expect(asked()).toEqual(['story-part 1'])
    // The words in their first order show that the new story was put between the two kept ones.
    expect(result.articles.flatMap(article => article.words)).toEqual(words(130))
    // Two stories from the first run and one from this. The thrown failures never reached the
    // backend, so they don't count.
    expect(result.usage).toMatchObject({ used: 3 })
  })

  // Statuses 401 and 402 get advice in place of the provider's words, while 422 and 403 keep their
  // message. The last case isn't an `AppError`, so its text is replaced by a general one, even
  // with a code attached.
  test.each([
    [new AppError('Incorrect API key provided', { status: 401 }), '接口密钥无效，请在 AI 接口设置中更正'],
    [new AppError('Insufficient balance', { status: 402 }), '接口余额不足，请充值后再试'],
    [new AppError('The model x does not exist', { status: 422 }), 'The model x does not exist'],
    [new AppError('本月 AI 预算不足', { status: 403 }), '本月 AI 预算不足'],
    [Object.assign(new TypeError('Failed to fetch'), { data: { code: 'DAILY_LIMIT' } }), '请稍后重试'],
  ])('why a story failed is told: %s', async (failure, reason) => {
    const { aiGatewayRequest } = await vi.importActual<typeof ai>('./ai.ts')
    gateway.mockImplementation(async (action, payload, options) => {
      // Planning still goes through; three words make a single story, hence 1/1.
      if (action === 'story-part') throw failure
      return aiGatewayRequest(action, payload, options)
    })
    await expect(generateAiStory(request({ words: words(3) }))).rejects.toThrow(`第 1/1 篇生成失败：${reason}`)
  })

  test('a cancellation ends all', async () => {
    const cancel = new AbortController()
    // Cancels from within the notice that the first of three stories is done. The third part must
    // then never be asked for, and the error stays an `AbortError` instead of becoming a failed
    // story.
    const generation = generateAiStory(request({ signal: cancel.signal, onProgress: ({ completed }) => completed === 1 && cancel.abort() }))
    await expect(generation).rejects.toMatchObject({ name: 'AbortError' })
    expect(asked()).not.toContain('story-part 2')
  })
})
