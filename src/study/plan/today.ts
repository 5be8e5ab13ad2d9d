import { saveStudyPreferenceChanges } from '../../core/settings.ts'
import { type DailyActivityRecord, state } from '../../core/state.ts'
import { persistNativeDailyActivity, progressIsWhole } from '../../core/store/persist.ts'
import { saveState, scheduleCloudSync } from '../../core/store/save.ts'
import { day0Passed } from '../../engine/progress.ts'
import { clockAfter, studyDaySpan } from '../../engine/study-day.ts'
import type { ItemIdentityKey, StudyDay } from '../../engine/types.ts'
import { currentBookCompletionMetrics } from '../../learning/counts.ts'
import { hasActiveUserWordbookStudy, WORDS } from '../../learning/current-book.ts'
import { dailyRecord } from '../../learning/daily-record.ts'
import { allDueProgressEntries, type DueRecord } from '../../learning/lists.ts'
import { isProgressManuallyMastered } from '../../learning/mastery.ts'
import { type ProgressIdentity, progressFor } from '../../learning/progress.ts'
import { countingOnce, progressRecords } from '../../learning/roster.ts'
import { currentStudyDay, processedStudyDay } from '../../learning/study-day.ts'
import { todayNewWords } from './allocation.ts'

const DEFAULT_TARGET = 30
const MAX_TARGET = 1000

export const studiesPhrases = () => !hasActiveUserWordbookStudy() && state.library.contentType === 'phrase'

// New items

/** An item as the day's record lists it: user entries stand among the words, with their type. */
const listedId = ({ type, id, cacheKey }: ProgressIdentity) => (type === 'unmatched' ? cacheKey : id)

/** How many items were first studied on a day, of the kind that is studied now. */
export function progressNewCountForStudyDay(day: StudyDay = currentStudyDay()): number {
  const [start, end] = studyDaySpan(day)
  const words = new Set<string>()
  const phrases = new Set<string>()
  for (const row of progressRecords()) {
    if (row.started >= start && row.started < end) (row.identity.type === 'phrase' ? phrases : words).add(listedId(row.identity))
  }
  // The counters follow the progress once everything that other devices did is here. Before that they could only lose.
  if (day === currentStudyDay() && progressIsWhole()) {
    const record = dailyRecord(day)
    record.newWordIds = [...words]
    record.newPhraseIds = [...phrases]
    record.newLearned = words.size
    record.newPhrases = phrases.size
  }
  if (hasActiveUserWordbookStudy()) return words.size + phrases.size
  return studiesPhrases() ? phrases.size : [...words].filter(id => !id.startsWith('unmatched:')).length
}

/** The day's new items as its record counts them; other devices add to it. */
export function dailyNewCount(record: DailyActivityRecord = dailyRecord(), counted?: number): number {
  if (counted === undefined && progressIsWhole()) progressNewCountForStudyDay()
  if (hasActiveUserWordbookStudy()) return record.newLearned + record.newPhrases
  return studiesPhrases() ? record.newPhrases : record.newLearned
}

/** The larger of what the progress and the record know. */
export function startedToday(day: StudyDay = currentStudyDay()): number {
  const counted = progressNewCountForStudyDay(day)
  return Math.max(counted, dailyNewCount(dailyRecord(), counted))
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
    if (isProgressManuallyMastered(identity)) {
      // The mark has changed the entry, and is no review itself.
      const last = progress.actualReviewedAt ?? 0
      if (last < start || last >= end) continue
    } else {
      const reviewed = progress.actualReviewedAt || progress.reviewStage > 0 || progress.relearningStep > 0
      if (!reviewed && (!day0Passed(progress) || due >= end)) continue
    }
    activity.cacheKeys.add(identity.cacheKey)
    if (identity.type === 'phrase') activity.phraseIds.add(identity.id)
    else activity.wordIds.add(listedId(identity))
  }
  activity.total = activity.wordIds.size + activity.phraseIds.size
  return activity
}

/** Writes a day's reviews into its record. An old day that the progress no longer tells of keeps its counts. */
export function reconcileDailyReviewFromProgress(day: StudyDay = currentStudyDay(), record: DailyActivityRecord = dailyRecord(day)) {
  const activity = reviewedProgressActivityForStudyDay(day)
  if (activity.total > 0 || day === currentStudyDay()) {
    record.reviewWordIds = [...activity.wordIds]
    record.reviewPhraseIds = [...activity.phraseIds]
    record.reviewActions = activity.wordIds.size
    record.phraseReviewActions = activity.phraseIds.size
  }
  return activity
}

/** An old day that the progress no longer tells of has its record. */
const reviewCount = ({ total }: ReviewActivity, record: DailyActivityRecord, day: StudyDay) =>
  total > 0 || day === currentStudyDay() ? total : record.reviewActions + record.phraseReviewActions

export const dailyReviewCount = (record: DailyActivityRecord = dailyRecord(), day: StudyDay = currentStudyDay()): number =>
  reviewCount(reviewedProgressActivityForStudyDay(day), record, day)

// The target

/** Today's new items: as planned, and never fewer than were learnt already. */
export function todayTarget(started: number = startedToday()): number {
  return Math.max(state.dailyPlans[currentStudyDay()] || state.settings.dailyNew || DEFAULT_TARGET, started)
}

const targetFrom = (value: unknown) => Math.min(MAX_TARGET, Math.max(1, Number(value) || DEFAULT_TARGET))

/** Plans today, as typed. */
export function setTodayTarget(value: unknown) {
  planToday(targetFrom(value))
  saveState()
  scheduleCloudSync()
}

/** Sets what every day begins with, and today. */
export function setGlobalDailyTarget(value: unknown) {
  state.settings.dailyNew = targetFrom(value)
  planToday(state.settings.dailyNew)
  saveStudyPreferenceChanges()
}

function planToday(target: number) {
  const day = currentStudyDay()
  state.dailyPlans[day] = target
  const record = dailyRecord(day)
  record.plannedAt = clockAfter(record.plannedAt ?? 0)
  touchDailyRecord(day)
}

/** The day's record has changed: it is stored, and sent with the next sync. */
export function touchDailyRecord(day: StudyDay) {
  const record = dailyRecord(day)
  record.updatedAt = clockAfter(record.updatedAt)
  state.pendingSync.daily[day] = record.updatedAt
  persistNativeDailyActivity(day)
}

// Today's task

export interface TodayTaskMetrics {
  daily: DailyActivityRecord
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
  due?: readonly DueRecord[]
  book?: { complete: boolean }
}

export function todayTaskMetrics({ due: dueEntries, book }: TaskOptions = {}): TodayTaskMetrics {
  return countingOnce(() => {
    const day = processedStudyDay()
    const daily = dailyRecord()
    const entries = dueEntries ?? allDueProgressEntries(day)
    const due = entries.length

    const started = startedToday(day)
    const target = todayTarget(started)
    const pendingNewQueue = WORDS.length > 0 ? todayNewWords(started).length : 0
    const newCount = Math.min(target, started + finishedCarryOver(daily, day).length)

    const activity = reviewedProgressActivityForStudyDay(day)
    const reviewedCount = reviewCount(activity, daily, day)
    const reviewedKeys = activity.total > 0 ? activity.cacheKeys : reviewedKeysOf(daily)
    const [start, end] = studyDaySpan(day)
    const again = entries.filter(({ identity, progress: { lastAttemptAt } }) => {
      return reviewedKeys.has(identity.cacheKey) || (lastAttemptAt && lastAttemptAt >= start && lastAttemptAt < end)
    }).length
    // A failed review was done once and is due again: one item.
    const reviewTarget = reviewedCount + due - Math.min(reviewedCount, again)
    const reviewCompletedCount = Math.max(0, reviewTarget - due)
    const dueToday = entries.filter(({ dueStudyDay }) => dueStudyDay === day).length

    const { complete: bookComplete } = book ?? currentBookCompletionMetrics()
    const requiredNew = bookComplete ? newCount : target
    const total = requiredNew + reviewTarget
    const complete = newCount >= requiredNew && due === 0 && (bookComplete || pendingNewQueue === 0)
    const share = total > 0 ? (Math.min(requiredNew, newCount) + reviewCompletedCount) / total : 0
    return {
      daily,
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

/** Items of today's allocation that were begun on an earlier day and finished today: they count as new, not as reviewed. */
function finishedCarryOver(daily: DailyActivityRecord, day: StudyDay): ItemIdentityKey[] {
  if (WORDS.length === 0) return []
  const [start, end] = studyDaySpan(day)
  const phrases = studiesPhrases()
  const listed = new Set(phrases ? [...daily.reviewPhraseIds, ...daily.newPhraseIds] : [...daily.reviewWordIds, ...daily.newWordIds])
  const allocated = (phrases ? daily.newQueuePhraseIds : daily.newQueueWordIds) ?? []
  const keys = new Set(allocated.filter(Boolean).map(id => (id.includes(':') ? id : `${phrases ? 'phrase' : 'word'}:${id}`)))
  return [...keys].filter(key => {
    const at = key.indexOf(':')
    const id = key.slice(at + 1)
    if (listed.has(key) || listed.has(id)) return false
    const progress = progressFor({ contentType: key.slice(0, at), contentId: id })
    if (!progress?.firstStudied || progress.firstStudied >= start || !day0Passed(progress)) return false
    const last = Math.max(progress.lastAttemptAt ?? 0, progress.lastReviewed ?? 0)
    return last >= start && last < end
  })
}

/** How long the rest of today's task takes. */
export function remainingEstimate({ remainingNew, due, complete }: Pick<TodayTaskMetrics, 'remainingNew' | 'due' | 'complete'>): string {
  // Items that were only begun count as learnt; they still take a moment.
  return complete ? '已完成' : `预计还需 ${Math.max(1, Math.ceil((30 * remainingNew + 8 * due) / 60))} 分钟`
}
