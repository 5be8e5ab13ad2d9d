/*
 * Tries the story page, the session and the article store together in a browser, with only the
 * generator replaced. By default a generation hangs until its signal is aborted; the tests play
 * the gateway by calling the `onProgress` of the latest request, then look at the page and at what
 * was stored. Other tests let the generator answer at once, or check the word box and its parsing.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { type Account, makeAccount } from '../../../tests/support/accounts.ts'
import * as store from '../../articles/store.ts'
import { toggleFavorite } from '../../articles/store.ts'
import { type AiStoryResult, generateAiStory, type StoryRequest } from '../../cloud/ai/stories.ts'
import { signInAs } from '../../cloud/cloud.fixture.ts'
import { aiStoryCancelledError } from '../../cloud/errors.ts'
import { syncDock } from '../../core/page/dock.ts'
import { render } from '../../core/page/render.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../../core/state.ts'
import { DAY_MS } from '../../engine/study-day.ts'
import { beginStory, cancelStory, clearStory, session } from './story.ts'
import { storyPage } from './story-page.ts'
import { aiStoryMeaningHints, fillAiStoryWordInput, parseWords } from './story-words.ts'

vi.mock('../../cloud/ai/stories.ts', { spy: true })
// With `spy` the real functions run and their calls are recorded, so stories are really stored
// unless a test replaces `save`.
vi.mock('../../articles/store.ts', { spy: true })

const WORDS = ['calm', 'storm', 'shore']
/**
 * Built with the headings by which the page divides a story. The title line becomes the article's
 * title, such as "The calm".
 */
const textOf = (word: string) =>
  `# The ${word}\n\n## English Story\n\nIt was a ${word}.\n\n## 中文译文\n\n译文。\n\n## 目标词义\n\n- ${word}：词义`
/**
 * The word count stays 3 with nothing missing, however many stories are given. That is why a
 * single saved story is later said to cover 3 words.
 */
const resultOf = (words: readonly string[], incomplete = true): AiStoryResult => ({
  articles: words.map(word => ({ content: textOf(word), words: [word] })),
  word_count: 3,
  missing_words: [],
  provider: 'DeepSeek ',
  model: 'm',
  usage: { used: 2, limit: 20 },
  incomplete,
})
/** The generation that runs, and what has come of it so far. */
const request = () => vi.mocked(generateAiStory).mock.lastCall![0]
/**
 * Progress is cumulative: each call names all the stories there are so far, not just the new one.
 */
const arrive = (...words: string[]) =>
  request().onProgress!({ stage: 'generating', completed: words.length, total: 3, result: resultOf(words) })
/**
 * Settles only by rejecting on abort, so a test that awaits `beginStory` with this in place has to
 * cancel first.
 */
const untilCancelled = ({ signal }: StoryRequest) =>
  new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(aiStoryCancelledError())))
const titles = async () => (await store.list(ann.id)).map(({ title }) => title).sort()
const shown = (selector: string) => document.querySelector<HTMLElement>(`.story ${selector}`)

let ann: Account
// The page is drawn twice: first without an account, which has to show the sample, then signed in,
// which is where the tests begin.
beforeEach(async () => {
  clearAccountState()
  openTestPage({ 'ai-story': storyPage })
  state.route = 'ai-story'
  render()
  expect(shown('article')?.textContent).toContain('courage')
  ann = await makeAccount()
  signInAs(ann)
  state.cloudProfile = { id: ann.id, role: 'user' } as CloudProfile
  render()
  vi.mocked(generateAiStory).mockImplementation(untilCancelled)
})

test('a story stays on the device as soon as it is there, whatever follows', async () => {
  // Not awaited, as this generation stays open until another one replaces it.
  void beginStory(WORDS, 'beginner')
  // The generator is reached only after some asynchronous steps. Before that, `request()` would
  // find no call or an older one.
  await expect.poll(() => vi.mocked(generateAiStory).mock.lastCall?.[0].words).toBe(WORDS)
  arrive('calm')
  // The star's button needs a stored article, so its appearance also shows that saving has
  // finished.
  await expect.poll(() => shown('[data-toggle-local-article-favorite]')?.ariaPressed).toBe('false')
  expect(shown('#aiStorySavedNote')?.textContent).toBe('已保存 1 篇到本机文章库，共覆盖 3 个词')
  expect(shown('#aiStoryProvider')?.textContent).toBe('中转 2 · m · 今日 2/20')
  await toggleFavorite(ann.id, [...session.saved.values()][0])

  // Another one takes its place at this very moment.
  const first = request()
  arrive('calm', 'storm')
  void beginStory(['other', 'words', 'now'], 'beginner')
  expect(first.signal.aborted).toBe(true)
  // The storm story arrived just before its generation was aborted and must still be stored.
  await expect.poll(titles).toEqual(['The calm', 'The storm'])

  // Without this wait the next progress would go to the request that was aborted.
  await expect.poll(() => request().words[0]).toBe('other')
  arrive('calm')
  await expect.poll(() => session.saved.size).toBe(1)
  // The calm story arrives again with the same text, and so with the same id. No third article
  // appears, and the star given before is still there.
  expect((await store.list(ann.id)).map(({ favorite }) => favorite)).toEqual([true, false])

  clearAccountState()
  expect([request().signal.aborted, session.status, session.result]).toEqual([true, 'idle', null])
})

test('what broke off is told as it is, and goes on from there', async () => {
  const running = beginStory(WORDS, 'beginner')
  await expect.poll(() => vi.mocked(generateAiStory).mock.lastCall?.[0].words).toBe(WORDS)
  const plan = { groups: [['calm'], ['storm'], ['shore']], provider: 'deepseek', model: 'm', batch_token: 't' }
  // Hands over the plan before any story exists, so that it is remembered even if the generation
  // breaks off.
  request().onProgress!({ stage: 'generating', completed: 0, total: 3, plan })
  // The replacement below needs the real function; calling `store.save` from inside it would lead
  // back to itself.
  const { save } = await vi.importActual<typeof store>('../../articles/store.ts')
  vi.mocked(store.save).mockImplementation(async (owner, input, options) => {
    if (input.content?.includes('storm')) throw new Error('浏览器存储空间已满，请清理空间后重试')
    return save(owner, input, options)
  })
  arrive('calm', 'storm')
  cancelStory()
  await running
  // Two stories arrived and the storm one could not be stored, hence one saved and one not.
  expect(shown('.status.failed')?.textContent).toBe('已取消生成；已完成的 1 篇已保存在本机，有 1 篇未能保存到本机。')

  vi.mocked(store.save).mockImplementation(save)
  vi.mocked(generateAiStory).mockResolvedValue(resultOf(WORDS, false))
  // Clears what is shown, but not what is remembered of the unfinished generation: the next
  // request still carries its plan.
  clearStory()
  await beginStory(WORDS, 'beginner')
  const { earlier } = request()
  // Only the calm story is handed back as an earlier one, since the storm story never reached the
  // store.
  expect([earlier?.plan, earlier?.articles.map(({ words }) => words)]).toEqual([plan, [['calm']]])
  expect([session.status, session.error, await titles()]).toEqual(['ready', '', ['The calm', 'The shore', 'The storm']])
  // It is done: the next ones are new.
  await beginStory(WORDS, 'beginner')
  expect(request().earlier).toBeUndefined()
})

test("a finished story's button is gone on the next day, the story isn't", async () => {
  vi.mocked(generateAiStory).mockResolvedValue(resultOf(WORDS, false))
  await beginStory(WORDS, 'beginner')
  state.route = 'home'
  syncDock()
  expect(document.querySelector('.dock')).not.toBeNull()
  // Moves the clock on by one day without waiting. It is put back at the end, or the tests that
  // follow would run a day ahead.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(Date.now() + DAY_MS)
  syncDock()
  expect([document.querySelector('.dock'), session.status]).toEqual([null, 'ready'])
  clock.mockRestore()
})

test('words are added to those in the box, which stay', () => {
  const box = shown('#aiStoryWords') as HTMLTextAreaElement
  box.value = ' abandon，take off；courage\ncourage, Apple;apple ,'
  expect(fillAiStoryWordInput([], '没有')).toBe(false)
  fillAiStoryWordInput(['courage', 'new'], '没有', '1 项词汇内容暂时无法读取')
  // The second courage is dropped, while Apple and apple both stay, because words are compared as
  // they are written.
  expect(box.value).toBe('abandon\ntake off\ncourage\nApple\napple\nnew')
  // The first number counts the words that were offered, courage among them though it was there
  // already; the second counts what is now in the box.
  expect(document.getElementById('toast')?.textContent).toBe('已填入 2 项，当前共 6 项；1 项词汇内容暂时无法读取')
  fillAiStoryWordInput(
    Array.from({ length: 500 }, (_, i) => `w${i}`),
    '没有',
  )
  // The 6 words in the box and 500 more make 506. The cut is made at the end, so the earlier words
  // keep their places and the last 6 offered fall away.
  expect([parseWords(box.value).length, parseWords(box.value)[5]]).toEqual([500, 'new'])
  expect(document.getElementById('toast')?.textContent).toBe('已填入前 500 项，另有 6 项超出本次上限')
})

test('a list with meanings gives its words', () => {
  const list = 'Unit 3 旅行\nabandon 放弃\n2. benefit n. 好处\n③ carry out 执行\nDr. Smith\nresilient, take off；look forward to'
  // The heading "Unit 3 旅行" is gone, as are list numbers, the part of speech and the meanings.
  // Lines without a meaning, such as "Dr. Smith", keep their place among the others.
  const words = ['abandon', 'benefit', 'carry out', 'Dr. Smith', 'resilient', 'take off', 'look forward to']
  expect(parseWords(list)).toEqual(words)
  expect(aiStoryMeaningHints(words, list)[0]).toEqual({ word: 'abandon', meaning_zh: '放弃' })
  expect(parseWords('apple、pear、take off')).toEqual(['apple', 'pear', 'take off'])
})
