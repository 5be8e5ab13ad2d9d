import { type DayWork, workOn } from '../engine/day-work.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { within } from '../engine/schedule.ts'
import type { ItemIdentity, ProgressEntry, StudyDay } from '../engine/types.ts'
import { markFor } from './marks.ts'
import type { ProgressEntryRecord } from './progress.ts'
import { currentRecords, type ProgressRow } from './roster.ts'

/** A mark as known changes the entry, and is no work: what counts is how the item stood before. */
export function beforeMark(item: ItemIdentity, progress: ProgressEntry): ProgressEntry {
  const mark = markFor(item)
  const kept = mark?.isMasteredOverride ? mark.previousProgress : null
  return kept ? normalizeProgress(kept, Date.now(), false) : progress
}

export type DayItems = Record<DayWork, ProgressEntryRecord[]>

/** What a study day has brought, as far as the progress still tells: of all the learner's items, or of some. */
export function dayItems(day: StudyDay, rows: readonly ProgressRow[] = currentRecords(day)): DayItems {
  const onDay = within(day)
  const work = workOn(day)
  const found: DayItems = { begun: [], finished: [], reviewed: [], tried: [] }
  for (const row of rows) {
    const { identity, progress, started, worked } = row
    if (!onDay(started) && !onDay(worked) && !onDay(progress.day0FinishedAt)) continue
    const kind = work(beforeMark(identity, progress))
    if (kind) found[kind].push(row)
  }
  return found
}
