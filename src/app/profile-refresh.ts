import { syncPendingConsent } from '../account/consent.ts'
import { cloud } from '../cloud/cloud.ts'
import { AppError, errorStatus } from '../cloud/errors.ts'
import { profile as askProfile } from '../cloud/profile.ts'
import { insist } from '../cloud/rest.ts'
import { getOwnSettings } from '../cloud/settings.ts'
import { resetLearningForAccountSwitch } from '../core/account-switch.ts'
import { features } from '../core/features.ts'
import { yieldBackgroundWork } from '../core/idle.ts'
import { scheduleCloudSync } from '../core/outbox.ts'
import { setAuthLoading } from '../core/page/gate.ts'
import { render } from '../core/page/render.ts'
import { markStartup, startupMarks } from '../core/page/startup.ts'
import { updateSyncIndicator } from '../core/page/sync-line.ts'
import { latest } from '../core/pin.ts'
import { openedRoom, openRoom } from '../core/rooms.ts'
import { hasTeachingWorkspace, normalizedProfileRole, roleCanOpenRoute } from '../core/routes.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { noteHistoryArrived, storeDays, storeProgressWhenIdle } from '../core/store/persist.ts'
import { saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'
import { bookArrived } from '../learning/current-book.ts'
import { progressRecordsInSteps } from '../learning/roster.ts'
import { processCurrentStudyDay } from '../learning/study-day.ts'
import { followBook, loadLibrary } from '../library/book.ts'
import { readLearningTask, refreshTaskContext } from '../study/learning-task.ts'
import { adoptOtherPages, hydrateLocalLearningState } from '../study/local-state.ts'
import { flushCloudSync } from '../sync/flush.ts'
import { reconcileCloudLearningHistoryReset } from '../sync/history-reset.ts'
import { hasSyncableCloudChanges } from '../sync/outbox.ts'
import { type MergeResult, markWhatBackendLacks, mergeHistory, pullHistory, type RemoteHistory } from '../sync/pull.ts'
import { breather } from '../sync/run.ts'
import { mergeRemoteSettings } from '../sync/settings.ts'

interface RefreshOptions {
  /** Also when the last refresh was a moment ago. */
  forceRequest?: boolean
  /** Reads everything, not only what has changed. */
  forceFullSync?: boolean
}

const PAUSE_MS = 15_000
/** Who stays on this page while another device studies hears of it this late at most. */
const LOOK_MS = 60_000
const FULL_PULL_MS = 15 * 60_000
/** A refresh that has failed is repeated by itself, each time later, and what it would have sent goes without it. */
const RETRY_MS = 15_000
const LONGEST_RETRY_MS = 5 * 60_000

const newest = latest()
let inFlight: Promise<void> | null = null
let requestedAt = 0
let retryIn = RETRY_MS
onAccountSwitch(({ preserveCloudRefresh }) => {
  if (preserveCloudRefresh) return
  newest()
  inFlight = null
  requestedAt = 0
  retryIn = RETRY_MS
})

/** So long ago; also when the device's clock has been put back since. */
const isPast = (time: number | null, pause: number) => !time || Math.abs(Date.now() - time) >= pause

/** Refreshes, unless that was done a moment ago. Callers share a refresh that is under way. */
export async function refreshCloudProfileIfNeeded({ forceRequest, forceFullSync }: RefreshOptions = {}): Promise<void> {
  if (!cloud.configured() || !cloud.session?.access_token) return
  if (inFlight) return inFlight
  if (!forceRequest && !isPast(requestedAt, PAUSE_MS)) return
  requestedAt = Date.now()
  const mine = refreshCloudProfile(true, { forceFullSync })
  inFlight = mine
  await mine
  if (inFlight === mine) inFlight = null
}

/** Sends the answers that wait. The learner is in the middle of a session: now and then it also looks what other devices have learned. */
export async function sendAndLook(): Promise<void> {
  await flushCloudSync()
  if (state.route === 'study' && isPast(requestedAt, LOOK_MS)) await refreshCloudProfileIfNeeded()
}

/** Brings the page, the account and the backend together. Never fails. */
export async function refreshCloudProfile(pull = true, { forceFullSync = false }: Pick<RefreshOptions, 'forceFullSync'> = {}) {
  const identity = cloud.sessionIdentity()
  if (!cloud.configured() || !identity.userId) return leaveWithoutSession()
  const latestRefresh = newest()
  const isCurrent = () => latestRefresh() && cloud.isSessionIdentityCurrent(identity)
  const first = !state.cloudProfile
  if (first) setAuthLoading(true)
  markStartup('sync_start')
  state.ui.syncStatus = 'syncing'
  updateSyncIndicator()
  let failed = false
  try {
    await takeProfile(identity.userId, isCurrent)
    if (isCurrent() && pull) await pullLearningData(identity.userId, isCurrent, forceFullSync)
  } catch (error) {
    failed = true
    if (isCurrent()) {
      console.warn('Cloud profile refresh failed', error)
      state.ui.syncStatus = 'error'
      if (errorStatus(error) === 401) {
        cloud.saveSession(null)
        cloud.onExpired?.()
      } else if (state.cloudProfile) loadLibrary(true).catch(() => {})
    }
  }
  // The session has ended before anything of the account was on the page.
  if (latestRefresh() && !cloud.session) return leaveWithoutSession()
  if (!isCurrent()) return
  if (!failed) state.ui.lastSyncedAt = Date.now()
  finish()
  openedRoom('dictation')?.resumePendingDictationAnswer()
  // Each account has its own.
  openedRoom('platform')?.scheduleBrowserDailyReminder()
  void openOtherRooms()
  if (!failed) {
    retryIn = RETRY_MS
    return flushCloudSync()
  }
  if (hasSyncableCloudChanges()) scheduleCloudSync(RETRY_MS)
  setTimeout(() => isCurrent() && refreshCloudProfileIfNeeded({ forceRequest: true }), retryIn)
  retryIn = Math.min(2 * retryIn, LONGEST_RETRY_MS)
}

/** Favourites and practice come last: until then the device's own are shown. */
async function openOtherRooms() {
  await bookArrived()
  if (!(await yieldBackgroundWork(state.cloudProfile?.id))) return
  try {
    await (await openRoom('private_library')).preloadFavoriteLibrary()
  } catch (error) {
    console.warn('Favourites were not read', error)
  }
  try {
    await (await openRoom('practice')).resume()
  } catch (error) {
    console.warn('Practice was not taken up', error)
  }
  try {
    await (await openRoom('articles')).syncReadingProgress()
  } catch (error) {
    console.warn('Reading marks were not sent', error)
  }
  if (!hasTeachingWorkspace()) return
  try {
    await (await openRoom('teaching')).scheduleManagementPreload()
  } catch (error) {
    console.warn('People were not read ahead', error)
  }
}

/** Nobody is signed in. */
function leaveWithoutSession() {
  if (cloud.session) cloud.saveSession(null)
  if (state.cloudOwnerId) resetLearningForAccountSwitch()
  change(state, { cloudProfile: null, cloudOwnerId: null })
  setAuthLoading(false)
  saveState()
  render()
}

/** The account's profile. One that was changed here while it was being read is read again: the answer may be older. */
async function readProfile(isCurrent: () => boolean) {
  for (;;) {
    const before = JSON.stringify(state.cloudProfile)
    const profile = await insist(askProfile)
    if (!isCurrent() || JSON.stringify(state.cloudProfile) === before) return profile
  }
}

/** Makes the record that of the signed-in account. */
async function takeProfile(userId: string, isCurrent: () => boolean) {
  const profile = await readProfile(isCurrent)
  if (!isCurrent()) return
  if (profile?.id !== userId) throw new AppError('无法读取账号')
  // What a guest has chosen isn't the account's either.
  if (state.cloudOwnerId !== profile.id) {
    resetLearningForAccountSwitch({ preserveCloudRefresh: true })
    processCurrentStudyDay()
  }
  const before = state.cloudProfile?.role
  change(state, { cloudProfile: profile, cloudOwnerId: profile.id, accessMode: 'auth' })
  if (before && before !== profile.role) {
    // Another role sees other people.
    openedRoom('teaching')?.dropEveryView()
    state.ui.studentId = null
  }
  if (!roleCanOpenRoute(state.route)) {
    state.route = 'home'
    state.ui.studentId = null
  }
  await hydrateLocalLearningState()
}

async function pullLearningData(ownerId: string, isCurrent: () => boolean, forceFullSync: boolean) {
  await reconcileCloudLearningHistoryReset(ownerId)
  if (!isCurrent()) return
  const reset = state.ui.learningHistoryResetAt
  const holds = () => isCurrent() && state.ui.learningHistoryResetAt === reset
  const since = forceFullSync || isPast(state.ui.lastFullSyncAt, FULL_PULL_MS) ? null : state.ui.lastSuccessfulSyncAt
  const task = normalizedProfileRole() === 'student' ? readLearningTask(ownerId) : () => null
  const [settings, history] = await Promise.all([insist(() => getOwnSettings()), pullHistory(since)])
  // What was answered there meanwhile goes on top of what has come.
  await adoptOtherPages()
  if (!holds()) return
  mergeRemoteSettings(settings ?? {})
  // The settings name the book. What goes wrong with it is shown in its place. One that the teacher has taken back gives way to today's task.
  const book = followBook().catch(error => console.warn('Wordbook data refresh failed', error))
  const merged = await mergeHistory(history, holds)
  if (!merged) return
  if (since === null) {
    noteHistoryArrived()
    markWhatBackendLacks(history)
  }
  if (merged.changed.length || merged.days.length || merged.marks) state.ui.studyProgressRefreshRevision += 1
  const found = await task
  if (!holds()) return
  void refreshTaskContext(found(), book)
  void syncPendingConsent()
  void keep(history, merged, since === null, holds)
  // The page that is drawn next counts all of it.
  const breathe = breather()
  await progressRecordsInSteps(async () => {
    await breathe()
    return holds()
  })
}

/** Stores on the device what has come. Only then does the next pull go on from there. */
async function keep({ cursor }: RemoteHistory, { changed, days }: MergeResult, full: boolean, holds: () => boolean) {
  storeDays(days)
  const pulledAt = Date.now()
  if (!(await storeProgressWhenIdle(changed)) || !holds()) return
  state.ui.lastSuccessfulSyncAt = cursor
  if (full) state.ui.lastFullSyncAt = pulledAt
  saveState()
}

/** Shows what has come, and draws as little as it can: the learner may be in the middle of a word. */
function finish() {
  setAuthLoading(false)
  markStartup('sync_end')
  state.ui.startupMetrics = { ...startupMarks }
  saveState()
  updateSyncIndicator()
  if (!features.pages[state.route]?.refresh?.()) render()
}
