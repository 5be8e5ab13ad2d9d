/*
 * Lets the assistant act on accounts. A new display name is sent to the backend and a sign-out is
 * carried out here, while a password, email or deletion request ends with a form on the page that
 * the person fills in. The form is looked up in the document before the answer is given, so one
 * that did not appear becomes an error. A separate entry takes an administrator to the deletion
 * form of another account.
 */
import { changeProfile } from '../../../account/profile.ts'
import { updateDisplayName } from '../../../cloud/account.ts'
import { navigateTo } from '../../../core/page/navigate.ts'
import { openRoom } from '../../../core/rooms.ts'
import { normalizedProfileRole } from '../../../core/routes.ts'
import { signedInId, state } from '../../../core/state.ts'
import { enumeration, object, text } from '../schema.ts'
import { actionFailed, question, run, type ToolContext, type ToolResult, tool } from '../tool.ts'

/** Opens the form in which the person does it, and proves who they are. Only signing out needs none. */
async function openForm(
  action: 'change_password' | 'change_email' | 'delete_self' | 'sign_out',
  context: ToolContext,
): Promise<ToolResult> {
  const account = await run(context, () => openRoom('account'))
  // Sign-out leaves before the forms are reached: it finishes here with goalCompleted, whereas the
  // other actions end in a question that waits for the person.
  if (action === 'sign_out') return leave(account.signOut)
  if (action === 'change_password') openPasswordForm()
  else if (action === 'change_email') {
    account.showEmailEditor()
    expectForm('#emailChangeForm', '邮箱验证表单未打开')
  } else {
    account.showDeletion()
    expectForm('[data-account-form="delete"]', '注销验证表单未打开')
  }
  // Here verified speaks of the form being open; the text says that nothing has been changed yet.
  return { ...question('已打开本人验证表单，请完成输入；尚未修改或注销账号。'), verified: true, route: state.route }
}

function expectForm(selector: string, otherwise: string): HTMLFormElement {
  const form = document.querySelector<HTMLFormElement>(selector)
  if (!form) throw actionFailed(otherwise)
  return form
}

function openPasswordForm() {
  // The lookup below runs at once, without waiting, so the profile page has to be in the document
  // when this call returns.
  navigateTo('account-profile')
  const form = expectForm('#passwordForm', '修改密码表单未打开')
  form.scrollIntoView({ block: 'center' })
  // Without preventScroll the browser could scroll to the field and undo the centring above.
  form.querySelector<HTMLElement>('[name="password"]')?.focus({ preventScroll: true })
}

/** The conversation ends with the account. */
async function leave(signOut: () => Promise<void>): Promise<ToolResult> {
  await signOut()
  // A sign-out that resolves is not enough: as long as an id is still signed in, it is reported as
  // failed.
  if (signedInId()) throw actionFailed('退出登录尚未确认')
  return { performed: true, verified: true, goalCompleted: true, action: 'sign_out' }
}

export const accountAction = tool({
  name: 'account_action',
  title: '修改账号设置',
  description: '修改显示名、打开本人密码/邮箱验证、注销确认等原账号操作。需要本人验证时准确返回待完成状态。',
  inputSchema: object(
    { action: enumeration(['display_name', 'change_password', 'change_email', 'delete_self', 'sign_out']), value: text() },
    ['action'],
  ),
  accountData: true,
  // The others open forms, in which the person does it.
  confirmation: {
    when: ({ action }) => action === 'display_name' || action === 'sign_out',
    texts: ({ action, value }) => (action === 'display_name' ? [value] : []),
    subject: async ({ action, value = '' }) => (action === 'sign_out' ? '退出登录' : `昵称改为“${value.trim()}”`),
    otherwise: '修改昵称',
  },
  work: ({ action, value = '' }, context) => (action === 'display_name' ? rename(context, value) : openForm(action, context)),
})

/** The answer is the row as the backend has it now. */
async function rename(context: ToolContext, name: string): Promise<ToolResult> {
  // Read before changeProfile puts the new profile in place, because the summary names the old
  // name; when there was none, that part is left out.
  const before = state.cloudProfile?.display_name
  const profile = await run(context, () => updateDisplayName(name))
  changeProfile(profile)
  return { ...profile, saved: true, verified: true, summary: `昵称已${before ? `由“${before}”` : ''}改为“${profile.display_name}”` }
}

/** Opens the end of somebody else's account. The administrator types whose it is, and the own password. */
export async function openAdminDeletion(userId: string, context: ToolContext): Promise<ToolResult> {
  if (normalizedProfileRole() !== 'admin') throw actionFailed('仅管理员可管理账号')
  // An administrator's own id is refused here; the own account is deleted through delete_self
  // above.
  if (userId === context.identity.userId) throw actionFailed('账号注销入口尚未准备好')
  const teaching = await run(context, () => openRoom('teaching'))
  state.ui.studentId = userId
  navigateTo('student-detail')
  await run(context, () => teaching.openDeletion(userId))
  if (!document.getElementById('adminAccountDeleteForm')) throw actionFailed('管理员注销验证表单未打开')
  return { ...question('请在已打开的账号注销窗口完成管理员身份验证。'), verified: true }
}
