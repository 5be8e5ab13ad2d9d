import type { ItemIdentity } from '../engine/types.ts'
import { markFor } from './marks.ts'

/** Marked as known by the learner: never due, never weak, never new. */
export const isManualMastered = (item: ItemIdentity): boolean => Boolean(markFor(item)?.isMasteredOverride)
