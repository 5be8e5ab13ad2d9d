import { content } from '../markup.ts'
import { BOX, PRESSABLE, signature, trace } from './view-position.ts'

// Nothing that is being pressed is replaced or moved away. Browsers drop such a click, Safari even one whose button only gets another text.

const TYPED = 'textarea, select, input:not([type="checkbox"], [type="radio"], [type="file"])'

/** Nothing waits longer for a release that never comes. */
const LONGEST_PRESS_MS = 1000

interface Press {
  control: HTMLElement
  /** The page or the sheet, and what it said. */
  place: Element
  text: string | null
  /** It is still to be left. */
  field: HTMLElement | null
}
let press: Press | null = null
/** The field whose new value the page hasn't been told. */
let typed: HTMLElement | null = null
let released = Promise.resolve()

const noteTyping = ({ target }: Event) => {
  typed = target instanceof HTMLElement && target.matches(TYPED) ? target : null
}
const noteChange = () => {
  typed = null
}

/** A field tells its new value when it is left, and the page changes with it: that waits until the press has become a click. */
function begin(event: MouseEvent) {
  const { target, button } = event
  press = null
  if (button !== 0 || !(target instanceof Element) || target.closest(TYPED)) return
  const control = target.closest<HTMLElement>(PRESSABLE)
  if (!control) return
  released = new Promise(resolve => {
    document.addEventListener('mouseup', () => setTimeout(resolve), { capture: true, once: true })
    setTimeout(resolve, LONGEST_PRESS_MS)
  })
  const place = control.closest('.sheet') ?? content()
  press = { control, place, text: place.textContent, field: typed === document.activeElement ? typed : null }
  if (press.field) event.preventDefault()
}

/** The new value counts before the click does. True when that has gone to the one that stands in its control's place by then. */
function leaveField(control: HTMLElement, event: MouseEvent) {
  const field = press?.field
  press = null
  const find = trace(control)
  field?.blur()
  if (control.isConnected && !control.matches(':disabled')) return false
  const now = find()
  if (now) click(now, event)
  return true
}

function end(event: MouseEvent) {
  if (!press) return
  const { control, place, text, field } = press
  // A box has been ticked by the time of its click.
  if (field && control.matches(BOX)) return leaveField(control, event)
  if (control.isConnected || place.textContent !== text) return
  // Drawn anew meanwhile, since something has arrived, and all around it still says the same: its successor gets the click.
  const now = document.elementFromPoint(event.clientX, event.clientY)?.closest<HTMLElement>(PRESSABLE)
  if (now && place.contains(now) && signature(now) === signature(control)) click(now, event)
}

function finish(event: MouseEvent) {
  const control = event.target instanceof Element && event.target.closest<HTMLElement>(PRESSABLE)
  // A key's click has no press.
  if (!control || !press?.field || event.detail === 0 || !leaveField(control, event)) return
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** What arrives by itself and changes a list waits for this: the press under way has become a click then. */
export const afterPress = () => released

/** Like the browser's own: what tells taps from keys has to know it. */
function click(control: HTMLElement, { detail, clientX, clientY }: MouseEvent) {
  if (control.matches(':disabled')) return
  control.dispatchEvent(
    new PointerEvent('click', { bubbles: true, cancelable: true, composed: true, detail, clientX, clientY, pointerType: 'mouse' }),
  )
}

/** Once, for the whole page, before anything else that hears clicks. */
export function followPresses() {
  const early = { capture: true }
  document.addEventListener('input', noteTyping, early)
  document.addEventListener('change', noteChange, early)
  document.addEventListener('mousedown', begin, early)
  document.addEventListener('mouseup', end, early)
  document.addEventListener('click', finish, early)
}
