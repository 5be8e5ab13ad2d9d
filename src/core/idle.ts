/** Whether an answer (or a rebuild of the history) is being written: nothing else may touch learning data meanwhile. */
export function learningCommitInFlight(): boolean {
  return false
}
/** Takes the lock at once, or not at all. The result gives it back. */
export function takeLearningCommit(): (() => void) | null {
  return () => {}
}
/** Waits until the lock is free and takes it. */
export async function claimLearningCommit(): Promise<() => void> {
  return () => {}
}
/** Waits until nothing is being written. */
export async function learningCommitSettled(): Promise<void> {}
/** Call it for every press, key and scroll of the page. */
export function noteInteraction() {}
/** True in a quiet moment of the same account, false when the account changed. */
export async function yieldBackgroundWork(_ownerId: unknown): Promise<boolean> {
  return true
}
/** Resolves when what was drawn has reached the screen; also on a hidden page. */
export async function yieldStudyFeedbackFrame(): Promise<void> {}
/** The page's one prefetch: starts 1.2 s later, replaces another one, and runs once for each key. */
export function runBackgroundPrefetch(_key: string, _operation: (signal: AbortSignal) => Promise<unknown>) {}
export function cancelBackgroundPrefetch() {}
/** The prefetch that is scheduled or running; `running` is null while it is only scheduled. */
export function backgroundPrefetch(): { key: string; running: Promise<unknown> | null } | null {
  return null
}
