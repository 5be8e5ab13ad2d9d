/*
 * Checks that a conflict found by a quiet load stays unannounced until the first letter is typed,
 * and is then announced once.
 */
import { expect, test, vi } from 'vitest'
import { getOwnAudioTrainingProgress } from '../../cloud/learning/training.ts'
import { toast } from '../../core/page/display.ts'
import { type CloudProfile, state } from '../../core/state.ts'
import { hasConflict, holdCheckpoint, loadCheckpoints, saveCheckpoint, saveProgress, type TrainingCheckpoint } from './checkpoints.ts'

vi.mock('../../cloud/learning/training.ts')
vi.mock('../../core/page/display.ts')

test('tells whoever begins to spell that another device has gone on, when the page has learnt it before', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  state.cloudProfile = { id: 'ann' } as CloudProfile
  // Nothing is spelt yet, so this row doesn't count as news and the load won't skip the backend's
  // revision 7 for it.
  const checkpoint = { scope: 'book', progress: { index: 0, answer: '' } } as unknown as TrainingCheckpoint
  saveCheckpoint('dictation', checkpoint)
  // Without the hold the newer row would replace this one, and no conflict would be marked.
  holdCheckpoint('dictation')
  const theirs = { kind: 'dictation' as const, payload: { ...checkpoint, progress: { answered: 9 } }, revision: 7 }
  vi.mocked(getOwnAudioTrainingProgress).mockResolvedValue([{ ...theirs, user_id: 'ann', updated_at: '' }])
  await loadCheckpoints({ quiet: true })
  expect(hasConflict('dictation')).toBe(true)
  expect(toast).not.toHaveBeenCalledWith(expect.stringContaining('其他设备'))
  // The toast belongs to the step from an empty answer to 'h'; at 'ha' the run has already begun.
  for (const answer of ['h', 'ha']) saveProgress('dictation', { index: 0, answer })
  expect(vi.mocked(toast).mock.calls.filter(([text]) => text.includes('其他设备'))).toHaveLength(1)
})
