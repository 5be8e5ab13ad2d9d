/*
 * Looks for a newer release and hands it to the update sheet, on request or by itself. An
 * automatic check goes through one timer to `check`, which may hold it back, and then to
 * checkForUpdates(false). A request from the page calls checkForUpdates directly, past the timer
 * and the pause. Both ways share the skipped version in state.ui, which keeps a release from being
 * offered again unasked.
 */
import { cloud } from '../cloud/cloud.ts'
import { checkUpdate, type UpdateRelease } from '../cloud/updates.ts'
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import {
  canCheckAppUpdates,
  currentVersionCode,
  currentVersionName,
  hasDesktopUpdater,
  isDebugBuild,
  isDesktopClient,
  readDesktopVersion,
} from '../core/host.ts'
import { toast } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { cancelBackgroundPrefetch } from '../core/prefetch.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { findDesktopUpdate } from './desktop-update.ts'
import { dropRelease, type Release, showUpdateSheet } from './update-sheet.ts'

/** Between two checks that nobody has asked for. */
const PAUSE_MS = 5 * 60_000
const STARTUP_MS = 700
/** The desktop host brings its updater late. */
const LATE_MS = [250, 500, 1000, 2000, 4000, 8000, 15_000, 15_000]

const fromPackage = (release: UpdateRelease): Release => ({
  versionCode: release.versionCode,
  versionName: release.versionName,
  title: release.title || '词屿体验更新',
  notes: release.notes ?? [],
  mandatory: release.mandatory === true,
  package: release,
})

/** Looks for a newer release of the application around this page. Only who asks is told that there is none. */
export async function checkForUpdates(interactive = true) {
  const say = (message: string) => interactive && toast(message)
  cancelBackgroundPrefetch()
  if (isDebugBuild()) return say('Debug 版不支持应用内更新，请安装正式版')
  if (isDesktopClient() && !hasDesktopUpdater()) return say('桌面更新服务尚未就绪，请重启应用后重试')
  if (!isDesktopClient() && !cloud.configured()) return say('更新服务尚未配置')
  say('正在检查更新...')
  try {
    const release = isDesktopClient() ? await findDesktopUpdate() : await checkUpdate().then(found => found && fromPackage(found))
    // Comes before the comparison, so a check that finds nothing new is noted too; one that throws
    // is not.
    noteCheck(release)
    // The desktop host compares versions itself.
    if (!release || (release.package && release.versionCode <= currentVersionCode())) {
      dropRelease()
      return say(`已是最新版本 ${currentVersionName()}`)
    }
    const skipped = release.versionCode === state.ui.skippedUpdateVersionCode && !release.mandatory
    // No sheet will take over a skipped desktop release, so its native handle is closed here.
    if (skipped && !interactive) await release.native?.close?.()
    else showUpdateSheet(release, interactive)
  } catch (error) {
    if (interactive) toast(`检查更新失败：${failureText(error, '请稍后重试')}`)
    else console.warn('自动更新检查失败', error)
  }
}

/** What was skipped and has been installed since counts no longer. */
function noteCheck(release: Release | null) {
  const { ui } = state
  ui.updateCheckedAt = Date.now()
  // A skipped 18_000_000 stays while the installed code is lower. Once 18_000_000 is installed and
  // nothing newer was found, it goes back to 0; no release counts as code 0.
  if ((release?.versionCode ?? 0) <= currentVersionCode() && ui.skippedUpdateVersionCode <= currentVersionCode())
    ui.skippedUpdateVersionCode = 0
  saveState()
}

// By itself

let timer: ReturnType<typeof setTimeout> | undefined
let running: Promise<unknown> | null = null
let startedAt = 0
let waited = 0

/** `force`: also when the last check was a moment ago. */
export function scheduleAutomaticUpdateCheck(delayMs = 0, force = false) {
  // A pending check keeps its time, so several calls in a row lead to one check; `force` replaces
  // it.
  if (timer !== undefined && !force) return
  clearTimeout(timer)
  timer = setTimeout(() => {
    timer = undefined
    check(force)
  }, delayMs)
}

function check(force: boolean) {
  if (isDesktopClient() && !hasDesktopUpdater()) {
    // The eight waits add up to 45.75 seconds. After them the index is past the end, and only
    // another call from outside looks for the updater again.
    const delay = LATE_MS[waited++]
    if (delay) scheduleAutomaticUpdateCheck(delay, true)
    return
  }
  if (!canCheckAppUpdates() || running || (!force && Date.now() - startedAt < PAUSE_MS)) return
  // Set before the answer is there, so a failed check also starts the pause.
  startedAt = Date.now()
  running = checkForUpdates(false).finally(() => {
    running = null
  })
}

/** At the start, and whenever somebody comes back. */
export function followUpdates() {
  void readDesktopVersion().then(known => known && state.route === 'me' && render())
  scheduleAutomaticUpdateCheck(STARTUP_MS)
  document.addEventListener('visibilitychange', () => document.hidden || scheduleAutomaticUpdateCheck())
  window.addEventListener('quillora:native-resume', () => scheduleAutomaticUpdateCheck())
}

/**
 * The arrow function keeps the pressed control from arriving as `interactive`.
 */
export const checkCommands: Command[] = [{ on: '[data-action="check-update"]', run: () => checkForUpdates() }]
