/*
 * Checks how a word's pronunciation line gets from the stored rows or the cloud's answer to the
 * page. A test draws the line for a fresh word, prepares the stored rows or the mocked request,
 * awaits ensurePronunciations and then reads the text of .ipa. The caches behind that function
 * outlive a test, so each test works on a word id of its own.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getPronunciations } from '../../cloud/content.ts'
import type { PronunciationRow } from '../../cloud/content-rows.ts'
import { drawPage } from '../../core/markup.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { seed } from '../../core/store/content-cache.ts'
import { sampleBook } from '../../engine/book.fixture.ts'
import type { StudyItem } from '../../engine/types.ts'
import { ensurePronunciations } from './pronunciations.ts'
import { pronunciationMarkup } from './word-markup.ts'

vi.mock('../../cloud/content.ts', { spy: true })

beforeEach(() => void openTestPage())
afterEach(() => {
  vi.useRealTimers()
  vi.resetAllMocks()
})

/** The pronunciation line of a word that no other test has, whose book brings none. */
function showWord() {
  // Both transcriptions must be empty: with either one filled in, ensurePronunciations returns
  // before it loads anything.
  const item: StudyItem = { ...sampleBook(1)[0], contentId: crypto.randomUUID(), ipaUs: '', ipaUk: '' }
  drawPage(pronunciationMarkup(item))
  return { item, line: () => document.querySelector('.ipa')?.textContent }
}
const row = (accent: string, ipa: string) => ({ accent, ipa }) as PronunciationRow

it('shows what the device has, then what has changed since', async () => {
  const { item, line } = showWord()
  expect(line()).toBe('暂无音标')
  await seed(`pronunciation:${item.contentId}`, [row('us', '/ˈwɔːtɚ/')])
  let answer: (rows: PronunciationRow[]) => void = () => {}
  // The request stays open until the test calls answer, so the seeded rows can be seen on the page
  // before the newer ones replace them.
  vi.mocked(getPronunciations).mockReturnValue(
    new Promise(done => {
      answer = done
    }),
  )
  await ensurePronunciations(item)
  expect(line()).toBe('美 /ˈwɔːtər/')
  // The seeded row says “us” and this one “US”; accents are compared in upper case, so both count
  // as American.
  answer([row('US', 'ˈwɑːtɚ'), row('UK', 'ˈwɔːtə')])
  await vi.waitFor(() => expect(line()).toBe('美 /ˈwɑːtər/英 /ˈwɔːtə/'))
})

it('says nothing of how a form sounds when only its word is known', async () => {
  const { item } = showWord()
  await seed(`pronunciation:${item.contentId}`, [row('us', 'siː')])
  // It keeps the content id of the loaded word, so the rows for siː are in the cache and only the
  // check for a form holds them back.
  const saw = { ...item, word: 'saw', userWordbookId: 'own', matchStatus: 'inflection' }
  await ensurePronunciations(item)
  drawPage(pronunciationMarkup(saw))
  expect(document.querySelector('.ipa')?.textContent).not.toContain('siː')
})

it('tells how a word of one’s own sounds in the part of speech that its book teaches', async () => {
  const { item } = showWord()
  await seed(`pronunciation:${item.contentId}`, [row('US', 'ˈrekərd'), { ...row('US', 'rɪˈkɔːrd'), part_of_speech: 'verb' }])
  await ensurePronunciations(item)
  const shown = (meaning: string) => {
    drawPage(pronunciationMarkup({ ...item, word: 'record', meaning }))
    return document.querySelector('.ipa')?.textContent
  }
  // “v.” picks the row marked as a verb. No row is marked as a noun, so “n.” gets the first
  // American row, as does a meaning without a part of speech.
  expect(['v. 录音', 'n. 记录', '记录'].map(shown)).toEqual(['美 /rɪˈkɔːrd/', '美 /ˈrekərd/', '美 /ˈrekərd/'])
})

it('asks again a minute after a failure, and never again for a word that has none', async () => {
  // Only the clock is faked, because the retry compares Date.now() with a stored time; promises
  // and real timers go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] })
  const { item } = showWord()
  const asked = vi.mocked(getPronunciations).mockRejectedValueOnce(new Error('offline')).mockResolvedValue([])
  await ensurePronunciations(item)
  await ensurePronunciations(item)
  expect(asked).toHaveBeenCalledOnce()
  vi.advanceTimersByTime(60_000)
  await ensurePronunciations(item)
  // The empty answer was cached like any other, so this call finds an entry and sends no third
  // request.
  await ensurePronunciations(item)
  expect(asked).toHaveBeenCalledTimes(2)
})
