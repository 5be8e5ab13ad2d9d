import { cloud } from '../cloud/cloud.ts'
import { sessionChangedError } from '../cloud/errors.ts'
import type { WriteOptions } from '../cloud/rest.ts'
import { learningCommitInFlight, learningCommitSettled } from '../core/answer-lock.ts'
import { inTime } from '../core/failure.ts'
import { pinAccount } from '../core/pin.ts'
import { onAccountSwitch } from '../core/state.ts'

/** One pass over the outbox, for one account. When the page changes to another account, nothing of it counts any more. */
export interface SyncRun {
  ownerId: string
  /** Goes with every request of the run. */
  options: WriteOptions
  isCurrent(): boolean
  /** Fails when the run doesn't count any more. */
  assertCurrent(): void
  /** Waits for a step. Fails when the run doesn't count any more, or when the step takes too long. */
  after<T>(step: Promise<T>): Promise<T>
  /** Waits until no answer is being stored: one that is may still be taken back. What follows at once finds the record whole. */
  free(): Promise<void>
}

let switches = 0
onAccountSwitch(() => {
  switches += 1
})

export function beginRun(ownerId: string): SyncRun {
  const account = pinAccount()
  const begun = switches
  const isCurrent = () => switches === begun && account()
  const sessionIdentity = cloud.sessionIdentity()
  const run: SyncRun = {
    ownerId,
    options: { sessionIdentity, syncScope: cloud.beginLearningSync(sessionIdentity) },
    isCurrent,
    assertCurrent() {
      if (!isCurrent()) throw sessionChangedError()
    },
    async after(step) {
      const result = await inTime(() => step)
      run.assertCurrent()
      return result
    },
    async free() {
      while (learningCommitInFlight()) await run.after(learningCommitSettled())
    },
  }
  return run
}

/** Between the steps of long work: lets the learner's taps through when the last pause is some milliseconds ago. */
export function breather() {
  let last = performance.now()
  return async () => {
    if (performance.now() - last < 8) return
    await new Promise(resolve => setTimeout(resolve))
    last = performance.now()
  }
}
