/*
 * Shows which programs on this computer may reach the articles, and lets the learner revoke them
 * or copy what is needed to connect one. The page is drawn at once from what is known, then again
 * when the host has answered. Work behind the page's own buttons goes through one function that
 * blocks the button and reports the end. After each wait the account or the page is compared with
 * what it was before, so that a late answer isn't shown to somebody else.
 */
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import type { Page } from '../../core/features.ts'
import { copyText } from '../../core/files/clipboard.ts'
import { busyButton } from '../../core/forms.ts'
import type { LocalToolConnection } from '../../core/host.ts'
import { drawPage, html, type Markup } from '../../core/markup.ts'
import { titleMarkup, toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/room-icons.ts'
import { externalToolIdentity, latest, pinPage } from '../../core/pin.ts'
import { onAccountSwitch } from '../../core/state.ts'
import { allScopes, consentChanges, consentCommands, consentLapsed, consentMarkup, forgetLapse } from './local-tool-consent.ts'
import { hostCommand, localToolsSupported, revokeConnection, sessionKey, start, syncAccount } from './local-tool-requests.ts'
import { scopeTitles } from './remote-setup.ts'

/** As the host told them last. */
let connections: LocalToolConnection[] = []
// The first drawing doesn't wait for the host, so without this the next account would see the
// programs of the last one.
onAccountSwitch(() => {
  connections = []
})

/**
 * A connection for which the host names no scopes is shown with all of them.
 */
const connectionMarkup = ({ id, name, scopes = allScopes }: LocalToolConnection): Markup =>
  html`<div class="row"><span class="label"><b>${name}</b><small>${scopeTitles(scopes)}</small></span>
    <button class="button text compact danger" type="button" data-external-action="revoke" data-connection-id="${id}">撤销</button></div>`

const pageMarkup = (message: string): Markup =>
  html`<div class="halves"><div class="stack">
      ${consentMarkup()}
      <section class="card stack"><h2>已连接工具</h2>${connections.length > 0 ? connections.map(connectionMarkup) : html`<p class="muted">暂无连接</p>`}</section>
    </div>
    <section class="card stack"><h2>连接工具</h2>
      <p class="muted">连接器需要先装好 Node.js 20 或更新的版本，并保持词屿打开、已登录。文章保存在本机。</p>
      <div class="pairs"><button class="button secondary" type="button" data-external-action="copy-connect">${icon('copy', 'small')}复制连接命令</button>
        <button class="button secondary" type="button" data-external-action="copy-config">${icon('copy', 'small')}复制 MCP 配置</button></div>
      <p class="muted">先在终端运行连接命令，在词屿允许后，将 MCP 配置添加到桌面 AI。</p>
    </section></div>
    ${message && html`<p class="failed" role="status">${message}</p>`}`

/**
 * The default is worked out at each call, so a lapsed request is mentioned until another message,
 * such as a failure, takes its place. A missing host is reported before a missing login, since
 * signing in wouldn't help there.
 */
function draw(message = consentLapsed() ? '连接请求已过期' : '') {
  const notice = !localToolsSupported() ? '请在 Windows 桌面端连接本机工具。' : !externalToolIdentity() && '请先登录。'
  const body = notice ? html`<section class="card"><p>${notice}</p></section>` : pageMarkup(message)
  drawPage(html`<div class="stack connections">${titleMarkup('连接本机文章工具')}${body}</div>`)
}

const newest = latest()

export async function render() {
  draw()
  if (!localToolsSupported()) return
  // Taken before the first wait. A drawing that was overtaken by a newer one, or whose page was
  // left, then stops without touching anything.
  const [page, last] = [pinPage(), newest()]
  const current = () => page() && last()
  try {
    await start()
    // Starting tells the host the account only the first time; this covers a change since then,
    // and does nothing if there was none.
    await syncAccount()
    if (!sessionKey() || !current()) return
    const answer = await hostCommand('automation_connections')
    if (!current()) return
    connections = answer?.connections ?? []
    draw()
  } catch (error) {
    // The list read last stays under the message.
    if (current()) draw(failureText(error, '连接状态读取失败'))
  }
}

export const localToolsPage: Page = { draw: render, refresh: () => true, leave: forgetLapse }

// Buttons

/** Runs a button's work for the account that is signed in now, and says how it ended. */
async function act(button: HTMLElement, work: () => Promise<string>) {
  if (!localToolsSupported() || !externalToolIdentity()) return
  const key = sessionKey()
  const release = busyButton(button)
  // A failure becomes the notice, so the button is released either way.
  const notice = await work().catch(error => failureText(error, '操作失败，请重试'))
  release()
  if (sessionKey() === key) toast(notice)
}

async function revoke(button: HTMLElement) {
  const current = pinPage()
  await act(button, async () => {
    await revokeConnection(button.dataset.connectionId ?? '')
    return '已撤销连接'
  })
  // Also after a failure: the list then shows what the host still has.
  if (current()) await render()
}

/** PowerShell takes what stands in single quotes as it is, with each of them doubled. */
const quoted = (text: string) => `'${text.replaceAll("'", "''")}'`

async function copy(what: 'command' | 'configuration') {
  const current = sessionKey()
  const { command, cliPath, args } = await hostCommand('automation_client_config')
  // Nothing is copied for an account that has gone. The empty notice isn't shown, because act
  // finds the key changed as well.
  if (sessionKey() !== current) return ''
  if (what === 'command') {
    // A path with a folder named it's is written as it''s between the outer quotes, and PowerShell
    // reads it back unchanged.
    await copyText(`${command} ${quoted(cliPath)} connect --name 'Codex'`)
    return '连接命令已复制'
  }
  // No shell reads this: the arguments stay a list, and JSON does its own escaping.
  await copyText(JSON.stringify({ mcpServers: { quillora: { command, args } } }, null, 2))
  return 'MCP 配置已复制'
}

/**
 * The consent buttons belong here too, as an open question is drawn as the first card of this
 * page.
 */
export const localToolCommands: Command[] = [
  ...consentCommands,
  { on: '[data-external-action="revoke"]', run: revoke },
  { on: '[data-external-action="copy-connect"]', run: button => act(button, () => copy('command')) },
  { on: '[data-external-action="copy-config"]', run: button => act(button, () => copy('configuration')) },
]
export const localToolChanges = consentChanges
