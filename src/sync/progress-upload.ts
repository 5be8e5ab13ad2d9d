/*
 * Sends waiting progress in batches and clears a mark only once the backend reports that row's id
 * as stored. Keys become rows anew at the start of each attempt, so a retry sends what merging or
 * repair has left in the record. Rows that the backend passes over are fetched, merged and sent
 * again. A refusal goes to source repair first; failing that, a data refusal splits the batch
 * until one row is left to refuse, and other errors are thrown to the caller.
 */
import { AppError } from '../cloud/errors.ts'
import { getPhraseProgressHistory, getProgressHistory, upsertPhraseProgress, upsertProgress } from '../cloud/learning/progress.ts'
import type { PhraseProgressRow, WordProgressRow } from '../cloud/rows.ts'
import { clearMark, refuse, unsentMark, waitingKeys } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { storeProgressWhenIdle } from '../core/store/persist.ts'
import { byItem, noteKnown } from '../learning/own-changes.ts'
import { adoptOtherPages } from '../study/local-state.ts'
import { mergeRemotePhraseProgress, mergeRemoteProgress } from './merge.ts'
import { isDataRefusal } from './outbox.ts'
import { toCloudProgressRow } from './progress-rows.ts'
import type { SyncRun } from './run.ts'
import { repairMissingProgressSource, type SentProgress } from './source-repair.ts'

const BATCH = 100
/** Who answers the same words on two devices at once. */
const MOST_MERGES = 5

/** Sends the progress of every item that has changed. */
export async function sendProgress(run: SyncRun) {
  let keys = waitingKeys('progress')
  while (keys.length > 0) {
    // splice takes the batch off the list, so a key that was refused or has no row isn't met again
    // unless the list is read anew.
    const rebased = await upload(run, keys.splice(0, BATCH))
    // The history has been built anew: other keys wait now.
    if (rebased) keys = waitingKeys('progress')
  }
}

const rowsOf = (keys: readonly string[]): SentProgress[] =>
  keys.flatMap(key => {
    // Read together with the row: clearing then names the mark that was sent, not one set by a
    // later change.
    const marker = unsentMark('progress', key)
    const row = toCloudProgressRow(key)
    return row && marker !== undefined ? [{ key, marker, row }] : []
  })

const idOf = (row: object) => String((row as Partial<WordProgressRow>).word_id ?? (row as Partial<PhraseProgressRow>).phrase_id)

/** Other devices have learned more of these: their progress comes here, and what this device has done since goes on top of it. */
async function takeStored(run: SyncRun, passedOver: readonly SentProgress[]) {
  const ids = (type: 'word_id' | 'phrase_id') => passedOver.flatMap(({ row }) => (type in row ? [idOf(row)] : []))
  const options = (type: 'word_id' | 'phrase_id') => ({ ...run.options, ids: ids(type) })
  const words = await run.after(getProgressHistory(run.ownerId, null, options('word_id')))
  const phrases = await run.after(getPhraseProgressHistory(run.ownerId, null, options('phrase_id')))
  await run.after(adoptOtherPages())
  // Nothing is awaited between this and the merge, so no answer can begin to be stored in the
  // middle.
  await run.free()
  void storeProgressWhenIdle([...mergeRemoteProgress(words), ...mergeRemotePhraseProgress(phrases)])
  state.ui.studyProgressRefreshRevision += 1
}

/** True when the history was built anew on the way. */
async function upload(run: SyncRun, keys: readonly string[]): Promise<boolean> {
  for (let repairs = 0; ; repairs++) {
    await run.free()
    const sent = rowsOf(keys)
    const rows = sent.map(({ row }) => row)
    try {
      const words = rows.filter((row): row is WordProgressRow => 'word_id' in row)
      const phrases = rows.filter((row): row is PhraseProgressRow => 'phrase_id' in row)
      const stored = new Set([
        ...(await run.after(upsertProgress(words, run.options))),
        ...(await run.after(upsertPhraseProgress(phrases, run.options))),
      ])
      const answers = byItem(state.pendingSync.learningEvents)
      const passedOver = sent.filter(({ key, marker, row }) => {
        if (!stored.has(idOf(row))) return true
        noteKnown(row, answers.get(key))
        clearMark('progress', key, marker)
        return false
      })
      if (passedOver.length === 0) return false
      // Rounds 0 to 4 may merge; a sixth attempt that is still passed over gives up. Source
      // repairs use up the same count.
      if (repairs >= MOST_MERGES) throw new AppError('学习进度正在其他设备上更新，请稍后重试')
      await takeStored(run, passedOver)
    } catch (error) {
      // Each repair deals with one missing source, so a batch of three keys gets at most three.
      const repaired = repairs < keys.length && run.isCurrent() && (await repairMissingProgressSource(error, sent, run))
      if (repaired === 'rebased') return true
      if (repaired) continue
      if (!isDataRefusal(error)) throw error
      if (sent.length === 1) {
        refuse('progress', sent[0].key, error, sent[0].marker)
        return false
      }
      const half = sent.length >> 1
      const parts = [sent.slice(0, half), sent.slice(half)].map(part => part.map(({ key }) => key))
      // Five rows split into two and three. When the first half led to a rebase the second isn't
      // sent, for the waiting keys are then read anew.
      return (await upload(run, parts[0])) || (await upload(run, parts[1]))
    }
  }
}
