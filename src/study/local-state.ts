/** Whether the signed-in account's learning data are loaded. While they are not, no session may be built and no answer taken. */
export declare function localLearningHydrated(): boolean
/** Loads the account's learning store into the record, once. Fails when it can't be read. */
export declare function hydrateLocalLearningState(requestedUserId?: string | null): Promise<void>
/** Takes over what other pages of the same account have stored since. Call it before sending or building on counters. */
export declare function adoptOtherPages(): Promise<void>
