/*
 * Pins the ids, dates, parts of speech and book names that `keys.ts` derives to worked values,
 * edge cases included.
 */
import { expect, it } from 'vitest'
import { calendarDay, dateKey, isShortFor, posKey, stableId } from './keys.ts'

it('derives ids, dates and parts of speech', async () => {
  expect(await stableId('abc')).toBe('ba7816bf-8f01-5fea-a141-40de5dae2223')
  expect(await stableId(undefined, 1)).toBe(await stableId('', '1'))
  // The separator between the values keeps a split pair apart from the same letters in one text.
  expect(await stableId('a', 'b')).not.toBe(await stableId('ab'))
  // China is eight hours ahead of UTC, so 16:30Z is already 00:30 of the next day.
  expect(['2024-01-01T15:59Z', '2024-01-01T16:30Z'].map(time => calendarDay(new Date(time)))).toEqual(['2024-01-01', '2024-01-02'])
  expect(dateKey('2024-02-29', '开始')).toBe('2024-02-29')
  for (const wrong of ['2023-02-29', '2024-2-9', '2024-02-29T00:00']) expect(() => dateKey(wrong, '截止')).toThrow('截止日期无效')
  expect(['Vt.', 'adj.', '名词', 'prep.'].map(posKey)).toEqual(['verb', 'adjective', 'noun', 'prep'])
})

it('finds every official book that somebody may mean', () => {
  const books = ['高考核心词汇', '2027天津高考词汇', '四级核心词汇', '四级核心词组']
  const meant = (said: string) => books.filter(name => isShortFor(said, name))
  // 四级 has its letters in order in two names and finds both; 六级 fails at its first letter.
  expect(['高考词汇', '四级-词汇', '《四级核心词组》', '四级', '六级'].map(meant)).toEqual([
    books.slice(0, 2),
    [books[2]],
    [books[3]],
    books.slice(2),
    [],
  ])
})
