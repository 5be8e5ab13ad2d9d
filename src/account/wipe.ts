import { cloud } from '../cloud/cloud.ts'
import { resetLearningForAccountSwitch } from '../core/account-switch.ts'
import { toast } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { openRoom } from '../core/rooms.ts'
import { deleteAudio } from '../core/sound/audio-cache.ts'
import { state } from '../core/state.ts'
import { contentDatabase, forgetOwned } from '../core/store/content-cache.ts'
import { webLearningStoreAvailable } from '../core/store/learning-database.ts'
import { clearOwner } from '../core/store/learning-store.ts'
import { queueWebLearningWrite, removeOwnerKeys } from '../core/store/persist.ts'
import { saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'

/** The owner's own study items; published content has no owner and stays. */
const removeStudyItems = (ownerId: string) =>
  contentDatabase(['study_items'], 'readwrite', async transaction => {
    const rows = transaction.objectStore('study_items').openCursor()
    rows.onsuccess = () => {
      const row = rows.result
      if (!row) return
      if (row.value.ownerId === ownerId) row.delete()
      row.continue()
    }
  })

/** Each is tried, whatever becomes of the others. */
const STEPS: ((ownerId: string) => unknown)[] = [
  // Behind the writes that are still queued, so that none of them brings anything back.
  ownerId => webLearningStoreAvailable() && queueWebLearningWrite(() => clearOwner(ownerId)),
  ownerId => webLearningStoreAvailable() && removeStudyItems(ownerId),
  forgetOwned,
  deleteAudio,
  async ownerId => (await openRoom('private_library')).clearAccountLocalData(ownerId),
  async ownerId => (await openRoom('practice')).clearOwner(ownerId),
  async ownerId => (await openRoom('articles')).clearOwner(ownerId),
  async ownerId => (await openRoom('assistant')).clearOwner(ownerId),
  ownerId => removeOwnerKeys(localStorage, ownerId),
  ownerId => removeOwnerKeys(sessionStorage, ownerId),
]

/** Carries the id of a deleted account to the browser's other tabs, which hold its records as well. */
const DELETED_KEY = 'quillora_deleted_account_v1'

/** The backend has deleted the account: nothing of it stays on the device. Fails with the first step that failed, after all of them. */
export async function finishDeletedAccount(ownerId: string): Promise<void> {
  // Nobody is signed in when the backend has refused another request of the account meanwhile.
  if (state.cloudProfile && state.cloudProfile.id !== ownerId) return
  try {
    localStorage.setItem(DELETED_KEY, ownerId)
    localStorage.removeItem(DELETED_KEY)
  } catch {
    // Without storage there is nothing to share.
  }
  await removeAccount(ownerId)
}

const warn = (error: unknown) => console.warn('Local records of the deleted account remain', error)

/** Another tab has deleted an account, which this one may show. */
export async function followDeletion({ key, newValue }: Pick<StorageEvent, 'key' | 'newValue'>) {
  if (key !== DELETED_KEY || !newValue) return
  // Its session may have ended here a moment before, or its profile be on its way.
  if (!state.cloudProfile) await removeRecords(newValue).catch(warn)
  if (state.cloudProfile?.id !== newValue) return
  await removeAccount(newValue).catch(warn)
  toast('账号已注销')
}

async function removeRecords(ownerId: string): Promise<void> {
  const failures: unknown[] = []
  for (const step of STEPS) {
    try {
      await step(ownerId)
    } catch (error) {
      failures.push(error)
    }
  }
  if (failures.length > 0) throw failures[0]
}

async function removeAccount(ownerId: string): Promise<void> {
  resetLearningForAccountSwitch()
  // At once: whatever ends the session meanwhile finds nobody for whom something would have to be kept.
  change(state, { cloudProfile: null, cloudOwnerId: null, accessMode: 'auth', route: 'home' })
  try {
    await removeRecords(ownerId)
  } finally {
    // Somebody else may have signed in by now.
    if (cloud.sessionUserId() === ownerId) cloud.saveSession(null)
    saveState()
    render()
  }
}
