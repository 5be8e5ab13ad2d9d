/*
 * Runs the test page in a browser against mocked replies: answering up to the result, an answer
 * that fails, the clock across a pause, and the refresh of old records. `begin` opens the pages,
 * resets the shared state and starts a test from the overview; after that a test sets the replies
 * it needs and presses buttons through `press`. Replies are built with `question` and `feedback`,
 * whose item ids must agree with the question in sight, or `show` passes over the feedback.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { TestAnswer, VocabularyTestReply } from '../../cloud/learning/vocabulary-tests.ts'
import * as practice from '../../cloud/learning/vocabulary-tests.ts'
import { installBrowserBackGuard } from '../../core/page/history.ts'
import { handleNavigationBack, navigateTo } from '../../core/page/navigate.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { type CloudProfile, state } from '../../core/state.ts'
import { overviewPage, resultPage } from './overview.ts'
import { testCommands, testPage } from './run.ts'
import { setCurrent } from './running.ts'

// With `spy` the real functions stay in place until a mock replaces them, so a call that no test
// has mocked goes on to the real code.
vi.mock('../../cloud/learning/vocabulary-tests.ts', { spy: true })
afterEach(() => {
  vi.useRealTimers()
})

const question = (index: number, more: Partial<VocabularyTestReply> = {}): VocabularyTestReply => ({
  sessionId: 's',
  testType: 'reading_vst_basic',
  position: index + 1,
  total: 40,
  interactionVersion: 'instant-v1',
  assessmentVersion: 'curriculum-v8.1',
  item: { id: String(index), word: `word${index}`, options: ['a', 'b', 'c', 'd'].map(id => ({ id, text: `${id}${index}` })) },
  preparedFeedback: { itemId: String(index), correctOption: 'b' },
  ...more,
})
const feedback = (index: number, selectedOption: string | null, responseType: practice.ResponseType = 'answered') => ({
  answerFeedback: {
    itemId: String(index),
    answers: [{ selectedOption, correctOption: 'b', isCorrect: selectedOption === 'b', responseType }],
  },
})

/** A learner in front of the first question. */
async function begin(first = question(0)) {
  openTestPage({ 'vocabulary-size': overviewPage, 'vocabulary-test-run': testPage, 'vocabulary-test-result': resultPage })
  vi.mocked(practice.getCompletedVocabularyTests).mockResolvedValue([])
  vi.mocked(practice.getVocabularyTestOverview).mockResolvedValue({ ready: true, activeSessions: [] })
  vi.mocked(practice.startVocabularyTest).mockResolvedValue(first)
  vi.mocked(practice.pauseVocabularyTest).mockReset().mockReturnValue(undefined)
  Object.assign(state, { accessMode: 'auth', cloudProfile: { id: 'ann', role: 'user' } as CloudProfile })
  // The module's state outlives a test: feedback or a busy mark left over would lock the first
  // question.
  setCurrent()
  // The steps of the test before leave the history first: a step back that has to wait for them would cost a question time.
  await vi.waitFor(() => expect(history.state?.quilloraNavigation).not.toBe('quillora-guard-v1'))
  navigateTo('vocabulary-size')
  // The button appears once the records are read. Until then `press` throws and `waitFor` tries
  // again.
  await vi.waitFor(() => press('[data-start-vocabulary-test="reading_vst_basic"]'))
  await vi.waitFor(() => expect(word()).toBe('word0'))
}
/**
 * Calls the command directly and hands back its promise, so a test can await the whole course of
 * an answer. A disabled button fails the expectation; `when` is not consulted.
 */
function press(selector: string) {
  const button = document.querySelector<HTMLButtonElement>(selector)!
  expect(button.disabled).toBe(false)
  return testCommands.find(({ on }) => button.matches(on))!.run(button, new Event('click'))
}
const word = () => document.querySelector('.test .study-word')?.textContent
const sent = () => vi.mocked(practice.answerVocabularyTest).mock.calls.map(([, answer]) => answer)

test('the right option is seen at once, then the next question; at the end the result', async () => {
  installBrowserBackGuard()
  await begin()
  // The reply is held back until `reply` is called, so the colours checked below can come from
  // `preparedFeedback` alone.
  let reply = (_: VocabularyTestReply) => {}
  vi.mocked(practice.answerVocabularyTest)
    .mockReset()
    .mockReturnValueOnce(new Promise(done => (reply = done)))
  // Not awaited: `answer` draws before its first wait, so the colours are there when the press
  // returns.
  const answered = press('[data-vst-option="a"]')
  expect(document.querySelector('[data-vst-option="b"]')?.className).toContain('correct')
  expect(document.querySelector('[data-vst-option="a"]')?.className).toContain('wrong')
  reply(question(1, feedback(0, 'a')))
  await answered
  expect(word()).toBe('word1')

  const result = { sessionId: 's', testType: 'reading_vst_basic', estimatedVocabularySize: 2345, completedAt: new Date().toISOString() }
  // The result carries `completedAt`, so its row is shown straight away, although the mocked list
  // of completed tests is empty.
  vi.mocked(practice.answerVocabularyTest).mockResolvedValueOnce(question(1, { ...feedback(1, 'b'), item: null, completed: true, result }))
  await press('[data-vst-option="b"]')
  expect(document.querySelector('.result b')?.textContent).toBe('2,345')
  handleNavigationBack('ui')
  await vi.waitFor(() => expect(state.route).toBe('vocabulary-size'))
})

test('an answer that could not be sent stands, whatever is pressed after the right option was seen', async () => {
  await begin()
  vi.mocked(practice.answerVocabularyTest).mockReset().mockRejectedValueOnce(new Error('offline'))
  await press('[data-vst-option="a"]')
  expect(document.getElementById('toast')?.textContent).toBe('答案保存失败：请检查网络')
  vi.mocked(practice.answerVocabularyTest).mockResolvedValueOnce(question(1, feedback(0, 'a')))
  // Pressing b sends a once more, because the failed answer is kept with the test.
  await press('[data-vst-option="b"]')
  expect(sent().map(({ selectedOption }) => selectedOption)).toEqual(['a', 'a'])
  expect(word()).toBe('word1')
})

test('a question has ten seconds of the time in which it is in sight', async () => {
  // `setTimeout` stays real, which the hold of the feedback needs. While timers are faked,
  // `vi.waitFor` moves the clock a little with each check, hence the rounding below.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  await begin()
  vi.advanceTimersByTime(4000)
  expect(document.getElementById('vocabularyCountdown')?.textContent).toBe('6s')
  handleNavigationBack('ui')
  await vi.waitFor(() => expect(vi.mocked(practice.pauseVocabularyTest)).toHaveBeenCalled())
  // An empty `more` shows that leaving the page reports the pause once.
  const [paused, ...more] = vi.mocked(practice.pauseVocabularyTest).mock.calls
  // Waiting for the question took a moment.
  expect([paused.slice(0, 2), Math.round(paused[2] / 1000), more]).toEqual([['s', '0'], 4, []])
  expect(state.ui.vocabularyTest).toBeNull()
  vi.advanceTimersByTime(60_000)

  // The backend hasn't heard of the pause.
  vi.mocked(practice.startVocabularyTest).mockResolvedValue(question(0, { questionActiveMs: 0 }))
  // The greater time counts: 0 from the backend and about 4000 ms kept here leave 6 of the 10
  // seconds.
  await vi.waitFor(() => press('[data-start-vocabulary-test="reading_vst_basic"]'))
  await vi.waitFor(() => expect(document.getElementById('vocabularyCountdown')?.textContent).toBe('6s'))
  let given: TestAnswer | undefined
  vi.mocked(practice.answerVocabularyTest)
    .mockReset()
    .mockImplementation(async (_, answer) => {
      given = answer
      return question(1, feedback(0, null, 'timeout'))
    })
  // About six seconds are left, and the quarter beyond them leaves room for a tick after the end.
  // The time that is sent still stops at 10,000.
  vi.advanceTimersByTime(6250)
  expect(given).toMatchObject({ itemId: '0', responseType: 'timeout', activeMs: 10_000 })
  await vi.waitFor(() => expect(word()).toBe('word1'))
  expect(document.getElementById('vocabularyCountdown')?.textContent).toBe('10s')
})

test('what was tested on another device shows on a page that stayed open, and a broken line leaves what is there', async () => {
  await begin()
  const read = vi.mocked(practice.getCompletedVocabularyTests)
  const now = Date.now()
  const clock = vi.spyOn(Date, 'now')
  const visitAfter = (minutes: number) => {
    clock.mockReturnValue(now + minutes * 60_000)
    navigateTo('home')
    navigateTo('vocabulary-size')
  }
  const shows = (text: string) => vi.waitFor(() => expect(document.querySelector('.now .result')?.textContent).toContain(text))
  visitAfter(0)
  await shows('尚未测试')
  read.mockReset().mockRejectedValueOnce(new TypeError('Failed to fetch'))
  // Six minutes exceed the five for which records are fresh, so this visit reads, and fails.
  visitAfter(6)
  await expect(read.mock.results[0].value).rejects.toThrow()
  const test = { id: 't', test_type: 'reading_vst_20k', estimated_vocabulary_size: 6100, completed_at: new Date(now).toISOString() }
  read.mockResolvedValue([test as practice.CompletedTest])
  visitAfter(7)
  await shows('尚未测试')
  // The failure at minute 6 also renewed `readAt`, so minute 7 asks for nothing. At minute 12 the
  // records are six minutes old again and are read.
  expect(read).toHaveBeenCalledTimes(1)
  visitAfter(12)
  await shows('6,100')
  // The hook after each test restores the timers but not this spy.
  clock.mockRestore()
})
