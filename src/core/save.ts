import type { StudyItem } from '../engine/types.ts'
import type { RuntimeSnapshot } from './learning-store.ts'

/** Saves the record; call it after every change. It never fails and never waits. */
export function saveState() {}
/** A copy of the record without what the learning store keeps in rows of its own. With `reuseContentPool` the session's list of items is shared. */
export function durableRuntimeStateSnapshot(_reuseContentPool = false): RuntimeSnapshot {
  return {}
}
/** Writes the small copy from which the page starts before the learning store is loaded. */
export function storeWebRuntimeCache() {}
/** The rich fields that saved copies leave out. */
export function completeStudyContentFields(_item: Partial<StudyItem>): Partial<StudyItem> {
  return {}
}
/** Sends what is pending after a pause; a new call replaces the last one. */
export function scheduleCloudSync(_delay = 2000) {}
export function cancelScheduledCloudSync() {}
export const hasPendingCloudChanges = (): boolean => false
