import { change } from '../../engine/change.ts'
import { anchorFor, card, layoutOf, partOf } from '../card/card.ts'
import { holdCapture, ink, inkContext, queueCompose } from '../card/composite.ts'
import {
  caretPlace,
  clear,
  FONT,
  type InkLine,
  inPart,
  isNote,
  isVisible,
  type Layout,
  type Measure,
  type Note,
  onCard,
  type Stroke,
  type TextLayout,
  textLayout,
  undo,
} from './ink.ts'

// What is written lies on a layer over the card

const PEN = 2.8
const ERASER = 26

/** By the keys of the cards: what is written comes back with its card. */
const pages = new Map<string, InkLine[]>()
export let page: InkLine[] = []

/** Turns to what was written on this card. */
export function openPage(key: string) {
  page = pages.get(key) ?? []
  if (key) pages.set(key, page)
}

export let drawing: Stroke | null = null
let layout: Layout | null = null
/** So many of the line's coordinates have been painted. */
let painted = 0
let frame = 0

// A line that is being drawn

export interface Start {
  pointerId: number
  pointerType: string
  clientX: number
  clientY: number
}

/** `color`: none for the eraser. */
export function beginStroke(start: Start, color: string | null) {
  const { pointerId: pointer, pointerType, clientX: x, clientY: y } = start
  drawing = { pointer, pointerType, ...anchorFor({ x, y }), color, points: [] }
  layout = null
  painted = 0
  holdCapture(true)
  page.push(drawing)
  point(start)
}

export function point({ pointerId, clientX, clientY }: Omit<Start, 'pointerType'>) {
  if (drawing?.pointer !== pointerId || !card.box) return
  layout ??= layoutOf(drawing)
  const { points } = drawing
  const [x, y] = inPart(layout, { x: clientX - card.box.left, y: clientY - card.box.top })
  if (x === points.at(-2) && y === points.at(-1)) return
  points.push(x, y)
  frame ||= requestAnimationFrame(paintInk)
}

/** Paints only what has been added. */
export function paintInk() {
  cancelAnimationFrame(frame)
  frame = 0
  if (!drawing || !card.box || drawing.points.length === painted) return
  layout ??= layoutOf(drawing)
  drawStroke(drawing, Math.max(0, painted - 2), layout)
  painted = drawing.points.length
  queueCompose()
}

/** False when this pointer draws nothing. */
export function finishStroke(pointerId: number): boolean {
  if (drawing?.pointer !== pointerId) return false
  paintInk()
  drawing = null
  holdCapture(false)
  return true
}

/** It was no line: a hand that rests on the screen. */
export function withdrawStroke() {
  if (!drawing) return
  page.splice(page.indexOf(drawing), 1)
  drawing = null
  redraw()
  holdCapture(false)
}

// Painting

/** Pixels of the layer for one of the card. */
const scale = () => (card.box ? { across: ink.width / card.box.width, down: ink.height / card.box.height } : { across: 1, down: 1 })

function drawStroke({ points, color }: Stroke, from: number, at: Layout) {
  const { across, down } = scale()
  const context = inkContext
  context.save()
  context.scale(across, down)
  if (at.clip) {
    context.beginPath()
    context.rect(at.clip.left, at.clip.top, at.clip.width, at.clip.height)
    context.clip()
  }
  change(context, {
    globalCompositeOperation: color ? 'source-over' : 'destination-out',
    strokeStyle: color ?? '#000',
    lineWidth: color ? PEN : ERASER,
    lineCap: 'round',
    lineJoin: 'round',
  })
  context.beginPath()
  const { x, y } = onCard(at, points, from)
  context.moveTo(x, y)
  // A single position leaves a dot.
  context.lineTo(x + 0.1, y)
  for (let i = from + 2; i < points.length; i += 2) {
    const { x, y } = onCard(at, points, i)
    context.lineTo(x, y)
  }
  context.stroke()
  context.restore()
}

/** The note whose text stands in a field just now. */
let inField: InkLine | null = null
export function leaveOut(note: Note | null) {
  inField = note
}

export function redraw() {
  cancelAnimationFrame(frame)
  frame = 0
  layout = null
  painted = drawing?.points.length ?? 0
  inkContext.clearRect(0, 0, ink.width, ink.height)
  if (!card.box) return
  const { across, down } = scale()
  for (const line of page) {
    if (line === inField || !isVisible(line, card.tab)) continue
    if (!isNote(line)) drawStroke(line, 0, layoutOf(line))
    else if (line.text) drawText(line, across, down, inkContext)
  }
  queueCompose()
}

// Notes

export const measure: Measure = (text, size) => {
  inkContext.font = FONT(size)
  return inkContext.measureText(text).width
}

export const noteLayout = (note: Note): TextLayout =>
  textLayout(note, onCard(layoutOf(note), note.points), card.box as NonNullable<typeof card.box>, measure)

/** Gives a note its place, by a position on the card. */
export function positionText(note: Note, x: number, y: number) {
  const { width, height } = partOf(note.selector)
  change(note, { width, height })
  note.points = inPart(layoutOf(note), { x, y })
}

const CARET = 1.5

/** `across`, `down`: pixels for one of the card. */
export function drawText(note: Note, across: number, down: number, context: CanvasRenderingContext2D, caret?: number) {
  const at = noteLayout(note)
  const { x, y, rows, size, lineHeight } = at
  const middle = (row: number) => y + (row + 0.5) * lineHeight
  context.save()
  context.scale(across, down)
  change(context, { fillStyle: note.color, font: FONT(size), textBaseline: 'middle' })
  rows.forEach(({ text }, row) => {
    context.fillText(text, x, middle(row))
  })
  if (caret !== undefined) {
    const { row, before } = caretPlace(at, caret)
    context.fillRect(x + context.measureText(before).width, middle(row) - size / 2, CARET, size)
  }
  context.restore()
}

// The page as a whole

export function undoLine() {
  undo(page, card.tab)
  redraw()
}
export function clearLines() {
  clear(page, card.tab)
  redraw()
}

export function forgetInk() {
  cancelAnimationFrame(frame)
  frame = 0
  pages.clear()
  page = []
  drawing = layout = inField = null
}
