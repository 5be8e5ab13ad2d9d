import { change } from '../../engine/change.ts'
import { drawCard, newCanvas, resize } from './capture.ts'
import { card, isShared, lesson } from './card.ts'
import { type Film, filmOf } from './film.ts'
import { pushFrame } from './frames.ts'

// The picture that the class gets: the card, and over it what the teacher writes

const EMPTY = { width: 780, height: 1280 }

/** Lies over the card. */
export const ink = newCanvas('class-ink')
export const composite = newCanvas('class-composite', { alpha: false })
const [inkContext, compositeContext] = [ink, composite].map(canvas => canvas.getContext('2d') as CanvasRenderingContext2D)

export { inkContext }

/** A note that is being typed stands in a field of the page, and on neither canvas. */
export interface TypedNote {
  /** As the class knows it. */
  drawStored(context: CanvasRenderingContext2D, across: number, down: number): void
  /** With the caret. */
  drawTyped(context: CanvasRenderingContext2D, across: number, down: number): void
}
let typed: TypedNote | null = null
export function showTyped(note: TypedNote | null) {
  typed = note
}

/** The card alone, as it was drawn last, and where it is drawn next. */
let [base, next] = [newCanvas(), newCanvas()]
/** What the card shows now has been drawn. */
let hasBase = false
let hasFrame = false

// Composing

const COMPOSE_MS = 50
let composedAt = Number.NEGATIVE_INFINITY
let composing = 0

/** Something was written. */
export function queueCompose() {
  if (!hasBase || composing) return
  composing = window.setTimeout(
    () => {
      compose()
      scheduleSnapshot()
    },
    Math.max(0, COMPOSE_MS - (performance.now() - composedAt)),
  )
}

/** Until another card has been drawn, the class keeps the last picture. */
export function compose() {
  clearTimeout(composing)
  composing = 0
  if (!hasBase || !card.box) return
  const { width, height } = ink
  resize(composite, width, height)
  compositeContext.drawImage(base, 0, 0, width, height)
  compositeContext.drawImage(ink, 0, 0)
  typed?.drawStored(compositeContext, width / card.box.width, height / card.box.height)
  hasFrame = true
  film?.show()
  composedAt = performance.now()
  lesson?.recorder?.paint()
}

let film: Film | null = null
export function filmComposite(): MediaStreamTrack {
  film = filmOf(composite)
  return film.track
}

/** Who joins late, or had lost the line, needs a new frame of a card on which nothing happens. */
export function repeatFrame() {
  if (hasFrame && !composing) film?.show()
}

/** The recording shows a note while it is typed. */
export function drawRecording(context: CanvasRenderingContext2D, left: number, top: number, width: number, height: number) {
  if (!typed || !hasBase || !card.box) return context.drawImage(composite, left, top, width, height)
  context.save()
  context.beginPath()
  context.rect(left, top, width, height)
  context.clip()
  context.translate(left, top)
  context.drawImage(base, 0, 0, width, height)
  context.drawImage(ink, 0, 0, width, height)
  typed.drawTyped(context, width / card.box.width, height / card.box.height)
  context.restore()
}

// Pictures for those whose video doesn't run

let snapshot = 0

export function scheduleSnapshot() {
  const shown = lesson
  if (!shown || snapshot || !hasFrame) return
  snapshot = window.setTimeout(
    () => {
      snapshot = 0
      if (shown === lesson && isShared()) pushFrame(shown, composite)
    },
    held ? 550 : 180,
  )
}

// Drawing the card

const SETTLED_MS = 35
const LATEST_MS = 180

let capturing = false
/** The card has changed since the drawing of it began. */
let dirty = false
let deadline = 0
let timer = 0
/** The teacher is drawing a line: the card waits, so that nothing halts the pen. */
let held = false
/** How many cards there were. */
let sequence = 0

/** The card has changed. It is drawn when it rests, and not much later when it doesn't. */
export function scheduleCapture() {
  if (!lesson || !card.key) return
  if (capturing || held) {
    dirty = true
    return
  }
  const now = performance.now()
  deadline ||= now + LATEST_MS
  clearTimeout(timer)
  timer = window.setTimeout(capture, Math.max(0, Math.min(SETTLED_MS, deadline - now)))
}

export function holdCapture(hold: boolean) {
  held = hold
  if (!held && dirty) scheduleCapture()
}

/** Another card: pictures of the last one are no longer wanted. */
export function changeCard(sameKey: boolean) {
  sequence += 1
  if (!sameKey) hasBase = false
}

async function capture() {
  deadline = 0
  const [shown, drawn, mine] = [lesson, card, sequence]
  if (!shown?.isLive() || !drawn.box) return
  if (capturing || held) {
    dirty = true
    return
  }
  capturing = true
  dirty = false
  const isWanted = () => shown === lesson && shown.isLive() && mine === sequence
  try {
    await drawCard(next, drawn, ink.width / drawn.box.width)
    if (!isWanted() || !drawn.element?.isConnected) return
    ;[base, next] = [next, base]
    hasBase = true
    compose()
    scheduleSnapshot()
  } catch (error) {
    if (!isWanted()) return
    shown.tip('带背画面同步失败，请切换词条重试')
    console.warn('Classroom capture:', (error as Error).message)
  } finally {
    capturing = false
    if (dirty) scheduleCapture()
  }
}

// Beginning and end

export function openCanvases() {
  change(composite, EMPTY)
  composite.hidden = true
  document.body.append(composite, ink)
}

export function closeCanvases() {
  for (const pending of [composing, snapshot, timer]) clearTimeout(pending)
  composing = snapshot = timer = deadline = 0
  composedAt = Number.NEGATIVE_INFINITY
  film?.stop()
  film = typed = null
  hasBase = hasFrame = held = dirty = false
  sequence += 1
  for (const canvas of [composite, ink, base, next]) {
    resize(canvas, 0, 0)
    canvas.remove()
  }
}
