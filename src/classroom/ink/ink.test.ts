/*
 * Checks the pure geometry and text rules of ink with numbers that can be worked out by hand:
 * marks keep their place on a changed part, notes wrap and find their caret, and the page's list
 * of lines supports undo. The fake `measure` makes each character a square, so no canvas or font
 * is needed.
 */
import { expect, test } from 'vitest'
import {
  caretAt,
  caretPlace,
  clear,
  type InkLine,
  inPart,
  type Note,
  onCard,
  type Part,
  rowsOf,
  storeText,
  strokeLayout,
  textLayout,
  undo,
} from './ink.ts'

const card = { left: 100, top: 50, width: 400, height: 800 }
const part = (changes: Partial<Part> = {}): Part => ({
  left: 120,
  top: 250,
  width: 360,
  height: 200,
  scrollLeft: 0,
  scrollTop: 0,
  scrolls: false,
  ...changes,
})
const mark = { width: 360, height: 200 }

test('a mark stays on what it was made on', () => {
  // The part begins at 20, 200 on the card, so 60, 240 is stored as 40, 40. In the last case the
  // width halves and the height doubles: 40 × 0.5 + 20 = 40 and 40 × 2 + 200 = 280. With an
  // unchanged width, a greater height stretches nothing.
  const made = inPart(strokeLayout(mark, part(), card), { x: 60, y: 240 })
  const cases: [string, Partial<Part>, [number, number]][] = [
    ['as it was', {}, [60, 240]],
    ['its part moved down', { top: 300 }, [60, 290]],
    ['its part was scrolled', { scrolls: true, scrollTop: 30 }, [60, 210]],
    ['more came below it', { height: 500 }, [60, 240]],
    ['the card is narrower, its text longer', { width: 180, height: 400 }, [40, 280]],
  ]
  for (const [name, changes, [x, y]] of cases) expect(onCard(strokeLayout(mark, part(changes), card), made), name).toEqual({ x, y })
  expect(strokeLayout(mark, part({ scrolls: true }), card).clip).toEqual({ left: 20, top: 200, width: 360, height: 200 })
})

/** Every character is as wide as high. */
const measure = (text: string, size = 20) => [...text].length * size

test('notes break between characters, lie on the card, and have a caret for every character', () => {
  // Three characters of 20 fill the 60. A line break takes one place in `start`, hence 6 and 7
  // after the five characters. `𠮷` is two code units but must neither be split nor measured as
  // two.
  expect(rowsOf('一二三四五\n\n六𠮷七', 60, text => measure(text))).toEqual([
    { text: '一二三', start: 0, ends: false },
    { text: '四五', start: 3, ends: true },
    { text: '', start: 6, ends: true },
    { text: '六𠮷七', start: 7, ends: false },
  ])
  // Rows may be 300 wide, so 15 characters fit. The width is 300 + 3, the height 3 × 27, and the
  // place is pulled back to 400 - 303 = 97 and 800 - 81 = 719.
  const note = textLayout({ text: `${'字'.repeat(16)}\n下`, size: 20 }, { x: 390, y: 790 }, card, measure)
  expect(note).toMatchObject({ x: 97, y: 719, width: 303, height: 81, lineHeight: 27 })
  const rows = note.rows.map(({ text }) => text.length)
  expect(rows).toEqual([15, 1, 1])
  // At 15 the row was only wrapped, so the caret goes to the next one; at 16 a real line break
  // follows, so it stays behind the character.
  for (const [caret, row, before] of [
    [0, 0, 0],
    [14, 0, 14],
    [15, 1, 0],
    [16, 1, 1],
    [17, 2, 0],
    [18, 2, 1],
  ] as const)
    expect(caretPlace(note, caret)).toEqual({ row, before: '字'.repeat(before).replace(/^字$/, row === 2 ? '下' : '字') })
  const at = (x: number, y: number) => caretAt(note, { x: note.x + x, y: note.y + y }, measure)
  // The middle of the second character is at 30, which parts 29 from 31. Taps outside the rows
  // count for the nearest row.
  expect([at(-5, -5), at(31, 5), at(29, 5), at(500, 30), at(0, 60), at(99, 99)]).toEqual([0, 2, 1, 16, 17, 18])
})

test('undo brings back what a note was, and clearing leaves other tabs alone', () => {
  const note = (text: string, more: Partial<Note> = {}): Note => ({
    selector: '',
    tab: '',
    points: [1, 2],
    width: 400,
    height: 800,
    text,
    color: '#111111',
    size: 20,
    ...more,
  })
  const texts = (page: InkLine[]) => page.map(line => (line as Note).text)
  const page: InkLine[] = [note('a', { tab: 'roots' })]
  // An empty note that replaces nothing is not stored, so `b` lands at index 1.
  storeText(page, null, note(''))
  storeText(page, null, note('b'))
  const first = page[1] as Note
  storeText(page, first, note('b'))
  expect(page[1]).toBe(first)
  storeText(page, first, note('b', { points: [9, 9] }))
  storeText(page, page[1] as Note, note(''))
  expect(texts(page)).toEqual(['a', ''])
  // The note at index 0 belongs to another tab and is passed over; each undo puts back the
  // `previous` of the newest visible note.
  undo(page, 'notes')
  expect(page[1].points).toEqual([9, 9])
  undo(page, 'notes')
  expect(page[1]).toBe(first)
  clear(page, 'notes')
  undo(page, 'notes')
  expect(texts(page)).toEqual(['a'])
})
