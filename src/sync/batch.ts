import { AppError } from '../cloud/errors.ts'
import { applyDailyIncrement, applyLearningSyncBatch } from '../cloud/learning/events.ts'
import type { WordProgressRow } from '../cloud/rows.ts'
import { clearMark, unsentMark, waitingKeys } from '../core/outbox.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { forgetAnswers, waitingAnswers } from './answers.ts'
import { clearDay, syncDailyIncrement, wordStages } from './daily.ts'
import { isDataRefusal, isHistoryRewritten } from './outbox.ts'
import { toCloudProgressRow } from './progress-rows.ts'
import type { SyncRun } from './run.ts'

const BATCH = 100

/** Of an official word, and not learned through a user word book. */
const isPlainWord = (record: object | null): boolean => {
  if (!record) return false
  const { word_id, phrase_id, user_entry_id, ...others } = record as Record<string, unknown>
  return (
    Boolean(word_id) &&
    !phrase_id &&
    !user_entry_id &&
    Object.entries(others).every(([name, value]) => !name.startsWith('source_') || value == null)
  )
}
const fits = (list: readonly unknown[]) => list.length > 0 && list.length <= BATCH

/**
 * What mostly waits goes in one request: the answers on some words of one day, or a day's study time. False when it has to go in several.
 * True also says that the history is still the one that the device knows.
 */
export async function syncWordLearningBatch(run: SyncRun): Promise<boolean> {
  await run.free()
  const [keys, events, days] = [waitingKeys('progress'), waitingAnswers(), waitingKeys('daily')]
  if (days.length !== 1) return false
  // An increment that was counted before is accepted whatever has happened to the history since.
  const onlyTime = keys.length + events.length === 0 && !dailyRecord(days[0]).syncV1?.batch
  if (!onlyTime && !(fits(keys) && fits(events))) return false
  if (waitingKeys('events').length || waitingKeys('marks').length || waitingKeys('settings').length) return false
  const sent = keys.map(key => ({ key, marker: unsentMark('progress', key)!, row: toCloudProgressRow(key) }))
  const rows = sent.map(({ row }) => row)
  if (![...rows, ...events].every(isPlainWord)) return false

  const [day] = days
  const marker = unsentMark('daily', day)!
  const stored = await run.after(
    syncDailyIncrement(run, day, wordStages(), async batch => {
      try {
        if (onlyTime) return await applyDailyIncrement(batch, run.options)
        return await applyLearningSyncBatch(rows as WordProgressRow[], events, batch, run.options)
      } catch (error) {
        // One of them is not accepted, or the history is another one by now. Nothing has been stored; on their own the others will be.
        if (isDataRefusal(error) || isHistoryRewritten(error)) return null
        throw error
      }
    }),
  )
  if (stored === false) return false
  if (!stored) throw new AppError('学习同步结果未确认')
  await forgetAnswers(run, events)
  for (const { key, marker } of sent) clearMark('progress', key, marker)
  clearDay(day, marker)
  return true
}
