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
