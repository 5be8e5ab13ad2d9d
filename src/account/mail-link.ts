import { setPasswordByLink } from '../cloud/account.ts'
import { cloud } from '../cloud/cloud.ts'
import { isRefreshableJwtError } from '../cloud/errors.ts'
import { claims } from '../cloud/session.ts'
import type { Command } from '../core/commands.ts'
import { refuseForm, runForm, typedIn } from '../core/forms.ts'
import { html } from '../core/markup.ts'
import { closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { saveState } from '../core/store/save.ts'
import { leaveAccount } from './session-end.ts'
import { refuseAuthForm, showAuth } from './sign-in.ts'

/** What the page says of a link that has done its work. */
const DONE: Record<string, [title: string, text: string]> = {
  signup: ['邮箱验证成功', '现在可以用邮箱和密码登录了。'],
  email_change: ['新邮箱已生效', '以后请用新邮箱登录。'],
}

/** Tells what came of a link in one of the sign-in service's mails, by what the service has given the page. */
export function showMailLink(found: URLSearchParams) {
  const token = found.get('access_token')
  const done = DONE[found.get('type') ?? '']
  // Everybody else comes without a password that works: who has forgotten it, and who was invited.
  if (token && !done) return askNewPassword(token)
  if (token) {
    void cloud.endSession(token)
    return tell(...done)
  }
  if (found.has('message')) return tell('还差一步', '请再打开另一个邮箱里的验证邮件，点击其中的链接。两个邮箱都确认后，新邮箱才会生效。')
  if (/expired|invalid/i.test(String(found))) {
    return tell('链接已失效', '它可能已过期，或者已经用过了。', [
      ['刚注册', '先试试登录。如果仍提示验证邮箱，请重新注册一次，会收到新的邮件。'],
      ['更换邮箱', '登录后可以在“账户资料”里看到现在的邮箱，需要时重新发送。'],
      ['设置新密码', '请联系管理员重新发送邮件。'],
    ])
  }
  tell('操作没有完成', '请稍后再点一次邮件里的链接。', [['更换邮箱', '新邮箱可能已被另一个账号使用。原来的邮箱仍然有效。']])
}

function tell(title: string, text: string, cases: [who: string, what: string][] = []) {
  openDialog(
    title,
    html`<p class="note">${text}</p>
      ${cases.map(([who, what]) => html`<p class="note"><b>${who}</b>：${what}</p>`)}
      <div class="actions">
        ${
          cloud.session
            ? html`<button class="button primary" type="button" data-action="modal-close">知道了</button>`
            : html`<button class="button primary" type="button" data-action="login">登录</button>`
        }
      </div>`,
  )
}

// A new password

/** The link's token while its form is open. It serves once: whoever loses it needs another mail. */
let linkToken = ''

const addressOf = (token: string) => String(claims(token).email ?? '')

function askNewPassword(token: string) {
  linkToken = token
  const address = addressOf(token)
  openDialog(
    '设置新密码',
    html`<form class="form" id="newPasswordForm">
      ${address && html`<p class="note">账号 <b>${address}</b></p>`}
      <input name="username" autocomplete="username" value="${address}" aria-label="邮箱" readonly hidden>
      <label>新密码<input class="field" name="password" type="password" required autocomplete="new-password" placeholder="至少 6 位" autofocus></label>
      <button class="button primary wide" type="submit">保存新密码</button>
    </form>`,
    {
      layer: 'newPassword',
      dismiss(source) {
        if (source === 'backdrop') return false
        endLink()
      },
      // The account that was signed in here has left, and every sheet with it.
      closed: () => setTimeout(() => linkToken && askNewPassword(linkToken)),
    },
  )
}

function endLink() {
  void cloud.endSession(linkToken)
  linkToken = ''
}

const saveNewPassword = (form: HTMLFormElement) =>
  runForm(form, {
    busy: '保存中...',
    current: pinDialog(form),
    work: () => setPasswordByLink(linkToken, typedIn(form, 'password')),
    done() {
      const [sub, email] = [claims(linkToken).sub, addressOf(linkToken)]
      endLink()
      closeDialog(form)
      // With the old password the account's sessions have ended, here as well.
      if (cloud.sessionUserId() === sub) {
        cloud.saveSession(null)
        leaveAccount()
        saveState()
      }
      if (cloud.session) return toast('密码已更新')
      showAuth('login', email)
      toast('密码已更新，请用新密码登录')
    },
    failed: error =>
      isRefreshableJwtError(error) ? refuseForm(form, '链接已失效，请联系管理员重新发送邮件') : refuseAuthForm(form, error),
  })

export const mailLinkSubmits: Command<SubmitEvent>[] = [{ on: '#newPasswordForm', run: form => saveNewPassword(form as HTMLFormElement) }]
