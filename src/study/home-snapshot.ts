/** Counts the home figures anew, at once or in quiet moments. */
export function updateHomeSnapshot(background = false) {}
