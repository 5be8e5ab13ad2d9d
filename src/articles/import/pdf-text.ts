import { withoutRadicals } from '../../engine/meaning.ts'
import { hyphenBetween } from '../../engine/spelling.ts'
import { numberedHeading, OPENING } from './headings.ts'

/** The text of a PDF as it was written: a page knows lines, but no paragraphs. */

/** A line on a page. */
export interface PdfLine {
  text: string
  /** Where it begins and ends, from the left. */
  x: number
  end: number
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
  width: number
  height: number
}

export function linesOf(pieces: Iterable<PdfPiece>): PdfLine[] {
  const lines: PdfLine[] = []
  let line: PdfLine | null = null
  for (const { str, hasEOL, transform, width, height } of pieces) {
    line ??= { text: '', x: transform[4], end: 0, y: transform[5], height }
    line.text += withoutRadicals(str)
    if (str.trim()) line.end = transform[4] + width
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
  const edges = pages.map(page => {
    const heights = page.map(({ y }) => y)
    const [top, bottom] = [heights.reduce((a, b) => Math.max(a, b), 0), heights.reduce((a, b) => Math.min(a, b), Number.POSITIVE_INFINITY)]
    return new Set(page.filter(({ y, height }) => top - y < height / 2 || y - bottom < height / 2))
  })
  const times = new Map<string, number>()
  for (const edge of edges) for (const { text } of edge) times.set(text, (times.get(text) ?? 0) + 1)
  const isRepeated = (text: string) => pages.length > 1 && times.get(text)! > Math.min(2, pages.length - 1)
  const seen = new Set<string>()
  return pages.map((page, i) =>
    page.filter((line, at) => {
      const { text } = line
      if (!edges[i].has(line)) return true
      // A running head may first be the heading itself.
      const mayBeHeading = at === 0 && !seen.has(text)
      seen.add(text)
      // Browsers print an address with it: “https://example.com/news 1/3”.
      const isNumber = text.endsWith(` ${i + 1}/${pages.length}`) || (pages.length > 1 && PAGE_NUMBER.test(text))
      return !isNumber && (mayBeHeading || !isRepeated(text))
    }),
  )
}

/** The most frequent value, to half a point. */
function usual(values: readonly number[]): number {
  const times = new Map<number, number>()
  for (const value of values) {
    const rounded = Math.round(value * 2) / 2
    times.set(rounded, (times.get(rounded) ?? 0) + 1)
  }
  return [...times].reduce((most, entry) => (entry[1] > most[1] ? entry : most), [0, 0])[0]
}

const endsSentence = ({ text }: PdfLine) => /[.!?。！？…:：]["'”’」』）)]*$/.test(text) && !/\b(?:Mrs?|Ms|Dr|Prof|St)\.$/.test(text)

/** Lines below each other, and where most of them begin. */
interface Column {
  lines: PdfLine[]
  left: number
}

function columnsOf(page: readonly PdfLine[]): Column[] {
  const columns: Column[] = []
  for (const [i, line] of page.entries()) {
    if (i === 0 || line.y > page[i - 1].y) columns.push({ lines: [], left: 0 })
    columns[columns.length - 1].lines.push(line)
  }
  for (const column of columns) column.left = usual(column.lines.map(({ x }) => x))
  return columns
}

/** How many lines above tell how wide the text is: beside a picture it is narrower, and a heading may be wider. */
const NEAR = 4

/** Whether the beginning of a line would have had room behind the one before. */
function hadRoom(lines: readonly PdfLine[], at: number): boolean {
  const [before, { text, x, end, height }] = [lines[at - 1], lines[at]]
  const near = lines.slice(Math.max(0, at - 1 - NEAR), at + 2).filter(line => line.height < height * 1.15)
  const right = near.reduce((most, line) => Math.max(most, line.end), 0)
  const [word] = /^(?:[\u3001-\u9fff\uff01-\uff5e]|[^\s\u3001-\u9fff\uff01-\uff5e]+)/.exec(text) ?? [text]
  return right - before.end > ((end - x) / text.length) * (word.length + 2)
}

/** Whether a paragraph begins with a line of a column, which follows `before` on the same page. */
function begins({ lines, left }: Column, at: number, before: PdfLine, pitch: number): boolean {
  const line = lines[at]
  const gap = before.y - line.y
  // The text goes on in another column.
  if (gap < 0) return endsSentence(before)
  if (gap > pitch * 1.3 || Math.abs(line.height - before.height) > before.height * 0.15) return true
  const isIndented = line.x > left + line.height * 0.8
  if (isIndented && before.x < line.x - line.height / 2) return true
  return endsSentence(before) && (isIndented || OPENING.test(line.text) || hadRoom(lines, at))
}

/** Quotation marks and dashes stand between English sentences as well. */
const [CHINESE_END, CHINESE_BEGIN] = [/[\u3001-\u9fff\uff01-\uff5e]$/, /^[\u3001-\u9fff\uff01-\uff5e]/]
/** A line that the page's edge has ended has more signs than a title or a label. */
const SHORTEST_WRAPPED = 12

/** Whether a Chinese sentence goes on in the next line. There is no space between its signs, as a line end would be shown. */
const isWrapped = ({ text }: PdfLine, next: PdfLine) =>
  text.length >= SHORTEST_WRAPPED &&
  CHINESE_END.test(text) &&
  CHINESE_BEGIN.test(next.text) &&
  ![text, next.text].some(line => numberedHeading(line) || line.startsWith('#'))

/** Lines end as on the pages; a blank line stands between paragraphs, also those that a page break cuts in two stay whole. */
export function pagesText(pages: readonly PdfLine[][]): string {
  const cleaned = withoutFurniture(pages)
  const gaps = cleaned.flatMap(page => page.slice(1).map(({ y }, i) => page[i].y - y))
  const pitch = usual(gaps.filter(gap => gap > 0))
  const letters = usual(cleaned.flat().map(({ height }) => height))
  const isHeading = ({ height }: PdfLine) => height > letters * 1.15
  const between = (samePage: boolean, last: PdfLine, column: Column, at: number) => {
    const line = column.lines[at]
    const goesOn = isWrapped(last, line) ? '' : '\n'
    if (!samePage) return endsSentence(last) || isHeading(line) ? '\n\n' : goesOn
    // A long heading goes on in a second line.
    if (isHeading(last) && isHeading(line) && last.y - line.y < line.height * 2) return ' '
    return begins(column, at, last, pitch) ? '\n\n' : goesOn
  }

  let text = ''
  let last: PdfLine | null = null
  for (const page of cleaned) {
    for (const column of columnsOf(page)) {
      for (const [at, line] of column.lines.entries()) {
        const hyphen = last && hyphenBetween(last.text, line.text)
        if (hyphen !== null) text = text.slice(0, -1) + hyphen
        else if (last) text += between(line !== page[0], last, column, at)
        text += line.text
        last = line
      }
    }
  }
  return text
}
