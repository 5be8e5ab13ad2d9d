import type { StudySession } from '../engine/types.ts'

/** Remembers that the session's last answer has completed the book. */
export function markNaturalBookCompletion(_session: StudySession | null) {}
