import { change } from '../engine/change.ts'
import { localProgressStateClock } from '../engine/progress.ts'
import type { LearningEvent, StatusEvent } from '../engine/types.ts'
import { features } from './features.ts'
import { openRoom } from './rooms.ts'
import { defaultState, onAccountSwitch, type State, state } from './state.ts'

/**
 * What must reach the backend. Whoever changes a record marks it here in the same moment; the sync sends it a little later, and takes
 * the mark away unless the record has changed again.
 */

type Outbox = State['pendingSync']
/** Records that are marked by their key. A further kind is a line in the state's defaults, and one in `sync/flush.ts` that sends it. */
export type UnsentKind = { [Kind in keyof Outbox]: Outbox[Kind] extends Record<string, number> ? Kind : never }[keyof Outbox]

/** An outbox that a feature keeps itself. */
export interface OwnOutbox {
  /** Takes up what earlier pages have left. */
  read(): Promise<unknown>
  /** What waits, for whatever reason, as the learner calls it. */
  holds(): readonly string[]
  /** Whether anything can be sent. */
  waits(): boolean
  /** Sends what waits. A failure is one of the whole sync, which tries again later. */
  send(): Promise<unknown>
}
/** Each feature adds its own with a line. */
export const ownOutboxes: OwnOutbox[] = []

/** The rooms of these features: until they open, nobody knows what earlier pages have left. */
const ROOMS = ['private_library', 'practice', 'articles'] as const

/** Afterwards everything that waits on the device is known, as far as it can be read. Never fails. */
export async function readOutboxes() {
  const opened = await Promise.allSettled(ROOMS.map(openRoom))
  const read = await Promise.allSettled(ownOutboxes.map(outbox => outbox.read()))
  for (const step of [...opened, ...read]) if (step.status === 'rejected') console.warn('What waits was not read', step.reason)
}

// Marking

/** The mark under a key: the clock of the record's last change. */
export const unsentMark = (kind: UnsentKind, key: string): number | undefined =>
  Object.hasOwn(state.pendingSync[kind], key) ? state.pendingSync[kind][key] : undefined

/** The record has changed. Gives the mark, which differs from that of the change before. */
export function markUnsent(kind: UnsentKind, key: string, clock: number | null | undefined): number {
  const mark = Math.max(1, clock || 0)
  const marks = state.pendingSync[kind]
  marks[key] = mark === unsentMark(kind, key) ? mark + 1 : mark
  scheduleCloudSync()
  return marks[key]
}

/** Takes the mark away, or puts `before` back in its place. Given `mark`, a change that was made since keeps its own. */
export function clearMark(kind: UnsentKind, key: string, mark = unsentMark(kind, key), before?: number) {
  if (unsentMark(kind, key) !== mark) return
  const marks = state.pendingSync[kind]
  if (before === undefined) delete marks[key]
  else marks[key] = before
}

/** The record stands under another key now. */
export function moveMark(kind: UnsentKind, from: string, to: string) {
  const mark = unsentMark(kind, from)
  if (mark === undefined) return
  const marks = state.pendingSync[kind]
  delete marks[from]
  marks[to] ??= mark
}

export function addAnswer(event: LearningEvent) {
  state.pendingSync.learningEvents.push(event)
  scheduleCloudSync()
}
export const unsentAnswer = (eventId: string): LearningEvent | undefined =>
  state.pendingSync.learningEvents.find(({ event_id }) => event_id === eventId)
export function removeAnswers(eventIds: ReadonlySet<string>) {
  const { pendingSync } = state
  pendingSync.learningEvents = pendingSync.learningEvents.filter(({ event_id }) => !eventIds.has(event_id))
}

/** Another page of the browser has taken answers that wait, and sent others. */
export function takeAnswers(taken: readonly LearningEvent[], sent: ReadonlySet<string>) {
  removeAnswers(sent)
  const known = new Map(state.pendingSync.learningEvents.map(event => [event.event_id, event]))
  for (const event of taken) {
    const own = known.get(event.event_id)
    // Given again there, on top of what other devices have learned.
    const { _progress_snapshot, _previous_progress } = event
    if (own && localProgressStateClock(_progress_snapshot) > localProgressStateClock(own._progress_snapshot)) {
      change(own, { _progress_snapshot, _previous_progress })
    }
  }
  state.pendingSync.learningEvents.push(...taken.filter(({ event_id }) => !known.has(event_id) && !sent.has(event_id)))
}

const MAX_STATUS_EVENTS = 500
export function addStatusEvent(event: StatusEvent) {
  const { pendingSync } = state
  pendingSync.events = [...pendingSync.events, event].slice(-MAX_STATUS_EVENTS)
  scheduleCloudSync()
}
export function removeStatusEvents(sent: ReadonlySet<StatusEvent>) {
  const { pendingSync } = state
  pendingSync.events = pendingSync.events.filter(event => !sent.has(event))
}

/** The learning history starts anew: what waits of it is gone. */
export function forgetUnsentHistory() {
  const { events, settings } = state.pendingSync
  state.pendingSync = { ...defaultState().pendingSync, events, settings }
}

// Why something still waits

type Kind = UnsentKind | 'learningEvents' | 'events'

/**
 * Changes that the backend refuses for what they hold, with their mark: they must not hold up the others. They stay on the device and go
 * again when they have changed, or when the page is opened anew.
 */
const refused = new Map<string, number | undefined>()
onAccountSwitch(() => refused.clear())

/** `mark`: as it was sent. Answers and status events have none, for they never change. */
export function refuse(kind: Kind, key: string, error: unknown, mark?: number) {
  console.warn(`The backend refuses ${kind} ${key}`, error)
  refused.set(`${kind} ${key}`, mark)
}
const isRefused = (kind: Kind, key: string, mark?: number) => {
  const name = `${kind} ${key}`
  return refused.has(name) && refused.get(name) === mark
}

/** What waits of a kind: its key, and its mark if it has one. */
function unsent(kind: Kind): [key: string, mark?: number][] {
  const { pendingSync } = state
  if (kind === 'learningEvents') return pendingSync.learningEvents.map(({ event_id }) => [event_id])
  if (kind === 'events') return pendingSync.events.map(({ client_event_id }) => [client_event_id])
  return Object.entries(pendingSync[kind])
}

/** The keys of what goes with the next sync. */
export const waitingKeys = (kind: Kind): string[] => unsent(kind).flatMap(([key, mark]) => (isRefused(kind, key, mark) ? [] : [key]))

/** What waits, for whatever reason, as the learner calls it. */
export function whatWaits(): string[] {
  const { settings, ...learned } = state.pendingSync
  const holds = (...records: object[]) => records.some(waiting => Object.keys(waiting).length > 0)
  const own = ownOutboxes.flatMap(outbox => outbox.holds())
  return [...new Set([...(holds(...Object.values(learned)) ? ['学习记录'] : []), ...own, ...(holds(settings) ? ['设置'] : [])])]
}

/** Whether anything waits, for whatever reason. */
export const hasPendingCloudChanges = (): boolean => whatWaits().length > 0

/** `sync`: something goes with the next one. `refused`: the backend doesn't take what is left as it is. Null: nothing waits. */
export function whyUnsent(): 'sync' | 'refused' | null {
  if (!hasPendingCloudChanges()) return null
  const goes = (Object.keys(state.pendingSync) as Kind[]).some(kind => waitingKeys(kind).length > 0)
  return goes || ownOutboxes.some(outbox => outbox.waits()) ? 'sync' : 'refused'
}

// Sending

const PAUSE_MS = 2000
/** Who answers without a pause sends all the same. */
const LONGEST_MS = 10_000
let timer: ReturnType<typeof setTimeout> | undefined
/** When to send at the latest, by the page's own clock. */
let latest = Number.POSITIVE_INFINITY

export function cancelScheduledCloudSync() {
  clearTimeout(timer)
  latest = Number.POSITIVE_INFINITY
}
onAccountSwitch(cancelScheduledCloudSync)

/** Sends what waits after a pause, which every new change begins anew. Marking does it. */
export function scheduleCloudSync(delay = PAUSE_MS) {
  if (!state.cloudProfile) return cancelScheduledCloudSync()
  clearTimeout(timer)
  const now = performance.now()
  latest = Math.min(latest, now + Math.max(delay, LONGEST_MS))
  const send = () => {
    latest = Number.POSITIVE_INFINITY
    void features.sendAndLook()
  }
  timer = setTimeout(send, Math.min(delay, latest - now))
}
