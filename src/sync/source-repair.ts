import type { WriteOptions } from '../cloud/rest.ts'
import type { CloudProgressRow } from '../cloud/rows.ts'

export interface SentProgress {
  key: string
  marker: number
  row: CloudProgressRow
}

export declare function repairMissingProgressSource(
  error: unknown,
  sent: readonly SentProgress[],
  ownerId: string,
  isCurrent: () => boolean,
  options: WriteOptions,
): Promise<boolean | 'rebased'>
