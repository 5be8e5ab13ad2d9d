import { unsentMark } from '../core/outbox.ts'
import { onLearningReset, state } from '../core/state.ts'
import { workedAt } from '../engine/day-work.ts'
import type { ScheduleRow } from '../engine/schedule.ts'
import type { ItemIdentityKey, ProgressEntry } from '../engine/types.ts'
import { holdProgressStill, type ProgressEntryRecord, progressIdentity, progressStateKey } from './progress.ts'

/** A record with what decides in which lists it can stand, so that a list costs little however long the map is. */
export interface ProgressRow extends ProgressEntryRecord, ScheduleRow {
  /** First studied; 0 when never. */
  started: number
  /** Last attempt or review. */
  worked: number
  due: number
  /** Has mistakes in its history. */
  slipped: boolean
  /** Kept under an older key: the map can hold the item a second time. */
  stray: boolean
}

/** Every entry that names an item, in the map's order. An entry that stays the same object keeps its row. */
let entries: ProgressRow[] = []
/** The same, each item once. */
let items: readonly ProgressRow[] = []
/** Every key names its item by type and id. */
let plain = false
let fixed = false
onLearningReset(() => {
  entries = []
  items = []
})

/** The progress map as a list, each item once: what every list and count is made from. */
export function progressRecords(): readonly ProgressRow[] {
  if (!fixed) for (const _ of reading());
  return items
}

/** Reads the map once for all that `work` counts; `work` changes no progress. */
export function countingOnce<Result>(work: () => Result): Result {
  if (fixed) return work()
  progressRecords()
  fixed = true
  holdProgressStill(true, plain)
  try {
    return work()
  } finally {
    fixed = false
    holdProgressStill(false)
  }
}

/** Reads the map in small steps, until `pause` says to stop: the next count finds most of it read. */
export async function progressRecordsInSteps(pause: () => Promise<boolean>): Promise<void> {
  for (const _ of reading()) if (!(await pause())) return
}

function rowOf(key: string, progress: ProgressEntry): ProgressRow | null {
  const identity = progressIdentity(key, progress)
  if (!identity) return null
  const { firstStudied, nextDue, wrongCount, weaknessScore } = progress
  return {
    key,
    progress,
    identity,
    started: firstStudied ?? 0,
    worked: workedAt(progress),
    due: nextDue ?? 0,
    dueDay: null,
    slipped: Boolean(wrongCount || weaknessScore),
    stray: key !== progressStateKey(identity),
  }
}

const STEP = 500

function* reading() {
  const { progress } = state
  const known = entries
  const read: ProgressRow[] = []
  const strays: ProgressRow[] = []
  let at = 0
  let fresh = 0
  const keys = Object.keys(progress)
  yield
  for (const key of keys) {
    // Both are in the map's order: the known row comes next, behind those whose entries are gone.
    while (at < known.length && known[at].key !== key && !Object.hasOwn(progress, known[at].key)) at += 1
    let row: ProgressRow | null = known[at]?.key === key ? known[at++] : null
    const entry = progress[key]
    if (row?.progress !== entry) {
      row = entry && rowOf(key, entry)
      fresh += 1
      if (fresh % STEP === 0) yield
    }
    if (!row) continue
    read.push(row)
    if (row.stray) strays.push(row)
  }
  entries = read
  plain = strays.length === 0 && read.length === keys.length
  items = strays.length > 0 ? withoutDoubles(read, strays) : read
}

/** When the device last changed an entry; one that waits to be sent counts as changed at its marker. */
const clockOf = ({ key, progress }: ProgressRow) =>
  Math.max(
    progress.clientStateUpdatedAt ||
      progress.updatedAt ||
      progress.lastAttemptAt ||
      progress.actualReviewedAt ||
      progress.lastReviewed ||
      0,
    unsentMark('progress', key) ?? 0,
  )

/** Older copies can hold an item under a second key. The entry that changed last counts. */
function withoutDoubles(rows: readonly ProgressRow[], strays: readonly ProgressRow[]) {
  const doubled = new Set(strays.map(({ identity }) => identity.cacheKey))
  const kept = new Map<ItemIdentityKey, ProgressRow>()
  for (const row of rows) {
    const { cacheKey } = row.identity
    if (!doubled.has(cacheKey)) continue
    const other = kept.get(cacheKey)
    const later = other ? clockOf(row) - clockOf(other) : 1
    if (later > 0 || (later === 0 && other?.stray && !row.stray)) kept.set(cacheKey, row)
  }
  return rows.filter(row => (kept.get(row.identity.cacheKey) ?? row) === row)
}
