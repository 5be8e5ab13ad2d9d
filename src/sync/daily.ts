import { applyDailyIncrement } from '../cloud/learning/events.ts'
import type { PastDayRow, Remote, StudyDailyRow, WordbookTimeRow } from '../cloud/rows.ts'
import { clearMark, markUnsent, unsentMark } from '../core/outbox.ts'
import { onLearningReset, state } from '../core/state.ts'
import { webLearningStoreAvailable } from '../core/store/learning-database.ts'
import { progressIsWhole, storeDay } from '../core/store/persist.ts'
import { change } from '../engine/change.ts'
import {
  acknowledgeBatch,
  columnsOf,
  type DailyAcknowledgement,
  type DailyActivityRecord,
  type DailyIncrementBatch,
  hasPending,
  ITEM_COUNTERS,
  mergeBookTime,
  mergeRemoteRecord,
  prepareBatch,
  type RemoteDailyRow,
  takeBack,
} from '../engine/daily-sync.ts'
import { isoTime } from '../engine/progress-rows.ts'
import { addStudyDays, studyDayStart, timestampOf } from '../engine/study-day.ts'
import type { StudyDay } from '../engine/types.ts'
import { progressSummary, type StageCounts } from '../learning/counts.ts'
import { dailyRecord, readDailyRecord } from '../learning/daily-record.ts'
import { progressRecords } from '../learning/roster.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { keepGoneItems, noteAsked, reconcileDailyRecord } from '../study/plan/today.ts'
import { isHistoryRewritten } from './outbox.ts'
import type { SyncRun } from './run.ts'

/** The account's days as the backend had them last, for the statistics. */
export let remoteDailyHistory: readonly Remote<PastDayRow>[] = []
export function setRemoteDailyHistory(rows: readonly Remote<PastDayRow>[]) {
  remoteDailyHistory = rows
}
onLearningReset(() => setRemoteDailyHistory([]))

/**
 * When a device last changed the day. The backend's own clock says nothing about that: compared with it, the plan of a device whose
 * clock is behind would never count.
 */
const withDeviceClock = <Row extends object>(row: Row): Row & { updated_at: string | null } => {
  const { client_state_updated_at: clock, updated_at } = row as Partial<PastDayRow>
  return { ...row, updated_at: clock ?? updated_at ?? null }
}

/** Takes over the day's plan unless this device has a later one. `newer`: the row is newer than the record, for days that nobody planned. */
function takePlan(day: StudyDay, record: DailyActivityRecord, row: Partial<PastDayRow>, newer: boolean) {
  const own = record.plannedAt ?? 0
  // An older backend doesn't tell.
  const remote = row.planned_at === undefined ? own : timestampOf(row.planned_at)
  if (remote < own || (remote === own && !newer)) return
  // Nobody has planned today: it follows the settings.
  if (row.planned_at === null && day === currentStudyDay()) return
  state.dailyPlans[day] = row.target_new || state.settings.dailyNew
  if (remote) change(record, { plannedAt: remote, plannedTarget: state.dailyPlans[day], plannedFor: row.planned_for ?? undefined })
}

/** So long the progress mostly still tells of a day, and another device may still report it. */
const RECOUNTED_DAYS = 7

const listsItems = (record: DailyActivityRecord | null) =>
  [record?.newWordIds, record?.newPhraseIds, record?.reviewWordIds, record?.reviewPhraseIds].some(ids => ids?.length)

/** Whether the day is counted anew: the present one, and one on which this device was not the only one, each knowing its own items. */
function isRecounted(day: StudyDay, local: DailyActivityRecord | null): boolean {
  const today = currentStudyDay()
  if (day === today) return true
  return listsItems(local) && progressIsWhole() && day < today && day >= addStudyDays(today, -RECOUNTED_DAYS)
}

/**
 * A word book was deleted on the day, and with it what was learned of it then. Whatever else the backend counts too much was asked by two
 * devices on two days, before they knew of each other.
 */
const hasLostItems = (day: StudyDay) => (state.ui.learningHistoryResetAt || 0) >= studyDayStart(day)

/** Brings rows of `study_daily` into the record. `whole`: all progress has just come. Gives the days that have changed. */
export function mergeRemoteDaily(rows: readonly Remote<PastDayRow>[] | null = [], whole = false): StudyDay[] {
  const { activity } = state
  const changed: StudyDay[] = []
  for (const row of rows ?? []) {
    const day = String(row.study_date ?? '')
    if (!day) continue
    const local = Object.hasOwn(activity, day) ? dailyRecord(day) : null
    const sent = withDeviceClock(row)
    const [remoteClock, localClock] = [timestampOf(sent.updated_at), local?.updatedAt || 0]
    const before = JSON.stringify(local)
    const record = mergeRemoteRecord(local, sent as RemoteDailyRow, unsentMark('daily', day) !== undefined)
    activity[day] = record
    takePlan(day, record, row, !local || remoteClock > localClock)
    if (whole && day === currentStudyDay() && !listsItems(local) && hasLostItems(day)) keepGoneItems(day, record)
    if (isRecounted(day, local)) reconcileDailyRecord(day, record)
    // What this device has counted from the progress of all of them is news to the others.
    const counted = ITEM_COUNTERS.some(([field, column]) => record[field] > (row[column] ?? 0))
    if (local && (localClock > remoteClock || counted)) markUnsent('daily', day, localClock)
    if (JSON.stringify(record) !== before) changed.push(day)
  }
  return changed
}

/** Brings the study time in user word books into the days. */
export function mergeRemoteUserWordbookStudyTime(rows: readonly WordbookTimeRow[] | null = []) {
  for (const row of rows ?? []) if (row.study_date && row.wordbook_id) mergeBookTime(dailyRecord(row.study_date), row)
}

/** How many words the learner has at each stage, own entries among them. */
export const wordStages = (): StageCounts => progressSummary(progressRecords().filter(({ identity }) => identity.contentType !== 'phrase'))

/** Before a day is sent: the present one is counted anew. */
export function settleDay(day: StudyDay) {
  if (day !== currentStudyDay()) return
  const record = dailyRecord(day)
  reconcileDailyRecord(day, record)
  noteAsked(record)
}

/** A day as the backend gets it. `stages` counts all words of the learner. */
export function studyDailyRow(day: StudyDay, stages: StageCounts): StudyDailyRow {
  const record = readDailyRecord(day)
  return {
    study_date: day,
    target_new: state.dailyPlans[day] || state.settings.dailyNew,
    asked_new: record.asked ?? null,
    ...columnsOf(record),
    mastered_words: stages.mastered,
    fuzzy_words: stages.consolidating,
    unknown_words: stages.learning,
    planned_at: isoTime(record.plannedAt),
    planned_for: record.plannedFor ?? null,
    updated_at: isoTime(record.updatedAt) ?? isoTime(unsentMark('daily', day)) ?? new Date().toISOString(),
  }
}

/** Stores a day with its bookkeeping on the device. */
async function persistDailySyncState(ownerId: string, day: StudyDay): Promise<void> {
  if (!webLearningStoreAvailable()) throw new Error('当前设备无法安全保存学习统计')
  await storeDay(ownerId, day)
}

/**
 * Sends what this device has added to a day. It goes under an id that is stored first: whatever happens to the answer, the next
 * attempt repeats the same amounts, and the backend counts them once. True when the backend has it; false when `submit` couldn't send it.
 */
export async function syncDailyIncrement(
  { ownerId, options, isCurrent }: SyncRun,
  day: StudyDay,
  stages: StageCounts,
  submit: (batch: DailyIncrementBatch) => Promise<DailyAcknowledgement | null> = batch => applyDailyIncrement(batch, options),
): Promise<boolean | undefined> {
  settleDay(day)
  const snapshot = studyDailyRow(day, stages)
  const resetAt = state.ui.learningHistoryResetAt || 0
  const underWay = dailyRecord(day).syncV1?.batch
  // Its amounts stay as they are. What they have brought may be known better by now: another device had asked the words before.
  if (underWay) underWay.snapshot = snapshot
  const batch = prepareBatch(dailyRecord(day), { day, snapshot, resetAt }, () => crypto.randomUUID())
  try {
    await persistDailySyncState(ownerId, day)
  } catch (error) {
    // Another page may send the same answers next, under an id of its own.
    if (!underWay) takeBack(dailyRecord(day), batch)
    throw error
  }
  if (!isCurrent()) return undefined
  const answer = await submit(batch).catch(error => {
    // Not counted, and never will be: another page may have taken the new history already, and this one made the batch with the old.
    if (isHistoryRewritten(error) && isCurrent()) takeBack(dailyRecord(day), batch)
    throw error
  })
  if (!answer) return false
  if (!isCurrent() || !acknowledge(dailyRecord(day), batch, answer)) return undefined
  await persistDailySyncState(ownerId, day)
  return true
}

function acknowledge(record: DailyActivityRecord, batch: DailyIncrementBatch, answer: DailyAcknowledgement): boolean {
  const daily = answer.daily && withDeviceClock(answer.daily)
  const before = record.updatedAt || 0
  if (!acknowledgeBatch(record, batch, { ...answer, daily })) return false
  if (daily) takePlan(batch.day, record, daily as Partial<PastDayRow>, timestampOf(daily.updated_at) > before)
  return true
}

/** The day no longer waits, unless more has been counted since. */
export function clearDay(day: StudyDay, marker: number) {
  if (!hasPending(dailyRecord(day))) clearMark('daily', day, marker)
}
