import type { UserVocabularyRoute } from '../cloud/events.ts'
import type { WriteOptions } from '../cloud/rest.ts'
import type { CloudProgressRow } from '../cloud/rows.ts'
import type { LearningEvent, ProgressEntry } from '../engine/types.ts'

/** A row of the backend. An older backend leaves out columns: absent is not null. */
export type Columns = Record<string, unknown>

export declare function officialProgressFromRemote(
  type: 'word' | 'phrase',
  id: string,
  row: Columns,
  local: Partial<ProgressEntry> | null,
  stateClock: number,
): ProgressEntry
export declare function unmatchedProgressFromRemote(
  id: string,
  row: Columns,
  local: Partial<ProgressEntry> | null,
  stateClock: number,
): ProgressEntry
export declare function toCloudProgressRow(key: string): CloudProgressRow | null
export declare function submitUnmatchedLearningEvent(
  event: LearningEvent,
  options: WriteOptions,
): Promise<UserVocabularyRoute | UserVocabularyRoute[]>
export declare function applyUnmatchedSubmissionRoute(event: LearningEvent, answer: UserVocabularyRoute | UserVocabularyRoute[]): void
