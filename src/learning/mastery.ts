import type { ItemIdentity } from '../engine/types.ts'
import { markBucket, markFor } from './marks.ts'
import type { ProgressIdentity } from './progress.ts'

/** Marked as known by the learner: never due, never weak, never new. */
export const isManualMastered = (item: ItemIdentity): boolean => Boolean(markFor(item)?.isMasteredOverride)

export function isProgressManuallyMastered(identity: ProgressIdentity | null): boolean {
  if (!identity) return false
  const marks = markBucket(identity.type)
  return Object.hasOwn(marks, identity.id) && marks[identity.id].isMasteredOverride
}
