import { errorStatus, serverCode } from '../cloud/errors.ts'
import { formatTime } from '../core/display.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { progressIsWhole } from '../core/store/persist.ts'
import { hasPendingCloudChanges } from '../core/store/save.ts'
import type { LearningEvent, StatusEvent } from '../engine/types.ts'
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
  line.dataset.state = resting && hasPendingCloudChanges() ? 'waiting' : syncStatus
}

// What the backend will not take

/**
 * Changes that the backend refuses for what they hold, with their marker: they must not hold up the others. They stay on the device
 * and go again when they have changed, or when the page is opened anew.
 */
const refused = new Map<string, unknown>()
onAccountSwitch(() => refused.clear())

function refuse(name: string, marker: unknown, error: unknown) {
  console.warn(`The backend refuses ${name}`, error)
  refused.set(name, marker)
}

/** The refusal is about the data, not about the connection, the account or the backend's state. */
export const isDataRefusal = (error: unknown) =>
  (errorStatus(error) ?? 0) >= 400 && (errorStatus(error) ?? 0) < 500 && /^(22|23|P0001)/.test(serverCode(error) ?? '')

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

// What waits

type Markers = 'progress' | 'marks' | 'daily'

/** The keys whose change waits and may be accepted. */
export const waitingKeys = (kind: Markers): string[] =>
  Object.entries(state.pendingSync[kind]).flatMap(([key, marker]) => (refused.get(`${kind} ${key}`) === marker ? [] : [key]))

export const refuseKey = (kind: Markers, key: string, marker: number, error: unknown) => refuse(`${kind} ${key}`, marker, error)

/** A change that was made while the old one was on its way keeps its place. */
export function clearMarker(kind: Markers, key: string, marker: number) {
  if (state.pendingSync[kind][key] === marker) delete state.pendingSync[kind][key]
}

export const waitingAnswers = (): LearningEvent[] =>
  state.pendingSync.learningEvents.filter(({ event_id }) => !refused.has(`answer ${event_id}`))
export const refuseAnswer = ({ event_id }: LearningEvent, error: unknown) => refuse(`answer ${event_id}`, true, error)

export const waitingStatusEvents = (): StatusEvent[] =>
  state.pendingSync.events.filter(({ client_event_id }) => !refused.has(`status ${client_event_id}`))
export const refuseStatusEvent = ({ client_event_id }: StatusEvent, error: unknown) => refuse(`status ${client_event_id}`, true, error)

/** Where the account is new on the device, its own settings have to come first. */
export const settingsWait = () =>
  state.pendingSync.settingsDirty > 0 && refused.get('settings') !== state.pendingSync.settingsDirty && progressIsWhole()
export const refuseSettings = (marker: number, error: unknown) => refuse('settings', marker, error)

/** Whether anything waits that can be sent now. */
export function hasSyncableCloudChanges(): boolean {
  return Boolean(
    settingsWait() ||
      waitingAnswers().length ||
      waitingStatusEvents().length ||
      waitingKeys('marks').length ||
      waitingKeys('daily').length ||
      waitingKeys('progress').some(key => toCloudProgressRow(key)),
  )
}
