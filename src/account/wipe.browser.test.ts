/*
 * Checks that deleting an account empties this browser of its records while another owner's stay.
 * Before each test two learners, ann and bob, get the same progress, and ann is the one signed in.
 * The tests then end her account either directly or through the storage message of another tab,
 * some of them with the session ending or arriving in between. What remains is read back from the
 * databases, from both web storages and from the shared `state`.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { NOTHING } from '../../tests/support/nothing.ts'
import '../app/features.ts'
import { cloud } from '../cloud/cloud.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, state } from '../core/state.ts'
import { withContentStore } from '../core/store/content-cache.ts'
import { hydrate, mergeSnapshot } from '../core/store/learning-store.ts'
import { webLearningWritesSettled } from '../core/store/persist.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { leaveAccount } from './session-end.ts'
import { finishDeletedAccount, followDeletion } from './wipe.ts'

const progress = { 'id:a': normalizeProgress({ wordId: 'a' }) }

beforeEach(async () => {
  localStorage.clear()
  sessionStorage.clear()
  openTestPage()
  state.cloudProfile = { id: 'ann', role: 'user', display_name: 'Ann' } as CloudProfile
  state.cloudOwnerId = 'ann'
  state.progress = { ...progress }
  for (const owner of ['ann', 'bob']) await mergeSnapshot(owner, { progress })
  // Clearing the web storages leaves IndexedDB as it was, so this store is emptied by hand. One
  // row belongs to nobody and has to outlive the deletion, the other is ann's.
  await withContentStore('study_items', 'readwrite', store => {
    store.clear()
    store.put({ cacheKey: 'word:a', ownerId: null })
    return store.put({ cacheKey: 'user:ann:word:a', ownerId: 'ann' })
  })
  // `other:ann` ends like ann's own key but lacks the application's prefix, so it is expected to
  // stay.
  for (const key of ['quillora_lookup_history_v1:ann', 'quillora_lookup_history_v1:bob', 'other:ann']) localStorage.setItem(key, '1')
  // Removing keys while walking through the storage by index moves the later ones up. With twenty
  // of them, a skipped one would show.
  for (let i = 0; i < 20; i++) localStorage.setItem(`quillora_grammar_${i}:ann`, '1')
  sessionStorage.setItem('quillora-word-note-draft:ann|word:a', '1')
})
// One test replaces a method on the prototype of all databases; left in place, it would make the
// setup of the next test fail.
afterEach(() => {
  vi.restoreAllMocks()
})

const left = async () => ({
  progress: [Object.keys((await hydrate('ann')).progress), Object.keys((await hydrate('bob')).progress)],
  items: await withContentStore('study_items', 'readonly', store => store.getAllKeys()),
  keys: [...Object.keys(localStorage), ...Object.keys(sessionStorage)].sort(),
})

it('leaves nothing of a deleted account, and everything of the others', async () => {
  vi.spyOn(cloud, 'sessionUserId').mockReturnValue('ann')
  const signedOut = vi.spyOn(cloud, 'saveSession').mockReturnValue()
  // Ann is the one signed in, so the call for bob returns before it removes anything. His progress
  // is still expected below.
  await finishDeletedAccount('bob')
  expect(state.cloudProfile?.id).toBe('ann')
  await finishDeletedAccount('ann')
  expect(await left()).toEqual({
    progress: [[], ['id:a']],
    items: ['word:a'],
    keys: ['other:ann', 'quillora_lookup_history_v1:bob', 'quillora_state'],
  })
  // The state is saved once more after the removal, which is why its key is among those left. What
  // counts is that ann is no longer in it.
  expect(localStorage.getItem('quillora_state')).not.toContain('ann')
  expect(signedOut).toHaveBeenCalledWith(null)
  expect(state).toMatchObject({ cloudProfile: null, cloudOwnerId: null, progress: NOTHING })
})

it('stores nothing anew when the session ends meanwhile', async () => {
  const finished = finishDeletedAccount('ann')
  // Waits until the first step has emptied the stored progress, so that the session ends while the
  // later steps may still be running.
  await expect.poll(async () => (await hydrate('ann')).progress).toEqual({})
  // The backend refuses a request of the account, or another tab has signed out.
  leaveAccount()
  await finished
  // Leaving may have queued a write. Reading before the queue is empty could miss a record that
  // comes back late.
  await webLearningWritesSettled()
  expect((await hydrate('ann')).runtime).toBeNull()
})

it('leaves nothing either where the session had ended before another tab told of the deletion', async () => {
  leaveAccount()
  // With no profile left to compare, the records are removed by the id in the message alone.
  await followDeletion({ key: 'quillora_deleted_account_v1', newValue: 'ann' })
  expect(await hydrate('ann')).toMatchObject({ progress: NOTHING, runtime: null })
  expect(Object.keys(sessionStorage)).toEqual([])
})

it('leaves nothing either where the profile arrives while another tab tells of the deletion', async () => {
  const { cloudProfile } = state
  leaveAccount()
  const followed = followDeletion({ key: 'quillora_deleted_account_v1', newValue: 'ann' })
  // The call above has already found no profile and is waiting within its first round of removal.
  // The profile that appears now makes it go through the whole removal a second time.
  Object.assign(state, { cloudProfile, cloudOwnerId: 'ann', progress })
  await followed
  expect(state).toMatchObject({ cloudProfile: null, cloudOwnerId: null, progress: NOTHING })
  expect(await hydrate('ann')).toMatchObject({ progress: NOTHING, runtime: null })
})

it('tells of a step that failed after it has done the others', async () => {
  const { transaction } = IDBDatabase.prototype
  // A list with this single store turns into the same string, so just its transactions fail. Those
  // on other stores reach the real method, called with the database as `this`.
  vi.spyOn(IDBDatabase.prototype, 'transaction').mockImplementation(function (this: IDBDatabase, stores, ...options) {
    if (String(stores) === 'study_items') throw new Error('本机缓存清理失败')
    return transaction.call(this, stores, ...options)
  })
  // The error comes out only after the last step, so the session storage, which is cleared at the
  // very end, is empty too.
  await expect(finishDeletedAccount('ann')).rejects.toThrow('本机缓存清理失败')
  expect((await hydrate('ann')).progress).toEqual({})
  expect(Object.keys(sessionStorage)).toEqual([])
  expect(state.cloudProfile).toBeNull()
})
