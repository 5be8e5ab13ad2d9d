import { cloud } from '../cloud/cloud.ts'
import { expiredSessionError } from '../cloud/errors.ts'
import { SESSION_KEY, Session } from '../cloud/session.ts'
import { resetLearningForAccountSwitch } from '../core/account-switch.ts'
import { hasPendingCloudChanges } from '../core/outbox.ts'
import { dialogOpen } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { setAuthLoading } from '../core/page/gate.ts'
import { render } from '../core/page/render.ts'
import { isGuestMode } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'

/** Nothing of the account stays on the page. What it hasn't sent is kept for it on the device. */
export function leaveAccount(accessMode: 'auth' | 'guest' = 'auth') {
  resetLearningForAccountSwitch()
  change(state, { cloudProfile: null, cloudOwnerId: null, accessMode, route: 'home' })
  setAuthLoading(false)
  render()
}

/** The learner leaves. */
export function endSession() {
  noteLeaving('')
  // Nobody waits for the server to hear of it.
  void cloud.signOut()
  leaveAccount()
  saveState()
  toast('已退出登录')
}

/** The backend has ended the session: what waits goes when the account signs in here again. */
function leaveLostSession(reason?: string) {
  const rest = hasPendingCloudChanges() ? '，未发送的内容会接着发送' : ''
  leaveAccount()
  saveState()
  toast(reason ?? expiredSessionError().message + rest)
}
cloud.onExpired = leaveLostSession

/**
 * The tabs of a browser share one session: what another one has ended or changed ends here as well. The saved record is left
 * alone, for it is the other tab's by now. A page where nobody is signed in opens with the account, unless a sheet is open there.
 */
export function followOtherTabs({ key }: Pick<StorageEvent, 'key'>) {
  if (key !== null && key !== SESSION_KEY) return
  const userId = new Session().sessionUserId()
  if (userId === cloud.sessionUserId()) return
  if (!cloud.session) {
    if (userId && !isGuestMode() && !dialogOpen()) location.reload()
    return
  }
  cloud.saveSession(null)
  leaveAccount()
  toast('已退出登录')
}

// Whose sign-out is under way, for the next page should this one end before it

const LEAVING_KEY = 'quillora_leaving_v1'

export function noteLeaving(userId: string) {
  try {
    if (userId) localStorage.setItem(LEAVING_KEY, userId)
    else localStorage.removeItem(LEAVING_KEY)
  } catch {
    // Without storage the session ends with the page.
  }
}

/** Whether the account that is signed in was leaving when the last page ended. */
export function wasLeaving(): boolean {
  try {
    const userId = localStorage.getItem(LEAVING_KEY)
    return Boolean(userId) && userId === cloud.sessionUserId()
  } catch {
    return false
  }
}
