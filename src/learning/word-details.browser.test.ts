/*
 * Follows word details from the mocked backend through the memory cache to the device's store, and
 * checks when a word is fetched, when it is left alone and what status it shows meanwhile. The
 * caches belong to the module and outlast each test, so the tests take words with new random ids;
 * otherwise an earlier record, read or retry time would decide the result.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getWordStudyDetails } from '../cloud/content.ts'
import type { WordStudyDetails } from '../cloud/content-rows.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { type CloudProfile, state } from '../core/state.ts'
import { withContentStore } from '../core/store/content-cache.ts'
import { sampleBook } from '../engine/book.fixture.ts'
import type { StudyItem } from '../engine/types.ts'
import { setContentVersion } from './current-book.ts'
import * as details from './word-details.ts'

// Keeps the module's real exports but lets each test set the answer of the fetch.
vi.mock('../cloud/content.ts', { spy: true })

const now = Date.parse('2026-03-04T10:00:00Z')
const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

beforeEach(() => {
  openTestPage()
  // Without a profile, warming returns at once and nothing would be fetched.
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
  // With no phrase version set, the joined content version is “v1|”, the bar with nothing after
  // it.
  setContentVersion('word', 'v1')
  vi.setSystemTime(now)
})
afterEach(() => {
  vi.useRealTimers()
  vi.resetAllMocks()
})

/** Words that no other test has. */
const words = (count: number) => sampleBook(count).map(item => ({ ...item, contentId: crypto.randomUUID() }))
const fetching = () => vi.mocked(getWordStudyDetails)
/**
 * All six lists must be there, because each is looped over when the rows are sorted to their
 * words.
 */
const answer = (rows: Partial<WordStudyDetails> = {}) =>
  ({ phrases: [], inflections: [], derivations: [], families: [], examples: [], senses: [], ...rows }) as WordStudyDetails

it('fetches words together, once, and keeps them on the device', async () => {
  const [one, two] = words(2)
  const derived = { source_word_id: one.contentId, target_word: 'x' } as WordStudyDetails['derivations'][number]
  // The second row names a word that wasn't asked for, so it is dropped.
  const asked = fetching().mockResolvedValue(answer({ derivations: [derived, { ...derived, source_word_id: 'other' }] }))
  // The repeated word is asked for once, and the second call finds its word already on the way.
  await Promise.all([details.warmWordStudyDetails([one, two, one]), details.warmWordStudyDetails([two])])
  expect(asked.mock.calls.map(([ids]) => ids)).toEqual([[one.contentId, two.contentId]])
  expect(details.wordDetailCache.get(one.contentId)?.derivations).toEqual([derived])
  expect([one, two].map(({ contentId }) => details.wordDetailStatus(contentId))).toEqual(['ready', 'ready'])
  // No row came for this word, yet it has a record with empty lists: that is how a word without
  // details counts as known.
  const stored = await withContentStore('word_details', 'readonly', store => store.get(two.contentId))
  expect(stored).toMatchObject({ contentVersion: 'v1|', phrases: [] })
})

it('shows what the device has at once, and refreshes it behind when it is old or the content has changed', async () => {
  const [word] = words(1)
  const record = { wordId: word.contentId, contentVersion: 'v1|', cacheSchemaVersion: details.DETAIL_CACHE_SCHEMA_VERSION, ...answer() }
  await withContentStore('word_details', 'readwrite', store => store.put({ ...record, updatedAt: now - DAY }))
  // An answer that never comes: the last call below would hang if it waited for the fetch although
  // an older record is at hand.
  const asked = fetching().mockReturnValue(new Promise(() => {}))
  await details.warmWordStudyDetails([word])
  expect(asked).not.toHaveBeenCalled()
  // The record was a day old at the start and is now seven days old.
  vi.setSystemTime(now + 6 * DAY)
  expect(details.wordDetailsNeedRefresh(word.contentId)).toBe(true)
  vi.setSystemTime(now)
  setContentVersion('word', 'v2')
  await details.warmWordStudyDetails([word])
  expect(asked).toHaveBeenCalledOnce()
  expect(details.wordDetailStatus(word.contentId)).toBe('ready')
})

it('tries again a minute after a failure, or when the learner asks for it', async () => {
  const [word] = words(1)
  const asked = fetching().mockRejectedValue(new Error('offline'))
  await expect(details.warmWordStudyDetails([word])).rejects.toThrow('offline')
  expect(details.wordDetailStatus(word.contentId)).toBe('error')
  // Resolves without asking, since the retry time still lies ahead.
  await details.warmWordStudyDetails([word])
  expect(asked).toHaveBeenCalledOnce()
  vi.setSystemTime(now + MINUTE)
  expect(details.wordDetailsNeedRefresh(word.contentId)).toBe(true)
  // Back inside the waiting time, so that it is force that gets the fetch through.
  vi.setSystemTime(now)
  asked.mockResolvedValue(answer())
  await details.warmWordStudyDetails([word], { force: true, waitForFresh: true })
  expect(details.wordDetailStatus(word.contentId)).toBe('ready')

  const [other] = words(1)
  // An aborted fetch sets no retry time, so the word may be asked for again at once.
  asked.mockRejectedValue(new DOMException('', 'AbortError'))
  await expect(details.warmWordStudyDetails([other])).rejects.toThrow()
  expect(details.wordDetailsNeedRefresh(other.contentId)).toBe(true)
})

it('knows nothing of an entry that was corrected into another word than the official one that it counts for', () => {
  // “dessert” differs from the original and doesn't hold “desert” as a whole word, so it is
  // renamed. “look after sb.” still holds the official text, and “saw” was never changed, though
  // it doesn't hold “see”.
  const cases: [original: string, official: string, corrected: string, renamed: boolean][] = [
    ['desert', 'desert', 'dessert', true],
    ['Desert', 'desert', 'desert', false],
    ['organize (organise)', 'organize', 'organise / organize', false],
    ['look after', 'look after', 'look after sb.', false],
    ['saw', 'see', 'saw', false],
  ]
  for (const [originalWord, officialText, word, renamed] of cases) {
    // With a count of zero the answer would be false before any text is compared.
    expect(details.isRenamed({ originalWord, officialText, word, correctionCount: 1 } as StudyItem), word).toBe(renamed)
  }
})
