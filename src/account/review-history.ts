import type { Command } from '../core/commands.ts'

/** The sheet in which the review-history window is chosen. */
export function showReviewHistorySettings() {}
/** Sets the window; any other number of days is ignored. */
export function setReviewHistoryDays(days: unknown) {}
/** The backlog page. */
export function renderReviewBacklog() {}

export const reviewHistoryCommands: Command[] = []
