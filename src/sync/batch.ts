import type { WriteOptions } from '../cloud/rest.ts'

export declare function syncWordLearningBatch(ownerId: string, isCurrent: () => boolean, options: WriteOptions): Promise<boolean | 'stale'>
