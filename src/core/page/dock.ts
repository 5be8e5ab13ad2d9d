import { change } from '../../engine/change.ts'
import type { Command } from '../commands.ts'
import { content, html, type Markup } from '../markup.ts'
import { patch } from '../patch.ts'
import type { Route } from '../routes.ts'
import { onAccountSwitch, state } from '../state.ts'
import { saveState } from '../store/save.ts'
import { afterDrawing } from './render.ts'
import { icon, type RoomIconName } from './room-icons.ts'

/**
 * Work that goes on while other pages are open: a handle that can be dragged, and behind it a row for each. It leads back to the work.
 * Until somebody has dragged it, it makes way for what the learner may want to press.
 */

export interface DockRow {
  /** The work's own page, on which the row isn't needed. */
  route: Route
  icon: RoomIconName
  title: string
  status: string
  /** Its buttons, before and behind the one that opens the page. */
  before?: Markup
  after?: Markup
}
/** Each kind of work adds a line that tells its row, or null while there is nothing. Call `syncDock` after every change. */
export const dockRows: (() => DockRow | null)[] = []

let dock: HTMLElement | null = null
const place = () => state.ui.floatingSessionDock

/** Shows what goes on now. */
export function syncDock() {
  const rows = state.cloudProfile ? dockRows.flatMap(row => row() ?? []).filter(({ route }) => route !== state.route) : []
  if (rows.length === 0) return removeDock()
  if (!dock?.isConnected) {
    dock = document.createElement('aside')
    dock.className = 'dock'
    followDrags(dock)
    document.body.append(dock)
    watcher.observe(content(), { childList: true, characterData: true, subtree: true })
  }
  const { expanded } = place()
  dock.classList.toggle('expanded', expanded)
  patch(
    dock,
    html`<button class="handle" type="button" data-action="toggle-dock" aria-expanded="${String(expanded)}" aria-label="${expanded ? '折叠' : '展开'}后台任务">${rows.map(
      row => icon(row.icon, 'small'),
    )}</button>${expanded && html`<div class="panel">${rows.map(rowMarkup)}</div>`}`,
  )
  makeWay()
}

const rowMarkup = ({ route, title, status, before, after }: DockRow) =>
  html`<div class="row"><span class="label">${title}<small role="status">${status}</small></span>${before}<button class="button text compact" type="button" data-route="${route}">打开</button>${after}</div>`

function removeDock() {
  watcher.disconnect()
  dock?.remove()
  dock = null
}
onAccountSwitch(removeDock)
afterDrawing.push(syncDock)

// Where it stands

const EDGE = 8
const STEP = 16
/** No page has text so near to the window's edge. */
const MARGIN = 16
const CONTROLS = 'button, a[href], input, select, textarea, label, summary, [role="button"], [data-route], [data-action]'

interface Box {
  left: number
  top: number
  width: number
  height: number
}

const within = (wanted: number, size: number, whole: number) => Math.max(EDGE, Math.min(whole - size - EDGE, wanted))

/** What lies under the box, looked at every few pixels. */
function* under({ left, top, width, height }: Box, every: number) {
  for (let across = 0; across <= width; across += every) {
    for (let down = 0; down <= height; down += every) {
      const found = document.elementFromPoint(Math.min(left + across, innerWidth - 1), top + down)
      if (found) yield found
    }
  }
}

function hasTextIn(element: Element, { left, top, width, height }: Box) {
  const range = document.createRange()
  return [...element.childNodes].some(node => {
    if (!(node instanceof Text) || !node.data.trim()) return false
    range.selectNodeContents(node)
    return [...range.getClientRects()].some(
      line => line.right > left && line.left < left + width && line.bottom > top && line.top < top + height,
    )
  })
}

const coversControl = (box: Box) => [...under(box, box.width / 2)].some(element => element.closest(CONTROLS))
const coversText = (box: Box) => [...new Set(under(box, EDGE))].some(element => hasTextIn(element, box))

/**
 * Puts the handle where the learner wants it. Where nobody has put it, it covers neither text nor anything that can be pressed: it
 * withdraws into the margin.
 */
function makeWay() {
  const handle = dock?.querySelector<HTMLElement>('.handle')
  if (!dock || !handle || drag) return
  const { offsetWidth: width, offsetHeight: height } = handle
  const { x, y, expanded } = place()
  const at = (left: number, top: number, shown = width): Box => ({ left, top, width: shown, height })
  const wanted = at(within(x ?? innerWidth, width, innerWidth), within(y, height, innerHeight))
  const free = (box: Box) => !coversControl(box) && !coversText(box)
  /** The free place that is nearest to the wanted one. */
  function nearest(lefts: readonly number[], shown = width) {
    const others: Box[] = []
    for (const left of lefts) for (let top = EDGE; top <= innerHeight - height - EDGE; top += STEP) others.push(at(left, top, shown))
    const far = ({ left, top }: Box) => Math.hypot(left - wanted.left, top - wanted.top)
    return others.sort((a, b) => far(a) - far(b)).find(free)
  }
  // The dock itself isn't what it may not cover.
  dock.style.pointerEvents = 'none'
  let best = wanted
  if (x === null && !expanded && !free(wanted)) {
    best = nearest([innerWidth - MARGIN], MARGIN) ?? nearest([wanted.left, EDGE]) ?? wanted
  }
  dock.style.pointerEvents = ''
  dock.classList.toggle('withdrawn', best.width < width)
  moveTo(best.left, best.top, width, height)
}

/** The rows open towards the middle of the window. */
function moveTo(left: number, top: number, width: number, height: number) {
  if (!dock) return
  const [atLeft, low] = [left + width / 2 < innerWidth / 2, top + height / 2 > innerHeight / 2]
  dock.classList.toggle('at-left', atLeft)
  dock.classList.toggle('low', low)
  const px = (value: number) => `${value}px`
  dock.style.inset = [
    low ? 'auto' : px(top),
    atLeft ? 'auto' : px(innerWidth - left - width),
    low ? px(innerHeight - top - height) : 'auto',
    atLeft ? px(left) : 'auto',
  ].join(' ')
}

let frame = 0
/** Text that comes later can lie under it. */
const watcher = new MutationObserver(() => {
  cancelAnimationFrame(frame)
  frame = requestAnimationFrame(makeWay)
})

window.addEventListener('resize', makeWay)
document.addEventListener('scrollend', makeWay)

// Dragging

const FAR_PX = 6
let drag: { pointer: number; x: number; y: number; left: number; top: number; moved: boolean } | null = null

function followDrags(aside: HTMLElement) {
  let dragged = false
  const handleOf = ({ target }: Event) => (target as Element).closest<HTMLElement>('.handle')
  aside.addEventListener('pointerdown', event => {
    const handle = handleOf(event)
    dragged = false
    if (!handle) return
    const { left, top } = handle.getBoundingClientRect()
    drag = { pointer: event.pointerId, x: event.clientX, y: event.clientY, left, top, moved: false }
    handle.setPointerCapture(event.pointerId)
  })
  aside.addEventListener('pointermove', event => {
    if (drag?.pointer !== event.pointerId) return
    const [across, down] = [event.clientX - drag.x, event.clientY - drag.y]
    if (!drag.moved && Math.hypot(across, down) < FAR_PX) return
    drag.moved = dragged = true
    const { offsetWidth: width, offsetHeight: height } = handleOf(event) ?? aside
    const left = within(drag.left + across, width, innerWidth)
    const top = within(drag.top + down, height, innerHeight)
    change(place(), { x: left, y: top })
    moveTo(left, top, width, height)
  })
  for (const end of ['pointerup', 'pointercancel'] as const) {
    aside.addEventListener(end, event => {
      if (drag?.pointer !== event.pointerId) return
      const { moved } = drag
      drag = null
      if (!moved) return
      // The click that ends the drag comes at once. One by a key, without a press before it, counts.
      setTimeout(() => {
        dragged = false
      })
      saveState()
      makeWay()
    })
  }
  // The click that ends a drag is none.
  aside.addEventListener('click', event => dragged && event.stopPropagation(), true)
}

// The rows

function toggle() {
  place().expanded = !place().expanded
  saveState()
  syncDock()
}
export const dockCommands: Command[] = [{ on: '[data-action="toggle-dock"]', run: toggle }]
