import { cloud } from '../cloud/cloud.ts'
import { at, distinct, inBatches } from '../cloud/rest.ts'
import type { CallOptions } from '../cloud/session.ts'
import { addAnswer, markUnsent } from '../core/outbox.ts'
import { type State, state } from '../core/state.ts'
import { answeredType } from '../engine/items.ts'
import { getCurrentStudyDay } from '../engine/study-day.ts'
import type { LearningEvent } from '../engine/types.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { answeredAt, carryProgress, giveAgain, keyOf, revisionOf } from '../learning/own-changes.ts'
import { changeProgress, entryAt } from '../learning/progress.ts'
import { countAnswer, countersOf } from '../study/answer-result.ts'

// Which answers still count

/** What the backend says of answers that wait on this device. */
export interface Verdicts {
  /** Answers that go on counting, and that the backend doesn't hold yet. */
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

/** The entry of a user's word book through which the item was learned. */
const entryOf = (event: LearningEvent) => event.user_entry_id ?? state.progress[keyOf(event)]?.userEntryId

/** What was learned from an own word book alone goes with it. A teacher's leaves its learners the official words. */
function outlivesBook(event: LearningEvent, ownerId: string): boolean {
  const { userWordbookAudience, userWordbookOwnerId } = state.progress[keyOf(event)] ?? {}
  return userWordbookAudience === 'teacher' && userWordbookOwnerId !== ownerId
}

/** A copy of the answer, without its word book where that is gone. */
export function copyOfAnswer(event: LearningEvent, books: Verdicts['books']): LearningEvent {
  const revision = revisionOf(event)
  const isGone = revision !== null && !books.has(revision)
  return { ...event, ...(isGone && { source_user_wordbook_id: null, source_revision_id: null, revision_id: null }) }
}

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
  // An entry that stands in another book as well outlives this one, as with the backend.
  const entries = await visibleIds(
    'user_vocabulary_entries',
    events.flatMap(event => entryOf(event) ?? []),
    options,
  )
  const accessible = events.filter(event => {
    const revision = revisionOf(event)
    const book = event.source_user_wordbook_id
    if (event.user_entry_id) return entries.has(event.user_entry_id)
    if (!revision) return !book
    if (!verdicts.books.has(revision)) return entries.has(entryOf(event) ?? '') || outlivesBook(event, ownerId)
    return !book || verdicts.books.get(revision) === book
  })
  const { held } = verdicts
  for (const [type, table] of Object.entries(TABLES)) {
    const ids = accessible.filter(event => answeredType(event) === type).map(event => event.event_id)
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

/**
 * Gives an answer once more, on top of what the backend knows. `former` is what the device had before; `applied`: the backend has the
 * progress already, though not the answer.
 */
export function replayAnswer(
  event: LearningEvent,
  former: Readonly<Pick<State, 'progress' | 'activity'>>,
  books: ReadonlyMap<string, string>,
  applied: boolean,
) {
  const key = keyOf(event)
  const prior = entryAt(key)
  const { entry, delta, item } = giveAgain(event, prior, former.progress[key] ?? event._progress_snapshot ?? {}, books)
  if (!applied) {
    changeProgress(key, entry)
    carryProgress(event, entry, prior)
    // What the backend once built on it is gone.
    delete event._built_on
  }
  addAnswer(event)

  const now = answeredAt(event)
  const day = getCurrentStudyDay(now)
  const record = dailyRecord(day)
  // Also when that answer came later.
  const last = prior?.actualReviewedAt ?? 0
  const reviewedToday = last > 0 && (applied ? last < now : last !== now) && getCurrentStudyDay(last) === day
  // Another device may have counted the item from its progress: then the backend's day is no shorter than this one's was.
  const { learned, reviewed } = countersOf(item.contentType)
  const isMissing = ([, count]: typeof learned | typeof reviewed) => !applied || (former.activity[day]?.[count] ?? 0) > record[count]
  // Another device may have begun it later: what it told of the answer was for that day.
  const begins = entry.firstStudied === now && getCurrentStudyDay(prior?.firstStudied ?? 0) !== day
  const isNew = applied ? prior?.firstStudied === now : delta.newItems > 0 || begins
  const reviewedItemId = !reviewedToday && isMissing(reviewed) ? delta.reviewedItemId : null
  countAnswer(record, { ...delta, newItems: isNew && isMissing(learned) ? 1 : 0, reviewedItemId }, item, now)
  markUnsent('daily', day, record.updatedAt)
}
