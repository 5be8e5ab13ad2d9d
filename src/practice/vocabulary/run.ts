/*
 * Runs a vocabulary test between the learner and the backend. `begin`, behind `start` and
 * `resume`, stores the reply with `take` and opens the page; `draw` shows what is stored and
 * starts the clock. A press or the end of the time leads to `answer`, its reply to `show`, and
 * from there to the next question, to `advance` or to `finish`. The session lives in
 * `state.ui.vocabularyTest`, the passing state of the question in `current`. `take` clears the
 * latter, so feedback has to be set after it. Replies are checked with `wanted` before they change
 * either.
 */
import { serverCode } from '../../cloud/errors.ts'
import {
  advanceVocabularyTest,
  answerVocabularyTest,
  type CompletedTest,
  completedTest,
  resumeVocabularyTest,
  saveVocabularyVltDraft,
  startVocabularyTest,
  type TestAnswer,
  type TestFeedback,
  type VocabularyTestReply,
} from '../../cloud/learning/vocabulary-tests.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import type { Page } from '../../core/features.ts'
import { busyButton } from '../../core/forms.ts'
import { toast } from '../../core/page/display.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { render } from '../../core/page/render.ts'
import { latest, pinPage } from '../../core/pin.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { activeMs, freeze, isOver, isTimed, pauseClock, runClock, stopTicking } from './clock.ts'
import { addCompletedTest, forgetRecords } from './history.ts'
import { drawPaused, drawQuestion } from './question.ts'
import { current, setCurrent, type VocabularyTest } from './running.ts'

// A test from its start to its result. The backend chooses and scores; here the learner answers, and each question has its time.

const newest = latest()
const running = () => state.ui.vocabularyTest

/** For a request: is its reply still wanted? Not after a newer request, another page, another test. */
function wanted() {
  // Calling `newest()` outdates the requests before, so `wanted` belongs at the start of a
  // request, not after its reply.
  const [last, page] = [newest(), pinPage()]
  const session = running()?.sessionId
  return () => last() && page() && running()?.sessionId === session
}

// Begin and go on

async function begin(button: HTMLElement, doing: string, refusal: string, request: () => Promise<VocabularyTestReply>) {
  const isWanted = wanted()
  // Resume and restart stand side by side. Both are made busy, so that they can't send two
  // requests, and the pressed one alone gets the text.
  const releases = [...(button.parentElement?.children ?? [])].map(each => busyButton(each, each === button ? doing : undefined))
  try {
    const reply = await request()
    if (!isWanted()) return
    if (reply.completed && !reply.feedback) return finish(reply)
    take(reply)
    if (state.route === 'vocabulary-test-run') render()
    else navigateTo('vocabulary-test-run')
  } catch (error) {
    if (!isWanted()) return
    toast(failureText(error, refusal))
    // Another device has ended it, or begun it anew.
    if (serverCode(error) === 'SESSION_NOT_FOUND') {
      // With the records forgotten too, the overview reads again which tests are still running.
      state.ui.vocabularyTest = null
      forgetRecords()
    }
    render()
  } finally {
    for (const release of releases) release()
  }
}

const start = (button: HTMLElement) =>
  begin(button, '正在创建测试...', '测试暂时无法开始', () =>
    startVocabularyTest(button.dataset.startVocabularyTest ?? '', button.dataset.restart !== undefined),
  )

function resume(button: HTMLElement) {
  const sessionId = button.dataset.resumeVocabularyTest
  if (!sessionId) return
  const kept = state.ui.vocabularyPausedClock
  // A clock kept from another session is not sent along.
  const clock = kept?.sessionId === sessionId ? { itemId: kept.itemId, activeMs: kept.activeMs } : {}
  return begin(button, '正在恢复测试...', '测试恢复失败', () => resumeVocabularyTest(sessionId, undefined, clock))
}

/** The test is now as the backend says. */
function take(reply: VocabularyTestReply) {
  if (reply.bankReplaced) toast(reply.message || '题库已更新，已重新开始测试。')
  const kept = state.ui.vocabularyPausedClock
  // Kept time counts for the same question of the same session. Otherwise a new question would
  // begin with time already spent.
  const left = kept?.sessionId === reply.sessionId && kept.itemId === reply.item?.id ? kept.activeMs : 0
  freeze()
  // The greater time wins: 0 from the backend and 4000 kept here give 4000, so a pause that got
  // lost gives no time back. The offset is the backend's clock minus this one: two seconds ahead
  // gives 2000.
  state.ui.vocabularyTest = {
    ...reply,
    questionActiveMs: Math.max(reply.questionActiveMs ?? 0, left),
    clockOffsetMs: reply.serverNow ? Date.parse(reply.serverNow) - Date.now() : 0,
  }
  setCurrent()
  saveState()
}

// The question

function draw() {
  const test = running()
  if (!test || (!test.item && !test.paused)) return navigateTo('vocabulary-size', { recordParent: false })
  if (test.paused) return drawPaused(test)
  if (!test.item) return
  // The answer was given before the page was loaded: what is left is to go on.
  if (test.feedback && !current.feedback) {
    // Set before the question is drawn, so that the colours show and another draw during the hold
    // doesn't start a second `advance`.
    setCurrent({ feedback: test.feedback })
    void holdFeedback().then(advance)
  }
  drawQuestion(test, test.item)
  runClock(expire)
}

/** So long an answer's colours stay, from the moment in which they are seen. */
const FEEDBACK_MS = 500
/**
 * Ends the hold under way. A promise resolves once, so a late or repeated call does nothing.
 */
let endHold = () => {}

function holdFeedback(): Promise<void> {
  endHold()
  return new Promise(resolve => {
    endHold = resolve
    // A hidden page gets no animation frames, and the hold would last until somebody looks again.
    if (document.hidden) resolve()
    else requestAnimationFrame(() => setTimeout(resolve, FEEDBACK_MS))
  })
}

/** What the answer will be told to be, as far as the backend has said the right one beforehand. */
function preparedFeedback(test: VocabularyTest, answer: TestAnswer): TestFeedback | null {
  const { preparedFeedback: prepared, item } = test
  // Null means that nothing is shown before the reply comes. A right option prepared for another
  // question is not used.
  if (!isTimed(test) || !prepared || prepared.itemId !== item?.id) return null
  // An option pressed when the time is over becomes a timeout without a choice: even if b was
  // pressed and is right, `isCorrect` is false.
  const responseType = answer.responseType === 'timeout' || isOver(test) ? 'timeout' : answer.responseType
  const selectedOption = responseType === 'answered' ? (answer.selectedOption ?? null) : null
  const { itemId, correctOption, correctText } = prepared
  return { itemId, answers: [{ selectedOption, correctOption, correctText, isCorrect: selectedOption === correctOption, responseType }] }
}

async function answer(choice: Omit<TestAnswer, 'itemId' | 'activeMs'>) {
  const test = running()
  // Keeps a second press, or the end of the time, from sending another answer while one is under
  // way or its feedback stands.
  if (!test?.item || current.busy || current.feedback) return
  const isWanted = wanted()
  freeze()
  stopTicking()
  // After a failure the right option has been seen: the first choice stands.
  const given = test.given ?? { ...choice, itemId: test.item.id, ...(isTimed(test) && { activeMs: activeMs(test) }) }
  const shown = preparedFeedback(test, given)
  setCurrent({ busy: true, chosen: given.responseType === 'unknown' ? 'unknown' : (given.selectedOption ?? null), feedback: shown })
  render()
  // The hold runs alongside the request, not after it: a reply after 300 ms leaves about 200 ms to
  // wait.
  const seen = shown ? holdFeedback() : null
  try {
    const reply = await answerVocabularyTest(test.sessionId, given)
    if (isWanted()) await show(reply, isWanted, shown, seen)
  } catch (error) {
    if (!isWanted()) return
    endHold()
    const early = given.responseType === 'timeout' && serverCode(error) === 'TIMER_NOT_EXPIRED'
    if (early) return askAgain(test, (error as { data?: Partial<VocabularyTestReply> }).data)
    // Kept with the test, so that a later press or timeout sends this same answer, until a reply
    // replaces the test.
    test.given = given
    setCurrent({ failed: 'answer' })
    saveState()
    toast(`${given.responseType === 'timeout' ? '进度保存失败：' : '答案保存失败：'}${failureText(error, '请检查网络')}`)
    render()
  }
}

/** The backend has counted less time than this device: its time holds. */
function askAgain(test: VocabularyTest, told: Partial<VocabularyTestReply> = {}) {
  // `take` would otherwise prefer the longer time kept here, and the question would expire again
  // at once.
  state.ui.vocabularyPausedClock = null
  take({ ...test, questionActiveMs: 0, ...(told.item && told) })
  render()
}

/**
 * A group that runs out of time sends the words placed so far.
 */
const expire = () => answer({ responseType: 'timeout', ...(running()?.item?.targets && { matches: running()?.item?.matches ?? {} }) })

/** Shows what the backend says of the answer, then what follows. `shown` is what the learner sees already, `seen` its time. */
async function show(reply: VocabularyTestReply, isWanted: () => boolean, shown: TestFeedback | null, seen: Promise<void> | null) {
  const feedback = reply.answerFeedback ?? reply.feedback
  const first = feedback?.itemId === running()?.item?.id ? feedback?.answers[0] : undefined
  if (feedback && first) {
    const known = shown?.answers[0]
    const fields = ['selectedOption', 'correctOption', 'isCorrect'] as const
    // If the backend agrees with what is shown, the rest of its time is waited out. If it doesn't,
    // as with a timeout where an option was shown as chosen, its own feedback is drawn and held
    // for the full time.
    if (known && seen && fields.every(field => known[field] === first[field])) await seen
    else {
      freeze()
      setCurrent({ busy: true, feedback })
      render()
      await holdFeedback()
    }
    // The learner may have left during the hold, so the check before it is not enough.
    if (!isWanted()) return
  }
  endHold()
  // A completed reply that brings feedback is not ended here: with answers in it, `advance` ends
  // it.
  if (reply.completed && !reply.feedback) return finish(reply)
  take(reply)
  if (!reply.feedback?.answers.length) return render()
  setCurrent({ feedback: reply.feedback })
  await advance()
}

/** Asks for what follows the feedback. */
async function advance() {
  const test = running()
  const { feedback } = current
  if (!test || !feedback || current.busy) return
  if (test.completed) return finish(test)
  const isWanted = wanted()
  stopTicking()
  setCurrent({ busy: true, feedback })
  try {
    const reply = await advanceVocabularyTest(test.sessionId, feedback.itemId)
    if (isWanted()) await show(reply, isWanted, null, null)
  } catch (error) {
    if (!isWanted()) return
    // The feedback stays, so the options remain locked and a retry can ask again with the same
    // item id.
    setCurrent({ feedback, failed: 'advance' })
    toast(`下一题读取失败：${failureText(error, '请检查网络')}`)
    render()
  }
}

/** One word for one meaning: the word leaves the meaning that had it before. */
async function match(target: string, word: string) {
  const test = running()
  const { item } = test ?? {}
  if (!test || !item || current.busy || current.feedback) return
  // Drops the old word of this meaning and the old place of this word: with big at m1 and small at
  // m2, giving small to m1 leaves m1 with small and m2 without a word. An empty word just clears
  // the meaning.
  const others = Object.entries(item.matches ?? {}).filter(([other, taken]) => other !== target && taken !== word)
  item.matches = Object.fromEntries(word ? [...others, [target, word]] : others)
  const isWanted = wanted()
  saveState()
  render()
  try {
    const reply = await saveVocabularyVltDraft(test.sessionId, item.matches, item.id)
    if (!isWanted()) return
    if (reply.feedback || reply.completed) return await show(reply, isWanted, null, null)
    // The test hasn't moved on, and the matches here are newer than or equal to those sent, so
    // nothing is drawn again.
    if (!reply.bankReplaced && reply.position === test.position) return
    take(reply)
    render()
  } catch (error) {
    if (isWanted()) toast(`匹配进度保存失败：${failureText(error, '请检查网络')}`)
  }
}

// The end

function finish({ result, sessionId, testType }: VocabularyTestReply) {
  newest()
  stopTicking()
  state.ui.vocabularyTest = null
  state.ui.vocabularyResultId = result?.sessionId ?? sessionId ?? null
  setCurrent()
  // A result without a time of completion isn't added as a row; the result page then has to read
  // the records.
  if (!result?.completedAt) forgetRecords()
  else addCompletedTest(rowOf({ ...result, sessionId: state.ui.vocabularyResultId ?? '', testType: result.testType ?? testType }))
  navigateTo('vocabulary-test-result', { recordParent: state.route !== 'vocabulary-test-run' })
}

const rowOf = (result: NonNullable<VocabularyTestReply['result']>): CompletedTest => ({
  ...completedTest,
  id: result.sessionId ?? '',
  test_type: result.testType ?? '',
  test_form: result.testForm ?? null,
  algorithm_version: result.algorithmVersion ?? '',
  dataset_version: result.datasetVersion ?? null,
  estimated_vocabulary_size: result.estimatedVocabularySize ?? null,
  highest_mastered_level: result.highestMasteredLevel ?? null,
  duration_seconds: result.durationSeconds ?? 0,
  completed_at: result.completedAt ?? null,
})

/** The backend keeps the test: it is offered on the overview. */
function leave() {
  // The pause belongs to a session and a question, so it comes before the test is removed.
  pauseClock()
  endHold()
  newest()
  // `finish` has removed the test before it navigates, so on that way out there is nothing more to
  // do.
  if (!running()) return
  state.ui.vocabularyTest = null
  setCurrent()
  forgetRecords()
}

/** A question that nobody sees takes no time. */
export function followTestVisibility() {
  const look = () => {
    if (state.route !== 'vocabulary-test-run') return
    if (!document.hidden) return runClock(expire)
    pauseClock()
    endHold()
  }
  document.addEventListener('visibilitychange', look)
  // A page that the browser brings back from its back-forward cache announces itself with
  // `pageshow`, and the clock goes on.
  window.addEventListener('pageshow', look)
  window.addEventListener('pagehide', () => {
    if (state.route === 'vocabulary-test-run') pauseClock()
  })
}

export const testPage: Page = { draw, leave }

const onPage = () => state.route === 'vocabulary-test-run'
/**
 * Start and resume have no `when`, because their buttons stand on other pages too: both on the
 * overview, start also on the result page.
 */
export const testCommands: Command[] = [
  { on: '[data-action="retry-vocabulary-advance"]', when: onPage, run: advance },
  { on: '[data-start-vocabulary-test]', run: start },
  { on: '[data-resume-vocabulary-test]', run: resume },
  { on: '[data-vst-option]', when: onPage, run: ({ dataset }) => answer({ responseType: 'answered', selectedOption: dataset.vstOption }) },
  { on: '[data-action="vst-unknown"]', when: onPage, run: () => answer({ responseType: 'unknown' }) },
  {
    on: '[data-action="submit-vlt-cluster"]',
    when: onPage,
    // The matches come from the stored item, where `match` has put them, not from the select
    // fields.
    run: () => answer({ responseType: 'answered', matches: running()?.item?.matches ?? {} }),
  },
]
export const testChanges: Command[] = [
  { on: '[data-vlt-target]', when: onPage, run: field => match(field.dataset.vltTarget ?? '', (field as HTMLSelectElement).value) },
]
