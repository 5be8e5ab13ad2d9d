/*
 * Reads and stores learning progress per item in three backend tables: words, phrases and
 * unmatched entries. A `Table` record describes each one, and the exported functions choose a
 * record and pass it to the shared `history` or `upsert`. Reads of the signed-in user's own rows
 * take user and identity together from `learningWriteContext` and hand that identity on, so the
 * request stays tied to the session that the user id came from. Without a user, own reads give an
 * empty list and writes store nothing. The time of the last reset and the study time by word book
 * are small reads of their own.
 */
import { cloud } from '../cloud.ts'
import { at, distinct, inBatches, known, MERGE_AND_TELL, select, type WriteOptions } from '../rest.ts'
import * as rows from '../rows.ts'
import { withKnownColumns } from '../schema.ts'
import type { CallOptions } from '../session.ts'

export interface HistoryOptions extends CallOptions {
  /** Only these items. */
  ids?: readonly string[]
}

// Columns that were added together, newest first.
const FINISHED = ['day0_finished_at']
const ATTEMPT = ['last_attempt_at']
/**
 * Phrases and unmatched entries got `last_weak_event_at` together with the attempt time, whereas
 * words got it with the `WEAKNESS` group.
 */
const MISTAKE = ['last_weak_event_at', ...ATTEMPT]
const STATES = ['state_clocks']
const STREAK = ['review_correct_streak']
const SOURCE = ['source_user_entry_id', 'source_user_wordbook_id', 'source_revision_id', 'source_revision_item_id']
const CLOCK = ['client_state_updated_at']
const WEAKNESS = ['weakness_score', 'last_weak_reason', 'last_weak_event_at', 'weak_entered_at']
const SCHEDULER = [
  'book_id',
  'learning_stage',
  'day0_pass1_completed',
  'day0_pass2_completed',
  'day0_pass3_completed',
  'review_stage',
  'lapse_count',
  'day0_lapse_count',
  'relearning_step',
  'actual_reviewed_at',
  'last_result',
  'last_direction',
  'next_due_at',
  'mastery_stage',
  'scheduler_schema_version',
]

/**
 * `key` orders the pages, filters by chosen ids, completes the conflict target and is the column
 * whose values `upsert` returns. Together with `user_id` it must therefore be unique in the table.
 */
interface Table {
  name: string
  key: string
  columns: readonly string[]
  later: readonly (readonly string[])[]
}
const WORDS: Table = {
  name: 'user_word_progress',
  key: 'word_id',
  columns: ['user_id', ...Object.keys(rows.wordProgress)],
  later: [FINISHED, ATTEMPT, STATES, STREAK, SOURCE, CLOCK, SCHEDULER, WEAKNESS],
}
const PHRASES: Table = {
  name: 'user_phrase_progress',
  key: 'phrase_id',
  columns: ['user_id', ...Object.keys(rows.phraseProgress)],
  later: [FINISHED, MISTAKE, STATES, STREAK, SOURCE, CLOCK],
}
const UNMATCHED: Table = {
  name: 'user_unmatched_word_progress',
  key: 'user_entry_id',
  columns: ['user_id', ...Object.keys(rows.unmatchedProgress)],
  later: [FINISHED, MISTAKE, STATES, STREAK, CLOCK],
}

/** Rows changed since a moment, or all. */
export function getProgressHistory(
  userId: string,
  since?: string | null,
  options?: HistoryOptions,
): Promise<rows.Remote<rows.WordProgressRow>[]> {
  return history(WORDS, userId, since, options)
}

export async function getOwnProgress(since?: string | null): Promise<rows.Remote<rows.WordProgressRow>[]> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext()
  return user ? getProgressHistory(user.id, since, { sessionIdentity }) : []
}

export function getPhraseProgressHistory(
  userId: string,
  since?: string | null,
  options?: HistoryOptions,
): Promise<rows.Remote<rows.PhraseProgressRow>[]> {
  return history(PHRASES, userId, since, options)
}

export async function getOwnPhraseProgress(since?: string | null): Promise<rows.Remote<rows.PhraseProgressRow>[]> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext()
  return user ? getPhraseProgressHistory(user.id, since, { sessionIdentity }) : []
}

export async function getOwnUnmatchedProgress(since?: string | null): Promise<rows.Remote<rows.UnmatchedProgressRow>[]> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext()
  return user ? getUnmatchedProgressHistory(user.id, since, { sessionIdentity }) : []
}

/** Of entries of users' word books that are no official content. */
export function getUnmatchedProgressHistory(
  userId: string,
  since?: string | null,
  options?: HistoryOptions,
): Promise<rows.Remote<rows.UnmatchedProgressRow>[]> {
  return history(UNMATCHED, userId, since, options)
}

async function history<Row>(table: Table, userId: string, since?: string | null, { ids, ...options }: HistoryOptions = {}): Promise<Row[]> {
  // Taken once, before the first request, so that all batches and pages run under one identity
  // even if the session changes meanwhile.
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  // Strictly later, so a row whose `updated_at` equals `since` isn't sent again. Without `since`
  // the filter is dropped and the whole history is read.
  const changed = since ? at`&updated_at=gt.${since}` : ''
  // In the order of the key: a row that changes between two pages stays where it is, so that none is skipped.
  const read = (chosen = '') =>
    withKnownColumns(table.columns, table.later, columns => {
      const path = select(table.name, columns) + at`&user_id=eq.${userId}&order=${table.key}`
      return cloud.pagedRest<Row>(path + changed + chosen, 500, { ...options, sessionIdentity })
    })
  // An empty `ids` array still goes to the batches and doesn't turn into a read of everything;
  // only a missing `ids` does that. Duplicates go first, because an id in two batches would bring
  // its row back twice.
  return ids ? inBatches(distinct(ids), batch => read(at`&${table.key}=in.(${batch})`)) : read()
}

/** Gives the ids of the words whose row was stored. One that doesn't know the stored state is passed over. */
export function upsertProgress(list: readonly rows.WordProgressRow[], options?: WriteOptions) {
  return upsert(WORDS, list, options)
}

export function upsertPhraseProgress(list: readonly rows.PhraseProgressRow[], options?: WriteOptions) {
  return upsert(PHRASES, list, options)
}

/**
 * The ids come from the backend's answer and not from `list`, so fewer may come back than were
 * sent, and a caller must not count the missing ones as stored. An empty list ends the call before
 * the session is even asked for.
 */
async function upsert(table: Table, list: readonly rows.CloudProgressRow[], options?: WriteOptions): Promise<string[]> {
  if (!list.length) return []
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(options)
  if (!user) return []
  // The body is built inside the callback because it has to fit the columns that this call was
  // given. `user_id` is set after the spread, so a row can't name another account.
  const stored = await withKnownColumns(table.columns, table.later, columns =>
    cloud.rest<Record<string, string>[]>(at`${table.name}?on_conflict=user_id,${table.key}&select=${table.key}`, {
      method: 'POST',
      prefer: MERGE_AND_TELL,
      // A backend without the state clock keeps that time as the row's own.
      body: list.map(row => known(columns, { ...row, updated_at: row.updated_at || row.client_state_updated_at, user_id: user.id })),
      sessionIdentity,
    }),
  )
  return stored.map(row => row[table.key])
}

/** When the account's learning history was last emptied. */
export function getLearningHistoryReset(options?: CallOptions): Promise<{ reset_at: string | null } | null> {
  return cloud.rpc('get_learning_history_reset', {}, options)
}

/** Study seconds by day and user word book. */
export async function getOwnUserWordbookStudyTime(): Promise<rows.WordbookTimeRow[]> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext()
  if (!user) return []
  // Many rows can share a date, so the word book completes the order that paging relies on.
  const path = select('user_wordbook_study_time', rows.wordbookTime) + at`&user_id=eq.${user.id}&order=study_date,wordbook_id`
  return cloud.pagedRest(path, 500, { sessionIdentity })
}
