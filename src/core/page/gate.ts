import { cloud } from '../../cloud/cloud.ts'
import type { Command } from '../commands.ts'
import { isAndroidClient } from '../host.ts'
import { drawPage, html } from '../markup.ts'
import { isGuestMode } from '../routes.ts'
import { openDialog } from './dialogs.ts'

/** A session exists, but its profile has not been read yet: the launch screen shows. */
export let authLoading = false
export function setAuthLoading(loading: boolean) {
  authLoading = loading
}

export function renderLaunchScreen() {
  drawPage(html`<section class="launch brand">
    <i class="logo" aria-hidden="true">屿</i><b>词屿</b><i class="spinner" role="status" aria-label="正在登录"></i>
  </section>`)
}

export function renderAuthGate() {
  // Who has installed the application knows its name.
  const installed = isAndroidClient()
  drawPage(html`<section class="gate">
    <i class="sea"></i><i class="isle"></i>
    ${
      installed
        ? html`<div class="copy"><p>每天多懂一点</p><h1>让学过的每个词<br>都算数。</h1></div>`
        : html`<h1 class="copy brand"><i class="logo" aria-hidden="true">屿</i><b>词屿</b></h1>`
    }
    <div class="actions">
      ${cloud.session && html`<p class="notice" role="status">暂时连不上服务器，正在自动重试</p>`}
      ${
        cloud.configured()
          ? html`<button class="button primary wide" type="button" data-room="account" data-action="login">登录${installed && '\u00A0→'}</button>
            <button class="button secondary wide" type="button" data-room="account" data-action="register">创建账号</button>`
          : html`<p class="notice" role="status">登录服务暂时不可用</p>`
      }
      <button class="button text wide" type="button" data-room="account" data-action="enter-guest">游客模式${installed && '\u00A0›'}</button>
    </div>
  </section>`)
}

/** A guard for elements that only an account can use. */
export const needsAccount = (on: string): Command => ({ on, when: isGuestMode, run: showGuestLoginPrompt })

/** A guest has asked for something that needs an account. */
export function showGuestLoginPrompt() {
  openDialog(
    '登录后可使用',
    html`<div class="actions">
      <button class="button secondary" type="button" data-room="account" data-action="register">创建账号</button>
      <button class="button primary" type="button" data-room="account" data-action="login">登录</button>
    </div>`,
  )
}
