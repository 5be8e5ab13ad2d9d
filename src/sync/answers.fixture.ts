/*
 * Test helper that leaves the state as one correct answer to a word would: progress, the day's
 * totals and the waiting entries for all three are changed together. One `now` serves as the time
 * of each part, so tests can place an answer on a chosen day.
 */
import { state } from '../core/state.ts'
import { normalizeProgress, statesOf } from '../engine/progress.ts'
import { getCurrentStudyDay } from '../engine/study-day.ts'
import type { LearningEvent } from '../engine/types.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { setProgress } from '../learning/progress.ts'

/** Puts a right answer, with everything that belongs to it, into the record and the outbox. */
export function recordAnswer(wordId: string, now = Date.now(), fields: Partial<LearningEvent> = {}) {
  const { progress, pendingSync } = state
  const key = `id:${wordId}`
  const day = getCurrentStudyDay(now)
  const time = new Date(now).toISOString()
  // `fields` comes last and can replace any value, but only in the event: the progress key and the
  // day still follow from `wordId` and `now`.
  const event: LearningEvent = {
    event_id: crypto.randomUUID(),
    user_id: String(state.cloudOwnerId),
    word_id: wordId,
    session_id: 's',
    mode: 'new',
    direction: 'en_to_zh',
    pass_number: 1,
    first_attempt_correct: true,
    question_result: 'correct',
    response_time_ms: 1,
    explored_wrong_option_ids: [],
    created_at: time,
    updated_at: time,
    ...fields,
  }
  // After two reviews this gives 3, and the correct count is set to 3 as well, whatever it was
  // before.
  const reviewCount = (progress[key]?.reviewCount ?? 0) + 1
  const entry = normalizeProgress({
    wordId,
    firstStudied: now,
    updatedAt: now,
    reviewCount,
    correctCount: reviewCount,
    stateClocks: statesOf(progress[key]),
  })
  setProgress(key, entry)
  pendingSync.progress[key] = now
  pendingSync.learningEvents.push(event)
  const record = dailyRecord(day)
  record.totalActions += 1
  record.correctAnswers += 1
  record.updatedAt = now
  pendingSync.daily[day] = now
  return { event, key, entry }
}
