/*
 * Checks the counting rules of countsOf on bare objects, then runs the whole tool against a mocked
 * fetch and clock, to see that one download serves repeated questions and that a failed one is
 * reported.
 */
import { expect, it, vi } from 'vitest'
import { makeAccount } from '../../../../tests/support/accounts.ts'
import { openTestPage } from '../../../core/page.fixture.ts'
import { assistantOf, newCall } from '../context.fixture.ts'
import { countsOf, getSearchLibraryStats } from './search-statistics.ts'

it('counts the entries of the dictionary', async () => {
  openTestPage()
  assistantOf(await makeAccount())
  const counts = (totalEntries: number | null, words: number | null = null, phrases: number | null = null) => ({
    totalEntries,
    words,
    phrases,
  })
  // 70 and 40 make 110, more than the 100 of the whole, so both parts go.
  expect(countsOf({ counts: { targets: 100, words: 70, phrases: 40 } })).toEqual({ ...counts(100), splitAvailable: false })
  expect(countsOf({ word_count: 3, phrase_count: 4 })).toEqual({ ...counts(7, 3, 4), splitAvailable: true })
  // A negative, a fraction and a string are no counts.
  expect(countsOf({ entry_count: -1, word_count: 1.5, phrase_count: '4' })).toEqual({ ...counts(null), splitAvailable: false })

  const manifest = { schema_version: 2, application_id: 1363956530, content_version: '7', counts: { targets: 9, words: 5, phrases: 4 } }
  const asked = vi.spyOn(window, 'fetch').mockImplementation(async () => Response.json(manifest))
  const published = { available: true, countScope: 'published', totalEntries: 9, words: 5, phrases: 4, contentVersion: '7' }
  for (const _ of [1, 2])
    expect(await getSearchLibraryStats.work({}, newCall())).toMatchObject({ ...published, installedMatchesPublished: false })
  // The second question came within the minute.
  expect(asked.mock.calls.filter(([address]) => String(address).endsWith('latest.json'))).toHaveLength(1)
  const now = Date.now()
  // The first read began no later than now, so its age is at least the full minute and it no
  // longer serves.
  vi.spyOn(Date, 'now').mockReturnValue(now + 60_000)
  asked.mockImplementation(async () => new Response('x'.repeat(70_000)))
  expect(await getSearchLibraryStats.work({}, newCall())).toMatchObject({
    available: false,
    countScope: 'unknown',
    publishedError: '搜索包清单过大',
  })
  vi.restoreAllMocks()
})
