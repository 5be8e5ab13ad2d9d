import type { SwitchOptions } from './state.ts'

/** Removes the account that leaves from the page. What it has not sent is stored first. The caller then sets the new account, saves and draws. */
export declare function resetLearningForAccountSwitch(options?: SwitchOptions): void
/** At start: the record and the stored session must belong to the same account. */
export declare function reconcileStartupAccount(): void
