import type { HomeShortcutId } from './choices.ts'

export interface ShortcutSorter {
  /** Ends a running drag; the cards go back. */
  cancel(): void
  destroy(): void
}
