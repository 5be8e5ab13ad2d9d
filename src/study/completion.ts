import type { StudySession } from '../engine/types.ts'

/** Remembers that the session's last answer has completed the book. */
export function markNaturalBookCompletion(_session: StudySession | null) {}

/** Whether the session on the screen is the one that completed the book. */
export const shouldShowBookCompletion = (_session: StudySession | null): boolean => false
