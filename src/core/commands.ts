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
/** Nobody has read by then what came in a button's place. */
const READING_MS = 600
let lastTap = { at: 0, x: 0, y: 0 }
let countedAt = 0

const isAnew = ({ timeStamp: at, clientX: x, clientY: y }: PointerEvent, pause: number) =>
  at - lastTap.at > pause || Math.hypot(x - lastTap.x, y - lastTap.y) > SAME_PLACE

/**
 * Of taps or clicks that follow each other quickly only the first counts. The second would press what has come in the button's place,
 * unread.
 */
export function isFirstTap(_: HTMLElement, event: Event): boolean {
  const tap = event as PointerEvent
  // A key.
  if (!tap.pointerType) return true
  const isFirst = isAnew(tap, DOUBLE_TAP_MS)
  lastTap = { at: tap.timeStamp, x: tap.clientX, y: tap.clientY }
  if (isFirst) countedAt = tap.timeStamp
  return isFirst
}

/** For what can come in a button's place without leading on: who taps on there means the button. */
export function isReadTap(_: HTMLElement, event: Event): boolean {
  const tap = event as PointerEvent
  return !tap.pointerType || isAnew(tap, READING_MS)
}

/** For a button that only leads on: who taps on and on gets on, though not with every tap. */
export function isPacedTap(button: HTMLElement, event: Event): boolean {
  if (!isFirstTap(button, event) && event.timeStamp - countedAt <= DOUBLE_TAP_MS) return false
  countedAt = event.timeStamp
  return true
}
