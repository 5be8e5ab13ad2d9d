/*
 * Cuts pictures with partsOf and hands the messages straight to a collector, without a room. A
 * collector remembers the unfinished picture between calls, so within a test the order of the
 * messages matters.
 */
import { expect, test } from 'vitest'
import { collectParts, partsOf } from './frames.ts'

/**
 * The pattern repeats every 251 bytes and 12,000 is no multiple of that, so the second part begins
 * with 203 and parts in the wrong order would show.
 */
const picture = (size: number) => Uint8Array.from({ length: size }, (_, i) => i % 251)
const whole = (parts: Uint8Array[] | null) => parts && Uint8Array.from(parts.flatMap(part => [...part]))

test('a picture arrives as it was sent', () => {
  const take = collectParts()
  for (const [size, lengths] of [
    [12_001, [12_006, 7]],
    [384_000, Array(32).fill(12_006)],
  ] as const) {
    const parts = partsOf(picture(size), 4_000_000_000)
    expect(parts.map(part => part.length)).toEqual(lengths)
    const results = parts.map(part => take('teacher', part))
    expect(results.slice(0, -1).every(result => result === null)).toBe(true)
    expect(whole(results.at(-1)!)).toEqual(picture(size))
  }
})

test('what is no part of the picture, or comes out of its turn, is left out', () => {
  const take = collectParts()
  const [a, b, c] = partsOf(picture(30_000), 1) as [Uint8Array, Uint8Array, Uint8Array]
  const [next] = partsOf(picture(30_000), 2) as [Uint8Array]
  // c comes when only one part is there and is refused, but the picture is kept: b still fits, and
  // c completes it later.
  expect([a, c, b].map(part => take('teacher', part))).toEqual([null, null, null])
  expect(take('student', c)).toBeNull()
  expect(whole(take('teacher', c))).toEqual(picture(30_000))
  expect([a, next, b, c].map(part => take('teacher', part))).toEqual([null, null, null, null])
  // In turn: a head without a part, one byte too many, part 0 of 0, and 33 parts where 32 are
  // allowed.
  for (const wrong of [
    new Uint8Array(6),
    new Uint8Array(12_007),
    Uint8Array.of(0, 0, 0, 3, 0, 0, 1),
    Uint8Array.of(0, 0, 0, 3, 0, 33, 1),
  ]) {
    expect(take('teacher', wrong)).toBeNull()
  }
})
