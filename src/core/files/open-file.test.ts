/*
 * Feeds `readTextFile` raw bytes without naming their encoding, which it has to find from a mark,
 * from broken signs or from common Chinese ones.
 */
import { expect, test } from 'vitest'
import { readTextFile } from './open-file.ts'

test.each([
  ['UTF-8', [0x64, 0x6f, 0x6e, 0xe2, 0x80, 0x99, 0x74]],
  ['UTF-8 with a mark', [0xef, 0xbb, 0xbf, 0x64, 0x6f, 0x6e, 0xe2, 0x80, 0x99, 0x74]],
  ['UTF-16', [0xff, 0xfe, 0x64, 0, 0x6f, 0, 0x6e, 0, 0x19, 0x20, 0x74, 0]],
  ['UTF-16, the other way round', [0xfe, 0xff, 0, 0x64, 0, 0x6f, 0, 0x6e, 0x20, 0x19, 0, 0x74]],
  ['GB18030', [0x64, 0x6f, 0x6e, 0xa1, 0xaf, 0x74]],
])('a file in %s', async (_, bytes) => {
  expect(await readTextFile(new Blob([new Uint8Array(bytes)]))).toBe('don’t')
})

test('a file that ends with its only accent', async () => {
  // The last byte has no partner, so it counts as single and Windows-1252 is chosen.
  expect(await readTextFile(new Blob([new Uint8Array([0x63, 0x61, 0x66, 0xe9])]))).toBe('café')
})

test('a text in the Chinese of Taiwan, and one that was cut within a sign', async () => {
  // 你的貓，不是我的。
  const big5 = 'a741aababfdfa141a4a3ac4fa7daaabaa143'.match(/../g)!.map(byte => Number.parseInt(byte, 16))
  // These bytes come in pairs too, so GB18030 is the likely reading until Big5 shows more common
  // signs.
  expect(await readTextFile(new Blob([new Uint8Array(big5)]))).toBe('你的貓，不是我的。')
  // One broken sign against three whole ones, 1 * 3 <= 3, is just few enough to stay UTF-8.
  const cut = new TextEncoder().encode('It snowed. 下雪了。').slice(0, -1)
  expect(await readTextFile(new Blob([cut]))).toBe('It snowed. 下雪了\ufffd')
})
