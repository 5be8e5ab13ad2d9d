/*
 * Runs several copies of the program side by side in frames, all for the account 'ann', and checks
 * that what one stores reaches the others with no answer lost or counted twice. The copies have
 * separate memory but share the browser's database. `open` loads a copy, `answer` changes its
 * memory and commits, and `view` sums it up for comparison. Several tests hold back a transaction
 * or a queued write to force an order of events that would otherwise be down to chance.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type * as AnswerLock from '../core/answer-lock.ts'
import type * as Borrowed from '../core/borrowed.ts'
import type * as Fixture from '../core/page.fixture.ts'
import type * as State from '../core/state.ts'
import type * as Database from '../core/store/learning-database.ts'
import type * as Store from '../core/store/learning-store.ts'
import { clearOwner } from '../core/store/learning-store.ts'
import type * as Persist from '../core/store/persist.ts'
import type * as Save from '../core/store/save.ts'
import { normalizeProgress } from '../engine/progress.ts'
import type { ContentMark, LearningEvent } from '../engine/types.ts'
import type * as Dates from '../learning/daily-record.ts'
import type * as Progress from '../learning/progress.ts'
import type * as StudyDay from '../learning/study-day.ts'
import type * as Local from './local-state.ts'
import type * as Today from './plan/today.ts'

/**
 * The exports of all modules in `FILES` as one type. The two lists have to be changed together, or
 * the proxy in `open` gives undefined for a name that the type promises.
 */
type Tab = typeof Fixture &
  typeof AnswerLock &
  typeof Borrowed &
  typeof Database &
  typeof Store &
  typeof State &
  typeof Persist &
  typeof Save &
  typeof Dates &
  typeof Progress &
  typeof StudyDay &
  typeof Local &
  typeof Today
/**
 * Paths below src, without the ending. If two modules export the same name, the one listed first
 * is used.
 */
const FILES = [
  'core/page.fixture',
  'core/answer-lock',
  'core/borrowed',
  'core/store/learning-database',
  'core/store/learning-store',
  'core/state',
  'core/store/persist',
  'core/store/save',
  'learning/daily-record',
  'learning/progress',
  'learning/study-day',
  'study/local-state',
  'study/plan/today',
]
/**
 * In the order of opening: the tests reach into `frames[0]` for their first page and `frames[1]`
 * for their second.
 */
let frames: HTMLIFrameElement[] = []

/** A page of its own, with its own copy of the whole program. */
async function open(): Promise<Tab> {
  const frame = document.createElement('iframe')
  document.body.append(frame)
  frames.push(frame)
  const page = frame.contentWindow as Window & { load?: (file: string) => Promise<object> }
  const script = page.document.createElement('script')
  // The import has to be called by a script inside the frame, because modules are loaded for the
  // page whose script asks. Imported from here, every tab would share the modules, and the
  // `state`, of the test page. An inline script runs as soon as it is appended, so `load` exists
  // right after.
  script.textContent = `window.load = file => import('${location.origin}/src/' + file + '.ts')`
  page.document.head.append(script)
  const modules = await Promise.all(FILES.map(file => page.load!(file)))
  const tab = new Proxy({} as Tab, {
    // Looks the name up anew at each access, so an exported variable shows its present value. A
    // name that no module has gives undefined. That matters for `then`, which is looked up when
    // the tab is returned from this async function: with a value there it could be taken for a
    // promise.
    get: (_, name) => modules.map(module => Reflect.get(module, name)).find(value => value !== undefined),
  })
  tab.openTestPage()
  tab.state.cloudProfile = { id: 'ann' } as never
  await tab.hydrateLocalLearningState('ann')
  return tab
}

/**
 * Gives an answer without the study screen. Memory is changed first and the snapshot taken after
 * that; then event, progress and day go through the answer queue as one commit.
 */
async function answer(tab: Tab, id: string) {
  const { state, dailyRecord, setProgress, commitLearningAnswer, durableRuntimeStateSnapshot, queueAnswerWrite } = tab
  const asked = { word_id: id, mode: 'new', first_attempt_correct: true }
  const event = { event_id: `e-${id}`, user_id: 'ann', created_at: new Date().toISOString(), ...asked } as LearningEvent
  const daily = dailyRecord()
  const progress = normalizeProgress({ wordId: id, updatedAt: Date.now() })
  daily.totalActions += 1
  setProgress(`id:${id}`, progress)
  state.pendingSync.learningEvents.push(event)
  // Takes the first date there is, so it relies on the activity holding a single day.
  const dailyDate = Object.keys(state.activity)[0]
  const runtime = durableRuntimeStateSnapshot()
  await queueAnswerWrite(() => commitLearningAnswer('ann', { event, progressKey: `id:${id}`, progress, dailyDate, daily, runtime }))
}

/**
 * Ids are sorted, since pages may take in the same answers in a different order.
 */
const view = ({ state, dailyRecord }: Tab) => ({
  words: Object.keys(state.progress).sort(),
  unsent: state.pendingSync.learningEvents.map(event => event.event_id).sort(),
  answers: dailyRecord().totalActions,
})

// The database outlives the frames, so what the test before has stored for the account is removed
// here.
beforeEach(() => clearOwner('ann'))
afterEach(() => {
  // Removing a frame ends its page, which then can't write into the next test.
  for (const frame of frames) frame.remove()
  frames = []
})

it('shows what another page of the account has learned, changed and sent', async () => {
  const [one, two] = [await open(), await open()]
  await answer(one, 'a')
  await answer(two, 'b')
  two.state.marks.words.b = { isMasteredOverride: true, updatedAt: 5 } as ContentMark
  // The change times travel with the values, and the small number 5 is enough to be newer than a
  // setting that was never changed.
  Object.assign(two.state.settings, { dailyNew: 45, changedAt: { dailyNew: 5 } })
  two.saveState()
  await answer(two, 'c')
  // Page one counted one answer and page two counted two. The day has to show their sum, 3, and
  // not the number of whichever page wrote last.
  const all = { words: ['id:a', 'id:b', 'id:c'], unsent: ['e-a', 'e-b', 'e-c'], answers: 3 }
  await vi.waitFor(() => expect([view(one), view(two)]).toEqual([all, all]))
  await vi.waitFor(() => expect([one.state.marks.words.b?.updatedAt, one.state.settings.dailyNew]).toEqual([5, 45]))
  expect(one.state.ui.studyProgressRefreshRevision).toBeGreaterThan(0)

  // Once two answers are marked as sent, page two must drop them too, and its next answer must not
  // bring them back. Words and the count of answers stay, so 4 answers stand beside 2 unsent
  // events.
  await one.queueWebLearningWrite(() => one.markOutboxSynced('ann', ['e-a', 'e-b']))
  await answer(two, 'd')
  const then = { words: [...all.words, 'id:d'], unsent: ['e-c', 'e-d'], answers: 4 }
  await vi.waitFor(() => expect(view(two)).toEqual(then))
})

it('hears of an answer that another page stores while this one is still taking in what it has read', async () => {
  const [one, two] = [await open(), await open()]
  const { prototype } = (frames[1].contentWindow as Window & typeof globalThis).IDBDatabase
  const { transaction } = prototype
  let goOn: (() => void) | undefined
  vi.spyOn(prototype, 'transaction').mockImplementation(function (this: IDBDatabase, ...request) {
    const begun = transaction.apply(this, request)
    // Catches the handler that the page sets for the end of its read and keeps it in `goOn`
    // instead of letting it run. Page two then has old data in hand but hasn't taken it in. Reads
    // that begin after `goOn` is set run as usual, and so do writes.
    const set = (ended: () => void) => begun.addEventListener('complete', () => (goOn = ended))
    if (request[1] === 'readonly' && !goOn) Object.defineProperty(begun, 'oncomplete', { set })
    return begun
  })
  two.setWebLearningHydratedOwner(null)
  const loaded = two.hydrateLocalLearningState('ann')
  await vi.waitUntil(() => goOn)
  // The promise's resolve function is the listener. It has to be registered before the answer is
  // given, or the news could pass unheard.
  const heard = new Promise(two.onOtherPageWrite)
  await answer(one, 'a')
  await heard
  // The held read is older than the answer, yet the count has to end at 1.
  goOn!()
  await loaded
  await vi.waitFor(() => expect(view(two).answers).toBe(1))
})

it('counts what another page answers on a word that this one has just heard of from another device', async () => {
  const [one, two] = [await open(), await open()]
  const now = Date.now()
  // This entry's clock is a minute ahead of the answer from page two, so simply keeping the newer
  // entry would lose that answer. The right result is 5 + 1 = 6, with a clock later than both.
  one.setProgress('id:w', normalizeProgress({ wordId: 'w', reviewCount: 5, updatedAt: now + 60_000, stateClocks: [now - 1] }))
  await answer(two, 'w')
  await vi.waitFor(() => expect(one.state.progress['id:w'].reviewCount).toBe(6))
  expect(one.state.pendingSync.progress['id:w']).toBeGreaterThan(now + 60_000)
})

it('counts what another page has answered while a record of this one waits to be written', async () => {
  const [one, two] = [await open(), await open()]
  await answer(one, 'a')
  await vi.waitFor(() => expect(view(two).answers).toBe(1))
  let goOn = () => {}
  // A write that doesn't end until `goOn` is called blocks the queue of page one.
  void one.queueWebLearningWrite(() => new Promise<void>(resolve => (goOn = resolve)))
  const heard = new Promise(one.onOtherPageWrite)
  await answer(two, 'b')
  await heard
  const adopted = one.adoptOtherPages()
  // Lets the adoption get under way before the day is asked to be stored. Writing the day as page
  // one knew it, with 1 answer, would wipe out the one from page two.
  await Promise.resolve()
  one.storeDays()
  goOn()
  await adopted
  await one.webLearningWritesSettled()
  const [day] = Object.values((await two.hydrate('ann')).activity)
  expect([day.totalActions, view(one).answers]).toEqual([2, 2])
})

it('stores a day that counts an answer after the answer: the page could end between the two', async () => {
  const page = await open()
  await answer(page, 'a')
  const stored = async () => Object.values((await page.hydrate('ann')).activity)[0].totalActions
  page.storeDays()
  // The day now counts 2 in memory, but the stored one has to stay at 1 until the answer's own
  // write has run. Otherwise a page that ends in between leaves a day with an answer that is
  // stored nowhere.
  page.dailyRecord().totalActions += 1
  let before = 0
  await page.queueAnswerWrite(async () => {
    before = await stored()
  })
  expect(before).toBe(1)
  await vi.waitFor(async () => expect(await stored()).toBe(2))
})

it('stores a day without the answer that is counted while the write begins', async () => {
  const page = await open()
  await answer(page, 'a')
  const { IDBDatabase, IDBObjectStore } = frames[0].contentWindow as Window & typeof globalThis
  const { transaction } = IDBDatabase.prototype
  vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(function (this: IDBDatabase, stores, ...options) {
    // Raises the count at the moment the transaction for the days begins. The stored row still has
    // to say 1, so the values must be taken before that.
    if (String(stores) === 'daily') page.dailyRecord().totalActions += 1
    return transaction.call(this, stores, ...options)
  })
  const put = vi.spyOn(IDBObjectStore.prototype, 'put')
  page.storeDays()
  const day = await vi.waitUntil(() => put.mock.calls.map(([row]) => row).find(row => 'day' in row))
  expect(day.value.totalActions).toBe(1)
})

it('hears of an answer also when the page on which it was given ends with it', async () => {
  const [one, two] = [await open(), await open()]
  const [frame] = frames
  const { prototype } = (frame.contentWindow as Window & typeof globalThis).IDBDatabase
  const { transaction } = prototype
  vi.spyOn(prototype, 'transaction').mockImplementation(function (this: IDBDatabase, ...request) {
    const begun = transaction.apply(this, request)
    // This listener is added before the page gets the transaction, so it runs ahead of any that
    // the page adds for the same event. Page two therefore has to learn of the answer without help
    // from code that runs after the commit.
    begun.addEventListener('complete', () => frame.remove())
    return begun
  })
  // Not awaited, because the page that would settle the promise is removed.
  void answer(one, 'a')
  await vi.waitFor(() => expect(view(two).answers).toBe(1))
})

it('stores its own record without removing what a page that is closed by now had to send', async () => {
  const [one, two] = [await open(), await open()]
  // It can't take in anything.
  const release = two.takeLearningCommit()
  Object.assign(one.state.settings, { dailyNew: 45, changedAt: { dailyNew: 5 } })
  Object.assign(one.state.pendingSync, { settings: { dailyNew: 5 }, progress: { 'id:a': 5 } })
  const heard = new Promise(two.onOtherPageWrite)
  await one.saveRuntime('ann', one.durableRuntimeStateSnapshot())
  await heard
  two.state.dailyPlans['2026-01-02'] = 7
  // The write has to be merged with what is stored: the target of page two is added, and what page
  // one left stays.
  await two.saveRuntime('ann', two.durableRuntimeStateSnapshot())
  const pendingSync = { settings: { dailyNew: 5 }, progress: { 'id:a': 5 } }
  expect((await two.hydrate('ann')).runtime).toMatchObject({ settings: { dailyNew: 45 }, pendingSync, dailyPlans: { '2026-01-02': 7 } })
  release?.()
})

it("keeps the day's target that was changed last, whichever page stores its record after that", async () => {
  const [one, two] = [await open(), await open()]
  one.setTodayTarget(30)
  const [day] = Object.keys(one.state.dailyPlans)
  await vi.waitFor(() => expect(two.state.dailyPlans[day]).toBe(30))
  const heard = new Promise(two.onOtherPageWrite)
  // Stores 30 once more, so page two has news waiting when it sets 45. Adopting that news must not
  // turn 45 back into 30.
  await one.saveRuntime('ann', one.durableRuntimeStateSnapshot())
  await heard
  two.setTodayTarget(45)
  await two.adoptOtherPages()
  await vi.waitFor(() => expect([one.state.dailyPlans[day], two.state.dailyPlans[day]]).toEqual([45, 45]))
})

it('forgets a history that another page has replaced, under the word that somebody looks at', async () => {
  const [one, two] = [await open(), await open()]
  await answer(one, 'a')
  await vi.waitFor(() => expect(view(two).answers).toBe(1))
  Object.assign(two.state.study, { filter: 'review', phase: 'FEEDBACK' })
  // The learner's own study has to be set before the screen is lent, as this is what `ownStudy`
  // gives back later. The preview set below belongs to the borrowed screen.
  two.lendStudyScreen()
  Object.assign(two.state, { route: 'study', study: { ...two.state.study, previewOnly: true } })
  await one.replaceOwner('ann', { progress: { 'id:new': normalizeProgress({ wordId: 'new' }) } })
  await vi.waitFor(() => expect(view(two)).toEqual({ words: ['id:new'], unsent: [], answers: 0 }))
  await vi.waitFor(() => expect([two.state.route, two.state.study.previewOnly]).toEqual(['study', true]))
  // The visible preview stays, while the study behind it keeps its filter and goes from FEEDBACK
  // back to QUESTION.
  expect(two.ownStudy()).toMatchObject({ filter: 'review', phase: 'QUESTION' })
})

it('takes what is studied after that for the work of the same day', async () => {
  const [one, two] = [await open(), await open()]
  const progress = { 'id:new': normalizeProgress({ wordId: 'new' }) }
  await one.replaceOwner('ann', { progress, runtime: one.durableRuntimeStateSnapshot() })
  await vi.waitFor(() => expect(view(two).words).toEqual(['id:new']))
  await two.adoptOtherPages()
  // The replaced history came with a runtime record, so page two must not find that a new day has
  // begun.
  expect(two.processCurrentStudyDay()).toBe(false)
})
