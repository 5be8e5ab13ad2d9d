import { state } from '../../core/state.ts'
import type { ProgressEntry, StudyItem } from '../../engine/types.ts'
import { weakestFirst } from '../../engine/weakness.ts'
import { currentStudyContentByIdentity, studyItemsForProgressEntries } from '../../learning/item-content.ts'
import { allDueProgressEntries, allWeakProgressEntries, historicalDueProgressEntries } from '../../learning/lists.ts'
import { processedStudyDay } from '../../learning/study-day.ts'
import { warmCandidates } from './candidates.ts'
import { hydrateProgressStudyItems } from './hydrate.ts'

/** Today's review, as far as its content is at hand. */
export const globalDueStudyItems = (limit?: number): StudyItem[] => studyItemsForProgressEntries(allDueProgressEntries(), limit)
/** The backlog of reviews, as far as its content is at hand. */
export const historicalDueStudyItems = (limit?: number): StudyItem[] => studyItemsForProgressEntries(historicalDueProgressEntries(), limit)

interface WeakWord {
  word: StudyItem
  progress: ProgressEntry
}

/** The weak items whose content is at hand: due ones first, then by how much they need attention. */
export function weakWords(): WeakWord[] {
  const rows = allWeakProgressEntries().flatMap(({ identity, progress }) => {
    const word = currentStudyContentByIdentity(identity, progress)
    return word ? { word, progress } : []
  })
  return weakestFirst(rows, Date.now(), processedStudyDay())
}

/** The weak items with their content, and enough others to make wrong options from; none when another account signs in meanwhile. */
export async function warmWeakStudyItems(): Promise<StudyItem[]> {
  const owner = state.cloudProfile?.id
  await hydrateProgressStudyItems(allWeakProgressEntries())
  await warmCandidates(weakWords().map(({ word }) => word))
  return state.cloudProfile?.id === owner ? weakWords().map(({ word }) => word) : []
}
