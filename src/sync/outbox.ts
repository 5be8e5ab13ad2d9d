import { errorStatus, serverCode } from '../cloud/errors.ts'
import { ownOutboxes, waitingKeys } from '../core/outbox.ts'
import { toCloudProgressRow } from './progress-rows.ts'

// What the backend will not take

/** The refusal is about the data, not about the connection, the account or the backend's state. */
export const isDataRefusal = (error: unknown) =>
  (errorStatus(error) ?? 0) >= 400 && (errorStatus(error) ?? 0) < 500 && /^(22|23|P0001)/.test(serverCode(error) ?? '')

/** The backend has rewritten the history since the device took it: the device must take it anew first. */
export const isHistoryRewritten = (error: unknown) => serverCode(error) === 'PT409'

/** Sends the list whole; when the backend refuses something in it, in ever smaller parts. Gives what it has accepted. */
export async function sendAccepted<Item>(
  items: readonly Item[],
  send: (items: readonly Item[]) => Promise<unknown>,
  leave: (item: Item, error: unknown) => void,
  refuses = isDataRefusal,
): Promise<Item[]> {
  if (items.length === 0) return []
  try {
    await send(items)
    return [...items]
  } catch (error) {
    if (!refuses(error)) throw error
    if (items.length === 1) {
      leave(items[0], error)
      return []
    }
    const half = items.length >> 1
    const first = await sendAccepted(items.slice(0, half), send, leave, refuses)
    return [...first, ...(await sendAccepted(items.slice(half), send, leave, refuses))]
  }
}

/** Whether anything waits that can be sent now. */
export function hasSyncableCloudChanges(): boolean {
  return Boolean(
    (['learningEvents', 'events', 'marks', 'daily', 'settings'] as const).some(kind => waitingKeys(kind).length) ||
      waitingKeys('progress').some(key => toCloudProgressRow(key)) ||
      ownOutboxes.some(outbox => outbox.waits()),
  )
}
