import { openRoom } from '../core/rooms.ts'
import { saveFile } from '../core/save-file.ts'
import { fitPages, PAGE_HEIGHT } from './fit-pages.ts'
import { type PageImage, pdfBytes } from './pdf-file.ts'

// A4, in pixels
const FRAME = { width: 794, height: 1123 }
const SCALE = 2
const QUALITY = 0.96
/** Beyond it an outline begins a new page. */
const OUTLINE_HEIGHT = 990

/** What the device may lack, so that Chinese is printed the same everywhere. */
const fontRules = () => `
  @font-face { font-family: QuilloraPDF; src: url("${new URL('fonts/QuilloraCJK.woff2', document.baseURI)}"); }
  html, body { width: 186mm; }
  .print { --sans: QuilloraPDF, "Microsoft YaHei", sans-serif; }`

/**
 * Draws a complete document and offers it as a PDF file. False when it was no longer wanted: `isCurrent` is asked after every wait.
 */
export async function download(text: string, name: string, isCurrent = () => true): Promise<boolean> {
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
    paper.head.append(Object.assign(paper.createElement('style'), { textContent: fontRules() }))
    await paper.fonts.load('12px QuilloraPDF')
    await paper.fonts.ready

    const images: PageImage[] = []
    for (const { page, top, height } of slicesOf(paper)) {
      if (!isCurrent()) return false
      paper.body.replaceChildren(page)
      const canvas = await drawElement(page, {
        scale: SCALE,
        backgroundColor: '#fff',
        logging: false,
        windowWidth: FRAME.width,
        windowHeight: FRAME.height,
        scrollX: 0,
        scrollY: 0,
        y: top,
        height: Math.ceil(height),
      })
      const picture = await new Promise<Blob | null>(made => canvas.toBlob(made, 'image/jpeg', QUALITY))
      if (!picture) throw new Error('PDF 页面生成失败')
      images.push({ width: canvas.width, height: canvas.height, bytes: new Uint8Array(await picture.arrayBuffer()) })
      // Its memory goes before the next page is drawn.
      canvas.width = canvas.height = 1
    }
    if (!isCurrent()) return false
    return saveFile(name, 'application/pdf', pdfBytes(images))
  } finally {
    frame.remove()
  }
}

interface Slice {
  page: HTMLElement
  top: number
  height: number
}

/** What goes onto each page of the file. */
function slicesOf(paper: Document): Slice[] {
  fitPages(paper)
  const pages = paper.querySelector('.coaching-guide-entry')
    ? outlinePages(paper)
    : [...paper.querySelectorAll<HTMLElement>('.dictation-page')]
  if (pages.length === 0) {
    const whole = paper.createElement('main')
    whole.append(...paper.body.childNodes)
    paper.body.append(whole)
    pages.push(whole)
  }
  return pages.flatMap(page => cutAtRows(page))
}

/** A page that is too tall goes on below the last row that fits; only what is taller than a page itself is cut. */
function cutAtRows(page: HTMLElement): Slice[] {
  const { top: start, height: total } = page.getBoundingClientRect()
  const ends = [...page.querySelectorAll('tbody > tr, .coaching-guide-entry, .report-section, li')].map(
    row => row.getBoundingClientRect().bottom - start,
  )
  const slices: Slice[] = []
  for (let top = 0; top < total; ) {
    const limit = Math.min(top + PAGE_HEIGHT, total)
    const end = limit === total ? total : (ends.findLast(end => end > top && end <= limit) ?? limit)
    slices.push({ page, top, height: end - top })
    top = end
  }
  return slices
}

/** An outline gets its pages here: an entry that doesn't fit begins the next one. */
function outlinePages(paper: Document): HTMLElement[] {
  const head = paper.querySelector('.print-head')
  const foot = paper.querySelector('.print-footer')
  const entries = [...paper.querySelectorAll('.coaching-guide-entry')]
  paper.body.replaceChildren()
  const pages: HTMLElement[] = []
  const begin = () => {
    const page = paper.createElement('section')
    page.append(Object.assign(paper.createElement('div'), { className: 'report-print' }))
    paper.body.append(page)
    pages.push(page)
    return page
  }
  let page = begin()
  if (head) page.prepend(head)
  for (const entry of entries) {
    page.lastElementChild!.append(entry)
    if (page.offsetHeight <= OUTLINE_HEIGHT || entry.parentElement!.childElementCount === 1) continue
    page = begin()
    page.lastElementChild!.append(entry)
  }
  if (foot) page.append(foot)
  return pages
}
