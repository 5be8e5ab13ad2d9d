/*
 * Draws the page on which an account creates, lists and revokes its keys for the remote tools, and
 * answers the page's buttons and form. The state lives in module variables: handlers change them,
 * then `show` draws the page again from them. A request first pins the page, and its outcome is
 * dropped once that pin no longer holds. Lists that were read or changed go through `showKeys`,
 * which also passes them to `setAuthorizedKeys`. The plain text of a new key arises here and the
 * request carries its hash, so it can be copied from `made` alone.
 */
import { deviceName, setAuthorizedKeys } from '../../articles/outside/bridge.ts'
import { QUILLORA_SUPABASE } from '../../cloud/configuration.ts'
import { AppError } from '../../cloud/errors.ts'
import {
  createExternalApiKey,
  type ExternalApiKey,
  listExternalApiKeys,
  type NewApiKey,
  revokeExternalApiKey,
} from '../../cloud/tool-keys.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import type { Page } from '../../core/features.ts'
import { copyText } from '../../core/files/clipboard.ts'
import { hex, sha256Hex } from '../../core/files/digest.ts'
import { busyButton } from '../../core/forms.ts'
import { isDesktopClient } from '../../core/host.ts'
import { content, drawPage, html, type Markup } from '../../core/markup.ts'
import { titleMarkup, toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/room-icons.ts'
import { externalToolIdentity, latest, pinAccount, pinPage } from '../../core/pin.ts'
import { onAccountSwitch } from '../../core/state.ts'
import { CLIENTS, configurations, connectionPrompt, SCOPES, scopeTitles } from './remote-setup.ts'

/**
 * The form offers these and `create` accepts no others, so both follow a change made here.
 */
const DAYS = [30, 90, 365]
/**
 * Has to be one of `DAYS`: otherwise no option is marked as selected and the browser falls back to
 * the first, 30.
 */
const USUAL_DAYS = 90
const DAY_MS = 86_400_000

/** As the backend told them last; a later visit shows them until it has read them again. */
let keys: ExternalApiKey[] = []
/**
 * `idle` makes the next `render` read the list, and `create` works in `ready` alone.
 */
let status: 'idle' | 'loading' | 'ready' | 'error' = 'idle'
let message = ''
let creating = false
/** A new key that the backend hasn't confirmed: every further try sends the same. */
let draft: { key: string; request: NewApiKey } | null = null
/** The key made last. It is shown until the page is left, and kept nowhere. */
let made: { key: string; id: string } | null = null
/**
 * Answers false until the first `load` pins an account, so the first `render` starts from a reset.
 */
let isOurs = () => false

/**
 * `keys` stays, so the next visit has something to show while it reads. `idle` is what makes that
 * visit read at all.
 */
function forgetVisit() {
  status = 'idle'
  message = ''
  draft = null
  made = null
}
function reset() {
  forgetVisit()
  keys = []
}
// Unlike leaving the page, this empties `keys` too: the next account must not see the list of the
// one before.
onAccountSwitch(reset)

// The page

const dates = new Intl.DateTimeFormat('zh-CN', { timeZone: 'Asia/Shanghai' })

function expiryText({ expires_at }: ExternalApiKey): string {
  if (!expires_at) return '长期有效'
  const time = Date.parse(expires_at)
  // `format` throws a RangeError for NaN, so a date that can't be parsed has to be caught first.
  // The day is the one in Shanghai, eight hours ahead of UTC: a key that ends at 20:00 UTC shows
  // the following day.
  return Number.isNaN(time) ? '期限未知' : dates.format(time)
}

const copyButton = (what: string, label: string, kind = 'secondary compact') =>
  html`<button class="button ${kind}" type="button" data-remote-action="copy-${what}">${label}</button>`

function guideMarkup(): Markup {
  let prompt = ''
  try {
    // Throws when the address is missing or not accepted. `prompt` then stays empty, which leaves
    // out the text box and brings up the line about the invalid address, while the rest of the
    // page is still drawn.
    prompt = connectionPrompt(QUILLORA_SUPABASE.remoteMcpUrl)
  } catch {
    // The button says why there is none.
  }
  return html`<section class="card stack"><h2>连接 AI 工具</h2>
      <ol class="flow" aria-label="MCP 接入流程"><li>创建密钥，选择权限</li><li>复制提示词到 AI 客户端</li><li>AI 管理词书、笔记和文章</li></ol>
      <p class="muted">选择需要的权限后，把配置添加到支持远程 HTTP MCP 和认证头的 AI 客户端。</p>
      <p class="muted">词书与笔记可跨设备使用；文章仅本机保存，读取和编辑时需保持文章所在设备的词屿打开联网。</p>
      <p class="muted">AI 询问用哪台设备时，这台是“${deviceName()}”。</p>
      ${prompt && html`<details><summary class="button text compact">查看给 AI 的接入提示词</summary><textarea class="to-copy" rows="10" readonly aria-label="MCP 接入提示词">${prompt}</textarea></details>`}
      <button class="button secondary" type="button" data-remote-action="copy-prompt">${icon('copy', 'small')}复制接入提示词</button>
      <details><summary class="button text compact">各客户端的设置方法</summary><dl class="clients">${Object.entries(CLIENTS).map(
        ([client, what]) => html`<div><dt>${client}</dt><dd>${what}</dd></div>`,
      )}</dl></details></section>
    <section class="card stack"><h2>远程 MCP</h2>
      <div class="address"><input class="field" readonly aria-label="MCP 地址" value="${QUILLORA_SUPABASE.remoteMcpUrl}">${copyButton('url', '复制 URL', 'secondary')}</div>
      ${!prompt && html`<p class="failed">远程工具地址无效</p>`}
      ${isDesktopClient() && html`<button class="row" type="button" data-route="local-external-tools"><span class="label">连接本机文章工具</span>${icon('next', 'small')}</button>`}
    </section>`
}

const keyMarkup = (key: ExternalApiKey): Markup =>
  html`<div class="row"><span class="label">${key.label}<small>${scopeTitles(key.scopes)}</small>
      <small>${key.revoked_at ? '已撤销' : `到期 ${expiryText(key)}`}</small></span>
    ${!key.revoked_at && html`<button class="button text compact danger" type="button" data-remote-action="revoke" data-key-id="${key.id}">撤销</button>`}</div>`

/** What changes while the page is open. What is typed into the form stays. */
function keysMarkup(): Markup {
  // Appears only while `keys` is empty. A list from an earlier visit keeps its usual advice, even
  // during a new read or after a failed one.
  const none = { loading: '正在读取…', error: '密钥服务暂不可用', ready: '暂无密钥', idle: '' }[status]
  const disabled = (status !== 'ready' || creating) && html`disabled`
  return html`<section class="card stack" ${!made && html`hidden`}>${
    made &&
    html`<h2>保存密钥</h2><p class="muted">仅本次显示，离开页面后无法再次查看。</p>
      <textarea class="to-copy" rows="3" readonly aria-label="新建 API Key">${made.key}</textarea>
      <div class="pairs"><button class="button primary wide" type="button" data-remote-action="copy-key">${icon('copy', 'small')}复制密钥</button>
        ${copyButton('claudian', '复制 Claudian 配置')}${copyButton('opencode', '复制 OpenCode 配置')}</div>
      <p class="muted">将配置合并到对应后端的 MCP 配置中，保留已有服务器。</p>`
  }</section>
    <section class="card stack"><h2>创建密钥</h2><form class="form" id="remoteToolKeyForm" autocomplete="off">
      <div class="pair"><label>名称<input class="field" name="label" required maxlength="80" placeholder="例如：Obsidian"></label>
        <label>有效期<select class="field" name="days">${DAYS.map(days => html`<option value="${days}" ${days === USUAL_DAYS && html`selected`}>${days} 天</option>`)}</select></label></div>
      <fieldset class="scopes"><legend>权限</legend>${Object.entries(SCOPES).map(
        ([scope, title]) => html`<label class="check"><input type="checkbox" name="scope" value="${scope}" checked>${title}</label>`,
      )}</fieldset>
      <button class="button primary" type="submit" ${disabled}>创建密钥</button></form></section>
    <section class="card stack"><h2>密钥列表</h2><p class="muted">${keys.length > 0 ? '修改密码后密钥仍然有效，不再使用的请撤销。' : none}</p>${keys.map(keyMarkup)}
      <button class="button text compact" type="button" data-remote-action="refresh" ${status === 'loading' && html`disabled`}>重新读取</button></section>
    <p class="failed" role="status">${message}</p>`
}

/**
 * The signed-out page lacks this attribute, so it counts as not shown.
 */
const shown = () => content().querySelector('[data-tool-keys]')

function show() {
  drawPage(html`<div class="stack connections">${titleMarkup('外部工具')}
    <div class="halves"><div class="stack">${guideMarkup()}</div><div class="stack" data-tool-keys>${keysMarkup()}</div></div></div>`)
}

/** The list has changed: the page, and what AI clients reach, follow. */
function showKeys(list: ExternalApiKey[]) {
  keys = list
  message = ''
  show()
  // Gets the whole list, in which revoked keys are still present and marked by `revoked_at`.
  setAuthorizedKeys(keys, externalToolIdentity())
}

const newest = latest()

/**
 * Reads the list and draws twice: at once with the old keys, then with the outcome. When reads
 * overlap, the later one counts, because each takes its own token from `newest`.
 */
async function load() {
  const [page, last] = [pinPage(), newest()]
  const current = () => page() && last()
  // Pinned before the wait, so the list is tied to the account that asked for it.
  isOurs = pinAccount()
  status = 'loading'
  show()
  try {
    const list = await listExternalApiKeys()
    // Nothing is put back here: whatever overtook this read has set `status` itself.
    if (!current()) return
    status = 'ready'
    showKeys(list)
  } catch (error) {
    if (!current()) return
    status = 'error'
    // `keys` is untouched, so an earlier list stays visible above this message.
    message = (error as Error).name === 'TimeoutError' ? '读取超时，请重试' : '远程工具服务暂不可用，请稍后重试'
    show()
  }
}

/** The keys with which the learner's own AI clients sign in. `force` reads them again. */
export async function render(force = false) {
  if (!externalToolIdentity()) {
    reset()
    return drawPage(html`<div class="stack connections">${titleMarkup('外部工具')}<section class="card"><p>请先登录。</p></section></div>`)
  }
  if (!isOurs()) reset()
  // A list that is ready and on the page is left alone. A failed read isn't repeated by itself
  // either, as `error` is not `idle`; the refresh button does that.
  if (force || status === 'idle' || !shown()) await load()
}

export const remoteKeysPage: Page = {
  draw: () => void render(),
  leave: forgetVisit,
}

// Making a key

async function newDraft(label: string, scopes: string[], days: number) {
  // 32 random bytes give 64 hex digits, so a key has 67 characters with its prefix. The hash below
  // covers the prefix too.
  const key = `ql_${hex(crypto.getRandomValues(new Uint8Array(32)))}`
  // For 30 days this adds 30 × 86,400,000 = 2,592,000,000 ms to the present. The moment is fixed
  // in the draft, so a retry doesn't move it.
  const expires = new Date(Date.now() + days * DAY_MS).toISOString()
  return { key, request: { p_label: label, p_key_hash: await sha256Hex(key), p_scopes: scopes, p_expires_at: expires } }
}

async function create(form: HTMLFormElement) {
  // Waiting for `ready` matters for the list: one that was requested before the key existed could
  // otherwise replace the one that includes it.
  if (creating || status !== 'ready') return
  const values = new FormData(form)
  const label = String(values.get('label')).trim()
  const scopes = values.getAll('scope').map(String)
  const days = Number(values.get('days'))
  // `every` is true for an empty array, hence the separate test that a scope is ticked. `hasOwn`
  // keeps inherited names such as `toString` from passing as scopes.
  const known = scopes.length > 0 && scopes.every(scope => Object.hasOwn(SCOPES, scope)) && DAYS.includes(days)
  // `required` is content with blanks; after trimming, a name of three spaces is empty and ends
  // here.
  if (!label || label.length > 80 || !known) return toast('请填写名称、有效期并至少选择一项权限')

  const current = pinPage()
  const release = busyButton(form.querySelector('[type="submit"]') ?? undefined)
  creating = true
  show()
  try {
    // After a timeout the backend may already have the key, and a fresh one could leave two. Until
    // the draft is settled, changes in the form therefore have no effect on what is sent.
    const next = draft ?? (await newDraft(label, scopes, days))
    if (!current()) return
    // Set before the request, so that it outlives a failure, but after the check, so that a page
    // already left gets no draft back.
    draft = next
    const row = await createExternalApiKey(next.request)
    if (!current()) return
    draft = null
    made = { key: next.key, id: row.id }
    form.reset()
    // The new key comes first. A refresh between two tries may already have brought its row, which
    // the filter then removes.
    showKeys([row, ...keys.filter(({ id }) => id !== row.id)])
    // It appears above the form.
    content().querySelector<HTMLElement>('[data-remote-action="copy-key"]')?.focus()
    toast('密钥已创建，请保存')
  } catch (error) {
    if (!current()) return
    // Only status 400 counts as a certain refusal. After a timeout or a server error the draft
    // stays for the next try.
    const refused = error instanceof AppError && error.status === 400
    // What was refused doesn't exist: the next try may be another one.
    if (refused) draft = null
    const unsure = '创建结果尚未确认，可在此页重试；重试将使用同一密钥和权限'
    toast(refused ? failureText(error, '密钥未创建，请检查后重试') : unsure)
  } finally {
    creating = false
    // Also reached by the early returns above, when another page may be open: drawing then would
    // replace that page.
    if (shown()) show()
    release()
  }
}

// Buttons

async function revoke({ dataset }: HTMLElement, current: () => boolean) {
  const id = dataset.keyId ?? ''
  // Without a confirmation the key stays in the list as active, and the user can try again.
  if (!(await revokeExternalApiKey(id))) throw new AppError('撤销结果尚未确认')
  // `act` shows no toast for an empty notice.
  if (!current()) return ''
  // Takes the section with the plain key off the page when that very key was revoked.
  if (made?.id === id) made = null
  // The device's own clock, standing in until the next read brings the backend's time.
  const revoked_at = new Date().toISOString()
  showKeys(keys.map(key => (key.id === id ? { ...key, revoked_at } : key)))
  // A list that is on its way may still show it as it was.
  if (status === 'loading') void load()
  return '密钥已撤销'
}

async function copy(text: string, notice = '已复制') {
  await copyText(text)
  return notice
}

function newKey(): string {
  if (!made) throw new AppError('密钥仅在创建后显示一次，请新建密钥')
  return made.key
}
const address = () => QUILLORA_SUPABASE.remoteMcpUrl
/**
 * `newKey` runs before the address is checked, so a missing key is reported first. If either
 * fails, nothing reaches the clipboard.
 */
const copyConfiguration = (client: 'claudian' | 'opencode') => copy(JSON.stringify(configurations(address(), newKey())[client], null, 2))

/** Each gives the notice that tells of its success. */
const actions: Record<string, (button: HTMLElement, current: () => boolean) => Promise<string | undefined>> = {
  revoke,
  async refresh() {
    // While a key is being made, a read could return a list without it and overwrite the new row.
    // There is no notice, since `load` shows its outcome on the page.
    if (!creating) await load()
    return undefined
  },
  'copy-prompt': async () => copy(connectionPrompt(address()), '接入提示词已复制'),
  'copy-url': () => copy(address() ?? ''),
  'copy-key': async () => copy(newKey()),
  'copy-claudian': async () => copyConfiguration('claudian'),
  'copy-opencode': async () => copyConfiguration('opencode'),
}

/**
 * The one place where button errors become toasts, so the actions can simply throw. An unknown
 * action does nothing, and the button is released in every case.
 */
async function act(button: HTMLElement) {
  const current = pinPage()
  const release = busyButton(button)
  try {
    const notice = await actions[button.dataset.remoteAction ?? '']?.(button, current)
    if (notice && current()) toast(notice)
  } catch (error) {
    if (current()) toast(failureText(error, '操作失败，请重试'))
  } finally {
    release()
  }
}

/**
 * A further button needs just the attribute and an entry in `actions`.
 */
export const remoteKeyCommands: Command[] = [{ on: '[data-remote-action]', run: act }]
export const remoteKeySubmits: Command<SubmitEvent>[] = [{ on: '#remoteToolKeyForm', run: form => create(form as HTMLFormElement) }]
