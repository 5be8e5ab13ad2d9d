import { unsentMark } from '../core/outbox.ts'
import { onLearningReset, state } from '../core/state.ts'
import { workedAt } from '../engine/day-work.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { day0Passed, deriveMasteryStage, WEAK_NO_LONGER } from '../engine/progress.ts'
import { reviewWindowAt, type ScheduleRow, scheduleRow } from '../engine/schedule.ts'
import { studyDaySpan } from '../engine/study-day.ts'
import type { ItemIdentityKey, MasteryStage, ProgressEntry, StudyDay, StudyItem } from '../engine/types.ts'
import { WORD_ID_MAP, WORDS } from './current-book.ts'
import {
  holdProgressStill,
  type ProgressEntryRecord,
  type ProgressIdentity,
  progressFor,
  progressIdentity,
  progressStateKey,
} from './progress.ts'
import { processedStudyDay } from './study-day.ts'

/** A record with what decides in which lists it can stand, so that a list costs little however long the map is. */
export interface ProgressRow extends ProgressEntryRecord, ScheduleRow {
  /** Last attempt or review. */
  worked: number
  /** By this the review-history window takes or leaves it. */
  active: number
  stage: MasteryStage
  /** The first day is behind it. */
  passed: boolean
  /** Went wrong, and not for long enough right since: nothing else can be weak. */
  slipped: boolean
  /** Kept under an older key: the map can hold the item a second time. */
  stray: boolean
  /** In which book the item was sought last, and whether it was found. */
  sought: typeof WORD_ID_MAP | null
  found: boolean
}

/** Every entry that names an item, in the map's order. An entry that stays the same object keeps its row. */
let entries: ProgressRow[] = []
/** The same, each item once. */
let items: readonly ProgressRow[] = []
/** The entries that name none, or only what an item has become: they decide where an item is found. */
let others: readonly ProgressEntry[] = []
/** Every key names its item by type and id. */
let plain = false
let fixed = false
onLearningReset(() => {
  entries = []
  items = []
  others = []
  current = null
})

/** The progress map as a list, each item once: what every list and count is made from. */
export function progressRecords(): readonly ProgressRow[] {
  if (!fixed) for (const _ of reading());
  return items
}

let current: { of: readonly ProgressRow[]; day: StudyDay; rows: readonly ProgressRow[] } | null = null

/** Those that a day can have to do with: due by then, worked on since it began, unfinished, or gone wrong. Of a long history that is little. */
export function currentRecords(day: StudyDay): readonly ProgressRow[] {
  const all = progressRecords()
  if (current?.of !== all || current.day !== day) {
    const [start, end] = studyDaySpan(day)
    const rows = all.filter(
      row => (row.due > 0 && row.due < end) || row.worked >= start || row.started >= start || !row.passed || row.slipped,
    )
    current = { of: all, day, rows }
  }
  return current.rows
}

let ofBook: { of: readonly ProgressRow[]; words: typeof WORDS; rows: readonly ProgressRow[]; studied: ReadonlySet<string> } | null = null

/** Those of the current book's items, and the ids of the items that were studied. */
export function bookRecords() {
  const all = progressRecords()
  if (ofBook?.of !== all || ofBook.words !== WORDS) {
    // What an own entry has become, and what older copies keep under a text, only a look for each item finds.
    const rows = plain ? all.filter(isInBook) : [...WORD_ID_MAP.values()].flatMap(recordsOf)
    const studied = new Set(rows.flatMap(({ started, identity }) => (started > 0 ? identity.contentId : [])))
    ofBook = { of: all, words: WORDS, rows, studied }
  }
  return ofBook
}

function isInBook(row: ProgressRow): boolean {
  if (row.sought !== WORD_ID_MAP) {
    row.sought = WORD_ID_MAP
    row.found = WORD_ID_MAP.get(row.identity.contentId)?.contentType === row.identity.contentType
  }
  return row.found
}

function recordsOf(item: StudyItem): ProgressRow[] {
  const progress = progressFor(item)
  const { contentType, contentId } = item
  const identity = { contentType, contentId, cacheKey: studyItemCacheKey(item) }
  return progress ? [rowOf(progressStateKey(item), progress, identity)] : []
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

/** Reads the map in small steps, until `pause` says to stop: the next count finds most of its work done. */
export async function progressRecordsInSteps(pause: () => Promise<boolean>): Promise<void> {
  for (const _ of reading()) if (!(await pause())) return
  for (const work of [progressRecords, () => currentRecords(processedStudyDay()), bookRecords]) {
    if (!(await pause())) return
    work()
  }
}

function rowOf(key: string, progress: ProgressEntry, identity: ProgressIdentity): ProgressRow {
  const { wrongCount, weaknessScore, reviewCorrectStreak } = progress
  const stage = deriveMasteryStage(progress)
  return {
    key,
    identity,
    ...scheduleRow(progress),
    worked: workedAt(progress),
    active: reviewWindowAt(progress),
    stage,
    passed: day0Passed(progress),
    slipped: Boolean(wrongCount || weaknessScore) && reviewCorrectStreak < WEAK_NO_LONGER && stage !== 'mastered',
    stray: key !== progressStateKey(identity),
    sought: null,
    found: false,
  }
}

const STEP = 500

/** What every answer asks for: all keys are known, and a few entries have changed. False when there is more to do. */
function replaceRows(keys: readonly string[]): boolean {
  if (keys.length !== entries.length) return false
  const { progress } = state
  const changed: [number, ProgressRow][] = []
  for (let i = 0; i < keys.length; i++) {
    const { key, progress: known } = entries[i]
    if (key !== keys[i]) return false
    const entry = progress[key]
    if (entry === known) continue
    const identity = progressIdentity(key, entry)
    const row = identity && rowOf(key, entry, identity)
    if (!row || row.stray || changed.length === STEP) return false
    changed.push([i, row])
  }
  if (changed.length === 0) return true
  entries = entries.slice()
  for (const [i, row] of changed) entries[i] = row
  items = entries
  return true
}

function* reading() {
  const { progress } = state
  const known = entries
  const read: ProgressRow[] = []
  const strays: ProgressRow[] = []
  const rest: ProgressEntry[] = []
  let at = 0
  let fresh = 0
  const keys = Object.keys(progress)
  if (plain && replaceRows(keys)) return
  yield
  for (const key of keys) {
    // Both are in the map's order: the known row comes next, behind those whose entries are gone.
    while (at < known.length && known[at].key !== key && !Object.hasOwn(progress, known[at].key)) at += 1
    let row: ProgressRow | null = known[at]?.key === key ? known[at++] : null
    const entry = progress[key]
    if (row?.progress !== entry) {
      const identity = entry && progressIdentity(key, entry)
      row = identity ? rowOf(key, entry, identity) : null
      if (row && ++fresh % STEP === 0) yield
    }
    if (row) read.push(row)
    else rest.push(entry)
    if (row?.stray) strays.push(row)
  }
  plain = strays.length === 0 && rest.length === 0
  const sameOthers = rest.length === others.length && rest.every((entry, i) => entry === others[i])
  others = rest
  // Whoever remembers something of the list sees by it that nothing has changed.
  if (fresh === 0 && read.length === known.length && strays.length === 0 && sameOthers) return
  entries = read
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
