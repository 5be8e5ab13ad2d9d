/*
 * Small broken books, built on one valid header, show which line the parser blames and why. The
 * real books are then read from disk, so a change to a book, to the dictionary or to the word
 * books can fail these tests too.
 */
import { expect, test } from 'vitest'
import { measureReader, readReader, readReaders } from './readers.ts'

const head = 'level: 中考\ntitle: 猫\ntitleEn: The Cat\nauthor: 原著 某人 · 词屿改写\n'

test.each([
  ['# One | 一\n\nA cat sat.\nIt slept.\n它睡着了。', 8, 'the sentence above has no Chinese'],
  ['# One | 一\n\nA cat sat.\n\n猫坐着。', 8, 'the sentence above has no Chinese'],
  ['# One | 一\n\nA cat sat.\n猫坐着。\n它睡着了。', 9, 'without an English sentence'],
  ['# One\n\nA cat sat.\n猫坐着。', 5, 'not “# English title'],
  ['# One | 一\n\nA cat sat.\n猫坐着。', 1, '1 chapters in place of 8'],
])('a book that can’t be right is refused: %#', (text, line, reason) => {
  const { faults } = readReader('cat', head + text)
  expect(faults.find(fault => fault.line === line)?.reason).toContain(reason)
})

test('the classics are whole, as long as planned, and nine in ten words are known at their level', () => {
  const { readers, faults } = readReaders()
  expect(faults).toEqual([])
  expect(readers.map(({ author }) => author).filter(author => !/^原著 .+ · 词屿改写$/.test(author))).toEqual([])
  expect(readers.filter(reader => measureReader(reader).known < 0.9).map(({ id }) => id)).toEqual([])
})
