import { element, html } from '../../core/markup.ts'
import { change } from '../../engine/change.ts'
import { anchorFor, card, isShared, lesson, toCard } from '../card/card.ts'
import { ink, showTyped } from '../card/composite.ts'
import { caretAt, clamp, contains, FONT, type InkLine, isNote, isVisible, type Note, storeText, type TextLayout } from './ink.ts'
import { drawText, leaveOut, measure, noteLayout, page, positionText, redraw } from './ink-layer.ts'
import { color, fontSize, lastColor, takeColor, takeFontSize } from './palette.ts'

// Typed notes: a field over the card while one is written, then a part of the ink

interface OpenNote {
  /** Its frame can be dragged. */
  frame: HTMLElement
  editor: HTMLTextAreaElement
  /** What it will be. */
  note: Note
  /** The stored one that is changed. */
  original: Note | null
  page: InkLine[]
}
let open: OpenNote | null = null
export const openEditor = () => open?.editor ?? null

/** The note that is being dragged. */
interface Drag {
  pointer: number
  note: Note
  /** It as it was. */
  before: Note
  at: TextLayout
  from: { x: number; y: number }
  moved: boolean
  /** The open note, by its frame; else a stored one. */
  typed: boolean
}
let drag: Drag | null = null

// Writing

/** Opens a note at a position, or a stored one with the caret where it was tapped. */
export function openText(event: PointerEvent, original: Note | null = null) {
  finishText()
  const { x, y } = toCard(event)
  const note: Note = original
    ? { ...original, points: [...original.points], previous: undefined }
    : { ...anchorFor({ x: event.clientX, y: event.clientY }), text: '', color: color ?? lastColor, size: fontSize, points: [0, 0] }
  if (!original) positionText(note, x, y)
  const frame = element(html`<div class="class-text-object">
    <textarea class="class-text-editor" rows="1" spellcheck="false" aria-label="课堂文字批注">${note.text}</textarea>
  </div>`)
  const editor = frame.querySelector('textarea') as HTMLTextAreaElement
  open = { frame, editor, note, original, page }
  takeFontSize(note.size)
  takeColor(note.color)
  listen(open)
  leaveOut(original)
  showTyped({
    drawStored: (context, across, down) => original?.text && drawText(original, across, down, context),
    drawTyped(context, across, down) {
      drawText(note, across, down, context, document.activeElement === editor ? editor.selectionEnd : undefined)
    },
  })
  document.body.append(frame)
  placeEditor()
  redraw()
  editor.focus({ preventScroll: true })
  if (!original) return
  const caret = caretAt(noteLayout(note), { x, y }, measure)
  editor.setSelectionRange(caret, caret)
}

/** Nearer than this to its border, the field is dragged. */
const EDGE = 3

function listen({ frame, editor }: OpenNote) {
  const onEdge = ({ target, clientX: x, clientY: y }: PointerEvent) => {
    if (target === frame) return true
    const { left, top, width, height } = editor.getBoundingClientRect()
    return !contains({ left, top, width, height }, { x, y }, -EDGE)
  }
  editor.addEventListener('input', () => {
    placeEditor()
    lesson?.recorder?.paint()
  })
  editor.addEventListener('keydown', event => {
    event.stopPropagation()
    if (event.isComposing || event.keyCode === 229) return
    if (event.key === 'Escape') finishText(false)
    else if (event.key !== 'Enter' || event.shiftKey) return
    else finishText()
    event.preventDefault()
  })
  editor.addEventListener('blur', ({ relatedTarget }) => {
    const toSize = relatedTarget instanceof Element && relatedTarget.closest('[data-type-size]')
    if (open?.editor === editor && !toSize) finishText()
  })
  frame.addEventListener('click', event => event.stopPropagation())
  frame.addEventListener('pointerdown', event => {
    if (!event.isPrimary || event.button !== 0 || !onEdge(event) || !open) return
    event.preventDefault()
    beginTextDrag(event, open.note, frame)
  })
  frame.addEventListener('pointermove', event => {
    if (!moveText(event)) frame.style.cursor = editor.style.cursor = onEdge(event) ? 'move' : 'text'
  })
  frame.addEventListener('pointerup', event => endTextDrag(event, false))
  frame.addEventListener('pointercancel', event => endTextDrag(event, true))
  frame.addEventListener('lostpointercapture', event => endTextDrag(event, true))
}

const NARROWEST = 14

/** Lays the field over the place that its text will take. */
export function placeEditor() {
  if (!open || !card.box) return
  const { frame, editor, note } = open
  note.text = editor.value
  const { x, y, width: wide, height, size, lineHeight } = noteLayout(note)
  const width = Math.max(NARROWEST, wide)
  const [left, top] = [card.box.left + Math.min(x, card.box.width - width), card.box.top + y]
  change(frame.style, { left: `${left + scrollX}px`, top: `${top + scrollY}px` })
  change(editor.style, {
    color: note.color,
    font: FONT(size),
    lineHeight: `${lineHeight}px`,
    width: `${width}px`,
    height: `${height}px`,
  })
}

/** Gives the open note what was chosen in the tools. */
export function restyleNote() {
  if (!open) return
  change(open.note, { color: color ?? lastColor, size: fontSize })
  placeEditor()
  lesson?.recorder?.paint()
}

/** Closes the field; what was typed is kept unless `save` is false, or the card is another one by now. */
export function finishText(save = true) {
  if (!open) return
  const { frame, note, original, page: written, editor } = open
  note.text = editor.value.trim()
  open = drag = null
  leaveOut(null)
  showTyped(null)
  ink.style.cursor = ''
  frame.remove()
  if (!isShared() || written !== page) return
  if (save) storeText(page, original, note)
  redraw()
}

// Moving

/** The newest note under a pointer. */
export function textUnder(event: PointerEvent): Note | null {
  const margin = event.pointerType === 'touch' ? 10 : 6
  const isHit = (line: InkLine) => {
    if (!isNote(line) || !line.text || line === open?.original || !isVisible(line, card.tab)) return false
    const { x: left, y: top, width, height } = noteLayout(line)
    return contains({ left, top, width, height }, toCard(event), margin)
  }
  return (page.findLast(isHit) as Note | undefined) ?? null
}

export function beginTextDrag(event: PointerEvent, note: Note, on: HTMLElement) {
  const { pointerId: pointer, clientX: x, clientY: y } = event
  drag = { pointer, note, before: { ...note }, at: noteLayout(note), from: { x, y }, moved: false, typed: on !== ink }
  try {
    on.setPointerCapture(pointer)
  } catch {
    // It is up already.
  }
  on.style.cursor = 'move'
}

/** True while a note is being dragged. */
export function moveText({ pointerId, pointerType, clientX, clientY }: PointerEvent): boolean {
  if (!drag || !card.box) return false
  if (drag.pointer !== pointerId) return true
  const { note, at, from } = drag
  const [x, y] = [clientX - from.x, clientY - from.y]
  drag.moved ||= Math.hypot(x, y) >= (pointerType === 'touch' ? 7 : 3)
  if (!drag.moved) return true
  positionText(note, clamp(at.x + x, 0, card.box.width - at.width), clamp(at.y + y, 0, card.box.height - at.height))
  if (drag.typed) placeEditor()
  else redraw()
  return true
}

/** True when the pointer was dragging a note. */
export function endTextDrag(event: PointerEvent, cancelled: boolean): boolean {
  if (drag?.pointer !== event.pointerId) return false
  if (!cancelled) moveText(event)
  const { note, before, moved, typed } = drag
  dropDrag()
  const moving = { ...note }
  if (cancelled || !typed) change(note, before)
  if (typed) placeEditor()
  else if (cancelled) redraw()
  else if (!moved) openText(event, note)
  else {
    storeText(page, note, moving)
    redraw()
  }
  return true
}

function dropDrag() {
  drag = null
  ink.style.cursor = ''
}

/** Another card or tool: a stored note that is being dragged stays where it was. */
export function cancelDrag() {
  if (!drag || drag.typed) return
  change(drag.note, drag.before)
  dropDrag()
}
