import { cloud } from '../cloud/cloud.ts'
import { at, distinct, inBatches } from '../cloud/rest.ts'
import type { CallOptions } from '../cloud/session.ts'
import { addAnswer, markUnsent } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { applyAnswer } from '../engine/answer.ts'
import { clone } from '../engine/clone.ts'
import { localProgressStateClock } from '../engine/progress.ts'
import { createSession, makeQueueItem } from '../engine/session.ts'
import { getCurrentStudyDay, timestampOf } from '../engine/study-day.ts'
import type { ContentType, LearningEvent, ProgressEntry } from '../engine/types.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { progressKeyOf } from '../learning/progress.ts'
import { countAnswer } from '../study/answer-result.ts'

export const answeredAt = (event: LearningEvent) => timestampOf(event.created_at)
const typeOf = (event: LearningEvent): ContentType => (event.user_entry_id ? 'unmatched' : event.phrase_id ? 'phrase' : 'word')
const revisionOf = (event: LearningEvent) => event.source_revision_id || event.revision_id || null

// Which answers still count

/** What the backend says of answers that wait on this device. */
export interface Verdicts {
  /** Answers whose word book still exists, and that the backend doesn't hold yet. */
  retained: Set<string>
  /** Answers that the backend holds. */
  held: Set<string>
  /** All that were looked at. */
  judged: Set<string>
  /** The word books of the revisions that the account can see. */
  books: Map<string, string>
}
export const noVerdicts = (): Verdicts => ({ retained: new Set(), held: new Set(), judged: new Set(), books: new Map() })

const TABLES = { word: 'learning_events', phrase: 'phrase_learning_events', unmatched: 'user_unmatched_learning_events' } as const

export async function judgeAnswers(ownerId: string, events: readonly LearningEvent[], verdicts: Verdicts, options: CallOptions) {
  const revisions = distinct(events.map(revisionOf))
  const visible = await inBatches(revisions, ids =>
    cloud.pagedRest<{ id: string; wordbook_id: string }>(
      at`user_wordbook_revisions?select=id,wordbook_id&id=in.(${ids})&order=id`,
      100,
      options,
    ),
  )
  for (const { id, wordbook_id } of visible) verdicts.books.set(id, wordbook_id)
  const accessible = events.filter(event => {
    const revision = revisionOf(event)
    const book = event.source_user_wordbook_id
    if (!revision) return !book && !event.user_entry_id
    return verdicts.books.has(revision) && (!book || verdicts.books.get(revision) === book)
  })
  const { held } = verdicts
  for (const [type, table] of Object.entries(TABLES)) {
    const ids = accessible.filter(event => typeOf(event) === type).map(event => event.event_id)
    const rows = await inBatches(ids, batch =>
      cloud.pagedRest<{ event_id: string }>(
        at`${table}?select=event_id&user_id=eq.${ownerId}&event_id=in.(${batch})&order=event_id`,
        100,
        options,
      ),
    )
    for (const { event_id } of rows) held.add(event_id)
  }
  for (const { event_id } of events) verdicts.judged.add(event_id)
  for (const { event_id } of accessible) if (!held.has(event_id)) verdicts.retained.add(event_id)
}

/** Which of these rows the account can still see. */
export async function visibleIds(table: 'user_wordbooks' | 'user_vocabulary_entries', ids: readonly string[], options: CallOptions) {
  const rows = await inBatches(distinct(ids), batch =>
    cloud.pagedRest<{ id: string }>(at`${table}?select=id&id=in.(${batch})&order=id`, 100, options),
  )
  return new Set(rows.map(({ id }) => id))
}

// Giving an answer again

/** Gives an answer once more, on top of what the backend knows. `former` is the progress that the device had before. */
export function replayAnswer(event: LearningEvent, former: Readonly<Record<string, ProgressEntry>>, books: ReadonlyMap<string, string>) {
  const { progress } = state
  const type = typeOf(event)
  const id = String(event.user_entry_id ?? event.phrase_id ?? event.word_id)
  const key = progressKeyOf(type, id)
  const earlier: Partial<ProgressEntry> = former[key] ?? event._progress_snapshot ?? {}
  const now = answeredAt(event)
  const revisionId = revisionOf(event)
  const references = { contentType: type, bookId: event.book_id, phraseBookId: event.phrase_book_id, revisionId }
  const prior = Object.hasOwn(progress, key) ? progress[key] : null
  const item = makeQueueItem(id, event.mode, {
    ...references,
    direction: event.direction,
    passNumber: event.pass_number,
    relearnStep: prior?.relearningStep || null,
  })
  const { progress: next, dailyDelta } = applyAnswer({
    session: { ...createSession({ sessionId: event.session_id, now }), queue: [item] },
    item,
    progress: prior,
    firstAttemptCorrect: event.first_attempt_correct,
    now,
    eventId: event.event_id,
    userId: event.user_id,
  })

  // The backend may have the progress already, though not the answer.
  const applied = localProgressStateClock(prior) >= now
  const entry: ProgressEntry = applied
    ? { ...prior! }
    : {
        ...next,
        clientStateUpdatedAt: now,
        wordKey: earlier.wordKey ?? prior?.wordKey,
        phraseKey: earlier.phraseKey ?? prior?.phraseKey,
        bookId: event.book_id ?? null,
        phraseBookId: event.phrase_book_id ?? null,
        userWordbookId: event.source_user_wordbook_id ?? books.get(revisionId ?? '') ?? null,
        revisionId,
        userEntryId: type === 'unmatched' ? id : revisionId ? (earlier.userEntryId ?? null) : null,
        revisionItemId: revisionId ? (earlier.revisionItemId ?? null) : null,
      }
  progress[key] = entry
  if (!applied) markUnsent('progress', key, now)
  if (type === 'unmatched')
    Object.assign(event, { _progress_key: key, _progress_snapshot: clone(entry), _previous_progress: clone(prior ?? {}) })
  addAnswer(event)

  const day = getCurrentStudyDay(now)
  const record = dailyRecord(day)
  const reviewedToday = prior?.actualReviewedAt && prior.actualReviewedAt < now && getCurrentStudyDay(prior.actualReviewedAt) === day
  const newItems = applied ? (prior?.firstStudied === now ? 1 : 0) : dailyDelta.newItems
  countAnswer(record, { ...dailyDelta, newItems, ...(reviewedToday && { reviewedItemId: null }) }, item, now)
  markUnsent('daily', day, record.updatedAt)
}
