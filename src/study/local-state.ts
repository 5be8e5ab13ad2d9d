import { cloud } from '../cloud/cloud.ts'
import { ownStudy, replaceOwnStudy } from '../core/borrowed.ts'
import { failureText } from '../core/failure.ts'
import { features } from '../core/features.ts'
import { yieldBackgroundWork } from '../core/idle.ts'
import { forgetUnsentHistory, markUnsent, takeAnswers, unsentMark } from '../core/outbox.ts'
import { applyAppTheme, applyGlobalTextScale } from '../core/page/appearance.ts'
import { render } from '../core/page/render.ts'
import { markStartup } from '../core/page/startup.ts'
import { isGuestMode } from '../core/routes.ts'
import { defaultState, learningStoreOwnerId, onAccountSwitch, replaceState, runLearningResets, state } from '../core/state.ts'
import { clockedFields } from '../core/store/clocked-fields.ts'
import { restoreTexts } from '../core/store/kept-texts.ts'
import { onOtherPageWrite, type StoreChanges, webLearningStoreAvailable } from '../core/store/learning-database.ts'
import { hydrate, type LearningSnapshot, mergeSnapshot, readChanges, type StoredLearning, takeDay } from '../core/store/learning-store.ts'
import { normalizeProgressMap, stateFrom } from '../core/store/load.ts'
import {
  progressIsWhole,
  queueWebLearningWrite,
  setWebLearningHydratedOwner,
  webLearningHydratedOwnerId,
  webStoreReady,
} from '../core/store/persist.ts'
import { reconcileWithStore } from '../core/store/reconcile.ts'
import { durableRuntimeStateSnapshot, holdSavedCopy, saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'
import { hasPending } from '../engine/daily-sync.ts'
import { localProgressStateClock } from '../engine/progress.ts'
import { takeWaitingAnswers } from '../learning/own-changes.ts'
import { setProgress } from '../learning/progress.ts'
import { processCurrentStudyDay } from '../learning/study-day.ts'
import { loadLibrary } from '../library/book.ts'
import { hydrateRestoredCompleteStudyContent } from './content/restored-content.ts'

/** Whether the account's learning data are loaded from the device. */
export const localLearningHydrated = webStoreReady

/** The load in flight. */
let loading: { ownerId: string; done: Promise<void> } | null = null
/** Why the records couldn't be read the last time. */
let failure: Error | null = null
onAccountSwitch(() => {
  loading = null
  failure = null
})

/** Why nobody knows yet what the learner has learned; empty when the page has their records. */
export const recordsUnreadable = () =>
  failure && !localLearningHydrated() && Object.keys(state.progress).length === 0
    ? failureText(failure, '本机学习记录读取失败，请重试')
    : ''

/** The session and the record belong to the owner. */
const isCurrent = (ownerId: string) =>
  String(cloud.sessionUserId() || learningStoreOwnerId()) === ownerId && String(state.cloudOwnerId ?? ownerId) === ownerId

/** Brings the account's learning store into the record, once. Fails when it can't be read or written; the account then counts as not loaded. */
export async function hydrateLocalLearningState(requestedUserId: string | null = null): Promise<void> {
  const ownerId = String(requestedUserId ?? learningStoreOwnerId())
  if (!ownerId || isGuestMode()) return
  if (webLearningHydratedOwnerId === ownerId) return hydrateRestoredCompleteStudyContent(ownerId)
  if (loading?.ownerId !== ownerId) {
    const mine = { ownerId, done: load(ownerId) }
    loading = mine
    const forget = () => {
      if (loading === mine) loading = null
    }
    mine.done.then(forget, forget)
  }
  return loading.done
}

async function read(ownerId: string) {
  if (!webLearningStoreAvailable()) throw new Error('当前浏览器无法安全保存学习记录')
  return queueWebLearningWrite(() => hydrate(ownerId))
}

async function load(ownerId: string) {
  void restoreTexts(ownerId)
  const stored = await read(ownerId).catch(error => {
    if (isCurrent(ownerId)) failure = error
    throw error
  })
  if (!isCurrent(ownerId)) return
  failure = null
  const { state: loaded, changes } = reconcileWithStore(state, stored)
  replaceState(loaded)
  setWebLearningHydratedOwner(ownerId)
  takeWaitingAnswers()
  void adoptWhenQuiet(ownerId)
  applyGlobalTextScale()
  applyAppTheme()
  // The store may have brought back the day on which it was written.
  processCurrentStudyDay()
  // Taken now: an account switch while earlier writes run leaves it whole.
  const written = writeBack(ownerId, { ...changes, runtime: durableRuntimeStateSnapshot(), updatedAt: Date.now() })
  // Until then the small copy would be the only one, without what the store lacks.
  holdSavedCopy(written)
  await written
  if (!isCurrent(ownerId)) return
  markStartup('local_learning_hydrated')
  saveState()
  await hydrateRestoredCompleteStudyContent(ownerId)
}

const RETRY_MS = 5000
let retry: ReturnType<typeof setTimeout> | undefined

/** Where the start couldn't read the records: a phone's application may refuse for a while. Tries until they are here. */
export async function readUnreadRecords(): Promise<void> {
  clearTimeout(retry)
  if (!state.cloudProfile || localLearningHydrated()) return
  try {
    await hydrateLocalLearningState()
  } catch (error) {
    console.warn('Learning records were not read', error)
    retry = setTimeout(readUnreadRecords, RETRY_MS)
    return
  }
  render()
  void features.profileRefresh.refreshCloudProfileIfNeeded({ forceRequest: true })
}

/** For studying: everything that the account has learned is here afterwards, or this fails. On a new device it waits for the backend. */
export async function readLearningRecords(): Promise<void> {
  await hydrateLocalLearningState()
  if (progressIsWhole() || isGuestMode()) return
  await features.profileRefresh.refreshCloudProfileIfNeeded({ forceRequest: true })
  if (!progressIsWhole()) throw new Error('以往的学习记录尚未同步到本机，请联网后重试')
}

async function writeBack(ownerId: string, snapshot: LearningSnapshot) {
  try {
    await queueWebLearningWrite(() => mergeSnapshot(ownerId, snapshot))
  } catch (error) {
    // What only the page holds stays in the copies of the whole record.
    if (webLearningHydratedOwnerId === ownerId) setWebLearningHydratedOwner(null)
    throw error
  }
}

// Other pages of this browser

/** What other pages of the same account have written and this one hasn't taken in. */
let news: StoreChanges | null = null
let adopting: Promise<void> = Promise.resolve()
onAccountSwitch(() => {
  news = null
})

onOtherPageWrite(changes => {
  // What is written while this page reads the store may not be in what it gets.
  if (changes.ownerId !== (webLearningHydratedOwnerId ?? loading?.ownerId)) return
  const waits = news
  news = waits ? joined(waits, changes) : changes
  if (!waits) void adoptWhenQuiet(changes.ownerId)
})

async function adoptWhenQuiet(ownerId: string) {
  if (await yieldBackgroundWork(ownerId)) await adoptOtherPages()
}

const joined = (a: StoreChanges, b: StoreChanges): StoreChanges => ({
  ownerId: a.ownerId,
  progress: [...new Set([...a.progress, ...b.progress])],
  days: [...new Set([...a.days, ...b.days])],
  events: [...new Set([...a.events, ...b.events])],
  sent: [...new Set([...a.sent, ...b.sent])],
  runtime: a.runtime || b.runtime,
  replaced: a.replaced || b.replaced,
})

/** Takes in what other pages have stored: their answers, counters, marks and settings. Happens by itself in quiet moments; wait for it before sending. */
export function adoptOtherPages(): Promise<void> {
  if (news?.ownerId === webLearningHydratedOwnerId) {
    const changes = news
    news = null
    adopting = adopting.then(() => adopt(changes)).catch(error => console.warn('Changes of another page were not read', error))
  }
  return adopting
}

/** Takes in answers of another page whose word hasn't come yet. */
export const adoptAnswers = (ownerId: string, events: string[]) =>
  adopt({ ownerId, progress: [], days: [], events, sent: [], runtime: false, replaced: false })

async function adopt(changes: StoreChanges) {
  const { ownerId } = changes
  const current = () => webLearningHydratedOwnerId === ownerId
  if (!current()) return
  if (changes.replaced) return startAnew(ownerId)
  // In the queue, so that no write of this page lies between reading and taking.
  await queueWebLearningWrite(async () => {
    const stored = await readChanges(changes)
    if (current()) take(stored, changes)
  })
  // There, a theme that is being tried on was put back just now.
  if (state.route === 'home' || state.route === 'theme-settings') render()
}

function take(stored: StoredLearning, changes: StoreChanges) {
  const { progress, activity, pendingSync } = state
  normalizeProgressMap(stored.progress)
  for (const key of changes.progress) {
    const entry = Object.hasOwn(stored.progress, key) ? stored.progress[key] : null
    const isOlder = entry && Object.hasOwn(progress, key) && localProgressStateClock(entry) < localProgressStateClock(progress[key])
    if (!isOlder) setProgress(key, entry)
  }
  // The running session may ask for what was answered there.
  if (changes.progress.length > 0) state.ui.studyProgressRefreshRevision += 1
  for (const [day, record] of Object.entries(stored.activity)) {
    // The record stays the same object: an answer may be working on it.
    activity[day] = change(activity[day] ?? {}, takeDay(stored.ownerId, day, activity[day], record))
    if (hasPending(activity[day]) && !unsentMark('daily', day)) markUnsent('daily', day, activity[day].updatedAt)
  }
  takeAnswers(stored.outbox, new Set(changes.sent))
  takeWaitingAnswers()
  // Whichever page has stored its record last: a day's plan is the one that was made last.
  const plans = Object.entries(activity).flatMap(([day, { plannedTarget }]) => (plannedTarget ? [[day, plannedTarget]] : []))
  Object.assign(state.dailyPlans, stored.runtime?.dailyPlans, Object.fromEntries(plans))
  if (!stored.runtime) return
  const runtime = stateFrom({ ...stored.runtime })
  const { pendingSync: pending, ...fields } = clockedFields(state, runtime)
  change(state, fields)
  change(pendingSync, pending)
  applyGlobalTextScale()
  applyAppTheme()
}

/**
 * Nothing that the page knows of the learning history counts any more. Who is studying goes on, with a session that is made anew; so does
 * whatever has the study screen meanwhile.
 */
export function forgetHistory() {
  const { filter } = ownStudy()
  runLearningResets()
  const { progress, activity, dailyPlans, marks, study } = defaultState()
  change(state, { progress, activity, dailyPlans, marks })
  replaceOwnStudy({ ...study, filter })
  forgetUnsentHistory()
  // Otherwise a new day would seem to begin in the middle of what is studied next.
  processCurrentStudyDay()
}

/** Another page has rebuilt or removed the history. This one goes on with its own book, unless that is gone. */
async function startAnew(ownerId: string) {
  setWebLearningHydratedOwner(null)
  forgetHistory()
  const { library, study } = state
  // As from a small start-up copy that is older than the store.
  change(state, { runtimeInLearningStore: true, stateSavedAt: 0 })
  await hydrateLocalLearningState(ownerId)
  if (webLearningHydratedOwnerId !== ownerId) return
  change(state, { library, study })
  loadLibrary(true).catch(error => console.warn('The book in study was not read', error))
  render()
}
