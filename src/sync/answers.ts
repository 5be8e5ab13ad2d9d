import { errorStatus } from '../cloud/errors.ts'
import { upsertLearningEvents, upsertPhraseLearningEvents } from '../cloud/learning/events.ts'
import { clearMark, refuse, removeAnswers, waitingKeys } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { markOutboxSynced, noteUnsent } from '../core/store/learning-store.ts'
import { queueWebLearningWrite, storeProgressWhenIdle } from '../core/store/persist.ts'
import { takeOutboxBatch } from '../engine/answer.ts'
import type { LearningEvent } from '../engine/types.ts'
import { keyOf } from '../learning/own-changes.ts'
import { progressKeyOf } from '../learning/progress.ts'
import { mergeRemoteUnmatchedProgress } from './merge.ts'
import { sendAccepted } from './outbox.ts'
import { applyUnmatchedSubmissionRoute, submitUnmatchedLearningEvent, toCloudProgressRow } from './progress-rows.ts'
import { sendProgress } from './progress-upload.ts'
import type { SyncRun } from './run.ts'

const refuseAnswer = ({ event_id }: LearningEvent, error: unknown) => refuse('learningEvents', event_id, error)

/** The answers that go with the next sync. */
export function waitingAnswers(): LearningEvent[] {
  const waiting = new Set(waitingKeys('learningEvents'))
  return state.pendingSync.learningEvents.filter(({ event_id }) => waiting.has(event_id))
}

/**
 * Sends every answer that waits, each after the progress that it has made: until that is stored, it may have to be given again on top of
 * what other devices have learned. An answer has an id of its own: the backend counts it once, however often it comes.
 */
export async function sendAnswers(run: SyncRun) {
  for (;;) {
    await sendProgress(run)
    await run.free()
    const waiting = waitingAnswers()
    if (waiting.length === 0) return
    const changed = new Set(waitingKeys('progress').filter(toCloudProgressRow))
    const batch = takeOutboxBatch(waiting.filter(event => !changed.has(keyOf(event))))
    try {
      await forgetAnswers(run, await sendBatch(run, batch))
    } catch (error) {
      await noteUnsent(
        run.ownerId,
        batch.map(({ event_id }) => event_id),
      )
      throw error
    }
  }
}

async function sendBatch(run: SyncRun, batch: readonly LearningEvent[]): Promise<LearningEvent[]> {
  const { options } = run
  const ownEntries = batch.filter(event => event.user_entry_id)
  const phrases = batch.filter(event => event.phrase_id && !event.user_entry_id)
  const words = batch.filter(event => !event.phrase_id && !event.user_entry_id)
  const sent = [
    ...(await sendAccepted(words, events => run.after(upsertLearningEvents(events, options)), refuseAnswer)),
    ...(await sendAccepted(phrases, events => run.after(upsertPhraseLearningEvents(events, options)), refuseAnswer)),
  ]
  for (const event of ownEntries) {
    sent.push(...(await sendAccepted([event], () => sendOwnEntry(run, event), refuseAnswer, isRefusal)))
  }
  return sent
}

/** These are about the one answer, for the procedure takes no others. */
const isRefusal = (error: unknown) => [400, 403, 409].includes(errorStatus(error) ?? 0)

async function sendOwnEntry(run: SyncRun, event: LearningEvent) {
  for (let attempt = 1; ; attempt++) {
    // Two devices can have made a state of the same moment: then each takes the other's for its own, and giving the answer again changes nothing.
    const answer = await run.after(submitUnmatchedLearningEvent(event, run.options, attempt < 5))
    await run.free()
    const { route, progress } = [answer].flat()[0] ?? {}
    if (route !== 'stale') return applyUnmatchedSubmissionRoute(event, answer)
    // Learned further on another device: the answer is given again on top of that.
    void storeProgressWhenIdle(mergeRemoteUnmatchedProgress([progress!]))
  }
}

/** The answers are with the backend: the device need not keep them. */
export function forgetAnswers(run: SyncRun, events: readonly LearningEvent[]) {
  const sent = new Set(events.map(event => event.event_id))
  if (sent.size === 0) return
  // In one piece: a write that follows would store them again.
  const forget = async () => {
    await markOutboxSynced(run.ownerId, [...sent])
    if (!run.isCurrent()) return
    removeAnswers(sent)
  }
  return run.after(queueWebLearningWrite(forget))
}

/**
 * Some marks stand for nothing: a user entry's progress goes with its answers, and a page can have ended when it had stored the mark of an
 * answer, but not the answer.
 */
export function releaseMarks() {
  const { progress, learningEvents } = state.pendingSync
  const waiting = new Set(learningEvents.map(event => progressKeyOf('unmatched', event.user_entry_id ?? '')))
  for (const key of Object.keys(progress)) {
    if (key.startsWith('unmatched:') ? !waiting.has(key) : !Object.hasOwn(state.progress, key)) clearMark('progress', key)
  }
}
