import { upsertContentMarks } from '../cloud/learning/records.ts'
import type { WriteOptions } from '../cloud/rest.ts'
import type { ContentMarkRow, ContentMarks, Remote } from '../cloud/rows.ts'
import { markUnsent, unsentMark } from '../core/outbox.ts'
import { openedRoom } from '../core/rooms.ts'
import { state } from '../core/state.ts'
import { storeProgressEntry } from '../core/store/persist.ts'
import { itemOfKey } from '../engine/items.ts'
import { localProgressStateClock, looksMarked, restoredProgress, statesOf } from '../engine/progress.ts'
import { isoTime } from '../engine/progress-rows.ts'
import { clockAfter, timestampOf } from '../engine/study-day.ts'
import type { ContentMark, ContentType, ProgressEntry } from '../engine/types.ts'
import { markBucket } from '../learning/marks.ts'
import { changeProgress, entryAt, progressKeyOf, setProgress } from '../learning/progress.ts'

/** A mark that tells of mastery. One that only tells of a favourite isn't sent: the private library keeps those. */
export const tellsMastery = (mark: ContentMark) =>
  Boolean(mark.masterUpdatedAt || mark.isMasteredOverride || mark.previousProgress || mark.progressSnapshot)

const ID = { word: 'word_id', phrase: 'phrase_id', unmatched: 'user_entry_id' } as const
/** The columns take so many characters. Half of a pair would be refused. */
const cut = (text: string, length: number) => text.slice(0, length).replace(/[\uD800-\uDBFF]$/, '')

export function contentMarkCloudRow(type: ContentType, id: string, mark: ContentMark): ContentMarkRow {
  return {
    [ID[type]]: id,
    is_favorite: Boolean(mark.legacyFavorite),
    is_mastered_override: Boolean(mark.isMasteredOverride),
    previous_progress: mark.previousProgress ?? null,
    ...(type === 'unmatched' && { progress_snapshot: mark.progressSnapshot ?? null }),
    display_text: cut(mark.displayText || '', type === 'phrase' ? 500 : 300),
    meaning_zh: cut(mark.meaningZh || '', 3000),
    updated_at: isoTime(mark.updatedAt) ?? new Date().toISOString(),
  } as unknown as ContentMarkRow
}

interface UnsentContentMark {
  /** Its key in the outbox, and the mark there. */
  key: string
  marker: number
  type: ContentType
  /** None when the backend has nothing to keep. */
  row: ContentMarkRow | null
}

export function markToSend(key: string): UnsentContentMark[] {
  const marker = unsentMark('marks', key)
  if (marker === undefined) return []
  const { contentType: type, contentId: id } = itemOfKey(key)
  const mark = markBucket(type)[id]
  return [{ key, marker, type, row: id && mark && tellsMastery(mark) ? contentMarkCloudRow(type, id, mark) : null }]
}

export function upsertMarks(marks: readonly UnsentContentMark[], options: WriteOptions) {
  const rows = (wanted: ContentType) => marks.flatMap(({ type, row }) => (row && type === wanted ? [row] : []))
  return upsertContentMarks(rows('word') as never, rows('phrase') as never, rows('unmatched') as never, options)
}

type MarkColumns = Remote<{
  is_favorite: boolean
  is_mastered_override: boolean
  previous_progress: object | null
  progress_snapshot?: object | null
  display_text: string
  meaning_zh: string
  updated_at: string
}>

/** The mark as the backend has it; what the private library keeps of a favourite stays. */
function markFromRow(row: MarkColumns, local: ContentMark | undefined, updatedAt: number): ContentMark {
  const { favoriteStorage = 'legacy', favoriteUpdatedAt = 0, favoriteTargetKey = '' } = local ?? {}
  // Marked on two devices: undone, the mark gives back what was learned last.
  const kept = [row.previous_progress, row.is_mastered_override && local?.isMasteredOverride ? local.previousProgress : null]
  const [previousProgress] = kept.toSorted((a, b) => localProgressStateClock(b) - localProgressStateClock(a))
  return {
    isFavorite: favoriteStorage === 'r2' ? Boolean(local?.isFavorite) : Boolean(row.is_favorite),
    favoriteStorage,
    favoriteUpdatedAt,
    favoriteTargetKey,
    legacyFavorite: Boolean(row.is_favorite),
    isMasteredOverride: Boolean(row.is_mastered_override),
    previousProgress: (previousProgress as ProgressEntry | null) ?? null,
    ...('progress_snapshot' in row && { progressSnapshot: (row.progress_snapshot as ProgressEntry | null) ?? null }),
    displayText: row.display_text ?? '',
    meaningZh: row.meaning_zh ?? '',
    updatedAt,
  }
}

/** The mark was taken back, which the backend's entry doesn't know: it becomes again what it was before. */
export function restoreProgress(key: string, kept: ProgressEntry) {
  const entry = state.progress[key]
  if (!looksMarked(entry)) return
  const { contentType, contentId, userEntryId, userWordbookId, revisionId, revisionItemId } = entry
  const ids = { contentType, contentId, userEntryId, userWordbookId, revisionId, revisionItemId }
  const now = clockAfter(localProgressStateClock(entry))
  // The unsent answers that `kept` knows aren't given again.
  const restored = { ...restoredProgress(kept, ids, now), stateClocks: [...statesOf(kept), ...statesOf(entry)] }
  // The mark carries the progress of a user entry.
  if (contentType === 'unmatched') setProgress(key, restored)
  else changeProgress(key, restored)
}

/** Brings the backend's marks into the record. True when any has changed. */
export function mergeRemoteMarks(rows: Partial<ContentMarks> | null = {}): boolean {
  let changed = false
  const merge = (type: ContentType, list: readonly MarkColumns[] = []) => {
    for (const row of list) {
      const id = String((row as Record<string, unknown>)[ID[type]] ?? '')
      if (id && mergeMark(type, id, row)) changed = true
    }
  }
  merge('word', rows?.words)
  merge('phrase', rows?.phrases)
  merge('unmatched', rows?.unmatched)
  if (changed) openedRoom('study')?.reconcileRetainedStudyMastery()
  return changed
}

function mergeMark(type: ContentType, id: string, row: MarkColumns): boolean {
  const marks = markBucket(type)
  const key = `${type}:${id}`
  const local = Object.hasOwn(marks, id) ? marks[id] : undefined
  const remoteClock = timestampOf(row.updated_at)
  const localClock = local?.updatedAt || 0
  // Two devices can have changed it in the same moment: what the backend kept then stands for both.
  const differs = local && remoteClock === localClock && Boolean(row.is_mastered_override) !== local.isMasteredOverride
  let changed = false
  if (!local || remoteClock > localClock || (differs && unsentMark('marks', key) === undefined)) {
    marks[id] = markFromRow(row, local, remoteClock)
    changed = true
    // Marked here without a network, and taken back elsewhere since.
    if (type !== 'unmatched' && !row.is_mastered_override && local?.previousProgress) {
      const progressKey = progressKeyOf(type, id)
      restoreProgress(progressKey, local.previousProgress)
      storeProgressEntry(progressKey, entryAt(progressKey))
    }
  } else {
    if (Math.max(local.masterUpdatedAt || 0, localClock) > remoteClock && tellsMastery(local)) markUnsent('marks', key, localClock)
    if (local.legacyFavorite !== Boolean(row.is_favorite)) marks[id] = { ...local, legacyFavorite: Boolean(row.is_favorite) }
  }
  if (type === 'unmatched') restoreSnapshot(id, marks[id].progressSnapshot)
  return changed
}

/** A user entry's progress after a change of its mastery, which no answer carries. What has become an official word stays one. */
function restoreSnapshot(id: string, snapshot: ProgressEntry | null | undefined) {
  const key = progressKeyOf('unmatched', id)
  const present = entryAt(key)
  if (!snapshot || present?.mergedAt || localProgressStateClock(snapshot) <= localProgressStateClock(present)) return
  const entry: ProgressEntry = { ...snapshot, contentType: 'unmatched', contentId: id, userEntryId: id }
  setProgress(key, entry)
  storeProgressEntry(key, entry)
}
