/*
 * Turns a picked picture into a JPEG small enough to store. The source is checked by type and size
 * before it is decoded, then drawn on a canvas and encoded at falling qualities; if none fits, it
 * is drawn again smaller. The decoded picture is held during all passes and released at the end,
 * whether that is a result or an error.
 */
import { AppError } from '../cloud/errors.ts'
import { decodePicture, encodeJpeg, paintPicture } from '../core/files/picture.ts'

/** The picked picture may be as large as this. */
export const MAX_INPUT_BYTES = 15 * 1024 * 1024
/** What the backend stores is smaller than this. */
export const MAX_OUTPUT_BYTES = 1024 * 1024
/** A result of this size is taken at once. */
export const TARGET_OUTPUT_BYTES = 960 * 1024
export const OUTPUT_MIME_TYPE = 'image/jpeg'

const INPUT_TYPES = ['image/jpeg', 'image/png', 'image/webp']
const QUALITIES = [0.9, 0.82, 0.74, 0.66, 0.58, 0.5, 0.42, 0.34]
const PASSES = 6
const SHRINK = 0.82
const MIN_SIDE = 128

interface CompressedAvatar {
  blob: Blob
  sourceBytes: number
  outputBytes: number
  width: number
  height: number
  mimeType: typeof OUTPUT_MIME_TYPE
}

export function validateAvatarSource(file: Blob | null | undefined) {
  if (!file) throw new AppError('请选择头像')
  const type = file.type.toLowerCase()
  if (!INPUT_TYPES.includes(type)) throw new AppError('仅支持 JPG、PNG 或 WebP 图片')
  if (!file.size) throw new AppError('图片文件无效')
  if (file.size > MAX_INPUT_BYTES) throw new AppError('头像原图不能超过 15MB')
  return { type, size: file.size }
}

/** Makes a JPEG that fits into the avatar store: the first that is small enough, from the largest size and best quality down. */
export async function compressAvatar(file: Blob | null | undefined, { maxDimension = 1024 } = {}): Promise<CompressedAvatar> {
  const { size: sourceBytes } = validateAvatarSource(file)
  const picture = await decodePicture(file!)
  if (!picture) throw new AppError('图片无法读取，请换一张重试')
  try {
    if (!picture.width || !picture.height) throw new AppError('图片尺寸无效')
    const longest = Math.min(1600, Math.max(256, maxDimension))
    // The scale stays at 1 or below, so small pictures are not enlarged. With the default limit,
    // 4000×3000 gives 0.256 and a first canvas of 1024×768.
    const scale = Math.min(1, longest / Math.max(picture.width, picture.height))
    let width = Math.max(1, Math.round(picture.width * scale))
    let height = Math.max(1, Math.round(picture.height * scale))
    let smallest: CompressedAvatar | null = null
    for (let pass = 0; pass < PASSES; pass++) {
      const canvas = paintPicture(picture, width, height)
      if (!canvas) throw new AppError('当前设备无法处理图片')
      for (const quality of QUALITIES) {
        const blob = await encodeJpeg(canvas, quality)
        if (!blob) throw new AppError('头像压缩失败')
        const result = { blob, sourceBytes, outputBytes: blob.size, width, height, mimeType: OUTPUT_MIME_TYPE } as const
        // A result above the target is only remembered, because a later try may still reach it.
        if (blob.size <= TARGET_OUTPUT_BYTES) return result
        if (!smallest || blob.size < smallest.outputBytes) smallest = result
      }
      // After 1024×768 comes 840×630.
      width = Math.max(MIN_SIDE, Math.round(width * SHRINK))
      height = Math.max(MIN_SIDE, Math.round(height * SHRINK))
    }
    // A result between 960 KB and 1 MB is accepted only here, after all 48 tries have missed the
    // target.
    if (smallest && smallest.outputBytes < MAX_OUTPUT_BYTES) return smallest
    throw new AppError('图片压缩后仍超过 1MB，请换一张重试')
  } finally {
    picture.release()
  }
}
