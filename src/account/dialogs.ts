/*
 * Shows the account's dialogs and carries out the changes made in them. Clicks and submits reach
 * the handlers through the two command tables at the end. Answering an invitation, inviting,
 * unlinking and deleting go through one runner, which locks the dialog, waits for the backend and
 * reports only if the same account and dialog are still there. Effects that must happen even after
 * the dialog is closed belong in the work given to that runner, not in its final step.
 */
import { deleteMyAccount } from '../cloud/account.ts'
import { cloud } from '../cloud/cloud.ts'
import { legalDetails } from '../cloud/configuration.ts'
import { AppError } from '../cloud/errors.ts'
import type { TeachingRelationships } from '../cloud/teaching/students.ts'
import { getTeachingRelationships, inviteStudent, respondToTeacherInvitation, unlinkTeacherStudent } from '../cloud/teaching/students.ts'
import type { Command } from '../core/commands.ts'
import { typedIn } from '../core/forms.ts'
import { html, type Markup, put } from '../core/markup.ts'
import { closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { render } from '../core/page/render.ts'
import { pinAccount } from '../core/pin.ts'
import { openedRoom } from '../core/rooms.ts'
import { normalizedProfileRole, ROLE } from '../core/routes.ts'
import { onAccountSwitch, signedInId, state } from '../core/state.ts'
import { byPinyin } from '../engine/names.ts'
import { refreshTask } from '../study/learning-task.ts'
import { forgetConsent } from './consent.ts'
import { type LegalKind, legalTitles, render as renderLegalDocument } from './legal-documents.ts'
import { authErrorMessage } from './sign-in.ts'
import { finishDeletedAccount } from './wipe.ts'

// An open sheet may show something of the account that leaves.
onAccountSwitch(() => {
  // Each call closes one dialog; the loop ends when none is left to close.
  while (closeDialog());
})

/** The account's dialogs lie above the sheets, so that a legal text can be read from the sign-in form. */
function open(title: string, body: Markup, closesWhileBusy = true): HTMLElement {
  const dialog = openDialog(title, html`${body}<p class="note status" role="status"></p>`, {
    layer: 'accountDialog',
    // An idle dialog can be dismissed from anywhere. A busy one ignores a click on the backdrop,
    // and with closesWhileBusy false it ignores every other source too. The callback reads dialog
    // only when a dismissal is tried, by which time it has been assigned.
    dismiss: source => !busy.has(dialog) || (closesWhileBusy && source !== 'backdrop'),
  })
  return dialog
}

/** In a form that has a line for it, else at the end of the sheet, which stays in sight. */
function tell(place: HTMLElement, message: string, failed = false) {
  // Only a direct child counts as the form's own line. The invitation form has one; the deletion
  // form has none, so its errors go to the line that open puts after the body.
  const line =
    place.querySelector<HTMLElement>(':scope > .status') ?? place.closest('.modal')?.querySelector<HTMLElement>('.sheet > .status')
  if (!line) return
  line.classList.toggle('failed', failed)
  line.textContent = message
}

/** Whether there is an account whose dialogs may open; tells the reader when there is none. */
function signedIn(): boolean {
  const id = state.cloudProfile?.id
  const { userId } = cloud.sessionIdentity()
  // A profile without a session user is enough, but a session that belongs to another user than
  // the profile is refused.
  if (id && (!userId || userId === id)) return true
  toast('请先登录')
  return false
}

// One change at a time

const busy = new WeakSet<Element>()
/** A dialog can be closed meanwhile, except that of a deletion. */
const controlsOf = (dialog: Element) =>
  dialog.querySelectorAll<HTMLButtonElement | HTMLInputElement>(
    dialog.querySelector('[data-account-form="delete"]') ? 'button, input' : ':is(button, input):not(.close)',
  )

/** Runs a change with the controls of its dialog disabled. What arrives for another account or a closed dialog is dropped. */
async function change<T>(control: HTMLElement, work: () => Promise<T>, done: (answer: T, dialog: HTMLElement) => unknown) {
  const dialog = control.closest<HTMLElement>('.modal')
  // The busy check keeps a second click or submit from starting the same change twice.
  if (!dialog || busy.has(dialog) || !signedIn()) return
  // Both pins are taken before the wait, so that they stand for the account and dialog the change
  // was started from.
  const [account, shown] = [pinAccount(), pinDialog(dialog)]
  const current = () => account() && shown()
  // The list is taken once, so the controls that are enabled afterwards are the same ones that
  // were disabled.
  const controls = [...controlsOf(dialog)]
  // Disabling a control can take the focus from it, so the element is remembered and focused again
  // at the end.
  const focused = document.activeElement as HTMLElement | null
  const setBusy = (on: boolean) => {
    if (on) busy.add(dialog)
    else busy.delete(dialog)
    for (const element of controls) element.disabled = on
  }
  setBusy(true)
  try {
    const answer = await work()
    // Awaiting the last step keeps the dialog busy until it is through, and an error in it is
    // reported like one of the work itself.
    if (current()) await done(answer, dialog)
  } catch (error) {
    if (current()) tell(control, authErrorMessage(error, '操作失败，请重试'), true)
  } finally {
    // This runs even if the account has changed or the dialog is closed, otherwise the dialog
    // would stay marked as busy.
    setBusy(false)
    if (shown()) focused?.focus()
  }
}

// Legal texts

export function showLegal(kind: string = 'terms') {
  // An unknown kind shows the terms. The other two kinds share the policy version.
  const known: LegalKind = kind === 'privacy' || kind === 'cross-border' ? kind : 'terms'
  const { termsVersion, policyVersion } = legalDetails()
  openDialog(
    legalTitles[known],
    html`<p class="note">版本 ${known === 'terms' ? termsVersion : policyVersion}</p>
      <div class="document" tabindex="0" autofocus>${renderLegalDocument(known)}</div>`,
    { layer: 'accountDialog' },
  )
}

// Who the reader is, and with whom

/** The reader's role, and for students and teachers whom they learn with. `message` tells what has just been done. */
export async function showIdentity(message?: string) {
  // The dialog opens at once with a line that says it is reading, and the relations replace that
  // line when they arrive. For the role user there is no such area, so nothing is fetched.
  if (!signedIn()) return
  const role = normalizedProfileRole()
  const dialog = open(
    '身份',
    html`<p class="identity">${ROLE[role]}</p>${
      role === 'user'
        ? html`<p class="note">学生和教师身份由管理员设置。成为学生后，在这里接受老师的邀请。</p>`
        : html`<div class="relations"><p class="note" role="status">正在读取…</p></div>`
    }`,
  )
  if (message) tell(dialog, message)
  const area = dialog.querySelector('.relations')
  if (!area) return
  // The answer may come after the reader has closed this dialog or switched accounts; then it must
  // not be drawn.
  const [account, shown] = [pinAccount(), pinDialog(dialog)]
  let found: Markup
  try {
    const relations = await getTeachingRelationships()
    found = role === 'student' ? studentMarkup(relations) : teacherMarkup(relations)
  } catch (error) {
    // The button runs the identity command again, which opens the dialog afresh and repeats the
    // request.
    found = html`<p class="note failed" role="alert">${authErrorMessage(error, '读取失败')}</p>
      <button class="button secondary" type="button" data-account-action="identity">重试</button>`
  }
  if (account() && shown()) put(area, found)
}

const person = (name: string | undefined, note: string | false | undefined, actions: Markup) =>
  html`<div class="row"><span class="label">${name}${note && html`<small>${note}</small>`}</span>${actions}</div>`
const list = (title: string, people: Markup[], none: string) =>
  html`<h3>${title}</h3>${people.length > 0 ? html`<div class="people">${people}</div>` : html`<p class="note">${none}</p>`}`
/** Teachers are asked by name: there are many such buttons in their list. */
const unlinkButton = (studentId: string | undefined, studentName?: string) =>
  html`<button class="button text compact danger" type="button" data-account-action="unlink" data-student-id="${studentId}"${
    studentName && html` data-student-name="${studentName}"`
  }>解除关系</button>`

/**
 * The student's name falls back to the address and then to a general word. The address is added as
 * a note only beside a real name, so it does not appear twice. The same fallback goes into the
 * unlink button, so a teacher is always asked with some name.
 */
const teacherMarkup = ({ students }: TeachingRelationships): Markup => html`<h3>邀请学生</h3>
  <form class="form" data-account-form="invite">
    <label>学生邮箱<input class="field" name="email" type="email" required autocomplete="off" placeholder="学生注册邮箱"></label>
    <button class="button primary" type="submit">邀请</button>
    <p class="note status" role="status"></p>
  </form>
  ${list(
    '我的学生',
    byPinyin(students, ({ display_name, email }) => display_name || email).map(({ id, display_name: name, email }) =>
      person(name || email || '学生', Boolean(name) && email, unlinkButton(id, name || email || '学生')),
    ),
    '暂无学生',
  )}`

/**
 * A student's unlink button carries the student's own id and no name. The missing name is what
 * makes unlink ask the question worded for students.
 */
function studentMarkup({ teacher, invitations }: TeachingRelationships): Markup {
  // The choice travels as the text true or false in a data attribute, and respond compares it with
  // the text true.
  const answer = (id: string, accept: boolean) =>
    html`<button class="button ${accept ? 'secondary' : 'text'} compact" type="button" data-account-action="respond"
      data-invitation-id="${id}" data-accept="${String(accept)}">${accept ? '同意' : '拒绝'}</button>`
  // Stays empty without a teacher, which leads to the empty list and drops the sentence about
  // replacing the present one.
  const name = teacher && (teacher.display_name || teacher.teacher_name || '教师')
  return html`${list(
    '我的教师',
    name ? [person(name, teacher.suspended && '当前身份下暂停教学访问', unlinkButton(state.cloudProfile?.id))] : [],
    '暂无教师',
  )}
  ${list(
    '教师邀请',
    invitations.map(({ id, teacher_name }) => person(teacher_name || '教师', false, html`${answer(id, false)}${answer(id, true)}`)),
    '暂无邀请',
  )}
  ${invitations.length > 0 && html`<p class="note">同意后，教师可查看学习记录并布置任务。${name && '新教师会取代现在的教师。'}</p>`}`
}

/** Whom the reader learns with, or teaches, has changed; they may have closed the dialog by now. */
function relationsChanged() {
  // Views of the teaching room may still show the old relations, so they are dropped before
  // anything is drawn again.
  openedRoom('teaching')?.dropEveryView()
  // What the former teacher has set ends with the relation.
  if (normalizedProfileRole() === 'student') void refreshTask()
  else if (state.route === 'people') render()
}

function respond(button: HTMLElement) {
  const accept = button.dataset.accept === 'true'
  // The follow-up on changed relations is part of the work, so it happens even if the dialog has
  // been closed. The identity dialog is shown again only if the reader is still there, and it then
  // reads the new relations.
  return change(
    button,
    () => respondToTeacherInvitation(button.dataset.invitationId ?? '', accept).then(relationsChanged),
    () => showIdentity(accept ? '已建立师生关系' : '已拒绝邀请'),
  )
}

function unlink(button: HTMLElement) {
  // Only the buttons in a teacher's list carry a name, so its presence decides from whose side the
  // question is asked.
  const { studentName } = button.dataset
  const question = studentName
    ? `解除与${studentName}的师生关系？解除后你无法继续查看这名学生的学习记录或布置任务。`
    : '解除师生关系？解除后教师无法继续查看你的学习记录或布置任务。'
  if (!confirm(question)) return
  return change(
    button,
    () => unlinkTeacherStudent(button.dataset.studentId ?? '').then(relationsChanged),
    () => showIdentity('师生关系已解除'),
  )
}

function invite(form: HTMLFormElement) {
  // The address is read before change disables the field.
  const email = typedIn(form, 'email')
  return change(
    form,
    () => inviteStudent(email),
    () => {
      // The form is emptied only after success; after an error the typed address stays for another
      // try.
      form.reset()
      tell(form, '如该邮箱可接收邀请，学生确认后将建立关系。')
    },
  )
}

// Security, and the end of the account

export function showSecurity() {
  if (!signedIn()) return
  open(
    '账号与安全',
    html`<div class="choices"><button class="danger" type="button" data-account-action="delete-prompt">注销账号${icon('next', 'small')}</button></div>`,
  )
}

export function showDeletion() {
  if (!signedIn()) return
  open(
    '注销账号',
    html`<p class="note">注销后将删除账号、学习记录、收藏、笔记、私人资料及师生关系，无法恢复。</p>
      <form class="form" data-account-form="delete">
        <label>登录密码<input class="field" name="password" type="password" required autocomplete="current-password" placeholder="输入密码确认本人操作" autofocus></label>
        <label class="consent"><input name="confirmDeletion" type="checkbox" required>我确认注销账号并删除关联资料</label>
        <button class="button primary wide danger" type="submit">注销账号</button>
      </form>`,
    // Until the answer is there, nobody can know whether the account still exists.
    false,
  )
}

function deleteAccount(form: HTMLFormElement) {
  // The id is taken before the request, because the cleaning up needs it when the account itself
  // no longer exists.
  const id = signedInId()
  const password = typedIn(form, 'password')
  const work = async () => {
    const { deleted } = await deleteMyAccount({ password })
    // Anything but a plain true counts as unconfirmed. The error leaves the dialog open and the
    // local data untouched.
    if (deleted !== true) throw new AppError('注销结果未确认，请重试')
    forgetConsent(id)
    // From here on the account is gone, so the dialog closes before the local data is cleared. The
    // outcome is told by a toast, since there is no status line left.
    closeDialog(form)
    try {
      await finishDeletedAccount(id)
      toast('账号已注销')
    } catch (error) {
      // Caught here because change drops errors that arrive for a closed dialog. The reader must
      // learn that the deletion itself succeeded.
      toast(`账号已注销，本机资料清理未完成：${authErrorMessage(error, '请退出并重启应用')}`)
    }
  }
  // The last step is empty: the work has already closed the dialog and told the result.
  return change(form, work, () => {})
}

/**
 * A handler is given the clicked element. The identity command is wrapped so that this element is
 * not taken for the message.
 */
export const accountCommands: Command[] = [
  { on: '[data-account-action="legal"]', run: link => showLegal(link.dataset.legalKind) },
  { on: '[data-account-action="identity"]', run: () => showIdentity() },
  { on: '[data-account-action="security"]', run: showSecurity },
  { on: '[data-account-action="delete-prompt"]', run: showDeletion },
  { on: '[data-account-action="respond"]', run: respond },
  { on: '[data-account-action="unlink"]', run: unlink },
]
export const accountSubmits: Command<SubmitEvent>[] = [
  { on: '[data-account-form="invite"]', run: form => invite(form as HTMLFormElement) },
  { on: '[data-account-form="delete"]', run: form => deleteAccount(form as HTMLFormElement) },
]
