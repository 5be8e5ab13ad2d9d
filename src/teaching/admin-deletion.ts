/*
 * Walks an administrator through the irreversible deletion of another account. Opening reads the
 * target's profile, then puts up a sheet that asks for the target's address or id and the
 * administrator's password; submitting checks both, sends the request and refreshes the lists. One
 * module-level deletion links the sheet to its submit handler. Because every read and request may
 * outlast the page, sheet or account it began with, pins are taken before each wait and asked
 * again after it. A deletion that broke off keeps its sheet, so that it can be continued from
 * there.
 */
import { AppError } from '../cloud/errors.ts'
import { getProfilesByIds, type ProfileSummary } from '../cloud/people.ts'
import { adminDeleteAccount } from '../cloud/teaching/administration.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { html } from '../core/markup.ts'
import { cancelButton, closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { latest, pinAccount, pinPage } from '../core/pin.ts'
import { onAccountSwitch } from '../core/state.ts'
import { beginChange, isAdmin, isChanging, otherAccount } from './admin-accounts.ts'
import { finishAdminAccountDeletion } from './people.ts'
import { dropEveryView } from './views.ts'

/** The end of somebody else's account. One that broke off is finished here, too. */

interface Deletion {
  /**
   * Compared with a lower-cased profile id, so it must be in lower case itself.
   */
  target: string
  /** What has to be typed: the account's address, or its id. */
  confirmation: string
  /** Some of it is gone already. */
  resumed: boolean
  /**
   * While true, the sheet can't be dismissed and a second submit is ignored.
   */
  busy: boolean
  /** The page that it was opened from is still there. */
  here(): boolean
}
/**
 * Set by show, and cleared after success or on an account switch. Dismissing the sheet leaves it
 * in place until the next show replaces it.
 */
let open: Deletion | null = null
const newest = latest()
// Calling newest outdates a profile read that is still under way, so it can't open a sheet under
// the next account.
onAccountSwitch(() => {
  newest()
  open = null
})

const submitLabel = ({ resumed }: Pick<Deletion, 'resumed'>) => (resumed ? '继续清理' : '永久注销账号')

/** Asks the administrator for what a deletion needs. `resumed`: an earlier one broke off. */
export async function openDeletion(user: string | undefined, resumed = false) {
  const target = otherAccount(user)
  if (!isAdmin() || !target || isChanging(target)) return
  // Taken before the read: the page, this being the last opening asked for, and no other sheet
  // being up. If one of them no longer holds afterwards, the answer is dropped without a word.
  const [here, last, alone] = [pinPage(), newest(), pinDialog(null)]
  try {
    const [profile] = await getProfilesByIds([target])
    if (!here() || !last() || !alone()) return
    if (profile && profile.id.toLowerCase() !== target) throw new AppError('目标账号资料不一致，请刷新列表')
    // A missing profile is accepted only when resuming, since the earlier attempt may have removed
    // it already. The id then becomes what has to be typed.
    if (!profile && !resumed) throw new AppError('目标账号不存在或已注销，请刷新列表')
    show({ target, confirmation: profile?.email.trim() || target, resumed, busy: false, here }, profile)
  } catch (error) {
    if (here() && last() && alone()) toast(`无法读取目标账号：${failureText(error, '请重试')}`)
  }
}

function show(deletion: Deletion, profile: ProfileSummary | undefined) {
  const { target, resumed } = deletion
  const email = profile?.email.trim()
  // Has to be set along with the sheet, as submit finds its target here and not in the form.
  open = deletion
  openDialog(
    resumed ? '继续注销清理' : '永久注销账号',
    html`<p class="identity"><b>${profile?.display_name || email || '目标账号'}</b></p>
      <p class="note">${email && html`${email}<br>`}${target}</p>
      <p class="note">将永久删除该账号及其学习记录、收藏、笔记、私人资料和师生关系，无法恢复。</p>
      ${resumed && html`<p class="note">注销清理尚未完成，已完成的删除无法回滚。</p>`}
      <form class="form" id="adminAccountDeleteForm">
        <label>再次输入目标${email ? '邮箱' : '账号 ID'}<input class="field" name="confirmation" required autocomplete="off" autocapitalize="none" autocorrect="off" spellcheck="false" autofocus></label>
        <label>当前管理员登录密码<input class="field" name="password" type="password" required autocomplete="current-password"></label>
        <p class="note failed" role="status"></p>
        <p class="actions">${cancelButton}
          <button class="button primary danger" type="submit">${submitLabel(deletion)}</button></p>
      </form>`,
    { dismiss: () => !deletion.busy },
  )
}

async function submit(form: HTMLFormElement) {
  const deletion = open
  const [confirmation, password] = ['confirmation', 'password'].map(name => form.elements.namedItem(name) as HTMLInputElement)
  // Copied before the field is emptied. The field is emptied ahead of every check, so after any
  // refusal the password has to be typed again.
  const typed = password.value
  // It is nowhere but in this call.
  password.value = ''
  if (!deletion || deletion.busy || !deletion.here()) return
  const told = form.querySelector<HTMLElement>('[role="status"]')!
  const tell = (message: string) => {
    told.textContent = message
  }
  // Only the typed text is trimmed here, as the stored one already was. Upper and lower case must
  // agree.
  const wrong = confirmation.value.trim() !== deletion.confirmation
  confirmation.setAttribute('aria-invalid', String(wrong))
  if (wrong) return tell('输入的目标邮箱或账号 ID 不一致，请重新确认')
  if (!typed) return tell('请输入当前管理员登录密码')
  const { target } = deletion
  // Gives nothing when a change of this account can't begin. Otherwise finished has to be called
  // on success and failure alike, or the account would stay marked as changing and openDeletion
  // would refuse it.
  const finished = beginChange(target)
  if (!finished) return
  const [account, shown] = [pinAccount(), pinDialog(form)]
  // Covers the whole sheet, so the cancel button is disabled along with the fields.
  const setBusy = (busy: boolean) => {
    deletion.busy = busy
    for (const control of form.closest('.sheet')!.querySelectorAll<HTMLInputElement | HTMLButtonElement>('input, button'))
      control.disabled = busy
    form.querySelector('[type="submit"]')!.textContent = busy ? '正在注销…' : submitLabel(deletion)
  }
  setBusy(true)
  tell('正在注销，请勿重复提交。')
  try {
    await adminDeleteAccount(target, { password: typed })
  } catch (error) {
    // Comes before the account check, so the mark is lifted even if the administrator has switched
    // accounts meanwhile.
    finished()
    if (!account()) return
    const unfinished = (error as { data?: { deletion_pending?: boolean } }).data?.deletion_pending === true
    if (unfinished) {
      // Has to precede setBusy(false), which writes the submit label anew from this flag. The next
      // submit then continues the cleanup from the same sheet.
      deletion.resumed = true
      dropEveryView()
    }
    setBusy(false)
    tell(
      unfinished ? '注销清理尚未完成，已完成的删除无法回滚。请重新输入管理员密码并继续清理。' : `注销失败：${failureText(error, '请重试')}`,
    )
    return
  }
  finished()
  deletion.busy = false
  if (!account()) return
  // Asked before the sheet is closed, since the pin is about that very sheet.
  const seen = shown()
  open = null
  closeDialog(form)
  // Both outcomes become a message, because a failed refresh doesn't undo the deletion and must
  // not be told as a failed one.
  const message = await finishAdminAccountDeletion(target).then(
    () => '账号已永久注销',
    () => '账号已注销，但列表刷新失败，请重新打开账号列表',
  )
  if (seen && account()) toast(message)
}

export const deletionCommands: Command[] = [
  { on: '[data-action="admin-delete-account"]', run: ({ dataset }) => openDeletion(dataset.user) },
  { on: '[data-action="admin-resume-account-deletion"]', run: ({ dataset }) => openDeletion(dataset.user, true) },
]
export const deletionSubmits: Command<SubmitEvent>[] = [{ on: '#adminAccountDeleteForm', run: form => submit(form as HTMLFormElement) }]
