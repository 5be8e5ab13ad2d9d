import { cloud } from '../cloud/cloud.ts'
import { AppError } from '../cloud/errors.ts'
import { insertEvents } from '../cloud/learning/events.ts'
import { upsertSettings } from '../cloud/settings.ts'
import {
  clearMark,
  ownOutboxes,
  readOutboxes,
  refuse,
  removeStatusEvents,
  scheduleCloudSync,
  unsentMark,
  waitingKeys,
} from '../core/outbox.ts'
import { updateSyncIndicator } from '../core/page/sync-line.ts'
import type { SettingName } from '../core/settings/table.ts'
import { onAccountSwitch, signedInId, state } from '../core/state.ts'
import { webStoreReady } from '../core/store/persist.ts'
import { saveState } from '../core/store/save.ts'
import { hasPending } from '../engine/daily-sync.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { adoptOtherPages, hydrateLocalLearningState } from '../study/local-state.ts'
import { releaseMarks, sendAnswers } from './answers.ts'
import { syncWordLearningBatch } from './batch.ts'
import { clearDay, syncDailyIncrement, wordStages } from './daily.ts'
import { reconcileCloudLearningHistoryReset } from './history-reset.ts'
import { markToSend, upsertMarks } from './marks.ts'
import { hasSyncableCloudChanges, isDataRefusal, isHistoryRewritten, sendAccepted } from './outbox.ts'
import { sendProgress } from './progress-upload.ts'
import { beginRun, type SyncRun } from './run.ts'
import { setClocksBack, settingsRow } from './settings.ts'

const BATCH = 100
const RETRY_MS = 2000
const LONGEST_RETRY_MS = 60_000

let running: { run: SyncRun; done: Promise<void> } | null = null
/** Failures in a row: each makes the next pause longer. */
let failures = 0
onAccountSwitch(() => {
  running = null
  failures = 0
})

/** Sends everything that the outbox holds. Callers share a run that is under way. Never fails: look at the outbox afterwards. */
export async function flushCloudSync(): Promise<void> {
  if (running?.run.isCurrent()) return running.done
  const ownerId = signedInId()
  // Before the account's records are loaded, its days would begin at nothing.
  if (!ownerId || !cloud.configured() || cloud.sessionUserId() !== ownerId || !webStoreReady()) return
  const run = beginRun(ownerId)
  const mine = { run, done: flush(run) }
  running = mine
  await mine.done
  if (running === mine) running = null
}

/** The same for everything that the device has of the account, wherever earlier pages have left it. */
export async function sendEverything(): Promise<void> {
  const known = hydrateLocalLearningState().then(flushCloudSync, error => console.warn('Learning records were not read', error))
  await Promise.all([known, readOutboxes()])
  // What has come to light, and what was changed behind a run that was under way.
  if (hasSyncableCloudChanges()) await flushCloudSync()
}

async function flush(run: SyncRun) {
  tell('syncing')
  try {
    await oneAtATime(run.ownerId, () => sendAll(run))
    if (!run.isCurrent()) return
    failures = 0
    tell('synced')
    if (hasSyncableCloudChanges()) scheduleCloudSync()
  } catch (error) {
    if (!run.isCurrent()) return
    console.warn('Learning records were not sent', error)
    failures += 1
    tell('error')
    scheduleCloudSync(Math.min(LONGEST_RETRY_MS, RETRY_MS * 2 ** Math.min(failures, 5)))
  } finally {
    cloud.endLearningSync(run.options.syncScope)
  }
}

function tell(status: typeof state.ui.syncStatus) {
  state.ui.syncStatus = status
  saveState()
  updateSyncIndicator()
}

/** The pages of a browser share the account's outbox: what one has sent, the next finds gone. `signal` ends the waiting. */
async function oneAtATime<T>(ownerId: string, work: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  if (navigator.locks) return navigator.locks.request(`quillora_learning_sync:${ownerId}`, { signal }, work)
  return work()
}

const PATIENCE_MS = 15_000

/** Sends everything, then runs `work`. Until that has ended, no page of the browser sends anything. Fails when something can't be sent. */
export async function sendBefore<T>(work: () => Promise<T>): Promise<T> {
  const late = new AppError('学习记录仍在同步，请稍后重试')
  if (!webStoreReady()) throw late
  const run = beginRun(String(state.cloudProfile?.id))
  const patience = new AbortController()
  const timer = setTimeout(() => patience.abort(late), PATIENCE_MS)
  const sendAndWork = async () => {
    clearTimeout(timer)
    await sendAll(run)
    if (hasSyncableCloudChanges()) throw new AppError('请先完成学习记录同步，再删除词书')
    return work()
  }
  try {
    return await oneAtATime(run.ownerId, sendAndWork, patience.signal)
  } finally {
    clearTimeout(timer)
    cloud.endLearningSync(run.options.syncScope)
  }
}

async function sendAll(run: SyncRun) {
  if (!run.isCurrent()) return
  await run.after(adoptOtherPages())
  if (hasSyncableCloudChanges()) await sendWaiting(run)
  releaseMarks()
}

/** Each has a service of its own to wait for: one that doesn't answer holds up none of the others. */
async function sendWaiting(run: SyncRun) {
  const own = ownOutboxes.filter(outbox => outbox.waits()).map(outbox => outbox.send())
  const sent = await Promise.allSettled([sendLearned(run), ...own])
  run.assertCurrent()
  const failure = sent.find(({ status }) => status === 'rejected')
  if (failure) throw (failure as PromiseRejectedResult).reason
  state.ui.lastSyncedAt = Date.now()
}

async function sendLearned(run: SyncRun) {
  // What goes in one request is refused when the history was rewritten meanwhile. Anything else has to ask first.
  if (!(await syncWordLearningBatch(run))) await run.after(reconcileCloudLearningHistoryReset(run.ownerId))
  try {
    await sendRest(run)
  } catch (error) {
    if (!isHistoryRewritten(error)) throw error
    // Whoever asked for it a moment earlier may have got the old answer.
    await run.after(reconcileCloudLearningHistoryReset(run.ownerId))
    await sendRest(run)
  }
}

async function sendRest(run: SyncRun) {
  await sendProgress(run)
  await sendStatusEvents(run)
  await sendAnswers(run)
  await sendMarks(run)
  await sendDays(run)
  await sendSettings(run)
}

async function sendStatusEvents(run: SyncRun) {
  for (;;) {
    const waiting = new Set(waitingKeys('events').slice(0, BATCH))
    const batch = state.pendingSync.events.filter(event => waiting.has(event.client_event_id))
    if (batch.length === 0) return
    const sent = await sendAccepted(
      batch,
      events => run.after(insertEvents(events, run.options)),
      ({ client_event_id }, error) => refuse('events', client_event_id, error),
    )
    removeStatusEvents(new Set(sent))
  }
}

async function sendMarks(run: SyncRun) {
  const keys = waitingKeys('marks')
  for (let from = 0; from < keys.length; from += BATCH) {
    const batch = keys.slice(from, from + BATCH).flatMap(markToSend)
    const sent = await sendAccepted(
      batch,
      marks => run.after(upsertMarks(marks, run.options)),
      ({ key, marker }, error) => refuse('marks', key, error, marker),
    )
    for (const { key, marker } of sent) clearMark('marks', key, marker)
  }
}

async function sendDays(run: SyncRun) {
  const days = waitingKeys('daily')
  if (days.length === 0) return
  const stages = wordStages()
  for (const day of days) {
    // What an earlier attempt has left on its way goes first, by itself.
    for (let again = true; again; ) {
      // A day never counts an answer that the backend doesn't have.
      await sendAnswers(run)
      const marker = unsentMark('daily', day)
      if (marker === undefined) break
      again = Boolean(dailyRecord(day).syncV1?.batch)
      try {
        await run.after(syncDailyIncrement(run, day, stages))
        clearDay(day, marker)
      } catch (error) {
        if (!isDataRefusal(error)) throw error
        refuse('daily', day, error, marker)
        break
      }
      again &&= hasPending(dailyRecord(day))
    }
  }
}

async function sendSettings(run: SyncRun) {
  const waiting = waitingKeys('settings').map(name => ({ name: name as SettingName, mark: unsentMark('settings', name)! }))
  const sent = await sendAccepted(
    waiting,
    async changed => {
      const names = changed.map(({ name }) => name)
      setClocksBack(names, await run.after(upsertSettings(settingsRow(names), run.options)))
    },
    ({ name, mark }, error) => refuse('settings', name, error, mark),
  )
  for (const { name, mark } of sent) clearMark('settings', name, mark)
}
