/** The text of a PDF as it was written: a page knows lines, but no paragraphs. */

/** A line on a page. */
export interface PdfLine {
  text: string
  /** Its beginning, from the left. */
  x: number
  /** From below. */
  y: number
  /** Of its letters. */
  height: number
}

/** A piece of text as the reader package gives it. */
export interface PdfPiece {
  str: string
  hasEOL: boolean
  transform: number[]
  height: number
}

export function linesOf(pieces: Iterable<PdfPiece>): PdfLine[] {
  const lines: PdfLine[] = []
  let line: PdfLine | null = null
  for (const { str, hasEOL, transform, height } of pieces) {
    line ??= { text: '', x: transform[4], y: transform[5], height }
    line.text += str
    line.height = Math.max(line.height, height)
    if (!hasEOL) continue
    lines.push(line)
    line = null
  }
  if (line) lines.push(line)
  return lines.map(line => ({ ...line, text: line.text.trim() })).filter(({ text }) => text)
}

const PAGE_NUMBER = /^[-–—·\s]*(?:page\s*|第\s*)?\d+(?:\s*(?:\/|of)\s*\d+)?(?:\s*页)?[-–—·\s]*$/i

/** The pages without their numbers, and without what is repeated at the top or the bottom of many. */
function withoutFurniture(pages: readonly PdfLine[][]): PdfLine[][] {
  const edges = new Map<string, number>()
  const edgeOf = (page: readonly PdfLine[]) => new Set([page.at(0), page.at(-1)].flatMap(line => line?.text ?? []))
  for (const page of pages) for (const text of edgeOf(page)) edges.set(text, (edges.get(text) ?? 0) + 1)
  // The first time, a running head may be the heading itself.
  const seen = new Set<string>()
  return pages.map(page => {
    const edge = edgeOf(page)
    const kept = page.filter(({ text }) => {
      if (!edge.has(text)) return true
      const isRepeated = seen.has(text) && edges.get(text)! > 2
      seen.add(text)
      return !isRepeated && !(pages.length > 1 && PAGE_NUMBER.test(text))
    })
    return kept
  })
}

function median(values: number[]): number {
  const sorted = values.sort((a, b) => a - b)
  return sorted[Math.floor(sorted.length / 2)] ?? 0
}

const SENTENCE_END = /[.!?。！？…:：]["'”’」』)）]*$/

/** Whether a paragraph begins with `line`, which follows `before` on the same page. */
function begins(line: PdfLine, before: PdfLine, pitch: number, margin: number): boolean {
  const gap = before.y - line.y
  // The text goes on in another column.
  if (gap < 0) return SENTENCE_END.test(before.text)
  if (gap > pitch * 1.3 || Math.abs(line.height - before.height) > before.height * 0.15) return true
  const isIndented = line.x > margin + line.height * 0.8
  return isIndented && (before.x < line.x - line.height / 2 || SENTENCE_END.test(before.text))
}

/** Lines end as on the pages; a blank line stands between paragraphs, also those that a page break cuts in two stay whole. */
export function pagesText(pages: readonly PdfLine[][]): string {
  const cleaned = withoutFurniture(pages)
  const gaps = cleaned.flatMap(page => page.slice(1).map(({ y }, i) => page[i].y - y))
  const pitch = median(gaps.filter(gap => gap > 0))
  let text = ''
  let last: PdfLine | null = null
  for (const page of cleaned) {
    const margin = median(page.map(({ x }) => x))
    for (const [i, line] of page.entries()) {
      if (last) {
        const isNew = i > 0 ? begins(line, last, pitch, margin) : SENTENCE_END.test(last.text) || line.height > last.height * 1.15
        text += isNew ? '\n\n' : '\n'
      }
      text += line.text
      last = line
    }
  }
  return text
}
