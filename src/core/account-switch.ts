import { cloud } from '../cloud/cloud.ts'
import { applyAppTheme, applyGlobalTextScale } from './page/appearance.ts'
import { clearAccountState, learningStoreOwnerId, type SwitchOptions, signedInId, state } from './state.ts'
import { webLearningStoreAvailable } from './store/learning-database.ts'
import { hydrate, mergeSnapshot } from './store/learning-store.ts'
import { queueWebLearningWrite } from './store/persist.ts'
import { reconcileWithStore } from './store/reconcile.ts'
import { holdSavedCopy, savedState, withoutLearningRows } from './store/save.ts'

/** Puts what only the page holds of the account into its learning store, from where the next sign-in takes it back. */
function storeLeavingAccount() {
  const ownerId = learningStoreOwnerId()
  if (!ownerId || !webLearningStoreAvailable()) return
  const leaving = { ...savedState(), ui: { ...state.ui } }
  const stored = queueWebLearningWrite(async () => {
    const { state: kept, changes } = reconcileWithStore(leaving, await hydrate(ownerId))
    await mergeSnapshot(ownerId, { ...changes, runtime: withoutLearningRows(kept) })
  })
  // Should the page be closed before that, the next one finds the account's copy and stores it.
  holdSavedCopy(stored)
}

/**
 * Removes the account that leaves from the page; what it hasn't sent is kept for it on the device.
 * The caller then sets the account that comes, saves and draws.
 */
export function resetLearningForAccountSwitch(options: SwitchOptions = {}) {
  storeLeavingAccount()
  clearAccountState(options)
  applyGlobalTextScale()
  applyAppTheme()
}

/** At start: the saved record may belong to another account than the session that is signed in. */
export function reconcileStartupAccount() {
  const user = String(cloud.sessionUserId() ?? '')
  if (!user && cloud.session?.access_token) cloud.saveSession(null)
  const holders = [learningStoreOwnerId(), signedInId()].filter(Boolean)
  // Another tab may have signed in since: what a guest has chosen isn't the account's.
  const wasGuest = Boolean(user) && state.accessMode === 'guest'
  if (wasGuest || holders.some(holder => holder !== user)) {
    resetLearningForAccountSwitch()
    state.cloudProfile = null
    state.cloudOwnerId = user || null
    state.accessMode = 'auth'
    state.route = 'home'
  } else if (user) state.cloudOwnerId = user
}
