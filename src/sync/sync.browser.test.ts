/*
 * Checks that learning done on several devices and pages is complete and counted once after
 * merging and sending. Some tests hand made-up rows to the merge functions and read `state`
 * directly; others sign in a fresh account, answer words, call `flushCloudSync` and compare the
 * backend's tables with the device. The tests share `state`, with its unsent answers in
 * `pendingSync`, and the browser's storage, so hooks prepare the page before each test and sign
 * out after it. State clocks, moments in milliseconds, tell which answers a row already contains;
 * small numbers such as 5 or 9 are such moments.
 */
import { afterEach, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { type Account, ask, makeAccount } from '../../tests/support/accounts.ts'
import { NOTHING } from '../../tests/support/nothing.ts'
import { signInAs } from '../cloud/cloud.fixture.ts'
import { cloud } from '../cloud/cloud.ts'
import { AppError } from '../cloud/errors.ts'
import { applyDailyIncrement } from '../cloud/learning/events.ts'
import { learningTask, type WordProgressRow } from '../cloud/rows.ts'
import { resetLearningForAccountSwitch } from '../core/account-switch.ts'
import { lendStudyScreen, ownStudy, reclaimStudyScreen } from '../core/borrowed.ts'
import { features } from '../core/features.ts'
import { noteInteraction } from '../core/idle.ts'
import { ownOutboxes } from '../core/outbox.ts'
import { syncStatusLabel } from '../core/page/sync-line.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, learningStoreOwnerId, state } from '../core/state.ts'
import { hydrate, mergeSnapshot, takeDay } from '../core/store/learning-store.ts'
import { webLearningWritesSettled } from '../core/store/persist.ts'
import { sampleBook } from '../engine/book.fixture.ts'
import { acknowledgeBatch, prepareBatch } from '../engine/daily-sync.ts'
import { workOn } from '../engine/day-work.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { addStudyDays, nextNaturalDay } from '../engine/study-day.ts'
import type { LearningEvent, StudyItem } from '../engine/types.ts'
import { clearActiveUserWordbookStudy, setBooks, setLibraryStatus, setStudyItems } from '../learning/current-book.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { isManualMastered } from '../learning/mastery.ts'
import { setProgress } from '../learning/progress.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { deleteUserWordbook } from '../private_library/rich-documents.ts'
import { persistLearningTransaction } from '../study/commit.ts'
import { hydrateLocalLearningState } from '../study/local-state.ts'
import { toggleManualMaster } from '../study/mastery.ts'
import { newInAllBooks, setTodayTarget, todayTarget } from '../study/plan/today.ts'
import { recordAnswer } from './answers.fixture.ts'
import { mergeRemoteDaily, settleDay, studyDailyRow, wordStages } from './daily.ts'
import { flushCloudSync } from './flush.ts'
import { mergeRemoteMarks } from './marks.ts'
import { mergeRemotePhraseProgress, mergeRemoteProgress, mergeRemoteUnmatchedProgress } from './merge.ts'
import { toCloudProgressRow } from './progress-rows.ts'
import { mergeHistoryAtOnce } from './pull.ts'
import { replayAnswer } from './replay.ts'
import { removalCommands } from './wordbook-removal.ts'

// With `spy` the module keeps its real behaviour, and a single test replaces one call of
// `deleteUserWordbook`.
vi.mock('../private_library/rich-documents.ts', { spy: true })

const iso = (time: number) => new Date(time).toISOString()

/** Ids of real words. */
let words: string[]
beforeAll(async () => {
  // The ids come in ascending order, which lets later tests compare sorted results with slices of
  // this list without sorting it. Eight are enough, as the highest index used is 6.
  const rows = await ask<{ id: string }[]>('service', '/rest/v1/words?select=id&order=id&limit=8')
  words = rows.map(({ id }) => id)
})

async function signIn(account: Account) {
  signInAs(account)
  Object.assign(state, { cloudProfile: { id: account.id, role: 'user' } as CloudProfile, cloudOwnerId: account.id, accessMode: 'auth' })
  await hydrateLocalLearningState()
}

function signOut() {
  // Empties the page's state, while what was learned stays in the browser's storage under its
  // account. Signing in again therefore finds unsent answers, which the test on switching accounts
  // relies on.
  cloud.saveSession(null)
  resetLearningForAccountSwitch()
  Object.assign(state, { cloudProfile: null, cloudOwnerId: null })
}

/** Gives a right answer; it is on the device when this returns. */
async function answer(wordId: string, fields: Partial<LearningEvent> = {}) {
  // One moment serves both for the answer and for storing it. The write is awaited because tests
  // sign out or read the storage again right afterwards.
  const now = Date.now()
  const { event, key, entry } = recordAnswer(wordId, now, fields)
  await persistLearningTransaction(event, key, entry, now)
}

/** This device has an answer to send, and another one has sent five on the same word. */
async function answeredHereAndElsewhere() {
  const account = await makeAccount()
  await signIn(account)
  await answer(words[0])
  // The other device's state lies a second ahead and its list of clocks names only itself, so the
  // row can't contain the answer given here. Merging both makes 5 + 1 = 6. The row dates the
  // word's beginning to one millisecond after the epoch, and thus to an earlier day than today.
  const clock = Date.now() + 1000
  const row = { user_id: account.id, word_id: words[0], word_key: 'w', review_count: 5, correct_count: 5, first_studied_at: iso(1) }
  const clocks = { client_state_updated_at: iso(clock), state_clocks: [clock] }
  await ask(account, '/rest/v1/user_word_progress', { body: { ...row, ...clocks } })
  return { account, clock }
}

/** The day as it would be sent now. */
function rowToSend(day: string) {
  settleDay(day)
  return studyDailyRow(day, wordStages())
}

const stored = <Row = Record<string, unknown>>(account: Account, table: string) =>
  ask<Row[]>(account, `/rest/v1/${table}?select=*&user_id=eq.${account.id}`)
/**
 * Gives one number for each day row, so `[2]` says both that two actions were counted and that
 * there is a single row.
 */
const today = async (account: Account) => (await stored<Record<string, number>>(account, 'study_daily')).map(day => day.total_actions)

beforeEach(() => {
  localStorage.clear()
  openTestPage()
  // Nothing is sent by itself.
  features.sendAndLook = async () => {}
})
afterEach(() => {
  vi.restoreAllMocks()
  signOut()
})

describe('progress follows from the answers of all devices', () => {
  // States of this device's entry, answers that it hasn't sent, and the states that the row knows: what is counted then, and whether it is sent.
  it.each([
    ['takes what is new', [], [], [5], 10, false],
    ['takes what was built on its own', [5], [], [5, 9], 10, false],
    ['takes what is older as a state of now, since the device keeps the later one', [9], [], [5], 10, true],
    ['keeps what it has built on the row', [5, 9], [9], [5], 1, true],
    ['gives its answers again on what never knew them, later ones', [5, 9], [9], [5, 7], 11, true],
    ['and earlier ones', [5, 7, 8], [7, 8], [5, 9], 12, true],
    ['but none that the row knows', [5, 7, 8], [7, 8], [7, 9], 11, true],
    ["keeps the newer state beside an older backend's row", [9], [], null, 1, true],
  ])('%s', (_what, own, unsent, known, count, sent) => {
    const { progress, pendingSync } = state
    const events = unsent.map(at => ({
      event_id: `e${at}`,
      word_id: 'w',
      mode: 'review',
      first_attempt_correct: true,
      created_at: iso(at),
    }))
    pendingSync.learningEvents = events as LearningEvent[]
    // The last clock is the entry's present state and those before it are its past ones: [5, 7, 8]
    // becomes `updatedAt` 8 with `stateClocks` [5, 7]. An empty list means that the device has no
    // entry.
    if (own.length)
      setProgress('id:w', normalizeProgress({ wordId: 'w', reviewCount: 1, updatedAt: own.at(-1), stateClocks: own.slice(0, -1) }))
    // The backend's own time says nothing.
    const clock = { client_state_updated_at: iso(known?.at(-1) ?? 5), state_clocks: known, updated_at: iso(99) }
    mergeRemoteProgress([{ word_id: 'w', word_key: 'w', review_count: 10, first_studied_at: iso(1), ...clock }])
    expect([progress['id:w'].reviewCount, 'id:w' in pendingSync.progress]).toEqual([count, sent])
  })

  it('counts a word as new on the day on which the first device has learnt it, though another one has asked it since', () => {
    const { progress, pendingSync, activity } = state
    const [first, second] = [new Date(2027, 2, 1, 16).getTime(), new Date(2027, 2, 2, 20).getTime()]
    const asked = { word_id: 'w', mode: 'new', first_attempt_correct: true }
    // Passes 1 to 3 were answered a day before the row's state, and the row's clocks don't contain
    // them. Given again on it, they move the word's beginning to the first day, and the second day
    // keeps a mere attempt.
    pendingSync.learningEvents = [1, 2, 3].map(
      pass => ({ ...asked, event_id: `e${pass}`, pass_number: pass, created_at: iso(first + pass) }) as LearningEvent,
    )
    const row = { word_id: 'w', word_key: 'w', first_studied_at: iso(second), last_attempt_at: iso(second), day0_pass1_completed: true }
    mergeRemoteProgress([{ ...row, client_state_updated_at: iso(second), state_clocks: [second] }])
    const entry = progress['id:w']
    expect(['2027-03-01', '2027-03-02'].map(day => workOn(day)(entry))).toEqual(['begun', 'tried'])

    // What the other device had counted: it has only begun one of them, and learnt the other.
    pendingSync.learningEvents = []
    const passes = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true, nextDue: nextNaturalDay(second) }
    const begun = { firstStudied: second, lastReviewed: second, updatedAt: second }
    setProgress('id:w', normalizeProgress({ wordId: 'w', ...begun }))
    setProgress('id:x', normalizeProgress({ wordId: 'x', ...begun, ...passes }))
    activity['2027-03-02'] = { ...dailyRecord('2027-03-02'), newWordIds: ['v', 'w', 'x'], newLearned: 3 }
    const later = { first_studied_at: iso(first), client_state_updated_at: iso(second + 9), state_clocks: [second, second + 9] }
    // Both rows now say that the word was begun on the first day. That takes w off 2 March, where
    // this device had only begun it, but leaves x, whose three passes it had finished: 3 new words
    // become 2.
    mergeRemoteProgress(['w', 'x'].map(word => ({ ...row, ...later, word_id: word, word_key: word })))
    expect(activity['2027-03-02']).toMatchObject({ newWordIds: ['v', 'x'], newLearned: 2 })

    // Answered once more here, while the clock stood on the day before.
    const again = { ...asked, event_id: 'e4', pass_number: 1, created_at: iso(first - 9e7), _state_clock: second + 10 }
    pendingSync.learningEvents = [again as LearningEvent]
    setProgress('id:w', { ...progress['id:w'], clientStateUpdatedAt: second + 10 })
    mergeRemoteProgress([{ ...row, ...later, client_state_updated_at: iso(second + 20), state_clocks: [second + 9, second + 20] }])
    expect(progress['id:w'].firstStudied).toBe(first)
  })

  it('counts what two devices have done without knowing of each other for the day of whoever was first', () => {
    const { progress, pendingSync, activity } = state
    const [first, second, third] = [1, 2, 3].map(day => new Date(2027, 2, day, 16).getTime())
    const passes = { day0_pass1_completed: true, day0_pass2_completed: true, day0_pass3_completed: true }
    const row = (word: string, own: object) => ({
      word_id: word,
      word_key: word,
      ...passes,
      client_state_updated_at: iso(second),
      state_clocks: [second],
      ...own,
    })
    const answered = (word_id: string, mode: string, at: number) =>
      ({ event_id: `e${at}`, word_id, mode, first_attempt_correct: true, created_at: iso(at) }) as LearningEvent
    // This device reviewed w on 3 March and asked x three times on 1 March, while the rows hold
    // work of 2 March. Merging has to enter w among the reviews of the 2nd, and count x for the
    // 1st alone.
    pendingSync.learningEvents = [answered('w', 'review', third), ...[1, 2, 3].map(pass => answered('x', 'new', first + pass))]
    setProgress('id:x', normalizeProgress({ wordId: 'x', firstStudied: first, day0FinishedAt: first, updatedAt: first + 3 }))
    activity['2027-03-02'] = { ...dailyRecord('2027-03-02'), reviewWordIds: ['v'] }

    const reviewed = {
      first_studied_at: iso(1),
      actual_reviewed_at: iso(second),
      last_attempt_at: iso(second),
      review_stage: 2,
      next_due_at: iso(third),
    }
    mergeRemoteProgress([row('w', reviewed), row('x', { first_studied_at: iso(second), day0_finished_at: iso(second) })])
    expect(activity['2027-03-02'].reviewWordIds).toEqual(['v', 'w'])
    expect(['2027-03-01', '2027-03-02'].map(day => workOn(day)(progress['id:x']))).toEqual(['begun', null])
  })

  it('gives no answer again that the backend has taken unnoticed, however far other devices have gone on since', () => {
    const { progress, pendingSync } = state
    const event = { event_id: 'e9', word_id: 'w', mode: 'review', first_attempt_correct: true, created_at: iso(9) }
    pendingSync.learningEvents = [event as LearningEvent]
    setProgress('id:w', normalizeProgress({ wordId: 'w', reviewCount: 1, updatedAt: 9, stateClocks: [5] }))
    const row = (count: number, states: number[]) => ({
      word_id: 'w',
      word_key: 'w',
      review_count: count,
      first_studied_at: iso(1),
      updated_at: iso(90 + count),
      client_state_updated_at: iso(states.at(-1)!),
      state_clocks: states,
    })
    // The first row contains clock 9, which proves that the answer has arrived. The second lists
    // eight later clocks, and 9 is no longer among them; if the merge forgot the first row, it
    // would give the answer again and reach 10.
    mergeRemoteProgress([row(1, [5, 9])])
    mergeRemoteProgress([row(9, [10, 11, 12, 13, 14, 15, 16, 17])])
    expect(progress['id:w'].reviewCount).toBe(9)

    // The row went with its word book, and the answer was given again on nothing.
    const [given] = pendingSync.learningEvents.splice(0)
    setProgress('id:w', null)
    // Replayed on empty progress, the answer makes a count of 1 and is unknown to the backend
    // again, so the next row's 3 becomes 4.
    replayAnswer(given, { progress: {}, activity: {} }, new Map(), false)
    mergeRemoteProgress([row(3, [30])])
    expect(progress['id:w'].reviewCount).toBe(4)
  })

  it('gives an answer again that followed after the clock was put back', () => {
    const { progress, pendingSync } = state
    const event = { word_id: 'w', mode: 'review', first_attempt_correct: true }
    // A page that is opened anew finds them by their time.
    const [later, earlier] = [
      { ...event, event_id: 'later', created_at: iso(3), _state_clock: 10 },
      { ...event, event_id: 'earlier', created_at: iso(9), _state_clock: 9 },
    ]
    pendingSync.learningEvents = [later, earlier] as LearningEvent[]
    setProgress('id:w', normalizeProgress({ wordId: 'w', reviewCount: 2, updatedAt: 10, stateClocks: [9] }))
    const clock = { client_state_updated_at: iso(12), state_clocks: [9, 12], updated_at: iso(99) }
    mergeRemoteProgress([{ word_id: 'w', word_key: 'w', review_count: 2, first_studied_at: iso(1), ...clock }])
    expect(progress['id:w'].reviewCount).toBe(3)
  })

  it('counts what another page of the browser has answered while the progress of another device was on its way', async () => {
    const { account, clock } = await answeredHereAndElsewhere()

    const { fetch } = globalThis
    let elsewhere: (() => Promise<void>) | null = async () => {
      // The answer changes the live state, which is then replaced with this copy taken before it.
      // The page can therefore learn of the answer only through the storage and the message, as it
      // would from a second page.
      const mine = structuredClone(state)
      vi.spyOn(Date, 'now').mockReturnValue(clock + 1000)
      const { event, key, entry } = recordAnswer(words[0])
      await persistLearningTransaction(event, key, entry, Date.now())
      Object.assign(state, mine)
      // A broadcast channel doesn't receive what it posts itself, so a second one listens and
      // tells when the message has been delivered. Until then the read of the progress is held
      // back.
      const [page, other] = [1, 2].map(() => new BroadcastChannel('quillora_learning_v1'))
      const heard = new Promise(resolve => other.addEventListener('message', resolve))
      const changes = { progress: [key], days: [currentStudyDay()], events: [event.event_id], sent: [], runtime: false, replaced: false }
      noteInteraction()
      page.postMessage({ ownerId: account.id, ...changes })
      await heard
    }
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, options) => {
      const reads = String(input).includes('/user_word_progress?') && options?.method !== 'POST'
      const answered = reads ? elsewhere : null
      // Cleared before the wait, so that reads which follow meanwhile pass straight through and
      // the answer is given once.
      if (answered) elsewhere = null
      await answered?.()
      return fetch(input, options)
    })
    await flushCloudSync()
    expect(elsewhere).toBeNull()
    expect(await stored(account, 'user_word_progress')).toMatchObject([{ review_count: 7 }])
  })

  it('counts an answer once that was given again and has arrived, though the page has ended before it had stored any of that', () => {
    const { pendingSync, progress } = state
    const event = { event_id: 'e9', word_id: 'w', mode: 'review', first_attempt_correct: true, created_at: iso(9), _state_clock: 9 }
    const begun = () => {
      // A fresh copy each time, so that whatever a merge writes on the event isn't carried into
      // the second run, just as after a page that ended without storing.
      pendingSync.learningEvents = [{ ...event } as LearningEvent]
      setProgress('id:w', normalizeProgress({ wordId: 'w', reviewCount: 1, updatedAt: 9, stateClocks: [] }))
    }
    begun()
    const row = { word_id: 'w', word_key: 'w', first_studied_at: iso(1) }
    mergeRemoteProgress([{ ...row, review_count: 5, client_state_updated_at: iso(8), state_clocks: [8] }])
    const { review_count, state_clocks } = toCloudProgressRow('id:w') as WordProgressRow
    expect(review_count).toBe(6)

    begun()
    const later = Date.now() + 5000
    // The row now lists the clocks that the first run gave to its result. The second run starts
    // from the same answer and must recognise it there, so the count stays 7 and doesn't become 8.
    const clocks = { client_state_updated_at: iso(later), state_clocks: [...state_clocks!, later] }
    mergeRemoteProgress([{ ...row, review_count: 7, ...clocks }])
    expect(progress['id:w'].reviewCount).toBe(7)
  })

  it('counts a word as new on no day when it hears while sending that another device had begun it before', async () => {
    const { account } = await answeredHereAndElsewhere()
    // With a full sync noted as just done, the device hears of the other one's earlier beginning
    // only while it sends. The answer remains an action of today, but the word must not count as
    // new.
    state.ui.lastFullSyncAt = Date.now()
    await flushCloudSync()
    expect(await stored(account, 'study_daily')).toMatchObject([{ new_words: 0, total_actions: 1 }])
  })

  it('leaves a word finished that another device has finished, while this one goes on with its first question', async () => {
    const account = await makeAccount()
    await signIn(account)
    await answer(words[0])
    await flushCloudSync()
    const [row] = await stored<Record<string, unknown>>(account, 'user_word_progress')
    const later = Date.now() + 1000
    const passes = { day0_pass1_completed: true, day0_pass2_completed: true, day0_pass3_completed: true }
    // The other device builds on the stored row and keeps its clocks, so its 8 answers include the
    // first one given here. Nine more make 17, while the day counts 1 + 9 = 10.
    const finished = { ...row, ...passes, review_stage: 4, mastery_stage: 'mastered', review_count: 8, next_due_at: iso(later + 9e8) }
    const clocks = { client_state_updated_at: iso(later), state_clocks: [...(row.state_clocks as number[]), later] }
    const body = { ...finished, ...clocks }
    await ask(account, '/rest/v1/user_word_progress?on_conflict=user_id,word_id', { prefer: 'resolution=merge-duplicates', body })

    for (let i = 1; i <= 9; i++) {
      vi.spyOn(Date, 'now').mockReturnValue(later + i * 1000)
      await answer(words[0])
    }
    expect(state.progress[`id:${words[0]}`].day0Pass2Completed).toBe(false)
    await flushCloudSync()
    expect(await stored(account, 'user_word_progress')).toMatchObject([{ ...passes, review_stage: 4, review_count: 17 }])
    expect(state.progress[`id:${words[0]}`]).toMatchObject({ day0Pass3Completed: true, reviewStage: 4, reviewCount: 17 })
    expect([state.pendingSync.progress, await today(account)]).toEqual([{}, [10]])
  })

  it('counts an answer once that arrived unnoticed, however often other devices have asked the word since', async () => {
    const account = await makeAccount()
    await signIn(account)
    await answer(words[0])
    // Bound before the spy is installed, so that the mock reaches the real method and not itself.
    const request = cloud.request.bind(cloud)
    const spy = vi.spyOn(cloud, 'request').mockImplementation(async (path, options) => {
      const result = await request(path, options)
      // The backend has replied by now; throwing afterwards makes the device believe that the
      // batch failed, and keep the answer.
      if (path.includes('apply_learning_sync_batch')) throw new TypeError('Failed to fetch')
      return result as never
    })
    await flushCloudSync()
    spy.mockRestore()
    // Other devices add 19 states, each keeping the clocks before it. A device that gave its
    // answer again would end at 21 and count a second action for the day.
    for (let count = 2; count <= 20; count++) {
      const [row] = await stored<Record<string, unknown>>(account, 'user_word_progress')
      const clock = Date.now() + count
      const clocks = { client_state_updated_at: iso(clock), state_clocks: [...(row.state_clocks as number[]), clock] }
      const body = { ...row, review_count: count, ...clocks }
      await ask(account, '/rest/v1/user_word_progress?on_conflict=user_id,word_id', { prefer: 'resolution=merge-duplicates', body })
    }
    await flushCloudSync()
    expect(await stored(account, 'user_word_progress')).toMatchObject([{ review_count: 20 }])
    expect([state.progress[`id:${words[0]}`].reviewCount, state.pendingSync.progress, await today(account)]).toEqual([20, {}, [1]])
  })

  // What the line has let through of a mark as known: the word's entry alone, or both, with the mark taken back elsewhere since.
  it.each(['entry', 'both'])('gives a word back what was learned of it when its mark is taken back: %s', arrived => {
    const item = { contentType: 'word', contentId: 'w', word: 'w', normalizedLemma: 'w', meaning: '词', sourceOrder: 0 } as StudyItem
    const passes = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
    const learned = { reviewStage: 2, nextDue: 90 }
    // The values to be restored are review stage 2 and due time 90. The entry comes back as a row
    // while it is marked, so they can't be read from the merged state alone; taking the mark back,
    // here or through a later remote row, has to bring them back in both cases.
    setProgress('id:w', normalizeProgress({ wordId: 'w', firstStudied: 5, updatedAt: 9, ...passes, ...learned }))
    toggleManualMaster(item)
    mergeRemoteProgress([{ ...toCloudProgressRow('id:w'), updated_at: iso(Date.now()) }])
    if (arrived === 'entry') toggleManualMaster(item)
    else mergeRemoteMarks({ words: [{ word_id: 'w', is_mastered_override: false, updated_at: iso(Date.now() + 1000) }] } as never)
    expect([state.progress['id:w'], isManualMastered(item)]).toMatchObject([learned, false])
  })

  it('moves a word of an older copy under its id, and a user entry to the phrase that it has become', () => {
    const { progress, pendingSync } = state
    setProgress('apple', normalizeProgress({ updatedAt: 9, reviewCount: 3 }))
    // Matching ignores case, so 'Apple' finds the entry kept under 'apple' and moves it to `id:w`.
    // The device's state 9 is later than the row's 5, so its count of 3 stays. A row without an id
    // and with a blank key makes no entry.
    mergeRemoteProgress([
      { word_id: 'w', word_key: 'Apple', client_state_updated_at: iso(5) },
      { word_id: '', word_key: ' ' },
    ])
    expect(Object.keys(progress)).toEqual(['id:w'])
    expect(progress['id:w']).toMatchObject({ contentId: 'w', wordKey: 'apple', reviewCount: 3 })

    pendingSync.progress['unmatched:u'] = 1
    // Folding creates the phrase's entry from the row's counts, and leaves the old entry as a
    // pointer with the time and target of the merge. Nothing is left to send for it.
    const folded = { user_entry_id: 'u', merged_at: iso(8), merged_to_phrase_id: '9', correct_count: 4, client_state_updated_at: iso(5) }
    mergeRemoteUnmatchedProgress([folded])
    expect(progress['phrase:9']).toMatchObject({ contentType: 'phrase', contentId: '9', correctCount: 4 })
    expect(progress['unmatched:u']).toMatchObject({ mergedAt: 8, mergedToPhraseId: '9' })
    expect(pendingSync.progress).not.toHaveProperty('unmatched:u')
  })

  it.each([0, 1])('counts an entry that has become an official word once while answers to it wait, %i days later', async daysAgo => {
    await signIn(await makeAccount())
    state.ui.lastFullSyncAt = 1
    const day = addStudyDays(currentStudyDay(), -daysAgo)
    const firstStudied = Date.now() - daysAgo * 86_400_000
    // The same word reaches the day in three ways: under its old key, as the official word w, and
    // through the backend's day row. Together they must lead to 1, for today and for a day that is
    // past, although a waiting answer still names the old entry.
    setProgress('unmatched:u', normalizeProgress({ contentType: 'unmatched', contentId: 'u', firstStudied, updatedAt: firstStudied }))
    Object.assign(dailyRecord(day), { newWordIds: ['unmatched:u'], newLearned: 1 })
    state.pendingSync.learningEvents = [{ event_id: 'e', content_type: 'unmatched', user_entry_id: 'u' } as unknown as LearningEvent]
    const row = { first_studied_at: iso(firstStudied), client_state_updated_at: iso(firstStudied) }
    mergeRemoteProgress([{ ...row, word_id: 'w' }])
    mergeRemoteUnmatchedProgress([{ ...row, user_entry_id: 'u', merged_at: iso(Date.now()), merged_to_word_id: 'w' }])
    mergeRemoteDaily([{ study_date: day, new_words: 1, updated_at: iso(firstStudied) }] as never)
    expect(dailyRecord(day).newLearned).toBe(1)
  })

  it('leaves an entry that has become an official word where it is, though it was marked as known before', () => {
    const marked = normalizeProgress({ contentType: 'unmatched', contentId: 'u', masteryStage: 'mastered', updatedAt: 9 })
    // The merge at 20 is later than the mark's snapshot at 9. Were the snapshot put in the entry's
    // place, the pointer to w would be lost.
    mergeRemoteUnmatchedProgress([{ user_entry_id: 'u', client_state_updated_at: iso(5), merged_at: iso(20), merged_to_word_id: 'w' }])
    mergeRemoteMarks({
      unmatched: [{ user_entry_id: 'u', is_mastered_override: true, progress_snapshot: marked, updated_at: iso(9) }],
    } as never)
    expect(state.progress['unmatched:u']).toMatchObject({ mergedToWordId: 'w' })
  })

  it('knows how often a phrase was answered, also on another device', () => {
    // The row has no count of reviews, so it follows from the answers: 3 right and 2 wrong make 5.
    mergeRemotePhraseProgress([{ phrase_id: 'p', correct_count: 3, wrong_count: 2, client_state_updated_at: iso(5) }])
    expect(state.progress['phrase:p'].reviewCount).toBe(5)
  })
})

it("sends an answer in one request, and a day's study time", async () => {
  await signIn(await makeAccount())
  await answer(words[0])
  // This flush comes before the spy is set, so what a first sync asks for isn't among the requests
  // compared below.
  await flushCloudSync()
  const sent = vi.spyOn(cloud, 'request')
  await answer(words[1])
  await flushCloudSync()
  dailyRecord().studySeconds += 60
  // Study time has no event of its own, so the day is noted as unsent by hand. It goes as an
  // increment, without a batch of answers.
  state.pendingSync.daily[currentStudyDay()] = Date.now()
  await flushCloudSync()
  const requests = ['apply_learning_sync_batch', 'apply_study_daily_increment'].map(name => `/rest/v1/rpc/${name}`)
  expect(sent.mock.calls.map(([path]) => path)).toEqual(requests)
  expect(state.pendingSync).toMatchObject({ learningEvents: [], daily: NOTHING })
})

it('waits no more for what a page was about to store when it ended', async () => {
  await signIn(await makeAccount())
  // This key has no entry in `state.progress`, so there is nothing to build a row from. The flush
  // has to drop it, or the label would go on saying that something waits.
  state.pendingSync.progress['id:lost'] = 5
  expect(syncStatusLabel()).toBe('待同步')
  await flushCloudSync()
  expect(syncStatusLabel()).not.toBe('待同步')
})

it('sends everything else when the backend never takes one answer', async () => {
  const account = await makeAccount()
  await signIn(account)
  // A random id belongs to no word, so its answer is refused. It stands second in the queue to
  // show that those behind it get through. The day's total is 4, because the refused answer was an
  // action all the same.
  const unknown = crypto.randomUUID()
  for (const word of [words[0], unknown, words[1], words[2]]) await answer(word)
  expect(syncStatusLabel()).toBe('待同步')
  await flushCloudSync()
  expect((await stored(account, 'learning_events')).map(row => row.word_id).sort()).toEqual(words.slice(0, 3))
  expect(await stored(account, 'user_word_progress')).toHaveLength(3)
  expect(await today(account)).toEqual([4])
  // It stays on the device, and the learner isn't told that all is well.
  expect(state.pendingSync.learningEvents.map(event => event.word_id)).toEqual([unknown])
  expect(Object.keys(state.pendingSync.progress)).toEqual([`id:${unknown}`])
  expect(syncStatusLabel()).toBe('待同步')
})

it('gets rid of an answer on an own entry also when another device has made a state of the same moment', async () => {
  await signIn(await makeAccount())
  const stateAt = (at: number, ...stateClocks: number[]) => normalizeProgress({ userEntryId: 'u', updatedAt: at, stateClocks })
  // Each answer carries the state it led to: the first 5, the second 9 with 5 behind it. The other
  // device's row also ends at 9 but went there by way of 7, so equal times don't mean equal
  // states.
  const answers = [stateAt(5), stateAt(9, 5)].map((_progress_snapshot, i) => ({ event_id: `e${i}`, _progress_snapshot }))
  const asked = { user_entry_id: 'u', session_id: 's', mode: 'new' }
  state.pendingSync.learningEvents = answers.map((event, i) => ({ ...asked, ...event, created_at: iso([5, 9][i]) }) as LearningEvent)
  setProgress('unmatched:u', stateAt(9, 5))
  const row = { user_entry_id: 'u', client_state_updated_at: iso(9), state_clocks: [7, 9] }
  const request = cloud.request.bind(cloud)
  vi.spyOn(cloud, 'request').mockImplementation(async (path, options) => {
    if (!path.includes('submit_user_vocabulary_answer')) return request(path, options) as never
    // Replies 'stale' with the row while the clocks sent leave out 9, and accepts the answer
    // otherwise. The device has to take up the row's state and send again, or the answer stays in
    // the queue.
    const { state_clocks } = JSON.parse(String(options?.body)).p_payload.progress
    return { route: state_clocks && !state_clocks.includes(9) ? 'stale' : 'unmatched', progress: row } as never
  })
  await flushCloudSync()
  expect([state.pendingSync.learningEvents, syncStatusLabel().split(' ')[0]]).toEqual([[], '已同步'])
})

it('sends what other rooms keep while the service of one of them does not answer', async () => {
  await signIn(await makeAccount())
  // The real outboxes are taken out of the shared array and put back into the same array before
  // the expectation, so that a failure there still leaves them in place for other tests.
  const kept = ownOutboxes.splice(0)
  const sent = vi.fn().mockResolvedValue(null)
  const waits = () => sent.mock.calls.length === 0
  // Both outboxes hold something until the second one's `send` has been called. The first rejects
  // with 503, which must not keep the second from being tried, and which still shows as an error
  // at the end.
  const outbox = (send: () => Promise<unknown>) => ({ read: async () => {}, holds: () => (waits() ? ['x'] : []), waits, send })
  ownOutboxes.push(outbox(vi.fn().mockRejectedValue(new AppError('', { status: 503 }))), outbox(sent))
  await flushCloudSync()
  ownOutboxes.splice(0, 2, ...kept)
  expect([sent.mock.calls.length, state.ui.syncStatus]).toEqual([1, 'error'])
})

it('asks once for a day that the backend refuses, also when it was on its way before', async () => {
  await signIn(await makeAccount())
  const request = cloud.request.bind(cloud)
  let asked = 0
  vi.spyOn(cloud, 'request').mockImplementation(async (path, options) => {
    if (!/apply_(learning_sync_batch|study_daily_increment)/.test(path)) return (await request(path, options)) as never
    // The batch of answers is refused as well, but only increments are counted. The first nine get
    // a 409; from the tenth on the error has no status, so a device that asks again after each
    // refusal meets another kind of failure. One increment in each of the two flushes makes 2.
    if (path.includes('increment')) asked += 1
    throw new AppError('', asked > 9 ? {} : { status: 409, data: { code: '23503' } })
  })
  for (const word of words.slice(0, 2)) {
    await answer(word)
    await flushCloudSync()
  }
  expect(asked).toBe(2)
})

it('tells what the day has asked for, and takes over only what somebody has planned', () => {
  const day = currentStudyDay()
  setBooks([{ id: 'id-cet4', code: 'cet4', name: '四级' }] as unknown as Parameters<typeof setBooks>[0])
  state.library.selectedBookCode = 'cet4'
  const task = { ...learningTask, book_id: 'id-cet4', daily_new_words: 12, start_date: day, due_date: day }
  state.ui.learningTask = { ...task, teacher: null, takenUp: day }
  setStudyItems(sampleBook(40))
  setLibraryStatus('ready')
  expect(rowToSend(day)).toMatchObject({ target_new: 30, asked_new: 12 })
  // Of a teacher's word book, whatever was learnt in others.
  Object.assign(state.library, { activeUserWordbookId: 'own', activeUserOwnerId: learningStoreOwnerId() })
  const assignment = { student_id: undefined, revision_id: 'r', status: 'active', start_date: day, due_date: null, daily_new_words: 10 }
  Object.assign(state.library, { activeUserRevisionId: 'r', activeUserAssignment: assignment })
  expect(rowToSend(day).asked_new).toBe(10)
  // A word learned outside the teacher's book counts on top of its 10, which makes 11. That number
  // must hold when the book is gone and the next one is still loading.
  setProgress('id:elsewhere', normalizeProgress({ contentId: 'elsewhere', contentType: 'word', firstStudied: Date.now() }))
  expect(rowToSend(day)).toMatchObject({ new_words: 1, asked_new: 11 })
  clearActiveUserWordbookStudy()
  // The teacher has deleted it, and the next book isn't here yet.
  setLibraryStatus('loading')
  expect(rowToSend(day).asked_new).toBe(11)
  setLibraryStatus('ready')
  // The row is dated a second ahead, so its age can't be why the first merge leaves the target at
  // 12. What decides is `planned_at`: null means that nobody chose the 30.
  const row = { user_id: '', study_date: day, target_new: 30, client_state_updated_at: iso(Date.now() + 1000) }
  mergeRemoteDaily([{ ...row, planned_at: null }])
  expect(todayTarget()).toBe(12)
  mergeRemoteDaily([{ ...row, planned_at: iso(Date.now()), planned_for: 'cet4' }])
  expect(todayTarget()).toBe(30)
  // There was only something to review, and another device has told so.
  const yesterday = addStudyDays(day, -1)
  dailyRecord(yesterday).asked = 20
  mergeRemoteDaily([{ ...row, study_date: yesterday, asked_new: 0, planned_at: null }])
  expect(studyDailyRow(yesterday, wordStages()).asked_new).toBe(0)
})

// A day counts too many new words when two devices have asked the same ones before they knew of each other.
it.each([
  ['and what was learned of a word book that was deleted on it', 0, 3],
  ['and nothing that was learned before', 864e5, 1],
])('counts once on a new device what was marked as known on the day, %s', async (_what, resetAgo, count) => {
  await signIn(await makeAccount())
  const now = Date.now()
  const passes = { day0_pass1_completed: true, day0_pass2_completed: true, day0_pass3_completed: true, first_studied_at: iso(now - 864e5) }
  const known = { ...passes, word_id: words[0], mastery_stage: 'mastered', last_attempt_at: iso(now), client_state_updated_at: iso(now) }
  const kept = { firstStudied: now - 864e5, lastAttemptAt: now, nextDue: now + 864e5 }
  const previous_progress = { ...kept, day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
  const mark = { word_id: words[0], is_mastered_override: true, previous_progress, updated_at: iso(now) }
  state.ui.learningHistoryResetAt = now - resetAgo
  const day = { study_date: currentStudyDay(), new_words: 3, updated_at: iso(now) }
  mergeHistoryAtOnce({ whole: true, words: [known], phrases: [], unmatched: [], times: [], marks: { words: [mark] }, days: [day] } as never)
  state.ui.lastFullSyncAt = now
  expect([newInAllBooks(), rowToSend(currentStudyDay()).new_words]).toEqual([count, count])
})

it('mixes nothing when another account signs in while records are being sent', async () => {
  const [ann, bob] = [await makeAccount(), await makeAccount()]
  await signIn(ann)
  for (const word of words.slice(0, 3)) await answer(word)
  const request = cloud.request.bind(cloud)
  let goOn = () => {}
  // The backend takes the first account's batch at once, but its reply is held until the second
  // account has signed in and answered. Once released, the promise stays resolved, so later
  // flushes pass without waiting.
  const held = new Promise<void>(resolve => {
    goOn = resolve
  })
  const spy = vi.spyOn(cloud, 'request').mockImplementation(async (path, options) => {
    const result = await request(path, options)
    if (path.includes('apply_learning_sync_batch')) await held
    return result as never
  })
  const sending = flushCloudSync()
  await vi.waitFor(() => expect(spy.mock.calls.some(([path]) => path.includes('apply_learning_sync_batch'))).toBe(true))
  signOut()
  await signIn(bob)
  await answer(words[3])
  goOn()
  await sending
  // A late reply that was applied to the present state would bring in foreign words, or clear the
  // one answer that the second account has yet to send.
  expect([Object.keys(state.progress), state.pendingSync.learningEvents.length, dailyRecord().totalActions]).toEqual([
    [`id:${words[3]}`],
    1,
    1,
  ])
  await flushCloudSync()
  expect([await today(ann), await today(bob)]).toEqual([[3], [1]])

  // What had arrived without an answer goes once more, and counts once.
  signOut()
  await signIn(ann)
  // The reply came after the switch and cleared nothing, so the storage still holds the three
  // answers as unsent. Sending them again must leave the totals at 3.
  expect(state.pendingSync.learningEvents).toHaveLength(3)
  await flushCloudSync()
  expect([await today(ann), (await stored(ann, 'learning_events')).length, dailyRecord().totalActions]).toEqual([[3], 3, 3])
  expect(state.pendingSync).toMatchObject({ learningEvents: [], progress: NOTHING, daily: NOTHING })
})

it('counts once what it could not store as being sent, and another page has sent since', async () => {
  const account = await makeAccount()
  await signIn(account)
  await answer(words[0])
  // Writes to IndexedDB fail as if the storage were full, so the flush can't note there what it
  // has under way.
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  await flushCloudSync()
  full.mockRestore()

  const day = currentStudyDay()
  // Plays another page: it loads the day from storage, where the action is still unsent, gives it
  // a batch id of its own and has the backend take it. When this page takes that day over, it
  // holds two accounts of one action, which must not add up to 2.
  const other = (await hydrate(account.id)).activity[day]
  const batch = prepareBatch(other, { day, snapshot: rowToSend(day) }, () => crypto.randomUUID())
  acknowledgeBatch(other, batch, await applyDailyIncrement(batch, {}))
  state.activity[day] = takeDay(account.id, day, dailyRecord(day), other)
  await flushCloudSync()
  expect([await today(account), dailyRecord(day).totalActions]).toEqual([[1], 1])
})

describe('after the backend has rewritten the history', () => {
  it('sends what another page had on its way with the old one', async () => {
    const account = await makeAccount()
    await signIn(account)
    await answer(words[0])
    const day = currentStudyDay()
    // Leaves a batch under way that was prepared before the reset. The reset's time is then noted
    // on the device too, as if the history had already been rebuilt while this batch remained.
    prepareBatch(dailyRecord(), { day, snapshot: rowToSend(day) }, () => 'old')
    const reset_at = iso(Date.now())
    await ask('service', '/rest/v1/learning_history_resets', { body: { user_id: account.id, reset_at } })
    state.ui.learningHistoryResetAt = Date.parse(reset_at)
    for (let tries = 0; tries < 2; tries++) await flushCloudSync()
    expect([await today(account), syncStatusLabel()]).toEqual([[1], expect.stringMatching('已同步')])
  })

  it('keeps unsent answers, study time and marks, and counts each once', async () => {
    const account = await makeAccount()
    await signIn(account)
    await answer(words[0])
    await flushCloudSync()
    // The next increment arrives, its answer doesn't.
    await answer(words[1])
    const request = cloud.request.bind(cloud)
    const spy = vi.spyOn(cloud, 'request').mockImplementation(async (path, options) => {
      const result = await request(path, options)
      if (path.includes('apply_learning_sync_batch')) throw new TypeError('Failed to fetch')
      return result as never
    })
    await flushCloudSync()
    spy.mockRestore()
    // The backend's day stands at 2 though the device reports a failure, so the rebuilding below
    // has to find out what has already been taken.
    expect(syncStatusLabel()).toBe('同步失败')
    expect(await today(account)).toEqual([2])

    await answer(words[2])
    // Learned through word books that are gone: a teacher's leaves it.
    const gone = () => ({ source_user_wordbook_id: crypto.randomUUID(), source_revision_id: crypto.randomUUID() })
    await answer(words[3], gone())
    await answer(words[5], gone())
    Object.assign(state.progress[`id:${words[5]}`], { userWordbookAudience: 'teacher', userWordbookOwnerId: 'teacher' })
    // This one stands in another own book.
    const item = { input_text: 'zyxwv', meaning_zh: '没有的词', display_text: 'zyxwv', source_metadata: { source_order: 1 } }
    const p_request = {
      p_request_id: crypto.randomUUID(),
      p_title: '新',
      p_description: '',
      p_source_type: 'pasted_pairs',
      p_items: [item],
    }
    await ask(account, '/rest/v1/rpc/create_member_personal_wordbook', { body: { p_request, p_complete_import: false } })
    const [{ id: userEntryId }] = await ask<{ id: string }[]>(account, '/rest/v1/user_vocabulary_entries?select=id')
    await answer(words[6], gone())
    Object.assign(state.progress[`id:${words[6]}`], { userEntryId })
    // Six words were answered and five stay. words[3] goes with its book; words[5] stays because
    // its book was a teacher's, and words[6] because its entry stands in another book of the
    // learner. The day's totals of 5 follow from this.
    const kept = [...words.slice(0, 3), words[5], words[6]]
    dailyRecord().studySeconds += 60
    setTodayTarget(45)
    state.marks.words[words[4]] = { isMasteredOverride: true, masterUpdatedAt: 5, updatedAt: 5, previousProgress: null } as never
    state.pendingSync.marks[`word:${words[4]}`] = 5
    // The reset lies five seconds ahead, so it is later than the answers given so far and the
    // device has to rebuild its history.
    await ask('service', '/rest/v1/learning_history_resets', { body: { user_id: account.id, reset_at: iso(Date.now() + 5000) } })
    // The learner marks an own entry while the backend is asked.
    const asking = vi.spyOn(cloud, 'request').mockImplementation(async (path, options) => {
      // The mark is set once, during the first of these reads and thus in the midst of the
      // rebuilding. It must be carried over with the rest, which the single row in
      // `user_unmatched_marks` shows.
      if (path.includes('learning_events?select=event_id') && !state.marks.unmatched[userEntryId]) {
        state.marks.unmatched[userEntryId] = { ...state.marks.words[words[4]] }
        state.pendingSync.marks[`unmatched:${userEntryId}`] = 5
      }
      return (await request(path, options)) as never
    })
    await flushCloudSync()
    asking.mockRestore()

    expect(syncStatusLabel()).toMatch(/^已同步/)
    const [day] = await stored<Record<string, number>>(account, 'study_daily')
    expect([day.total_actions, day.correct_answers, day.study_seconds, day.target_new]).toEqual([5, 5, 60, 45])
    expect([dailyRecord().totalActions, dailyRecord().studySeconds]).toEqual([5, 60])
    expect((await stored(account, 'learning_events')).map(row => row.word_id).sort()).toEqual(kept)
    expect(Object.keys(state.progress).sort()).toEqual(kept.map(id => `id:${id}`))
    for (const marks of ['user_word_marks', 'user_unmatched_marks']) expect(await stored(account, marks)).toHaveLength(1)
    // Storage is written behind the state, so pending writes are awaited before it is read back.
    await webLearningWritesSettled()
    const device = await hydrate(account.id)
    expect([Object.keys(device.progress).length, device.outbox]).toEqual([5, []])
  })

  it.each([
    ['was taken back and that is not sent yet', true],
    ['was taken back before it had reached the backend', false],
  ])('gives a word back what was learned of it when its mark as known %s', async (_what, arrived) => {
    const account = await makeAccount()
    await signIn(account)
    const word = { contentType: 'word', contentId: words[0], word: 'w' } as StudyItem
    await answer(words[0])
    toggleManualMaster(word)
    await flushCloudSync()
    // The progress goes first.
    if (!arrived) await ask('service', `/rest/v1/user_word_marks?user_id=eq.${account.id}`, { method: 'DELETE' })
    toggleManualMaster(word)
    await answer(words[0])
    await ask('service', '/rest/v1/learning_history_resets', { body: { user_id: account.id, reset_at: iso(Date.now() + 5000) } })
    await flushCloudSync()
    expect(state.progress[`id:${words[0]}`]).toMatchObject({ masteryStage: 'learning', correctCount: 2 })
    const [[row], [mark]] = [await stored(account, 'user_word_progress'), await stored(account, 'user_word_marks')]
    expect([row.mastery_stage, row.correct_count, mark.is_mastered_override]).toEqual(['learning', 2, false])
    expect(await today(account)).toEqual([2])
  })

  it('keeps an answer that another page has stored a moment ago', async () => {
    const account = await makeAccount()
    await signIn(account)
    await answer(words[0])
    await flushCloudSync()
    const { event } = recordAnswer(words[1])
    await mergeSnapshot(account.id, { outbox: [event] })
    // The event is now in storage alone, so the rebuilding can find it only by reading the storage
    // again. Working from this page's queue would lose the second answer.
    state.pendingSync.learningEvents = []
    await ask('service', '/rest/v1/learning_history_resets', { body: { user_id: account.id, reset_at: iso(Date.now() + 5000) } })
    await flushCloudSync()
    expect((await stored(account, 'learning_events')).map(row => row.word_id).sort()).toEqual(words.slice(0, 2))
    expect(await today(account)).toEqual([2])
  })

  it('leaves what waits, and the study under a word that is looked at, as they were when the new history can not be stored', async () => {
    const account = await makeAccount()
    await signIn(account)
    await answer(words[0])
    state.pendingSync.marks[`word:${words[1]}`] = 5
    await ask('service', '/rest/v1/learning_history_resets', { body: { user_id: account.id, reset_at: iso(Date.now() + 5000) } })
    const [before, { study }] = [structuredClone(state.pendingSync), state]
    // The learner looks at a word: the real study is set aside and a preview takes its place. A
    // rebuilding that fails must leave the one behind it as the very same object. Reclaiming the
    // screen at the end undoes the loan for the tests that follow.
    lendStudyScreen()
    state.study = { ...study, previewOnly: true }
    vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(() => {
      throw new DOMException('full', 'QuotaExceededError')
    })
    await flushCloudSync()
    expect(syncStatusLabel()).toBe('同步失败')
    expect(state.pendingSync).toEqual(before)
    expect(ownStudy()).toBe(study)
    reclaimStudyScreen()
  })

  // The item's last answer before, what the day counts here and in the backend, and whether that knows the progress: reviews then.
  it.each([
    ['a word that was asked before on the same day, and not known', -9000, 1, 1, false, 1],
    ['a word that another device has asked later on the same day', 9000, 1, 1, false, 1],
    ['a word that another device has counted from its progress', 0, 3, 3, true, 3],
    ['no device but this one has counted the word', 0, 3, 2, true, 3],
    ['nor any, and its state was made after the answer', 9000, 3, 2, true, 3],
  ])('counts no review twice: %s', (_name, before, own, counted, applied, reviews) => {
    const noon = new Date().setHours(12, 0, 0, 0)
    const day = currentStudyDay(noon)
    const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true, firstStudied: noon - 9e8 }
    const last = {
      lastAttemptAt: noon + before,
      actualReviewedAt: noon + before,
      nextDue: noon,
      lastResult: 'wrong',
      relearningStep: 2,
    } as const
    setProgress('id:w', normalizeProgress({ ...passed, wordId: 'w', ...last }))
    // The former state carries the device's own count, and the day in `state` what the backend
    // counts. With 3 and 3 the answer is already among the reviews, and 3 stays; with 3 and 2 one
    // is missing, and 2 becomes 3. Where the word was asked at another time of the day and its
    // progress isn't known, 1 stays 1. Noon keeps nine seconds to either side on the same day.
    const former = { progress: {}, activity: { [day]: { ...dailyRecord(day), reviewActions: own } } }
    dailyRecord(day).reviewActions = counted
    const event = { event_id: 'e', word_id: 'w', mode: 'review', first_attempt_correct: true, created_at: iso(noon) }
    replayAnswer(event as LearningEvent, former, new Map(), applied)
    expect([dailyRecord(day).totalActions, dailyRecord(day).reviewActions]).toEqual([1, reviews])
  })

  it('puts a word off that was reviewed in the morning and due in the evening, but not one that another device had put off', () => {
    const noon = new Date().setHours(12, 0, 0, 0)
    const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true, firstStudied: noon - 9e8 }
    const dueAfter = (hours: number) => {
      // Due 8 hours after noon still falls on that day, so the answer counts as the review, and
      // the next one comes 7 × 24 hours after noon. Due 30 hours after noon is the following day:
      // the word has been put off already, and its due time stays.
      const nextDue = noon + hours * 36e5
      setProgress('id:w', normalizeProgress({ ...passed, wordId: 'w', reviewStage: 1, actualReviewedAt: noon - 3e8, nextDue }))
      const event = { event_id: 'e', word_id: 'w', mode: 'review', first_attempt_correct: true, created_at: iso(noon) }
      replayAnswer(event as LearningEvent, { progress: {}, activity: {} }, new Map(), false)
      return (state.progress['id:w'].nextDue! - noon) / 36e5
    }
    expect([dueAfter(8), dueAfter(30)]).toEqual([7 * 24, 30])
    // It was reviewed today all the same.
    expect(workOn(currentStudyDay(noon))(state.progress['id:w'])).toBe('reviewed')
  })

  it('counts a word for the day on which it was begun, though another device has begun it since', () => {
    const noon = new Date().setHours(12, 0, 0, 0)
    // The entry was begun today at noon, the answer was given 24 hours before. Replaying the
    // earlier one moves the new word to yesterday's count.
    setProgress('id:w', normalizeProgress({ wordId: 'w', firstStudied: noon, lastAttemptAt: noon }))
    const event = { event_id: 'e', word_id: 'w', mode: 'new', pass_number: 1, first_attempt_correct: true, created_at: iso(noon - 864e5) }
    replayAnswer(event as LearningEvent, { progress: {}, activity: {} }, new Map(), false)
    expect(dailyRecord(currentStudyDay(noon - 864e5)).newLearned).toBe(1)
  })

  it("takes the backend's progress where the device's came through a word book that is gone", async () => {
    const account = await makeAccount()
    await signIn(account)
    await answer(words[0])
    await flushCloudSync()
    const gone = { userWordbookId: crypto.randomUUID(), revisionId: null }
    // The device's entries are later than the backend's and wait to be sent, but they come from a
    // book that is gone. So words[0] falls back to the backend's count of 1, and words[1], which
    // the backend has no progress for, disappears.
    const later = Date.now() + 1000
    for (const word of [words[0], words[1]]) {
      setProgress(`id:${word}`, normalizeProgress({ wordId: word, reviewCount: 9, updatedAt: later, ...gone }))
      state.pendingSync.progress[`id:${word}`] = later
    }
    await flushCloudSync()
    expect(syncStatusLabel()).toMatch(/^已同步/)
    expect(Object.entries(state.progress).map(([key, entry]) => [key, entry.reviewCount])).toEqual([[`id:${words[0]}`, 1]])
  })
})

it('leaves whoever has gone on to another word book there when the deletion of one ends', async () => {
  openTestPage({ 'user-wordbook': { draw() {} }, books: { draw() {} } })
  await signIn(await makeAccount())
  state.route = 'user-wordbook'
  state.library.selectedUserWordbookId = 'other'
  vi.mocked(deleteUserWordbook).mockResolvedValueOnce({ cleanup_complete: true, revision_ids: [] } as never)
  const button = document.createElement('button')
  button.dataset.wordbookId = 'gone'
  // The button names 'gone' while the page shows 'other'. The end of the deletion is told in the
  // toast, but must not lead away from the book that is open.
  await removalCommands.find(({ on }) => on.includes('confirm-delete'))?.run(button, new MouseEvent('click'))
  expect([document.getElementById('toast')?.textContent, state.route]).toEqual(['词书已删除', 'user-wordbook'])
})
