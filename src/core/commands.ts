export interface Command<E extends Event = Event> {
  /** Selector of the element that the event concerns. */
  on: string
  /** When this is false, other commands are tried. */
  when?(element: HTMLElement, event: E): boolean
  run(element: HTMLElement, event: E): unknown
}

/**
 * Finds the command that fits: the one of the innermost element, and on the same element the first whose condition holds.
 * Synchronously, so that the caller can still prevent the browser's own action.
 */
export function match<E extends Event>(commands: readonly Command<E>[], event: E) {
  for (let element = event.target as HTMLElement | null; element instanceof Element; element = element.parentElement) {
    const at = element
    const command = commands.find(({ on, when }) => at.matches(on) && (!when || when(at, event)))
    if (command) return { command, element }
  }
  return undefined
}

const DOUBLE_TAP_MS = 300
const SAME_PLACE = 40
let lastTap = { at: 0, x: 0, y: 0 }

/** Of a double tap or click only the first counts. The second would press what has come in the button's place, unread. */
export function isFirstTap(_: HTMLElement, event: Event): boolean {
  const { pointerType, timeStamp: at, clientX: x, clientY: y } = event as PointerEvent
  // A key.
  if (!pointerType) return true
  const isFirst = at - lastTap.at > DOUBLE_TAP_MS || Math.hypot(x - lastTap.x, y - lastTap.y) > SAME_PLACE
  // One that doesn't count holds up none after it: who taps on and on gets on.
  if (isFirst) lastTap = { at, x, y }
  return isFirst
}
