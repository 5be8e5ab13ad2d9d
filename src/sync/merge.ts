import { clearMark, markUnsent, moveMark, unsentMark } from '../core/outbox.ts'
import { state } from '../core/state.ts'
import { storeDays } from '../core/store/persist.ts'
import { isNew, workOn } from '../engine/day-work.ts'
import { type Loose, textOf } from '../engine/loose.ts'
import { localProgressStateClock, remoteProgressStateClock, statesOf } from '../engine/progress.ts'
import { officialProgressFromRemote, unmatchedProgressFromRemote } from '../engine/progress-rows.ts'
import { getCurrentStudyDay, stateClockAfter, studyDayStart, timestampOf } from '../engine/study-day.ts'
import type { ContentType, ItemIdentity, LearningEvent, ProgressEntry } from '../engine/types.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { byItem, noteKnown, withOwnChanges } from '../learning/own-changes.ts'
import { changeProgress, entryAt, progressKeyOf, setProgress } from '../learning/progress.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { countersOf, listedId } from '../study/answer-result.ts'
import { mergeMarker } from './progress-rows.ts'

/**
 * Brings rows of the backend into the progress map, and gives the keys of entries that are new or different now. Each state of an entry
 * names those before it: what was built on the row stays, everything else is built anew on it with what only this device has.
 */
type Merged = string[]

/** The very version of the row that the entry was made from. */
const isKnown = (key: string, row: Loose, remoteClock: number) => {
  const local = entryAt(key)
  const same = local?.serverUpdatedAt === timestampOf(row.updated_at) && localProgressStateClock(local) === remoteClock
  return same && unsentMark('progress', key) === undefined
}

/** The entry was built on what the row says. */
function follows(local: ProgressEntry, row: Loose, remoteClock: number) {
  if (localProgressStateClock(local) <= remoteClock) return false
  // A row that was read earlier than another can arrive after it, and an older backend's row doesn't tell what it knows.
  return statesOf(local).includes(remoteClock) || (local.serverUpdatedAt ?? 0) > timestampOf(row.updated_at) || !row.state_clocks
}

interface Incoming {
  type: ContentType
  key: string
  id: string
  row: Loose
  local: ProgressEntry | null
  answers: readonly LearningEvent[] | undefined
  /** What a copy that stays takes over from the row. */
  identity?: Partial<ProgressEntry>
}

function mergeRow(changed: Merged, { type, key, id, row, local, answers = [], identity = {} }: Incoming) {
  const remoteClock = remoteProgressStateClock(row)
  if (isKnown(key, row, remoteClock)) return
  noteKnown(row, answers)
  if (local && follows(local, row, remoteClock)) {
    if (unsentMark('progress', key) === undefined) markUnsent('progress', key, localProgressStateClock(local))
    const states = statesOf(local)
    if (!states.includes(remoteClock)) identity.stateClocks = [...states.slice(1, -1), remoteClock]
    const same = Object.entries(identity).every(([field, value]) => local[field as keyof ProgressEntry] === value)
    if (same && local === entryAt(key)) return
    setProgress(key, { ...local, ...identity })
  } else {
    const remote =
      type === 'unmatched'
        ? unmatchedProgressFromRemote(id, row, local, remoteClock)
        : officialProgressFromRemote(type, id, row, local, remoteClock)
    const made = withOwnChanges(remote, local, answers, type, id)
    const ownClock = localProgressStateClock(local)
    // The device's store keeps the later of two states: marked on two devices, an item has an earlier one than this device had made.
    const isEarlier = made === remote && ownClock > remoteClock
    const entry = isEarlier ? { ...remote, clientStateUpdatedAt: stateClockAfter(ownClock), stateClocks: statesOf(remote) } : made
    const item = { contentType: type, contentId: id }
    if (id && local) noteBegun(item, local, entry.firstStudied ?? 0)
    if (id && entry !== remote) noteReviewed(item, remote)
    if (entry === remote) {
      setProgress(key, entry)
      clearMark('progress', key)
    } else changeProgress(key, entry)
  }
  changed.push(key)
}

/**
 * Another device has begun the item on an earlier day: then it wasn't new on the day on which this one did, unless it was finished on it.
 * The present day is counted anew anyway.
 */
function noteBegun(item: ItemIdentity, local: ProgressEntry, first: number) {
  const here = local.firstStudied ?? 0
  if (!first || first >= here) return
  const day = getCurrentStudyDay(here)
  if (first >= studyDayStart(day) || day === currentStudyDay() || !Object.hasOwn(state.activity, day)) return
  if (isNew(workOn(day)({ ...local, firstStudied: first }))) return
  const record = dailyRecord(day)
  const [list, count] = countersOf(item.contentType).learned
  const others = record[list].filter(listed => listed !== listedId(item))
  record[count] -= record[list].length - others.length
  record[list] = others
  storeDays(day)
}

/** Another device has reviewed the item on an earlier day, which the progress stops telling with what this one has done since. */
function noteReviewed(item: ItemIdentity, remote: ProgressEntry) {
  const day = getCurrentStudyDay(remote.actualReviewedAt ?? 0)
  if (day === currentStudyDay() || !Object.hasOwn(state.activity, day) || workOn(day)(remote) !== 'reviewed') return
  const record = dailyRecord(day)
  const { learned, reviewed } = countersOf(item.contentType)
  if ([learned, reviewed].some(([list]) => record[list].includes(listedId(item)))) return
  record[reviewed[0]].push(listedId(item))
  storeDays(day)
}

/** Rows of `user_word_progress`. */
export function mergeRemoteProgress(rows: readonly Loose[] | null = []): Merged {
  const changed: Merged = []
  const answers = byItem(state.pendingSync.learningEvents)
  for (const row of rows ?? []) {
    const id = textOf(row.word_id)
    const text = textOf(row.word_key).toLowerCase()
    if (!id && !text) continue
    const key = id ? progressKeyOf('word', id) : `key:${text}`
    // Older copies keep a word under its text.
    const older = text ? [`key:${text}`, text].find(name => name !== key && entryAt(name)) : undefined
    if (older) moveMark('progress', older, key)
    const local = entryAt(key) ?? entryAt(older ?? '')
    mergeRow(changed, {
      type: 'word',
      key,
      id,
      row,
      local,
      answers: answers.get(key),
      identity: { ...(id && { contentId: id }), wordKey: text },
    })
    if (older) setProgress(older, null)
  }
  return changed
}

/** Rows of `user_phrase_progress`. */
export function mergeRemotePhraseProgress(rows: readonly Loose[] | null = []): Merged {
  const changed: Merged = []
  const answers = byItem(state.pendingSync.learningEvents)
  for (const row of rows ?? []) {
    const id = textOf(row.phrase_id)
    if (!id) continue
    const key = progressKeyOf('phrase', id)
    const identity: Partial<ProgressEntry> = { contentType: 'phrase', contentId: id }
    mergeRow(changed, { type: 'phrase', key, id, row, local: entryAt(key), answers: answers.get(key), identity })
  }
  return changed
}

/** Rows of `user_unmatched_word_progress`. */
export function mergeRemoteUnmatchedProgress(rows: readonly Loose[] | null = []): Merged {
  const changed: Merged = []
  const answers = byItem(state.pendingSync.learningEvents)
  for (const row of rows ?? []) {
    const id = textOf(row.user_entry_id)
    if (!id) continue
    const key = progressKeyOf('unmatched', id)
    const unsent = answers.get(key)
    if (!row.merged_at) mergeRow(changed, { type: 'unmatched', key, id, row, local: entryAt(key), answers: unsent })
    else if (!unsent) mergeFolded(changed, id, row, remoteProgressStateClock(row))
    // The backend's reply to the answers that wait says where they belong. Until then the days know that both are one.
    else {
      const [mergedToWordId, mergedToPhraseId] = [textOf(row.merged_to_word_id), textOf(row.merged_to_phrase_id)]
      const local = entryAt(key)
      if (local) setProgress(key, { ...local, mergedToWordId: mergedToWordId || null, mergedToPhraseId: mergedToPhraseId || null })
    }
  }
  return changed
}

/** The backend has moved the entry's progress to the official word or phrase that it became. */
function mergeFolded(changed: Merged, id: string, row: Loose, clock: number) {
  const key = progressKeyOf('unmatched', id)
  clearMark('progress', key)
  const [phrase, word] = [textOf(row.merged_to_phrase_id), textOf(row.merged_to_word_id)]
  const target = phrase || word
  if (!target) {
    if (entryAt(key)) changed.push(key)
    setProgress(key, null)
    return
  }
  const type = phrase ? 'phrase' : 'word'
  const official = progressKeyOf(type, target)
  const present = entryAt(official)
  const presentClock = localProgressStateClock(present)
  const unsent = byItem(state.pendingSync.learningEvents).has(official)
  // The official row, with the answers of both, has come as well: of the same age it is the better one.
  if (!present || (!unsent && clock > presentClock)) {
    setProgress(official, officialProgressFromRemote(type, target, row, present, clock))
    changed.push(official)
  }
  const mergedAt = timestampOf(row.merged_at)
  if (entryAt(key)?.mergedAt === mergedAt) return
  const marker = mergeMarker(id, type, target, mergedAt, Math.max(clock, localProgressStateClock(entryAt(key)), presentClock))
  setProgress(key, { ...marker, serverUpdatedAt: timestampOf(row.updated_at) || null })
  changed.push(key)
}
