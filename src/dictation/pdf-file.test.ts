/*
 * Builds a two-page PDF in memory, compares its text, then follows the cross-reference table back
 * to the objects it points at.
 */
import { expect, test } from 'vitest'
import { pdfBytes } from './pdf-file.ts'

test('a file whose table finds every object', () => {
  // 527.25 points over 1406 pixels is 0.375 points a pixel, so 2062 pixels become 773.25 points
  // and 703 become 263.625.
  const image = { width: 1406, height: 2062, bytes: Uint8Array.of(255, 216, 13, 10, 255, 217) }
  // Latin-1 gives one character per byte, so byte offsets from the table work as string indexes.
  const text = Buffer.from(pdfBytes([image, { ...image, height: 703 }])).toString('latin1')
  expect(text).toMatch(/^%PDF-1\.4\n1 0 obj\n<< \/Type \/Catalog \/Pages 2 0 R >>\nendobj\n/)
  expect(text).toContain('<< /Type /Pages /Count 2 /Kids [3 0 R 6 0 R] >>')
  // A full page, and one that is half as high as it is wide.
  expect(text).toContain('q 527.25 0 0 773.25 34.015 34.625 cm /Im0 Do Q\nendstream\n')
  expect(text).toContain('q 527.25 0 0 263.625 34.015 544.25 cm /Im0 Do Q\n')
  expect(text).toContain('/Length 6 >>\nstream\n\xff\xd8\r\n\xff\xd9\nendstream\nendobj\n')

  const table = Number(/startxref\n(\d+)\n%%EOF\n$/.exec(text)![1])
  // Skips the two header lines and keeps nine entries: the free one, then eight objects.
  const entries = text.slice(table).split('\n').slice(2, 11)
  expect(text.slice(table, table + 9)).toBe('xref\n0 9\n')
  expect(entries[0]).toBe('0000000000 65535 f ')
  for (const [number, entry] of entries.entries()) {
    if (number > 0) expect(text.slice(Number(entry.slice(0, 10))).startsWith(`${number} 0 obj\n`), entry).toBe(true)
  }
})
