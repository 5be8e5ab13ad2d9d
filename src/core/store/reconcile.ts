import { hasPending } from '../../engine/daily-sync.ts'
import { localProgressStateClock } from '../../engine/progress.ts'
import type { LearningEvent, StudySession } from '../../engine/types.ts'
import { defaultState, type SessionCheckpoint, type State } from '../state.ts'
import { clockedFields } from './clocked-fields.ts'
import { mergeDailyRecords } from './daily-merge.ts'
import type { LearningSnapshot, StoredLearning } from './learning-store.ts'
import { chosenBook, normalizeActivity, normalizeProgressMap, stateFrom } from './load.ts'

/** What the page holds of an account, and what the account's learning store holds, become one record. */

/** Live answers keep their places; the stored copy of an answer is the better one. */
function allEvents(live: readonly LearningEvent[], stored: readonly LearningEvent[]) {
  const byId = new Map(live.filter(event => event.event_id).map(event => [event.event_id, event]))
  for (const event of stored) byId.set(event.event_id, event)
  return [...byId.values()]
}

/** Where a session goes on. Its queue can have changed since it was stored: words that were marked as known have left it. */
function placeIn({ queue }: StudySession, { cursor, itemId }: SessionCheckpoint): number {
  if (itemId === undefined) return cursor
  const at = queue.findIndex(entry => entry.itemId === itemId)
  // At its end, or nobody knows where: another session follows.
  return at < 0 ? queue.length : at
}

/** The small start-up copy left the session in the store: it goes on where the copy says. */
function studyOf(live: State, stored: State): State['study'] {
  const { sessionCheckpoint: checkpoint, ...study } = live.study
  const { session } = stored.study
  const own = study.session
  // The phone's application gives the session back without what its items show.
  if (own && !own.contentPool?.length && own.sessionId === session?.sessionId) {
    return { ...study, session: { ...own, contentPool: session.contentPool }, sessionCheckpoint: null }
  }
  if (!live.runtimeInLearningStore || !checkpoint || !session) return { ...study, sessionCheckpoint: null }
  if (session.sessionId !== checkpoint.sessionId) return { ...stored.study, sessionCheckpoint: null }
  const { completedItems, pendingAdvance } = checkpoint
  const cursor = placeIn(session, checkpoint)
  return { ...stored.study, ...study, session: { ...session, cursor, completedItems, pendingAdvance }, sessionCheckpoint: null }
}

/** The page that is open stays open. */
const VIEW = [
  'routeStack',
  'routeContexts',
  'routeParents',
  'studentId',
  'bookCatalogContentType',
  'personalWordbookId',
  'resumeView',
  'statsRange',
  'statsCalendarOffset',
] as const

const earlier = (a: number | null, b: number | null) => (a && b ? Math.min(a, b) : null)

/** The runtime of the record: everything but progress, days and answers. */
function runtimeOf(live: State, stored: State | null, storedAt: number, ownerId: string): State {
  // The browser has removed the store, and with it what was pulled: it is pulled again.
  if (!stored) return live.runtimeInLearningStore ? { ...live, ui: { ...live.ui, lastSuccessfulSyncAt: null, lastFullSyncAt: null } } : live
  const own = live.runtimeOwnerId === ownerId
  const newer = !own || storedAt > live.stateSavedAt
  const merged = newer ? { ...live, ...stored } : { ...live, study: studyOf(live, stored) }
  const clocked = clockedFields(live, stored)
  const library = own ? { ...merged.library, wordbookSection: live.library.wordbookSection } : merged.library
  return {
    ...merged,
    ...clocked,
    dailyPlans: newer ? { ...live.dailyPlans, ...stored.dailyPlans } : { ...stored.dailyPlans, ...live.dailyPlans },
    cloudProfile: [live.cloudProfile, stored.cloudProfile].find(profile => profile?.id === ownerId) ?? null,
    accessMode: live.accessMode,
    route: live.route,
    ui: {
      ...merged.ui,
      ...Object.fromEntries(VIEW.map(name => [name, live.ui[name]])),
      // What was pulled after the store's last write may not have reached it: it is pulled again.
      lastSuccessfulSyncAt: earlier(live.ui.lastSuccessfulSyncAt, stored.ui.lastSuccessfulSyncAt),
      lastFullSyncAt: live.ui.lastFullSyncAt ?? stored.ui.lastFullSyncAt,
    },
    library: { ...library, selectedBookCode: chosenBook(clocked.settings, library.selectedBookCode) },
    installDate: live.installDate,
    timeZones: live.timeZones,
  }
}

/** A study of an earlier day doesn't come back. */
function ofToday(live: State['study'], merged: State['study']) {
  const today = live.lastProcessedStudyDay
  return today && (merged.lastProcessedStudyDay ?? '') < today ? { ...live, sessionCheckpoint: null } : merged
}

export interface Reconciled {
  state: State
  /** What the store doesn't have yet. */
  changes: LearningSnapshot
}

/** Neither of the two is lost; `live` stays as it is. */
export function reconcileWithStore(live: State, stored: StoredLearning): Reconciled {
  const { ownerId } = stored
  const runtime = stored.runtime && stateFrom({ ...stored.runtime, progress: {}, activity: {} })
  const storedAt = stored.runtimeUpdatedAt || runtime?.stateSavedAt || 0
  const merged = runtimeOf(live, runtime, storedAt, ownerId)

  const progress = { ...live.progress, ...stored.progress }
  for (const [key, entry] of Object.entries(live.progress)) {
    if (Object.hasOwn(stored.progress, key) && localProgressStateClock(entry) > localProgressStateClock(stored.progress[key])) {
      progress[key] = entry
    }
  }
  normalizeProgressMap(progress)

  const activity = { ...live.activity, ...stored.activity }
  normalizeActivity(activity)
  // Counted from nothing, before the store could be read: both count. A record that was read from the store holds it already.
  const fromNothing = live.runtimeInLearningStore || live.runtimeOwnerId !== ownerId
  for (const [day, record] of Object.entries(live.activity)) {
    if (Object.hasOwn(stored.activity, day) && record.updatedAt > activity[day].updatedAt) {
      activity[day] = fromNothing ? mergeDailyRecords(null, record, activity[day]) : record
    }
  }
  const daily = { ...merged.pendingSync.daily }
  for (const [day, record] of Object.entries(activity)) if (hasPending(record)) daily[day] ??= record.updatedAt || 1

  const learningEvents = allEvents(live.pendingSync.learningEvents, stored.outbox)
  const known = new Set(stored.outbox)
  const state: State = {
    ...defaultState(),
    ...merged,
    study: ofToday(live.study, merged.study),
    progress,
    activity,
    pendingSync: { ...merged.pendingSync, daily, learningEvents },
    cloudOwnerId: ownerId,
    runtimeOwnerId: ownerId,
    runtimeInLearningStore: false,
  }
  const differing = <T>(all: Record<string, T>, had: Record<string, T>) =>
    Object.fromEntries(Object.entries(all).filter(([key, value]) => !Object.hasOwn(had, key) || had[key] !== value))
  return {
    state,
    changes: {
      progress: differing(progress, stored.progress),
      activity: differing(activity, stored.activity),
      outbox: learningEvents.filter(event => !known.has(event)),
    },
  }
}
