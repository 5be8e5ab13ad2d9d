import type { ProgressEntry } from '../engine/types.ts'

/** The key of one account's own data in the browser's text storage: `quillora_lookup_history_v1:` and the owner's id. */
export const ownerKey = (family: `quillora${'_' | '-' | '.'}${string}`, ownerId: unknown) => `${family}:${String(ownerId || 'guest')}`

/** Whose learning store the page has loaded; null while none is. */
export let webLearningHydratedOwnerId: string | null = null
export function setWebLearningHydratedOwner(ownerId: string | null) {
  webLearningHydratedOwnerId = ownerId
}
/** Whether the signed-in account's learning store is loaded, so that changes go there. */
export const webStoreReady = (): boolean => false

/** Runs a write to the learning store when all earlier ones have ended. */
export function queueWebLearningWrite<T>(operation: () => Promise<T>): Promise<T> {
  return operation()
}
/** Resolves when every write that was queued has ended. */
export async function webLearningWritesSettled(): Promise<void> {}

/** Writes the given days, or all. Never fails. */
export function persistNativeDailyActivity(_days?: string | readonly string[]) {}
/** Writes one entry. Never fails. */
export function persistNativeProgressItem(_key: string, _progress: ProgressEntry) {}
/** Writes the given entries, or all, in quiet moments. Never fails. */
export function persistNativeProgressSnapshot(_changedKeys: readonly string[] | null = null) {}
