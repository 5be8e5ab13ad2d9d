import { AppError } from '../cloud/errors.ts'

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

interface Picture {
  source: CanvasImageSource
  width: number
  height: number
  release(): void
}

export function validateAvatarSource(file: Blob | null | undefined) {
  if (!file) throw new AppError('请选择头像')
  const type = file.type.toLowerCase()
  if (!INPUT_TYPES.includes(type)) throw new AppError('仅支持 JPG、PNG 或 WebP 图片')
  if (!file.size) throw new AppError('图片文件无效')
  if (file.size > MAX_INPUT_BYTES) throw new AppError('头像原图不能超过 15MB')
  return { type, size: file.size }
}

/** Upright, as the camera held it. */
async function decode(file: Blob): Promise<Picture> {
  const bitmap = await createImageBitmap(file, { imageOrientation: 'from-image' }).catch(() => null)
  if (bitmap?.width && bitmap.height) return { source: bitmap, width: bitmap.width, height: bitmap.height, release: () => bitmap.close() }
  bitmap?.close()
  const address = URL.createObjectURL(file)
  const image = new Image()
  image.src = address
  const release = () => URL.revokeObjectURL(address)
  try {
    await image.decode()
  } catch {
    release()
    throw new AppError('图片无法读取，请换一张重试')
  }
  return { source: image, width: image.naturalWidth, height: image.naturalHeight, release }
}

/** Makes a JPEG that fits into the avatar store: the first that is small enough, from the largest size and best quality down. */
export async function compressAvatar(file: Blob | null | undefined, { maxDimension = 1024 } = {}): Promise<CompressedAvatar> {
  const { size: sourceBytes } = validateAvatarSource(file)
  const picture = await decode(file!)
  try {
    if (!picture.width || !picture.height) throw new AppError('图片尺寸无效')
    const longest = Math.min(1600, Math.max(256, maxDimension))
    const scale = Math.min(1, longest / Math.max(picture.width, picture.height))
    let width = Math.max(1, Math.round(picture.width * scale))
    let height = Math.max(1, Math.round(picture.height * scale))
    let smallest: CompressedAvatar | null = null
    for (let pass = 0; pass < PASSES; pass++) {
      const canvas = paint(picture, width, height)
      for (const quality of QUALITIES) {
        const blob = await encode(canvas, quality)
        const result = { blob, sourceBytes, outputBytes: blob.size, width, height, mimeType: OUTPUT_MIME_TYPE } as const
        if (blob.size <= TARGET_OUTPUT_BYTES) return result
        if (!smallest || blob.size < smallest.outputBytes) smallest = result
      }
      width = Math.max(MIN_SIDE, Math.round(width * SHRINK))
      height = Math.max(MIN_SIDE, Math.round(height * SHRINK))
    }
    if (smallest && smallest.outputBytes < MAX_OUTPUT_BYTES) return smallest
    throw new AppError('图片压缩后仍超过 1MB，请换一张重试')
  } finally {
    picture.release()
  }
}

/** Where the picture is transparent, it becomes white. */
function paint({ source }: Picture, width: number, height: number): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width, height })
  const context = canvas.getContext('2d', { alpha: false })
  if (!context) throw new AppError('当前设备无法处理图片')
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, width, height)
  context.drawImage(source, 0, 0, width, height)
  return canvas
}

async function encode(canvas: HTMLCanvasElement, quality: number): Promise<Blob> {
  const blob = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, OUTPUT_MIME_TYPE, quality))
  if (!blob?.size) throw new AppError('头像压缩失败')
  return blob
}
