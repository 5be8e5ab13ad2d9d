const todo = (): never => {
  throw new Error('not yet')
}
export interface SynonymGroup {
  meaning?: string
  partOfSpeech?: string
  items?: readonly { word?: string; meaning?: string }[]
}
/** One text for each part of speech: its label and its senses. */
export function meaningGroups(_item: object): string[] {
  return todo()
}
export const meaningParts = meaningGroups
export function coreMeaning(_item: object): string {
  return todo()
}
/** The short label that questions show for a meaning. */
export function representativeMeaning(_item: object, _maxLines = 2, _maxSenses = 4): string {
  return todo()
}
export function partOfSpeech(_item: object): string {
  return todo()
}
export function meaningsConflict(_left: object, _right: object, _strictSemantic = false): boolean {
  return todo()
}
export function synonymMeaningsConflict(
  _target: object,
  _candidate: object,
  _synonymGroups: readonly SynonymGroup[] | null | undefined = [],
): boolean {
  return todo()
}
