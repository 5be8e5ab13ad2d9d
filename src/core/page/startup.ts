import { cloud } from '../../cloud/cloud.ts'
import { android, isDebugBuild } from '../host.ts'
import { cover } from '../patch.ts'
import { isRoute, row } from '../routes.ts'
import { onAccountSwitch, signedInId } from '../state.ts'
import { highlightTab } from './bottom-nav.ts'

/** Milliseconds from the page's first script to each step of the start. */
export const startupMarks: Record<string, number> = {}
const epoch = performance.now()

export function markStartup(name: string) {
  const elapsed = Math.round((performance.now() - epoch) * 10) / 10
  startupMarks[name] = elapsed
  performance.mark(name)
  if (!android() || isDebugBuild()) console.debug(`[Quillora startup] ${name}=${elapsed}ms`)
  return elapsed
}

/** The time in which a stored first frame is on the screen while the account's learning records are being read. */
export interface Activation {
  ownerId: string
  pending: boolean
  /** Clicks so far: only the latest one goes on. */
  request: number
  /** The reader has picked a page; the start keeps it. */
  navigationChosen: boolean
  ready: Promise<boolean>
  complete(error?: unknown): void
}
let activation: Activation | null = null
onAccountSwitch(() => {
  activation?.complete(new Error('账号已切换'))
  activation = null
})

/** While it is, the record is incomplete and must not be saved. */
export const startupPending = () => activation?.pending ?? false
/** The reader has picked a page for the account that is signed in. */
export const startupNavigationChosen = () => Boolean(activation?.navigationChosen && activation.ownerId === signedInId())

export function beginStartupActivation(): Activation {
  let settle: (ready: boolean) => void = () => {}
  const mine: Activation = {
    ownerId: signedInId(),
    pending: true,
    request: 0,
    navigationChosen: false,
    ready: new Promise(resolve => {
      settle = resolve
    }),
    complete(error) {
      mine.pending = false
      settle(!error)
    },
  }
  activation = mine
  return mine
}

/** Shows that a control has heard its click, also while the page is drawn anew; the result ends that. */
export const markBusy = (control: Element) =>
  cover(() => {
    control.setAttribute('aria-busy', 'true')
    return () => control.removeAttribute('aria-busy')
  })

const ACTIONABLE = '[data-route], [data-action], button, [role="button"]'
const OPEN_AT_ONCE = ['home', 'books', 'stats', 'me']

/**
 * What a click does while the learning records are being read: null lets it go on. Otherwise its control is marked as busy and
 * the promise tells, when everything is there, whether the click still counts.
 */
export function waitForStartupClick(target: Element): Promise<boolean> | null {
  const control = target.closest<HTMLElement>(ACTIONABLE)
  if (!activation?.pending || !control) return null
  const held = activation
  const mine = ++held.request
  const { route, action } = control.dataset
  if (route && OPEN_AT_ONCE.includes(route)) {
    held.navigationChosen = true
    return null
  }
  if (action === 'logout') return null
  const identity = cloud.sessionIdentity()
  const done = markBusy(control)
  if (isRoute(route) && row(route).main) highlightTab(route)
  return held.ready
    .then(ready => ready && mine === held.request && held.ownerId === signedInId() && cloud.isSessionIdentityCurrent(identity))
    .finally(done)
}
