/*
 * Carries learning events and daily statistics between the app and the backend. Progress, events
 * and the day's increment can go together in one procedure call; when the backend lacks that
 * procedure, the caller gets null and has to send them through the separate functions. Writes take
 * the user from the session's write context and put that id on each row. Events and increments
 * carry ids of their own, so sending them again after a lost answer doesn't count them twice.
 * Reads are paged, and those of daily rows cope with a backend that lacks newer columns.
 */
import { type BookTimes, COUNTERS, type Counts, type DailyAcknowledgement, type DailyIncrementBatch } from '../../engine/daily-sync.ts'
import type { LearningEvent, StatusEvent, StudyDay } from '../../engine/types.ts'
import { cloud } from '../cloud.ts'
import { AppError, errorStatus, serverCode, sessionChangedError } from '../errors.ts'
import { at, complete, inBatches, KEEP_FIRST, known, select, type WriteOptions } from '../rest.ts'
import * as rows from '../rows.ts'
import { isMissing, withKnownColumns } from '../schema.ts'
import type { CallOptions } from '../session.ts'

const BATCH = 100
const NO_PROCEDURE = 'PGRST202'

/** Columns that were added together, newest first. */
const LATER_DAILY = [
  ['asked_new', 'planned_for'],
  ['planned_at'],
  ['client_state_updated_at'],
  Object.keys(rows.studyDaily).filter(column => column.includes('phrase')),
  ['correct_answers', 'wrong_answers'],
]
/** An answer on an entry of a user's word book, with the entry's progress after it. */
export interface UserVocabularyAnswer {
  eventId: string
  entryId: string
  sessionId: string
  revisionId?: string | null
  payload: Record<string, unknown>
}

/** An answer on a phrase or an entry. Only one on official content carries `question_result`. */
export interface OtherEventRow {
  user_id: string
  created_at: string
  phrase_id?: string
  user_entry_id?: string
  question_result?: string
  first_attempt_correct: boolean
  response_time_ms: number | null
  voided_at?: string | null
}

/** Where the answer was counted: an entry can have become official content meanwhile. */
export interface UserVocabularyRoute {
  /** `stale`: not counted, for it was built on an older state than `progress`. */
  route?: 'official_word' | 'official_phrase' | 'unmatched' | 'stale'
  target_id?: string | null
  target_word_id?: string | null
  target_phrase_id?: string | null
  progress?: Partial<rows.WordProgressRow & rows.PhraseProgressRow> | null
}

/**
 * Goes by `COUNTERS` and not by the keys given, so each counter is sent under its column's name,
 * and a missing one as 0.
 */
const counts = (values: Counts = {}) => Object.fromEntries(COUNTERS.map(([field, column]) => [column, Number(values[field] ?? 0)]))

/**
 * Book ids stay as keys; a time that a book lacks is sent as 0.
 */
const bookTimes = (books: BookTimes = {}) =>
  Object.fromEntries(
    Object.entries(books).map(([id, { studySeconds = 0, phraseStudySeconds = 0 }]) => [
      id,
      { study_seconds: studySeconds, phrase_study_seconds: phraseStudySeconds },
    ]),
  )

/**
 * Shared by the single increment and the combined batch, so both send the same parameters for the
 * same batch id.
 */
const dailyIncrement = (batch: DailyIncrementBatch) => ({
  p_batch_id: batch.id,
  p_study_date: batch.day,
  p_delta: counts(batch.delta),
  p_floor: counts(batch.floor),
  p_snapshot: batch.snapshot,
  p_book_delta: bookTimes(batch.bookDelta),
  p_book_floor: bookTimes(batch.bookFloor),
  p_reset_at: batch.resetAt ? new Date(batch.resetAt).toISOString() : null,
})

/**
 * Shared by all calls in this module. Once false, it stays so until the module is loaded anew,
 * which spares a failing request on each sync.
 */
let batchSupported = true

export function upsertLearningEvents(events: readonly LearningEvent[], options?: WriteOptions) {
  return insert('learning_events', 'event_id', rows.wordEvent, events, options)
}

export function upsertPhraseLearningEvents(events: readonly LearningEvent[], options?: WriteOptions) {
  return insert('phrase_learning_events', 'event_id', rows.phraseEvent, events, options)
}

export function insertEvents(events: readonly StatusEvent[], options?: WriteOptions) {
  return insert('study_events', 'client_event_id', rows.statusEvent, events, options)
}

/** Events that the backend has stay as they are. */
async function insert(table: string, key: string, example: object, events: readonly object[], options?: WriteOptions) {
  if (!events.length) return
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext(options)
  // Without a user nothing is sent and the promise still resolves.
  if (!user) return
  // `user_id` comes last, so it replaces one that the event may bring along.
  const body = events.map(event => ({ ...complete(example, event), user_id: user.id }))
  // `key` names the column by which the backend recognises an event it already has; the wrong one
  // would defeat the rule above.
  await cloud.rest(at`${table}?on_conflict=${key}`, { method: 'POST', prefer: KEEP_FIRST, body, sessionIdentity })
}

/** Answers on official words, voided ones included. */
export async function getLearningEventsHistory(
  userId: string,
  updatedSince?: string | null,
  createdSince?: string | null,
  options?: CallOptions,
): Promise<rows.Remote<rows.WordEventRow>[]> {
  const path = select('learning_events', ['user_id', ...Object.keys(rows.wordEvent), 'voided_at'])
  // Rows changed exactly at `updatedSince` are left out, while those created exactly at
  // `createdSince` are included. With neither, the whole history is read.
  const filters = (updatedSince ? at`&updated_at=gt.${updatedSince}` : '') + (createdSince ? at`&created_at=gte.${createdSince}` : '')
  try {
    return await cloud.pagedRest(path + at`&user_id=eq.${userId}&order=created_at,event_id` + filters, 500, options)
  } catch (error) {
    // A backend without this table counts as an empty history; other failures go on to the caller.
    if (isMissing(error, ['learning_events'])) return []
    throw error
  }
}

/** Answers on official phrases, or on entries of users' word books, with all that the backend keeps of them. */
export const getOtherEventsHistory = (
  table: 'phrase_learning_events' | 'user_unmatched_learning_events',
  userId: string,
  options?: CallOptions,
): Promise<OtherEventRow[]> => cloud.pagedRest(at`${table}?select=*&user_id=eq.${userId}&order=created_at,event_id`, 500, options)

/** Sends one answer; the same event id is counted once. */
export async function submitUserVocabularyAnswer(answer: UserVocabularyAnswer, options?: CallOptions) {
  const { eventId, entryId, sessionId, revisionId = null, payload } = answer
  // The three ids must be there before anything is sent. `revisionId` may be missing and then goes
  // as null.
  if (!eventId || !entryId || !sessionId) throw new AppError('未匹配词学习记录缺少身份字段')
  return cloud.rpc<UserVocabularyRoute | UserVocabularyRoute[]>(
    'submit_user_vocabulary_answer',
    { p_event_id: eventId, p_entry_id: entryId, p_session_id: sessionId, p_payload: payload ?? {}, p_revision_id: revisionId },
    options,
  )
}

// Daily statistics

/** Newest day first. */
export function getDailyHistory(userId: string, since?: string | null, options: CallOptions = {}): Promise<rows.Remote<rows.PastDayRow>[]> {
  // Settled outside the callback below, so that each run of it, with whichever columns, reads for
  // the same session.
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  const changed = since ? at`&updated_at=gt.${since}` : ''
  return withKnownColumns(['user_id', ...Object.keys(rows.pastDay)], LATER_DAILY, columns => {
    const path = select('study_daily', columns) + at`&user_id=eq.${userId}&order=study_date.desc`
    return cloud.pagedRest(path + changed, 500, { ...options, sessionIdentity })
  })
}

/**
 * The keys are the columns asked for, and the values give the row its type; the zeros and empty
 * strings are not defaults.
 */
const classDay = {
  user_id: '',
  study_date: '',
  target_new: 0,
  asked_new: null as number | null,
  new_words: 0,
  new_phrases: 0,
  reviewed_words: 0,
  reviewed_phrases: 0,
}

/** What several learners have learnt since this day. Oldest day first. */
export const getDaysOfClass = (userIds: readonly string[], since: StudyDay, options?: CallOptions): Promise<(typeof classDay)[]> =>
  withKnownColumns(Object.keys(classDay), LATER_DAILY, columns =>
    inBatches(userIds, ids => {
      const path = select('study_daily', columns) + at`&user_id=in.(${ids})&study_date=gte.${since}&order=study_date,user_id`
      return cloud.pagedRest(path, 500, options)
    }),
  )

export async function getOwnDaily(since?: string | null): Promise<rows.Remote<rows.PastDayRow>[]> {
  const { user, identity: sessionIdentity } = await cloud.learningWriteContext()
  // The identity comes from the same context as the user, so the rows are read under the session
  // that named this id.
  return user ? getDailyHistory(user.id, since, { sessionIdentity }) : []
}

/** Adds what this device has counted; the same batch is counted once. */
export async function applyDailyIncrement(batch: DailyIncrementBatch, options?: CallOptions): Promise<DailyAcknowledgement> {
  try {
    return await cloud.rpc('apply_study_daily_increment', dailyIncrement(batch), options)
  } catch (error) {
    // Either sign is enough here, the status or the code, to tell that the procedure is absent.
    // The caller then gets a message that can be shown; other errors pass unchanged.
    if (errorStatus(error) !== 404 && serverCode(error) !== NO_PROCEDURE) throw error
    throw new AppError('学习统计同步服务需要更新，记录已保存在本机，请稍后重试')
  }
}

/** Stores progress, answers and the day's increment together or not at all. Null: the backend can't, they go one by one. */
export async function applyLearningSyncBatch(
  progress: readonly rows.WordProgressRow[],
  events: readonly LearningEvent[],
  batch: DailyIncrementBatch,
  options: WriteOptions = {},
): Promise<DailyAcknowledgement | null> {
  const sessionIdentity = options.sessionIdentity ?? cloud.sessionIdentity()
  cloud.assertSessionIdentity(sessionIdentity)
  // Comes before the write context is asked for, so a backend known to lack the procedure costs no
  // request here.
  if (!batchSupported) return null
  // Each list has its own limit: 100 rows with 100 events pass, 101 of either don't. A day's
  // increment alone is refused too, and has to go through `applyDailyIncrement`.
  if (progress.length > BATCH || events.length > BATCH || progress.length + events.length === 0) throw new AppError('学习同步批次无效')
  const { user } = await cloud.learningWriteContext({ ...options, sessionIdentity })
  // The account may have changed during the wait above, and the rows below are about to be given
  // its user id.
  cloud.assertSessionIdentity(sessionIdentity)
  // Throws where `insert` just returns, because null would tell the caller to send the parts one
  // by one.
  if (!user) throw sessionChangedError()
  const body = {
    p_progress: progress.map(row => ({ ...known(Object.keys(rows.wordProgress), row), user_id: user.id })),
    p_events: events.map(event => ({ ...complete(rows.wordEvent, event), user_id: user.id })),
    p_daily: dailyIncrement(batch),
  }
  try {
    const answer = await cloud.rpc<DailyAcknowledgement & { daily?: { user_id?: string } }>('apply_learning_sync_batch', body, {
      sessionIdentity,
    })
    // Only an answer that names this user and this day counts as an acknowledgement. Anything
    // else, an empty answer included, ends in the error at the bottom.
    if (answer?.daily?.user_id === user.id && answer.daily.study_date === batch.day) return answer
  } catch (error) {
    // Both signs are required here, for what follows switches batches off for good. A 404 with
    // another code is thrown on and leaves them enabled.
    if (errorStatus(error) !== 404 || serverCode(error) !== NO_PROCEDURE) throw error
    batchSupported = false
    return null
  }
  throw new AppError('学习同步结果无效')
}
