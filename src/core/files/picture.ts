/** Pictures that people choose, made upright and small on the device. What else a camera has written into the file is left out. */
import { change } from '../../engine/change.ts'

export interface Picture {
  source: CanvasImageSource
  width: number
  height: number
  release(): void
}

/** Upright, as the camera held it. Null when the browser can't read the file. */
export async function decodePicture(file: Blob): Promise<Picture | null> {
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
    return null
  }
  return { source: image, width: image.naturalWidth, height: image.naturalHeight, release }
}

/** Where the picture is transparent, it becomes white. Null when the device can't paint. */
export function paintPicture({ source }: Pick<Picture, 'source'>, width: number, height: number): HTMLCanvasElement | null {
  const canvas = document.createElement('canvas')
  change(canvas, { width, height })
  const context = canvas.getContext('2d', { alpha: false })
  if (!context) return null
  context.fillStyle = '#ffffff'
  context.fillRect(0, 0, width, height)
  context.drawImage(source, 0, 0, width, height)
  return canvas
}

/** Null when the browser has no room for it. */
export async function encodeJpeg(canvas: HTMLCanvasElement, quality: number): Promise<Blob | null> {
  const blob = await new Promise<Blob | null>(resolve => canvas.toBlob(resolve, 'image/jpeg', quality))
  return blob?.size ? blob : null
}
