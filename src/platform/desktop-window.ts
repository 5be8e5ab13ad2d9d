import type { Command } from '../core/commands.ts'
import { desktop } from '../core/host.ts'

/** The desktop window has no frame of its own: the page draws its buttons. */
export async function runDesktopWindowAction(action: string | undefined) {
  const host = desktop()?.window
  if (action === 'minimize') await host?.minimize?.()
  if (action === 'toggle-maximize') await host?.toggleMaximize?.()
  if (action === 'close') await host?.close?.()
}

export const windowCommands: Command[] = [
  {
    on: '[data-window-action]',
    run: button => runDesktopWindowAction(button.dataset.windowAction).catch(error => console.error('The window stays as it is', error)),
  },
]
