import { pauseVocabularyTest } from '../../cloud/learning/vocabulary-tests.ts'
import { two } from '../../core/page/display.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { current, type VocabularyTest } from './running.ts'

/** What a question may take. Only time in which it was in sight counts, and none after its answer. */
const ITEM_MS = 10_000
const TICK_MS = 250
const URGENT_S = 8

/** Since when the current question's time runs; 0 while it stands. */
let since = 0
let timer: ReturnType<typeof setInterval> | undefined

export const isTimed = (test: VocabularyTest) => test.interactionVersion === 'instant-v1'

export const activeMs = (test: VocabularyTest) =>
  Math.min(ITEM_MS, (test.questionActiveMs ?? 0) + (since ? Math.max(0, Date.now() - since) : 0))

export const isOver = (test: VocabularyTest) => activeMs(test) >= ITEM_MS

/** Stops the question's time. Tells whether it ran. */
export function freeze(): boolean {
  const { vocabularyTest: test } = state.ui
  const ran = since > 0
  if (test && ran) test.questionActiveMs = activeMs(test)
  since = 0
  return ran
}

export function stopTicking() {
  clearInterval(timer)
  timer = undefined
}

/** The learner leaves the question: its time is kept here and told to the backend, so that it goes on wherever the test does. */
export function pauseClock() {
  stopTicking()
  freeze()
  const { vocabularyTest: test, vocabularyPausedClock: kept } = state.ui
  if (!test?.item || !isTimed(test)) return
  const { sessionId, questionActiveMs = 0, item } = test
  if (kept?.sessionId === sessionId && kept.itemId === item.id && kept.activeMs === questionActiveMs) return
  state.ui.vocabularyPausedClock = { sessionId, itemId: item.id, activeMs: questionActiveMs }
  saveState()
  if (!current.busy && !current.feedback) pauseVocabularyTest(sessionId, item.id, questionActiveMs)
}

const inSight = () => state.route === 'vocabulary-test-run' && !document.hidden

/** Lets the question's time run while it can be answered. `expired` is told when it is over. */
export function runClock(expired: () => void) {
  stopTicking()
  const { vocabularyTest: test } = state.ui
  if (!test || !inSight() || test.paused || current.busy || current.feedback || current.failed) return
  if (isTimed(test)) since ||= Date.now()
  else if (!test.deadlineAt && test.adaptiveStage !== 'per_item') return
  timer = setInterval(() => tick(expired), TICK_MS)
  tick(expired)
}

/** Without a limit the time since the beginning is shown. */
export function clockLabel(test: VocabularyTest): { text: string; seconds: number | null } {
  const now = Date.now() + test.clockOffsetMs
  if (!isTimed(test) && test.adaptiveStage === 'per_item') {
    const spent = Math.max(0, Math.floor((now - Date.parse(test.startedAt ?? '')) / 1000)) || 0
    return { text: `${two(Math.floor(spent / 60))}:${two(spent % 60)}`, seconds: null }
  }
  const left = isTimed(test) ? ITEM_MS - activeMs(test) : test.deadlineAt ? Date.parse(test.deadlineAt) - now : Number.NaN
  if (Number.isNaN(left)) return { text: '', seconds: null }
  const seconds = Math.max(0, Math.ceil(left / 1000))
  return { text: `${seconds}s`, seconds }
}

export const isUrgent = (seconds: number | null) => seconds !== null && seconds <= URGENT_S && !current.feedback

function tick(expired: () => void) {
  const { vocabularyTest: test } = state.ui
  if (!test || !inSight()) return stopTicking()
  const { text, seconds } = clockLabel(test)
  const label = document.getElementById('vocabularyCountdown')
  if (label) {
    label.textContent = text
    label.classList.toggle('urgent', isUrgent(seconds))
  }
  if (seconds === 0) expired()
}
