import type { DailyActivityRecord } from '../core/state.ts'
import type { StudyDay } from './types.ts'

const todo = (): never => {
  throw new Error('not yet')
}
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
export type CounterColumn = (typeof COUNTERS)[number][1]
export type Counts = Partial<Record<Counter, number>>
export interface BookTime {
  studySeconds: number
  phraseStudySeconds: number
}
export type BookTimes = Record<string, BookTime>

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
export type RemoteDailyRow = { study_date: string; updated_at?: string | null } & Partial<
  Record<CounterColumn | 'new_words' | 'reviewed_words' | 'new_phrases' | 'reviewed_phrases', number | null>
>
export interface BookTimeRow {
  wordbook_id: string
  study_seconds?: number | null
  phrase_study_seconds?: number | null
}
export interface DailyAcknowledgement {
  daily?: RemoteDailyRow | null
  book_times?: readonly BookTimeRow[] | null
}

export function ensureRecord(_existing: DailyActivityRecord | number | null | undefined, _legacyPending = false): DailyActivityRecord {
  return todo()
}
export function captureChanges(_record: DailyActivityRecord): void {
  return todo()
}
export function hasPending(_record: DailyActivityRecord | null | undefined): boolean {
  return todo()
}
export function mergeRemoteRecord(
  _local: DailyActivityRecord | null | undefined,
  _row: RemoteDailyRow,
  _legacyPending = false,
): DailyActivityRecord {
  return todo()
}
export function mergeBookTime(_record: DailyActivityRecord, _row: BookTimeRow): void {
  return todo()
}
export function prepareBatch<Snapshot extends object>(
  _record: DailyActivityRecord,
  _options: { day: StudyDay; snapshot: Snapshot; resetAt?: number },
  _newId: () => string,
): DailyIncrementBatch<Snapshot> {
  return todo()
}
export function acknowledgeBatch(_record: DailyActivityRecord, _batch: DailyIncrementBatch, _result: DailyAcknowledgement): boolean {
  return todo()
}
