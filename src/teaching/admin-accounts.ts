/*
 * Draws the controls an administrator sees for an account and carries out three of them: role,
 * responsible teacher and AI access. Markup puts ids and target values into data attributes, and
 * the commands at the end read them back from the clicked button. Each handler hands its save call
 * and messages to one shared routine, which checks for an administrator, takes a per-account lock,
 * saves, then drops the views and may redraw. The lock set lives in the module and is emptied when
 * the signed-in account switches.
 */
import type { TeachingLink } from '../cloud/rows.ts'
import {
  assignStudent,
  type DeletionJob,
  type ManagedProfile,
  setUserLocalAiAccess,
  setUserRole,
  unassignStudent,
} from '../cloud/teaching/administration.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { busyButton } from '../core/forms.ts'
import { html, type Markup } from '../core/markup.ts'
import { toast } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { icon } from '../core/page/room-icons.ts'
import { pinAccount } from '../core/pin.ts'
import { normalizedProfileRole, ROLE, type Role } from '../core/routes.ts'
import { onAccountSwitch, signedInId, state } from '../core/state.ts'
import { isUuid } from '../engine/uuid.ts'
import { dropEveryView } from './views.ts'

/** What an administrator decides about an account: its role, who teaches it, whether it may have an AI provider of its own, and its end. */

export const isAdmin = () => Boolean(signedInId()) && normalizedProfileRole() === 'admin'

/** The account as it is compared; empty for the own one, which nobody changes here, and for what is none. */
export function otherAccount(id: unknown): string {
  // Lower-casing both sides lets ids that differ only in case count as the same account; null and
  // undefined become an empty string, which fails the UUID test.
  const account = String(id ?? '').toLowerCase()
  return isUuid(account) && account !== signedInId().toLowerCase() ? account : ''
}

// One thing at a time happens to an account

const changing = new Set<string>()
// Locks belong to the account that took them, so the next one signed in starts with none.
onAccountSwitch(() => changing.clear())
export const isChanging = (id: string) => changing.has(id)
/** Null while something else happens to it. */
export function beginChange(id: string): (() => void) | null {
  if (changing.has(id)) return null
  // Pinned when the lock is taken, so the release can tell whether the same account is still
  // there.
  const account = pinAccount()
  changing.add(id)
  // After a switch the set was already cleared, and the same id may since have been locked anew; a
  // late release must not remove that newer lock.
  return () => void (account() && changing.delete(id))
}

// What stands on the account's page

export function controlsMarkup(
  profile: Pick<ManagedProfile, 'id' | 'role'>,
  profiles: readonly ManagedProfile[],
  links: readonly TeachingLink[],
): Markup | false {
  if (!isAdmin() || !profile.id) return false
  const own = profile.id === signedInId()
  const role = normalizedProfileRole(profile)
  // Only an explicit true counts as granted; a profile absent from the list reads as not granted.
  const granted = profiles.find(({ id }) => id === profile.id)?.custom_ai_enabled === true
  const radio = (value: Role) =>
    html`<button type="button" role="radio" aria-checked="${String(value === role)}" data-action="set-role" data-user="${profile.id}"
      data-role="${value}" ${own && html`disabled`}>${ROLE[value]}</button>`
  return html`<section class="controls">
    <div class="list">
      <section class="row"><header><h3>账号角色</h3><span>${own ? '不能修改自己的管理员身份' : '点击角色即保存'}</span></header>
        <div class="segmented wide" role="radiogroup" aria-label="账号角色">${(Object.keys(ROLE) as Role[]).map(radio)}</div></section>
      ${role === 'student' && teacherMarkup(profile.id, profiles, links)}
      ${
        role !== 'admin' &&
        html`<section class="row"><h3 class="label">自定义 AI 接口</h3><button class="button secondary compact" type="button" data-action="set-local-ai-access"
          data-user="${profile.id}" data-allowed="${String(!granted)}" aria-pressed="${String(granted)}">${granted ? '撤销权限' : '开通权限'}</button></section>`
      }
    </div>
    ${
      otherAccount(profile.id) &&
      html`<div class="list"><button class="row danger" type="button" data-action="admin-delete-account" data-user="${profile.id}">
        <span class="label">永久注销账号</span>${icon('next', 'small')}</button></div>`
    }
  </section>`
}

function teacherMarkup(studentId: string, profiles: readonly ManagedProfile[], links: readonly TeachingLink[]): Markup {
  // Without a link this is undefined, no option is marked selected, and the select falls back to
  // its first, empty entry.
  const present = links.find(({ student_id }) => student_id === studentId)?.teacher_id
  // Administrators can be responsible for students too; the student is left out of the choice.
  const teachers = profiles.filter(({ id, role }) => (role === 'teacher' || role === 'admin') && id !== studentId)
  return html`<section class="row"><header><h3>账号管理</h3><span>负责人</span></header>
    <div class="pick"><select class="field" id="teacherOf-${studentId}" aria-label="负责人"><option value="">未分配负责人</option>${teachers.map(
      ({ id, display_name, email, role }) =>
        html`<option value="${id}" ${id === present && html`selected`}>${display_name || email || '负责人'} · ${ROLE[role]}</option>`,
    )}</select><button class="button secondary" type="button" data-action="save-assignment" data-student="${studentId}">保存</button></div></section>`
}

/** Deletions that broke off, each with a way to go on; nothing without any. */
export function pendingMarkup(jobs: readonly DeletionJob[]): Markup | false {
  // A job is finished if it has a completion time or if either phase or status reads "complete" or
  // "completed"; a null phase is tested as an empty string and matches neither.
  const open = jobs.filter(({ completed_at, phase, status }) => !completed_at && ![phase, status].some(at => /^completed?$/.test(at ?? '')))
  // Several open jobs for one account give one entry. Own and malformed ids turn into empty
  // strings and are filtered out.
  const accounts = [...new Set(open.map(job => otherAccount(job.user_id)))].filter(Boolean)
  return (
    isAdmin() &&
    accounts.length > 0 &&
    html`<section class="card unfinished"><b>未完成的账号注销</b><p>已完成的删除无法回滚，请继续清理。</p>
      <ul>${accounts.map(
        id =>
          html`<li>${id}<button class="button text compact danger" type="button" data-action="admin-resume-account-deletion" data-user="${id}">继续清理</button></li>`,
      )}</ul></section>`
  )
}

// What the controls do

interface Change {
  id: string
  save(): Promise<unknown>
  done: string
  failed: string
}

/**
 * An empty id, a missing admin role or a lock already held ends this silently, before the button
 * is made busy.
 */
async function change(button: HTMLElement, { id, save, done, failed }: Change) {
  const finished = isAdmin() && id ? beginChange(id) : null
  if (!finished) return
  // Remembers which student was open at the click, since another may be showing when the save
  // returns.
  const [account, { studentId }] = [pinAccount(), state.ui]
  const release = busyButton(button)
  try {
    await save()
    if (!account()) return
    dropEveryView()
    toast(done)
    // Redraws only if that same student's page is still open; elsewhere the toast is enough.
    if (state.route === 'student-detail' && state.ui.studentId === studentId) render()
  } catch (error) {
    if (account()) toast(`${failed}：${failureText(error, '请重试')}`)
  } finally {
    // Runs on success, failure and the early return alike, so neither the lock nor the busy button
    // is left behind.
    finished()
    release()
  }
}

function setRole(button: HTMLElement) {
  const { user, role } = button.dataset
  const id = otherAccount(user)
  return change(button, {
    id,
    save: () => setUserRole(id, role as Role),
    done: `账号角色已改为${ROLE[role as Role]}`,
    failed: '角色修改失败',
  })
}

function saveTeacher(button: HTMLElement) {
  const id = String(button.dataset.student ?? '')
  // Relies on the select standing directly before the button, as the teacher markup places it.
  const teacher = (button.previousElementSibling as HTMLSelectElement).value
  return change(button, {
    id,
    // The empty option means nobody is responsible, so choosing it removes the assignment.
    save: () => (teacher ? assignStudent(teacher, id) : unassignStudent(id)),
    done: '分配已保存',
    failed: '保存失败',
  })
}

function setAiAccess(button: HTMLElement) {
  const { user = '', allowed } = button.dataset
  return change(button, {
    id: otherAccount(user),
    // The button carries the state to move to, not the present one: with access granted it holds
    // "false", so a click revokes.
    save: () => setUserLocalAiAccess(user, allowed === 'true'),
    done: '自定义 AI 接口权限已保存',
    failed: '保存失败',
  })
}

export const accountCommands: Command[] = [
  { on: '[data-action="set-role"]', run: setRole },
  { on: '[data-action="save-assignment"]', run: saveTeacher },
  { on: '[data-action="set-local-ai-access"]', run: setAiAccess },
]
