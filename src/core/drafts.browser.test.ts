/*
 * Plays the life of a draft through `keepDraft`, the store that leaving the page sets off, and
 * `draftOf`, with the account changed by hand in `state`. The second test writes to the storage
 * directly, in the place of another tab.
 */
import { expect, test, vi } from 'vitest'
import { draftOf, keepDraft } from './drafts.ts'
import { type CloudProfile, clearAccountState, state } from './state.ts'
import { restoreTexts } from './store/kept-texts.ts'

test('a text that is being written is there again after a reload or a crash, for its account alone', async () => {
  state.cloudProfile = { id: 'ann' } as CloudProfile
  keepDraft('remark', '写得不错')
  // Leaving stores at once, without the pause of a second that follows a change.
  dispatchEvent(new Event('pagehide'))
  // The browser ends before it has written its text storage to the disk.
  localStorage.clear()
  await vi.waitFor(async () => {
    await restoreTexts('ann')
    expect(localStorage.getItem('quillora_drafts_v1:ann')).toBe('{"remark":"写得不错"}')
  })
  clearAccountState()
  state.cloudProfile = { id: 'bob' } as CloudProfile
  expect(draftOf('remark')).toBe('')
  clearAccountState()
  state.cloudProfile = { id: 'ann' } as CloudProfile
  expect(draftOf('remark')).toBe('写得不错')
  keepDraft('remark', '')
  clearAccountState()
  // The emptied record stays as `{}`, so that a sent text doesn't come back.
  expect(localStorage.getItem('quillora_drafts_v1:ann')).toBe('{}')
})

test('what another tab is writing stays', () => {
  const key = 'quillora_drafts_v1:ann'
  const leave = () => dispatchEvent(new Event('pagehide'))
  state.cloudProfile = { id: 'ann' } as CloudProfile
  keepDraft('title', 'Mine')
  keepDraft('text', 'Mine')
  leave()
  localStorage.setItem(key, '{"title":"Mine","text":"Theirs","remark":"Theirs"}')
  keepDraft('title', '')
  // Both had `Mine` before. The stored title still says so and is deleted; the stored text says
  // `Theirs` and is left alone.
  keepDraft('text', '')
  leave()
  expect(localStorage.getItem(key)).toBe('{"text":"Theirs","remark":"Theirs"}')
  expect(draftOf('text')).toBe('Theirs')
  localStorage.clear()
})
