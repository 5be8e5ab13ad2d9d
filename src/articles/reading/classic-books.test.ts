/*
 * Checks with a table of headings when a leading number is dropped, kept as part of the name, or
 * turned into 正文 with a number.
 */
import { expect, test } from 'vitest'
import { displayTitle } from './classic-books.ts'

test('a chapter is called by its name, not by its number', () => {
  // Index counts from 0: “II Down the Hill” at 1 stands second, so its numeral goes.
  const cases: [string, number, string][] = [
    ['CHAPTER I. Down the Rabbit-Hole', 0, 'Down the Rabbit-Hole'],
    ['Chapter 12', 11, '正文 12'],
    ['Chapter 1', 1, '正文 1'],
    ['CHAPTER IV.', 0, '正文 4'],
    ['XII. The Garden', 0, 'The Garden'],
    ['II Down the Hill', 1, 'Down the Hill'],
    ['I Had a Dream', 0, 'I Had a Dream'],
    ['10 Ways to Learn', 2, '10 Ways to Learn'],
    ['CD Players', 0, 'CD Players'],
    ['1984', 0, '1984'],
    ['2、2020年的冬天', 1, '2020年的冬天'],
    ['7', 6, '正文 7'],
    ['', 4, '正文 5'],
  ]
  for (const [title, index, shown] of cases) expect([title, displayTitle({ title }, index)]).toEqual([title, shown])
})
