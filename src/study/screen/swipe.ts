import { dialogOpen } from '../../core/page/dialogs.ts'
import { state } from '../../core/state.ts'
import { currentStudyItem } from '../session.ts'

/** An upward swipe over the word card goes on to the next question. */

const MIN_DISTANCE = 60
const MAX_DURATION = 1100
/** The way up is at least so many times the way to the side. */
const VERTICAL_RATIO = 1.25
/** A region with so little left to scroll is at its end. */
const SCROLL_END_TOLERANCE = 8
const CONTROLS = 'button, a, input, textarea, select, [role="button"], [contenteditable="true"], .study-toolbar'

interface Point {
  x: number
  y: number
  at: number
}

export function isUpwardSwipe(start: Point, end: Point): boolean {
  const up = start.y - end.y
  const time = end.at - start.at
  return up >= MIN_DISTANCE && up >= Math.abs(end.x - start.x) * VERTICAL_RATIO && time >= 0 && time <= MAX_DURATION
}

/** Whether the page, or anything in it that holds the element, can still be scrolled down. */
export function hasScrollableSpaceBelow(target: Element): boolean {
  const page = document.scrollingElement
  const left = (element: Element) => element.scrollHeight - element.clientHeight - element.scrollTop > SCROLL_END_TOLERANCE
  for (let element: Element | null = target; element && element !== page; element = element.parentElement) {
    if (/auto|scroll/.test(getComputedStyle(element).overflowY) && left(element)) return true
  }
  return page !== null && left(page)
}

/** The button that leaves the card on the screen for the next question, when it may be used. */
export function nextButton(): HTMLButtonElement | null {
  const { phase, previewOnly, feedback } = state.study
  if (state.route !== 'study' || phase !== 'ITEM_STUDY' || previewOnly || !feedback || dialogOpen()) return null
  return document.querySelector<HTMLButtonElement>('[data-action="next-study-item"]:enabled')
}

/** The learner's note. Who only scrolls over it goes on as well. */
export const NOTE = '[data-word-note-input]'

/** Text is marked, on the card or in the note. */
export function selecting(): boolean {
  const field = document.activeElement
  return getSelection()?.isCollapsed === false || (field instanceof HTMLTextAreaElement && field.selectionStart !== field.selectionEnd)
}
const pointOf = ({ clientX: x, clientY: y }: Touch): Point => ({ x, y, at: Date.now() })

let gesture: { start: Point; touchId: number; itemId?: string } | null = null
/** The card on which the gesture began is still there. */
const holds = () => gesture !== null && nextButton() !== null && currentStudyItem()?.itemId === gesture.itemId && !selecting()

function begin({ touches, target }: TouchEvent) {
  gesture = null
  if (touches.length !== 1 || !(target instanceof Element) || !nextButton() || selecting()) return
  const control = target.closest(CONTROLS)
  if (control && !control.closest(`.item-study-tabs, .next, .example-word, ${NOTE}`)) return
  if (!target.closest('.item-study-screen') || hasScrollableSpaceBelow(target)) return
  gesture = { start: pointOf(touches[0]), touchId: touches[0].identifier, itemId: currentStudyItem()?.itemId }
}

function move(event: TouchEvent) {
  if (!gesture) return
  const [touch] = event.touches
  const { x, y } = gesture.start
  const up = y - touch.clientY
  const aside = Math.abs(touch.clientX - x)
  if (event.touches.length !== 1 || touch.identifier !== gesture.touchId || aside > Math.max(24, Math.abs(up)) || !holds()) gesture = null
  else if (up > 12 && event.cancelable) event.preventDefault()
}

function end(event: TouchEvent) {
  const mine = gesture
  const counts = holds()
  gesture = null
  const touch = [...event.changedTouches].find(({ identifier }) => identifier === mine?.touchId)
  if (!mine || !counts || !touch || event.touches.length > 0 || !isUpwardSwipe(mine.start, pointOf(touch))) return
  if (event.cancelable) event.preventDefault()
  nextButton()?.click()
}

export function installStudySwipe(root: HTMLElement) {
  root.addEventListener('touchstart', begin, { passive: true })
  root.addEventListener('touchmove', move, { passive: false })
  root.addEventListener('touchend', end, { passive: false })
  root.addEventListener('touchcancel', () => {
    gesture = null
  })
}
