import { learningCommitInFlight } from './answer-lock.ts'
import { signedInId } from './state.ts'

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
