const todo = (): never => {
  throw new Error('not yet')
}
/** The meaning to use for an item: its own, with the reviewed rare senses of a listed word in front. */
export function meaningOf(_item: unknown, _raw: string): string {
  return todo()
}
export function merge(_item: unknown, _sources: string | readonly string[]): string {
  return todo()
}
export function has(_item: unknown): boolean {
  return todo()
}
export function detailSenses<Sense extends { sense_key?: string }>(_item: unknown, _senses?: readonly Sense[]): Sense[] {
  return todo()
}
/** The public meaning of a looked-up word; empty when it isn't listed. */
export function lookupMeaning(_result: unknown): string {
  return todo()
}
