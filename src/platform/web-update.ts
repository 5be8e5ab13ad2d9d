import type { Command } from '../core/commands.ts'
import { android, isDesktopClient } from '../core/host.ts'
import { html } from '../core/markup.ts'
import { openDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { closeButton, releaseHead } from './update-sheet.ts'
import { showWhenFree } from './when-free.ts'

/** The copy of the application that a browser keeps, and its next build. The hosts bring updates of their own. */

/** Who comes back to the page hears of a new build, at most this often. */
const PAUSE_MS = 5 * 60_000

let registration: ServiceWorkerRegistration | undefined
/** The build that the learner was told of. */
let announced: ServiceWorker | null = null
let sheet: HTMLElement | undefined
let lookedAt = 0

/** Call it when the page has all that it needs: on a first visit the whole application now comes onto the device. */
export async function keepOffline() {
  if (import.meta.hot || !/^https?:$/.test(location.protocol) || android() || isDesktopClient()) return
  window.addEventListener('online', keepAfterGap)
  try {
    registration = await navigator.serviceWorker.register('service-worker.js', { scope: './', updateViaCache: 'none' })
    announce(registration.waiting)
    follow()
    registration.addEventListener('updatefound', follow)
    document.addEventListener('visibilitychange', lookForUpdate)
    lookForUpdate()
  } catch (error) {
    console.warn('The application needs a network to open', error)
  }
}

/** On a first visit the line may have broken before the copy was whole. */
function keepAfterGap() {
  if (!registration?.installing && !registration?.active) void keepOffline()
}

function lookForUpdate() {
  if (document.hidden || Date.now() - lookedAt < PAUSE_MS) return
  lookedAt = Date.now()
  registration?.update().catch(error => console.warn('Nobody tells of a new build', error))
}

function follow() {
  const installing = registration?.installing
  installing?.addEventListener('statechange', () => {
    if (installing.state === 'installed') announce(installing)
  })
}

/** A page that came without a worker is of the newest build already. */
function announce(waiting: ServiceWorker | null) {
  if (!waiting || waiting === announced || !navigator.serviceWorker.controller) return
  announced = waiting
  // An open sheet leads to the newest build as well.
  if (!sheet?.isConnected) showWhenFree(showPwaUpdateSheet)
}

export function showPwaUpdateSheet() {
  const title = '新版本已准备好'
  sheet = openDialog(
    title,
    html`${closeButton()}
    <div class="release">
      ${releaseHead(title, '刷新后立即使用')}
      <p class="note">学习数据已安全保存，可以现在更新。</p>
      <div class="actions">
        <button class="button secondary" type="button" data-action="modal-close">稍后</button>
        <button class="button primary" type="button" data-action="activate-pwa-update">立即刷新</button>
      </div>
    </div>`,
    { plain: true },
  )
}

/** Lets the next build take over, and loads this page anew; other pages go on with what they have. False when there is none. */
export async function activateUpdate(): Promise<boolean> {
  const waiting = registration?.waiting
  if (waiting) {
    navigator.serviceWorker.addEventListener('controllerchange', () => location.reload(), { once: true })
    waiting.postMessage({ type: 'SKIP_WAITING' })
    return true
  }
  // Another page has let it take over.
  if (announced?.state !== 'activated') return false
  location.reload()
  return true
}

async function refresh(control: HTMLElement) {
  const button = control as HTMLButtonElement
  button.disabled = true
  button.textContent = '正在刷新…'
  if (await activateUpdate()) return
  button.disabled = false
  button.textContent = '立即刷新'
  toast('更新暂不可用，请稍后重试')
}

export const webUpdateCommands: Command[] = [{ on: '[data-action="activate-pwa-update"]', run: refresh }]
