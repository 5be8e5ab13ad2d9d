import { clone } from './clone.ts'
import { timestampOf } from './study-day.ts'
import type { ItemIdentityKey, StudyDay } from './types.ts'

/** The counters of items, each of which counts once a day, with their columns and the lists of those that this device knows. */
export const ITEM_COUNTERS = [
  ['newLearned', 'new_words', 'newWordIds'],
  ['reviewActions', 'reviewed_words', 'reviewWordIds'],
  ['newPhrases', 'new_phrases', 'newPhraseIds'],
  ['phraseReviewActions', 'reviewed_phrases', 'reviewPhraseIds'],
] as const
/** The counters that devices add up, with their columns. */
export const COUNTERS = [
  ['studySeconds', 'study_seconds'],
  ['phraseStudySeconds', 'phrase_study_seconds'],
  ['totalActions', 'total_actions'],
  ['correctAnswers', 'correct_answers'],
  ['wrongAnswers', 'wrong_answers'],
  ['phraseTotalActions', 'phrase_total_actions'],
  ['phraseCorrectAnswers', 'phrase_correct_answers'],
  ['phraseWrongAnswers', 'phrase_wrong_answers'],
] as const
export type Counter = (typeof COUNTERS)[number][0]
/** All that is counted of a study day. */
export const DAY_COUNTERS = [...ITEM_COUNTERS, ...COUNTERS] as const
export type DayCounts = Record<(typeof DAY_COUNTERS)[number][0], number>
export type DayColumns = Record<(typeof DAY_COUNTERS)[number][1], number>
export type Counts = Partial<Record<Counter, number>>
export interface BookTime {
  studySeconds: number
  phraseStudySeconds: number
}
export type BookTimes = Record<string, BookTime>

/** One study day's counters. */
export interface DailyActivityRecord extends DayCounts {
  newWordIds: string[]
  reviewWordIds: string[]
  newPhraseIds: string[]
  reviewPhraseIds: string[]
  /** How much of these counts was learned of items whose progress is gone with their word book. */
  gone?: Partial<Record<(typeof ITEM_COUNTERS)[number][0], number>>
  updatedAt: number
  /** When the learner last changed the day's plan, on any device. */
  plannedAt?: number
  /** The target that was planned then. */
  plannedTarget?: number
  /** The code of the book for which; without one it is what the settings said. */
  plannedFor?: string
  /** How many new items the day asked for when it was last sent. */
  asked?: number
  wordbookStudySeconds?: BookTimes
  /** The new items that were chosen for the day, of each book by its code. */
  chosen?: Record<string, ItemIdentityKey[]>
  syncV1?: DailySyncState
}

/** What this device added to a day since the backend last confirmed it. Sent under one id until it is acknowledged. */
export interface DailyIncrementBatch<Snapshot = object> {
  id: string
  day: StudyDay
  snapshot: Snapshot
  delta: Counts
  floor: Counts
  bookDelta: BookTimes
  bookFloor: BookTimes
  resetAt: number
}
export interface DailySyncState {
  /** The values last taken into account. */
  observed: Counts
  observedBooks: BookTimes
  /** Growth that no batch holds yet. */
  delta: Counts
  bookDelta: BookTimes
  /** Totals that the backend must reach at least. */
  floor: Counts
  bookFloor: BookTimes
  batch: DailyIncrementBatch | null
}
/** A day's row of the backend. */
export type RemoteDailyRow = { study_date: string; updated_at?: string | null; target_new?: number | null; asked_new?: number | null } & {
  [Column in keyof DayColumns]?: number | null
}
interface BookTimeRow {
  wordbook_id: string
  study_seconds?: number | null
  phrase_study_seconds?: number | null
}
export interface DailyAcknowledgement {
  daily?: RemoteDailyRow | null
  book_times?: readonly BookTimeRow[] | null
}

const TIMES = [
  ['studySeconds', 'study_seconds'],
  ['phraseStudySeconds', 'phrase_study_seconds'],
] as const

const countsOf = (record: DailyActivityRecord): Counts => Object.fromEntries(COUNTERS.map(([name]) => [name, record[name] || 0]))

/** A day's counters as the backend spells them, and back. */
export const columnsOf = (record: Partial<DayCounts>) =>
  Object.fromEntries(DAY_COUNTERS.map(([name, column]) => [column, record[name] || 0])) as DayColumns
const countersOf = (row: Partial<RemoteDailyRow>) =>
  Object.fromEntries(DAY_COUNTERS.map(([name, column]) => [name, row[column] || 0])) as DayCounts

const emptyRecord = (): DailyActivityRecord => ({
  ...countersOf({}),
  newWordIds: [],
  reviewWordIds: [],
  newPhraseIds: [],
  reviewPhraseIds: [],
  updatedAt: 0,
})

type Tracked = DailyActivityRecord & { syncV1: DailySyncState }

/**
 * The record itself, with its bookkeeping. What it holds when it gets that counts as known to the backend;
 * `legacyPending`, the day waits for upload: then the backend has to reach those values.
 */
export function ensureRecord(existing: DailyActivityRecord | number | null | undefined, legacyPending = false): Tracked {
  const record = typeof existing === 'object' && existing ? existing : { ...emptyRecord(), totalActions: existing || 0 }
  if (!record.syncV1) {
    const observed = countsOf(record)
    const observedBooks = clone(record.wordbookStudySeconds ?? {})
    record.syncV1 = {
      observed,
      observedBooks,
      delta: {},
      bookDelta: {},
      floor: legacyPending ? { ...observed } : {},
      bookFloor: legacyPending ? clone(observedBooks) : {},
      batch: null,
    }
  }
  return record as Tracked
}

/** Takes what was counted since the last look into the growth to send. An undone answer lowers it again. */
export function captureChanges(record: DailyActivityRecord): void {
  const sync = record.syncV1
  if (!sync) return
  for (const [name] of COUNTERS) {
    const value = record[name] || 0
    sync.delta[name] = Math.max(0, (sync.delta[name] || 0) + value - (sync.observed[name] || 0))
    sync.observed[name] = value
  }
  for (const [book, time] of Object.entries(record.wordbookStudySeconds ?? {})) {
    const observed = sync.observedBooks[book]
    const delta = (sync.bookDelta[book] ??= { studySeconds: 0, phraseStudySeconds: 0 })
    for (const [name] of TIMES) delta[name] = Math.max(0, (delta[name] || 0) + (time[name] || 0) - (observed?.[name] || 0))
    sync.observedBooks[book] = { ...time }
  }
}

/** Whether the day has something to send, or sent something that isn't acknowledged. */
export function hasPending(record: DailyActivityRecord | null | undefined): boolean {
  const sync = record?.syncV1
  if (!sync) return false
  return (
    Boolean(sync.batch) ||
    COUNTERS.some(
      ([name]) => (sync.delta[name] || 0) > 0 || (sync.floor[name] || 0) > 0 || (record[name] || 0) > (sync.observed[name] || 0),
    ) ||
    Object.values(sync.bookDelta).some(time => time.studySeconds > 0 || time.phraseStudySeconds > 0)
  )
}

/** The day's record with the backend's row taken in; growth that the row can't hold yet stays on top. */
export function mergeRemoteRecord(
  local: DailyActivityRecord | null | undefined,
  row: RemoteDailyRow,
  legacyPending = false,
): DailyActivityRecord {
  const remoteClock = timestampOf(row.updated_at)
  if (!local) return ensureRecord(recordFromRow(row, null, remoteClock), legacyPending)
  const { syncV1: sync } = ensureRecord(local, legacyPending)
  captureChanges(local)

  const merged = remoteClock > (local.updatedAt || 0) ? recordFromRow(row, local, remoteClock) : local
  for (const [name, column] of ITEM_COUNTERS) merged[name] = Math.max(local[name] || 0, row[column] || 0)
  for (const [name, column] of COUNTERS) {
    const own = local[name] || 0
    const remote = row[column] || 0
    const pending = sync.delta[name] || 0
    // A batch under way may be in the row or not: its acknowledgement will tell the exact total.
    merged[name] = sync.batch ? Math.max(own, remote) : Math.max(remote, own - pending, sync.floor[name] || 0) + pending
    sync.observed[name] = merged[name]
  }
  return merged
}

function recordFromRow(row: RemoteDailyRow, local: DailyActivityRecord | null, updatedAt: number): DailyActivityRecord {
  const list = (ids: string[] | undefined) => (Array.isArray(ids) ? ids : [])
  return {
    ...countersOf(row),
    newWordIds: list(local?.newWordIds),
    reviewWordIds: list(local?.reviewWordIds),
    newPhraseIds: list(local?.newPhraseIds),
    reviewPhraseIds: list(local?.reviewPhraseIds),
    chosen: local?.chosen ?? {},
    wordbookStudySeconds: local?.wordbookStudySeconds ?? {},
    syncV1: local?.syncV1,
    ...(local?.gone && { gone: local.gone }),
    ...(local?.plannedAt && { plannedAt: local.plannedAt, plannedTarget: local.plannedTarget, plannedFor: local.plannedFor }),
    asked: row.asked_new ?? local?.asked,
    updatedAt,
  }
}

/** Takes in the backend's study time of one user word book. */
export function mergeBookTime(record: DailyActivityRecord, row: BookTimeRow): void {
  const { syncV1: sync } = ensureRecord(record)
  captureChanges(record)
  const books = (record.wordbookStudySeconds ??= {})
  const merged: BookTime = { studySeconds: 0, phraseStudySeconds: 0 }
  for (const [name, column] of TIMES) {
    const own = books[row.wordbook_id]?.[name] || 0
    const remote = row[column] || 0
    const pending = sync.bookDelta[row.wordbook_id]?.[name] || 0
    merged[name] = sync.batch ? Math.max(own, remote) : Math.max(own - pending, remote) + pending
  }
  books[row.wordbook_id] = merged
  sync.observedBooks[row.wordbook_id] = { ...merged }
}

/** The batch to send: the one that still waits for its acknowledgement, else a new one with all growth. */
export function prepareBatch<Snapshot extends object>(
  record: DailyActivityRecord,
  options: { day: StudyDay; snapshot: Snapshot; resetAt?: number },
  newId: () => string,
): DailyIncrementBatch<Snapshot> {
  const { syncV1: sync } = ensureRecord(record)
  captureChanges(record)
  if (!sync.batch) {
    const { delta, floor, bookDelta, bookFloor } = sync
    sync.batch = clone({
      id: newId(),
      day: options.day,
      snapshot: options.snapshot,
      delta,
      floor,
      bookDelta,
      bookFloor,
      resetAt: options.resetAt || 0,
    })
    sync.delta = {}
    sync.bookDelta = {}
  }
  return clone(sync.batch) as DailyIncrementBatch<Snapshot>
}

/** The batch won't be sent, or counted for nothing: what it holds is growth again. */
export function takeBack(record: DailyActivityRecord, { id, delta, bookDelta }: DailyIncrementBatch): void {
  const sync = record.syncV1
  if (sync?.batch?.id !== id) return
  for (const [counter] of COUNTERS) sync.delta[counter] = (sync.delta[counter] ?? 0) + (delta[counter] ?? 0)
  for (const [book, time] of Object.entries(bookDelta)) {
    const own = (sync.bookDelta[book] ??= { studySeconds: 0, phraseStudySeconds: 0 })
    own.studySeconds += time.studySeconds
    own.phraseStudySeconds += time.phraseStudySeconds
  }
  sync.batch = null
}

/** Takes over the backend's totals after a batch, plus what was counted meanwhile. False when the record holds another batch. */
export function acknowledgeBatch(record: DailyActivityRecord, batch: DailyIncrementBatch, result: DailyAcknowledgement): boolean {
  const sync = record.syncV1
  if (!sync?.batch || sync.batch.id !== batch.id) return false
  const row = result?.daily
  if (!row || String(row.study_date) !== batch.day) throw new Error('学习统计同步结果无效')
  captureChanges(record)
  sync.batch = null
  sync.floor = {}
  sync.bookFloor = {}
  for (const [name, column] of COUNTERS) {
    record[name] = (row[column] || 0) + (sync.delta[name] || 0)
    sync.observed[name] = record[name]
  }
  for (const times of result.book_times ?? []) {
    const pending = sync.bookDelta[times.wordbook_id]
    const total = {
      studySeconds: (times.study_seconds || 0) + (pending?.studySeconds || 0),
      phraseStudySeconds: (times.phrase_study_seconds || 0) + (pending?.phraseStudySeconds || 0),
    }
    const books = (record.wordbookStudySeconds ??= {})
    books[times.wordbook_id] = total
    sync.observedBooks[times.wordbook_id] = { ...total }
  }
  record.updatedAt = Math.max(record.updatedAt || 0, timestampOf(row.updated_at))
  return true
}
