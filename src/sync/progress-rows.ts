import type { UserVocabularyAnswer, UserVocabularyRoute } from '../cloud/learning/events.ts'
import { submitUserVocabularyAnswer } from '../cloud/learning/events.ts'
import type { WriteOptions } from '../cloud/rest.ts'
import type { CloudProgressRow } from '../cloud/rows.ts'
import { storeProgressEntry } from '../core/store/persist.ts'
import type { Loose } from '../engine/loose.ts'
import { localProgressStateClock, remoteProgressStateClock, statesOf } from '../engine/progress.ts'
import { isoTime, officialProgressFromRemote, phraseProgressRow, schedulingColumns, wordProgressRow } from '../engine/progress-rows.ts'
import type { ContentType, LearningEvent, ProgressEntry } from '../engine/types.ts'
import { entryAt, progressKeyOf, setProgress } from '../learning/progress.ts'

const firstText = (...values: unknown[]) => String(values.find(Boolean) ?? '').trim()
const afterPrefix = (key: string, prefix: string) => (key.startsWith(prefix) ? key.slice(prefix.length) : '')

/** What the backend gets of an entry. None for user entries, whose answers carry their progress, and for entries without an id. */
export function toCloudProgressRow(key: string): CloudProgressRow | null {
  const entry = entryAt(key)
  const type = entry?.contentType
  if (!entry || type === 'unmatched') return null
  if (type === 'phrase') {
    const phraseId = firstText(entry.contentId, afterPrefix(key, 'phrase:'))
    return phraseId ? { ...phraseProgressRow(entry), phrase_id: phraseId } : null
  }
  const wordId = firstText(entry.contentId, afterPrefix(key, 'id:'))
  if (!wordId) return null
  const word_key = firstText(entry.wordKey, afterPrefix(key, 'key:'), key.startsWith('id:') ? '' : key).toLowerCase()
  return { ...wordProgressRow(entry), word_id: wordId, word_key }
}

// Answers on user entries

/**
 * The entry's progress after the answer. Lapses travel as what the answer added, for other devices add theirs. Without the states that it
 * was built on, only the answer counts, on top of whatever the backend has.
 */
function unmatchedProgressPayload(event: LearningEvent, tellsStates: boolean) {
  const after: Partial<ProgressEntry> = event._progress_snapshot ?? entryAt(progressKeyOf('unmatched', event.user_entry_id ?? '')) ?? {}
  const before = event._previous_progress ?? {}
  const added = (field: 'lapseCount' | 'day0LapseCount') => Math.max(0, (after[field] || 0) - (before[field] || 0))
  return {
    ...schedulingColumns(after),
    status: after.status || 'unknown',
    lapse_increment: added('lapseCount'),
    day0_lapse_increment: added('day0LapseCount'),
    ...(tellsStates && { state_clocks: statesOf(after) }),
    updated_at: isoTime(localProgressStateClock(after)) ?? isoTime(event.created_at) ?? new Date().toISOString(),
  }
}

type UnmatchedAnswer = UserVocabularyRoute | UserVocabularyRoute[]

/** Sends one answer on a user entry. */
export async function submitUnmatchedLearningEvent(
  event: LearningEvent,
  options?: WriteOptions,
  tellsStates = true,
): Promise<UnmatchedAnswer> {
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
      progress: unmatchedProgressPayload(event, tellsStates),
    },
  }
  return submitUserVocabularyAnswer(answer, options)
}

function put(key: string, entry: ProgressEntry) {
  setProgress(key, entry)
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
  const target = firstText(route.target_id, route.target_word_id, route.target_phrase_id)
  const id = firstText(event.user_entry_id)
  if (!target || !id) return
  const own = progressKeyOf('unmatched', id)
  const snapshot = event._progress_snapshot ?? entryAt(own)
  const official = progressKeyOf(type, target)
  const row: Loose = route.progress ?? {}
  const snapshotClock = localProgressStateClock(snapshot)
  const present = localProgressStateClock(entryAt(official))
  const clock = remoteProgressStateClock(row, snapshotClock, false)
  if (!entryAt(official) || clock >= present) put(official, officialProgressFromRemote(type, target, row, snapshot, clock))
  put(own, mergeMarker(id, type, target, Date.now(), Math.max(clock, snapshotClock, present)))
}
