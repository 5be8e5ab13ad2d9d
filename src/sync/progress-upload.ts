import { upsertPhraseProgress, upsertProgress } from '../cloud/progress.ts'
import type { PhraseProgressRow, WordProgressRow } from '../cloud/rows.ts'
import { clearMark, refuse, unsentMark, waitingKeys } from '../core/outbox.ts'
import { isDataRefusal } from './outbox.ts'
import { toCloudProgressRow } from './progress-rows.ts'
import type { SyncRun } from './run.ts'
import { repairMissingProgressSource, type SentProgress } from './source-repair.ts'

const BATCH = 100

/** Sends the progress of every item that has changed. Of two devices' states the backend keeps the newer. */
export async function sendProgress(run: SyncRun) {
  let keys = waitingKeys('progress')
  while (keys.length > 0) {
    const rebased = await upload(run, keys.splice(0, BATCH))
    // The history has been built anew: other keys wait now.
    if (rebased) keys = waitingKeys('progress')
  }
}

const rowsOf = (keys: readonly string[]): SentProgress[] =>
  keys.flatMap(key => {
    const marker = unsentMark('progress', key)
    const row = toCloudProgressRow(key)
    return row && marker !== undefined ? [{ key, marker, row }] : []
  })

/** True when the history was built anew on the way. */
async function upload(run: SyncRun, keys: readonly string[]): Promise<boolean> {
  for (let repairs = 0; ; repairs++) {
    await run.free()
    const sent = rowsOf(keys)
    const rows = sent.map(({ row }) => row)
    try {
      const words = rows.filter((row): row is WordProgressRow => 'word_id' in row)
      await run.after(upsertProgress(words, run.options))
      const phrases = rows.filter((row): row is PhraseProgressRow => 'phrase_id' in row)
      await run.after(upsertPhraseProgress(phrases, run.options))
      for (const { key, marker } of sent) clearMark('progress', key, marker)
      return false
    } catch (error) {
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
      return (await upload(run, parts[0])) || (await upload(run, parts[1]))
    }
  }
}
