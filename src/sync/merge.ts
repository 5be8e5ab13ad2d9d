import { markUnsent, unsentMark } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { localProgressStateClock, remoteProgressStateClock } from '../engine/progress.ts'
import { timestampOf } from '../engine/study-day.ts'
import type { LearningEvent, ProgressEntry } from '../engine/types.ts'
import { progressKeyOf } from '../learning/progress.ts'
import { type Columns, entryAt, mergeMarker, officialProgressFromRemote, unmatchedProgressFromRemote } from './progress-rows.ts'

/**
 * Brings rows of the backend into the progress map. The state clocks alone tell which copy is newer, and a change that the backend
 * hasn't seen yet is never replaced: its marker in the outbox stays, or comes back.
 */

export interface Merged {
  /** The keys of entries that are new or different now. */
  changed: string[]
  /** Rows newer than this device's copy, which an unsent answer keeps in its place. They have to come again. */
  waiting: number
}
const nothingMerged = (): Merged => ({ changed: [], waiting: 0 })

const idOf = (value: unknown) => String(value ?? '').trim()

/** Answers that wait to be sent, by the item that they name. */
function unsentAnswers(field: 'word_id' | 'phrase_id' | 'user_entry_id') {
  const first = new Map<string, LearningEvent>()
  for (const event of state.pendingSync.learningEvents) {
    const id = idOf(event[field])
    if (id && !first.has(id)) first.set(id, event)
  }
  return first
}

const markerOf = (key: string) => unsentMark('progress', key) ?? 0
const mark = (key: string, ...clocks: number[]) => {
  const clock = Math.max(1, ...clocks)
  if (markerOf(key) !== clock) markUnsent('progress', key, clock)
}

/** The very version of the row that the entry was made from. */
const isKnown = (local: ProgressEntry, row: Columns, remoteClock: number, marker: number) =>
  marker === 0 && local.serverUpdatedAt === timestampOf(row.updated_at) && localProgressStateClock(local) === remoteClock

interface Official {
  type: 'word' | 'phrase'
  key: string
  id: string
  row: Columns
  local: ProgressEntry | undefined
  marker: number
  unsent: boolean
  /** What a copy that stays takes over from the row. */
  identity: Partial<ProgressEntry>
}

function mergeOfficial(result: Merged, { type, key, id, row, local, marker, unsent, identity }: Official) {
  const remoteClock = remoteProgressStateClock(row)
  const localClock = localProgressStateClock(local)
  if (local && local === entryAt(key) && !unsent && isKnown(local, row, remoteClock, marker)) return
  if (local && (unsent || (marker > 0 && marker >= remoteClock) || localClock > remoteClock)) {
    if (remoteClock > localClock) result.waiting += 1
    mark(key, localClock, marker)
    const same = Object.entries(identity).every(([field, value]) => local[field as keyof ProgressEntry] === value)
    if (same && local === entryAt(key)) return
    state.progress[key] = { ...local, ...identity }
  } else {
    state.progress[key] = officialProgressFromRemote(type, id, row, local ?? null, remoteClock)
    if (!unsent && marker > 0 && remoteClock >= marker) delete state.pendingSync.progress[key]
  }
  result.changed.push(key)
}

/** Rows of `user_word_progress`. */
export function mergeRemoteProgress(rows: readonly Columns[] | null = []): Merged {
  const result = nothingMerged()
  const answers = unsentAnswers('word_id')
  const { progress, pendingSync } = state
  for (const row of rows ?? []) {
    const id = idOf(row.word_id)
    const text = idOf(row.word_key).toLowerCase()
    if (!id && !text) continue
    const key = id ? progressKeyOf('word', id) : `key:${text}`
    // Older copies keep a word under its text.
    const older = text ? [`key:${text}`, text].find(name => name !== key && entryAt(name)) : undefined
    mergeOfficial(result, {
      type: 'word',
      key,
      id,
      row,
      local: entryAt(key) ?? entryAt(older ?? ''),
      marker: Math.max(markerOf(key), older ? markerOf(older) : 0),
      unsent: answers.has(id),
      identity: { ...(id && { contentId: id }), wordKey: text },
    })
    if (!older) continue
    delete progress[older]
    delete pendingSync.progress[older]
  }
  return result
}

/** Rows of `user_phrase_progress`. */
export function mergeRemotePhraseProgress(rows: readonly Columns[] | null = []): Merged {
  const result = nothingMerged()
  const answers = unsentAnswers('phrase_id')
  for (const row of rows ?? []) {
    const id = idOf(row.phrase_id)
    if (!id) continue
    const key = progressKeyOf('phrase', id)
    const identity: Partial<ProgressEntry> = { contentType: 'phrase', contentId: id }
    mergeOfficial(result, { type: 'phrase', key, id, row, local: entryAt(key), marker: markerOf(key), unsent: answers.has(id), identity })
  }
  return result
}

/** Rows of `user_unmatched_word_progress`. */
export function mergeRemoteUnmatchedProgress(rows: readonly Columns[] | null = []): Merged {
  const result = nothingMerged()
  const answers = unsentAnswers('user_entry_id')
  const { progress, pendingSync } = state
  for (const row of rows ?? []) {
    const id = idOf(row.user_entry_id)
    if (!id) continue
    const key = progressKeyOf('unmatched', id)
    const remoteClock = remoteProgressStateClock(row)
    const answer = answers.get(id)
    if (answer) {
      const snapshot = answer._progress_snapshot
      if (remoteClock > localProgressStateClock(entryAt(key) ?? snapshot)) result.waiting += 1
      if (!entryAt(key) && snapshot) {
        progress[key] = { ...snapshot }
        result.changed.push(key)
      }
      mark(key, localProgressStateClock(entryAt(key)), localProgressStateClock(snapshot))
      continue
    }
    if (row.merged_at) {
      mergeFolded(result, id, row, remoteClock)
      delete pendingSync.progress[key]
      continue
    }
    const local = entryAt(key)
    const marker = markerOf(key)
    const localClock = localProgressStateClock(local)
    if (local && isKnown(local, row, remoteClock, marker)) continue
    // What changed it without an answer, a mastery, goes with its mark.
    if (local && (localClock > remoteClock || (marker > 0 && marker >= remoteClock))) continue
    progress[key] = unmatchedProgressFromRemote(id, row, local ?? null, remoteClock)
    delete pendingSync.progress[key]
    result.changed.push(key)
  }
  return result
}

/** The backend has moved the entry's progress to the official word or phrase that it became. */
function mergeFolded(result: Merged, id: string, row: Columns, clock: number) {
  const { progress } = state
  const key = progressKeyOf('unmatched', id)
  const [phrase, word] = [idOf(row.merged_to_phrase_id), idOf(row.merged_to_word_id)]
  const target = phrase || word
  if (!target) {
    if (entryAt(key)) result.changed.push(key)
    delete progress[key]
    return
  }
  const type = phrase ? 'phrase' : 'word'
  const official = progressKeyOf(type, target)
  const present = entryAt(official)
  const presentClock = localProgressStateClock(present)
  const unsent = unsentAnswers(type === 'phrase' ? 'phrase_id' : 'word_id').has(target)
  // The official row, with the answers of both, has come as well: of the same age it is the better one.
  if (!present || (!unsent && clock > presentClock)) {
    progress[official] = officialProgressFromRemote(type, target, row, present ?? null, clock)
    result.changed.push(official)
  }
  const mergedAt = timestampOf(row.merged_at)
  if (entryAt(key)?.mergedAt === mergedAt) return
  const marker = mergeMarker(id, type, target, mergedAt, Math.max(clock, localProgressStateClock(entryAt(key)), presentClock))
  progress[key] = { ...marker, serverUpdatedAt: timestampOf(row.updated_at) || null }
  result.changed.push(key)
}
