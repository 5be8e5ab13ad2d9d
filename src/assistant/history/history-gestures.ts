import { element, html } from '../../core/markup.ts'
import { change } from '../../engine/change.ts'

/**
 * A row of the history is drawn aside for its actions, or held and dragged into a folder. Up and down it scrolls: the rows'
 * `touch-action` leaves that to the browser.
 */

/** So wide are the actions under a row; `--rail` in the stylesheet is the same. */
const RAIL = 174
const ENOUGH = 60
const HOLD_MS = 400
/** So far a finger goes before it swipes, or before it scrolls. */
const SWIPES = 10
const SCROLLS = 8

/** What the list does about it. */
export interface RowGestures {
  /** May a row be taken hold of now? */
  isFree(): boolean
  /** The actions of this row are open now; empty: of none. */
  swiped(id: string): void
  dropped(id: string, folderId: string): void
  /** A drawing that had to wait can be made. */
  ended(): void
}

interface Press {
  row: HTMLElement
  id: string
  pointerId: number
  x: number
  y: number
  /** Where the row stood. */
  from: number
  moved: boolean
}
interface Drag extends Pick<Press, 'row' | 'id' | 'pointerId' | 'x' | 'y'> {
  ghost: HTMLElement
  /** The folder over which it is. */
  target: HTMLElement | null
}

let list: { root: HTMLElement; gestures: RowGestures } | null = null
let press: Press | null = null
let drag: Drag | null = null
let timer: ReturnType<typeof setTimeout> | undefined
let frame = 0
/** A mouse sends a click at the end of a swipe, and a tap that closes another row opens nothing. */
let suppressClick = false

export const isDragging = () => drag !== null
export const isRowHeld = () => press !== null || drag !== null

/** Ends whatever a finger does with a row, and leaves no trace of it. */
export function cancelHistoryGesture() {
  clearTimeout(timer)
  cancelAnimationFrame(frame)
  frame = 0
  const held = drag ?? press
  if (held?.row.hasPointerCapture(held.pointerId)) held.row.releasePointerCapture(held.pointerId)
  if (press?.moved) rest(press.row, press.from < 0)
  if (drag) {
    drag.row.classList.remove('ai-assistant-history-drag-source')
    drag.target?.classList.remove('ai-assistant-history-drop-target')
    drag.ghost.remove()
  }
  press = null
  drag = null
}

const surfaceOf = (row: HTMLElement) => row.querySelector<HTMLElement>('.ai-assistant-history-surface')!

/** The row slides to where it stays. */
function rest(row: HTMLElement, open: boolean) {
  const surface = surfaceOf(row)
  surface.classList.remove('swiping')
  surface.style.removeProperty('translate')
  row.toggleAttribute('data-open', open)
  row.querySelector('.rail')?.toggleAttribute('inert', !open)
}

function begin({ target, button, ctrlKey, isPrimary, pointerId, clientX: x, clientY: y }: PointerEvent) {
  if (!list || !isPrimary) return
  suppressClick = false
  if (button !== 0 || ctrlKey || !list.gestures.isFree() || !(target instanceof Element)) return
  const row = target.closest<HTMLElement>('[data-history-row]')
  if (!row || target.closest('[data-history-operation], .ai-assistant-history-row-menu')) return
  cancelHistoryGesture()
  for (const other of list.root.querySelectorAll<HTMLElement>('[data-history-row][data-open]')) {
    if (other === row) continue
    rest(other, false)
    list.gestures.swiped('')
    // That was what the tap is for.
    suppressClick = true
  }
  const from = row.hasAttribute('data-open') ? -RAIL : 0
  press = { row, id: row.dataset.historyRow!, pointerId, x, y, from, moved: false }
  timer = setTimeout(take, HOLD_MS)
}

function move(event: PointerEvent) {
  const { pointerId, clientX: x, clientY: y } = event
  if (drag?.pointerId === pointerId) {
    event.preventDefault()
    change(drag, { x, y })
    frame ||= requestAnimationFrame(paint)
  }
  if (press?.pointerId !== pointerId) return
  const [dx, dy] = [x - press.x, y - press.y]
  if (!press.moved) {
    const isUpright = Math.abs(dy) > Math.abs(dx)
    if (isUpright && Math.abs(dy) > SCROLLS) return cancelHistoryGesture()
    if (isUpright || Math.abs(dx) < SWIPES) return
    clearTimeout(timer)
    press.moved = true
    // Also when the pointer leaves the list.
    press.row.setPointerCapture(pointerId)
  }
  event.preventDefault()
  const surface = surfaceOf(press.row)
  surface.classList.add('swiping')
  surface.style.translate = `${Math.max(-RAIL, Math.min(0, press.from + dx))}px`
}

function end({ pointerId, clientX: x, clientY: y }: PointerEvent) {
  if (drag?.pointerId === pointerId) {
    const { id } = drag
    const folder = folderAt(x, y)
    const into = folder && folder !== groupOf(drag.row) ? folder.dataset.historyFolderGroup : undefined
    cancelHistoryGesture()
    suppressClick = true
    list?.gestures.ended()
    if (into) list?.gestures.dropped(id, into)
  }
  if (press?.pointerId !== pointerId) return
  clearTimeout(timer)
  const { row, id, x: begun, from, moved } = press
  press = null
  if (!moved) return
  suppressClick = true
  const open = from + x - begun < -ENOUGH
  rest(row, open)
  list?.gestures.swiped(open ? id : '')
}

/** The browser scrolls, or something else has taken the pointer. */
function lose() {
  const dragged = isDragging()
  cancelHistoryGesture()
  if (!dragged) return
  suppressClick = true
  list?.gestures.ended()
}

// Dragging

const groupOf = (element: Element) => element.closest<HTMLElement>('[data-history-folder-group]')

function folderAt(x: number, y: number): HTMLElement | null {
  const under = document.elementFromPoint(x, y)
  return under && list?.root.contains(under) ? groupOf(under) : null
}

/** The held row leaves its place. */
function take() {
  if (!press || press.moved || !press.row.isConnected || !list?.gestures.isFree()) return
  const { row, id, pointerId, x, y } = press
  press = null
  rest(row, false)
  list.gestures.swiped('')
  const ghost = element(html`<p class="ai-assistant-history-drag-ghost" aria-hidden="true">${row.querySelector('b')?.textContent}</p>`)
  document.body.append(ghost)
  row.classList.add('ai-assistant-history-drag-source')
  row.setPointerCapture(pointerId)
  drag = { row, id, pointerId, x, y, ghost, target: null }
  paint()
}

function paint() {
  frame = 0
  if (!drag) return
  if (!drag.row.isConnected) return lose()
  const { x, y, ghost, row } = drag
  const group = folderAt(x, y)
  const target = group && group !== groupOf(row) ? group.querySelector<HTMLElement>('[data-history-folder]') : null
  if (target !== drag.target) {
    drag.target?.classList.remove('ai-assistant-history-drop-target')
    target?.classList.add('ai-assistant-history-drop-target')
    drag.target = target
  }
  ghost.style.translate = `${Math.min(Math.max(8, x + 10), Math.max(8, innerWidth - 190))}px ${y + 12}px`
}

// Listening

/** Follows the pointer over a list; its listeners go with its element. */
export function followHistoryGestures(root: HTMLElement, gestures: RowGestures) {
  list = { root, gestures }
  root.addEventListener('pointerdown', begin)
  root.addEventListener('pointermove', move)
  root.addEventListener('pointerup', end)
  root.addEventListener('pointercancel', lose)
  root.addEventListener('scroll', lose, { capture: true, passive: true })
  // The list must not scroll under a row that is being dragged.
  root.addEventListener('touchmove', event => isDragging() && event.preventDefault(), { passive: false })
  // A phone has its own menu for what is held.
  root.addEventListener('contextmenu', event => {
    if (!isRowHeld()) return
    event.preventDefault()
    event.stopImmediatePropagation()
  })
  // A key's click has no count and passes.
  root.addEventListener(
    'click',
    event => {
      if (!suppressClick || event.detail === 0) return
      suppressClick = false
      event.preventDefault()
      event.stopPropagation()
    },
    { capture: true },
  )
}
