/*
 * Works out the figures of the home page and stores them as one snapshot in the state. A direct
 * update counts everything at once; a background one goes through the progress in pages and yields
 * between them. Both take a token first, so a newer update or an account switch makes an older
 * background count give up without storing anything.
 */
import { yieldBackgroundWork } from '../../core/idle.ts'
import { markStartup } from '../../core/page/startup.ts'
import { latest } from '../../core/pin.ts'
import { onAccountSwitch, state } from '../../core/state.ts'
import { progressSummary, type StageCounts } from '../../learning/counts.ts'
import { currentBook } from '../../learning/current-book.ts'
import { allWeakProgressEntries } from '../../learning/lists.ts'
import { countingOnce, progressRecordsInSteps } from '../../learning/roster.ts'
import { processedStudyDay } from '../../learning/study-day.ts'
import { dailyReviewCount, startedToday } from './today.ts'

const request = latest()
onAccountSwitch(() => request())

const signedInId = () => state.cloudProfile?.id ?? null

/** Counts the home figures anew: at once, or in the `background`, where the learner never waits for it. */
export function updateHomeSnapshot(background = false) {
  // Taken on the direct path too, so that a slower background count cannot overwrite the fresher
  // figures.
  const current = request()
  if (background) countInBackground(current).catch(error => console.warn('Home snapshot refresh deferred', error))
  else {
    countingOnce(() => store(progressSummary(), allWeakProgressEntries().length))
    markStartup('home_snapshot_ready')
  }
}

type Totals = Pick<StageCounts, 'due' | 'learned' | 'mastered'>

function store({ due, learned, mastered }: Totals, weakCount: number) {
  state.homeSnapshot = {
    userId: signedInId() ?? state.cloudOwnerId,
    currentBookId: currentBook()?.id ?? null,
    todayNewCount: startedToday(),
    todayReviewedCount: dailyReviewCount(),
    pendingReviewCount: due,
    learnedCount: learned,
    masteredCount: mastered,
    weakCount,
    updatedAt: Date.now(),
  }
}

/**
 * 1,200 rows are counted as pages of 500, 500 and 200.
 */
const PAGE = 500

async function countInBackground(current: () => boolean) {
  const owner = signedInId()
  const day = processedStudyDay()
  // The study day must not change midway, or the totals would mix what was due on two days.
  const goOn = async () => (await yieldBackgroundWork(owner)) && current() && processedStudyDay() === day
  const rows = (await goOn()) && (await progressRecordsInSteps(goOn))
  if (!rows) return
  const totals: Totals = { due: 0, learned: 0, mastered: 0 }
  let weak = 0
  for (let from = 0; from < rows.length; from += PAGE) {
    if (!(await goOn())) return
    const page = rows.slice(from, from + PAGE)
    const counts = progressSummary(page)
    for (const name of ['due', 'learned', 'mastered'] as const) totals[name] += counts[name]
    weak += allWeakProgressEntries(page).length
  }
  // Asked once more after the last page, as store reads the account, the book and today's counts
  // at this moment.
  if (await goOn()) countingOnce(() => store(totals, weak), { asRead: true })
}
