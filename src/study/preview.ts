import type { Route } from '../core/routes.ts'
import type { StudyItem } from '../engine/types.ts'

/** Opens an item's full detail without studying it. */
export function openQuickStudy(_item: StudyItem, _origin: Route = 'quick') {}

/** Back to where the newest preview was opened. */
export function leaveStudyPreview() {}
