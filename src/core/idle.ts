import { isGuestMode } from './routes.ts'
import { onAccountSwitch, signedInId, state } from './state.ts'

// One writer of learning data at a time

let held: symbol | null = null
let waiting: (() => void)[] = []

/** Whether an answer is being committed, or the learning history rebuilt. */
export const learningCommitInFlight = () => held !== null

/** Takes the lock at once, or not at all. The result gives it back. */
export function takeLearningCommit(): (() => void) | null {
  if (held) return null
  const mine = Symbol()
  held = mine
  return () => {
    if (held !== mine) return
    held = null
    const woken = waiting
    waiting = []
    for (const wake of woken) wake()
  }
}

/** Resolves when nothing is being committed. */
export async function learningCommitSettled(): Promise<void> {
  while (held) await new Promise<void>(resolve => waiting.push(resolve))
}

/** Waits for the lock and takes it. */
export async function claimLearningCommit(): Promise<() => void> {
  for (;;) {
    const release = takeLearningCommit()
    if (release) return release
    await learningCommitSettled()
  }
}

// Quiet moments

const QUIET_MS = 96
const CHECK_MS = 64

let interactionAt = 0
/** Call it for every press, key and scroll anywhere in the page. */
export function noteInteraction() {
  interactionAt = Date.now()
}

const pause = (ms: number) => new Promise<void>(resolve => setTimeout(resolve, ms))
const busy = () => learningCommitInFlight() || Date.now() - interactionAt < QUIET_MS
const idlePeriod = () =>
  typeof requestIdleCallback === 'function'
    ? new Promise<void>(resolve => requestIdleCallback(() => resolve(), { timeout: 1000 }))
    : pause(24)

/** Waits until the learner rests: true then, false as soon as another account is signed in. Background work asks before every step. */
export async function yieldBackgroundWork(ownerId: unknown): Promise<boolean> {
  const owner = String(ownerId ?? '')
  const current = () => signedInId() === owner
  while (current()) {
    if (busy() || document.hidden) {
      await pause(CHECK_MS)
      continue
    }
    await idlePeriod()
    if (!busy()) return current()
  }
  return false
}

/** Resolves when what was drawn before the call is on the screen. A hidden page draws nothing and is not waited for. */
export function yieldStudyFeedbackFrame(): Promise<void> {
  return new Promise(resolve => {
    const late = setTimeout(resolve, document.hidden ? 0 : 250)
    requestAnimationFrame(() => {
      // The frame is drawn after its callbacks; a message comes first thing after that.
      const { port1, port2 } = new MessageChannel()
      port1.onmessage = () => {
        port1.close()
        clearTimeout(late)
        resolve()
      }
      port2.postMessage(null)
    })
  })
}

// The one prefetch

interface Prefetch {
  key: string
  timer: ReturnType<typeof setTimeout>
  abort: AbortController
}
let prefetch: Prefetch | null = null
let completedKey = ''

export function cancelBackgroundPrefetch() {
  if (!prefetch) return
  clearTimeout(prefetch.timer)
  prefetch.abort.abort()
  prefetch = null
}
onAccountSwitch(cancelBackgroundPrefetch)

/** Runs the operation 1.2 s from now in place of any other prefetch; the key that was completed last isn't fetched again. */
export function runBackgroundPrefetch(key: string, operation: (signal: AbortSignal) => Promise<unknown>) {
  if (!state.cloudProfile || isGuestMode() || prefetch?.key === key || completedKey === key) return
  cancelBackgroundPrefetch()
  const abort = new AbortController()
  const mine: Prefetch = { key, abort, timer: setTimeout(run, 1200) }
  prefetch = mine

  async function run() {
    try {
      await operation(abort.signal)
      if (!abort.signal.aborted) completedKey = key
    } catch (error) {
      if (!abort.signal.aborted) console.warn('Background prefetch failed', error)
    } finally {
      if (prefetch === mine) prefetch = null
    }
  }
}
