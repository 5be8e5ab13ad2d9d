/*
 * Runs vocabulary tests as a set of actions on rows of `vocabulary_test_runs`, one per user and
 * kind of test. `start` draws the questions and stores them; `answer`, `pause`, `resume` and
 * `advance` go through `changedRun`, which reads the row, applies a change and writes it back only
 * if nobody else wrote in between. `stateOf` turns the row into the reply. The write that
 * completes a test also carries its final record from `recordOf`.
 */
import { type Asked, actionsHandler, type Fields, invalid, uuidOf } from '../_shared/actions.ts'
import { type Env, Refusal } from '../_shared/answers.ts'
import { serviceHeaders } from '../_shared/backend.ts'
import {
  ALGORITHM,
  algorithmOf,
  type BankItem,
  DATASET,
  drawTest,
  ITEM_MS,
  isRight,
  optionsOf,
  runningRange,
  scoreOf,
  TESTS,
  type TestAnswer,
  type TestState,
} from './test.ts'

/**
 * `state` holds the questions and answers, and the rest of the reply is worked out from it.
 * `version` grows by one with each stored change and guards against lost updates.
 */
interface Run {
  session_id: string
  test_type: string
  completed: boolean
  version: number
  state: TestState
}

/** Vocabulary tests: the function chooses the questions, keeps the answers and tells the result. */
export default actionsHandler('vocabulary-reading-test', '词汇量测试暂时不可用，请稍后重试', {
  async overview({ env, caller }) {
    // One word is enough to tell whether the bank is filled.
    const [items, runs] = await Promise.all([
      table<unknown[]>(env, 'vocabulary_test_items?select=word&limit=1'),
      table<Run[]>(env, `vocabulary_test_runs?user_id=eq.${caller.id}&completed=is.false`),
    ])
    const active = runs.map(({ test_type: testType, session_id: sessionId, state }) => {
      return { testType, sessionId, currentIndex: state.answers.length, total: state.items.length }
    })
    return { ready: items.length > 0, activeSessions: active }
  },

  async start({ env, caller, body }) {
    const type = String(body.testType)
    // `hasOwn` keeps out inherited names such as `constructor`. The check must come first, as
    // `type` goes unescaped into the addresses below.
    if (!Object.hasOwn(TESTS, type)) throw invalid('暂不提供这种测试')
    const [running] = await table<Run[]>(env, `vocabulary_test_runs?user_id=eq.${caller.id}&test_type=eq.${type}&completed=is.false`)
    // A second start goes on with the running test; only a literal `true` in `restart` throws it
    // away.
    if (running && body.restart !== true) return stateOf(running)
    const kind = TESTS[type]!
    const items = drawTest(kind, await table<BankItem[]>(env, `vocabulary_test_items?bank=eq.${kind.bank}`))
    if (!items.length) throw new Refusal(503, '题库尚未准备好，请稍后再试', 'NOT_READY')
    const state: TestState = { algorithm: ALGORITHM, startedAt: new Date().toISOString(), items, answers: [], activeMs: 0, elapsedMs: 0 }
    const run: Run = { session_id: crypto.randomUUID(), test_type: type, completed: false, version: 1, state }
    const row = { ...run, user_id: caller.id, result: null }
    // The new row replaces the user's earlier one of this type, finished or not, so `result` is
    // reset to null. The session id changes too: a device still on the old test gets 404 from
    // `changedRun`.
    await table(env, 'vocabulary_test_runs?on_conflict=user_id,test_type', 'POST', row, 'resolution=merge-duplicates,return=minimal')
    return stateOf(run)
  },

  // Leaving and coming back do the same: both report the time spent, and the larger value stays.
  resume: asked => change(asked, spendTime),
  pause: asked => change(asked, spendTime),
  // All that is to be shown came with the answer.
  advance: asked => change(asked, () => undefined),
  async draft() {
    throw invalid('这个测试没有配对题')
  },

  async answer(asked) {
    const { caller, body } = asked
    // Catches a page that was opened under another account than the one now signed in. A body
    // without the field passes.
    if (body.sessionOwnerId !== undefined && body.sessionOwnerId !== caller.id) {
      throw new Refusal(403, '登录账号已变更，请重新进入测试', 'OWNER_CHANGED')
    }
    const answer = answerOf(body)
    const index = indexOf(body)
    // The callback may run several times, each time on a freshly read row, so it must take the
    // state from its argument. It has to return false before touching anything, because the run is
    // then returned without being stored.
    const run = await changedRun(asked, ({ state, completed }) => {
      // Its answer was lost: it is told again.
      if (completed || index < state.answers.length) return false
      // A question further ahead ends here, and so does an unreadable `itemId`: its NaN is unequal
      // to any length.
      if (index !== state.answers.length) throw new Refusal(409, '题目已更新，请重新进入测试', 'ITEM_CHANGED')
      // Time saved by a pause can't be undercut: 4000 ms saved and 3000 ms reported count as 4000.
      // A timeout counts as the full 10,000 ms.
      const spent = Math.max(state.activeMs, timeOf(body), answer.type === 'timeout' ? ITEM_MS : 0)
      state.elapsedMs += spent
      state.activeMs = 0
      // A choice made at 10,000 ms or later becomes a timeout, even if it was right; at 9,999 ms
      // it still counts. `unknown` stays as it is.
      state.answers.push(answer.type === 'answered' && spent >= ITEM_MS ? { type: 'timeout', option: null } : answer)
      // `completedAt` is what makes `changedRun` mark the run as completed and add the record.
      if (state.answers.length === state.items.length) state.completedAt = new Date().toISOString()
      return true
    })
    return { ...stateOf(run), answerFeedback: feedbackOf(run.state, index) }
  },
})

// What comes in

const indexOf = ({ itemId }: Fields) => (/^\d{1,3}$/.test(String(itemId)) ? Number(itemId) : Number.NaN)
/**
 * Keeps the time between 0 and `ITEM_MS`: -5 and `abc` give 0, and 25,000 gives 10,000.
 */
const timeOf = ({ activeMs }: Fields) => Math.min(ITEM_MS, Math.max(0, Number(activeMs) || 0))

/**
 * An option sent along with `unknown` or `timeout` is dropped. `none` is a real choice, as some
 * questions lack the right meaning.
 */
function answerOf({ responseType: type, selectedOption: option }: Fields): TestAnswer {
  if (type === 'unknown' || type === 'timeout') return { type, option: null }
  if (type !== 'answered' || !['a', 'b', 'c', 'd', 'none'].includes(String(option))) throw invalid('请选择一个选项')
  return { type, option: String(option) }
}

/** Time that was spent on the current question before the learner left it. */
function spendTime({ state }: Run, body: Fields): boolean {
  const spent = timeOf(body)
  // A late report about an earlier question must not count for the current one, and a time that
  // isn't longer needs no write.
  if (indexOf(body) !== state.answers.length || spent <= state.activeMs) return false
  state.activeMs = spent
  return true
}

// The running test

async function table<T>(env: Env, path: string, method = 'GET', body?: object, prefer = 'return=representation'): Promise<T> {
  // These are the service's headers, not the caller's, so paths to runs must name the user
  // themselves.
  const headers = { ...serviceHeaders(env), Prefer: prefer }
  const answer = await fetch(`${env.SUPABASE_URL}/rest/v1/${path}`, { method, headers, body: body && JSON.stringify(body) })
  // The query is cut off because it holds user and session ids, which would otherwise end up in
  // the error message.
  if (!answer.ok) throw new Error(`${method} ${path.split('?')[0]}: ${answer.status}`)
  // With `return=minimal` the body is empty, and `JSON.parse` would throw on that.
  const text = await answer.text()
  return (text ? JSON.parse(text) : null) as T
}

/** Two devices may answer at once: each works on what the other has left. */
const TRIES = 4

/** The test after the change; `apply` tells whether it has changed anything. */
async function changedRun({ env, caller, body }: Asked, apply: (run: Run, body: Fields) => boolean | undefined): Promise<Run> {
  // With the user in the filter, someone else's session looks just like a missing one: 404.
  const path = `vocabulary_test_runs?session_id=eq.${uuidOf(body.sessionId, '请重新进入测试')}&user_id=eq.${caller.id}`
  for (let left = TRIES; left > 0; left -= 1) {
    const [run] = await table<Run[]>(env, path)
    if (!run) throw new Refusal(404, '这次测试已经结束或重新开始', 'SESSION_NOT_FOUND')
    if (!apply(run, body)) return run
    const changed = { state: run.state, completed: Boolean(run.state.completedAt), version: run.version + 1 }
    // The record goes out in the same write as `completed`, so neither is stored without the
    // other.
    const result = changed.completed ? recordOf(caller.id, run) : null
    // The filter on `version` lets the write succeed only on the row that was read. If two devices
    // both read version 7, the first stores 8; the second then matches no row, gets an empty list
    // and tries again on the new state.
    const stored = await table<unknown[]>(env, `${path}&version=eq.${run.version}&select=version`, 'PATCH', { ...changed, result })
    if (stored.length) return { ...run, ...changed }
  }
  throw new Refusal(409, '测试正在其他设备上进行，请重试', 'BUSY')
}

const change = async (asked: Asked, apply: Parameters<typeof changedRun>[1]) => stateOf(await changedRun(asked, apply))

// What goes out

/** The right option is told with its question, so that the learner sees it at once. */
function stateOf({ session_id: sessionId, test_type: testType, completed, state }: Run) {
  const test = { sessionId, testType, testForm: 'curriculum', algorithmVersion: algorithmOf(state) }
  const { items, answers, startedAt, activeMs, elapsedMs } = state
  const common = { ...test, total: items.length, startedAt, serverNow: new Date().toISOString(), elapsedActiveMs: elapsedMs }
  const form = { interactionVersion: 'instant-v1', assessmentVersion: 'curriculum-v8.1' }
  // Must return before the question is looked up: with all answers given, `items[answers.length]`
  // lies past the end.
  if (completed) return { ...common, ...form, position: items.length, completed, result: resultOf({ sessionId, testType, state }) }
  const index = answers.length
  const item = items[index]!
  // This question has no answer yet; only the text of its right option is taken from the feedback.
  const [answer] = feedbackOf(state, index).answers
  return {
    ...common,
    ...form,
    position: index + 1,
    completed: false,
    paused: false,
    questionActiveMs: activeMs,
    runningRange: runningRange(state),
    item: { id: String(index), word: item.word, options: optionsOf(item) },
    preparedFeedback: { itemId: String(index), correctOption: item.right, correctText: answer!.correctText },
  }
}

/**
 * Also works for a question without an answer, which then reads as `unknown` and not correct. For
 * `none` no option matches, so `correctText` says that there is no right answer.
 */
function feedbackOf({ items, answers }: TestState, index: number) {
  const item = items[index]!
  const given = answers[index]
  const correctText = optionsOf(item).find(({ id }) => id === item.right)?.text ?? '没有正确答案'
  const answer = {
    selectedOption: given?.option ?? null,
    correctOption: item.right,
    correctText,
    isCorrect: given !== undefined && isRight(item, given),
    responseType: given?.type ?? 'unknown',
  }
  return { itemId: String(index), answers: [answer] }
}

/**
 * Worked out from the stored state on each call, so a repeated last answer gets the same result as
 * the first.
 */
const resultOf = ({ sessionId, testType, state }: { sessionId: string; testType: string; state: TestState }) => ({
  sessionId,
  testType,
  testForm: 'curriculum',
  algorithmVersion: algorithmOf(state),
  datasetVersion: DATASET,
  estimatedVocabularySize: scoreOf(state).size,
  highestMasteredLevel: null,
  durationSeconds: Math.round(state.elapsedMs / 1000),
  completedAt: state.completedAt,
})

/** The row that stays of the test. */
function recordOf(user_id: string, { session_id: id, test_type, state }: Run) {
  // Called only once the last answer is in, so there is an answer for each item when the right
  // ones are counted.
  const { size, levels } = scoreOf(state)
  return {
    id,
    user_id,
    test_type,
    source: 'quillora',
    status: 'completed',
    test_form: 'curriculum',
    algorithm_version: algorithmOf(state),
    dataset_version: DATASET,
    started_at: state.startedAt,
    completed_at: state.completedAt,
    created_at: state.completedAt,
    duration_seconds: Math.round(state.elapsedMs / 1000),
    item_count: state.items.length,
    correct_count: state.items.filter((item, i) => isRight(item, state.answers[i]!)).length,
    estimated_vocabulary_size: size,
    scores_by_level: levels,
  }
}
