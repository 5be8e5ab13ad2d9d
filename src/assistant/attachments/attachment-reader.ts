import { PDF_WITHOUT_TEXT, read as readText, withPdf } from '../../articles/import/file.ts'
import { AppError } from '../../cloud/errors.ts'
import { decodePicture, encodeJpeg, type Picture, paintPicture } from '../../core/files/picture.ts'
import { change } from '../../engine/change.ts'
import type { Attachment } from '../tools/tool.ts'

/** Turns a chosen file into what the model can read. It happens on the device, and nothing of it is stored elsewhere. */

const MB = 1024 * 1024
export const MAX_IMAGE_BYTES = 15 * MB
/** So large may a picture be that travels with every request. */
export const MAX_INLINE_IMAGE_BYTES = 160_000
export const IMAGE_LONG_SIDE = 1600
const MAX_PIXELS = 80_000_000
const ATTEMPTS = 9
/** Each page costs the model as much as a picture. */
const MAX_SCANNED_PAGES = 20

export const IMAGE_ACCEPT = 'image/jpeg,image/png,image/webp'
export const FILE_ACCEPT = `.txt,.pdf,text/plain,application/pdf,${IMAGE_ACCEPT}`

export const isReadableImage = (type: string) => IMAGE_ACCEPT.split(',').includes(type.toLowerCase())

export const attachmentName = (name: string) => name.replace(/[\r\n\t]/g, ' ').slice(0, 120) || '附件'

// Pictures

const tooLarge = () => new AppError('图片过大，请缩小后重试')

const dataUrlOf = (blob: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(tooLarge())
    reader.readAsDataURL(blob)
  })

/** The first JPEG that is small enough, from the largest down. */
async function smallPicture(picture: Pick<Picture, 'source' | 'width' | 'height'>): Promise<string> {
  let scale = Math.min(1, IMAGE_LONG_SIDE / Math.max(picture.width, picture.height))
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const [width, height] = [picture.width, picture.height].map(side => Math.max(1, Math.round(side * scale)))
    const canvas = paintPicture(picture, width, height)
    if (!canvas) throw new AppError('当前设备无法读取图片')
    const blob = await encodeJpeg(canvas, attempt ? 0.72 : 0.86)
    if (blob?.type === 'image/jpeg' && blob.size <= MAX_INLINE_IMAGE_BYTES) return dataUrlOf(blob)
    scale *= 0.75
  }
  throw tooLarge()
}

async function readImage(file: File): Promise<string> {
  if (file.size > MAX_IMAGE_BYTES) throw new AppError(`图片文件过大，最大支持 ${MAX_IMAGE_BYTES / MB} MB`)
  const picture = await decodePicture(file)
  try {
    if (!picture?.width || !picture.height) throw new AppError('图片已损坏或格式不受支持')
    if (picture.width * picture.height > MAX_PIXELS) throw new AppError('图片尺寸过大，最高支持约 8,000 万像素')
    return await smallPicture(picture)
  } finally {
    picture?.release()
  }
}

// Scanned documents

type Pdf = Parameters<Parameters<typeof withPdf>[1]>[0]

/** Paints a page of a PDF. `widthOf` gives the canvas its width from the page's own size. */
export async function paintPage(pdf: Pdf, number: number, widthOf: (size: { width: number; height: number }) => number) {
  const page = await pdf.getPage(number)
  const size = page.getViewport({ scale: 1 })
  const viewport = page.getViewport({ scale: widthOf(size) / size.width })
  const canvas = document.createElement('canvas')
  change(canvas, { width: Math.ceil(viewport.width), height: Math.ceil(viewport.height) })
  await page.render({ canvas, viewport }).promise
  page.cleanup()
  return canvas
}

const widthToRead = ({ width, height }: { width: number; height: number }) => (width * IMAGE_LONG_SIDE) / Math.max(width, height)

/** Scanning applications write their name on pages that are pictures otherwise. */
const SHORT_TEXT = 200

const beginsWithPicture = (file: File) =>
  withPdf(file, async pdf => {
    const [{ OPS }, { fnArray }] = await Promise.all([
      import('pdfjs-dist/legacy/build/pdf.mjs'),
      pdf.getPage(1).then(page => page.getOperatorList()),
    ])
    return fnArray.includes(OPS.paintImageXObject)
  })

/** Each page as a picture. */
const readScan = (file: File, name: string): Promise<Attachment[]> =>
  withPdf(
    file,
    async pdf => {
      const { numPages } = pdf
      if (numPages > MAX_SCANNED_PAGES) throw new AppError(`扫描的 PDF 最多支持 ${MAX_SCANNED_PAGES} 页，请分成几份后添加`)
      const pages: Attachment[] = []
      for (let number = 1; number <= numPages; number += 1) {
        const source = await paintPage(pdf, number, widthToRead)
        const dataUrl = await smallPicture({ source, width: source.width, height: source.height })
        const title = numPages > 1 ? `${name.slice(0, 100)} 第${number}页` : name
        pages.push({ id: crypto.randomUUID(), name: title, type: 'image/jpeg', kind: 'image', dataUrl })
      }
      return pages
    },
    { drawn: true },
  )

/** One attachment; a scanned PDF gives one for each page. Fails with what the user is told. */
export async function read(file: File): Promise<Attachment[]> {
  const name = attachmentName(file.name)
  const record = { id: crypto.randomUUID(), name, file }
  if (isReadableImage(file.type) || /\.(?:jpe?g|png|webp)$/i.test(file.name)) {
    return [{ ...record, type: 'image/jpeg', kind: 'image', dataUrl: await readImage(file) }]
  }
  if (/^image\//i.test(file.type)) throw new AppError('图片格式不受支持，请选择 JPG、PNG 或 WebP')
  try {
    const { text, sourceType } = await readText(file)
    if (sourceType === 'text_pdf' && text.length < SHORT_TEXT && (await beginsWithPicture(file))) return await readScan(file, name)
    return [{ ...record, type: file.type || sourceType, kind: 'document', content: text }]
  } catch (error) {
    if ((error as AppError).code === PDF_WITHOUT_TEXT) return readScan(file, name)
    throw error
  }
}
