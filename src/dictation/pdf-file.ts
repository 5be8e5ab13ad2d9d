/** A page as it was drawn. */
export interface PageImage {
  width: number
  height: number
  /** As JPEG. */
  bytes: Uint8Array<ArrayBuffer>
}

// In points
const PAGE = { width: 595.28, height: 841.89 }
const MARGIN = 34.015
const IMAGE = { width: 527.25, height: 773.85 }

/** A PDF file with one picture on each page, as wide as the page's margins allow. */
export function pdfBytes(images: readonly PageImage[]): Uint8Array<ArrayBuffer> {
  const parts: Uint8Array<ArrayBuffer>[] = []
  const offsets: number[] = []
  let length = 0
  const write = (part: string | Uint8Array<ArrayBuffer>) => {
    // Text is encoded before it is counted, because the offsets in the table are in bytes, not
    // characters.
    const bytes = typeof part === 'string' ? new TextEncoder().encode(part) : part
    parts.push(bytes)
    length += bytes.length
  }
  const object = (dictionary: string, stream?: string | Uint8Array<ArrayBuffer>) => {
    // Noted before anything is written, so the offset points at the object's number; the push also
    // makes `offsets.length` that number, starting from 1.
    offsets.push(length)
    write(`${offsets.length} 0 obj\n${dictionary}\n`)
    if (stream !== undefined) {
      write('stream\n')
      write(stream)
      // The drawing commands bring their own newline, counted in their /Length; a JPEG gets one
      // that its /Length leaves out.
      write(typeof stream === 'string' ? 'endstream\n' : '\nendstream\n')
    }
    write('endobj\n')
  }

  write('%PDF-1.4\n')
  object('<< /Type /Catalog /Pages 2 0 R >>')
  // Refers ahead to objects not yet written: each picture takes three numbers, for page, commands
  // and image, so pages are 3, 6, 9. The order of the `object` calls below must keep to that.
  object(`<< /Type /Pages /Count ${images.length} /Kids [${images.map((_, i) => `${3 + 3 * i} 0 R`).join(' ')}] >>`)
  for (const [i, { width, height, bytes }] of images.entries()) {
    const page = 3 + 3 * i
    object(
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${PAGE.width} ${PAGE.height}] /Resources << /XObject << /Im0 ${page + 2} 0 R >> >> /Contents ${page + 1} 0 R >>`,
    )
    const tall = Math.min(IMAGE.height, (IMAGE.width * height) / width)
    // PDF measures upwards from the bottom edge, so the picture hangs from the top margin: 841.89
    // − 34.015 − 773.25 = 34.625.
    const commands = `q ${IMAGE.width} 0 0 ${tall} ${MARGIN} ${PAGE.height - MARGIN - tall} cm /Im0 Do Q\n`
    object(`<< /Length ${commands.length} >>`, commands)
    object(
      `<< /Type /XObject /Subtype /Image /Width ${width} /Height ${height} /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter /DCTDecode /Length ${bytes.length} >>`,
      bytes,
    )
  }

  const table = length
  const size = offsets.length + 1
  // An entry must be exactly 20 bytes, which is why a space stands before its line break.
  write(`xref\n0 ${size}\n0000000000 65535 f \n${offsets.map(offset => `${String(offset).padStart(10, '0')} 00000 n \n`).join('')}`)
  write(`trailer\n<< /Size ${size} /Root 1 0 R >>\nstartxref\n${table}\n%%EOF\n`)

  const file = new Uint8Array(length)
  let at = 0
  for (const part of parts) {
    file.set(part, at)
    at += part.length
  }
  return file
}
