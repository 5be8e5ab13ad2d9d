import type { Command } from '../core/commands.ts'
import { dialogOpen } from '../core/page/dialogs.ts'
import { showGuestLoginPrompt } from '../core/page/gate.ts'
import { isGuestMode } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { goBack, goOn, practice } from './practice.ts'

/** A swipe to the left goes on to the next question, one to the right back. `touch-action` leaves every other direction to the browser. */

const ENOUGH = 64
/** The way to the side is so many times the way up or down. */
const SIDEWAYS = 1.4

let gesture: { pointerId: number; x: number; y: number; run: unknown; route: string } | null = null
/** A mouse sends a click at the end of a swipe. */
let suppressClick = false

function begin({ isPrimary, button, pointerId, clientX: x, clientY: y, target }: PointerEvent) {
  if (!isPrimary) return cancel()
  gesture = null
  suppressClick = false
  if (button !== 0 || !practice || practice.run.completed || dialogOpen() || !(target instanceof Element)) return
  if (!target.closest('.practice > .question') || target.closest('input, textarea, select, [contenteditable]')) return
  gesture = { pointerId, x, y, run: practice.run, route: state.route }
}

function end({ pointerId, clientX, clientY }: PointerEvent) {
  const mine = gesture
  gesture = null
  // The practice may have gone on, or belong to another account by now.
  if (mine?.pointerId !== pointerId || mine.run !== practice?.run || mine.route !== state.route || dialogOpen()) return
  const aside = clientX - mine.x
  if (Math.abs(aside) < ENOUGH || Math.abs(aside) <= SIDEWAYS * Math.abs(clientY - mine.y)) return
  suppressClick = true
  getSelection()?.removeAllRanges()
  if (isGuestMode()) showGuestLoginPrompt()
  else if (aside > 0) goBack()
  else goOn()
}

function cancel() {
  gesture = null
}

export function followSwipes() {
  document.addEventListener('pointerdown', begin)
  document.addEventListener('pointerup', end)
  document.addEventListener('pointercancel', cancel)
  window.addEventListener('blur', cancel)
}

/** A key's click has no count and passes. */
export const swipeClickGuard: Command = {
  on: '.practice > .question *',
  when: (_, event) => suppressClick && (event as MouseEvent).detail !== 0,
  run() {
    suppressClick = false
  },
}
