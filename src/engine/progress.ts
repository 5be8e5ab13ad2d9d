import type { MasteryStage, ProgressEntry } from './types.ts'

export const SCHEDULER_SCHEMA_VERSION = 6
export const WEAKNESS_THRESHOLD = 3

const todo = (): never => {
  throw new Error('not yet')
}
export function day0Passed(_progress: Partial<ProgressEntry> | null | undefined): boolean {
  return todo()
}
export function nextIncompletePass(_progress: Partial<ProgressEntry> | null | undefined): 1 | 2 | 3 | null {
  return todo()
}
export function deriveMasteryStage(_progress: Partial<ProgressEntry> | null | undefined): MasteryStage {
  return todo()
}
/** A valid entry made from any stored shape, or from nothing. Without `cloneNested` an entry that is already valid is returned itself. */
export function normalizeProgress(_progress?: object | null, _now = Date.now(), _cloneNested = true): ProgressEntry {
  return todo()
}
export function completeInitialLearning(_progress?: object | null, _now = Date.now()): ProgressEntry {
  return todo()
}
export function manualMasterProgress(_previous?: object | null, _now = Date.now()): ProgressEntry {
  return todo()
}
export function localProgressStateClock(_progress: object | null | undefined): number {
  return todo()
}
export function remoteProgressStateClock(_row: object, _fallback = 0, _allowLegacyUpdatedAt = true): number {
  return todo()
}
export function excludeFromNew(_progress: object | null | undefined, _options: { enabled: boolean; keepUnfinished?: boolean }): boolean {
  return todo()
}
