import { saveFile } from '../core/files/save-file.ts'
import { openRoom } from '../core/rooms.ts'
import { change } from '../engine/change.ts'
import { type PageImage, pdfBytes } from './pdf-file.ts'
import { slicesOf } from './pdf-pages.ts'

// A4, in pixels
const FRAME = { width: 794, height: 1123 }
const SCALE = 2
const QUALITY = 0.96

/** What the device may lack, so that Chinese is printed the same everywhere. */
const fontRules = () => `
  @font-face { font-family: QuilloraPDF; src: url("${new URL('fonts/QuilloraCJK.woff2', document.baseURI)}"); }
  html, body { width: 186mm; }
  .print { --sans: QuilloraPDF, "Microsoft YaHei", sans-serif; }`

/** Lets the phone's application write a document. What isn't true is a failure. */
export type WriteInHost = (() => boolean) | null | undefined

/**
 * Draws a complete document and offers it as a PDF file. False when it was no longer wanted: `isCurrent` is asked after every wait.
 */
export async function download(text: string, name: string, isCurrent = () => true, inHost?: WriteInHost): Promise<boolean> {
  if (inHost) {
    if (!inHost()) throw new Error('PDF 写入失败')
    return true
  }
  const { drawElement } = await openRoom('printer').catch(() => {
    throw new Error('PDF 组件读取失败，请重试')
  })
  if (!isCurrent()) return false
  const frame = document.createElement('iframe')
  Object.assign(frame, { tabIndex: -1, ariaHidden: 'true', width: FRAME.width, height: FRAME.height })
  frame.style.cssText = 'position: fixed; inset: 0 auto auto -10000px; border: 0; pointer-events: none'
  document.body.append(frame)
  try {
    const paper = frame.contentDocument!
    paper.open()
    paper.write(text)
    paper.close()
    paper.head.append(change(paper.createElement('style'), { textContent: fontRules() }))
    await paper.fonts.load('12px QuilloraPDF').catch((error: unknown) => console.warn('The font for printing could not be read', error))
    await paper.fonts.ready

    const images: PageImage[] = []
    // One for all pages. Its pixels are read each time: a graphics card would only hold them back.
    const canvas = paper.createElement('canvas')
    canvas.getContext('2d', { willReadFrequently: true })
    for (const { page, top, height } of slicesOf(paper)) {
      if (!isCurrent()) return false
      const size = { width: page.offsetWidth, height: Math.ceil(height) }
      canvas.width = size.width * SCALE
      canvas.height = size.height * SCALE
      await drawElement(page, {
        ...size,
        canvas,
        scale: SCALE,
        y: top,
        backgroundColor: '#fff',
        logging: false,
        windowWidth: FRAME.width,
        windowHeight: FRAME.height,
        scrollX: 0,
        scrollY: 0,
      })
      const picture = await new Promise<Blob | null>(made => canvas.toBlob(made, 'image/jpeg', QUALITY))
      if (!picture) throw new Error('PDF 页面生成失败')
      images.push({ width: canvas.width, height: canvas.height, bytes: new Uint8Array(await picture.arrayBuffer()) })
    }
    if (!isCurrent()) return false
    return saveFile(name, 'application/pdf', pdfBytes(images))
  } finally {
    frame.remove()
  }
}
