import { onLearningReset, state } from '../core/state.ts'
import { type ProgressEntryRecord, progressIdentity, progressKeyOf } from './progress.ts'

/** Every entry that names an item, in the map's order. An entry that stays the same object keeps its record. */
let records: ProgressEntryRecord[] = []
let fixed = false
onLearningReset(() => {
  records = []
})

/** The progress map as a list: what every list and count is made from. */
export function progressRecords(): readonly ProgressEntryRecord[] {
  if (!fixed) refresh()
  return records
}

/** Reads the map once for all that `work` counts; `work` changes no progress. */
export function countingOnce<Result>(work: () => Result): Result {
  if (fixed) return work()
  refresh()
  fixed = true
  try {
    return work()
  } finally {
    fixed = false
  }
}

function refresh() {
  const { progress } = state
  const known = records
  records = []
  let at = 0
  for (const key of Object.keys(progress)) {
    // Both are in the map's order: the known record comes next, behind those whose entries are gone.
    while (at < known.length && known[at].key !== key && !Object.hasOwn(progress, known[at].key)) at += 1
    const record = known[at]?.key === key ? known[at++] : null
    const entry = progress[key]
    if (record?.progress === entry) {
      records.push(record)
      continue
    }
    const identity = progressIdentity(key, entry)
    if (identity) records.push({ key, progress: entry, identity, stray: key !== progressKeyOf(identity.type, identity.id) })
  }
}
