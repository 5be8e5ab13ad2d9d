import { onLearningReset, state } from '../core/state.ts'
import type { ItemIdentityKey } from '../engine/types.ts'
import { type ProgressEntryRecord, progressIdentity, progressKeyOf } from './progress.ts'

/** Every entry that names an item, in the map's order. An entry that stays the same object keeps its record. */
let entries: ProgressEntryRecord[] = []
/** The same, each item once. */
let items: readonly ProgressEntryRecord[] = []
let fixed = false
onLearningReset(() => {
  entries = []
  items = []
})

/** The progress map as a list, each item once: what every list and count is made from. */
export function progressRecords(): readonly ProgressEntryRecord[] {
  if (!fixed) for (const _ of reading());
  return items
}

/** Reads the map once for all that `work` counts; `work` changes no progress. */
export function countingOnce<Result>(work: () => Result): Result {
  if (fixed) return work()
  progressRecords()
  fixed = true
  try {
    return work()
  } finally {
    fixed = false
  }
}

/** Reads the map ahead in small steps, so that the next count finds it read. False when `pause` said to stop. */
export async function readProgressAhead(pause: () => Promise<boolean>): Promise<boolean> {
  for (const _ of reading()) if (!(await pause())) return false
  return true
}

const STEP = 500

function* reading() {
  const { progress } = state
  const known = entries
  const read: ProgressEntryRecord[] = []
  const strays: ProgressEntryRecord[] = []
  let at = 0
  let fresh = 0
  for (const key of Object.keys(progress)) {
    // Both are in the map's order: the known record comes next, behind those whose entries are gone.
    while (at < known.length && known[at].key !== key && !Object.hasOwn(progress, known[at].key)) at += 1
    let record: ProgressEntryRecord | null = known[at]?.key === key ? known[at++] : null
    const entry = progress[key]
    if (record?.progress !== entry) {
      const identity = entry && progressIdentity(key, entry)
      record = identity ? { key, progress: entry, identity, stray: key !== progressKeyOf(identity.type, identity.id) } : null
      fresh += 1
      if (fresh % STEP === 0) yield
    }
    if (!record) continue
    read.push(record)
    if (record.stray) strays.push(record)
  }
  entries = read
  items = strays.length > 0 ? withoutDoubles(read, strays) : read
}

/** When the device last changed an entry; one that waits to be sent counts as changed at its marker. */
const clockOf = ({ key, progress }: ProgressEntryRecord) =>
  Math.max(
    progress.clientStateUpdatedAt ||
      progress.updatedAt ||
      progress.lastAttemptAt ||
      progress.actualReviewedAt ||
      progress.lastReviewed ||
      0,
    state.pendingSync.progress[key] ?? 0,
  )

/** Older copies can hold an item under a second key. The entry that changed last counts. */
function withoutDoubles(records: readonly ProgressEntryRecord[], strays: readonly ProgressEntryRecord[]) {
  const doubled = new Set(strays.map(({ identity }) => identity.cacheKey))
  const kept = new Map<ItemIdentityKey, ProgressEntryRecord>()
  for (const record of records) {
    const { cacheKey } = record.identity
    if (!doubled.has(cacheKey)) continue
    const other = kept.get(cacheKey)
    const later = other ? clockOf(record) - clockOf(other) : 1
    if (later > 0 || (later === 0 && other?.stray && !record.stray)) kept.set(cacheKey, record)
  }
  return records.filter(record => (kept.get(record.identity.cacheKey) ?? record) === record)
}
