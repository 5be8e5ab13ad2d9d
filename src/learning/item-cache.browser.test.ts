/*
 * Checks the item cache against the real device store: content is written under one account, then
 * read back by the same account and by another. Memory is emptied at each sign-in, so whatever
 * turns up afterwards was read from the device.
 */
import { beforeEach, expect, it } from 'vitest'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, runLearningResets, state } from '../core/state.ts'
import { withContentStore } from '../core/store/content-cache.ts'
import type { StudyItem } from '../engine/types.ts'
import { cacheStudyItems, hydrateCachedStudyCandidates, hydrateStudyItemCache, studyItemCache } from './item-cache.ts'
import { wordStudyItemFromRow } from './study-items.ts'

const signIn = (id: string) => {
  runLearningResets()
  state.cloudProfile = { id, role: 'user' } as CloudProfile
}
/**
 * More than one write batch of 25: with the own entry, 61 records go out as 25, 25 and 11.
 */
const words = Array.from({ length: 60 }, (_, i) => wordStudyItemFromRow({ word_id: `w${i}`, lemma: `word${i}` }))
const own = { contentId: 'u1', userEntryId: 'u1', contentType: 'unmatched', word: 'my own word', revisionId: 'r1' } as StudyItem
const KEYS = ['word:w1', 'unmatched:u1', 'word:none']

beforeEach(async () => {
  openTestPage()
  // The store outlives the reset of memory, so records of an earlier test would be found again.
  await withContentStore('study_items', 'readwrite', store => store.clear() as IDBRequest<undefined>)
})

it('keeps official words for every account and those of user word books for their owner', async () => {
  signIn('ann')
  await cacheStudyItems([...words, own])
  for (const [owner, found] of [
    ['ann', ['word:w1', 'unmatched:u1']],
    ['bob', ['word:w1']],
  ] as const) {
    signIn(owner)
    expect(studyItemCache.size).toBe(0)
    await hydrateStudyItemCache(KEYS)
    expect([...studyItemCache.keys()]).toEqual(found)
    await hydrateCachedStudyCandidates(['word', 'unmatched'], 5)
    // `word:w1` is already in memory and counts towards the limit of 5, so only four more words
    // are read.
    expect([...studyItemCache.values()].filter(({ contentType }) => contentType === 'word')).toHaveLength(5)
    expect(studyItemCache.has('unmatched:u1')).toBe(owner === 'ann')
  }
})
