import type { StudyItem } from '../engine/types.ts'
import type { ProgressEntryRecord } from '../learning/progress.ts'

/** Makes the entries' content available, from the device or the backend. Fails when the backend can't be reached for what is missing. */
export async function hydrateProgressStudyItems(records: readonly ProgressEntryRecord[]): Promise<void> {}

/** The due items with their content, and enough others to make wrong options from. `history`: those of the backlog. */
export async function warmDueStudyItems(
  limit = Number.POSITIVE_INFINITY,
  history = false,
  prepared?: readonly ProgressEntryRecord[],
): Promise<StudyItem[]> {
  return []
}
