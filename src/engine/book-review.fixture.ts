/**
 * Answers to an item of a round, in the order in which they were given, and what they come to: `right` and `wrong` ones of the round, and
 * `known` and `lapse` of ordinary reviews.
 */
export const REVIEW_CASES: [answers: string, completed: boolean, streak: number, relearn: boolean][] = [
  ['', false, 0, false],
  ['right', true, 1, false],
  ['wrong right right', false, 2, true],
  ['wrong right right right', true, 3, true],
  ['wrong right wrong right right right', true, 3, true],
  ['right wrong', true, 1, false],
  ['known', true, 1, false],
  ['lapse known known known', false, 0, true],
  ['lapse right known right right', true, 3, true],
  ['wrong known right right', true, 3, true],
]

export const answersOf = (text: string) =>
  text
    .split(' ')
    .filter(Boolean)
    .map((answer, at) => ({
      event_id: `e${at}`,
      source: answer === 'known' || answer === 'lapse' ? ('normal' as const) : ('book' as const),
      occurred_at: new Date(Date.UTC(2026, 0, 1, 0, at)).toISOString(),
      correct: answer === 'right' || answer === 'known',
    }))
