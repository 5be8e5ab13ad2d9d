import type { StudyItem } from '../engine/types.ts'

/** Reads the word of the study screen aloud, or the card that shows it. */
export function autoSpeakStudyWord(_word: string) {}

/** Reads the card aloud, once for each time it is opened. */
export function scheduleItemStudyReadAloud(_item: StudyItem) {}

/** `forget` false: the same card isn't read again. */
export function stopItemStudyReadAloud(_forget = true) {}
