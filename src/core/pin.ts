import { cloud } from '../cloud/cloud.ts'
import type { SessionIdentity } from '../cloud/session.ts'
import { signedInId, state } from './state.ts'

let visit = 0
export function leavePage() {
  visit += 1
}

/** Still the same account and session? For work that outlives the page. */
export function pinAccount() {
  const owner = state.cloudProfile?.id
  const session = cloud.sessionIdentity()
  return () => state.cloudProfile?.id === owner && cloud.isSessionIdentityCurrent(session)
}

/** The account that tools outside the page may act for; null for guests, and while session and profile don't agree. */
export function externalToolIdentity(): SessionIdentity | null {
  const identity = cloud.sessionIdentity()
  return cloud.session?.access_token && identity.userId && identity.userId === signedInId() ? identity : null
}

/** Also still this visit to the page? For work that draws. */
export function pinPage() {
  const account = pinAccount()
  const { route } = state
  const seen = visit
  return () => account() && state.route === route && visit === seen
}

/** Only the newest call of several is current. */
export function latest() {
  let token = 0
  return () => {
    const mine = ++token
    return () => mine === token
  }
}

/** Callers share one running load; a failure lets the next call try again. */
export function singleFlight<T>(load: () => Promise<T>) {
  let running: Promise<T> | null = null
  return () => {
    running ??= load().finally(() => {
      running = null
    })
    return running
  }
}

const FRESH_MS = 30_000

/**
 * A read that is left out when the last one was a moment ago, unless it is forced. Callers share one that is under way. `onReset` tells
 * when what was read no longer counts.
 */
export function sharedRead<Source>(read: (source: Source) => Promise<void>, onReset: (reset: () => void) => void) {
  let reading: Promise<void> | null = null
  let readAt = 0
  onReset(() => {
    reading = null
    readAt = 0
  })
  return async (source: Source, { force = false } = {}): Promise<void> => {
    if (reading) return reading
    if (!force && Math.abs(Date.now() - readAt) < FRESH_MS) return
    const mine = read(source)
    reading = mine
    try {
      await mine
      readAt = Date.now()
    } finally {
      if (reading === mine) reading = null
    }
  }
}
