import { cloud } from '../cloud/cloud.ts'
import { webLearningStoreAvailable } from '../core/learning-database.ts'
import { hydrate, mergeSnapshot } from '../core/learning-store.ts'
import { queueWebLearningWrite, setWebLearningHydratedOwner, webLearningHydratedOwnerId, webStoreReady } from '../core/persist.ts'
import { reconcileWithStore } from '../core/reconcile.ts'
import { isGuestMode } from '../core/routes.ts'
import { durableRuntimeStateSnapshot, saveState } from '../core/save.ts'
import { markStartup } from '../core/startup.ts'
import { learningStoreOwnerId, onAccountSwitch, replaceState, state } from '../core/state.ts'
import { processCurrentStudyDay } from '../learning/study-day.ts'
import { hydrateRestoredCompleteStudyContent } from './restored-content.ts'

/** Whether the account's learning data are loaded. Until then no session may be built and no answer taken. */
export const localLearningHydrated = webStoreReady

/** The load in flight. */
let loading: { ownerId: string; done: Promise<void> } | null = null
onAccountSwitch(() => {
  loading = null
})

/** The session and the record belong to the owner. */
const isCurrent = (ownerId: string) =>
  String(cloud.sessionUserId() || learningStoreOwnerId()) === ownerId && String(state.cloudOwnerId ?? ownerId) === ownerId

/** Brings the account's learning store into the record, once. Fails when it can't be read or written; the account then counts as not loaded. */
export async function hydrateLocalLearningState(requestedUserId: string | null = null): Promise<void> {
  const ownerId = String(requestedUserId ?? learningStoreOwnerId())
  if (!ownerId || isGuestMode()) return
  if (!webLearningStoreAvailable()) throw new Error('当前浏览器无法安全保存学习记录')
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

async function load(ownerId: string) {
  const stored = await queueWebLearningWrite(() => hydrate(ownerId))
  if (!isCurrent(ownerId)) return
  const { state: loaded, changes } = reconcileWithStore(state, stored)
  replaceState(loaded)
  setWebLearningHydratedOwner(ownerId)
  // The store may have brought back the day on which it was written.
  processCurrentStudyDay()
  try {
    await queueWebLearningWrite(() => mergeSnapshot(ownerId, { ...changes, runtime: durableRuntimeStateSnapshot(), updatedAt: Date.now() }))
  } catch (error) {
    // What only the page holds stays in the copies of the whole record.
    if (webLearningHydratedOwnerId === ownerId) setWebLearningHydratedOwner(null)
    throw error
  }
  if (!isCurrent(ownerId)) return
  markStartup('local_learning_hydrated')
  saveState()
  await hydrateRestoredCompleteStudyContent(ownerId)
}
