import type { CloudProfile } from '../core/state.ts'

export declare function onProfileChanged(profile: Partial<CloudProfile> & { id: string }): void
/** Removes every trace of a deleted account from the device. Tries every step, then fails with the first failure. */
export declare function finishDeletedAccount(ownerId: string): Promise<void>
