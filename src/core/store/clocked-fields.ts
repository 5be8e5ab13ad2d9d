import type { ContentMark, StatusEvent } from '../../engine/types.ts'
import { laterSettings } from '../settings/table.ts'
import type { State } from '../state.ts'

/** What carries clocks of its own: of two copies of an account's record it doesn't matter which was saved last. */

type Marks = State['marks']
const BUCKETS = ['words', 'phrases', 'unmatched'] as const

/** The later version of every mark. */
export function mergeMarks(mine: Marks, stored: Marks): Marks {
  const merged: Marks = { words: {}, phrases: {}, unmatched: {} }
  for (const bucket of BUCKETS) {
    const all: Record<string, ContentMark> = { ...stored[bucket] }
    for (const [id, mark] of Object.entries(mine[bucket])) {
      if (!Object.hasOwn(all, id) || (mark.updatedAt || 0) >= (all[id].updatedAt || 0)) all[id] = mark
    }
    merged[bucket] = all
  }
  return merged
}

/** Markers of both: a change that was sent already is only sent again. */
const markers = (a: Record<string, number>, b: Record<string, number>) => {
  const all = { ...a }
  for (const [key, time] of Object.entries(b)) if (!(all[key] >= time)) all[key] = time
  return all
}

const allStatusEvents = (live: readonly StatusEvent[], stored: readonly StatusEvent[]) => [
  ...new Map([...stored, ...live].map(event => [event.client_event_id, event])).values(),
]

type Clocked = Pick<State, 'settings' | 'marks' | 'pendingSync'>

export const clockedFields = (live: Clocked, stored: Clocked): Clocked => ({
  settings: laterSettings(live.settings, stored.settings),
  marks: mergeMarks(live.marks, stored.marks),
  pendingSync: {
    ...live.pendingSync,
    progress: markers(live.pendingSync.progress, stored.pendingSync.progress),
    events: allStatusEvents(live.pendingSync.events, stored.pendingSync.events),
    marks: markers(live.pendingSync.marks, stored.pendingSync.marks),
    daily: markers(live.pendingSync.daily, stored.pendingSync.daily),
    settings: markers(live.pendingSync.settings, stored.pendingSync.settings),
  },
})
