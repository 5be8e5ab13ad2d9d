import { onLearningReset, state } from '../core/state.ts'
import { mergeSnapshot } from '../core/store/learning-store.ts'
import { queueBehindAnswers } from '../core/store/persist.ts'
import { keyOf } from './own-changes.ts'

/**
 * Entries on which answers were given again. The backend gets them only when the device has them with their answers: a page that is
 * closed in between would otherwise be followed by one that knows nothing of it, and gives the answers once more.
 */
const rebuilt = new Set<string>()
onLearningReset(() => rebuilt.clear())

export function noteRebuilt(key: string) {
  rebuilt.add(key)
}

/** Never fails: on a device that is full, sending what waits is what makes room. */
export async function storeRebuilt(ownerId: string): Promise<void> {
  if (rebuilt.size === 0) return
  const store = () => {
    const progress = Object.fromEntries([...rebuilt].flatMap(key => (state.progress[key] ? [[key, state.progress[key]]] : [])))
    const outbox = state.pendingSync.learningEvents.filter(event => rebuilt.has(keyOf(event)))
    rebuilt.clear()
    return mergeSnapshot(ownerId, { progress, outbox })
  }
  await queueBehindAnswers(store).catch(() => {})
}
