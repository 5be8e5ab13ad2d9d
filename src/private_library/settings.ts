/*
 * Reads and changes the learner's settings. A read prefers a change that still waits on the
 * device, then the service, then the device's older copy; a change goes through the outbox.
 */
import { AppError } from '../cloud/errors.ts'
import { enqueue } from './outbox.ts'
import type { LibrarySettings } from './records.ts'
import { isUnanswered, request } from './requests.ts'
import { keepRows, ready, recordOf, snapshot } from './store.ts'

const LONGEST_PROMPT = 32_000

/** The learner's own settings. `requireOnline`: as the service has them, or a failure. */
export async function getSettings({ requireOnline = false } = {}): Promise<LibrarySettings> {
  const run = await ready()
  const here = recordOf('settings')
  if (here?.pendingOperationId) {
    if (requireOnline) throw new AppError('提示词尚未同步到云端', { code: 'SETTINGS_SYNC_PENDING' })
    return here.data
  }
  // Taken before the request, so that `keepRows` can tell whether the record changed while the
  // answer was on its way.
  const before = snapshot()
  try {
    const { settings } = await request<{ settings: LibrarySettings }>(run, '/v1/settings')
    await keepRows(run, before, [['settings', settings]])
    // Read again because `keepRows` skips the answer when a newer local change exists.
    return recordOf('settings')?.data ?? settings
  } catch (error) {
    if (requireOnline || !here || !run.isCurrent() || !isUnanswered(error)) throw error
    return here.data
  }
}

export async function patchSettings({ rich_wordbook_prompt: prompt }: LibrarySettings): Promise<LibrarySettings> {
  const run = await ready()
  // Exactly 32,000 UTF-16 units still pass; anything longer is refused before it can enter the
  // outbox.
  if (prompt.length > LONGEST_PROMPT) throw new AppError('提示词长度无效', { code: 'INVALID_SETTINGS', status: 400 })
  const shows = { rich_wordbook_prompt: prompt }
  return enqueue(run, 'settings', { method: 'PATCH', path: '/v1/settings', body: shows, shows })
}
