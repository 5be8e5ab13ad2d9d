import { PRESSABLE } from './view-position.ts'

// A field tells its new value when it is left, and the page changes with it: that waits until a press beside it has become a click.

const TYPED = 'textarea, select, input:not([type="checkbox"], [type="radio"], [type="file"])'

/** Nothing waits longer for a release that never comes. */
const LONGEST_PRESS_MS = 1000

/** The field whose new value the page hasn't been told. */
let typed: HTMLElement | null = null
let released = Promise.resolve()

const noteTyping = ({ target }: Event) => {
  typed = target instanceof HTMLElement && target.matches(TYPED) ? target : null
}
const noteChange = () => {
  typed = null
}

const controlOf = ({ target }: Event) =>
  target instanceof Element && !target.closest(TYPED) ? target.closest<HTMLElement>(PRESSABLE) : null

function press(event: MouseEvent) {
  if (event.button !== 0 || !controlOf(event)) return
  released = new Promise(resolve => {
    document.addEventListener('mouseup', () => setTimeout(resolve), { capture: true, once: true })
    setTimeout(resolve, LONGEST_PRESS_MS)
  })
  // The field keeps the focus for so long.
  if (typed && typed === document.activeElement) event.preventDefault()
}

/** The new value counts before the click does. */
function leaveField(event: MouseEvent) {
  const control = controlOf(event)
  // A key's click has no press.
  if (!control || event.detail === 0 || !typed || typed !== document.activeElement) return
  typed.blur()
  control.focus({ preventScroll: true })
  if (control.isConnected && !control.matches(':disabled')) return
  // It is gone with the old value.
  event.preventDefault()
  event.stopImmediatePropagation()
}

/** What arrives by itself and changes a list waits for this: the press under way has become a click then. */
export const afterPress = () => released

/** Once, for the whole page, before anything else that hears clicks. */
export function followPresses() {
  const early = { capture: true }
  document.addEventListener('input', noteTyping, early)
  document.addEventListener('change', noteChange, early)
  document.addEventListener('mousedown', press, early)
  document.addEventListener('click', leaveField, early)
}
