import { studyPreviewReturnStack } from '../core/borrowed.ts'
import { inTime } from '../core/failure.ts'
import { toast } from '../core/page/display.ts'
import { showGuestLoginPrompt } from '../core/page/gate.ts'
import { exitStudyImmediately, navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { pinPage } from '../core/pin.ts'
import { openRoom } from '../core/rooms.ts'
import { isGuestMode } from '../core/routes.ts'
import { type StudyMode, state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import type { ContentType, ItemIdentityKey, StudyItem } from '../engine/types.ts'
import { currentBookCompletionMetrics } from '../learning/counts.ts'
import { libraryStatus, WORDS } from '../learning/current-book.ts'
import { studyItemCache } from '../learning/item-cache.ts'
import {
  allDueProgressEntries,
  allWeakProgressEntries,
  historicalDueProgressEntries,
  studySessionProgressEntries,
} from '../learning/lists.ts'
import { refreshStudyDayOnForeground, studyStart } from '../learning/study-day.ts'
import { loadItemWordRelations } from './card/relations.ts'
import { warmCandidates } from './content/candidates.ts'
import { hydrateProgressStudyItems } from './content/hydrate.ts'
import { startStudyWarmup } from './content/warmups.ts'
import { readLearningRecords } from './local-state.ts'
import { studyQueueForMode } from './modes.ts'
import { warmMixUps } from './question.ts'
import { canResumeSession, ensureStudySession } from './session.ts'

interface StudyStart {
  /** In place of the mode's own queue. */
  items?: readonly StudyItem[]
  /** Whether the caller still wants it. */
  current?(): boolean
}

/**
 * Opens the study screen on a session of the mode; true when it is there. Tells the learner when content is missing; fails when the
 * account's records can't be read.
 */
export async function beginStudySession(
  mode: StudyMode,
  { items: supplied, current: wanted = () => true }: StudyStart = {},
): Promise<boolean> {
  if (isGuestMode()) {
    showGuestLoginPrompt()
    return false
  }
  // What has borrowed the study screen gives it back first: the learner's own words aren't part of that.
  if (studyPreviewReturnStack.length > 0) exitStudyImmediately()
  const page = pinPage()
  void loadItemWordRelations()
  await readLearningRecords()
  if (!page() || !wanted()) return false
  refreshStudyDayOnForeground()
  // Nothing of the book is new any more: it is gone through as a whole.
  if (mode === 'new' && !supplied && currentBookCompletionMetrics().complete) return (await openRoom('practice')).beginBookReviewStudy()
  const newest = studyStart()
  const current = () => page() && newest() && wanted()
  const prepared = supplied ? { items: supplied } : await prepare(mode, current)
  if (!prepared || !current()) return false
  const { items, resume = false } = prepared
  const { study, route } = state
  study.previewOnly = false
  study.filter = mode
  // Otherwise the screen waits for the book and then asks for the session itself.
  const begun = libraryStatus === 'ready' && ensureStudySession(mode, { force: !resume, items }) !== null
  void warmMixUps()
  if (route !== 'study') {
    study.originRoute = route
    navigateTo('study')
    return begun
  }
  saveState()
  render()
  return begun
}

/** When missing content isn't here by then, the session begins with what is at hand. */
const PATIENCE_MS = 10_000

interface Prepared {
  items?: readonly StudyItem[]
  /** The running session goes on. */
  resume?: boolean
}

/** Null when there is nothing to ask, which the learner has been told. */
async function prepare(mode: StudyMode, current: () => boolean): Promise<Prepared | null> {
  if (mode === 'review' || mode === 'history') return prepareReview(mode, current)
  // A small book of one's own may have a single phrase.
  await warmCandidates()
  if (canResumeSession(mode)) return { resume: true }
  if (mode !== 'weak') return {}
  const items = await inTime(() => startStudyWarmup('weak'), PATIENCE_MS).catch(error => {
    console.warn('Weak items were not loaded', error)
    return studyQueueForMode('weak')
  })
  if (items.length > 0 || allWeakProgressEntries().length === 0) return { items }
  if (current()) toast('错词内容尚未缓存，请联网后重试')
  return null
}

async function prepareReview(mode: 'review' | 'history', current: () => boolean): Promise<Prepared | null> {
  if (canResumeSession(mode)) {
    const content = inTime(() => hydrateProgressStudyItems(studySessionProgressEntries()), PATIENCE_MS)
    await content.catch(error => console.warn('Review content was not loaded', error))
    return { resume: true }
  }
  let items: readonly StudyItem[]
  for (;;) {
    const { studyProgressRefreshRevision: revision } = state.ui
    items = await inTime(() => startStudyWarmup(mode), PATIENCE_MS).catch(error => {
      console.warn('Due items were not loaded', error)
      return studyQueueForMode(mode)
    })
    if (!current()) return null
    if (revision === state.ui.studyProgressRefreshRevision) break
    // Other devices' reviews have arrived meanwhile.
  }
  const askable = items.filter(canBeAsked())
  if (askable.length < items.length) toast(`${items.length - askable.length} 个到期项缺少离线出题内容，联网后可继续`)
  const due = mode === 'history' ? historicalDueProgressEntries() : allDueProgressEntries()
  if (askable.length > 0 || due.length === 0) return { items: askable }
  toast(`${mode === 'history' ? '历史积压' : '到期'}内容尚未缓存，请联网后重试`)
  return null
}

/** A question needs at least one other item of its kind for a wrong option. Entries of user word books are asked with official words. */
function canBeAsked(): (item: StudyItem) => boolean {
  const known: Record<ContentType, Set<ItemIdentityKey>> = { word: new Set(), phrase: new Set(), unmatched: new Set() }
  for (const item of [...WORDS, ...studyItemCache.values()]) known[item.contentType].add(studyItemCacheKey(item))
  const enough: Record<ContentType, boolean> = {
    word: known.word.size >= 2,
    phrase: known.phrase.size >= 2,
    unmatched: known.word.size + known.unmatched.size >= 2,
  }
  return item => enough[item.contentType]
}
