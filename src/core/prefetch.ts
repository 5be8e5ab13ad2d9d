/*
 * Keeps one delayed background fetch at a time: a newer key or an account switch clears its timer
 * and aborts its signal.
 */
import { isGuestMode } from './routes.ts'
import { onAccountSwitch, state } from './state.ts'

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
      // An operation that ignores the signal can still resolve after a cancel, and its key must
      // not count as completed then.
      if (!abort.signal.aborted) completedKey = key
    } catch (error) {
      if (!abort.signal.aborted) console.warn('Background prefetch failed', error)
    } finally {
      // A cancelled run may end after its successor took the slot, which it must leave alone.
      if (prefetch === mine) prefetch = null
    }
  }
}
