import type { Command } from '../../core/commands.ts'
import { content } from '../../core/markup.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'

/** How far a row moves aside for its actions; `.quick-row` in the stylesheet has the same width. */
export const QUICK_ACTION_RAIL_WIDTH = 112
/** So far a finger trembles. */
const SLOP = 6
/** So far a row must be drawn to open or close. */
const ENOUGH = 30

// The open row

export const railLabel = (open: boolean, word: string) => `${open ? '收起操作菜单' : '展开操作菜单'}：${word}`

/** Opens the actions of one row and closes those of every other, in place, so that they slide. */
export function openQuickActions(key: string | null) {
  if (state.quick.openActionKey === key) return
  state.quick.openActionKey = key
  saveState()
  for (const row of content().querySelectorAll<HTMLElement>('[data-quick-item]')) {
    const open = row.dataset.quickItem === key
    row.toggleAttribute('data-open', open)
    row.querySelector('.rail')?.toggleAttribute('inert', !open)
    const toggle = row.querySelector('[data-action="quick-toggle-actions"]')
    toggle?.setAttribute('aria-expanded', String(open))
    toggle?.setAttribute('aria-label', railLabel(open, row.querySelector('.word b')?.textContent ?? ''))
  }
}

/** Closes the open row. True when one was open. */
export function closeQuickActions(): boolean {
  const open = state.quick.openActionKey !== null
  openQuickActions(null)
  return open
}

// The gesture

interface Gesture {
  pointerId: number
  surface: HTMLElement
  key: string
  x: number
  y: number
  wasOpen: boolean
  axis: 'horizontal' | 'vertical' | null
  moved: boolean
}
let gesture: Gesture | null = null
/** A mouse sends a click at the end of a swipe. */
let suppressClick = false

export function beginQuickSwipeGesture(event: PointerEvent) {
  if (!event.isPrimary) return
  suppressClick = false
  if (state.route !== 'quick' || event.button !== 0 || !(event.target instanceof Element)) return
  if (event.target.closest('[data-speak]')) return
  const row = event.target.closest<HTMLElement>('[data-quick-item]')
  const key = row?.dataset.quickItem
  if (state.quick.openActionKey !== key) closeQuickActions()
  const surface = event.target.closest<HTMLElement>('[data-quick-swipe-surface]')
  if (!key || !surface) return
  const wasOpen = state.quick.openActionKey === key
  gesture = { pointerId: event.pointerId, surface, key, x: event.clientX, y: event.clientY, wasOpen, axis: null, moved: false }
}

export function moveQuickSwipeGesture(event: PointerEvent) {
  if (gesture?.pointerId !== event.pointerId) return
  const dx = event.clientX - gesture.x
  const dy = event.clientY - gesture.y
  if (!gesture.moved && Math.hypot(dx, dy) < SLOP) return
  gesture.moved = true
  if (!gesture.axis) {
    if (Math.abs(dy) > 1.1 * Math.abs(dx)) gesture.axis = 'vertical'
    else if (Math.abs(dx) > 1.1 * Math.abs(dy)) {
      gesture.axis = 'horizontal'
      // Also when the pointer leaves the window.
      gesture.surface.setPointerCapture(event.pointerId)
    }
  }
  if (gesture.axis !== 'horizontal') return
  const from = gesture.wasOpen ? -QUICK_ACTION_RAIL_WIDTH : 0
  const shift = Math.min(0, Math.max(-QUICK_ACTION_RAIL_WIDTH, Math.round(from + dx)))
  gesture.surface.classList.add('swiping')
  gesture.surface.style.translate = `${shift}px`
}

export function finishQuickSwipeGesture(event: PointerEvent, cancelled = false) {
  if (gesture?.pointerId !== event.pointerId) return
  const { surface, key, x, wasOpen, axis, moved } = gesture
  gesture = null
  surface.classList.remove('swiping')
  surface.style.removeProperty('translate')
  suppressClick = moved
  if (cancelled || axis !== 'horizontal') return
  const dx = event.clientX - x
  const open = wasOpen ? dx < ENOUGH : dx <= -ENOUGH
  if (open !== wasOpen) openQuickActions(open ? key : null)
}

export function followQuickSwipes() {
  document.addEventListener('pointerdown', beginQuickSwipeGesture)
  document.addEventListener('pointermove', moveQuickSwipeGesture, { passive: false })
  document.addEventListener('pointerup', event => finishQuickSwipeGesture(event))
  document.addEventListener('pointercancel', event => finishQuickSwipeGesture(event, true))
}

/** Swallows the click that ends a swipe, wherever it lands. A key's click has no count and passes. */
export const swipeClickCommands: Command[] = [
  {
    on: '*',
    when: (_, event) => suppressClick && (event as MouseEvent).detail !== 0,
    run: () => {
      suppressClick = false
    },
  },
]
