import { studyPreviewReturnStack } from '../core/borrowed.ts'
import { persistNativeProgressItem } from '../core/persist.ts'
import { saveState, scheduleCloudSync } from '../core/save.ts'
import { type AppStudySession, type State, state } from '../core/state.ts'
import { clone } from '../engine/clone.ts'
import { entityTypeOf, studyItemCacheKey } from '../engine/items.ts'
import { deriveMasteryStage, manualMasterProgress as masteredProgress, normalizeProgress } from '../engine/progress.ts'
import { taskItemsOf } from '../engine/session.ts'
import type { ContentType, ItemIdentityKey, LearningStatus, ProgressEntry, StudyItem } from '../engine/types.ts'
import { currentBook, currentBookCode } from '../learning/current-book.ts'
import { markFor, updateContentMark } from '../learning/marks.ts'
import { isManualMastered, isProgressManuallyMastered } from '../learning/mastery.ts'
import { progressFor, progressStateKey, wordIdOf, wordKeyOf } from '../learning/progress.ts'
import { markNaturalBookCompletion } from './completion.ts'
import { updateHomeSnapshot } from './home-snapshot.ts'

type Study = State['study']

// Marking an item as known

/** The ids that an item's own entry carries. */
function identityFields(item: StudyItem, previous: ProgressEntry | null): Partial<ProgressEntry> {
  const contentType = entityTypeOf(item)
  const id = wordIdOf(item) as string
  const base = { contentType, contentId: id }
  if (contentType === 'unmatched') {
    return {
      ...base,
      userEntryId: id,
      revisionId: item.revisionId ?? previous?.revisionId ?? null,
      userWordbookId: item.userWordbookId ?? previous?.userWordbookId ?? null,
    }
  }
  if (contentType === 'phrase') {
    return {
      ...base,
      phraseId: id,
      phraseKey: item.phraseKey || wordKeyOf(item),
      phraseBookId: item.phraseBookId ?? previous?.phraseBookId ?? null,
    }
  }
  return { ...base, wordId: id, wordKey: wordKeyOf(item), bookId: item.bookId ?? previous?.bookId ?? currentBook()?.id ?? null }
}

export const manualMasterProgress = (item: StudyItem, previous: ProgressEntry | null, now = Date.now()): ProgressEntry => ({
  ...masteredProgress(previous, now),
  ...identityFields(item, previous),
})

/** The entry as it was before the mark, with fresh clocks, so that it wins over copies of the marked one. */
export function restoredProgressAfterManualMaster(item: StudyItem, kept: ProgressEntry | null, now = Date.now()): ProgressEntry {
  const entry = { ...normalizeProgress(kept, now), ...identityFields(item, kept), clientStateUpdatedAt: now, updatedAt: now }
  entry.masteryStage = deriveMasteryStage(entry)
  entry.status ??= 'unknown'
  return entry
}

const MAX_EVENTS = 500

/** Tells the backend of a word's change; phrases and user entries tell it with their mark. */
export function recordManualMasterEvent(
  item: StudyItem,
  from: LearningStatus | null,
  to: LearningStatus | null,
  active: boolean,
  now = Date.now(),
) {
  if (entityTypeOf(item) !== 'word') return
  const { pendingSync } = state
  pendingSync.events.push({
    client_event_id: crypto.randomUUID(),
    word_id: wordIdOf(item) as string,
    word_key: wordKeyOf(item),
    book_code: item.bookCode || currentBookCode(),
    from_status: from,
    to_status: to ?? 'unknown',
    event_type: 'status_change',
    occurred_at: new Date(now).toISOString(),
    metadata: {
      source: 'manual_master',
      active,
      ...(item.userWordbookId && { user_wordbook_id: item.userWordbookId, revision_id: item.revisionId ?? null }),
    },
  })
  pendingSync.events = pendingSync.events.slice(-MAX_EVENTS)
}

export interface MasterOptions {
  /** Marks or unmarks; without it the state is turned round. */
  desiredActive?: boolean
  /** The study screen goes on to its next item. */
  advanceStudy?: boolean
}

/** Marks an item as known, so that it is neither taught nor reviewed, or takes that back. Tells which it is now. */
export function toggleManualMaster(item: StudyItem | null | undefined, { desiredActive, advanceStudy }: MasterOptions = {}): boolean {
  if (!item || !wordIdOf(item)) return false
  const active = isManualMastered(item)
  const marking = desiredActive ?? !active
  const leaveSession = () => (advanceStudy ? advanceAfterManualMaster(item) : reconcileRetainedStudyMastery())
  if (marking === active) {
    if (active) {
      leaveSession()
      saveState()
    }
    return active
  }
  // TODO
  void [marking, clone, studyItemCacheKey, progressFor, progressStateKey, markFor, updateContentMark, persistNativeProgressItem]
  return marking
}

/** Moves the open session past the item that was marked. */
export function advanceAfterManualMaster(item: StudyItem) {}

/** The item to which the study screen can step back. */
export function rememberPreviousStudyItem(item: StudyItem) {}

/** Takes marked items out of one study. `dropCurrent`: also the one whose feedback is shown. True when anything changed. */
export function reconcileStudySessionMastery(study: Study = state.study, { dropCurrent = false } = {}): boolean {
  return false
}

/** The same for the study on the screen and those that previews have replaced. */
export function reconcileRetainedStudyMastery(options: { dropCurrent?: boolean } = {}): boolean {
  return false
}
