import { cloud } from '../cloud/cloud.ts'
import { errorStatus } from '../cloud/errors.ts'
import { applyDailyIncrement } from '../cloud/learning/events.ts'
import { getLearningHistoryReset } from '../cloud/learning/progress.ts'
import { insist } from '../cloud/rest.ts'
import { claimLearningCommit } from '../core/answer-lock.ts'
import { ownStudy, replaceOwnStudy } from '../core/borrowed.ts'
import { cancelScheduledCloudSync, markUnsent } from '../core/outbox.ts'
import { render } from '../core/page/render.ts'
import { openRoom } from '../core/rooms.ts'
import { onAccountSwitch, type State, state } from '../core/state.ts'
import { replaceOwner } from '../core/store/learning-store.ts'
import { noteHistoryArrived, queueWebLearningWrite, webStoreReady } from '../core/store/persist.ts'
import { durableRuntimeStateSnapshot, saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'
import {
  acknowledgeBatch,
  COUNTERS,
  type Counter,
  captureChanges,
  type DailyActivityRecord,
  type DailySyncState,
  takeBack,
} from '../engine/daily-sync.ts'
import { itemOfKey } from '../engine/items.ts'
import { clockAfter, getCurrentStudyDay, timestampOf } from '../engine/study-day.ts'
import type { ContentMark, ContentType, LearningEvent, StudyDay } from '../engine/types.ts'
import { hasActiveUserWordbookStudy } from '../learning/current-book.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { markBucket } from '../learning/marks.ts'
import { answeredAt, knownAnswers } from '../learning/own-changes.ts'
import { progressKeyOf } from '../learning/progress.ts'
import { loadLibrary } from '../library/book.ts'
import { adoptAnswers, adoptOtherPages, forgetHistory } from '../study/local-state.ts'
import { restoreProgress } from './marks.ts'
import { isDataRefusal, isHistoryRewritten } from './outbox.ts'
import { mergeHistoryAtOnce, pullHistory, type RemoteHistory } from './pull.ts'
import { copyOfAnswer, judgeAnswers, noVerdicts, replayAnswer, type Verdicts, visibleIds } from './replay.ts'
import { beginRun, type SyncRun } from './run.ts'

/**
 * The backend rewrites an account's history when a word book is deleted: what came from it goes. Every total that a device holds may
 * still contain it. The device then takes the history anew, and gives its unsent answers once more on top of that.
 */

let running: { run: SyncRun; result: Promise<boolean> } | null = null
onAccountSwitch(() => {
  running = null
})

/**
 * True when the learning history was built anew. Callers share one run. `forceSourceRepair`: also without a newer reset, for the
 * backend has refused progress whose source is gone.
 */
export function reconcileCloudLearningHistoryReset(ownerId: string, { forceSourceRepair = false } = {}): Promise<boolean> {
  if (!ownerId || !webStoreReady()) return Promise.resolve(false)
  if (running?.run.ownerId === ownerId && running.run.isCurrent()) return running.result
  const run = beginRun(ownerId)
  const mine = { run, result: reconcile(run, forceSourceRepair) }
  running = mine
  const end = () => {
    cloud.endLearningSync(run.options.syncScope)
    if (running === mine) running = null
  }
  mine.result.then(end, end)
  return mine.result
}

async function readResetClock(run: SyncRun): Promise<number> {
  try {
    return timestampOf((await run.after(insist(() => getLearningHistoryReset(run.options))))?.reset_at)
  } catch (error) {
    // An older backend never rewrites anything.
    if (errorStatus(error) === 404) return 0
    throw error
  }
}

async function reconcile(run: SyncRun, forced: boolean): Promise<boolean> {
  const resetAt = await readResetClock(run)
  if (!forced && resetAt <= (state.ui.learningHistoryResetAt || 0)) return false
  await run.after(adoptOtherPages())
  await confirmDays(run)
  // A long history takes its time on a slow line.
  const history = await pullHistory()
  run.assertCurrent()
  const verdicts = noVerdicts()
  // What is studied or marked from here on isn't among them.
  const gone = {
    books: await missing(run, 'user_wordbooks', studiedBooks()),
    entries: await missing(run, 'user_vocabulary_entries', markedEntries()),
  }

  for (;;) {
    const release = await claimLearningCommit()
    try {
      // Another page may have taken answers since: what is replaced must hold them.
      await run.after(adoptOtherPages())
      const fresh = state.pendingSync.learningEvents.filter(event => !verdicts.judged.has(event.event_id))
      if (fresh.length === 0 && !daysUnderWay().length) {
        const missed = await rebuild(run, resetAt, history, verdicts, gone)
        if (missed.length === 0) {
          // Documents of word books that are gone go with them.
          openRoom('private_library').then(
            library => library.clearRichCache(),
            error => console.warn('Word-book documents stay on the device', error),
          )
          // The book in study may be one of them: then it is left, and the learner hears why.
          if (hasActiveUserWordbookStudy()) loadLibrary(true).catch(error => console.warn('The word book in study was not read', error))
          return true
        }
        await run.after(adoptAnswers(run.ownerId, missed))
        continue
      }
      // Given while the backend was asked.
      release()
      await confirmDays(run)
      await run.after(judgeAnswers(run.ownerId, fresh, verdicts, run.options))
    } finally {
      release()
    }
  }
}

// Increments under way

const daysUnderWay = (): StudyDay[] => Object.keys(state.activity).filter(day => state.activity[day].syncV1?.batch)

/** Finds out whether increments whose answer was lost have been counted. What hasn't been goes back to the day's growth. */
async function confirmDays(run: SyncRun) {
  for (const day of daysUnderWay()) {
    const batch = dailyRecord(day).syncV1!.batch!
    try {
      const answer = await run.after(applyDailyIncrement(batch, run.options))
      acknowledgeBatch(dailyRecord(day), batch, answer)
    } catch (error) {
      if (!isHistoryRewritten(error) && !isDataRefusal(error)) throw error
      takeBack(dailyRecord(day), batch)
    }
  }
}

// What only this device has

const studiedBooks = () => Object.values(state.activity).flatMap(record => Object.keys(record.syncV1?.bookDelta ?? {}))
const markedEntries = () =>
  Object.keys(state.pendingSync.marks)
    .map(itemOfKey)
    .flatMap(({ contentType, contentId }) => (contentType === 'unmatched' ? contentId : []))

/** Those of the ids that are gone. */
async function missing(run: SyncRun, table: Parameters<typeof visibleIds>[0], ids: readonly string[]): Promise<Set<string>> {
  const visible = await run.after(visibleIds(table, ids, run.options))
  return new Set(ids.filter(id => !visible.has(id)))
}

type Growth = Pick<DailySyncState, 'delta' | 'bookDelta'>

/** Each day's growth without the answers that wait: those are counted again when they are given again. */
function unsentGrowth(answers: readonly LearningEvent[]): Map<StudyDay, Growth> {
  const days = new Map<StudyDay, Growth>()
  for (const day of Object.keys(state.activity)) {
    const record = dailyRecord(day)
    captureChanges(record)
    const { delta, bookDelta } = record.syncV1!
    days.set(day, { delta: { ...delta }, bookDelta })
  }
  for (const event of answers) {
    const delta = days.get(getCurrentStudyDay(answeredAt(event)))?.delta
    if (!delta) continue
    const phrase = Boolean(event.phrase_id)
    const counters: Counter[] = event.first_attempt_correct
      ? [phrase ? 'phraseTotalActions' : 'totalActions', phrase ? 'phraseCorrectAnswers' : 'correctAnswers']
      : [phrase ? 'phraseTotalActions' : 'totalActions', phrase ? 'phraseWrongAnswers' : 'wrongAnswers']
    for (const counter of counters) delta[counter] = Math.max(0, (delta[counter] ?? 0) - 1)
  }
  return days
}

/** Adds the growth to a day that the backend has just given; time in word books that are gone is left out. */
function addGrowth(day: StudyDay, { delta, bookDelta }: Growth, gone: ReadonlySet<string>) {
  const growth = { ...delta }
  const kept = Object.entries(bookDelta).filter(([book, time]) => {
    if (!gone.has(book)) return time.studySeconds > 0 || time.phraseStudySeconds > 0
    growth.studySeconds = (growth.studySeconds ?? 0) - time.studySeconds
    growth.phraseStudySeconds = (growth.phraseStudySeconds ?? 0) - time.phraseStudySeconds
    return false
  })
  if (kept.length === 0 && !COUNTERS.some(([counter]) => (growth[counter] ?? 0) > 0)) return
  const record = dailyRecord(day)
  for (const [counter] of COUNTERS) record[counter] += Math.max(0, growth[counter] ?? 0)
  for (const [book, time] of kept) {
    const own = ((record.wordbookStudySeconds ??= {})[book] ??= { studySeconds: 0, phraseStudySeconds: 0 })
    own.studySeconds += time.studySeconds
    own.phraseStudySeconds += time.phraseStudySeconds
  }
  record.updatedAt = clockAfter(record.updatedAt)
  markUnsent('daily', day, record.updatedAt)
}

interface UnsentMark {
  key: string
  marker: number
  type: ContentType
  id: string
  mark: ContentMark
}

function unsentMarks(gone: ReadonlySet<string>): UnsentMark[] {
  return Object.entries(state.pendingSync.marks).flatMap(([key, marker]) => {
    const { contentType: type, contentId: id } = itemOfKey(key)
    const mark = markBucket(type)[id]
    return mark && !gone.has(id) ? [{ key, marker, type, id, mark }] : []
  })
}

/** `former`: the progress that the device had. */
function putMark({ key, marker, type, id, mark }: UnsentMark, former: State['progress']) {
  const marks = markBucket(type)
  const remote = Object.hasOwn(marks, id) ? marks[id] : null
  if (remote && remote.updatedAt > (mark.masterUpdatedAt || marker)) return
  const progressKey = progressKeyOf(type, id)
  if (!mark.isMasteredOverride) restoreProgress(progressKey, remote?.previousProgress ?? former[progressKey])
  marks[id] = mark
  markUnsent('marks', key, marker)
}

/** A day's plan that the backend doesn't have yet. */
function putPlan(day: StudyDay, target: number, { plannedAt = 0, plannedFor }: DailyActivityRecord) {
  if (plannedAt <= (state.activity[day]?.plannedAt ?? 0)) return
  const record = dailyRecord(day)
  change(record, { plannedAt, plannedTarget: target, plannedFor, updatedAt: clockAfter(record.updatedAt) })
  state.dailyPlans[day] = target
  markUnsent('daily', day, record.updatedAt)
}

// The new history

/**
 * Builds the history in memory and puts it in the place of the stored one. Should that fail, everything is as it was; also when another
 * page has just stored answers, which the result names.
 */
async function rebuild(
  run: SyncRun,
  resetAt: number,
  history: RemoteHistory,
  { retained, held, books: revisions }: Verdicts,
  gone: Record<'books' | 'entries', ReadonlySet<string>>,
): Promise<string[]> {
  cancelScheduledCloudSync()
  const before = { ...state, ui: { ...state.ui }, pendingSync: { ...state.pendingSync } }
  const study = ownStudy()
  function putBack() {
    // A word that somebody looks at stays on the screen.
    change(state, { ...before, study: state.study })
    replaceOwnStudy(study)
  }
  const answers = state.pendingSync.learningEvents
  // An answer arrives before its day: the count of one that the backend holds may still be missing.
  const growth = unsentGrowth(answers.filter(event => !held.has(event.event_id)))
  const marks = unsentMarks(gone.entries)

  forgetHistory()
  change(state.ui, { learningHistoryResetAt: resetAt, lastSuccessfulSyncAt: null })
  mergeHistoryAtOnce(history)
  for (const mark of marks) putMark(mark, before.progress)
  // Copies: each remembers the state that it makes, which must be the former one should this fail.
  const unsent = answers
    .flatMap(event => (retained.has(event.event_id) ? copyOfAnswer(event, revisions) : []))
    .sort((a, b) => answeredAt(a) - answeredAt(b))
  const known = knownAnswers(unsent)
  for (const event of unsent) replayAnswer(event, before, revisions, known.has(event))
  for (const [day, added] of growth) addGrowth(day, added, gone.books)
  for (const [day, record] of Object.entries(before.activity)) putPlan(day, before.dailyPlans[day], record)

  const { progress, activity, pendingSync } = state
  const snapshot = { progress, activity, outbox: pendingSync.learningEvents, runtime: durableRuntimeStateSnapshot() }
  const replaced = new Set(answers.map(event => event.event_id))
  try {
    const missed = await run.after(queueWebLearningWrite(() => replaceOwner(run.ownerId, snapshot, replaced)))
    if (missed.length > 0) {
      putBack()
      return missed
    }
  } catch (error) {
    if (run.isCurrent()) putBack()
    throw error
  }
  noteHistoryArrived()
  saveState()
  render()
  return []
}
