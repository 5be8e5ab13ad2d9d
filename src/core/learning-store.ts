import type { LearningEvent, ProgressEntry } from '../engine/types.ts'
import type { DailyActivityRecord, State } from './state.ts'

/** What the store keeps of the state record: everything but what has rows of its own. */
export type RuntimeSnapshot = Partial<State> & Record<string, unknown>

export interface StoredLearning {
  ownerId: string
  progress: Record<string, ProgressEntry>
  activity: Record<string, DailyActivityRecord>
  outbox: LearningEvent[]
  runtime: RuntimeSnapshot | null
  /** 0 without a runtime. */
  runtimeUpdatedAt: number
}
export interface LearningSnapshot {
  progress?: Record<string, ProgressEntry>
  activity?: Record<string, DailyActivityRecord>
  outbox?: LearningEvent[]
  runtime?: RuntimeSnapshot | null
  updatedAt?: number
}
/** One answer: all of it is stored, or nothing. */
export interface WebLearningTransaction {
  event: LearningEvent
  progressKey: string
  progress: ProgressEntry
  dailyDate: string
  daily: DailyActivityRecord
  runtime: RuntimeSnapshot
  updatedAt?: number
}
const missing = (): never => {
  throw new Error('not ready')
}
export const webLearningStoreAvailable = (): boolean => typeof indexedDB !== 'undefined'
export async function hydrate(_ownerId: unknown): Promise<StoredLearning> {
  return missing()
}
export async function mergeSnapshot(_ownerId: unknown, _snapshot: LearningSnapshot): Promise<true> {
  return missing()
}
/** Takes the place of everything that the owner has in the store, in one transaction. */
export async function replaceOwner(_ownerId: unknown, _snapshot: LearningSnapshot): Promise<true> {
  return missing()
}
export async function saveRuntime(_ownerId: unknown, _runtime: RuntimeSnapshot, _updatedAt = Date.now()): Promise<true> {
  return missing()
}
export async function saveProgress(_ownerId: unknown, _key: string, _entry: ProgressEntry): Promise<true> {
  return missing()
}
export async function saveDaily(_ownerId: unknown, _day: string, _record: DailyActivityRecord): Promise<true> {
  return missing()
}
export async function repairProgress(
  _ownerId: unknown,
  _key: string,
  _entry: ProgressEntry | null,
  _runtime: RuntimeSnapshot,
): Promise<true> {
  return missing()
}
export async function commitLearningAnswer(_ownerId: unknown, _transaction: WebLearningTransaction): Promise<true> {
  return missing()
}
export async function markOutboxSynced(
  _ownerId: unknown,
  _eventIds: readonly string[],
  _runtime: RuntimeSnapshot | null = null,
  _updatedAt = Date.now(),
): Promise<true> {
  return missing()
}
export async function clearOwner(_ownerId: unknown): Promise<true> {
  return missing()
}
