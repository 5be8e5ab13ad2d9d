/*
 * Gives callers one set of async storage functions and forwards each call to the store this device
 * uses.
 */
import { android } from '../host.ts'
import * as browser from './browser-store.ts'

export type { LearningSnapshot, RuntimeSnapshot, StoredLearning, WebLearningTransaction } from './browser-store.ts'
export { takeDay } from './browser-store.ts'

/** Every account's learning data on this device: in the phone's application its own store keeps them, elsewhere the browser. */

type Store = typeof browser
/**
 * Names of the browser store's functions that return a promise. A synchronous one doesn't fit the
 * async wrapper below.
 */
type Call = { [Name in keyof Store]: Store[Name] extends (...args: never[]) => Promise<unknown> ? Name : never }[keyof Store]

/**
 * Both methods must be there: a host that can load but not save leaves the data to the browser.
 */
const hostKeepsLearning = () => Boolean(android()?.loadLocalProgress && android()?.saveLocalProgress)

const inStore = <Name extends Call>(name: Name) =>
  (async (...args: never[]) => {
    // Decided again at each call. The Android module is imported only when the host keeps the
    // data.
    const store: Store = hostKeepsLearning() ? await import('./android-store.ts') : browser
    return (store[name] as (...args: never[]) => unknown)(...args)
  }) as Store[Name]

export const hydrate = inStore('hydrate')
export const readChanges = inStore('readChanges')
export const mergeSnapshot = inStore('mergeSnapshot')
export const replaceOwner = inStore('replaceOwner')
export const saveRuntime = inStore('saveRuntime')
export const saveProgress = inStore('saveProgress')
export const saveDaily = inStore('saveDaily')
export const repairProgress = inStore('repairProgress')
export const commitLearningAnswer = inStore('commitLearningAnswer')
export const markOutboxSynced = inStore('markOutboxSynced')
export const noteUnsent = inStore('noteUnsent')
export const clearOwner = inStore('clearOwner')
