import type { UserVocabularyAnswer, UserVocabularyRoute } from '../cloud/events.ts'
import { submitUserVocabularyAnswer } from '../cloud/events.ts'
import type { WriteOptions } from '../cloud/rest.ts'
import type { CloudProgressRow } from '../cloud/rows.ts'
import { state } from '../core/state.ts'
import { storeProgressEntry } from '../core/store/persist.ts'
import {
  deriveMasteryStage,
  localProgressStateClock,
  normalizeProgress,
  remoteProgressStateClock,
  SCHEDULER_SCHEMA_VERSION,
  statesOf,
  statusOfStage,
} from '../engine/progress.ts'
import { timestampOf } from '../engine/study-day.ts'
import type { ContentType, LearningEvent, ProgressEntry, Time } from '../engine/types.ts'
import { progressKeyOf } from '../learning/progress.ts'

/** A row of the backend. An older backend leaves out columns: one that is absent says nothing, one that is null says that there is none. */
export type Columns = Record<string, unknown>

export const entryAt = (key: string): ProgressEntry | undefined => (Object.hasOwn(state.progress, key) ? state.progress[key] : undefined)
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
  ['lastReviewed', 'last_reviewed_at', 'time'],
  ['actualReviewedAt', 'actual_reviewed_at', 'time'],
  ['nextDue', 'next_due_at', 'time'],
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
  ['lastWeakEventAt', 'last_weak_event_at', 'time'],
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

function read(entry: Partial<ProgressEntry>, fields: Fields, row: Columns) {
  const values = entry as Columns
  for (const [field, column, kind] of fields) values[field] = fieldValue(kind, row[column], values[field])
  return entry
}

/** The clocks of an entry made from a row; normalising may not touch them. */
function stamped(made: Partial<ProgressEntry>, row: Columns, stateClock: number): ProgressEntry {
  const entry = normalizeProgress(made, Date.now(), false)
  entry.status ||= statusOfStage(entry.masteryStage)
  entry.clientStateUpdatedAt = entry.updatedAt = stateClock || null
  entry.serverUpdatedAt = timestampOf(row.updated_at) || made.serverUpdatedAt || null
  return entry
}

const laterOf = (...times: (Time | undefined)[]) => Math.max(...times.map(time => time ?? 0)) || null

/** A word's or phrase's entry from the backend's row. `local` adds what the row lacks. */
export function officialProgressFromRemote(
  type: 'word' | 'phrase',
  id: string,
  row: Columns,
  local: Partial<ProgressEntry> | null,
  stateClock: number,
): ProgressEntry {
  const own = local ?? {}
  const clock = stateClock || localProgressStateClock(own)
  const entry = read({ ...own }, type === 'phrase' ? PHRASE : WORD, row)
  Object.assign(entry, { contentType: type, contentId: id })
  if (type === 'word') entry.wordKey ??= ''
  // A phrase's row has no column for all of its answers.
  else if (row.review_count === undefined && row.correct_count !== undefined) {
    entry.reviewCount = (entry.correctCount ?? 0) + (entry.wrongCount ?? 0)
  }
  if (row.next_due_at === undefined) entry.nextDue = timestampOf(row.next_review_at) || own.nextDue || null
  // The row has no column for the last attempt. Of the very same state, this device still knows it.
  const attempt = clock > 0 && clock === localProgressStateClock(own) ? own.lastAttemptAt : 0
  entry.lastAttemptAt =
    entry.lastResult === 'wrong'
      ? clock || own.lastAttemptAt || entry.actualReviewedAt || entry.lastReviewed || null
      : laterOf(entry.actualReviewedAt, entry.lastReviewed, attempt)
  for (const field of ['mergedToWordId', 'mergedToPhraseId', 'mergedAt'] as const) {
    delete entry[field]
  }
  return stamped(entry, row, clock)
}

/** The same for an entry of a user word book. */
export function unmatchedProgressFromRemote(
  id: string,
  row: Columns,
  local: Partial<ProgressEntry> | null,
  stateClock: number,
): ProgressEntry {
  const own = local ?? {}
  const clock = stateClock || localProgressStateClock(own)
  const entry = read({ ...own }, SCHEDULING, row)
  Object.assign(entry, { contentType: 'unmatched', contentId: id, userEntryId: id })
  const reviewed = entry.actualReviewedAt || entry.lastReviewed
  entry.lastAttemptAt =
    entry.lastResult === 'wrong' ? clock || own.lastAttemptAt || reviewed || null : reviewed || own.lastAttemptAt || null
  return stamped(entry, row, clock)
}

// To a row

const textOf = (...values: unknown[]) => String(values.find(Boolean) ?? '').trim()
const afterPrefix = (key: string, prefix: string) => (key.startsWith(prefix) ? key.slice(prefix.length) : '')

const schedulingColumns = (entry: Partial<ProgressEntry>) => ({
  learning_stage: entry.learningStage || 'new',
  day0_pass1_completed: Boolean(entry.day0Pass1Completed),
  day0_pass2_completed: Boolean(entry.day0Pass2Completed),
  day0_pass3_completed: Boolean(entry.day0Pass3Completed),
  review_stage: entry.reviewStage || 0,
  review_correct_streak: entry.reviewCorrectStreak || 0,
  relearning_step: entry.relearningStep || 0,
  weakness_score: entry.weaknessScore || 0,
  first_studied_at: isoTime(entry.firstStudied),
  last_reviewed_at: isoTime(entry.lastReviewed),
  actual_reviewed_at: isoTime(entry.actualReviewedAt),
  next_due_at: isoTime(entry.nextDue || entry.nextReview),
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

/** What the backend gets of an entry. None for user entries, whose answers carry their progress, and for entries without an id. */
export function toCloudProgressRow(key: string): CloudProgressRow | null {
  const entry = entryAt(key)
  const type = entry?.contentType
  if (!entry || type === 'unmatched') return null
  if (type === 'phrase') {
    const phraseId = textOf(entry.contentId, afterPrefix(key, 'phrase:'))
    return phraseId ? { phrase_id: phraseId, last_phrase_book_id: entry.phraseBookId || null, ...officialColumns(entry) } : null
  }
  const wordId = textOf(entry.contentId, afterPrefix(key, 'id:'))
  if (!wordId) return null
  return {
    word_id: wordId,
    word_key: textOf(entry.wordKey, afterPrefix(key, 'key:'), key.startsWith('id:') ? '' : key).toLowerCase(),
    status: entry.status || 'unknown',
    book_id: entry.bookId || null,
    review_count: entry.reviewCount || 0,
    last_weak_reason: entry.lastWeakReason || null,
    last_weak_event_at: isoTime(entry.lastWeakEventAt),
    weak_entered_at: isoTime(entry.weakEnteredAt),
    next_review_at: isoTime(entry.nextReview),
    ...officialColumns(entry),
  }
}

// Answers on user entries

/** The entry's progress after the answer. Lapses travel as what the answer added, for other devices add theirs. */
function unmatchedProgressPayload(event: LearningEvent) {
  const after: Partial<ProgressEntry> = event._progress_snapshot ?? entryAt(progressKeyOf('unmatched', event.user_entry_id ?? '')) ?? {}
  const before = event._previous_progress ?? {}
  const added = (field: 'lapseCount' | 'day0LapseCount') => Math.max(0, (after[field] || 0) - (before[field] || 0))
  return {
    ...schedulingColumns(after),
    status: after.status || 'unknown',
    lapse_increment: added('lapseCount'),
    day0_lapse_increment: added('day0LapseCount'),
    state_clocks: statesOf(after),
    updated_at: isoTime(localProgressStateClock(after)) ?? isoTime(event.created_at) ?? new Date().toISOString(),
  }
}

export type UnmatchedAnswer = UserVocabularyRoute | UserVocabularyRoute[]

/** Sends one answer on a user entry. */
export async function submitUnmatchedLearningEvent(event: LearningEvent, options?: WriteOptions): Promise<UnmatchedAnswer> {
  const answer: UserVocabularyAnswer = {
    eventId: event.event_id,
    entryId: event.user_entry_id ?? '',
    sessionId: event.session_id,
    revisionId: event.revision_id || null,
    payload: {
      mode: event.mode,
      direction: event.direction,
      pass_number: event.pass_number,
      selected_word_id: event.selected_word_id || null,
      selected_user_entry_id: event.selected_user_entry_id || null,
      first_attempt_correct: Boolean(event.first_attempt_correct),
      response_time_ms: Number(event.response_time_ms) || 0,
      error_type: event.error_type || null,
      event_created_at: event.created_at || new Date().toISOString(),
      progress: unmatchedProgressPayload(event),
    },
  }
  return submitUserVocabularyAnswer(answer, options)
}

function put(key: string, entry: ProgressEntry) {
  state.progress[key] = entry
  storeProgressEntry(key, entry)
}

/** The entry's place in the progress map once its progress belongs to an official word or phrase: it only names that one. */
export const mergeMarker = (id: string, type: Exclude<ContentType, 'unmatched'>, target: string, mergedAt: number, clock: number) =>
  ({
    contentType: 'unmatched',
    contentId: id,
    userEntryId: id,
    mergedAt,
    mergedToWordId: type === 'word' ? target : null,
    mergedToPhraseId: type === 'phrase' ? target : null,
    clientStateUpdatedAt: clock,
    updatedAt: clock,
  }) as ProgressEntry

/** The backend has counted the answer for an official word or phrase, which the entry has become: its progress moves there. */
export function applyUnmatchedSubmissionRoute(event: LearningEvent, answer: UnmatchedAnswer) {
  const route = Array.isArray(answer) ? answer[0] : answer
  if (route?.route !== 'official_word' && route?.route !== 'official_phrase') return
  const type = route.route === 'official_phrase' ? 'phrase' : 'word'
  const target = textOf(route.target_id, route.target_word_id, route.target_phrase_id)
  const id = textOf(event.user_entry_id)
  if (!target || !id) return
  const own = progressKeyOf('unmatched', id)
  const snapshot = event._progress_snapshot ?? entryAt(own) ?? null
  const official = progressKeyOf(type, target)
  const row: Columns = route.progress ?? {}
  const snapshotClock = localProgressStateClock(snapshot)
  const present = localProgressStateClock(entryAt(official))
  const clock = remoteProgressStateClock(row, snapshotClock, false)
  if (!entryAt(official) || clock >= present) put(official, officialProgressFromRemote(type, target, row, snapshot, clock))
  put(own, mergeMarker(id, type, target, Date.now(), Math.max(clock, snapshotClock, present)))
}
