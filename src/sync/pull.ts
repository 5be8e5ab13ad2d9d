import { errorStatus } from '../cloud/errors.ts'
import { getOwnDaily } from '../cloud/learning/events.ts'
import { getOwnPhraseProgress, getOwnProgress, getOwnUnmatchedProgress, getOwnUserWordbookStudyTime } from '../cloud/learning/progress.ts'
import { getOwnContentMarks } from '../cloud/learning/records.ts'
import type { ContentMarks, PastDayRow, Remote, WordbookTimeRow } from '../cloud/rows.ts'
import { claimLearningCommit } from '../core/answer-lock.ts'
import { markUnsent } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { type Loose, textOf } from '../engine/loose.ts'
import { timestampOf } from '../engine/study-day.ts'
import { mergeRemoteDaily, mergeRemoteUserWordbookStudyTime, remoteDailyHistory, setRemoteDailyHistory } from './daily.ts'
import { mergeRemoteMarks, tellsMastery } from './marks.ts'
import { mergeRemotePhraseProgress, mergeRemoteProgress, mergeRemoteUnmatchedProgress } from './merge.ts'
import { toCloudProgressRow } from './progress-rows.ts'
import { breather } from './run.ts'

/** What the backend has of an account's learning, or what has changed of it since a moment. */
export interface RemoteHistory {
  /** It is all that there is. */
  whole: boolean
  words: readonly Loose[]
  phrases: readonly Loose[]
  unmatched: readonly Loose[]
  days: readonly Remote<PastDayRow>[]
  marks: ContentMarks
  times: readonly WordbookTimeRow[]
  /** From where the next pull goes on, by the backend's clock. */
  cursor: number | null
}

/** Older backends lack the table. */
const orNone = <Row>(rows: Promise<Row[]>) =>
  rows.catch((error: unknown) => {
    if (errorStatus(error) === 404) return []
    throw error
  })

/** Rows can become readable a little later than their time says. */
const OVERLAP_MS = 120_000

export async function pullHistory(since: number | null = null): Promise<RemoteHistory> {
  const after = since ? new Date(since).toISOString() : null
  const began = performance.now()
  // The days first: whatever they count, its progress has arrived before.
  const [days, words, phrases, unmatched, marks, times] = await Promise.all([
    getOwnDaily(after),
    getOwnProgress(after),
    orNone(getOwnPhraseProgress(after)),
    orNone(getOwnUnmatchedProgress(after)),
    getOwnContentMarks(),
    orNone(getOwnUserWordbookStudyTime()),
  ])
  const newest = [words, phrases, unmatched, days].flat().reduce((time, row) => Math.max(time, timestampOf(row.updated_at)), 0)
  const reached = newest && Math.floor(newest - OVERLAP_MS - (performance.now() - began))
  return { whole: since === null, words, phrases, unmatched, days, marks, times, cursor: Math.max(since ?? 0, reached) || null }
}

/** What a merge has changed. */
export interface MergeResult {
  /** Keys of the progress map. */
  changed: string[]
  days: string[]
  marks: boolean
}

const STEP = 100

/** Merges in steps of a few milliseconds. Nothing may be committed during one. */
function* merging(history: RemoteHistory, result: MergeResult) {
  for (const [rows, merge] of [
    [history.words, mergeRemoteProgress],
    [history.phrases, mergeRemotePhraseProgress],
    [history.unmatched, mergeRemoteUnmatchedProgress],
  ] as const) {
    for (let from = 0; from < rows.length; from += STEP) {
      for (const key of merge(rows.slice(from, from + STEP))) result.changed.push(key)
      yield
    }
  }
  // What was marked as known counts for the day as it stood before.
  result.marks = mergeRemoteMarks(history.marks)
  yield
  const pulled = new Set(history.days.map(row => row.study_date))
  setRemoteDailyHistory([...history.days, ...remoteDailyHistory.filter(row => !pulled.has(row.study_date))])
  result.days = mergeRemoteDaily(history.days, history.whole)
  mergeRemoteUserWordbookStudyTime(history.times)
}

const noResult = (): MergeResult => ({ changed: [], days: [], marks: false })

/** Brings the history into the record in one go. The caller holds the commit lock. */
export function mergeHistoryAtOnce(history: RemoteHistory): MergeResult {
  const result = noResult()
  for (const _ of merging(history, result));
  return result
}

/** Brings the history into the record between the learner's taps. Null when it no longer counts. */
export async function mergeHistory(history: RemoteHistory, isCurrent: () => boolean): Promise<MergeResult | null> {
  const result = noResult()
  const steps = merging(history, result)
  const breathe = breather()
  for (;;) {
    const release = await claimLearningCommit()
    try {
      if (!isCurrent()) return null
      if (steps.next().done) return result
    } finally {
      release()
    }
    await breathe()
  }
}

/** After everything has been pulled: what only this device has is sent. */
export function markWhatBackendLacks({ words, phrases, unmatched, days, marks }: RemoteHistory) {
  const { progress, activity, pendingSync } = state
  const known = new Set([
    ...words.map(row => (textOf(row.word_id) ? `id:${textOf(row.word_id)}` : `key:${textOf(row.word_key).toLowerCase()}`)),
    ...phrases.map(row => `phrase:${textOf(row.phrase_id)}`),
    ...unmatched.map(row => `unmatched:${textOf(row.user_entry_id)}`),
  ])
  const answered = new Set(pendingSync.learningEvents.map(event => `unmatched:${event.user_entry_id}`))
  for (const [key, entry] of Object.entries(progress)) {
    if (!known.has(key) && (answered.has(key) || toCloudProgressRow(key))) {
      markUnsent('progress', key, entry.updatedAt || entry.lastReviewed)
    }
  }

  const knownDays = new Set(days.map(row => row.study_date))
  for (const [day, record] of Object.entries(activity)) {
    const counted = record.updatedAt || record.totalActions || record.phraseTotalActions || record.studySeconds
    if (!knownDays.has(day) && counted) markUnsent('daily', day, record.updatedAt)
  }

  const buckets = [
    ['word', state.marks.words, marks.words.map(row => row.word_id)],
    ['phrase', state.marks.phrases, marks.phrases.map(row => row.phrase_id)],
    ['unmatched', state.marks.unmatched, marks.unmatched.map(row => row.user_entry_id)],
  ] as const
  for (const [type, bucket, rows] of buckets) {
    const ids = new Set(rows)
    for (const [id, mark] of Object.entries(bucket)) {
      if (!ids.has(id) && tellsMastery(mark)) markUnsent('marks', `${type}:${id}`, mark.updatedAt)
    }
  }
}
