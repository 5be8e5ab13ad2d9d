import { markUnsent } from '../../core/outbox.ts'
import { SETTINGS } from '../../core/settings/table.ts'
import { saveStudyPreferenceChanges } from '../../core/settings.ts'
import { type DailyActivityRecord, state } from '../../core/state.ts'
import { progressIsWhole, storeDays } from '../../core/store/persist.ts'
import { saveState } from '../../core/store/save.ts'
import { studyItemCacheKey } from '../../engine/items.ts'
import { day0Passed } from '../../engine/progress.ts'
import { within } from '../../engine/schedule.ts'
import { clockAfter, studyDaySpan } from '../../engine/study-day.ts'
import type { ItemIdentityKey, StudyDay } from '../../engine/types.ts'
import { activeUserWordbookAssignment } from '../../learning/assignment.ts'
import { currentBookCompletionMetrics } from '../../learning/counts.ts'
import { hasActiveUserWordbookStudy, WORDS } from '../../learning/current-book.ts'
import { dailyRecord, readDailyRecord } from '../../learning/daily-record.ts'
import { allDueProgressEntries } from '../../learning/lists.ts'
import { isManualMastered } from '../../learning/mastery.ts'
import { type ProgressIdentity, progressFor } from '../../learning/progress.ts'
import { countingOnce, type ProgressRow, progressRecords } from '../../learning/roster.ts'
import { currentStudyDay, processedStudyDay } from '../../learning/study-day.ts'
import { activeLearningTask } from '../learning-task.ts'
import { finishedCarryOver, todayNewWords } from './allocation.ts'

const MAX_TARGET = 1000

export const studiesPhrases = () => !hasActiveUserWordbookStudy() && state.library.contentType === 'phrase'

// New items

/** An item as the day's record lists it: user entries stand among the words, with their type. */
const listedId = ({ contentType, contentId, cacheKey }: ProgressIdentity) => (contentType === 'unmatched' ? cacheKey : contentId)

/** The items first studied on a day, as its record lists them. */
function firstStudiedOn(day: StudyDay): { words: Set<string>; phrases: Set<string> } {
  const isThen = within(day)
  const words = new Set<string>()
  const phrases = new Set<string>()
  for (const { started, identity } of progressRecords()) {
    if (isThen(started)) (identity.contentType === 'phrase' ? phrases : words).add(listedId(identity))
  }
  return { words, phrases }
}

/** How many new items a day has had, of the kind that is studied now. */
export function startedToday(day: StudyDay = currentStudyDay()): number {
  // A teacher's task counts its own book alone.
  if (activeUserWordbookAssignment(day)) {
    const isThen = within(day)
    return new Set(WORDS.filter(item => isThen(progressFor(item)?.firstStudied ?? 0)).map(studyItemCacheKey)).size
  }
  const ofKind = (words: number, phrases: number) => (hasActiveUserWordbookStudy() ? words + phrases : studiesPhrases() ? phrases : words)
  const { words, phrases } = firstStudiedOn(day)
  const counted = ofKind(words.size, phrases.size)
  // Until everything that other devices did is here, the day's record can know of more.
  if (progressIsWhole()) return counted
  const { newLearned, newPhrases } = readDailyRecord(day)
  return Math.max(counted, ofKind(newLearned, newPhrases))
}

// Reviews

export interface ReviewActivity {
  cacheKeys: Set<ItemIdentityKey>
  /** As the day's record lists them. */
  wordIds: Set<string>
  phraseIds: Set<string>
  total: number
}

/** The items reviewed on a day. What belongs to an item's first day is no review, also when it is made up for later. */
export function reviewedProgressActivityForStudyDay(day: StudyDay = currentStudyDay()): ReviewActivity {
  const [start, end] = studyDaySpan(day)
  const activity: ReviewActivity = { cacheKeys: new Set(), wordIds: new Set(), phraseIds: new Set(), total: 0 }
  for (const row of progressRecords()) {
    if (row.worked < start || row.worked >= end) continue
    const { progress, identity, started, due } = row
    if (started === 0 || (started >= start && started < end)) continue
    if (isManualMastered(identity)) {
      // The mark has changed the entry, and is no review itself.
      const last = progress.actualReviewedAt ?? 0
      if (last < start || last >= end) continue
    } else {
      const reviewed = progress.actualReviewedAt || progress.reviewStage > 0 || progress.relearningStep > 0
      if (!reviewed && (!day0Passed(progress) || due >= end)) continue
    }
    activity.cacheKeys.add(identity.cacheKey)
    if (identity.contentType === 'phrase') activity.phraseIds.add(identity.contentId)
    else activity.wordIds.add(listedId(identity))
  }
  activity.total = activity.wordIds.size + activity.phraseIds.size
  return activity
}

/**
 * Makes a day's record say what the progress tells. For events: an answer counts itself afterwards. An old day that the progress no
 * longer tells of keeps its counts, and so do the new items of a day while other devices' answers can be missing.
 */
export function reconcileDailyRecord(day: StudyDay = currentStudyDay(), record: DailyActivityRecord = dailyRecord(day)) {
  const today = day === currentStudyDay()
  const { total, wordIds, phraseIds } = reviewedProgressActivityForStudyDay(day)
  if (total > 0 || today) {
    record.reviewWordIds = [...wordIds]
    record.reviewPhraseIds = [...phraseIds]
    record.reviewActions = wordIds.size
    record.phraseReviewActions = phraseIds.size
  }
  if (!today || !progressIsWhole()) return
  const { words, phrases } = firstStudiedOn(day)
  record.newWordIds = [...words]
  record.newPhraseIds = [...phrases]
  record.newLearned = words.size
  record.newPhrases = phrases.size
}

/** An old day that the progress no longer tells of has its record. */
function reviewCount({ total }: ReviewActivity, day: StudyDay): number {
  if (total > 0 || day === currentStudyDay()) return total
  const { reviewActions, phraseReviewActions } = readDailyRecord(day)
  return reviewActions + phraseReviewActions
}

export const dailyReviewCount = (day: StudyDay = currentStudyDay()): number => reviewCount(reviewedProgressActivityForStudyDay(day), day)

// The target

/** How many new items a day asks for: as the teacher has set, and as the learner has planned beyond that. */
export function plannedTarget(day: StudyDay = currentStudyDay()): number {
  const plan = state.dailyPlans[day]
  const assignment = activeUserWordbookAssignment(day)
  if (!assignment) {
    const task = activeLearningTask(day)
    return task ? Math.max(task.daily_new_words, plan || 0) : plan || state.settings.dailyNew
  }
  const { daily_new_words, localTargetDay, localTarget = 0 } = assignment
  return Math.max(daily_new_words, localTargetDay === day ? localTarget : 0)
}

/** Today's new items: as planned, and never fewer than were learnt already. */
export const todayTarget = (started: number = startedToday()): number => Math.max(plannedTarget(), started)

const targetFrom = (value: unknown, least = 1) => Math.min(MAX_TARGET, Math.max(least, Number(value) || SETTINGS.dailyNew.default))

/** What a teacher has set for today. */
const setForToday = () => activeUserWordbookAssignment() ?? activeLearningTask()

/** Plans today, as typed; never less than a teacher asks for. */
export function setTodayTarget(value: unknown) {
  const assignment = activeUserWordbookAssignment()
  const target = targetFrom(value, setForToday()?.daily_new_words)
  // More of the teacher's book says nothing about the learner's own ones.
  if (assignment) Object.assign(assignment, { localTargetDay: currentStudyDay(), localTarget: target })
  else planDay(target)
  saveState()
}

/** Sets what every day begins with, and today unless a teacher's task does. */
export function setGlobalDailyTarget(value: unknown) {
  const target = targetFrom(value)
  if (!setForToday()) planDay(target)
  saveStudyPreferenceChanges({ dailyNew: target })
}

/** Sets how much is new today, here and on the learner's other devices. */
export function planDay(target: number) {
  const day = currentStudyDay()
  state.dailyPlans[day] = target
  const record = dailyRecord(day)
  Object.assign(record, { plannedAt: clockAfter(record.plannedAt ?? 0), plannedTarget: target })
  touchDailyRecord(day)
}

/** The day's record has changed: it is stored, and sent with the next sync. */
export function touchDailyRecord(day: StudyDay) {
  const record = dailyRecord(day)
  record.updatedAt = clockAfter(record.updatedAt)
  markUnsent('daily', day, record.updatedAt)
  storeDays(day)
}

// Today's task

export interface TodayTaskMetrics {
  target: number
  due: number
  /** New items learnt, at most `target`. */
  newCount: number
  reviewedCount: number
  dueToday: number
  overdue: number
  newLabel: '新词' | '新词组'
  /** Reviewed and still due items, each once. */
  reviewTarget: number
  reviewCompletedCount: number
  remainingNew: number
  percent: number
  complete: boolean
  /** Every item of the book has its first day behind it. */
  bookComplete: boolean
  /** Today's new items that are not finished. */
  pendingNewQueue: number
}

interface TaskOptions {
  due?: readonly ProgressRow[]
  book?: { complete: boolean }
}

export function todayTaskMetrics({ due: dueEntries, book }: TaskOptions = {}): TodayTaskMetrics {
  return countingOnce(() => {
    const day = processedStudyDay()
    const entries = dueEntries ?? allDueProgressEntries(day)
    const due = entries.length

    const started = startedToday(day)
    const target = todayTarget(started)
    const pendingNewQueue = WORDS.length > 0 ? todayNewWords(started).length : 0
    const newCount = Math.min(target, started + finishedCarryOver().size)

    const activity = reviewedProgressActivityForStudyDay(day)
    const reviewedCount = reviewCount(activity, day)
    const reviewedKeys = activity.total > 0 ? activity.cacheKeys : reviewedKeysOf(readDailyRecord())
    const [start, end] = studyDaySpan(day)
    const again = entries.filter(({ identity, progress: { lastAttemptAt } }) => {
      return reviewedKeys.has(identity.cacheKey) || (lastAttemptAt && lastAttemptAt >= start && lastAttemptAt < end)
    }).length
    // A failed review was done once and is due again: one item.
    const reviewTarget = reviewedCount + due - Math.min(reviewedCount, again)
    const reviewCompletedCount = Math.max(0, reviewTarget - due)
    const dueToday = entries.filter(({ dueDay }) => dueDay === day).length

    const { complete: bookComplete } = book ?? currentBookCompletionMetrics()
    const requiredNew = bookComplete ? newCount : target
    const total = requiredNew + reviewTarget
    const complete = newCount >= requiredNew && due === 0 && (bookComplete || pendingNewQueue === 0)
    const share = total > 0 ? (Math.min(requiredNew, newCount) + reviewCompletedCount) / total : 0
    return {
      target,
      due,
      newCount,
      reviewedCount,
      dueToday,
      overdue: due - dueToday,
      newLabel: state.library.contentType === 'phrase' ? '新词组' : '新词',
      reviewTarget,
      reviewCompletedCount,
      remainingNew: bookComplete ? 0 : target - newCount,
      percent: complete ? 100 : Math.min(99, Math.round(share * 100)),
      complete,
      bookComplete,
      pendingNewQueue,
    }
  })
}

const reviewedKeysOf = ({ reviewWordIds, reviewPhraseIds }: DailyActivityRecord): Set<ItemIdentityKey> =>
  new Set([...reviewWordIds.map(id => (id.startsWith('unmatched:') ? id : `word:${id}`)), ...reviewPhraseIds.map(id => `phrase:${id}`)])

/** How long the rest of today's task takes. */
export function remainingEstimate({ remainingNew, due, complete }: Pick<TodayTaskMetrics, 'remainingNew' | 'due' | 'complete'>): string {
  // Items that were only begun count as learnt; they still take a moment.
  return complete ? '已完成' : `预计还需 ${Math.max(1, Math.ceil((30 * remainingNew + 8 * due) / 60))} 分钟`
}
