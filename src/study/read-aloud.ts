/** Reads the word of the study screen aloud, or the card that shows it. */
export function autoSpeakStudyWord(_word: string) {}

export function stopItemStudyReadAloud() {}
