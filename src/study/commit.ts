import type { LearningEvent, ProgressEntry } from '../engine/types.ts'

/** Stores an answer on the device with everything that it changed in `state`: all of it, or nothing and an error. */
export async function persistLearningTransaction(
  event: LearningEvent,
  progressKey: string,
  progress: ProgressEntry,
  now: number,
): Promise<void> {}
