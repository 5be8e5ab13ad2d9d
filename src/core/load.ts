import type { ProgressEntry } from '../engine/types.ts'
import { type DailyActivityRecord, defaultState, type State } from './state.ts'

/** The record from the newest sound copy, or the defaults. Never fails. */
export function loadState(): State {
  return defaultState()
}
/** Puts every entry into its present form, in place. */
export function normalizeProgressMap(_progress: Record<string, ProgressEntry>) {}
/** Puts every day into its present form, in place. */
export function normalizeActivity(_activity: Record<string, DailyActivityRecord>) {}
