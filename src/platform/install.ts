/*
 * Offers the ways to get the application: an Android package, a Windows package, the site in a
 * browser, or the browser's own installation. The sheet opens at once with its package buttons
 * disabled; then the releases are fetched, kept in `found`, and the buttons with a release
 * enabled. A click takes its release from `found` and passes the address to the first that can use
 * it: the Android host, the desktop host, or else a new browser tab. A download that can't be
 * started ends in a toast.
 */
import { QUILLORA_SUPABASE } from '../cloud/configuration.ts'
import { getReleaseDownload, type ReleaseDownload } from '../cloud/updates.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { android, desktop, isAndroidClient, isAppleDevice } from '../core/host.ts'
import { canInstall, isInstalled, takeInstallOffer } from '../core/install-offer.ts'
import { html } from '../core/markup.ts'
import { closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { change } from '../engine/change.ts'

type Platform = 'android' | 'windows'
const PLATFORMS: Record<Platform, [kind: string, title: string, what: string]> = {
  android: ['APK', '安卓 APK', '下载安卓安装包'],
  windows: ['EXE', '电脑 EXE', '下载 Windows 安装包'],
}

/** Where the application runs in a browser. */
const pwaSiteUrl = () => QUILLORA_SUPABASE.pwaUrl?.trim() || new URL('./', document.baseURI).href

// The sheet

const found: Partial<Record<Platform, ReleaseDownload | null>> = {}

const packageMarkup = (platform: Platform) => {
  const [kind, title, what] = PLATFORMS[platform]
  return html`<button class="row" type="button" data-action="download-install-artifact" data-install-platform="${platform}" disabled>
    <span class="kind">${kind}</span><span class="label">${title}<small>${what}</small></span><span class="value">读取中…</span></button>`
}

export async function showInstallOptions() {
  const root = openDialog(
    '安装方式',
    html`<div class="installs">
      ${packageMarkup('android')}
      <button class="row" type="button" data-action="open-pwa-site">
        <span class="kind">WEB</span><span class="label">网页版<small>${pwaSiteUrl()}</small></span><span class="value">打开</span></button>
      ${packageMarkup('windows')}
    </div>
    <p class="note" role="status">正在读取最新安装包地址…</p>`,
  )
  const current = pinDialog(root)
  const names = Object.keys(PLATFORMS) as Platform[]
  // Each failure becomes null on its own, so one missing package doesn't keep the other from being
  // offered. The results stand in the order of `names`, which the index below relies on.
  const releases = await Promise.all(names.map(name => getReleaseDownload(name).catch(() => null)))
  // Asked after the wait, since the sheet may be gone by then; `found` then keeps what it had
  // before.
  if (!current()) return
  names.forEach((name, i) => {
    const release = releases[i]
    found[name] = release
    const button = root.querySelector<HTMLButtonElement>(`[data-install-platform="${name}"]`)!
    button.disabled = !release
    const version = release?.versionName && `V${release.versionName}`
    // A release with the version name 1.2.0 shows V1.2.0, one without a name shows 下载, and no
    // release at all shows 暂不可用.
    button.querySelector('.value')!.textContent = release ? version || '下载' : '暂不可用'
  })
  const any = releases.some(Boolean)
  root.querySelector('.note')!.textContent = any ? '选择一种方式安装或打开词屿。' : '安装包暂时不可用，请稍后重试。'
}

// What is chosen

const reason = (error: unknown) => failureText(error, '请稍后重试')

function openOutside(address: string) {
  const link = document.createElement('a')
  // The link works without ever being put into the document, and `noopener` keeps the opened page
  // from reaching this one.
  change(link, { href: address, target: '_blank', rel: 'noopener' })
  link.click()
}

async function download(control: HTMLElement) {
  const button = control as HTMLButtonElement
  const platform = button.dataset.installPlatform as Platform
  const release = found[platform]
  if (!release) return
  // Disabled until the start is settled, so a second click can't ask for the same package
  // meanwhile. `finally` enables it again after success and failure alike.
  button.disabled = true
  try {
    await start(platform, release.downloadUrl, release.versionName || 'new')
    closeDialog(button)
  } catch (error) {
    toast(`${isAndroidClient() ? '无法开始下载' : '无法打开下载地址'}：${reason(error)}`)
  } finally {
    button.disabled = false
  }
}

async function start(platform: Platform, url: string, version: string) {
  const [phone, computer] = [android(), desktop()]
  if (phone?.downloadInstallArtifact) return phone.downloadInstallArtifact(url, version, platform)
  if (!computer?.invoke) return openOutside(url)
  // Listening comes before the request: a short download could otherwise end before anyone hears
  // of it.
  await followDownloads()
  try {
    const saved = await computer.invoke<{ filename?: string } | null>('download_install_artifact', { url, platform, version })
    toast(`已开始下载 ${saved?.filename || '安装包'}，完成后保存在「下载」文件夹`)
  } catch (error) {
    // Only a host that doesn't know the command gets the address to open instead. Any other
    // failure goes on to `download`, which shows it.
    if (!isUnknownCommand(error)) throw error
    await computer.invoke('open_install_url', { url })
  }
}

/** An older host opens the address in a browser. */
const isUnknownCommand = (error: unknown) =>
  /unknown command|command.*not found|not found.*download_install_artifact|^not found$/i.test(String((error as Error)?.message ?? error))

interface Download {
  status: string
  filename?: string
  message?: string
}
/**
 * Shared by all downloads, so the listener is registered once and each end gives one toast, not
 * one for every download started so far.
 */
let following: Promise<unknown> | undefined

/** The desktop host tells later how its downloads ended. */
function followDownloads() {
  following ??= desktop()
    ?.listen?.<Download>('quillora://install-download', ({ payload: { status, filename, message } }) => {
      if (status === 'completed') toast(`已保存到「下载」文件夹：${filename}`)
      if (status === 'failed') toast(`下载失败：${reason(message)}`)
    })
    .catch(() => {
      // Forgotten after a failure, so the next download tries to listen again; the present one
      // goes on without being told how it ended.
      following = undefined
    })
  return following
}

export async function openPwaSite() {
  const url = pwaSiteUrl()
  try {
    const computer = desktop()
    if (computer?.invoke) await computer.invoke('open_install_url', { url })
    else openOutside(url)
  } catch (error) {
    toast(`无法打开网页版：${reason(error)}`)
  }
}

// As an application of the browser

async function install() {
  if (isInstalled()) return toast('词屿已经安装')
  const offer = takeInstallOffer()
  // Without an offer from the browser nothing can be prompted, so the toast tells the way by hand,
  // which differs on Apple devices.
  if (!offer) return toast(isAppleDevice() ? '请点“分享”，再选“添加到主屏幕”' : '请从浏览器菜单选择“安装词屿”')
  await offer.prompt()
  const { outcome } = await offer.userChoice
  toast(outcome === 'accepted' ? '正在安装词屿' : '已取消安装')
  if (!canInstall()) render()
}

export const installCommands: Command[] = [
  { on: '[data-action="install-device"]', run: showInstallOptions },
  { on: '[data-action="download-install-artifact"]', run: download },
  { on: '[data-action="open-pwa-site"]', run: openPwaSite },
  { on: '[data-action="install-pwa"]', run: install },
]
