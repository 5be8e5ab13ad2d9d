// What a teacher writes on the shared card: where it belongs and how it lies there. Pure.

export interface Point {
  x: number
  y: number
}
export interface Box {
  left: number
  top: number
  width: number
  height: number
}
/** The card or a part of it as it lies in the window. */
export interface Part extends Box {
  scrollLeft: number
  scrollTop: number
  /** It has more than it shows. */
  scrolls: boolean
}

interface Mark {
  /** The part of the card on which it was made; '' for the card itself. */
  selector: string
  /** The tab of the card under which it is seen; '' for all of them. */
  tab: string
  /** x0, y0, x1, y1, … from the top left corner of what the part holds, in the card's pixels. */
  points: number[]
  /** The part's size at that time. */
  width: number
  height: number
}
export interface Stroke extends Mark {
  pointer: number
  pointerType: string
  /** None: it wipes away what was written before it. */
  color: string | null
}
export interface Note extends Mark {
  /** A note that was emptied stays, so that this can be undone. */
  text: string
  color: string
  size: number
  /** What it was before its last change. */
  previous?: Note
}
export type InkLine = Stroke | Note
export const isNote = (line: InkLine): line is Note => 'text' in line

/** The first of them that lies under a mark holds it. */
export const ANCHORS = ['.item-study-panel', '.item-study-examples', '.item-study-core', '.prompt', '.options', '.detail']
export const TAB_PANEL = ANCHORS[0]

export const contains = ({ left, top, width, height }: Box, { x, y }: Point, margin = 0) =>
  x >= left - margin && x <= left + width + margin && y >= top - margin && y <= top + height + margin

export const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))

// Places

/** How positions of a mark become pixels of the card. */
export interface Layout {
  x: number
  y: number
  across: number
  down: number
  /** Only here the part shows what it holds. */
  clip: Box | null
}

/** A part that only has become longer shows what it had where it was. When it is wider or narrower, its text runs otherwise, and the marks stretch with it. */
export function strokeLayout({ width, height }: Pick<Mark, 'width' | 'height'>, part: Part, card: Box): Layout {
  const stretched = Math.abs(part.width - width) >= 1
  const left = part.left - card.left
  const top = part.top - card.top
  return {
    x: left - part.scrollLeft,
    y: top - part.scrollTop,
    across: stretched ? part.width / width : 1,
    down: stretched ? part.height / height : 1,
    clip: part.scrolls ? { left, top, width: part.width, height: part.height } : null,
  }
}

/** The position on the card, and the way back. */
export const onCard = ({ x, y, across, down }: Layout, points: readonly number[], at = 0): Point => ({
  x: points[at] * across + x,
  y: points[at + 1] * down + y,
})
export const inPart = ({ x, y, across, down }: Layout, point: Point): [number, number] => [(point.x - x) / across, (point.y - y) / down]

// Notes

export const FONT = (size: number) => `600 ${size}px "Microsoft YaHei", sans-serif`
const lineHeightOf = (size: number) => Math.round(size * 1.35)

/** How wide a text is in the font of notes. */
export type Measure = (text: string, size: number) => number

export interface Row {
  text: string
  /** Where it begins in the note. */
  start: number
  /** A line break follows. */
  ends: boolean
}
/** A note on the card, in the card's pixels. */
export interface TextLayout extends Point {
  width: number
  height: number
  rows: Row[]
  size: number
  lineHeight: number
}

/** Breaks a text between any two characters: Chinese has no blanks. */
export function rowsOf(text: string, width: number, measure: (text: string) => number): Row[] {
  const rows: Row[] = []
  let start = 0
  for (const paragraph of text.split('\n')) {
    let row = ''
    for (const character of paragraph) {
      if (row && measure(row + character) > width) {
        rows.push({ text: row, start, ends: false })
        start += row.length
        row = ''
      }
      row += character
    }
    rows.push({ text: row, start, ends: true })
    start += row.length + 1
  }
  rows[rows.length - 1].ends = false
  return rows
}

/** The whole note lies on the card, wherever its place would be. */
export function textLayout({ text, size }: Pick<Note, 'text' | 'size'>, place: Point, card: Box, measure: Measure): TextLayout {
  const lineHeight = lineHeightOf(size)
  const wide = (row: string) => measure(row, size)
  const rows = rowsOf(text, Math.min(card.width, Math.max(300, size * 12)), wide)
  const width = Math.min(card.width, Math.ceil(Math.max(...rows.map(row => wide(row.text)))) + 3)
  const height = Math.min(card.height, rows.length * lineHeight)
  return { x: clamp(place.x, 0, card.width - width), y: clamp(place.y, 0, card.height - height), width, height, rows, size, lineHeight }
}

/** The row in which the caret stands, and what is written there before it. */
export function caretPlace({ rows }: TextLayout, caret: number) {
  const found = rows.findIndex(({ text, start, ends }) => caret < start + text.length || (ends && caret === start + text.length))
  const row = found < 0 ? rows.length - 1 : found
  return { row, before: rows[row].text.slice(0, Math.max(0, caret - rows[row].start)) }
}

/** Where in the text somebody has tapped, by a position on the card. */
export function caretAt({ x, y, rows, size, lineHeight }: TextLayout, point: Point, measure: Measure): number {
  const { text, start } = rows[clamp(Math.floor((point.y - y) / lineHeight), 0, rows.length - 1)]
  let taken = ''
  for (const character of text) {
    const middle = (measure(taken, size) + measure(taken + character, size)) / 2
    if (point.x - x < middle) break
    taken += character
  }
  return start + taken.length
}

// Pages

export const isVisible = (line: InkLine, tab: string) => !line.tab || line.tab === tab

/** Puts a note on the page, or its new version above all the others. */
export function storeText(page: InkLine[], original: Note | null, note: Note) {
  const at = original ? page.indexOf(original) : -1
  const replaced = at < 0 ? null : (page[at] as Note)
  if (replaced) {
    const same = (['text', 'color', 'size'] as const).every(field => replaced[field] === note[field])
    if (same && replaced.points.every((value, i) => value === note.points[i])) return
    page.splice(at, 1)
  }
  if (note.text || replaced) page.push({ ...note, previous: replaced ?? undefined })
}

/** Takes the newest mark back that is seen; of a note only its last change. */
export function undo(page: InkLine[], tab: string) {
  const at = page.findLastIndex(line => isVisible(line, tab))
  if (at < 0) return
  const [line] = page.splice(at, 1)
  if (isNote(line) && line.previous) page.push(line.previous)
}

export function clear(page: InkLine[], tab: string) {
  page.splice(0, page.length, ...page.filter(line => !isVisible(line, tab)))
}
