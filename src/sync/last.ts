import { applyDailyIncrement, insertEvents, upsertLearningEvents, upsertPhraseLearningEvents } from '../cloud/learning/events.ts'
import { getLearningHistoryReset, upsertPhraseProgress, upsertProgress } from '../cloud/learning/progress.ts'
import { inBatches } from '../cloud/rest.ts'
import type { PhraseProgressRow, WordProgressRow } from '../cloud/rows.ts'
import type { SessionIdentity } from '../cloud/session.ts'
import { upsertSettings } from '../cloud/settings.ts'
import { learningCommitInFlight } from '../core/answer-lock.ts'
import { waitingKeys } from '../core/outbox.ts'
import type { SettingName } from '../core/settings/table.ts'
import { learningStoreOwnerId, state } from '../core/state.ts'
import { markOutboxSynced, saveDaily } from '../core/store/learning-store.ts'
import { queueWebLearningWrite, webLearningWritesSettled, webStoreReady } from '../core/store/persist.ts'
import { hasPending, prepareBatch } from '../engine/daily-sync.ts'
import { timestampOf } from '../engine/study-day.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { waitingAnswers } from './answers.ts'
import { persistDailySyncState, settleDay, studyDailyRow, wordStages } from './daily.ts'
import { markToSend, upsertMarks } from './marks.ts'
import { hasSyncableCloudChanges } from './outbox.ts'
import { submitUnmatchedLearningEvent, toCloudProgressRow } from './progress-rows.ts'
import { settingsRow } from './settings.ts'

/**
 * Sends what the account that is being left has learned and not sent yet: on a device that many use it may never sign in again. The records
 * are taken at once; what follows the first wait needs nothing of the page. This may end after any step: what the device still holds goes
 * when the account comes back, and counts once.
 */
export async function sendLast(sessionIdentity: SessionIdentity): Promise<void> {
  if (!webStoreReady() || learningCommitInFlight() || !hasSyncableCloudChanges()) return
  const options = { sessionIdentity }
  const resetAt = state.ui.learningHistoryResetAt || 0
  const progress = waitingKeys('progress').flatMap(key => toCloudProgressRow(key) ?? [])
  const answers = waitingAnswers()
  const { events } = state.pendingSync
  const marks = waitingKeys('marks').flatMap(markToSend)
  const changed = waitingKeys('settings') as SettingName[]
  const settings = settingsRow(changed)
  const stages = wordStages()
  const days = waitingKeys('daily').map(day => {
    settleDay(day)
    const [record, snapshot] = [dailyRecord(day), studyDailyRow(day, stages)]
    const next = () => prepareBatch(record, { day, snapshot, resetAt }, () => crypto.randomUUID())
    return { day, record, batch: next(), next }
  })
  // The device has all of it first, with the ids under which the days count once.
  await Promise.all(days.map(({ day }) => persistDailySyncState(sessionIdentity.userId, day)))
  await webLearningWritesSettled()

  // On a history that was rewritten, or on what other devices have learned since, answers have to be given anew: that takes the account's records.
  if (timestampOf((await getLearningHistoryReset(options))?.reset_at) > resetAt) return
  const words = progress.filter((row): row is WordProgressRow => 'word_id' in row)
  const phrases = progress.filter((row): row is PhraseProgressRow => 'phrase_id' in row)
  const stored = [
    ...(await inBatches(words, part => upsertProgress(part, options))),
    ...(await inBatches(phrases, part => upsertPhraseProgress(part, options))),
  ]
  if (stored.length < progress.length) return
  for (const answer of answers.filter(({ user_entry_id }) => user_entry_id)) {
    // One from an earlier version doesn't hold its progress, which has left the page.
    if (!answer._progress_snapshot) return
    const [counted] = [await submitUnmatchedLearningEvent(answer, options)].flat()
    if (counted?.route === 'stale') return
  }
  await inBatches(answers, async part => {
    const official = part.filter(({ user_entry_id }) => !user_entry_id)
    await upsertLearningEvents(
      official.filter(({ phrase_id }) => !phrase_id),
      options,
    )
    await upsertPhraseLearningEvents(
      official.filter(({ phrase_id }) => phrase_id),
      options,
    )
    return []
  })
  // When the account comes back, its words may have gone on so far elsewhere that nobody could tell whether they know these answers.
  const sent = answers.map(({ event_id }) => event_id)
  await queueWebLearningWrite(() => markOutboxSynced(sessionIdentity.userId, sent))
  for (const { day, record, batch, next } of days) {
    await applyDailyIncrement(batch, options)
    record.syncV1!.batch = null
    // An upload that failed had its own amounts, and more was counted since. Should the account be back already, it sends that itself.
    if (!hasPending(record) || learningStoreOwnerId() === sessionIdentity.userId) continue
    const rest = next()
    await queueWebLearningWrite(() => saveDaily(sessionIdentity.userId, day, record))
    await applyDailyIncrement(rest, options)
  }
  await inBatches(events, async part => [await insertEvents(part, options)])
  await inBatches(marks, async part => [await upsertMarks(part, options)])
  if (changed.length > 0) await upsertSettings(settings, options)
}
