import { change } from './change.ts'
import type { Loose } from './loose.ts'
import {
  deriveMasteryStage,
  localProgressStateClock,
  normalizeProgress,
  SCHEDULER_SCHEMA_VERSION,
  statesOf,
  statusOfStage,
} from './progress.ts'
import { timestampOf } from './study-day.ts'
import type { ContentType, ProgressEntry, Time } from './types.ts'

/** Progress as the backend's tables keep it. */

/** A row of the backend. An older backend leaves out columns: one that is absent says nothing, one that is null says that there is none. */

const LATEST = 8.64e15
/** A time as the backend takes it; null for none and for what no calendar has. */
export const isoTime = (value: unknown): string | null => {
  const time = timestampOf(value)
  return time > 0 && time <= LATEST ? new Date(time).toISOString() : null
}

// From a row

type Kind = 'text' | 'number' | 'flag' | 'time'
type Fields = readonly (readonly [field: keyof ProgressEntry, column: string, kind: Kind])[]

const SCHEDULING: Fields = [
  ['learningStage', 'learning_stage', 'text'],
  ['day0Pass1Completed', 'day0_pass1_completed', 'flag'],
  ['day0Pass2Completed', 'day0_pass2_completed', 'flag'],
  ['day0Pass3Completed', 'day0_pass3_completed', 'flag'],
  ['reviewStage', 'review_stage', 'number'],
  ['reviewCorrectStreak', 'review_correct_streak', 'number'],
  ['correctCount', 'correct_count', 'number'],
  ['wrongCount', 'wrong_count', 'number'],
  ['lapseCount', 'lapse_count', 'number'],
  ['day0LapseCount', 'day0_lapse_count', 'number'],
  ['relearningStep', 'relearning_step', 'number'],
  ['weaknessScore', 'weakness_score', 'number'],
  ['lastResult', 'last_result', 'text'],
  ['lastDirection', 'last_direction', 'text'],
  ['firstStudied', 'first_studied_at', 'time'],
  ['day0FinishedAt', 'day0_finished_at', 'time'],
  ['lastReviewed', 'last_reviewed_at', 'time'],
  ['actualReviewedAt', 'actual_reviewed_at', 'time'],
  ['nextDue', 'next_due_at', 'time'],
  ['lastWeakEventAt', 'last_weak_event_at', 'time'],
  ['masteryStage', 'mastery_stage', 'text'],
  ['schedulerSchemaVersion', 'scheduler_schema_version', 'number'],
  ['status', 'status', 'text'],
  ['stateClocks', 'state_clocks', 'text'],
]
const OFFICIAL: Fields = [
  ...SCHEDULING,
  ['userEntryId', 'source_user_entry_id', 'text'],
  ['userWordbookId', 'source_user_wordbook_id', 'text'],
  ['revisionId', 'source_revision_id', 'text'],
  ['revisionItemId', 'source_revision_item_id', 'text'],
  ['reviewCount', 'review_count', 'number'],
  ['nextReview', 'next_review_at', 'time'],
  ['lastWeakReason', 'last_weak_reason', 'text'],
  ['weakEnteredAt', 'weak_entered_at', 'time'],
]
const WORD: Fields = [...OFFICIAL, ['wordKey', 'word_key', 'text'], ['bookId', 'book_id', 'text']]
const PHRASE: Fields = [...OFFICIAL, ['phraseBookId', 'last_phrase_book_id', 'text']]

function fieldValue(kind: Kind, column: unknown, own: unknown): unknown {
  const present = column !== undefined
  if (kind === 'text') return present ? column : (own ?? null)
  if (kind === 'flag') return Boolean(present ? column : own)
  if (kind === 'time') return timestampOf(present ? column : own) || null
  // A count is never lost to a column without one.
  const number = column === null || column === '' ? Number.NaN : Number(column)
  return Number.isFinite(number) ? number : Number(own) || 0
}

function read(entry: Partial<ProgressEntry>, fields: Fields, row: Loose) {
  const values = entry as Loose
  for (const [field, column, kind] of fields) values[field] = fieldValue(kind, row[column], values[field])
  return entry
}

/** The clocks of an entry made from a row; normalising may not touch them. */
function stamped(made: Partial<ProgressEntry>, row: Loose, stateClock: number): ProgressEntry {
  const entry = normalizeProgress(made, Date.now(), false)
  entry.status ||= statusOfStage(entry.masteryStage)
  entry.clientStateUpdatedAt = entry.updatedAt = stateClock || null
  entry.serverUpdatedAt = timestampOf(row.updated_at) || made.serverUpdatedAt || null
  return entry
}

/** Only a word's row has a column for all answers. */
function countAnswers(entry: Partial<ProgressEntry>, row: Loose) {
  if (row.review_count !== undefined || row.correct_count === undefined) return
  entry.reviewCount = (entry.correctCount ?? 0) + (entry.wrongCount ?? 0)
}

const laterOf = (...times: (Time | undefined)[]) => Math.max(...times.map(time => time ?? 0)) || null

/** A word's or phrase's entry from the backend's row. `local` adds what the row lacks. */
export function officialProgressFromRemote(
  type: 'word' | 'phrase',
  id: string,
  row: Loose,
  local: Partial<ProgressEntry> | null,
  stateClock: number,
): ProgressEntry {
  const own = local ?? {}
  const clock = stateClock || localProgressStateClock(own)
  const entry = read({ ...own }, type === 'phrase' ? PHRASE : WORD, row)
  change(entry, { contentType: type, contentId: id })
  if (type === 'word') entry.wordKey ??= ''
  countAnswers(entry, row)
  if (row.next_due_at === undefined) entry.nextDue = timestampOf(row.next_review_at) || own.nextDue || null
  // A device of an older version doesn't tell of the last attempt. Of the very same state, this device still knows it; and an item that
  // was wrong, or is asked again since, was wrong when its weakness last grew.
  const attempt = clock > 0 && clock === localProgressStateClock(own) ? own.lastAttemptAt : 0
  const unfinished = entry.lastResult === 'wrong' || Boolean(entry.relearningStep)
  const mistake = unfinished ? timestampOf(row.last_weak_event_at) || clock : 0
  entry.lastAttemptAt = timestampOf(row.last_attempt_at) || laterOf(entry.actualReviewedAt, entry.lastReviewed, attempt, mistake)
  for (const field of ['mergedToWordId', 'mergedToPhraseId', 'mergedAt'] as const) {
    delete entry[field]
  }
  return stamped(entry, row, clock)
}

/** The progress that a row of an own entry holds. */
export function unmatchedProgressFromRemote(
  id: string,
  row: Loose,
  local: Partial<ProgressEntry> | null,
  stateClock: number,
): ProgressEntry {
  const own = local ?? {}
  const clock = stateClock || localProgressStateClock(own)
  const entry = read({ ...own }, SCHEDULING, row)
  change(entry, { contentType: 'unmatched', contentId: id, userEntryId: id })
  countAnswers(entry, row)
  const reviewed = entry.actualReviewedAt || entry.lastReviewed
  // Without the column, the row tells nothing else of an answer that was wrong, nor of the first right one after it.
  const unfinished = entry.lastResult === 'wrong' || Boolean(entry.relearningStep)
  const attempt = unfinished ? clock || own.lastAttemptAt || reviewed : reviewed || own.lastAttemptAt
  entry.lastAttemptAt = timestampOf(row.last_attempt_at) || attempt || null
  return stamped(entry, row, clock)
}

/** The progress that a row of any item holds, for whoever has nothing else of it. */
export const progressFromRow = (type: ContentType, id: string, row: Loose | null): ProgressEntry =>
  type === 'unmatched' ? unmatchedProgressFromRemote(id, row ?? {}, null, 0) : officialProgressFromRemote(type, id, row ?? {}, null, 0)

// To a row

export const schedulingColumns = (entry: Partial<ProgressEntry>) => ({
  learning_stage: entry.learningStage || 'new',
  day0_pass1_completed: Boolean(entry.day0Pass1Completed),
  day0_pass2_completed: Boolean(entry.day0Pass2Completed),
  day0_pass3_completed: Boolean(entry.day0Pass3Completed),
  review_stage: entry.reviewStage || 0,
  review_correct_streak: entry.reviewCorrectStreak || 0,
  relearning_step: entry.relearningStep || 0,
  weakness_score: entry.weaknessScore || 0,
  first_studied_at: isoTime(entry.firstStudied),
  day0_finished_at: isoTime(entry.day0FinishedAt),
  last_reviewed_at: isoTime(entry.lastReviewed),
  actual_reviewed_at: isoTime(entry.actualReviewedAt),
  next_due_at: isoTime(entry.nextDue || entry.nextReview),
  last_weak_event_at: isoTime(entry.lastWeakEventAt),
  last_attempt_at: isoTime(entry.lastAttemptAt),
  mastery_stage: entry.masteryStage || deriveMasteryStage(entry),
  scheduler_schema_version: SCHEDULER_SCHEMA_VERSION,
})

/** The part of a row that words and phrases share. */
function officialColumns(entry: ProgressEntry) {
  const clock = isoTime(localProgressStateClock(entry)) ?? new Date().toISOString()
  const { reviewCount = 0, wrongCount = 0 } = entry
  return {
    ...schedulingColumns(entry),
    lapse_count: entry.lapseCount || 0,
    day0_lapse_count: entry.day0LapseCount || 0,
    correct_count: entry.correctCount ?? Math.max(0, reviewCount - wrongCount),
    wrong_count: wrongCount,
    last_result: entry.lastResult || null,
    last_direction: entry.lastDirection || null,
    source_user_entry_id: entry.userEntryId || null,
    source_user_wordbook_id: entry.userWordbookId || null,
    source_revision_id: entry.revisionId || null,
    source_revision_item_id: entry.revisionItemId || null,
    client_state_updated_at: clock,
    state_clocks: statesOf(entry),
    updated_at: clock,
  }
}

/** What the backend gets of a word's entry. */
export const wordProgressRow = (entry: ProgressEntry) => ({
  word_id: entry.contentId ?? '',
  word_key: entry.wordKey ?? '',
  status: entry.status || 'unknown',
  book_id: entry.bookId || null,
  review_count: entry.reviewCount || 0,
  last_weak_reason: entry.lastWeakReason || null,
  weak_entered_at: isoTime(entry.weakEnteredAt),
  next_review_at: isoTime(entry.nextReview),
  ...officialColumns(entry),
})

/** What the backend gets of a phrase's entry. */
export const phraseProgressRow = (entry: ProgressEntry) => ({
  phrase_id: entry.contentId ?? '',
  last_phrase_book_id: entry.phraseBookId || null,
  ...officialColumns(entry),
})
