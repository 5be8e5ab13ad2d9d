/*
 * Plays the panel through in a browser, from a wrong answer in a new session to the AI's help and
 * the learner's note. The setup before each test leaves the panel on the screen with its quota
 * read, and the tests then press buttons through the registered click commands. The gateway and
 * the note storage are spied modules whose replies a test sets; the rest of the panel's code runs
 * as it is.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { doors } from '../../app/rooms.ts'
import { generateWordDistinction, getWordDistinctionQuota } from '../../cloud/ai/ai.ts'
import { AppError } from '../../cloud/errors.ts'
import { match } from '../../core/commands.ts'
import { features } from '../../core/features.ts'
import { followFocus } from '../../core/page/view-position.ts'
import { openRoom, rowsOf } from '../../core/rooms.ts'
import { clearAccountState, state } from '../../core/state.ts'
import { getWordNote, noteResult, saveWordNote } from '../../private_library/notes.ts'
import { targetOf } from '../../private_library/target.ts'
import { beginStudySession } from '../begin.ts'
import { studyContentForQueueItem } from '../content/content.ts'
import { currentStudyItem } from '../session.ts'
import { openLearner, tap } from '../study.fixture.ts'

// With spy, the module keeps its real functions until a test gives one of them another
// implementation.
vi.mock('../../cloud/ai/ai.ts', { spy: true })
vi.mock('../../private_library/notes.ts', { spy: true })

/**
 * 2 of 10 used is what the panel shows as 8 left.
 */
const quota = { limit: 10, used: 2, resets_at: new Date(Date.now() + 3_600_000).toISOString() }
const generate = vi.mocked(generateWordDistinction)
/**
 * Echoes the words it was asked about, in their order, since the answer is refused otherwise. With
 * 3 used, the panel goes on to show 7 left.
 */
const answered: typeof generateWordDistinction = async ({ words }) => ({
  distinction: {
    schemaVersion: 1,
    status: 'ok',
    difference: '两词不同',
    usage: '这样记',
    words: words.map(word => ({ ...word, collocation: `a ${word.word}` })),
    examples: words.map(({ word }) => ({ word, en: `Say ${word}.`, zh: '说。' })),
  },
  quota: { ...quota, used: 3 },
})

beforeEach(async () => {
  // Has to be set before the panel appears, because showing it reads the quota.
  vi.mocked(getWordDistinctionQuota).mockResolvedValue({ quota })
  clearAccountState()
  await openLearner()
  features.doors = doors
  await openRoom('distinction')
  await beginStudySession('new')
  await tap(false)
  // The quota arrives after the first drawing. Waiting for it keeps that late redraw out of the
  // tests.
  await vi.waitFor(() => expect(text()).toContain('今日剩余 8 / 10 次'))
})
afterEach(() => {
  vi.resetAllMocks()
  vi.useRealTimers()
})

/**
 * An empty string when there is no panel, so that waitFor can go on trying.
 */
const text = () => document.querySelector('.distinction')?.textContent ?? ''
const alertText = () => document.querySelector('.distinction [role="alert"]')?.textContent
/**
 * Looks the command up as a click would and returns what it returns, so a test can await the whole
 * request or save.
 */
function press(action: string) {
  const button = document.querySelector(`[data-action="study-distinction-${action}"]`)!
  const event = { target: button } as unknown as MouseEvent
  const found = match(rowsOf('clicks'), event)!
  return found.command.run(found.element, event)
}

it.each([
  ['the gateway’s own words', new AppError('AI 服务余额不足', { status: 502 }), 'AI 服务余额不足'],
  ['no network', new TypeError('Failed to fetch'), '网络连接失败，请检查网络后重试'],
  ['words for nobody', new AppError('Bad gateway', { status: 502 }), '辨析失败，请重试'],
  ['an answer that isn’t whole', null, '辨析内容读取失败，请重试'],
])('says what went wrong, and asks again when it is asked to: %s', async (_, failure, sentence) => {
  // Just the first call fails. Without an error in the row, the reply has neither status nor
  // words, which normalizeResult turns into null.
  if (failure) generate.mockRejectedValueOnce(failure)
  else generate.mockResolvedValueOnce({ distinction: { schemaVersion: 1 } })
  await press('ai')
  expect(alertText()).toBe(sentence)

  generate.mockImplementation(answered)
  await press('ai')
  // The second press has sent a second request, and the old failure is gone from the panel.
  expect([generate.mock.calls.length, alertText()]).toEqual([2, undefined])
  expect(text()).toMatch(/两词不同.*今日剩余 7 \/ 10 次.*这样记/s)
  // From now on it is only shown and hidden.
  await press('ai')
  expect(text()).not.toContain('这样记')
  expect(generate).toHaveBeenCalledTimes(2)
})

it('keeps an option that was right as well out of the session', async () => {
  const { question, feedback } = state.study
  generate.mockRejectedValue(new AppError('均可成立', { status: 422, data: { code: 'AMBIGUOUS_QUESTION' } }))
  await press('ai')
  expect(alertText()).toContain('本次辨析不扣次数')
  // Exclusions are kept by question and direction. The value is the option looked at first, which
  // was the wrong one, without its "word:" prefix.
  const key = `word:${question?.contentId}:${question?.direction}`
  expect(state.study.session?.distinctionExcluded).toEqual({ [key]: [feedback?.viewed[0].replace('word:', '')] })
  expect(state.study.phase).toBe('FEEDBACK')
})

it('adds the comparison to the note once, behind what stands there', async () => {
  const item = studyContentForQueueItem(currentStudyItem())!
  // This variable plays the stored note: the mocked read returns it and the mocked save replaces
  // it.
  let note = { ...noteResult(targetOf(item)), text: '我的话', version: '1' }
  vi.mocked(getWordNote).mockImplementation(async () => note)
  const save = vi.mocked(saveWordNote).mockImplementation(async (_, text) => (note = { ...note, text }))
  followFocus()
  document.querySelector<HTMLElement>('[data-action="study-distinction-add-note"]')?.focus()
  await press('add-note')
  // Its button has become the one that leads there, and a keyboard goes on from it.
  await vi.waitFor(() => expect(document.activeElement?.textContent).toBe('查看笔记'))
  expect(note.text).toMatch(/^我的话\n\n【.+ 辨析】\n/)
  expect([save.mock.calls.length, document.getElementById('toast')?.textContent]).toEqual([1, '已加入笔记'])
  expect(text()).toContain('查看笔记')

  // No room for it: the learner finds the note as it was.
  note = { ...note, text: '字'.repeat(990) }
  // The 990 characters leave room for ten, and the heading, two examples and hint need more.
  generate.mockImplementation(answered)
  await press('ai')
  vi.setSystemTime(Date.now() + 60_000)
  await press('add-usage')
  // Still the one save from before: the text was refused before it was written, and the learner
  // was led to the notes tab.
  expect([save.mock.calls.length, state.study.phase, state.ui.itemStudyTabs[item.contentId]]).toEqual([1, 'ITEM_STUDY', 'notes'])
})
