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

/** An iPhone or iPad: it never makes an offer, and the way is another one. */
export const installsByShare = () => 'standalone' in navigator

export const canInstall = () => Boolean(offer) && !isInstalled()

export function takeInstallOffer() {
  const taken = canInstall() ? offer : null
  if (taken) offer = null
  return taken
}
