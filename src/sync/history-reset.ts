import type { WriteOptions } from '../cloud/rest.ts'

export declare function reconcileCloudLearningHistoryReset(
  ownerId: string,
  options?: WriteOptions & { forceSourceRepair?: boolean },
): Promise<boolean>
