import { addStatusEvent } from '../core/outbox.ts'
import { toast } from '../core/page/display.ts'
import { state } from '../core/state.ts'
import { progressIsWhole } from '../core/store/persist.ts'
import { saveState } from '../core/store/save.ts'
import { clone } from '../engine/clone.ts'
import { identityFields, localProgressStateClock, manualMasterProgress, restoredProgress, statesOf } from '../engine/progress.ts'
import { clockAfter } from '../engine/study-day.ts'
import type { ItemIdentity, LearningStatus, ProgressEntry, StudyItem } from '../engine/types.ts'
import { currentBook, currentBookCode } from '../learning/current-book.ts'
import { markFor, updateContentMark } from '../learning/marks.ts'
import { isManualMastered } from '../learning/mastery.ts'
import { changeProgress, entryAt, progressFor, progressStateKey, setProgress, wordKeyOf } from '../learning/progress.ts'
import { storeMastery } from './commit.ts'
import { markNaturalBookCompletion } from './screen/completion.ts'
import { leaveMarkedItem, reconcileRetainedStudyMastery } from './session.ts'

// Marking an item as known

/** Where an item's progress is kept, with the ids that its entry carries. That of a user entry may have moved to the official item. */
function homeOf(item: StudyItem, previous: ProgressEntry | null): { key: string; ids: Partial<ProgressEntry> } {
  const key = progressStateKey(item)
  const own = entryAt(key)
  if (own?.mergedAt) {
    const official: ItemIdentity = {
      contentType: own.mergedToWordId ? 'word' : 'phrase',
      contentId: String(own.mergedToWordId ?? own.mergedToPhraseId),
    }
    return { key: progressStateKey(official), ids: identityFields(official) }
  }
  const { contentType } = item
  const ids = identityFields(item)
  if (contentType === 'unmatched') {
    ids.revisionId = item.revisionId ?? previous?.revisionId ?? null
    ids.userWordbookId = item.userWordbookId ?? previous?.userWordbookId ?? null
  } else if (contentType === 'phrase') {
    ids.phraseKey = item.phraseKey || wordKeyOf(item)
    ids.phraseBookId = item.phraseBookId ?? previous?.phraseBookId ?? null
  } else {
    ids.wordKey = wordKeyOf(item)
    ids.bookId = item.bookId ?? previous?.bookId ?? currentBook()?.id ?? null
  }
  return { key, ids }
}

/** Tells the backend of a word's change. Phrases and user entries tell it with their mark. */
function recordStatusEvent(item: StudyItem, from: LearningStatus | null, to: LearningStatus, active: boolean, now: number) {
  if (item.contentType !== 'word') return
  const source = item.userWordbookId && { user_wordbook_id: item.userWordbookId, revision_id: item.revisionId ?? null }
  addStatusEvent({
    client_event_id: crypto.randomUUID(),
    word_id: item.contentId,
    word_key: wordKeyOf(item),
    book_code: item.bookCode || currentBookCode(),
    from_status: from,
    to_status: to,
    event_type: 'status_change',
    occurred_at: new Date(now).toISOString(),
    metadata: { source: 'manual_master', active, ...source },
  })
}

interface MasterOptions {
  /** Marks or unmarks; without it the mark is turned round. */
  desiredActive?: boolean
  /** The study screen goes on to its next item. */
  advanceStudy?: boolean
}

/** Marks an item as known, so that it is neither taught nor reviewed, or takes that back. Tells whether it is marked now. */
export function toggleManualMaster(item: StudyItem | null | undefined, { desiredActive, advanceStudy }: MasterOptions = {}): boolean {
  if (!item) return false
  const active = isManualMastered(item)
  const marking = desiredActive ?? !active
  const leaveSessions = () => (advanceStudy ? advanceAfterManualMaster(item) : reconcileRetainedStudyMastery())
  if (marking === active) {
    if (!active) return false
    leaveSessions()
    saveState()
    return true
  }

  const previous = progressFor(item)
  const now = clockAfter(localProgressStateClock(previous))
  const { key, ids } = homeOf(item, previous)
  // The mark carries the progress of a user entry to the backend; every other entry goes there itself.
  const inMark = ids.contentType === 'unmatched'
  // Answers of other devices have come to the marked entry: they hold more than what the mark has kept.
  const learned = !marking && inMark && Boolean(previous?.nextDue)
  const kept = marking || learned ? previous : (markFor(item)?.previousProgress ?? null)
  const changed = marking ? { ...manualMasterProgress(previous, now), ...ids } : restoredProgress(kept, ids, now)
  const entry = { ...changed, stateClocks: statesOf(previous) }
  if (inMark) setProgress(key, entry)
  else changeProgress(key, entry)
  updateContentMark(
    item,
    {
      isMasteredOverride: marking,
      previousProgress: marking ? clone(previous) : null,
      ...(inMark && { progressSnapshot: clone(entry) }),
    },
    false,
  )
  if (marking) {
    recordStatusEvent(item, previous?.status ?? null, 'mastered', true, now)
    leaveSessions()
  } else recordStatusEvent(item, 'mastered', entry.status as LearningStatus, false, now)
  storeMastery(key, entry)
  saveState()
  return marking
}

/** The learner marks an item or takes that back, and is told so. False when nothing can be marked yet. */
export function pressMaster(item: StudyItem, options: MasterOptions): boolean {
  if (state.cloudProfile && !progressIsWhole()) {
    toast('以往的学习记录尚未同步到本机，请联网后重试')
    return false
  }
  const mastered = toggleManualMaster(item, options)
  toast(mastered ? '已掌握，不再安排学习或复习' : '已取消掌握，恢复原学习进度')
  return true
}

/** Moves the open session past the item that was marked. */
export function advanceAfterManualMaster(item: StudyItem) {
  if (!state.study.session) return
  leaveMarkedItem(item)
  markNaturalBookCompletion(state.study.session)
}
