import { isAppleDevice } from './host.ts'
import { html } from './markup.ts'
import { render } from './page/render.ts'
import { state } from './state.ts'

/** What a browser says when it can install the application. The offer can be taken up once. */
export interface InstallOffer extends Event {
  prompt(): Promise<unknown>
  userChoice: Promise<{ outcome: 'accepted' | 'dismissed' }>
}

let offer: InstallOffer | null = null

/** The page asks when the learner wishes it, in place of the browser. */
export function followInstallOffers() {
  const hold = (next: InstallOffer | null) => {
    offer = next
    if (state.route === 'me') render()
  }
  window.addEventListener('beforeinstallprompt', event => {
    event.preventDefault()
    hold(event as InstallOffer)
  })
  window.addEventListener('appinstalled', () => hold(null))
}

/** The page has a window of its own, as an installed application. */
export const isInstalled = () =>
  matchMedia('(display-mode: standalone)').matches || (navigator as { standalone?: boolean }).standalone === true

/** Chromium offers it or has it in its menu, an iPhone has another way. Elsewhere a page can't be installed. */
export const isInstallable = () => 'onbeforeinstallprompt' in window || isAppleDevice()

/** Safari deletes what only the device has when its page wasn't opened for a week. The home screen's has a store of its own, which stays. */
export const weekMarkup = (what: string) =>
  isAppleDevice() &&
  !isInstalled() &&
  html`<p class="notice">${what}仅本机保存，词屿一周没有打开时会被浏览器删除。请点“分享”，再选“添加到主屏幕”，以后从主屏幕打开和保存。</p>`

export const canInstall = () => Boolean(offer) && !isInstalled()

export function takeInstallOffer() {
  const taken = canInstall() ? offer : null
  if (taken) offer = null
  return taken
}
