import { yieldBackgroundWork } from '../../core/idle.ts'
import { runBackgroundPrefetch } from '../../core/prefetch.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import type { StudyItem } from '../../engine/types.ts'
import { currentBookCode, libraryStatus, wordContentVersion } from '../../learning/current-book.ts'
import { allWeakProgressEntries } from '../../learning/lists.ts'
import { processedStudyDay } from '../../learning/study-day.ts'
import { warmWordStudyDetails } from '../../learning/word-details.ts'
import { todayNewWords } from '../plan/allocation.ts'
import { hydrateProgressStudyItems, warmDueStudyItems } from './hydrate.ts'
import { warmWeakStudyItems } from './review-items.ts'

const loads = {
  review: () => warmDueStudyItems(),
  history: () => warmDueStudyItems(undefined, true),
  weak: warmWeakStudyItems,
}
const running = new Map<keyof typeof loads, Promise<StudyItem[]>>()
onAccountSwitch(() => running.clear())

/** Loads what a session of the mode asks about. Whoever wants the same meanwhile shares the load. */
export function startStudyWarmup(mode: keyof typeof loads): Promise<StudyItem[]> {
  const shared = running.get(mode)
  if (shared) return shared
  const mine = loads[mode]().finally(() => {
    if (running.get(mode) === mine) running.delete(mode)
  })
  running.set(mode, mine)
  return mine
}

const NEW_WORDS = 6
const REVIEWS = 12

/**
 * Fetches in a quiet moment what studying would begin with, so that it begins at once, also when the network has gone by then.
 * Call it when a page is shown from which studying begins.
 */
export function scheduleNextStudyPrefetch() {
  const owner = state.cloudProfile?.id
  if (!owner || libraryStatus !== 'ready') return
  const studied = Object.keys(state.progress).length
  runBackgroundPrefetch([owner, currentBookCode(), wordContentVersion, processedStudyDay(), studied].join(), async signal => {
    const goOn = async () => (await yieldBackgroundWork(owner)) && !signal.aborted
    if (await goOn()) await warmDueStudyItems(REVIEWS)
    if (await goOn()) await hydrateProgressStudyItems(allWeakProgressEntries().slice(0, REVIEWS))
    if (await goOn()) await warmWordStudyDetails(todayNewWords().slice(0, NEW_WORDS), { signal })
  })
}
