/*
 * Recovers from progress that the backend refuses because a row points to a source it doesn't
 * have. The error text gives the table, column and id, which pick out the affected rows among
 * those sent. With unsent answers on one of them the whole history is reconciled; otherwise the
 * backend's rows are fetched, checked and put in place one by one, in storage first and then in
 * memory. An item that has changed meanwhile is left alone.
 */
import { AppError, serverCode } from '../cloud/errors.ts'
import { getPhraseProgressHistory, getProgressHistory } from '../cloud/learning/progress.ts'
import type { CloudProgressRow } from '../cloud/rows.ts'
import { clearMark, unsentMark } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { repairProgress } from '../core/store/learning-store.ts'
import { queueWebLearningWrite } from '../core/store/persist.ts'
import { durableRuntimeStateSnapshot, saveState } from '../core/store/save.ts'
import type { Loose } from '../engine/loose.ts'
import { remoteProgressStateClock } from '../engine/progress.ts'
import { officialProgressFromRemote } from '../engine/progress-rows.ts'
import { setProgress } from '../learning/progress.ts'
import { reconcileCloudLearningHistoryReset } from './history-reset.ts'
import type { SyncRun } from './run.ts'

export interface SentProgress {
  key: string
  marker: number
  row: CloudProgressRow
}

const CONSTRAINT = /user_(word|phrase)_progress_(source_(?:user_entry|user_wordbook|revision|revision_item)_id)_fkey/
const MISSING = /key \((\w+)\)=\(([0-9a-f-]{36})\) is not present/i

/** Which source the backend misses, when it refused progress for that reason. */
function missingSource(error: unknown) {
  if (serverCode(error) !== '23503') return null
  const { message, details } = (error as AppError).data as { message?: string; details?: string }
  const [, kind, column] = CONSTRAINT.exec(message ?? '') ?? []
  const [, named, id] = MISSING.exec(details ?? '') ?? []
  // Both texts must name the same column: user_word_progress_source_revision_id_fkey with
  // (source_revision_id) gives type word and that column. Anything else isn't repaired here.
  return column && column === named ? { type: kind as 'word' | 'phrase', column: column as keyof CloudProgressRow, id } : null
}

const idOf = (row: object, type: 'word' | 'phrase') => String((row as Loose)[`${type}_id`] ?? '')

/**
 * Progress that was made through a word book which has been deleted since is refused with it. The backend's own progress takes its
 * place, whole: counts and dates from that word book would go on counting otherwise. True when anything was repaired; 'rebased' when
 * unsent answers were in the way and the whole history was built anew.
 */
export async function repairMissingProgressSource(
  error: unknown,
  sent: readonly SentProgress[],
  run: SyncRun,
): Promise<boolean | 'rebased'> {
  const missing = missingSource(error)
  if (!missing) return false
  const { type, column, id } = missing
  // A row of the other type has an empty id here and drops out.
  const affected = sent.filter(({ row }) => idOf(row, type) && row[column] === id)
  if (affected.length === 0) return false
  const answered = (row: CloudProgressRow) =>
    state.pendingSync.learningEvents.some(event => event[`${type}_id`] === idOf(row, type) && !event.user_entry_id)
  if (affected.some(({ row }) => answered(row))) {
    const rebuilt = await run.after(reconcileCloudLearningHistoryReset(run.ownerId, { forceSourceRepair: true }))
    // False when nothing was rebuilt, which leaves the refusal to the caller.
    return rebuilt && 'rebased'
  }

  const ids = affected.map(({ row }) => idOf(row, type))
  const options = { ...run.options, ids }
  const rows: Loose[] = await run.after<Loose[]>(
    type === 'word' ? getProgressHistory(run.ownerId, null, options) : getPhraseProgressHistory(run.ownerId, null, options),
  )
  const kept = new Map(rows.map(row => [idOf(row, type), row]))
  // Checked before anything is written: one foreign or unasked row stops the repair of all.
  if (rows.some(row => row.user_id !== run.ownerId) || [...kept.keys()].some(found => !ids.includes(found))) {
    throw new AppError('同步记录账号不匹配，请重新登录')
  }

  let repaired = false
  for (const { key, marker, row } of affected) {
    const remote = kept.get(idOf(row, type))
    // Without a backend row the entry becomes null. No local snapshot is passed in, so the refused
    // counts can't return through the conversion.
    const entry = remote ? officialProgressFromRemote(type, idOf(row, type), remote, null, remoteProgressStateClock(remote)) : null
    await run.free()
    const repair = async () => {
      // The write waits in a queue, and an answer or a new mark may have come by then; replacing
      // the entry would lose it.
      if (!run.isCurrent() || unsentMark('progress', key) !== marker || answered(row)) return
      const runtime = durableRuntimeStateSnapshot()
      // The stored outbox loses the key in the same call that replaces the stored entry.
      const { [key]: _, ...progress } = state.pendingSync.progress
      await repairProgress(run.ownerId, key, entry, { ...runtime, pendingSync: { ...runtime.pendingSync!, progress } })
      // Asked again after the write, for the record in memory may have changed while it ran.
      if (!run.isCurrent() || unsentMark('progress', key) !== marker) return
      setProgress(key, entry)
      clearMark('progress', key, marker)
      repaired = true
    }
    await run.after(queueWebLearningWrite(repair))
  }
  saveState()
  return repaired
}
