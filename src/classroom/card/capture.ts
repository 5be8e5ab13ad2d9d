import { openRoom } from '../../core/rooms.ts'
import { change } from '../../engine/change.ts'
import { TAB_PANEL } from '../ink/ink.ts'
import type { Card } from './card.ts'
import { givesPixels, imageOf } from './card-image.ts'

/** What lies over the card, and what only the teacher is to see. */
const LEFT_OUT = `.class-dialog, .class-ink, .class-composite, .class-text-object, .class-text-editor, #modal, ${TAB_PANEL}[data-active-tab="notes"], textarea, input, iframe`
/** This too, but its place is kept. Nothing moves in a picture. */
const RULES = `
  .passes, .next > * { visibility: hidden !important }
  .next { position: static !important; box-shadow: none !important }
  .shared { border-radius: 0 !important; box-shadow: none !important }
  * { animation: none !important; transition: none !important }`
const GROUND = '#eff6ff'

let isQuick: Promise<boolean> | null = null

/** Draws the card as it stands on the screen. `scale`: pixels for one of the card. */
export async function drawCard(canvas: HTMLCanvasElement, card: Card, scale: number) {
  const { width, height } = card.box as NonNullable<typeof card.box>
  resize(canvas, Math.round(width * scale), Math.round(height * scale))
  isQuick ??= givesPixels(newCanvas())
  if (!(await isQuick)) return drawPieces(canvas, card, scale)
  const image = await imageOf(card, LEFT_OUT, RULES)
  const context = canvas.getContext('2d') as CanvasRenderingContext2D
  context.fillStyle = GROUND
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
}

/** The same, piece by piece. It takes ten times as long. */
export async function drawPieces(canvas: HTMLCanvasElement, shared: Card, scale: number) {
  const { drawElement } = await openRoom('printer')
  // Read after the wait: the page may have drawn the card anew.
  const { element: card, box } = shared
  const isNear = (element: Element | null) => element !== null && (element.contains(card) || card?.contains(element))
  await drawElement(card as HTMLElement, {
    canvas,
    scale,
    width: box?.width,
    height: box?.height,
    backgroundColor: GROUND,
    logging: false,
    imageTimeout: 2000,
    // What stands beside it on the page keeps only its place.
    ignoreElements: element =>
      element.matches(LEFT_OUT) || !(isNear(element) || isNear(element.parentElement) || document.head.contains(element)),
    onclone: copy => copy.head.append(change(copy.createElement('style'), { textContent: RULES })),
  })
}

/** False when it had this size; then what is drawn on it stays. */
export function resize(canvas: HTMLCanvasElement, width: number, height: number): boolean {
  if (canvas.width === width && canvas.height === height) return false
  change(canvas, { width, height })
  return true
}

/** Video, pictures and recordings read its pixels all the time: a graphics card would only hold them back. */
export function newCanvas(className = '', options: CanvasRenderingContext2DSettings = {}) {
  const canvas = change(document.createElement('canvas'), { className })
  canvas.getContext('2d', { willReadFrequently: true, ...options })
  return canvas
}
