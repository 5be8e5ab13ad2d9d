import { cloud } from '../cloud/cloud.ts'
import type { Command } from '../core/commands.ts'
import { html } from '../core/markup.ts'
import { hasPendingCloudChanges, whatWaits, whyUnsent } from '../core/outbox.ts'
import { openDialog, pinDialog } from '../core/page/dialogs.ts'
import { markBusy } from '../core/page/startup.ts'
import { pinAccount, singleFlight } from '../core/pin.ts'
import { learningStoreOwnerId, state } from '../core/state.ts'
import { mergeSnapshot } from '../core/store/learning-store.ts'
import { queueWebLearningWrite, webStoreReady } from '../core/store/persist.ts'
import { durableRuntimeStateSnapshot } from '../core/store/save.ts'
import { sendEverything } from '../sync/flush.ts'
import { endSession, noteLeaving } from './session-end.ts'

/** Until then the pressed button alone shows that something happens. */
const QUIET_MS = 300
/** On a line that hasn't taken everything by then, the learner chooses. */
const PATIENCE_MS = 4000
const PAUSE_MS = 2000
/** Who hasn't chosen by then has left the device to the next. */
const UNATTENDED_MS = 30_000

const wait = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))

/**
 * Signs out once the backend has everything of the account: somebody else may use the device next, and it may never sign in here again. Where
 * that takes long or can't be, the learner chooses.
 */
export const signOut = singleFlight(async () => {
  const current = pinAccount()
  noteLeaving(cloud.sessionUserId())
  const leaves = (await sendAll()) || (await askWhetherToLeave(current))
  if (leaves && current()) endSession()
  else noteLeaving('')
})

/** The page was closed while somebody signed out: they have left, and nobody else is to find their account open. */
export async function finishSignOut() {
  const current = pinAccount()
  await sendAll()
  if (current()) endSession()
  else noteLeaving('')
}

/** True when the backend has everything. */
async function sendAll(): Promise<boolean> {
  const sent = sendEverything().then(() => true)
  if (!(await Promise.race([sent, wait(QUIET_MS)]))) {
    const body = html`<div class="empty" role="status"><i class="spinner"></i><p>正在发送还没有同步的内容…</p></div>`
    openDialog('退出登录', body, { layer: 'signOut', plain: true, dismiss: () => false })
    await Promise.race([sent, wait(PATIENCE_MS)])
  }
  return !hasPendingCloudChanges()
}

let choose: (leaves: boolean) => void = () => {}

/** Tells what would stay on the device. It is still being sent: when all has arrived, nothing is left to choose. */
async function askWhetherToLeave(current: () => boolean): Promise<boolean> {
  const isLost = !(await Promise.race([canBeKept(), wait(PATIENCE_MS).then(() => true)]))
  if (!current() || !hasPendingCloudChanges()) return current()
  const [why, later] = whyUnsent() === 'refused' ? ['需要你处理', '处理'] : ['还没有发送', '发送']
  const consequence = isLost ? '它们会丢失，因为这台设备也保存不了' : `它们会留在这台设备上，等你下次在这里登录时再${later}`
  const sheet = openDialog(
    '还有内容没有发送',
    html`<p class="note">${new Intl.ListFormat('zh').format(whatWaits())}${why}：现在退出，${consequence}。</p>
      <p class="note">不选择的话，半分钟后会自动退出。</p>
      <div class="actions">
        <button class="button secondary" type="button" data-action="modal-close">取消</button>
        <button class="button primary" type="button" data-action="leave-now">现在退出</button>
      </div>`,
    { layer: 'signOut', dismiss: () => choose(false) },
  )
  const chosen = new Promise<boolean>(resolve => {
    choose = resolve
  })
  return Promise.race([chosen, sentLater(pinDialog(sheet)), wait(UNATTENDED_MS).then(() => true)])
}

/** Whether the device has room for what only the page holds. */
async function canBeKept(): Promise<boolean> {
  const snapshot = () => ({ runtime: durableRuntimeStateSnapshot(), updatedAt: state.stateSavedAt })
  const stored = queueWebLearningWrite(async () => webStoreReady() && mergeSnapshot(learningStoreOwnerId(), snapshot()))
  return stored.catch(() => false)
}

async function sentLater(open: () => boolean): Promise<boolean> {
  for (;;) {
    await wait(PAUSE_MS)
    if (!open()) return false
    await sendEverything()
    if (!hasPendingCloudChanges()) return true
  }
}

async function press(button: HTMLElement) {
  const done = markBusy(button)
  await signOut()
  done()
}

export const signOutCommands: Command[] = [
  { on: '[data-action="logout"]', run: press },
  { on: '[data-action="leave-now"]', run: () => choose(true) },
]
