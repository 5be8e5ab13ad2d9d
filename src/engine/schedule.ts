import { day0Passed, normalizeProgress } from './progress.ts'
import { addStudyDays, studyDayOf, studyDaySpan, studyDayStart } from './study-day.ts'
import type { ItemIdentityKey, ProgressEntry, StudyDay } from './types.ts'

/** What a study day asks: the reviews that are due, and its new items. */

// Reviews

/** The first review comes on the day after the first day, whatever its time says. */
const awaitsFirstReview = (progress: ProgressEntry) =>
  Boolean(progress.firstStudied) && day0Passed(progress) && progress.reviewStage === 0 && !progress.actualReviewedAt

/** The moment from which a normalised entry is due; 0 when it never is. */
function dueSince(progress: ProgressEntry): number {
  const scheduled = progress.nextDue ?? 0
  return awaitsFirstReview(progress) ? Math.max(scheduled, studyDayStart(addStudyDays(progress.firstStudied, 1))) : scheduled
}

/** The test whether a normalised entry is due on a study day. For whole lists: it works out the day once. */
export function dueOn(day: StudyDay): (progress: ProgressEntry) => boolean {
  const [start, end] = studyDaySpan(day)
  return progress => {
    if (progress.firstStudied && progress.firstStudied >= start) return false
    return progress.nextDue ? progress.nextDue < end : awaitsFirstReview(progress)
  }
}

/** Whether an entry is due on a study day, or on that of a moment. */
export function isDue(progress: Partial<ProgressEntry> | null | undefined, asOf: StudyDay | number = Date.now()): boolean {
  return dueOn(studyDayOf(asOf))(normalizeProgress(progress, typeof asOf === 'number' ? asOf : Date.now(), false))
}

/** When an item was last learnt or reviewed. */
export const reviewActivityAt = ({ actualReviewedAt, lastReviewed, firstStudied }: ProgressEntry) =>
  Math.max(actualReviewedAt ?? 0, lastReviewed ?? 0, firstStudied ?? 0)

/** By this the review-history window takes or leaves an item. Its interval may be longer than the window, so the day when it fell due counts, too. */
export const reviewWindowAt = (progress: ProgressEntry) => Math.max(reviewActivityAt(progress), dueSince(progress))

export interface ScheduleRow {
  progress: ProgressEntry
  /** First studied; 0 when never. */
  started: number
  /** As `dueSince` tells. */
  due: number
}

export const scheduleRow = (progress: ProgressEntry): ScheduleRow => ({
  progress,
  started: progress.firstStudied ?? 0,
  due: dueSince(progress),
})

/** The test whether a row's item is due on a study day. */
export function rowDueOn(day: StudyDay): (row: ScheduleRow) => boolean {
  const [start, end] = studyDaySpan(day)
  return ({ started, due }) => started > 0 && started < start && due > 0 && due < end
}

/** What is due on a study day, earliest first. */
export function dueRows<Row extends ScheduleRow>(rows: readonly Row[], day: StudyDay): Row[] {
  return rows.filter(rowDueOn(day)).sort((a, b) => a.due - b.due || (a.progress.nextDue ?? 0) - (b.progress.nextDue ?? 0))
}

// New items

/** The test whether a time lies in a study day. */
export function within(day: StudyDay): (time: number | null | undefined) => boolean {
  const [start, end] = studyDaySpan(day)
  return time => Boolean(time) && time! >= start && time! < end
}

interface NewItems {
  /** How many items the day has room for. */
  target: number
  /** The book's items that the day has begun or finished, however many. */
  counted: ReadonlySet<ItemIdentityKey>
  /** What was chosen for the day before, in order. */
  chosen?: readonly ItemIdentityKey[]
  /** The book's items that earlier days left unfinished, in the order in which they were begun. */
  leftOver: readonly ItemIdentityKey[]
  /** The book's items that nobody has studied, in its order. Read no further than there is room. */
  unseen: Iterable<ItemIdentityKey>
  /** Whether the book has the item to teach, and nobody has studied it. */
  isUnseen(identity: ItemIdentityKey): boolean
}

/**
 * A day's new items of a book: those that the day has begun or finished, and as many more as there is room for. They are chosen once and
 * then kept, so that the day's work never grows: not by another device's record, an older one, or what earlier days left over.
 */
export function newItemsForStudyDay(options: NewItems): ItemIdentityKey[] {
  const { target, counted, chosen: stored = [], leftOver, unseen, isUnseen } = options
  // Whatever the day doesn't count yet shares the places that are left; what was begun comes first.
  const places = Math.max(0, target - counted.size)
  const first = new Set([...counted, ...leftOver.slice(0, places)])
  let room = places - leftOver.length

  const chosen = new Set<ItemIdentityKey>()
  function offer(identity: ItemIdentityKey) {
    if (chosen.has(identity)) return
    if (!first.has(identity)) {
      if (room <= 0 || !isUnseen(identity)) return
      room -= 1
    }
    chosen.add(identity)
  }
  stored.forEach(offer)
  first.forEach(offer)
  if (room > 0) {
    for (const identity of unseen) {
      offer(identity)
      if (room <= 0) break
    }
  }
  return [...chosen]
}
