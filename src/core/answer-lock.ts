/** One writer of learning data at a time. */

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
