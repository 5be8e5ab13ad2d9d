/*
 * Draws the account page and carries out its edits of picture, nickname, address and password. A
 * click opens a dialog or the file picker, and the submit or change event that follows sends the
 * new value to the backend. What comes back for the first three passes through changeProfile,
 * which merges it into state.cloudProfile, saves and redraws. The profile is shared state and may
 * belong to somebody else by the time an answer arrives, so changes carry an id and the slow
 * upload also pins the account.
 */
import { requestEmailChange, updateDisplayName, updatePassword, uploadAvatar } from '../cloud/account.ts'
import { AppError } from '../cloud/errors.ts'
import type { Command } from '../core/commands.ts'
import { busyButton, runForm, typedIn } from '../core/forms.ts'
import { content, drawPage, html, type Markup } from '../core/markup.ts'
import { closeDialog, openDialog } from '../core/page/dialogs.ts'
import { avatarMarkup, titleMarkup, toast } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { render } from '../core/page/render.ts'
import { markBusy } from '../core/page/startup.ts'
import { pinAccount } from '../core/pin.ts'
import { normalizedProfileRole, ROLE } from '../core/routes.ts'
import { type CloudProfile, state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'
import { compressAvatar } from './avatar.ts'
import { authErrorMessage, refuseAuthForm, typedName } from './sign-in.ts'

/** Takes over what has changed of the signed-in profile. */
export function changeProfile(profile: Partial<CloudProfile>) {
  // A change without an id is dropped like one for somebody else, so callers that hold only a few
  // fields must add the id themselves.
  if (!state.cloudProfile || profile.id !== state.cloudProfile.id) return
  change(state.cloudProfile, profile)
  saveState()
  render()
}

/** The nickname, or what stands for it. */
const shownName = () => state.cloudProfile?.display_name || state.cloudProfile?.email.split('@')[0] || '词屿用户'

// The page

export const renderAccountProfile = () =>
  drawPage(html`${titleMarkup('账户资料')}
  <div class="list details">${detailsMarkup()}</div>
  <input id="avatarInput" type="file" accept="image/jpeg,image/png,image/webp" aria-label="选择头像图片" hidden>
  <div class="section-head"><h2>修改密码</h2></div>
  <form class="card form" id="passwordForm">
    <label>新密码<input class="field" name="password" type="password" required minlength="6" autocomplete="new-password" placeholder="至少 6 位"></label>
    <button class="button primary" type="submit">保存新密码</button>
  </form>
  <button class="button text wide danger leave" type="button" data-action="logout">退出登录</button>`)

/**
 * Also draws when nobody is signed in: the address is then a dash and the name falls back as in
 * shownName.
 */
function detailsMarkup(): Markup {
  // The defaults stand in for undefined only. A null pending_email gets past them, which is why it
  // is read with `?.` below.
  const { email = '', pending_email: pending = '' } = state.cloudProfile ?? {}
  const row = (action: string, label: string, value: string, note?: string | false) =>
    html`<button class="row" type="button" data-action="${action}">
      <span class="label">${label}</span><b class="text">${value}${note && html`<small>${note}</small>`}</b>${icon('next', 'small')}
    </button>`
  // The whole row takes the click. Its command clicks the hidden #avatarInput, whose change event
  // then starts changeAvatar. The hidden username field at the end belongs to the password form
  // through its form attribute, so that a password manager can tell which account the new password
  // is for.
  return html`<div class="row" data-action="choose-avatar">
      <button class="picker" type="button" aria-label="上传头像">${avatarMarkup(state.cloudProfile)}<i>${icon('plus', 'small')}</i></button>
      <p class="label"><b>更换头像</b><small>原图最大 15MB，自动压缩</small></p>
    </div>
    ${row('edit-display-name', '昵称', shownName())}
    ${row('edit-email', '邮箱', email || '-', pending?.trim() && `待验证 ${pending}`)}
    <div class="row"><span class="label">身份</span><span class="value">${ROLE[normalizedProfileRole()]}</span></div>
    <input form="passwordForm" name="username" autocomplete="username" value="${email}" aria-label="邮箱" readonly hidden>`
}

// The picture

async function changeAvatar(input: HTMLInputElement) {
  const file = input.files?.[0]
  if (!file) return
  // Pinned before the first await, so that current() can later tell whether the account is still
  // the one that chose the picture.
  const current = pinAccount()
  // The pin compares accounts only. Whether anybody was signed in at all is noted separately, and
  // without a profile nothing is uploaded.
  const signedIn = Boolean(state.cloudProfile)
  const releases = [busyButton(input), markBusy(content().querySelector('.picker')!)]
  try {
    toast('正在压缩头像...')
    const { blob, outputBytes } = await compressAvatar(file)
    // Compression takes time, so the account is checked before the picture is sent under it.
    if (!signedIn || !current()) throw new AppError('登录状态已变更，请重新选择头像')
    // Rounded up to whole kilobytes: 20000 bytes are 19.53 and show as 20KB. The lower bound of 1
    // matters only for 0 bytes.
    toast(`已压缩至 ${Math.max(1, Math.ceil(outputBytes / 1024))}KB，正在上传...`)
    const avatar_url = await uploadAvatar(blob)
    // The upload may outlast the account. The id below is read from the profile of this moment, so
    // changeProfile's own comparison would match a new account too, and the picture would land in
    // its profile.
    if (!current()) throw new AppError('登录状态已变更')
    changeProfile({ id: state.cloudProfile?.id, avatar_url })
    toast('头像已更新')
  } catch (error) {
    // The errors thrown above are in Chinese, and authErrorMessage hands such messages on
    // unchanged.
    toast(`头像上传失败：${authErrorMessage(error)}`)
  } finally {
    // With the old value left in place, choosing the same file again would fire no change event,
    // and a failed upload couldn't be repeated with it.
    input.value = ''
    for (const release of releases) release()
  }
}

// Nickname, address, password

export function showDisplayNameEditor() {
  openDialog(
    '修改昵称',
    html`<form class="form" id="displayNameForm">
      <label>昵称<input class="field" id="displayNameInput" name="displayName" required maxlength="30" autocomplete="nickname"
        value="${shownName()}" placeholder="1–30 个字符" autofocus></label>
      <button class="button primary wide" type="submit">保存昵称</button>
    </form>`,
  )
}

export function showEmailEditor() {
  // An address that still waits for its confirmation is named in the dialog, and another one can
  // be asked for all the same.
  const { email, pending_email: pending } = state.cloudProfile ?? {}
  openDialog(
    '修改邮箱',
    html`<form class="form" id="emailChangeForm">
      <p class="note">当前邮箱 <b>${email || '-'}</b></p>
      ${pending && html`<p class="notice" role="status"><b>等待验证</b>已向 ${pending} 发送验证邮件。验证完成前，当前邮箱仍然有效。</p>`}
      <label>新邮箱<input class="field" id="newEmailInput" name="email" type="email" required autocomplete="email"
        placeholder="name@example.com" autofocus></label>
      <p class="note">我们会向新邮箱发送验证邮件；只有验证成功后才会正式更换。</p>
      <button class="button primary wide" type="submit">发送验证邮件</button>
    </form>`,
  )
}

const changeDisplayName = (form: HTMLFormElement) =>
  runForm(form, {
    busy: '保存中...',
    // typedName takes out control and direction characters before the name is sent.
    work: () => updateDisplayName(typedName(form)),
    // The answer is handed on as it is, so it has to carry the id for changeProfile to accept it.
    done(profile) {
      closeDialog(form)
      changeProfile(profile)
      toast('昵称已更新')
    },
    failed: error => refuseAuthForm(form, error, '昵称修改失败'),
  })

const changeEmail = (form: HTMLFormElement) =>
  runForm(form, {
    busy: '发送中...',
    work: () => requestEmailChange(typedIn(form, 'email')),
    done({ email, pending_email }) {
      closeDialog(form)
      // Only the two address fields are taken from the answer, and the id comes from the profile
      // at hand. An empty email in the answer keeps the current address.
      changeProfile({ id: state.cloudProfile?.id, email: email || state.cloudProfile?.email, pending_email })
      // A backend that sends no mail changes the address at once.
      toast(pending_email ? '验证邮件已发送，请到新邮箱完成验证' : '邮箱已更新')
    },
    failed: error => refuseAuthForm(form, error, '邮箱修改失败'),
  })

const changePassword = (form: HTMLFormElement) =>
  runForm(form, {
    busy: '保存中...',
    work: () => updatePassword(typedIn(form, 'password')),
    done() {
      // This form stands on the page, not in a dialog, so it is emptied instead of closed. The
      // profile holds nothing that a new password changes, hence no changeProfile.
      form.reset()
      toast('密码已更新')
    },
    failed: error => refuseAuthForm(form, error, '密码修改失败'),
    // Whoever has changed a password wants to know, wherever the page is by then.
    current: () => true,
  })

/**
 * The selectors must match the data-action values in detailsMarkup. The page's logout button is
 * served by signOutCommands.
 */
export const profileCommands: Command[] = [
  { on: '[data-action="choose-avatar"]', run: () => document.getElementById('avatarInput')?.click() },
  { on: '[data-action="edit-display-name"]', run: showDisplayNameEditor },
  { on: '[data-action="edit-email"]', run: showEmailEditor },
]
export const profileChanges: Command[] = [{ on: '#avatarInput', run: input => changeAvatar(input as HTMLInputElement) }]
/**
 * Each selector is the id of a form drawn above, so an id has to be renamed in both places.
 */
export const profileSubmits: Command<SubmitEvent>[] = [
  { on: '#displayNameForm', run: form => changeDisplayName(form as HTMLFormElement) },
  { on: '#emailChangeForm', run: form => changeEmail(form as HTMLFormElement) },
  { on: '#passwordForm', run: form => changePassword(form as HTMLFormElement) },
]
