import { assertNewPassword } from '../cloud/account.ts'
import { cloud } from '../cloud/cloud.ts'
import { errorField, errorStatus, isCrowded, serverCode } from '../cloud/errors.ts'
import type { CloudSession } from '../cloud/session.ts'
import { resetLearningForAccountSwitch } from '../core/account-switch.ts'
import type { Command } from '../core/commands.ts'
import { features } from '../core/features.ts'
import { refuseForm, runForm, typedIn } from '../core/forms.ts'
import { html } from '../core/markup.ts'
import { closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { announce, toast } from '../core/page/display.ts'
import { setAuthLoading } from '../core/page/gate.ts'
import { render } from '../core/page/render.ts'
import { openedRoom } from '../core/rooms.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { loadGuestLibrary } from '../library/official/guest.ts'
import {
  assertAuthConsent,
  type ConsentOutcome,
  consentBoxes,
  consentMarkup,
  type LegalConsentReceipt,
  recordAuthConsent,
} from './consent.ts'
import { leaveAccount } from './session-end.ts'

// What a failure is called

/** How the sign-in service refuses, what that is called here (`$1`: the number that it names), and the form's field that it concerns. */
const AUTH_ERRORS: [RegExp, string, field?: string][] = [
  [/invalid login credentials/, '邮箱或密码不正确', 'password'],
  [/email not confirmed/, '请先到邮箱完成验证', 'email'],
  [/user already registered/, '这个邮箱已经注册', 'email'],
  [/email address.*invalid|invalid.*email address/, '请输入有效的邮箱地址', 'email'],
  [/email.*(already|exists)|(already|exists).*email/, '这个邮箱已被使用', 'email'],
  [/user is banned/, '这个账号已被停用，请联系管理员'],
  [/only request this after/, '验证邮件刚刚已发送，请查收；一分钟后可以再次发送'],
  [/email.*rate limit/, '发送过于频繁，请稍后再试'],
  [/rate limit|too many/, '现在使用的人太多，请稍后再试'],
  [/password.*at least (\d+)/, '密码至少需要 $1 位', 'password'],
  [/password.*known to be weak/, '这个密码已在别处泄露，请换一个', 'password'],
  [/signups.*(not allowed|disabled)/, '现在不开放注册，请联系管理员'],
  [/jwt issued at future|token used before issued/, '登录服务时钟同步中，请稍后重试'],
  [/failed to fetch|load failed|network|timed out/, '网络连接失败，请稍后重试'],
  [/different from the old password/, '新密码不能与当前密码相同', 'password'],
  [/password.*(at most|longer than)/, '密码过长，请缩短后重试', 'password'],
]

const messageOf = (error: unknown) => String((error as Error | null)?.message ?? '').trim()
const knownAuthError = (error: unknown) => AUTH_ERRORS.find(([pattern]) => pattern.test(messageOf(error).toLowerCase()))

/** What went wrong, in Chinese. Any other refusal is shown in the service's words: waiting doesn't mend it. */
export function authErrorMessage(error: unknown, otherwise = '请稍后重试'): string {
  const message = messageOf(error)
  const [pattern, text] = knownAuthError(error) ?? []
  if (pattern && text) return text.replace('$1', pattern.exec(message.toLowerCase())?.[1] ?? '')
  const isRefusal = serverCode(error) && (errorStatus(error) ?? 500) < 500
  return message && (isRefusal || /\p{Script=Han}/u.test(message)) ? message : otherwise
}

/** Tells in a form about an account why it was refused. */
export const refuseAuthForm = (form: HTMLFormElement, error: unknown, what?: string) =>
  refuseForm(form, authErrorMessage(error), { field: errorField(error) ?? knownAuthError(error)?.[2], what })

// Signing in and up

const PATIENCE_MS = 30_000
const PAUSE_MS = 3000

/** Opens the sheet for signing up (`register`) or in. */
export function showAuth(mode: string, email = '') {
  const register = mode === 'register'
  const password = register ? 'new-password' : 'current-password'
  openDialog(
    register ? '创建账号' : '登录',
    html`<form class="form" id="authForm" data-mode="${register ? 'register' : 'login'}">
      ${register && html`<label>昵称<input class="field" name="displayName" required maxlength="30" autocomplete="nickname" placeholder="你的昵称" autofocus></label>`}
      <label>邮箱<input class="field" name="email" type="email" required autocomplete="email" value="${email}" placeholder="name@example.com" ${!register && !email && html`autofocus`}></label>
      <label>密码<input class="field" name="password" type="password" required minlength="6" autocomplete="${password}" placeholder="至少 6 位" ${email && html`autofocus`}></label>
      ${consentMarkup()}
      <button class="button primary wide" type="submit" disabled>${register ? '注册' : '登录'}</button>
    </form>`,
  )
}

async function submitAuth(form: HTMLFormElement) {
  let receipt: LegalConsentReceipt
  try {
    receipt = assertAuthConsent(form)
  } catch (error) {
    return toast((error as Error).message)
  }
  const current = pinDialog(form)
  const boxes = consentBoxes(form)
  for (const box of boxes) box.disabled = true
  await runForm(form, {
    busy: '处理中...',
    current,
    work: () => authenticate(form, receipt, current),
    done: answer => answer && enter(form, ...answer),
    failed: error => refuseAuthForm(form, error),
  })
  for (const box of boxes) box.disabled = false
}

/** A nickname without signs that can't be stored or that turn the text around them. */
export const typedName = (form: HTMLFormElement) => typedIn(form, 'displayName').replace(/[\p{Cc}\u202a-\u202e\u2066-\u2069]/gu, '')

/** Nobody stays signed in through a sheet that was closed meanwhile, or without the record of consent being kept. */
async function authenticate(form: HTMLFormElement, receipt: LegalConsentReceipt, current: () => boolean) {
  const [email, password] = [typedIn(form, 'email'), typedIn(form, 'password')]
  if (form.dataset.mode === 'register') assertNewPassword(password)
  const answer = await whenThereIsRoom(form, current, () =>
    form.dataset.mode === 'register' ? cloud.signUp(email.trim(), password, typedName(form).trim()) : cloud.signIn(email.trim(), password),
  )
  let consent: ConsentOutcome | undefined
  try {
    if (current()) consent = await recordAuthConsent(answer, receipt)
    if (consent && current()) return [answer, consent] as const
  } finally {
    const abandoned = !consent || !current()
    if (abandoned && answer.access_token && cloud.session?.access_token === answer.access_token) cloud.saveSession(null)
  }
}

/** A class signs in at once and from one address: the service takes so many in a moment, and the others a little later. */
async function whenThereIsRoom<T>(form: HTMLFormElement, current: () => boolean, attempt: () => Promise<T>): Promise<T> {
  const begun = Date.now()
  for (;;) {
    try {
      return await attempt()
    } catch (error) {
      if (!isCrowded(error) || Date.now() - begun >= PATIENCE_MS) throw error
      const waiting = '现在使用的人太多，正在自动重试...'
      ;(form.querySelector('[type="submit"]') as HTMLElement).textContent = waiting
      announce(waiting)
      // Those who were refused together don't come back together.
      await new Promise(resolve => setTimeout(resolve, PAUSE_MS * (0.5 + Math.random())))
      // Somebody may have closed the sheet, and signed in through another one.
      if (!current()) throw error
    }
  }
}

async function enter(form: HTMLFormElement, { access_token }: CloudSession, consent: ConsentOutcome) {
  closeDialog(form)
  if (!access_token) return toast('注册成功，请到邮箱完成验证后登录')
  const identity = cloud.sessionIdentity()
  // Nothing that a guest has set goes over to the account.
  resetLearningForAccountSwitch()
  state.accessMode = 'auth'
  state.route = 'home'
  setAuthLoading(true)
  render()
  await features.profileRefresh.refreshCloudProfileIfNeeded({ forceRequest: true })
  if (!cloud.isSessionIdentityCurrent(identity)) return
  if (!state.cloudProfile) return toast('账号资料读取失败，请稍后重试')
  openedRoom('platform')?.scheduleAutomaticUpdateCheck(0, true)
  if (!cloud.remembered) return toast('登录成功。浏览器的存储空间已满或被禁用，关闭页面后需重新登录')
  toast(consent.pending ? '登录成功，协议记录等待同步' : '登录成功')
}

// Guests

async function enterGuest() {
  const told = cloud.signOut()
  leaveAccount('guest')
  saveState()
  await Promise.all([told, loadGuestLibrary()])
}

/** Nothing that a guest has set waits for the account that comes. */
function leaveGuest() {
  leaveAccount()
  saveState()
}

export const signInCommands: Command[] = [
  { on: '[data-action="enter-guest"]', run: enterGuest },
  { on: '[data-action="leave-guest"]', run: leaveGuest },
  { on: '[data-action="login"]', run: () => showAuth('login') },
  { on: '[data-action="register"]', run: () => showAuth('register') },
]
export const signInSubmits: Command<SubmitEvent>[] = [{ on: '#authForm', run: form => submitAuth(form as HTMLFormElement) }]
