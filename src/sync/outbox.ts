import { errorStatus, serverCode } from '../cloud/errors.ts'
import { hasPendingCloudChanges, ownOutboxes, waitingKeys, whyUnsent } from '../core/outbox.ts'
import { formatTime } from '../core/page/display.ts'
import { state } from '../core/state.ts'
import { toCloudProgressRow } from './progress-rows.ts'

// What the learner is told

/** What the line on the Me page says. */
export function syncStatusLabel(): string {
  const { syncStatus, lastSyncedAt } = state.ui
  if (!state.cloudProfile) return '未登录'
  if (syncStatus === 'syncing') return '同步中'
  if (syncStatus === 'error') return '同步失败'
  if (hasPendingCloudChanges()) return '待同步'
  return lastSyncedAt ? `已同步 ${formatTime(lastSyncedAt)}` : '学习记录已连接'
}

/** Brings the line up to date, when it is on the page. */
export function updateSyncIndicator() {
  const line = document.getElementById('syncStatus')
  if (!line) return
  line.textContent = syncStatusLabel()
  const { syncStatus } = state.ui
  const resting = syncStatus !== 'syncing' && syncStatus !== 'error'
  const why = resting && state.cloudProfile ? whyUnsent() : null
  line.dataset.state = why ? 'waiting' : syncStatus
  line.title = why === 'refused' ? '有记录未被接受，已留在本机；修改后会再次发送' : ''
}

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
