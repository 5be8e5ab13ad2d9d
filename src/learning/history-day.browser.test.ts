/*
 * Checks how a day's words are merged from the device's activity record and the backend's history,
 * with both backend modules mocked. Official items answer with their own id as text, while own
 * entries fail to load, so that gaps and partial failures show in the result.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { getLearningItemsByIds, getUnmatchedLearningItemsByIds } from '../cloud/content.ts'
import { getLearningHistoryByPeriod } from '../cloud/learning/records.ts'
import { type CloudProfile, clearAccountState, state } from '../core/state.ts'
import type { DailyActivityRecord } from '../engine/daily-sync.ts'
import { wordsOfStudyDay } from './history-day.ts'

vi.mock('../cloud/content.ts', { spy: true })
vi.mock('../cloud/learning/records.ts', { spy: true })

const DAY = '2026-03-09'
const at = (time: string) => new Date(`2026-03-${time}`).toISOString()

beforeEach(() => {
  clearAccountState()
  state.cloudProfile = { id: crypto.randomUUID() } as CloudProfile
  vi.mocked(getLearningItemsByIds).mockImplementation(async (words, phrases) => ({
    words: words.map(id => ({ word_id: id, lemma: id })) as never,
    phrases: phrases.map(id => ({ phrase_id: id, display: id })) as never,
  }))
  // Only a day that asks for an own entry meets this failure; without such ids the call isn't
  // made.
  vi.mocked(getUnmatchedLearningItemsByIds).mockRejectedValue(new Error('offline'))
  state.activity[DAY] = { newWordIds: ['calm'], reviewWordIds: ['calm', 'storm', 'unmatched:own'] } as unknown as DailyActivityRecord
})

test('a day is what the device and the backend know of it, each item once, in the order of the day', async () => {
  vi.mocked(getLearningHistoryByPeriod).mockResolvedValue({
    firstStudied: {
      words: [{ word_id: 'Take Off', first_studied_at: at('09T12:00') }],
      phrases: [{ phrase_id: 'take off', first_studied_at: at('09T11:00') }],
      unmatched: [{ user_entry_id: 'e', merged_to_phrase_id: 'take off', first_studied_at: at('09T10:00') }],
    },
    events: { words: [{ word_id: 'shore', mode: 'review', created_at: at('10T03:00') }], phrases: [], unmatched: [] },
  } as never)
  // The entry merged at 10:00 and the phrase at 11:00 share one key, and the word from 12:00 has
  // the same text, so one “take off” is left. “calm” comes first because listed ids count as met
  // when the day starts.
  expect(await wordsOfStudyDay(DAY, 'new')).toMatchObject({ words: ['calm', 'take off'], unresolvedCount: 0, incomplete: false })
  // “calm” drops out as newly learnt that day, and `unmatched:own` stays without text. “shore”,
  // answered at 03:00 on the 10th, still belongs to the 9th, which ends at 04:00.
  expect(await wordsOfStudyDay(DAY, 'review')).toMatchObject({ words: ['storm', 'shore'], unresolvedCount: 1, incomplete: true })
  const [start, end] = vi.mocked(getLearningHistoryByPeriod).mock.lastCall!
  expect([start, end].map(time => new Date(time).getTime())).toEqual([at('09T04:00'), at('10T04:00')].map(Date.parse))
})

test('what the device knows is enough; with nothing at all the reason is told', async () => {
  vi.mocked(getLearningHistoryByPeriod).mockRejectedValue(new Error('读不到'))
  expect(await wordsOfStudyDay(DAY, 'new')).toMatchObject({ words: ['calm'], incomplete: true })
  // Nothing is recorded on the device for this day, so the backend's error is passed on instead of
  // an empty list.
  await expect(wordsOfStudyDay('2026-03-08', 'new')).rejects.toThrow('读不到')
})
