export interface Command<E extends Event = Event> {
  /** Selector of the element that the event concerns, or of its nearest ancestor. */
  on: string
  /** When this is false, later commands are tried. */
  when?(element: HTMLElement, event: E): boolean
  run(element: HTMLElement, event: E): unknown
}

/** Finds the first command that fits; synchronously, so that the caller can still prevent the browser's own action. */
export function match<E extends Event>(commands: readonly Command<E>[], event: E) {
  const target = event.target
  if (!(target instanceof Element)) return undefined
  for (const command of commands) {
    const element = target.closest<HTMLElement>(command.on)
    if (element && (!command.when || command.when(element, event))) return { command, element }
  }
  return undefined
}
