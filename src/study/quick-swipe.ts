import type { Command } from '../core/commands.ts'

/** Swallows the click that the browser sends after a swipe; comes before other clicks. */
export const swipeClickCommands: Command[] = []

/** The whole page's pointer listeners. `moveQuickSwipeGesture` needs a listener that isn't passive. */
export function beginQuickSwipeGesture(_event: PointerEvent) {}
export function moveQuickSwipeGesture(_event: PointerEvent) {}
export function finishQuickSwipeGesture(_event: PointerEvent, _cancelled = false) {}

/** Closes the open row in place. True when one was open. */
export const closeQuickActions = (): boolean => false
