/*
 * Loads learning records from the browser's learning store into the shared `state`, against real
 * localStorage and IndexedDB. Tests sign in, answer, sign out and simulate a reload, then compare
 * `state`, the small localStorage copy and what `hydrate` reads back. The session lookup is mocked
 * to return the `session` variable, so assigning it changes the account without touching `state`.
 * Store writes are queued, so a test waits for them before it drops the page's memory.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { NOTHING } from '../../tests/support/nothing.ts'
import { cloud } from '../cloud/cloud.ts'
import { reconcileStartupAccount, resetLearningForAccountSwitch } from '../core/account-switch.ts'
import { features } from '../core/features.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { saveStudyPreferenceChanges } from '../core/settings/settings.ts'
import { type CloudProfile, replaceState, state } from '../core/state.ts'
import { clearOwner, commitLearningAnswer, hydrate, mergeSnapshot } from '../core/store/learning-store.ts'
import { loadState } from '../core/store/load.ts'
import { noteHistoryArrived, setWebLearningHydratedOwner, webLearningWritesSettled } from '../core/store/persist.ts'
import { durableRuntimeStateSnapshot, saveState, storeBeforeHiding, storeWebRuntimeCache } from '../core/store/save.ts'
import { captureChanges } from '../engine/daily-sync.ts'
import { normalizeProgress } from '../engine/progress.ts'
import type { ContentMark, LearningEvent, StudySession } from '../engine/types.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { setProgress } from '../learning/progress.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { hydrateLocalLearningState, localLearningHydrated, readLearningRecords } from './local-state.ts'

/**
 * The accounts whose stored records are removed before each test. A test that stores under another
 * id must add it here, or its records outlive it.
 */
const OWNERS = ['ann', 'bob']
/**
 * Kept apart from the account fields in `state`, because the loader compares both with the owner
 * it is loading for.
 */
let session = ''

/** What the page does when a profile arrives. */
async function signIn(id: string) {
  // Session and owner are set before the load starts: it drops what it has read when either names
  // another account.
  session = id
  state.cloudProfile = { id } as CloudProfile
  state.cloudOwnerId = id
  state.accessMode = 'auth'
  await hydrateLocalLearningState(id)
}
/**
 * The reset runs while `state` still names the account; the save comes last and so writes the
 * signed-out state.
 */
async function signOut() {
  session = ''
  resetLearningForAccountSwitch()
  state.cloudProfile = null
  state.cloudOwnerId = null
  saveState()
}
/** The page is killed and opened again: only what the browser keeps is left. */
async function reload() {
  // Without this wait, an answer still in the queue could be missing from the store when the
  // page's memory is replaced.
  await webLearningWritesSettled()
  // With the owner still set, the next load would take its early return and never read the store.
  setWebLearningHydratedOwner(null)
  replaceState(loadState())
}

/**
 * Changes the page's record first, then commits the same answer to the store under the current
 * session. `answer('a')` gives event `e-a`, progress key `id:a` and one more action for the day.
 * Needs a signed-in account, since `session` is both the event's user and the store's owner.
 */
async function answer(id: string) {
  const day = currentStudyDay()
  const event = { event_id: `e-${id}`, user_id: session, created_at: new Date().toISOString() } as LearningEvent
  const daily = dailyRecord(day)
  daily.totalActions += 1
  setProgress(`id:${id}`, normalizeProgress({ wordId: id, updatedAt: Date.now() }))
  state.pendingSync.learningEvents.push(event)
  state.pendingSync.progress[`id:${id}`] = 1
  // Read back after `setProgress`, so the store gets the entry as the state holds it.
  const progress = state.progress[`id:${id}`]
  await commitLearningAnswer(session, {
    event,
    progressKey: `id:${id}`,
    progress,
    dailyDate: day,
    daily,
    runtime: durableRuntimeStateSnapshot(),
    updatedAt: state.stateSavedAt,
  })
}
/**
 * Touches memory only; a later save has to store it. The mark is keyed by the bare id, its unsent
 * entry by `word:` and the id, both with clock 5.
 */
function master(id: string) {
  state.marks.words[id] = { isMasteredOverride: true, updatedAt: 5 } as ContentMark
  state.pendingSync.marks[`word:${id}`] = 5
}

beforeEach(async () => {
  localStorage.clear()
  openTestPage()
  // An implementation instead of a fixed return value, so that later assignments to `session` are
  // seen.
  vi.spyOn(cloud, 'sessionUserId').mockImplementation(() => session)
  vi.spyOn(console, 'debug').mockReturnValue()
  setWebLearningHydratedOwner(null)
  for (const owner of OWNERS) await clearOwner(owner)
})
afterEach(() => {
  // Otherwise a `put` or `setItem` made to throw would go on failing in the following tests.
  vi.restoreAllMocks()
})

it('goes on after a killed page with every answer, at the same place of the session', async () => {
  await signIn('ann')
  state.study.session = { sessionId: 's', queue: [{}, {}], cursor: 0, completedItems: 0 } as unknown as StudySession
  await answer('a')
  // The answer was committed with a runtime taken at cursor 0, so the 1 expected after the reload
  // can only come from the later saves.
  state.study.session.cursor = 1
  saveStudyPreferenceChanges({ dailyNew: 45 })
  storeWebRuntimeCache()
  await reload()
  // The small copy holds no progress, which shows that the answer found below comes from the
  // store.
  expect(state.progress).toEqual({})

  await hydrateLocalLearningState()
  expect(Object.keys(state.progress)).toEqual(['id:a'])
  expect(dailyRecord().totalActions).toBe(1)
  expect(state.pendingSync).toMatchObject({ progress: { 'id:a': 1 }, learningEvents: [{ event_id: 'e-a' }] })
  expect(state.study.session).toMatchObject({ sessionId: 's', cursor: 1 })
  expect(state.settings.dailyNew).toBe(45)
})

it('starts from the learning store when the small copy is damaged', async () => {
  await signIn('ann')
  saveStudyPreferenceChanges({ dailyNew: 45 })
  await answer('a')
  await webLearningWritesSettled()
  // Cut off in the middle, so it can't be parsed. Written after the queue has settled, so that no
  // late write puts a whole copy back.
  localStorage.setItem('quillora_state', '{"stateSaved')
  vi.spyOn(console, 'warn').mockReturnValue()
  await reload()
  reconcileStartupAccount()
  await hydrateLocalLearningState()
  expect([state.settings.dailyNew, Object.keys(state.progress)]).toEqual([45, ['id:a']])
})

it('keeps two accounts of one browser apart, and gives each back what it has not sent', async () => {
  await signIn('ann')
  await answer('a')
  master('a')
  state.settings.dailyNew = 45
  // The same clock in both places makes the setting a change that is still to be sent.
  state.settings.changedAt.dailyNew = state.pendingSync.settings.dailyNew = 5
  await signOut()
  expect(state).toMatchObject({
    progress: NOTHING,
    marks: { words: NOTHING },
    settings: { dailyNew: 30 },
    pendingSync: { settings: NOTHING },
  })

  await signIn('bob')
  expect(state).toMatchObject({ progress: NOTHING, activity: NOTHING, marks: { words: NOTHING }, pendingSync: { learningEvents: [] } })
  await answer('b')
  await signOut()
  // Read from the store directly, as signing out has already emptied the state.
  expect(Object.keys((await hydrate('bob')).progress)).toEqual(['id:b'])

  await signIn('ann')
  expect(Object.keys(state.progress)).toEqual(['id:a'])
  expect(state.marks.words.a.updatedAt).toBe(5)
  expect(state.settings.dailyNew).toBe(45)
  expect(state.pendingSync).toMatchObject({ marks: { 'word:a': 5 }, settings: { dailyNew: 5 }, learningEvents: [{ event_id: 'e-a' }] })
})

it('keeps the changes of an account whose session ended while the page was closed', async () => {
  await signIn('ann')
  master('a')
  saveState()
  await reload()
  session = ''
  reconcileStartupAccount()
  saveState()
  // The small copy keeps the account's data at first and lets go of them only once the store's
  // writes have settled.
  expect(localStorage.getItem('quillora_state')).toContain('ann')
  await webLearningWritesSettled()
  await vi.waitFor(() => expect(localStorage.getItem('quillora_state')).not.toContain('ann'))
  await signIn('ann')
  expect(state.marks.words.a.updatedAt).toBe(5)
})

it("leaves a guest's choices with the guest when another tab has signed in", async () => {
  state.accessMode = 'guest'
  saveStudyPreferenceChanges({ dailyNew: 45 })
  await reload()
  session = 'ann'
  reconcileStartupAccount()
  // The guest's 45 gives way to the default 30 and leaves no unsent setting, so nothing of it
  // reaches ann's account.
  expect(state).toMatchObject({ accessMode: 'auth', cloudOwnerId: 'ann', settings: { dailyNew: 30 }, pendingSync: { settings: NOTHING } })
})

it('takes nothing from the store when the account changes during the reading', async () => {
  await mergeSnapshot('ann', { progress: { 'id:a': normalizeProgress({ wordId: 'a' }) } })
  // Not awaited: the session changes while the store is being read. The loader then finds `bob`
  // where it expects `ann` and returns before it replaces the state or sets the hydrated owner.
  const loaded = signIn('ann')
  session = 'bob'
  await loaded
  expect([state.progress, localLearningHydrated()]).toEqual([{}, false])
})

it('moves what only the old whole copy holds into the store', async () => {
  const progress = { 'id:a': normalizeProgress({ wordId: 'a' }) }
  // An old copy with progress inside and a plain number per day; the 7 has to arrive in the store
  // as `totalActions`.
  localStorage.setItem('quillora_state', JSON.stringify({ cloudProfile: { id: 'ann' }, progress, activity: { '2026-01-02': 7 } }))
  session = 'ann'
  await reload()
  await hydrateLocalLearningState()
  const stored = await hydrate('ann')
  expect([Object.keys(stored.progress), stored.activity['2026-01-02'].totalActions]).toEqual([['id:a'], 7])
  expect(JSON.parse(localStorage.getItem('quillora_state')!)).toMatchObject({ progress: NOTHING, runtimeInLearningStore: true })
})

it('counts nothing twice while the store can be read but not written', async () => {
  await signIn('ann')
  await answer('a')
  await reload()
  // Exists only in the page, with a clock ahead of the stored record, so loading has to join the
  // two.
  Object.assign(dailyRecord(), { studySeconds: 5, updatedAt: Date.now() + 1 })
  const full = vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  vi.spyOn(console, 'warn').mockReturnValue()
  // Each try reads and joins, then fails in writing back, which clears the hydrated owner so that
  // the next try reads again. Joining must be repeatable: the day's one action stays 1 after three
  // loads.
  for (let tries = 0; tries < 2; tries++) await expect(hydrateLocalLearningState()).rejects.toThrow('存储空间已满')
  full.mockRestore()
  await hydrateLocalLearningState()
  captureChanges(dailyRecord())
  expect(dailyRecord()).toMatchObject({ totalActions: 1, studySeconds: 5, syncV1: { delta: { totalActions: 1, studySeconds: 5 } } })
})

it('stores the whole record at once when the page is being hidden', async () => {
  await signIn('ann')
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  master('a')
  saveState()
  storeBeforeHiding()
  // Polled, since nothing here waits for the write; the optional steps cover a runtime that isn't
  // stored yet.
  await vi.waitFor(async () => expect((await hydrate('ann')).runtime?.marks?.words.a?.updatedAt).toBe(5))
})

it('waits for the history of an account that is new on the device', async () => {
  await signIn('ann')
  const refresh = vi.fn(async () => {})
  features.profileRefresh = { refreshCloudProfileIfNeeded: refresh }
  await expect(readLearningRecords()).rejects.toThrow('请联网后重试')
  refresh.mockImplementation(async () => noteHistoryArrived())
  await readLearningRecords()
  await readLearningRecords()
  // The first read asks and fails, as no history came. The second asks and succeeds. The third
  // finds the progress whole and doesn't ask, which leaves two calls.
  expect(refresh).toHaveBeenCalledTimes(2)
})

it('tells once that the browser keeps nothing, and goes on', () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  const toast = document.getElementById('toast')!
  saveState()
  expect(toast.textContent).toContain('存储空间')
  // Emptied by hand, so that a repeated message from the second save would show.
  toast.textContent = ''
  saveState()
  expect(toast.textContent).toBe('')
})
