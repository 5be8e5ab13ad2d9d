import { withoutRadicals } from '../../engine/meaning.ts'
import { PART_OF_SPEECH } from '../../engine/rare-meanings.ts'
import { numberedHeading } from './headings.ts'
import { goesOn, type Line, paragraphsOf } from './lines.ts'

/** A piece of text as the reader package gives it. */
export interface PdfPiece {
  str: string
  hasEOL: boolean
  transform: number[]
  width: number
  height: number
}

const SENTENCE = new RegExp(`(?<!\\b(?:${PART_OF_SPEECH}))[.!?]["'”’)]?\\s*$`)
/** Beside a sentence, another cell of the table begins with its translation. */
const isBeside = ({ text, end, height }: Line, { str, transform }: PdfPiece) =>
  transform[4] > end + height && /^[“‘「（]*[\u3400-\u9fff]/.test(str) && SENTENCE.test(text)

export function linesOf(pieces: Iterable<PdfPiece>): Line[] {
  const lines: Line[] = []
  let line: Line | null = null
  for (const piece of pieces) {
    const { str, hasEOL, transform, width, height } = piece
    if (line && isBeside(line, piece)) {
      lines.push(line)
      line = null
    }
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

/** How a word goes on whose first letter could be one of its own. */
const GOES_ON = /^(?:A(?:t|n|s|nd|ny|ll|lso|fter|bout|cross|gain|lmost|lthough|mong|nother|round)|I(?:t|ts|n|f|s))\b/i

/** A big first letter stands beside the first lines of its text; the file has it as a line of its own, before the title or behind it. */
function withInitials(page: readonly Line[]): readonly Line[] {
  const isNextTo = ({ x, end, y, height }: Line, line: Line) =>
    height > 1.6 * line.height && line.x > x && line.x < end + line.height && line.y > y - line.height / 2 && line.y < y + height
  const initials = page.filter(one => /^["“‘]?\p{Lu}$/u.test(one.text) && page.some(line => isNextTo(one, line)))
  if (initials.length === 0) return page
  return page.flatMap(line => {
    const initial = initials.find(one => isNextTo(one, line))
    if (!initial) return initials.includes(line) ? [] : line
    const { x, text } = initial
    if (page.find(other => isNextTo(initial, other)) !== line) return { ...line, x }
    const letter = text.at(-1)!
    const isWord = /[AI]/.test(letter) && !GOES_ON.test(letter + line.text)
    return { ...line, x, text: text + (isWord ? ' ' : '') + line.text }
  })
}

/** Beside the usual height of letters. */
const isSmall = ({ height }: Line, usual: number) => height < usual * 0.9

/** What browsers and Word print in small letters above and below a page, also the only one: “第 1 页 共 1 页”. */
const PRINTED = /^(?:\P{L}|[第页共])+$|^\d+\/\d+\/\d+,? \d+:\d\d|^[a-z-]+:\S+ \d+\/\d+$/u

/**
 * The pages without what belongs to the paper. It stands apart at the top or the bottom, and at the same place of another page, too, but for
 * numbers. A sentence is text all the same, and what a page begins with may be its heading: that stays the first time.
 */
function withoutFurniture(pages: readonly (readonly Line[])[], usual: number): Line[][] {
  const isApart = (line: Line, page: readonly Line[]) => {
    const distances = page.map(({ y }) => (y - line.y) / line.height).filter(distance => Math.abs(distance) > 0.5)
    return distances.every(distance => distance > 1.8) || distances.every(distance => distance < -1.8)
  }
  const isSentence = (text: string) => /[.!?。！？]["'”’」』）)]*$/.test(text) && !numberedHeading(text)
  const apart = new Set(pages.flatMap(page => page.filter(line => isApart(line, page) && !isSentence(line.text))))
  /** Pages that were scanned lie a little higher or lower. */
  const isLevel = (one: Line, other: Line) => Math.abs(one.y - other.y) < one.height
  const wordsOf = ({ text }: Line) => text.replace(/\d+/g, '')
  const places = [...apart].sort((one, other) => wordsOf(one).localeCompare(wordsOf(other)) || one.y - other.y)
  const isNext = (one: Line, other?: Line) => other !== undefined && wordsOf(one) === wordsOf(other) && isLevel(one, other)
  const repeated = new Set(places.filter((line, i) => isNext(line, places[i - 1]) || isNext(line, places[i + 1])))
  const columns = pages.map(page => columnsOf(page.filter(line => !isSmall(line, usual) && !repeated.has(line))))
  /** No heading stands within a sentence. */
  const isWithin = pages.map(([first], number) =>
    Boolean(first && repeated.has(first) && goesOn(columns[number - 1] ?? [], columns[number])),
  )
  /** Where they stand, pages tell their chapter and their number. */
  const heads = pages.flatMap(([first], number) => (isWithin[number] ? first : []))
  const seen = new Set<string>()
  return pages.map((page, number) =>
    page.filter((line, at) => {
      const { text } = line
      // “12 The Long Road”
      const title = text.replace(/^\d+\s+/, '')
      const isHead = isWithin[number] || (at === 0 && /\d/.test(text) && heads.some(head => isLevel(head, line)))
      // Some novels have only a big number above each chapter.
      const isTitle = /\p{L}/u.test(text) ? !isSmall(line, usual) && !seen.has(title) : line.height > usual * 1.2
      const isHeading = at === 0 && !isHead && isTitle
      seen.add(title)
      return !apart.has(line) || isHeading || !(repeated.has(line) || (isSmall(line, usual) && PRINTED.test(text)))
    }),
  )
}

/** Lines below each other. */
function columnsOf(page: readonly Line[]): Line[][] {
  const columns: Line[][] = []
  for (const [i, line] of page.entries()) {
    if (i === 0 || line.y > page[i - 1].y) columns.push([])
    columns[columns.length - 1].push(line)
  }
  return columns
}

/** The small lines below a column belong to the page, not to the sentence above them. */
function withNotes(column: readonly Line[], usual: number): readonly Line[] {
  const last = column.findLastIndex(line => !isSmall(line, usual))
  const notes = column.slice(last + 1)
  return last < 0 || notes.length === 0 ? column : [...column.slice(0, last), { ...column[last], notes }]
}

const middle = (values: readonly number[]) => values.toSorted((a, b) => a - b)[values.length >> 1] ?? 0

/** The text behind a scanned page has another height in each line, which says nothing. */
function withEvenHeights(pages: readonly (readonly Line[])[], usual: number): readonly (readonly Line[])[] {
  const changes = pages.flatMap(page => page.slice(1).map(({ height }, i) => Math.abs(height - page[i].height)))
  if (middle(changes) < usual * 0.02) return pages
  return pages.map(page => page.map(line => (Math.abs(line.height - usual) < usual * 0.4 ? { ...line, height: usual } : line)))
}

/** The text of a PDF as it was written, with a blank line between paragraphs: those that a page break cuts in two are whole again. */
export function pagesText(pages: readonly Line[][]): string {
  const usual = middle(pages.flatMap(page => page.map(({ height }) => height)))
  const columns = withoutFurniture(withEvenHeights(pages, usual).map(withInitials), usual).flatMap(columnsOf)
  return paragraphsOf(columns.map(column => withNotes(column, usual))).join('\n\n')
}
