/** Draws the question, its feedback, the word's card, or the end of the session. */
export function renderStudy() {}
