import { markUnsent, unsentMark } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { applyAnswer } from '../engine/answer.ts'
import { change } from '../engine/change.ts'
import { clone } from '../engine/clone.ts'
import { answeredType } from '../engine/items.ts'
import type { Loose } from '../engine/loose.ts'
import {
  day0Passed,
  localProgressStateClock,
  looksMarked,
  manualMasterProgress,
  remoteProgressStateClock,
  statesOf,
} from '../engine/progress.ts'
import { createSession, makeQueueItem } from '../engine/session.ts'
import { clockAfter, nextNaturalDay, stateClockAfter, timestampOf } from '../engine/study-day.ts'
import type { ContentType, DailyDelta, LearningEvent, ProgressEntry, StudyQueueItem } from '../engine/types.ts'
import { markBucket } from './marks.ts'
import { changeProgress, progressKeyOf } from './progress.ts'

/**
 * What an entry says follows from the answers of all devices: those that it doesn't know yet are given once more on top of it. It names
 * what it knows: whichever of its copies is left when a page ends, each answer counts once.
 */

export const answeredAt = (event: LearningEvent) => timestampOf(event.created_at)
const idOf = (event: LearningEvent) => String(event.user_entry_id ?? event.phrase_id ?? event.word_id)
/** Where the answer's item has its entry in the progress map. */
export const keyOf = (event: LearningEvent) => progressKeyOf(answeredType(event), idOf(event))
export const revisionOf = (event: LearningEvent) => event.source_revision_id || event.revision_id || null

/** By this an entry names the answer. */
const stateClockOf = (event: LearningEvent) => event._state_clock ?? answeredAt(event)

/** Answers by the key of their item's entry, in the order in which they were given, also when the device's clock was put back in between. */
export function byItem(answers: readonly LearningEvent[]): Map<string, LearningEvent[]> {
  const items = new Map<string, LearningEvent[]>()
  for (const event of [...answers].sort((a, b) => stateClockOf(a) - stateClockOf(b))) {
    const given = items.get(keyOf(event))
    if (given) given.push(event)
    else items.set(keyOf(event), [event])
  }
  return items
}

/** The answers on one item that the backend's entry doesn't know. An entry that knows one knows all before it. */
function unknownTo(entry: Partial<ProgressEntry> | null | undefined, answers: readonly LearningEvent[]): LearningEvent[] {
  if (!entry) return [...answers]
  const states = statesOf(entry)
  return answers.slice(answers.findLastIndex(event => event._built_on || states.includes(stateClockOf(event))) + 1)
}

/** Remembers which answers the backend's row knows: it names only its last states, and may have forgotten theirs next time. */
export function noteKnown(row: Loose, answers: readonly LearningEvent[] = []) {
  const unknown = unknownTo({ clientStateUpdatedAt: remoteProgressStateClock(row), stateClocks: row.state_clocks as number[] }, answers)
  for (const event of answers) if (!unknown.includes(event)) event._built_on = true
}

/** Those that the entries of the record know already. */
export function knownAnswers(answers: readonly LearningEvent[]): Set<LearningEvent> {
  const known = new Set(answers)
  for (const [key, given] of byItem(answers)) for (const event of unknownTo(state.progress[key], given)) known.delete(event)
  return known
}

/** What every answer adds to, however late it arrives. */
const COUNTS = ['reviewCount', 'correctCount', 'wrongCount', 'lapseCount', 'day0LapseCount'] as const

export interface Given {
  entry: ProgressEntry
  delta: DailyDelta
  item: StudyQueueItem
}

/** Gives an answer on top of an entry that doesn't know it. `earlier`: the item's entry as the device had it. */
export function giveAgain(
  event: LearningEvent,
  prior: ProgressEntry | null,
  earlier: Partial<ProgressEntry>,
  books?: ReadonlyMap<string, string>,
): Given {
  const contentType = answeredType(event)
  const id = idOf(event)
  const at = answeredAt(event)
  const last = prior?.lastAttemptAt || prior?.lastReviewed || 0
  const now = Math.max(at, last)
  const revisionId = revisionOf(event)
  const places = { contentType, bookId: event.book_id, phraseBookId: event.phrase_book_id, revisionId }
  const item = makeQueueItem(id, event.mode, {
    ...places,
    direction: event.direction,
    passNumber: event.pass_number,
    relearnStep: prior?.relearningStep || null,
  })
  const { progress, dailyDelta: delta } = applyAnswer({
    session: { ...createSession({ sessionId: event.session_id, now }), queue: [item] },
    item,
    progress: prior,
    firstAttemptCorrect: event.first_attempt_correct,
    now,
    eventId: event.event_id,
    userId: event.user_id,
  })
  // Learned further on another device, which asked the same: the answer counts, for its day as well, but doesn't decide when the item comes again.
  const asked = event.mode === 'review' && !prior?.relearningStep && (prior?.nextDue ?? 0) >= nextNaturalDay(now)
  const settled = prior && day0Passed(prior) && (last > at || (event.first_attempt_correct && asked))
  const counts = Object.fromEntries(COUNTS.map(name => [name, progress[name]]))
  // Learnt when it was answered, though another device that knew nothing of it has asked it since.
  if (day0Passed(progress) && !day0Passed(prior)) change(progress, { nextDue: nextNaturalDay(at), day0FinishedAt: at })
  // Made now: two devices never make the same state.
  const clock = stateClockAfter(Math.max(localProgressStateClock(prior), localProgressStateClock(earlier)))
  const entry: ProgressEntry = {
    ...(settled ? { ...prior, ...counts, lastAttemptAt: now } : progress),
    // Not by an answer to an item that the device knew as begun: its clock was put back then.
    firstStudied: at < (earlier.firstStudied ?? 0) ? progress.firstStudied : Math.min(progress.firstStudied ?? at, at),
    clientStateUpdatedAt: clock,
    stateClocks: [...statesOf(prior), stateClockOf(event)],
    wordKey: earlier.wordKey ?? prior?.wordKey,
    phraseKey: earlier.phraseKey ?? prior?.phraseKey,
    bookId: event.book_id ?? null,
    phraseBookId: event.phrase_book_id ?? null,
    userWordbookId: event.source_user_wordbook_id ?? books?.get(revisionId ?? '') ?? (revisionId ? (earlier.userWordbookId ?? null) : null),
    revisionId,
    userEntryId: contentType === 'unmatched' ? id : revisionId ? (earlier.userEntryId ?? null) : null,
    revisionItemId: revisionId ? (earlier.revisionItemId ?? null) : null,
  }
  // Both devices have finished its first day: the first one's counts.
  if (entry.day0FinishedAt && earlier.day0FinishedAt) entry.day0FinishedAt = Math.min(entry.day0FinishedAt, earlier.day0FinishedAt)
  return { entry, delta, item }
}

/** The answer on a user entry carries its progress. */
export function carryProgress(event: LearningEvent, entry: ProgressEntry, prior: ProgressEntry | null) {
  if (event.user_entry_id) change(event, { _progress_snapshot: clone(entry), _previous_progress: clone(prior ?? {}) })
}

/** The entry with the answers that wait and that it doesn't know. `own`: the item's entry as the device had it. */
function withAnswers(known: ProgressEntry, own: ProgressEntry | null, answers: readonly LearningEvent[]): ProgressEntry {
  let entry = known
  const unknown = unknownTo(known, answers)
  for (const event of unknown) {
    const prior = entry
    entry = giveAgain(event, prior, own ?? {}).entry
    carryProgress(event, entry, prior)
  }
  // Sent as one state, which follows from the one before and knows the last answer. User entries send each.
  if (entry !== known && entry.contentType !== 'unmatched') entry.stateClocks = [...statesOf(known), stateClockOf(unknown.at(-1)!)]
  return entry
}

/** An answer that was given on another page of the browser, while this one took in what other devices have learned, counts as well. */
export function takeWaitingAnswers() {
  for (const [key, answers] of byItem(state.pendingSync.learningEvents)) {
    const present = state.progress[key]
    // That of an older version doesn't tell what it knows.
    if (!present?.stateClocks) continue
    const entry = withAnswers(present, present, answers)
    if (entry !== present) changeProgress(key, entry)
  }
}

/** The backend's entry with what this device has done since and not sent yet: answers, and a mark as known. `own`: the device's entry. */
export function withOwnChanges(
  remote: ProgressEntry,
  own: ProgressEntry | null,
  answers: readonly LearningEvent[],
  type: ContentType,
  id: string,
): ProgressEntry {
  const entry = withAnswers(remote, own, answers)
  const marks = markBucket(type)
  const key = `${type}:${id}`
  if (!own || unsentMark('marks', key) === undefined || !marks[id]) return entry
  const clock = clockAfter(Math.max(localProgressStateClock(entry), localProgressStateClock(own)))
  const states = { clientStateUpdatedAt: clock, stateClocks: statesOf(entry) }
  const isMarkedThere = looksMarked(remote)
  if (!marks[id].isMasteredOverride) return isMarkedThere ? { ...own, ...states } : entry
  if (isMarkedThere && entry === remote) return entry
  const known: ProgressEntry = { ...manualMasterProgress(entry, clock), ...states }
  // The backend has the marked entry already, though not the mark, which alone remembers what was learned before.
  if (isMarkedThere) return known
  const updatedAt = clockAfter(marks[id].updatedAt)
  marks[id] = {
    ...marks[id],
    previousProgress: clone(entry),
    ...(type === 'unmatched' && { progressSnapshot: clone(known) }),
    updatedAt,
    masterUpdatedAt: updatedAt,
  }
  markUnsent('marks', key, updatedAt)
  return known
}
