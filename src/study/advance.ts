/** Shows the full detail of the item that was answered. */
export function enterItemStudy() {}

/** On to the next question; in a preview, back to where it was opened. */
export function advanceStudyQuestion() {}

/** Puts the current question off to the end of the session. One that can't be asked is left out. */
export function skipCurrentQuestion() {}

/** Opens the item that was studied before the current one. */
export function showPreviousStudyReview() {}
