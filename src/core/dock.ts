import type { Command } from './commands.ts'
import { html, type Markup } from './markup.ts'
import { afterDrawing } from './page/render.ts'
import { patch } from './patch.ts'
import { icon, type RoomIconName } from './room-icons.ts'
import type { Route } from './routes.ts'
import { onAccountSwitch, state } from './state.ts'
import { saveState } from './store/save.ts'

/**
 * Work that goes on while other pages are open: a handle that can be dragged, and behind it a row for each. It leads back to the work,
 * and makes way for what the learner may want to press.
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
  dock?.remove()
  dock = null
}
onAccountSwitch(removeDock)
afterDrawing.push(syncDock)

// Where it stands

const EDGE = 8
const STEP = 16
const CONTROLS = 'button, a[href], input, select, textarea, label, summary, [role="button"], [data-route], [data-action]'

const within = (wanted: number, size: number, whole: number) => Math.max(EDGE, Math.min(whole - size - EDGE, wanted))

/** Puts the handle where the learner wants it, or as near to that as nothing lies under it that can be pressed. */
function makeWay() {
  const handle = dock?.querySelector<HTMLElement>('.handle')
  if (!dock || !handle || drag) return
  const { offsetWidth: width, offsetHeight: height } = handle
  const { x, y } = place()
  const wanted = { left: within(x ?? innerWidth, width, innerWidth), top: within(y, height, innerHeight) }
  // The dock itself isn't what it may not cover.
  dock.style.pointerEvents = 'none'
  const free = ({ left, top }: typeof wanted) =>
    [left, left + width / 2, left + width].every(across =>
      [top, top + height / 2, top + height].every(down => !document.elementFromPoint(across, down)?.closest(CONTROLS)),
    )
  let best = wanted
  if (!place().expanded && !free(wanted)) {
    const others: (typeof wanted & { far: number })[] = []
    for (const left of new Set([wanted.left, EDGE, innerWidth - width - EDGE])) {
      for (let top = EDGE; top <= innerHeight - height - EDGE; top += STEP) {
        others.push({ left, top, far: Math.hypot(left - wanted.left, top - wanted.top) })
      }
    }
    best = others.sort((a, b) => a.far - b.far).find(free) ?? wanted
  }
  dock.style.pointerEvents = ''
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
    Object.assign(place(), { x: left, y: top })
    moveTo(left, top, width, height)
  })
  for (const end of ['pointerup', 'pointercancel'] as const) {
    aside.addEventListener(end, event => {
      if (drag?.pointer !== event.pointerId) return
      const { moved } = drag
      drag = null
      if (!moved) return
      saveState()
      makeWay()
    })
  }
  // The click that ends a drag is none.
  aside.addEventListener('click', event => dragged && event.stopPropagation(), true)
}

// The rows

function toggle(expanded: boolean) {
  place().expanded = expanded
  saveState()
  syncDock()
}

/** Who presses something else doesn't want the rows in the way. */
document.addEventListener('pointerdown', ({ target }) => {
  if (dock && place().expanded && !dock.contains(target as Node)) toggle(false)
})

export const dockCommands: Command[] = [{ on: '[data-action="toggle-dock"]', run: () => toggle(!place().expanded) }]
