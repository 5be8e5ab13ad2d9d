import { clone } from '../../engine/clone.ts'
import type { ProgressEntry } from '../../engine/types.ts'
import { yieldBackgroundWork } from '../idle.ts'
import { learningStoreOwnerId, onAccountSwitch, onLearningReset, state } from '../state.ts'
import { mergeSnapshot, type RuntimeSnapshot, saveDaily, saveProgress } from './learning-store.ts'

// The queue of writes to the learning store

let lastWrite: Promise<unknown> = Promise.resolve()

/** Runs the operation when every earlier one has ended, well or not. */
export function queueWebLearningWrite<T>(operation: () => Promise<T>): Promise<T> {
  const run = lastWrite.then(operation)
  lastWrite = run.catch(error => console.warn('Web learning store write failed', error))
  return run
}

/** Resolves when everything queued so far has been written or has failed. */
export const webLearningWritesSettled = (): Promise<unknown> => lastWrite

// Whose store is loaded

/** The account whose learning store the record has taken in; null before that. */
export let webLearningHydratedOwnerId: string | null = null
export function setWebLearningHydratedOwner(ownerId: string | null) {
  webLearningHydratedOwnerId = ownerId
}
onAccountSwitch(() => setWebLearningHydratedOwner(null))

/** The signed-in account's store is loaded: its learning data are kept there, row by row. */
export const webStoreReady = () => webLearningHydratedOwnerId !== null && webLearningHydratedOwnerId === learningStoreOwnerId()

/** The account's history has come from the backend since the record was loaded; it may not be stored yet. */
let historyHere = false
export function noteHistoryArrived() {
  historyHere = true
}
onAccountSwitch(() => {
  historyHere = false
})

/**
 * Everything that the account has learned is here. On a new device that takes one pull that succeeds: until then old words look new,
 * and what is learned, marked or set would replace what the backend has.
 */
export const progressIsWhole = () => webStoreReady() && (historyHere || Boolean(state.ui.lastFullSyncAt))

// Changes that are no answers: study time, targets, marks, merges. Nothing here fails towards the caller.

const PAGE = 200

/** Answers that the record holds already, and that wait to be stored. */
let waitingAnswers = 0
export function queueAnswerWrite(operation: () => Promise<unknown>): Promise<void> {
  waitingAnswers += 1
  return queueWebLearningWrite(async () => {
    try {
      await operation()
    } finally {
      waitingAnswers -= 1
    }
  })
}

/**
 * For what is stored as it is when its turn comes; the operation copies it at once. Answers go first: if the page ended between the two, a
 * day or an entry would count one that is lost.
 */
export async function queueBehindAnswers(operation: () => Promise<unknown>): Promise<void> {
  const write = async () => {
    if (waitingAnswers > 0) return false
    await operation()
    return true
  }
  while (!(await queueWebLearningWrite(write)));
}

/**
 * Stores a day. Until its turn comes this page may take in what another one has counted, which an older copy would remove again. After an
 * account switch it is as the account has left it.
 */
export function storeDay(owner: string, day: string): Promise<void> {
  const left = state.activity[day]
  return queueBehindAnswers(async () => {
    const record = learningStoreOwnerId() === owner ? state.activity[day] : left
    if (record) await saveDaily(owner, day, clone(record))
  })
}

/** Stores the given days, or all of them. */
export function storeDays(days: string | readonly string[] = Object.keys(state.activity)) {
  if (!webStoreReady()) return
  const owner = learningStoreOwnerId()
  for (const day of new Set([days].flat())) {
    if (Object.hasOwn(state.activity, day)) storeDay(owner, day).catch(() => {})
  }
}

/** Entries that are on their way to the store: until then the saved copy of the record holds them. */
export const unstoredProgress = new Map<string, ProgressEntry>()
onLearningReset(() => unstoredProgress.clear())

/** Save the state afterwards. `runtime`: what changes with the entry, and is stored with it or not at all. */
export function storeProgressEntry(key: string, progress: ProgressEntry | null | undefined, runtime?: RuntimeSnapshot) {
  if (!webStoreReady() || !progress) return
  const owner = learningStoreOwnerId()
  const entry = clone(progress)
  unstoredProgress.set(key, entry)
  const stored = () => {
    if (unstoredProgress.get(key) === entry) unstoredProgress.delete(key)
  }
  const write = () =>
    runtime
      ? mergeSnapshot(owner, { progress: { [key]: entry }, runtime, updatedAt: runtime.stateSavedAt })
      : saveProgress(owner, key, entry)
  queueWebLearningWrite(write).then(stored, () => {})
}

/**
 * Stores the given entries, or all of them, in quiet moments; each as it is when its turn comes.
 * True when all are stored: what was pulled from the backend counts as received only then.
 */
export async function storeProgressWhenIdle(changedKeys: readonly string[] | null = null): Promise<boolean> {
  if (!webStoreReady()) return false
  const owner = learningStoreOwnerId()
  const keys = [...new Set(changedKeys ?? Object.keys(state.progress))]
  try {
    for (let from = 0; from < keys.length; from += PAGE) {
      if (!(await yieldBackgroundWork(owner))) return false
      await queueBehindAnswers(async () => {
        if (learningStoreOwnerId() !== owner) throw new Error('账号已切换')
        const page = keys.slice(from, from + PAGE).filter(key => Object.hasOwn(state.progress, key))
        await mergeSnapshot(owner, { progress: clone(Object.fromEntries(page.map(key => [key, state.progress[key]]))) })
      })
    }
    return true
  } catch (error) {
    console.warn('Progress cache refresh deferred', error)
    return false
  }
}

// The browser's text storage

/** The key of one account's own data: `quillora_lookup_history_v1:` and the owner's id. A deleted account's keys are found by it. */
export const ownerKey = (family: `quillora${'_' | '-' | '.'}${string}`, ownerId: unknown) => `${family}:${String(ownerId || 'guest')}`

/** Removes every key of the owner. */
export function removeOwnerKeys(storage: Storage, ownerId: string) {
  // A browser may number the keys anew whenever one is removed.
  for (const key of Object.keys(storage)) {
    if (key.startsWith('quillora') && key.includes(ownerId)) storage.removeItem(key)
  }
}
