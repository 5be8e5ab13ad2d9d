/*
 * Offers a new release in a dialog, starts its download through the host and shows how far it is.
 * `showUpdateSheet` keeps one release at a time and opens its sheet when the page is free. The
 * buttons then either pass a package to the Android host, which reports back through
 * `onDownloadProgress`, or run the desktop updater, whose events are turned into the same calls.
 * The offered release, its sheet, the download status and the installing flag are shared by all
 * these steps, so the order in which they are set and cleared matters.
 */
import type { UpdateRelease } from '../cloud/updates.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { android, currentVersionCode, currentVersionName, type DesktopUpdate } from '../core/host.ts'
import { html, type Markup } from '../core/markup.ts'
import { type BackSource, closeDialog, openDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { inLesson, inSheet, showWhenFree } from './when-free.ts'

/** What the host can install: a package that the application names, or an update that the desktop host has found itself. */
export interface Release {
  /**
   * The number decides what is skipped or newer; `versionName` is for display and for the host's
   * calls.
   */
  versionCode: number
  versionName: string
  title: string
  notes: string[]
  mandatory: boolean
  package?: UpdateRelease
  native?: DesktopUpdate
}

/** As the host tells it. */
export type DownloadStatus = 'queued' | 'downloading' | 'paused' | 'verifying' | 'switching' | 'complete' | 'ready' | 'failed'

/** The release that is offered, or waits to be; its sheet; how far its download is. */
let offered: Release | null = null
let sheet: HTMLElement | null = null
/**
 * Null until the open sheet has heard of a download; `open` resets it.
 */
let status: DownloadStatus | null = null
/** The desktop host is at work on it: nothing may take its place. */
let installing = false

/**
 * The package is there, so the main button opens the installer instead of starting a download.
 */
const finished = () => status === 'complete' || status === 'ready'
const messageOf = (error: unknown) => failureText(error, '请稍后重试')

/** An optional release waits until it interrupts nothing. A mandatory one lies above everything but a lesson, and only it takes an open one's place. */
export function showUpdateSheet(release: Release, asked = false) {
  // Turned away during an installation, or while a sheet is open, unless a mandatory release meets
  // an optional one. A second mandatory release doesn't replace the first. What is turned away is
  // discarded, so that its native handle gets closed.
  if (installing || (sheet?.isConnected && (offered?.mandatory || !release.mandatory))) return discard(release)
  // A release that still waits for its turn gives way to the newer one. Its callback stays behind,
  // but does nothing, since `offered` is no longer that release.
  if (offered) discard(offered)
  if (sheet) closeDialog(sheet)
  offered = release
  showWhenFree(() => offered === release && open(release), release.mandatory ? inLesson : asked ? inSheet : undefined)
}

/**
 * Only a desktop update has something to close. Nobody waits for the result, so a rejection is
 * swallowed here.
 */
function discard({ native }: Release) {
  native?.close?.().catch(() => {})
}

/** Forgets the release, unless somebody looks at it or it is being installed. */
export function dropRelease() {
  // The desktop updater still uses its handle during an installation, so the release must not be
  // closed then.
  if (!offered || installing || sheet?.isConnected) return
  discard(offered)
  offered = null
}

function open(release: Release) {
  // Cleared before the host is asked about a running download, whose report may set it again.
  status = null
  const { title, notes, mandatory, versionName, native } = release
  const heading = '发现新版本'
  sheet = openDialog(
    heading,
    html`${!mandatory && closeButton()}
    <div class="release">
      ${releaseHead(heading, `V${currentVersionName()} → V${versionName}`)}
      <b>${title}</b>
      ${notes.length > 0 ? html`<ul>${notes.map(note => html`<li>${note}</li>`)}</ul>` : html`<p class="note">本次更新包含体验优化与问题修复。</p>`}
      <div class="progress" role="status" hidden><p><span></span><span></span></p><i class="bar"></i></div>
      <div class="actions">
        ${
          !mandatory &&
          html`<button class="button text" type="button" data-action="skip-update">跳过此版本</button>
          ${!native && html`<button class="button secondary" type="button" data-action="background-update">↓\u00a0 后台更新</button>`}`
        }
        <button class="button primary" type="button" data-action="install-update">${native ? '下载并重启更新' : '↻\u00a0 立即更新'}</button>
      </div>
    </div>`,
    { plain: true, layer: mandatory ? 'mandatoryUpdate' : undefined, dismiss },
  )
  // A download that goes on in the host tells of itself.
  if (release.package) attempt(() => android()?.restoreUpdateDownload?.(release.package!.downloadUrl, versionName))
}

/**
 * A mandatory release answers `false` instead of leaving. The system's back action gets no toast;
 * other ways of closing explain the refusal.
 */
function dismiss(source: BackSource) {
  if (!offered?.mandatory) return leave()
  if (source !== 'system') toast('此版本必须更新后才能继续使用')
  return false
}

/**
 * The sheet is cleared first, or `dropRelease` could take it for one that somebody still looks at.
 * During an installation the release stays in `offered`.
 */
function leave() {
  sheet = null
  dropRelease()
}

function close() {
  if (sheet) closeDialog(sheet)
  leave()
}

/**
 * For calls that the sheet can do without: a host that throws leaves it open and usable.
 */
const attempt = (call: () => void) => {
  try {
    call()
  } catch (error) {
    console.warn('The host refused', error)
  }
}

export const closeButton = (): Markup =>
  html`<button class="icon-button close" type="button" data-action="modal-close" aria-label="关闭">${icon('close')}</button>`

export const releaseHead = (title: string, what: string): Markup =>
  html`<header><img src="pwa-icon-192.png" alt="词屿图标"><h2>${title}</h2><p>${what}</p></header>`

// Progress

const WORDS: Record<DownloadStatus, string> = {
  queued: '等待下载',
  downloading: '正在下载',
  paused: '等待网络恢复',
  verifying: '正在校验安装包',
  switching: '正在切换下载线路',
  complete: '下载完成，正在打开系统安装器',
  ready: '下载完成，请安装更新',
  failed: '下载失败，请重试',
}
/** What the main button says meanwhile. */
const BUTTON: Partial<Record<DownloadStatus, string>> = {
  paused: '等待网络恢复',
  verifying: '校验中…',
  complete: '安装更新',
  ready: '安装更新',
  failed: '重新下载',
}

/**
 * Gives null without a sheet too, so callers need only one check.
 */
const part = <E extends HTMLElement>(selector: string) => sheet?.querySelector<E>(selector) ?? null

function setButton(action: string, disabled: boolean, text?: string) {
  const button = part<HTMLButtonElement>(`[data-action="${action}"]`)
  // Quite normal: a mandatory or a desktop release has no button for the background.
  if (!button) return
  button.disabled = disabled
  if (text) button.textContent = text
}

/** Shows how far the download is; the Android host calls it as well. */
export function onDownloadProgress(next: DownloadStatus, percent: number, _downloaded = 0, total = 0, message = '') {
  const progress = part('.progress')
  // Reports without an open sheet are dropped entirely, status included, as happens once a
  // download was moved to the background.
  if (!progress || !sheet?.isConnected) return
  // Set before `finished()` is asked below, which must judge the new status.
  status = next
  const desktop = Boolean(offered?.native)
  // Anything that isn't a number counts as 0 and the rest is held between 0 and 100: 140 gives
  // 100, -5 gives 0. A finished download is full whatever percentage was sent.
  const share = finished() ? 100 : Math.min(100, Math.max(0, Number(percent) || 0))
  const words = desktop && next === 'complete' ? '下载完成，正在安装并重启应用' : (WORDS[next] ?? '正在处理更新')
  const [label, figure] = progress.querySelectorAll('span')
  label!.textContent = message || words
  // Without a known total there is no figure, though the bar still follows the percentage.
  figure!.textContent = total > 0 || finished() ? `${Math.round(share)}%` : ''
  progress.querySelector<HTMLElement>('.bar')!.style.setProperty('--value', `${share}%`)
  progress.hidden = false
  // On the desktop only a failure frees the button, since the installation follows by itself. With
  // a package, a finished download frees it too, for opening the installer.
  setButton('install-update', desktop ? next !== 'failed' : next !== 'failed' && !finished(), BUTTON[next] ?? '下载中…')
  setButton('background-update', true)
}

const fail = (error: unknown, what: string) => {
  // For a desktop update the sheet keeps the general wording, and the reason appears in the toast
  // alone.
  onDownloadProgress('failed', 0, 0, 0, offered?.native ? '' : messageOf(error))
  toast(`${what}：${messageOf(error)}`)
}

// The buttons

function skip() {
  const { versionCode, versionName } = offered!
  // Only a version above the running one is remembered: with 118 running, 120 is stored, while 118
  // or less would change nothing.
  if (versionCode > currentVersionCode()) state.ui.skippedUpdateVersionCode = versionCode
  state.ui.updateCheckedAt = Date.now()
  saveState()
  // Forgets the release; the toast below can still name it because the version was read out
  // beforehand.
  close()
  toast(`已跳过 V${versionName}，发现后续版本仍会提示`)
}

/** Older hosts have fewer ways. */
function download(release: UpdateRelease, installNow: boolean, again = false) {
  // Without a host the empty object has none of the methods, so the chain ends in the error, which
  // the callers show.
  const host = android() ?? {}
  const { downloadUrl, versionName } = release
  // The calls that take the whole release come before those with a bare address. A retry falls
  // back to the plain download of the same kind when the host has no retry for it.
  if (again && host.retryUpdateRelease) host.retryUpdateRelease(JSON.stringify(release), installNow)
  else if (host.downloadUpdateRelease) host.downloadUpdateRelease(JSON.stringify(release), installNow)
  else if (again && host.retryUpdateApk) host.retryUpdateApk(downloadUrl, versionName, installNow)
  else if (host.downloadUpdateApk) host.downloadUpdateApk(downloadUrl, versionName, installNow)
  else if (host.downloadAndInstallApk) host.downloadAndInstallApk(downloadUrl, versionName)
  else throw new Error(`仅 Android 客户端支持应用内${installNow ? '安装' : '更新'}`)
}

function updateBehind() {
  onDownloadProgress('queued', 0)
  try {
    download(offered!.package!, false)
    // Closes only after the host has taken the call. If it throws, the sheet stays open to show
    // the failure and offer another try.
    close()
    toast('更新已转入后台下载')
  } catch (error) {
    fail(error, '无法启动后台更新')
  }
}

async function install() {
  const release = offered!
  // Whoever installs a version no longer skips it, so the mark is removed even if the download
  // fails afterwards.
  if (state.ui.skippedUpdateVersionCode === release.versionCode) {
    state.ui.skippedUpdateVersionCode = 0
    saveState()
  }
  if (release.native) return installNative(release.native)
  // Both are read before the next line sets the status to `queued`, which would hide that the last
  // try had failed.
  const [there, again] = [finished(), status === 'failed']
  if (!there) onDownloadProgress('queued', 0)
  // Comes after the progress call, which writes its own text on the button.
  setButton('install-update', true, there ? '正在打开安装器…' : '准备下载…')
  try {
    download(release.package!, true, again)
    toast(there ? '正在打开安装器' : '开始下载更新')
  } catch (error) {
    fail(error, '无法启动更新')
  }
}

async function installNative(update: DesktopUpdate) {
  let total = 0
  let received = 0
  onDownloadProgress('queued', 0)
  setButton('install-update', true, '准备下载…')
  // From here until `finally`, `showUpdateSheet` discards newcomers and `dropRelease` does
  // nothing.
  installing = true
  try {
    // Thrown inside the `try`, so an update that can't be installed takes the same way out as a
    // failed download and the flag is cleared.
    if (!update.downloadAndInstall) throw new Error('更新信息已过期，请重新检查更新')
    await update.downloadAndInstall(event => {
      // Chunks are added up against this total: two of 250 out of 1000 give 50%. Without a length
      // it stays 0, and so does the percentage, which avoids a division by zero.
      if (event.event === 'Started') total = event.data.contentLength ?? 0
      if (event.event === 'Progress') received += event.data.chunkLength
      if (event.event === 'Finished') return onDownloadProgress('complete', 100, received, total)
      onDownloadProgress('downloading', total ? Math.round((received / total) * 100) : 0, received, total)
    })
    toast('更新已安装，应用即将重启')
  } catch (error) {
    fail(error, '无法启动更新')
  } finally {
    // Cleared after success and failure alike; otherwise no later release could be shown.
    installing = false
  }
}

export const updateCommands: Command[] = [
  { on: '[data-action="skip-update"]', run: skip },
  { on: '[data-action="background-update"]', run: updateBehind },
  { on: '[data-action="install-update"]', run: install },
]
