import { type StudyMode, state } from '../core/state.ts'
import { progressIsWhole } from '../core/store/persist.ts'
import { saveState } from '../core/store/save.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { nextIncompletePass } from '../engine/progress.ts'
import { isDue } from '../engine/schedule.ts'
import { advanceSession, createSession, sessionRemaining, taskItemsOf } from '../engine/session.ts'
import type { ItemIdentityKey, ProgressEntry, StudyItem, StudyQueueItem, StudySession } from '../engine/types.ts'
import { currentStudyContextKey } from '../learning/current-book.ts'
import { allDueProgressEntries } from '../learning/lists.ts'
import { isManualMastered } from '../learning/mastery.ts'
import { progressFor } from '../learning/progress.ts'
import type { ProgressRow } from '../learning/roster.ts'
import { processedStudyDay } from '../learning/study-day.ts'
import { reconcileRetainedStudyMastery } from './mastery.ts'
import { progressByStudyItem, studyQueueForMode } from './modes.ts'
import { keepTodaysChoice, todayNewWords } from './plan/allocation.ts'
import { reconcileDailyRecord, type TodayTaskMetrics, todayTaskMetrics } from './plan/today.ts'

/** A session that was queued by other rules isn't kept. */
export const STUDY_QUEUE_VERSION = 'v21-uncapped-study-queue-1'
/** Questions that were made by other rules are made anew. */
export const OPTION_GENERATOR_VERSION = 'v17-basic-sense-distractors-1'

/** The session's current entry; none at its end. */
export function currentStudyItem(): StudyQueueItem | null {
  const { session } = state.study
  return session?.queue[session.cursor] ?? null
}

/** While an answer is looked at, nothing takes its session away. */
const showsFeedback = () => Boolean(state.study.feedback) && state.study.phase !== 'QUESTION'

/** The entries that are still to be asked. */
const ahead = ({ queue, cursor, pendingAdvance }: StudySession) => queue.slice(cursor + (pendingAdvance ? 1 : 0))

// Whether a session is still right

/** Whether a session of new items no longer asks what is left of today's choice: another device may have gone on with it. */
export function newStudySessionNeedsRefresh(session: StudySession | null, available: readonly StudyItem[] = todayNewWords()): boolean {
  if (session?.mode !== 'new' || showsFeedback()) return false
  const items = new Map(available.map(item => [studyItemCacheKey(item), item]))
  const remaining = new Set<ItemIdentityKey>()
  for (const entry of ahead(session)) {
    const identity = studyItemCacheKey(entry)
    const item = items.get(identity)
    if (!item || (entry.passNumber || 1) !== nextIncompletePass(progressFor(item))) return true
    remaining.add(identity)
  }
  return remaining.size !== items.size
}

/** Whether a review asks for something that isn't due any more, or another device has done some of it. */
export function reviewSessionNeedsRefresh(
  session: StudySession | null,
  task?: TodayTaskMetrics | null,
  due: readonly ProgressRow[] = allDueProgressEntries(),
): boolean {
  if (session?.mode !== 'review' || showsFeedback()) return false
  if (task && task.reviewCompletedCount > (session.reviewTaskCompletedCount ?? 0)) return true
  const dueKeys = new Set(due.map(({ identity }) => identity.cacheKey))
  const rest = new Set(session.queue.slice(session.cursor).map(entry => studyItemCacheKey(entry)))
  if (session.studyQueueVersion !== STUDY_QUEUE_VERSION && [...dueKeys].some(key => !rest.has(key))) return true
  return [...rest].some(key => key && !dueKeys.has(key))
}

/** The mode, the book, the day and the rules under which it was built are those of now. */
function isOfNow(session: StudySession, mode: StudyMode): boolean {
  const reviews = mode === 'review' || mode === 'history'
  return (
    session.mode === mode &&
    session.studyDay === processedStudyDay() &&
    session.studyContextKey === currentStudyContextKey() &&
    (!reviews || session.reviewHistoryDays === state.settings.reviewHistoryDays) &&
    (mode === 'review' || session.studyQueueVersion === STUDY_QUEUE_VERSION)
  )
}

/** Whether a new start goes on with the running session. */
export function canResumeSession(mode: StudyMode, task?: TodayTaskMetrics | null, due?: readonly ProgressRow[]): boolean {
  const { session } = state.study
  if (!session || !isOfNow(session, mode) || sessionRemaining(session) === 0) return false
  return mode !== 'review' || !reviewSessionNeedsRefresh(session, task, due)
}

// Keep it, or build another

export interface SessionChoice {
  /** Builds a new session in any case. */
  force?: boolean
  /** In place of the mode's own queue. */
  items?: readonly StudyItem[]
  /** Today's task, when it was counted already. */
  task?: TodayTaskMetrics | null
}

/**
 * The session to go on with: the running one, or a new one when that no longer fits the mode, the day, the book or what is due.
 * Null while the account's records aren't loaded (`readLearningRecords` loads them): what is studied then would count from nothing.
 */
export function ensureStudySession(mode: StudyMode = state.study.filter, choice: SessionChoice = {}): StudySession | null {
  const { session } = state.study
  // A word that is only looked at stays as it is, whatever happens to books and days.
  const preview = mode === 'quick-preview'
  if (preview && session?.mode === mode && !choice.force) return session
  if (!preview && !progressIsWhole()) return null
  reconcileRetainedStudyMastery()
  if (session && !choice.force && isOfNow(session, mode) && staysValid(session, choice)) return kept(pastAnswer(session))
  return built(mode, choice, session)
}

/** An entry that was answered isn't asked again, though its feedback was lost. */
function pastAnswer(session: StudySession): StudySession {
  if (!session.pendingAdvance || showsFeedback()) return session
  return (state.study.session = advanceSession(session, { reuseContentPool: true }))
}

const revision = () => state.ui.studyProgressRefreshRevision

/** On the study screen nothing changes but by answers, until something arrives from other devices: then it is looked through once. */
function staysValid(session: StudySession, choice: SessionChoice): boolean {
  const open = state.route === 'study'
  if (session.mode === 'new') {
    return (open && session.newValidationRevision === revision()) || !newStudySessionNeedsRefresh(session, choice.items)
  }
  if (session.mode !== 'review' || showsFeedback()) return true
  const known = open && session.studyQueueVersion === STUDY_QUEUE_VERSION && session.reviewValidationRevision === revision()
  return known || !reviewSessionNeedsRefresh(session, choice.task ?? todayTaskMetrics())
}

function kept(session: StudySession): StudySession {
  if (session.studyQueueVersion !== STUDY_QUEUE_VERSION) {
    session.studyQueueVersion = STUDY_QUEUE_VERSION
    saveState()
  }
  if (session.mode === 'new') session.newValidationRevision = revision()
  if (session.mode === 'review') {
    reviewTaskSnapshotForSession(session)
    session.reviewValidationRevision = revision()
  }
  if (session.optionGeneratorVersion !== OPTION_GENERATOR_VERSION) {
    session.optionGeneratorVersion = OPTION_GENERATOR_VERSION
    session.preGeneratedQuestions = {}
    session.previousDistractors = {}
    // A question that was answered stays as it was asked.
    if (!showsFeedback()) state.study.question = null
  }
  return session
}

function built(mode: StudyMode, choice: SessionChoice, previous: StudySession | null): StudySession {
  // From here on every answer counts itself.
  if (mode !== 'quick-preview') reconcileDailyRecord()
  if (mode === 'new') keepTodaysChoice()
  const items = (choice.items ?? studyQueueForMode(mode)).filter(item => mode === 'quick-preview' || !isManualMastered(item))
  const session: StudySession = {
    ...createSession({
      mode: mode === 'history' ? 'review' : mode,
      items,
      progressById: progressByStudyItem(items),
      sessionId: crypto.randomUUID(),
    }),
    mode,
    studyDay: processedStudyDay(),
    studyContextKey: currentStudyContextKey(),
    studyQueueVersion: STUDY_QUEUE_VERSION,
    optionGeneratorVersion: OPTION_GENERATOR_VERSION,
    reviewHistoryDays: state.settings.reviewHistoryDays,
    contentPool: items,
    preGeneratedQuestions: {},
    distinctionExcluded: {},
  }
  if (mode === 'new') session.newValidationRevision = revision()
  if (mode === 'review') {
    session.reviewValidationRevision = revision()
    Object.assign(session, reviewTaskOf(session, choice.task ?? null, previous))
  }
  Object.assign(state.study, {
    filter: mode,
    session,
    phase: 'QUESTION',
    question: null,
    feedback: null,
    undo: null,
    questionStartedAt: 0,
  } satisfies Partial<typeof state.study>)
  saveState()
  return session
}

// How far a review is

type ReviewTask = Required<Pick<StudySession, 'reviewTaskTarget' | 'reviewTaskCompletedCount' | 'reviewTaskCompletedIds'>>

/** A new round has today's size. One that was interrupted keeps its own: what became due since waits for the next round. */
function reviewTaskOf(session: StudySession, task: TodayTaskMetrics | null, previous: StudySession | null): ReviewTask {
  const completed = task?.reviewCompletedCount ?? 0
  if (previous?.mode === 'review' && previous.studyDay === session.studyDay && previous.studyContextKey === session.studyContextKey) {
    const { reviewTaskTarget = 0, reviewTaskCompletedCount = 0, reviewTaskCompletedIds = [] } = previous
    if (reviewTaskCompletedCount < reviewTaskTarget && reviewTaskCompletedCount === completed) {
      return { reviewTaskTarget, reviewTaskCompletedCount, reviewTaskCompletedIds: [...new Set(reviewTaskCompletedIds)] }
    }
  }
  const { reviewTarget, reviewCompletedCount } = task ?? todayTaskMetrics()
  return {
    reviewTaskTarget: reviewTarget,
    reviewTaskCompletedCount: Math.min(reviewCompletedCount, reviewTarget),
    reviewTaskCompletedIds: [],
  }
}

export interface ReviewTaskSnapshot {
  completed: number
  total: number
  completedIds: ItemIdentityKey[]
}

/** From this size on, sessions of older versions were cut off. */
const OLDER_LIMIT = 200

/** How far a review round is; its size stays as it began. Null for other sessions. */
export function reviewTaskSnapshotForSession(session: StudySession | null, fallback?: TodayTaskMetrics): ReviewTaskSnapshot | null {
  if (session?.mode !== 'review') return null
  if (!session.reviewTaskTarget) {
    // Saved before rounds had a size.
    const { reviewTarget, reviewCompletedCount } = fallback ?? todayTaskMetrics()
    const items = taskItemsOf(session).length
    const live = reviewTarget || items
    session.reviewTaskTarget = items > 0 && items < OLDER_LIMIT ? Math.min(live, items) : Math.max(live, items)
    session.reviewTaskCompletedCount = reviewCompletedCount
    session.reviewTaskCompletedIds = [...new Set(session.reviewTaskCompletedIds)]
    saveState()
  }
  const total = session.reviewTaskTarget
  const completed = Math.min(total, Math.max(0, session.reviewTaskCompletedCount ?? 0))
  return { completed, total, completedIds: (session.reviewTaskCompletedIds ??= []) }
}

/** Counts an answer in a review round: each item once, when it is no longer due. */
export function recordReviewTaskAnswer(session: StudySession, item: StudyQueueItem, progress: ProgressEntry) {
  const round = reviewTaskSnapshotForSession(session)
  const identity = studyItemCacheKey(item)
  if (!round || round.completedIds.includes(identity) || isDue(progress, processedStudyDay())) return
  round.completedIds.push(identity)
  session.reviewTaskCompletedCount = Math.min(round.total, round.completed + 1)
}
