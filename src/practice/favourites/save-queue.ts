import { errorStatus, serverCode } from '../../cloud/errors.ts'
import { sameData } from '../../engine/clone.ts'

/** Sends the newest state of something that changes with every tap: one save at a time, and a lost one again under its own id. */

interface SaveQueueOptions<State> {
  /** What the next save is built on. */
  revision: number
  /** A save of an earlier visit whose answer never came. */
  attempt?: { state: State; revision: number; operationId: string }
  saveLocal(state: State, revision: number): Promise<unknown>
  save(state: State, revision: number, operationId: string): Promise<{ revision: number }>
  /** The account is still the same. */
  isCurrent(): boolean
  failed(error: unknown): void
}

export type SaveQueue<State> = ReturnType<typeof createSaveQueue<State>>

export const isConflict = (error: unknown) => errorStatus(error) === 409 || serverCode(error) === 'PRACTICE_CONFLICT'

export function createSaveQueue<State>({ revision: first, attempt: left, saveLocal, save, isCurrent, failed }: SaveQueueOptions<State>) {
  let revision = first
  let conflicted = false
  let told = false
  let waiting: State | null = null
  let trying = left ?? null
  /** The newest state is on the device. */
  let stored: Promise<unknown> = Promise.resolve()
  let running: Promise<void> | null = null

  async function drain() {
    while (isCurrent() && (trying || waiting)) {
      trying ??= { state: waiting!, revision, operationId: crypto.randomUUID() }
      if (trying.state === waiting) waiting = null
      // The device knows it before the service does.
      await stored
      if (!isCurrent()) break
      try {
        revision = (await save(trying.state, trying.revision, trying.operationId)).revision
        trying = null
        told = false
      } catch (error) {
        if (!isCurrent()) break
        if (isConflict(error)) {
          conflicted = true
          trying = waiting = null
        }
        if (!told) failed(error)
        told = true
        break
      }
    }
    running = null
  }

  /** Resolves when everything is sent, or can't be now; the device has it then. */
  async function flush() {
    if (!running && (trying || waiting) && isCurrent()) {
      // Not before it is known to run.
      running = Promise.resolve().then(drain)
    }
    await running
    await stored
  }

  return {
    enqueue(state: State) {
      if (conflicted || !isCurrent()) return
      stored = saveLocal(state, revision).catch(error => console.warn('A step of the practice was not stored', error))
      waiting = trying && sameData(trying.state, state) ? null : state
      void flush()
    },
    flush,
    revision: () => revision,
    conflicted: () => conflicted,
  }
}
