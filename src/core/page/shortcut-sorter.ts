import { content } from '../markup.ts'
import { cover } from '../patch.ts'
import type { HomeShortcutId } from '../settings/choices.ts'
import { saveStudyPreferenceChanges } from '../settings/settings.ts'
import { signedInId, state } from '../state.ts'
import { authLoading } from './gate.ts'

/** Puts the home page's shortcuts into another order: by long press and drag, or with Alt and the arrow keys. */

const HOLD_MS = 360
/** A finger that moves further than this while it holds is scrolling. */
const SLACK = 10
/** The click that follows a drag opens nothing. */
const DEAF_MS = 500
const LIFT = 1.07
const EASING = 'cubic-bezier(.2, .85, .25, 1)'
/** Near these edges of the window the page scrolls along, so many pixels a frame. */
const TOP_EDGE = 64
const BOTTOM_EDGE = 132
const SCROLL_STEP = 10

interface Drag {
  /** Where the card was taken hold of. */
  grabX: number
  grabY: number
  /** How far the card is from its place in the grid. */
  dx: number
  dy: number
  moved: boolean
  lower(): void
}
interface Gesture {
  card: HTMLElement
  grid: HTMLElement
  owner: string
  pointerId: number
  startX: number
  startY: number
  x: number
  y: number
  /** The cards as they were. */
  cards: HTMLElement[]
  hold: ReturnType<typeof setTimeout>
  frame: number
  drag: Drag | null
}

let gesture: Gesture | null = null
let deafUntil = 0
const slides = new WeakMap<HTMLElement, Animation>()

const allowed = (owner: string) => owner !== '' && owner === signedInId() && state.route === 'home' && !authLoading
const isCurrent = ({ owner, card }: Gesture) => allowed(owner) && card.isConnected

const cardsOf = (grid: HTMLElement) => [...grid.querySelectorAll<HTMLElement>('[data-shortcut-id]')]
const cardAt = (target: EventTarget | null) =>
  target instanceof Element ? target.closest<HTMLElement>('[data-home-shortcuts] [data-shortcut-id]') : null
const gridOf = (card: HTMLElement) => card.closest<HTMLElement>('[data-home-shortcuts]') as HTMLElement

/** Keeps the order in which the grid shows its cards. */
function saveOrder(grid: HTMLElement) {
  const order = cardsOf(grid).map(card => card.dataset.shortcutId as HomeShortcutId)
  if (order.join() === state.settings.homeShortcutOrder.join()) return
  saveStudyPreferenceChanges({ homeShortcutOrder: order })
}

// Moving cards

const calm = () => matchMedia('(prefers-reduced-motion: reduce)').matches

function slide(card: HTMLElement, x: number, y: number, lifted = false) {
  if (calm() || (!lifted && Math.abs(x) + Math.abs(y) < 1)) return
  const from = `translate(${x}px, ${y}px) scale(${lifted ? LIFT : 1})`
  slides.set(card, card.animate([{ transform: from }, { transform: 'none' }], { duration: lifted ? 210 : 235, easing: EASING }))
}

/** Takes a card to another place; the others slide to where they belong now. */
function moveCard(card: HTMLElement, target: HTMLElement, cards: readonly HTMLElement[]) {
  const others = cards.filter(other => other !== card)
  const boxes = others.map(other => other.getBoundingClientRect())
  for (const other of others) slides.get(other)?.cancel()
  if (cards.indexOf(card) < cards.indexOf(target)) target.after(card)
  else target.before(card)
  for (const [i, other] of others.entries()) {
    const box = other.getBoundingClientRect()
    slide(other, boxes[i].left - box.left, boxes[i].top - box.top)
  }
}

/** Holds the lifted card under the pointer, and moves its place to where the pointer is. */
function place({ card, grid, x, y }: Gesture, drag: Drag) {
  const box = grid.getBoundingClientRect()
  const [left, top] = [x - box.left - grid.clientLeft, y - box.top - grid.clientTop]
  const cards = cardsOf(grid)
  // The places in the layout, not the boxes on the screen, which may still slide.
  const target = cards.find(
    ({ offsetLeft, offsetTop, offsetWidth, offsetHeight }) =>
      left >= offsetLeft && left < offsetLeft + offsetWidth && top >= offsetTop && top < offsetTop + offsetHeight,
  )
  if (target && target !== card) moveCard(card, target, cards)
  drag.dx = left - drag.grabX - card.offsetLeft
  drag.dy = top - drag.grabY - card.offsetTop
  card.style.transform = `translate(${drag.dx}px, ${drag.dy}px) scale(${calm() ? 1 : LIFT})`
  grid.style.setProperty('--slot-x', `${card.offsetLeft}px`)
  grid.style.setProperty('--slot-y', `${card.offsetTop}px`)
}

// The gesture: pressed, perhaps lifted, then dropped or given up

function press(event: PointerEvent) {
  const card = cardAt(event.target)
  if (!card || !event.isPrimary || event.button !== 0 || !allowed(signedInId())) return
  end(false)
  deafUntil = 0
  const { pointerId, clientX, clientY } = event
  const grid = gridOf(card)
  const mine: Gesture = {
    card,
    grid,
    owner: signedInId(),
    pointerId,
    startX: clientX,
    startY: clientY,
    x: clientX,
    y: clientY,
    cards: cardsOf(grid),
    hold: setTimeout(() => lift(mine), HOLD_MS),
    frame: 0,
    drag: null,
  }
  gesture = mine
}

function lift(mine: Gesture) {
  if (!isCurrent(mine)) return end(false)
  const { card, grid, startX, startY } = mine
  deafUntil = Date.now() + DEAF_MS
  slides.get(card)?.cancel()
  const box = card.getBoundingClientRect()
  const drag: Drag = { grabX: startX - box.left, grabY: startY - box.top, dx: 0, dy: 0, moved: false, lower: () => {} }
  mine.drag = drag
  drag.lower = cover(() => {
    grid.classList.add('is-sorting-shortcuts')
    card.classList.add('is-dragging')
    // A page that is drawn meanwhile shows the cards as they were.
    drag.moved = true
    return () => {
      grid.classList.remove('is-sorting-shortcuts')
      card.classList.remove('is-dragging')
    }
  })
  grid.style.setProperty('--slot-w', `${box.width}px`)
  grid.style.setProperty('--slot-h', `${box.height}px`)
  place(mine, drag)
  getSelection()?.removeAllRanges()
  mine.frame = requestAnimationFrame(follow)
}

function follow() {
  if (!gesture?.drag) return
  if (!isCurrent(gesture)) return end(false)
  const { y, drag } = gesture
  const step = y < TOP_EDGE ? -SCROLL_STEP : y > innerHeight - BOTTOM_EDGE ? SCROLL_STEP : 0
  const before = scrollY
  if (step) scrollBy({ top: step, behavior: 'instant' })
  if (drag.moved || scrollY !== before) place(gesture, drag)
  drag.moved = false
  gesture.frame = requestAnimationFrame(follow)
}

function move(event: PointerEvent) {
  if (event.pointerId !== gesture?.pointerId) return
  if (!isCurrent(gesture)) return end(false)
  const { drag, startX, startY } = gesture
  gesture.x = event.clientX
  gesture.y = event.clientY
  if (drag) {
    drag.moved = true
    event.preventDefault()
  } else if (Math.hypot(event.clientX - startX, event.clientY - startY) > SLACK) end(false)
}

/** Ends the gesture. A drag that doesn't count leaves the cards as they were. */
function end(dropped: boolean) {
  if (!gesture) return
  const { card, grid, cards, hold, frame, drag } = gesture
  const counts = dropped && isCurrent(gesture)
  clearTimeout(hold)
  cancelAnimationFrame(frame)
  if (drag) {
    deafUntil = Date.now() + DEAF_MS
    if (counts) place(gesture, drag)
    card.style.transform = ''
    if (counts) slide(card, drag.dx, drag.dy, true)
    else {
      for (const other of cards) slides.get(other)?.cancel()
      grid.append(...cards)
    }
    drag.lower()
    for (const name of ['--slot-x', '--slot-y', '--slot-w', '--slot-h']) grid.style.removeProperty(name)
    if (counts) saveOrder(grid)
  }
  gesture = null
}

const STEP: Record<string, number> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }

function moveByKey(event: KeyboardEvent) {
  const step = STEP[event.key]
  const card = cardAt(event.target)
  if (!step || !card || !event.altKey || !allowed(signedInId())) return
  // Elsewhere Alt and the left arrow go back.
  event.preventDefault()
  event.stopImmediatePropagation()
  const grid = gridOf(card)
  const cards = cardsOf(grid)
  const neighbour = cards[cards.indexOf(card) + step]
  if (!neighbour) return
  if (step > 0) neighbour.after(card)
  else neighbour.before(card)
  card.focus()
  saveOrder(grid)
}

export function installShortcutSorter() {
  const root = content()
  root.addEventListener('pointerdown', press)
  root.addEventListener('keydown', moveByKey)
  // The finger that drags a card doesn't scroll the page, nor call up a menu.
  const whileDragging = (event: Event) => gesture?.drag && event.cancelable && event.preventDefault()
  root.addEventListener('touchmove', whileDragging, { passive: false })
  root.addEventListener('contextmenu', whileDragging)
  root.addEventListener(
    'click',
    event => {
      if (Date.now() >= deafUntil || !(event.target as Element).closest('[data-home-shortcuts]')) return
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { capture: true },
  )
  document.addEventListener('pointermove', move, { passive: false })
  document.addEventListener('pointerup', event => event.pointerId === gesture?.pointerId && end(true))
  document.addEventListener('pointercancel', event => event.pointerId === gesture?.pointerId && end(false))
  window.addEventListener('blur', () => end(false))
}
