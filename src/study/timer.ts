import type { Route } from '../core/routes.ts'
import { state } from '../core/state.ts'

export const shouldRunStudyTimer = (route: Route = state.route): boolean => false

/** Starts the timer, keeps it running, or stops it. What was measured so far is recorded first. */
export function syncStudyTimer(active: boolean) {}

/** Adds the time since the last piece to today's record. `force`: also when the screen has just been left. */
export function recordStudyTime(force = false) {}
