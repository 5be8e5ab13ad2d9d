import { change } from '../../engine/change.ts'
import { reopenStudyPreviews, studyPreviewReturnStack } from '../borrowed.ts'
import { android } from '../host.ts'
import { pinPage } from '../pin.ts'
import { isGuestMode, isRoute, type Route, roleCanOpenRoute, row } from '../routes.ts'
import { type RouteContext, signedInId, state } from '../state.ts'
import { dialogOpen, openLayers } from './dialogs.ts'
import { handleNavigationBack, navigateTo } from './navigate.ts'

/*
 * Browsers tell a page of a step back only when it has happened. So while the application has somewhere to go back to
 * inside itself, an entry of its own, the guard, lies above the page's entry in the browser's history. The browser's step back
 * takes the guard away; the page then goes back itself and lays a new one. Each guard remembers the way that led to its page,
 * for the browser's step forward. The phone's application has no such history: it asks the page.
 */

const ROOT = 'quillora-root-v1'
const GUARD = 'quillora-guard-v1'
/** Nobody waits longer for a step of the browser's history. */
const MOVE_TIMEOUT_MS = 500

interface Snapshot {
  route: Route
  routeStack: Route[]
  routeParents: Partial<Record<Route, Route>>
  routeContexts: (RouteContext | null)[]
  studentId: string | null
  commonAppendixId: string | null
  ownerId: string
  accessMode: 'auth' | 'guest'
  /** How many sheets lie above the page: each is a step of its own. */
  sheets: number
  previewFrames: number[]
}
/** What the page writes into an entry of the browser's history, beside the keys of others. */
interface Entry {
  quilloraNavigation?: string
  quilloraRouteSnapshot?: Snapshot
  quilloraBackIndex?: number
}

let active: Entry = {}
let handlingPop = false
let leaving = false
/** When the step back that takes a guard away was asked for; 0 when none is on its way. */
let collapsingSince = 0
let move: 'push' | 'collapse' | null = null
/** Whether a step back that was asked for while a guard was being taken away is still to be made; null without one. */
let waitingBack: (() => boolean) | null = null

const entry = (value: unknown = history.state): Entry => (typeof value === 'object' && value ? value : {})
const depth = (value: Entry) => Number(value.quilloraBackIndex) || 0

/** Was the last move a new step, or a return that takes the step before it out of the history? */
export function noteMove(kind: 'push' | 'collapse') {
  if (!handlingPop) move = kind
}

export function browserNavigationSnapshot(): Snapshot {
  const { routeStack, routeParents, routeContexts, studentId, commonAppendixId } = state.ui
  return structuredClone({
    route: state.route,
    routeStack,
    routeParents,
    routeContexts,
    studentId,
    commonAppendixId,
    ownerId: signedInId(),
    accessMode: isGuestMode() ? 'guest' : 'auth',
    sheets: openLayers(),
    previewFrames: studyPreviewReturnStack.map(frame => frame.id),
  })
}

/** Call it whenever a page or a sheet has opened or closed. */
export function armBrowserBackGuard() {
  if (handlingPop || collapsingSince || leaving || android()) return
  const { quilloraNavigation, quilloraRouteSnapshot: previous } = entry()
  const guarded = quilloraNavigation === GUARD
  if (!dialogOpen() && state.route === 'home') {
    if (guarded) collapse()
    else move = null
    return
  }
  const next = browserNavigationSnapshot()
  if (!guarded || !previous) return write(next, !guarded)
  const previews = next.previewFrames.length - (previous.previewFrames?.length ?? 0)
  const sheets = next.sheets - (previous.sheets || 0)
  const moved = previous.route !== next.route || previews !== 0
  if (move === 'collapse' && moved) return collapse()
  if (sheets < 0 && previews <= 0) return collapse()
  const push = moved || sheets > 0
  if (push || JSON.stringify(next) !== JSON.stringify(previous)) write(next, push)
  else move = null
}

/** Browsers refuse a page that writes its history too often; it then goes on without. */
function write(snapshot: Snapshot, push: boolean) {
  move = null
  const current = entry()
  const written = {
    ...current,
    quilloraNavigation: GUARD,
    quilloraRouteSnapshot: snapshot,
    quilloraBackIndex: depth(current) + (push ? 1 : 0),
  }
  try {
    if (!current.quilloraNavigation) history.replaceState({ ...current, quilloraNavigation: ROOT }, '')
    if (push) history.pushState(written, '')
    else history.replaceState(written, '')
    active = written
  } catch (error) {
    console.warn('Browser back integration unavailable', error)
  }
}

/** Takes the top guard away. When that has happened, however late, the guard is looked at again: a second step could leave the page. */
function collapse() {
  collapsingSince = performance.now()
  history.back()
}

/** While a guard is being taken away, a step back waits for that, unless the reader goes on elsewhere. True when it does. */
export function deferBack() {
  const waits = collapsingSince > 0 && performance.now() - collapsingSince < MOVE_TIMEOUT_MS
  waitingBack = waits ? pinPage() : null
  return waits
}

/** Runs a move that the browser has made already; the guard is looked at when it is over. */
function follow<T>(work: () => T): T {
  handlingPop = true
  try {
    return work()
  } finally {
    handlingPop = false
    move = null
    queueMicrotask(armBrowserBackGuard)
  }
}

function arrive(arrived: Entry) {
  const departed = active
  active = arrived
  if (collapsingSince) {
    collapsingSince = 0
    const back = waitingBack
    waitingBack = null
    queueMicrotask(() => {
      armBrowserBackGuard()
      if (back?.() && !dialogOpen()) handleNavigationBack('ui')
    })
    return
  }
  if (leaving) return
  const guarded = arrived.quilloraNavigation === GUARD
  if (depth(departed) > depth(arrived)) {
    if (follow(() => handleNavigationBack('browser'))) {
      if (guarded) write(browserNavigationSnapshot(), false)
      return
    }
  }
  if (!guarded) {
    if (!follow(() => handleNavigationBack('browser'))) leave()
  } else if (!follow(() => restoreBrowserNavigationSnapshot(arrived.quilloraRouteSnapshot))) {
    // There is nothing to go forward to.
    collapse()
  }
}

/** Nothing to go back to: the browser may leave the page. */
function leave() {
  leaving = true
  history.back()
  setTimeout(() => {
    leaving = false
    armBrowserBackGuard()
  }, MOVE_TIMEOUT_MS)
}

/** Call it once at start. */
export function installBrowserBackGuard() {
  window.addEventListener('popstate', event => arrive(entry(event.state)))
  window.addEventListener('pageshow', () => {
    leaving = false
    active = entry()
    armBrowserBackGuard()
  })
  // The page itself knows where the reader was.
  history.scrollRestoration = 'manual'
  active = entry()
  armBrowserBackGuard()
}

/** Opens the page of an entry that the browser went forward to. False when this account may not see it any more. */
export function restoreBrowserNavigationSnapshot(snapshot: Snapshot | undefined): boolean {
  const { ownerId, accessMode } = browserNavigationSnapshot()
  if (!snapshot || !isRoute(snapshot.route) || snapshot.route === 'home') return false
  if (snapshot.ownerId !== ownerId || snapshot.accessMode !== accessMode) return false
  if (!roleCanOpenRoute(snapshot.route) || (isGuestMode() && !row(snapshot.route).guest)) return false
  const { route, routeStack, routeParents, routeContexts, studentId, previewFrames } = snapshot
  if (previewFrames.length > 0 && !reopenStudyPreviews(previewFrames)) return false
  const way = routeStack.map((step, i) => ({ step, context: routeContexts[i] ?? null })).filter(({ step }) => isRoute(step))
  change(state.ui, {
    routeStack: way.map(({ step }) => step),
    routeContexts: way.map(({ context }) => context),
    routeParents: Object.fromEntries(Object.entries(routeParents).filter(pair => pair.every(isRoute))),
    studentId,
  })
  navigateTo(route, { recordParent: false })
  return state.route === route
}
