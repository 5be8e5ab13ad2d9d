import { markUnsent } from '../../core/outbox.ts'
import { saveStudyPreferenceChanges } from '../../core/settings/settings.ts'
import { SETTINGS } from '../../core/settings/table.ts'
import { state } from '../../core/state.ts'
import { progressIsWhole, storeDays } from '../../core/store/persist.ts'
import { saveState } from '../../core/store/save.ts'
import { change } from '../../engine/change.ts'
import type { DailyActivityRecord } from '../../engine/daily-sync.ts'
import { taskPercent } from '../../engine/day-work.ts'
import { clockAfter, studyDaySpan } from '../../engine/study-day.ts'
import type { StudyDay } from '../../engine/types.ts'
import { activeUserWordbookAssignment } from '../../learning/assignment.ts'
import { currentBookCompletionMetrics } from '../../learning/counts.ts'
import { currentBookCode, hasActiveUserWordbookStudy, libraryStatus, WORDS } from '../../learning/current-book.ts'
import { dailyRecord, readDailyRecord } from '../../learning/daily-record.ts'
import { dayItems } from '../../learning/day-items.ts'
import { allDueProgressEntries } from '../../learning/lists.ts'
import { entryAt, type ProgressEntryRecord } from '../../learning/progress.ts'
import { bookRecords, type ProgressRow } from '../../learning/roster.ts'
import { currentStudyDay, processedStudyDay } from '../../learning/study-day.ts'
import { countersOf, listedId } from '../answer-result.ts'
import { activeLearningTask } from '../learning-task.ts'
import { todayNewWords, todaysChoice } from './allocation.ts'

const MAX_TARGET = 1000

export const studiesPhrases = () => !hasActiveUserWordbookStudy() && state.library.contentType === 'phrase'

// What was done

/** The new items that were begun on the day or finished on it, in the order in which they were begun: of the book in study, or of others. */
export function newToday(day: StudyDay = currentStudyDay(), rows = bookRecords().rows): readonly ProgressEntryRecord[] {
  const { begun, finished } = dayItems(day, rows)
  return [...begun, ...finished].sort((a, b) => (a.progress.firstStudied ?? 0) - (b.progress.firstStudied ?? 0))
}

/** How many items were reviewed on a day, in whatever book. One that was only tried is still to do. */
export function reviewedToday(day: StudyDay = currentStudyDay()): number {
  const { reviewed } = dayItems(day)
  const record = readDailyRecord(day)
  const inAll = ({ reviewActions = 0, phraseReviewActions = 0 }: Partial<DailyActivityRecord> = {}) => reviewActions + phraseReviewActions
  return progressIsWhole() ? reviewed.length + inAll(record.gone) : Math.max(reviewed.length, inAll(record))
}

/** The items that a day's record lists, as the progress tells of them. */
function toldItems(day: StudyDay) {
  const { begun, finished, reviewed } = dayItems(day)
  const told = { learned: [...begun, ...finished], reviewed }
  return (['learned', 'reviewed'] as const).flatMap(work =>
    (['word', 'phrase'] as const).map(type => {
      const [list, count] = countersOf(type)[work]
      const ids = told[work].flatMap(({ identity }) => (countersOf(identity.contentType)[work][0] === list ? listedId(identity) : []))
      return { list, count, ids }
    }),
  )
}

/** The official items that entries of word books, as days list these, have become. */
const madeOfficial = (ids: readonly string[]) =>
  new Set(ids.map(id => entryAt(id)).flatMap(entry => entry?.mergedToWordId ?? entry?.mergedToPhraseId ?? []))

/**
 * Makes a day's record say what the progress tells of all books. For events: an answer counts itself afterwards. An earlier day keeps what
 * the progress no longer tells of, and so does every day while other devices' answers can be missing.
 */
export function reconcileDailyRecord(day: StudyDay = currentStudyDay(), record: DailyActivityRecord = dailyRecord(day)) {
  const isTold = day === currentStudyDay() && progressIsWhole()
  const told = toldItems(day).map(({ list, count, ids }) => ({ list, count, ids: isTold ? ids : [...new Set([...record[list], ...ids])] }))
  const twice = madeOfficial(told.flatMap(({ ids }) => ids))
  for (const { list, count, ids } of told) {
    record[list] = ids.filter(id => !twice.has(id))
    const found = record[list].length + (record.gone?.[count] ?? 0)
    record[count] = isTold ? found : Math.max(record[count], found)
  }
}

/** What the record counts beyond all progress was learned as well, from a word book that has been deleted since: it stays counted. */
export function keepGoneItems(day: StudyDay, record: DailyActivityRecord) {
  record.gone = Object.fromEntries(toldItems(day).map(({ count, ids }) => [count, Math.max(0, record[count] - ids.length)]))
}

/** The present day's record, as it is once all that is known here has been counted. For those who only read it. */
export function todaysRecord(): Readonly<DailyActivityRecord> {
  const record = { ...readDailyRecord() }
  reconcileDailyRecord(currentStudyDay(), record)
  return record
}

/** How many new items today has had in all books. */
export function newInAllBooks(): number {
  const { newLearned, newPhrases } = todaysRecord()
  return newLearned + newPhrases
}

// The target

/** What a teacher asks for in the book in study. */
const setByTeacher = (day = currentStudyDay()) => (activeUserWordbookAssignment(day) ?? activeLearningTask(day))?.daily_new_words

/** How many new items of the book in study a day asks for: never less than a teacher does, else as the learner has planned, for this book or for all. */
export function plannedTarget(day: StudyDay = currentStudyDay()): number {
  const planned = readDailyRecord(day).plannedFor === currentBookCode() ? state.dailyPlans[day] : 0
  const set = setByTeacher(day)
  return set ? Math.max(set, planned) : planned || state.settings.dailyNew
}

/** Before the present day is told to the backend: reports hold what was learnt against what the book in study asks, and others have brought. */
export function noteAsked(record: DailyActivityRecord) {
  // While another book is on its way, the words are still those of the last one.
  if (libraryStatus !== 'ready' || WORDS.length === 0) return
  const today = newToday()
  record.asked = record.newLearned + record.newPhrases - today.length + todaysChoice(today).length
}

/** After what a teacher has given was read anew: another number than the backend was told today goes there without waiting for an answer. */
export function tellAsked() {
  const record = { ...todaysRecord() }
  const { asked: told } = record
  if (told === undefined || !setByTeacher()) return
  noteAsked(record)
  if (record.asked !== told) touchDailyRecord(currentStudyDay())
}

/** How many new items today has room for: as planned, and never fewer than were learnt already. */
export const todayTarget = (): number => Math.max(plannedTarget(), newToday().length)

const targetFrom = (value: unknown, least = 1) => Math.min(MAX_TARGET, Math.max(least, Number(value) || SETTINGS.dailyNew.default))

/** Plans today in the book in study, as typed; never less than a teacher asks for. */
export function setTodayTarget(value: unknown) {
  planDay(targetFrom(value, setByTeacher()), currentBookCode())
  saveState()
}

/** Sets what every day begins with, and today unless a teacher's task does. */
export function setGlobalDailyTarget(value: unknown) {
  const target = targetFrom(value)
  if (!setByTeacher()) planDay(target)
  saveStudyPreferenceChanges({ dailyNew: target })
}

/** Sets how much is new today, here and on the learner's other devices: in one book, or else as the settings say. */
export function planDay(target: number, plannedFor?: string) {
  const day = currentStudyDay()
  state.dailyPlans[day] = target
  const record = dailyRecord(day)
  change(record, { plannedAt: clockAfter(record.plannedAt ?? 0), plannedTarget: target, plannedFor })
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

/** All that is told of new items counts those of the book in study. */
export interface TodayTaskMetrics {
  /** How many the day has: as planned, or what is left of the book. */
  target: number
  due: number
  /** Begun or finished today. */
  newCount: number
  /** The same in all books. */
  newInAll: number
  dueToday: number
  overdue: number
  newLabel: '新词' | '新词组'
  /** Reviewed and still due items, each once. */
  reviewTarget: number
  reviewCompletedCount: number
  /** Still to be begun. */
  remainingNew: number
  percent: number
  complete: boolean
  /** Every item of the book has its first day behind it. */
  bookComplete: boolean
  /** Still to be finished. */
  pendingNewQueue: number
}

interface TaskOptions {
  due?: readonly ProgressRow[]
  book?: { complete: boolean }
}

export function todayTaskMetrics({ due: dueEntries, book }: TaskOptions = {}): TodayTaskMetrics {
  const day = processedStudyDay()
  const entries = dueEntries ?? allDueProgressEntries(day)
  const due = entries.length

  const today = newToday(day)
  const choice = todaysChoice(today)
  const [newCount, target] = [today.length, choice.length]
  const pendingNewQueue = todayNewWords(choice).length
  const reviewCompletedCount = reviewedToday(day)
  // A failed review is still due: one item.
  const reviewTarget = reviewCompletedCount + due
  const [start] = studyDaySpan(day)
  const dueToday = entries.filter(entry => entry.due >= start).length

  const { complete: bookComplete } = book ?? currentBookCompletionMetrics()
  const complete = pendingNewQueue === 0 && due === 0
  return {
    target,
    due,
    newCount,
    newInAll: newInAllBooks(),
    dueToday,
    overdue: due - dueToday,
    newLabel: studiesPhrases() ? '新词组' : '新词',
    reviewTarget,
    reviewCompletedCount,
    remainingNew: target - newCount,
    percent: taskPercent({ learnt: newCount, target, reviewed: reviewCompletedCount, due }, complete),
    complete,
    bookComplete,
    pendingNewQueue,
  }
}

/** How many items today's task still has: a new one is left until its first day is done. */
export const leftToday = ({ pendingNewQueue, due }: TodayTaskMetrics) => pendingNewQueue + due

/** How long the rest of today's task takes. */
export function remainingEstimate({ remainingNew, due, complete }: Pick<TodayTaskMetrics, 'remainingNew' | 'due' | 'complete'>): string {
  // Items that were only begun count as learnt; they still take a moment.
  return complete ? '已完成' : `预计还需 ${Math.max(1, Math.ceil((30 * remainingNew + 8 * due) / 60))} 分钟`
}
