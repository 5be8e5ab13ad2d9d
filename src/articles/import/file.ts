import type { PDFDocumentProxy } from 'pdfjs-dist/legacy/build/pdf.mjs'
import { AppError } from '../../cloud/errors.ts'
import { readTextFile } from '../../core/files/open-file.ts'
import { type ArticleLimits, importedLines, importLimits } from '../article.ts'
import { isBilingualFormat, parseImport } from './import-text.ts'
import type { Line } from './lines.ts'
import { linesOf, type PdfPiece, pagesText } from './pdf-text.ts'

/** The text of a file, read on the device. */

/** So long may the text be, and its translation, when nobody says otherwise. */
export const MAX_TEXT_CHARS = 30_000

const MB = 1024 * 1024

export interface ReadFile {
  text: string
  /** The file's name. */
  sourceName: string
  sourceType: 'text_pdf' | 'txt'
}

/** The failure of a PDF whose pages are only pictures. */
export const PDF_WITHOUT_TEXT = 'PDF_WITHOUT_TEXT'

export const isPdfName = (name: string) => /\.pdf$/i.test(name)

/** Reads a PDF or a text file. Fails with what the learner is told. */
export async function read(file: File, limits: ArticleLimits = { ...importLimits, maxTextChars: MAX_TEXT_CHARS }): Promise<ReadFile> {
  const isPdf = file.type === 'application/pdf' || isPdfName(file.name)
  if (!isPdf && file.type !== 'text/plain' && !/\.txt$/i.test(file.name)) throw new AppError('请选择 PDF 或 TXT 文件')
  const most = isPdf ? limits.maxPdfBytes : limits.maxTxtBytes
  if (file.size > most) throw new AppError(`${isPdf ? 'PDF' : 'TXT'} 文件过大，最大支持 ${most / MB} MB`)
  const text = isPdf ? await readPdf(file, limits) : cleaned(await readTextFile(file))
  if (!text && isPdf)
    throw new AppError('PDF 没有可提取的文字。扫描件可在 Android APP 中识别，或识别后粘贴文字', { code: PDF_WITHOUT_TEXT })
  if (!text) throw new AppError('文件中没有可读取的文字')
  if (isPdf || !isBilingualFormat(text)) assertShort(text, limits, isPdf)
  return { text, sourceName: file.name.slice(0, 120), sourceType: isPdf ? 'text_pdf' : 'txt' }
}

const cleaned = (text: string) => importedLines(text).trim()

/** A text in two languages may be twice as long. */
function assertShort(text: string, { maxTextChars }: ArticleLimits, softWraps: boolean) {
  if (maxTextChars < 0 || text.length <= maxTextChars) return
  const { content, translation } = parseImport(text, '', { softWraps })
  if (Math.max(content.length, translation.length) <= maxTextChars) return
  throw new AppError(`文章过长，原文和译文各最多支持 ${maxTextChars.toLocaleString('en-US')} 个字符，请分篇导入`)
}

// PDF

/** Loaded when the first PDF is read. */
async function loadReader() {
  try {
    const [reader, { default: worker }] = await Promise.all([
      import('pdfjs-dist/legacy/build/pdf.mjs'),
      import('pdfjs-dist/legacy/build/pdf.worker.min.mjs?url'),
    ])
    reader.GlobalWorkerOptions.workerSrc = worker
    return reader
  } catch (cause) {
    console.warn(cause)
    throw new AppError('PDF 读取模块未加载，请重新打开软件后重试')
  }
}

/** Opens a PDF for `work`, and closes it afterwards. `drawn`: its pages are painted, not only read. */
export async function withPdf<T>(file: Blob, work: (pdf: PDFDocumentProxy) => Promise<T>, { drawn = false } = {}): Promise<T> {
  const data = new Uint8Array(await file.arrayBuffer())
  const { getDocument, VerbosityLevel } = await loadReader()
  const loading = getDocument({
    data,
    cMapUrl: new URL('pdf-maps/', document.baseURI).href,
    cMapPacked: true,
    // Scanners write pictures that browsers can't read.
    wasmUrl: new URL('pdf-decoders/', document.baseURI).href,
    useWasm: drawn,
    useWorkerFetch: false,
    isEvalSupported: false,
    disableFontFace: !drawn,
    useSystemFonts: true,
    isOffscreenCanvasSupported: drawn,
    stopAtErrors: true,
    verbosity: VerbosityLevel.ERRORS,
  })
  try {
    return await work(await loading.promise)
  } catch (error) {
    throw readerFailure(error)
  } finally {
    await loading.destroy()
  }
}

const readPdf = (file: File, limits: ArticleLimits): Promise<string> =>
  withPdf(file, async pdf => {
    const pages: Line[][] = []
    let length = 0
    for (let number = 1; number <= pdf.numPages; number += 1) {
      const page = await pdf.getPage(number)
      const { items } = await page.getTextContent()
      const lines = linesOf(items.filter((item): item is PdfPiece & typeof item => 'str' in item))
      page.cleanup()
      pages.push(lines)
      length += lines.reduce((sum, { text }) => sum + text.length, 0)
      // The other pages can't make it shorter.
      if (limits.maxTextChars >= 0 && length > limits.maxTextChars * 2) assertShort(pagesText(pages), limits, true)
    }
    return cleaned(pagesText(pages))
  })

/** What the reader package says of a file that it can't read. */
function readerFailure(error: unknown) {
  const name = error instanceof Error ? error.name : ''
  if (name === 'PasswordException') return new AppError('PDF 已加密，请先解除密码后重新导入')
  if (['InvalidPDFException', 'UnknownErrorException', 'FormatError'].includes(name)) {
    return new AppError('PDF 已损坏或格式不受支持，请换一个文件或直接粘贴文字')
  }
  return error
}
