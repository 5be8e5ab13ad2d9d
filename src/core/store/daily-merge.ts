import { change } from '../../engine/change.ts'
import {
  type BookTime,
  type BookTimes,
  COUNTERS,
  type DailyActivityRecord,
  type DailyIncrementBatch,
  ITEM_COUNTERS,
} from '../../engine/daily-sync.ts'

/** One counter of a record: what the backend has confirmed, what a batch carries, what grew since. */
interface Share {
  confirmed: number
  sent: number
  growth: number
}
const share = (value = 0, observed = value, delta = 0, sent = 0): Share => {
  const growth = Math.max(0, delta + value - observed)
  return { confirmed: value - growth - sent, sent, growth }
}

/** `sent` of the result is the merged batch's. */
function merged(base: Share, mine: Share, stored: Share, sent: number) {
  const growth = Math.max(0, stored.growth + mine.growth - base.growth)
  return { growth, value: Math.max(0, Math.max(mine.confirmed, stored.confirmed) + growth + sent) }
}

const same = (a: unknown, b: unknown) => JSON.stringify(a ?? null) === JSON.stringify(b ?? null)
/** My change, or else whatever the other page has made of it. */
const changed = <T>(base: T, mine: T, stored: T) => (same(base, mine) ? stored : mine)

function mergedBatch(base?: DailyIncrementBatch | null, mine?: DailyIncrementBatch | null, stored?: DailyIncrementBatch | null) {
  if (mine?.id === base?.id) return stored ?? null
  return mine ?? (stored?.id === base?.id ? null : (stored ?? null))
}

/** What either page added, without what either removed. */
function mergedIds(base: readonly string[] = [], mine: readonly string[] = [], stored: readonly string[] = []) {
  const known = new Set(base)
  const [here, there] = [new Set(mine), new Set(stored)]
  return [...stored.filter(id => here.has(id) || !known.has(id)), ...mine.filter(id => !there.has(id) && !known.has(id))]
}

const BOOK_COUNTERS = ['studySeconds', 'phraseStudySeconds'] as const

/**
 * One day that two pages have changed: `mine` by this page, `stored` by another since this page last read or wrote `base`.
 * Both pages' answers and seconds count, and what the backend has confirmed counts once.
 */
export function mergeDailyRecords(
  base: DailyActivityRecord | null,
  mine: DailyActivityRecord,
  stored: DailyActivityRecord,
): DailyActivityRecord {
  const result: DailyActivityRecord = { ...stored, ...mine, updatedAt: Math.max(mine.updatedAt || 0, stored.updatedAt || 0) }
  const { plannedAt, plannedTarget, plannedFor } = (mine.plannedAt ?? 0) >= (stored.plannedAt ?? 0) ? mine : stored
  if (plannedAt) change(result, { plannedAt, plannedTarget, plannedFor })
  const batch = mergedBatch(base?.syncV1?.batch, mine.syncV1?.batch, stored.syncV1?.batch)

  // Their lists are this device's: a count above the list's length came from other devices.
  for (const [count, , list] of ITEM_COUNTERS) {
    const elsewhere = (record: DailyActivityRecord) => Math.max(0, (record[count] || 0) - (record[list]?.length ?? 0))
    result[list] = mergedIds(base?.[list], mine[list], stored[list])
    result[count] = Math.max(elsewhere(mine), elsewhere(stored)) + result[list].length
  }
  result.chosen = { ...stored.chosen, ...mine.chosen }
  for (const book of Object.keys(result.chosen)) {
    result.chosen[book] = changed(base?.chosen?.[book], mine.chosen?.[book], stored.chosen?.[book]) ?? []
  }

  const observed: Record<string, number> = {}
  const delta: Record<string, number> = {}
  for (const [counter] of COUNTERS) {
    const of = (record: DailyActivityRecord | null) => {
      const sync = record?.syncV1
      return share(record?.[counter], sync?.observed[counter], sync?.delta[counter], sync?.batch?.delta[counter])
    }
    const { value, growth } = merged(of(base), of(mine), of(stored), batch?.delta[counter] ?? 0)
    result[counter] = observed[counter] = value
    delta[counter] = growth
  }

  const books: BookTimes = {}
  const bookDelta: BookTimes = {}
  for (const id of new Set([...Object.keys(stored.wordbookStudySeconds ?? {}), ...Object.keys(mine.wordbookStudySeconds ?? {})])) {
    books[id] = {} as BookTime
    bookDelta[id] = {} as BookTime
    for (const counter of BOOK_COUNTERS) {
      const of = (record: DailyActivityRecord | null) => {
        const sync = record?.syncV1
        const read = (times?: BookTimes) => times?.[id]?.[counter]
        return share(read(record?.wordbookStudySeconds), read(sync?.observedBooks), read(sync?.bookDelta), read(sync?.batch?.bookDelta))
      }
      const { value, growth } = merged(of(base), of(mine), of(stored), batch?.bookDelta[id]?.[counter] ?? 0)
      books[id][counter] = value
      bookDelta[id][counter] = growth
    }
  }
  if (Object.keys(books).length) result.wordbookStudySeconds = books

  const sync = mine.syncV1 ?? stored.syncV1
  if (sync) {
    result.syncV1 = {
      observed,
      delta,
      observedBooks: structuredClone(books),
      bookDelta,
      floor: changed(base?.syncV1?.floor, mine.syncV1?.floor, stored.syncV1?.floor) ?? {},
      bookFloor: changed(base?.syncV1?.bookFloor, mine.syncV1?.bookFloor, stored.syncV1?.bookFloor) ?? {},
      batch,
    }
  }
  return result
}
