import { android } from '../../core/host.ts'

/** Timers that also run while the phone's application is in the background, where it has such. Elsewhere the page's own. */

let timers = 0

/** Runs `work` after `ms` milliseconds, unless the result is called before. */
export function after(ms: number, work: () => void): () => void {
  const host = android()
  if (!host?.scheduleListeningTimer || !host.cancelListeningTimer) {
    const timer = setTimeout(work, ms)
    return () => clearTimeout(timer)
  }
  timers += 1
  const id = timers
  const over = new AbortController()
  const heard = (event: Event) => {
    if ((event as CustomEvent<number>).detail !== id) return
    over.abort()
    work()
  }
  addEventListener('quillora:listening-timer', heard, { signal: over.signal })
  host.scheduleListeningTimer(id, Math.max(0, Math.round(ms)))
  return () => {
    if (over.signal.aborted) return
    over.abort()
    host.cancelListeningTimer?.(id)
  }
}
