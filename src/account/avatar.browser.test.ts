/*
 * Checks in a real browser how avatars are scaled down and turned into JPEG, and with which
 * messages unsuitable files are refused.
 */
import { expect, it } from 'vitest'
import { compressAvatar, MAX_INPUT_BYTES, validateAvatarSource } from './avatar.ts'

async function picture(width: number, height: number, type = 'image/png') {
  const canvas = new OffscreenCanvas(width, height)
  // Only the left half is painted; the right half stays transparent, to show what becomes of
  // transparency.
  canvas.getContext('2d')?.fillRect(0, 0, width / 2, height)
  return canvas.convertToBlob({ type })
}

// Without a maximum, the longer side shrinks to 1024: 4000 × 3000 becomes 1024 × 768. Smaller
// pictures are not enlarged, and a maximum of 100 or 5000 is brought to 256 or 1600.
it.each([
  [4000, 3000, undefined, 1024, 768],
  [500, 300, undefined, 500, 300],
  [3000, 3000, 100, 256, 256],
  [3000, 3000, 5000, 1600, 1600],
])('makes %i × %i, at most %s, a JPEG of %i × %i on white', async (width, height, maxDimension, newWidth, newHeight) => {
  const source = await picture(width, height)
  const { blob, ...made } = await compressAvatar(source, { maxDimension })
  expect(made).toEqual({ sourceBytes: source.size, outputBytes: blob.size, width: newWidth, height: newHeight, mimeType: 'image/jpeg' })
  const bitmap = await createImageBitmap(blob)
  expect([blob.type, bitmap.width, bitmap.height]).toEqual(['image/jpeg', newWidth, newHeight])
  const context = new OffscreenCanvas(newWidth, newHeight).getContext('2d')!
  context.drawImage(bitmap, 0, 0)
  // This pixel lies in the transparent half, which has to come out white.
  expect([...context.getImageData(newWidth - 4, 4, 1, 1).data]).toEqual([255, 255, 255, 255])
})

it('refuses what is no picture that it can make smaller', async () => {
  // The bytes are all zero, so a file with a fitting type and size fails only when it is decoded,
  // as in the last case.
  const file = (size: number, type: string) => new Blob([new Uint8Array(size)], { type })
  expect(validateAvatarSource(file(MAX_INPUT_BYTES, 'IMAGE/PNG'))).toEqual({ type: 'image/png', size: MAX_INPUT_BYTES })
  const refusals: [Blob | null, string][] = [
    [null, '请选择头像'],
    [file(9, 'image/svg+xml'), '仅支持 JPG、PNG 或 WebP 图片'],
    [file(0, 'image/png'), '图片文件无效'],
    [file(MAX_INPUT_BYTES + 1, 'image/png'), '头像原图不能超过 15MB'],
    [file(9, 'image/png'), '图片无法读取，请换一张重试'],
  ]
  for (const [blob, message] of refusals) await expect(compressAvatar(blob)).rejects.toThrow(message)
})
