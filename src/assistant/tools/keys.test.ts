import { expect, it } from 'vitest'
import { calendarDay, dateKey, posKey, stableId } from './keys.ts'

it('derives ids, dates and parts of speech', async () => {
  expect(await stableId('abc')).toBe('ba7816bf-8f01-5fea-a141-40de5dae2223')
  expect(await stableId(undefined, 1)).toBe(await stableId('', '1'))
  expect(await stableId('a', 'b')).not.toBe(await stableId('ab'))
  expect(['2024-01-01T15:59Z', '2024-01-01T16:30Z'].map(time => calendarDay(new Date(time)))).toEqual(['2024-01-01', '2024-01-02'])
  expect(dateKey('2024-02-29', '开始')).toBe('2024-02-29')
  for (const wrong of ['2023-02-29', '2024-2-9', '2024-02-29T00:00']) expect(() => dateKey(wrong, '截止')).toThrow('截止日期无效')
  expect(['Vt.', 'adj.', '名词', 'prep.'].map(posKey)).toEqual(['verb', 'adjective', 'noun', 'prep'])
})
