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
let countedAt = 0

/**
 * Of taps or clicks that follow each other quickly only the first counts. The second would press what has come in the button's place,
 * unread.
 */
export function isFirstTap(_: HTMLElement, event: Event): boolean {
  const { pointerType, timeStamp: at, clientX: x, clientY: y } = event as PointerEvent
  // A key.
  if (!pointerType) return true
  const before = lastTap
  lastTap = { at, x, y }
  const isFirst = at - before.at > DOUBLE_TAP_MS || Math.hypot(x - before.x, y - before.y) > SAME_PLACE
  if (isFirst) countedAt = at
  return isFirst
}

/** For a button that only leads on: who taps on and on gets on, though not with every tap. */
export function isPacedTap(button: HTMLElement, event: Event): boolean {
  if (!isFirstTap(button, event) && event.timeStamp - countedAt <= DOUBLE_TAP_MS) return false
  countedAt = event.timeStamp
  return true
}
