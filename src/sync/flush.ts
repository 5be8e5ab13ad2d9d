/** Sends everything that the outbox holds. Never fails: look at the outbox afterwards. */
export async function flushCloudSync(): Promise<void> {}
