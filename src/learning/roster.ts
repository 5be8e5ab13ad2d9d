import { unsentMark } from '../core/outbox.ts'
import { type State, state } from '../core/state.ts'
import { workedAt } from '../engine/day-work.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { day0Passed, deriveMasteryStage, WEAK_NO_LONGER } from '../engine/progress.ts'
import { reviewWindowAt, type ScheduleRow, scheduleRow } from '../engine/schedule.ts'
import { studyDaySpan } from '../engine/study-day.ts'
import type { ItemIdentityKey, MasteryStage, ProgressEntry, StudyDay, StudyItem } from '../engine/types.ts'
import { WORD_ID_MAP, WORDS } from './current-book.ts'
import {
  type ProgressEntryRecord,
  type ProgressIdentity,
  progressFor,
  progressIdentity,
  progressStateKey,
  unreadProgress,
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
}

/** The map that was read. */
let source: State['progress'] | null = null
/** Its entries in their order; null for those that name no item, or only what an item has become. */
const entries = new Map<string, ProgressRow | null>()
/** Each item once. */
let items: readonly ProgressRow[] = []
/** Every key names its item by type and id. */
let plain = true

/** The progress map as a list, each item once: what every list and count is made from. As long as no entry changes it is the same. */
export function progressRecords(): readonly ProgressRow[] {
  read()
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

const isInBook = ({ identity }: ProgressRow) => WORD_ID_MAP.get(identity.contentId)?.contentType === identity.contentType

function recordsOf(item: StudyItem): ProgressRow[] {
  const progress = progressFor(item)
  const { contentType, contentId } = item
  const identity = { contentType, contentId, cacheKey: studyItemCacheKey(item) }
  return progress ? [rowOf(progressStateKey(item), progress, identity)] : []
}

/** Reads the map in small steps, until `pause` says to stop: the next count finds most of its work done. */
export async function progressRecordsInSteps(pause: () => Promise<boolean>): Promise<void> {
  while (!read(STEP)) if (!(await pause())) return
  for (const work of [() => currentRecords(processedStudyDay()), bookRecords]) {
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
  }
}

const STEP = 500

/** Reads the entries that have changed, or the first `most` of them. True when all are read. */
function read(most = Number.POSITIVE_INFINITY): boolean {
  const { progress } = state
  if (source !== progress) {
    source = progress
    entries.clear()
    unreadProgress.clear()
    for (const key of Object.keys(progress)) unreadProgress.add(key)
  } else if (unreadProgress.size === 0) return true
  let left = most
  for (const key of unreadProgress) {
    if (left-- === 0) return false
    unreadProgress.delete(key)
    const entry = Object.hasOwn(progress, key) ? progress[key] : null
    const identity = entry && progressIdentity(key, entry)
    if (entry) entries.set(key, identity && rowOf(key, entry, identity))
    else entries.delete(key)
  }
  const rows = [...entries.values()].filter(row => row !== null)
  const strays = rows.filter(row => row.stray)
  plain = strays.length === 0 && rows.length === entries.size
  items = strays.length > 0 ? withoutDoubles(rows, strays) : rows
  return true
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
