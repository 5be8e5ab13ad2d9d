import { card } from '../card/card.ts'
import { ink } from '../card/composite.ts'
import { contains } from './ink.ts'
import { beginStroke, drawing, finishStroke, paintInk, point, type Start, withdrawStroke } from './ink-layer.ts'
import { protectIpadHandwriting } from './ipad.ts'
import { color, writing } from './palette.ts'
import { beginTextDrag, cancelDrag, endTextDrag, finishText, moveText, openText, textUnder } from './text-notes.ts'

// Fingers, styluses and mice on the card, and hands that only rest there

/** `auto`: until a stylus comes. `pen`: only a stylus writes. `capacitive`: a stylus that the screen takes for a finger. */
export type InkMode = 'auto' | 'pen' | 'capacitive'
let inkMode: InkMode = 'auto'
let modeField: HTMLSelectElement | null = null

/** The one pointer that may write now. */
let active: number | null = null
/** The stylus that writes or hovers. */
let stylus: number | null = null

// Hands

/** After a line the controls under the hand rest for a moment. */
const GUARD_MS = 200
let guardedUntil = 0
const guard = () => {
  guardedUntil = performance.now() + GUARD_MS
}

export function broadContact(width: number, height: number, capacitive: boolean): boolean {
  const [shorter, longer] = capacitive ? [18, 32] : [28, 48]
  return Math.min(width, height) >= shorter || Math.max(width, height) >= longer
}
const isBroad = (width: number, height: number) => broadContact(width, height, inkMode === 'capacitive')
const largeTouch = ({ pointerType, width, height }: PointerEvent) => pointerType === 'touch' && isBroad(width, height)

/** Whether a touch of this size must not press anything. */
const guardControl = (width: number, height: number) =>
  writing === 'pen' && (drawing !== null || performance.now() < guardedUntil || isBroad(width, height))

// Presses that are not yet a line

interface Press {
  /** A tab or the field of the word's note: what lies under the ink can be tapped. */
  target: HTMLElement | null
  start: Start
  at: number
}
/** A finger that has just come: maybe the side of a hand. */
let touch: (Press & { samples: Start[]; reach: number; timer: number }) | null = null
let tap: (Press & { slop: number }) | null = null

const BUFFER_MS = 38
const NOISE_MS = 10
/** So far a finger moves until it draws; from something that can be tapped, further. */
const STROKE_PX = 3.5
const SLOP_PX = { touch: 8, other: 4 }
/** There the hand holds the device. */
const GRIP_PX = 18

const startOf = ({ pointerId, pointerType, clientX, clientY }: Start): Start => ({ pointerId, pointerType, clientX, clientY })
const distance = (a: Start, b: Start) => Math.hypot(a.clientX - b.clientX, a.clientY - b.clientY)
const isUnder = (element: Element, { clientX: x, clientY: y }: Start) => contains(element.getBoundingClientRect(), { x, y })

function targetUnder(event: PointerEvent): HTMLElement | null {
  const targets = card.element?.querySelectorAll<HTMLElement>('[data-item-study-tab], .item-study-panel textarea') ?? []
  return [...targets].find(target => isUnder(target, event)) ?? null
}

function startStroke(start: Start) {
  protection?.protectContacts()
  beginStroke(start, color)
}

function dropTouch() {
  clearTimeout(touch?.timer)
  touch = null
}

/** The finger writes. */
function commitTouch() {
  if (!touch || touch.start.pointerId !== active) return
  const { start, samples } = touch
  dropTouch()
  startStroke(start)
  for (const sample of samples) point(sample)
  paintInk()
}

/** A finger that turned out to be a hand leaves nothing. */
function discardTouch(pointer = active) {
  if (pointer === active && (touch || drawing?.pointerType === 'touch')) resetInk(true)
}

export function releasePointer(pointer = active) {
  if (pointer === null || pointer !== active) return
  dropTouch()
  if (stylus === active) stylus = null
  active = null
  guard()
  if (ink.hasPointerCapture(pointer)) ink.releasePointerCapture(pointer)
}

function endStroke(pointer: number) {
  if (finishStroke(pointer)) guard()
}

/** Ends what is being drawn. `cancelled`: the line of a finger goes with it, since it may have been a hand. */
export function resetInk(cancelled: boolean) {
  dropTouch()
  tap = null
  cancelDrag()
  if (cancelled && drawing?.pointerType === 'touch') withdrawStroke()
  else if (drawing) endStroke(drawing.pointer)
  releasePointer()
}

export function setInkMode(mode: InkMode) {
  resetInk(true)
  inkMode = mode
  if (modeField) modeField.value = mode
}

// On the card

/** Whether the pointer may write. */
function admit(event: PointerEvent): boolean {
  const { pointerId, pointerType, clientX } = event
  if (pointerType === 'pen') {
    if (inkMode === 'auto') setInkMode('pen')
    else discardTouch()
    if (!drawing && !tap) active = stylus = pointerId
  } else if (pointerType === 'touch') {
    if (active !== null || inkMode === 'pen' || largeTouch(event)) return false
    if (clientX < GRIP_PX || clientX > innerWidth - GRIP_PX) return false
  }
  if ((active !== null && active !== pointerId) || drawing || tap || touch) return false
  active = pointerId
  return true
}

function press(event: PointerEvent) {
  const { pointerType, isPrimary, pointerId, timeStamp: at } = event
  if (!writing || !card.element || event.button !== 0) return
  if (writing === 'text' && !isPrimary && pointerType !== 'pen') return
  if (writing === 'pen' && !admit(event)) return
  event.preventDefault()
  event.stopPropagation()
  finishText()
  const target = targetUnder(event)
  const note = writing === 'text' && !target ? textUnder(event) : null
  if (note) return beginTextDrag(event, note, ink)
  try {
    ink.setPointerCapture(pointerId)
  } catch {
    // It is up already.
  }
  const start = startOf(event)
  if (writing === 'pen' && pointerType === 'touch') {
    const timer = window.setTimeout(() => touch?.timer === timer && !touch.target && commitTouch(), BUFFER_MS)
    touch = { target, start, at, samples: [], reach: 0, timer }
  } else if (target) tap = { target, start, at, slop: pointerType === 'touch' ? SLOP_PX.touch : SLOP_PX.other }
  else if (writing === 'text') openText(event)
  else startStroke(start)
}

/** Another pointer than the one that writes, or a hand. */
function isIgnored(event: PointerEvent): boolean {
  if (writing !== 'pen') return false
  if (event.pointerId !== active) return true
  if (!largeTouch(event)) return false
  discardTouch()
  return true
}

function move(event: PointerEvent) {
  if (moveText(event) || isIgnored(event)) return
  if (writing === 'text' && event.pointerType !== 'touch' && !tap) {
    ink.style.cursor = textUnder(event) ? 'move' : 'text'
    return
  }
  for (const sample of event.getCoalescedEvents?.() ?? []) movePointer(sample)
  movePointer(event)
}

function movePointer(event: PointerEvent) {
  const now = startOf(event)
  if (touch?.start.pointerId === now.pointerId) {
    touch.samples.push(now)
    touch.reach = Math.max(touch.reach, distance(touch.start, now))
    if (touch.target ? touch.reach > SLOP_PX.touch : touch.reach >= STROKE_PX) commitTouch()
    return
  }
  if (tap?.start.pointerId === now.pointerId) {
    if (distance(tap.start, now) <= tap.slop) return
    const { start } = tap
    tap = null
    if (writing === 'pen') startStroke(start)
  }
  point(now)
}

function lift(event: PointerEvent) {
  const { pointerId, timeStamp } = event
  if (endTextDrag(event, false) || isIgnored(event)) return
  movePointer(event)
  let target: HTMLElement | null = null
  if (touch?.start.pointerId === pointerId) {
    const time = timeStamp - touch.at
    target = touch.target
    if (target || (time > 0 && time < NOISE_MS)) dropTouch()
    else commitTouch()
  }
  if (tap?.start.pointerId === pointerId) {
    target = tap.target
    tap = null
  }
  endStroke(pointerId)
  releasePointer(pointerId)
  if (target && isUnder(target, event)) activateInkTap(target)
}

function activateInkTap(target: HTMLElement) {
  if (target.matches('[data-item-study-tab]')) return target.click()
  putAway()
  target.focus()
}

function cancel(event: PointerEvent) {
  if (endTextDrag(event, true)) return
  if (writing === 'pen' && event.pointerId === active) resetInk(true)
  else if (tap?.start.pointerId === event.pointerId) tap = null
}

/** A stylus that comes near writes alone from then on. */
function hover({ pointerType, pointerId }: PointerEvent) {
  if (pointerType !== 'pen' || writing !== 'pen' || inkMode !== 'auto') return
  setInkMode('pen')
  active = stylus = pointerId
}
function leave({ pointerId }: PointerEvent) {
  if (pointerId === stylus && !drawing && !tap) releasePointer(pointerId)
}

// Beginning and end

let protection: ReturnType<typeof protectIpadHandwriting> = null
export const clearSelection = () => protection?.clearSelection()
/** Ends the writing. */
let putAway = () => {}

interface Surroundings {
  /** The study page, and the class's own window. */
  root: HTMLElement
  dialog: HTMLElement
  signal: AbortSignal
  putAway(): void
}

export function openPen({ root, dialog, signal, putAway: done }: Surroundings) {
  putAway = done
  modeField = dialog.querySelector('[data-ink-input]')
  modeField?.addEventListener('change', () => setInkMode(modeField?.value as InkMode), { signal })
  const isWriting = () =>
    writing === 'pen' && !ink.hidden && !dialog.classList.contains('gallery') && !signal.aborted && !document.getElementById('modal')
  protection = protectIpadHandwriting({ root, dialog, ink, signal, active: isWriting, guardTouch: guardControl })
  setInkMode('auto')

  const handlers = { pointerdown: press, pointermove: move, pointerup: lift, pointercancel: cancel, lostpointercapture: cancel }
  for (const [type, handle] of Object.entries({ ...handlers, pointerenter: hover, pointerleave: leave }))
    ink.addEventListener(type, handle as EventListener, { signal })
  ink.addEventListener('click', event => event.stopPropagation(), { signal })
  // A note that has just been opened keeps the focus.
  ink.addEventListener('mousedown', event => event.preventDefault(), { signal })

  const isOnPage = ({ target }: Event) => target instanceof Node && (root.contains(target) || dialog.contains(target))
  const isTouch = (event: PointerEvent & { sourceCapabilities?: { firesTouchEvents: boolean } | null }) =>
    event.pointerType === 'touch' ||
    (event.type === 'click' && event.pointerType !== 'pen' && event.sourceCapabilities?.firesTouchEvents === true)
  const stop = (event: Event) => {
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  const guardWhileWriting = (event: PointerEvent) => {
    if (active !== null && event.pointerId === active) return
    if (guardControl(event.width, event.height) && isTouch(event) && isOnPage(event)) stop(event)
  }
  document.addEventListener('pointerdown', guardWhileWriting, { capture: true, signal })
  document.addEventListener('click', guardWhileWriting, { capture: true, signal })

  // A click that the browser sends late, once the line has ended, would press what lies under the hand.
  const guardTouches = (event: TouchEvent) => {
    if (writing !== 'pen') return
    const isHand = (contact: Touch & { touchType?: string }) =>
      contact.target !== ink && contact.touchType !== 'stylus' && guardControl(2 * contact.radiusX, 2 * contact.radiusY)
    if (event.touches.length > 1 || [...event.changedTouches].some(isHand)) stop(event)
  }
  for (const area of [root, dialog]) area.addEventListener('touchstart', guardTouches, { capture: true, passive: false, signal })

  window.addEventListener('blur', () => resetInk(true), { signal })
  document.addEventListener('visibilitychange', () => document.hidden && resetInk(true), { signal })
}
