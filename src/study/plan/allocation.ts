import { storeDays } from '../../core/store/persist.ts'
import { itemOfKey, studyItemCacheKey } from '../../engine/items.ts'
import { newItemsForStudyDay } from '../../engine/schedule.ts'
import type { ItemIdentityKey, StudyItem } from '../../engine/types.ts'
import { hasCompletedInitialLearning } from '../../learning/counts.ts'
import { currentBookCode, WORD_ID_MAP, WORDS } from '../../learning/current-book.ts'
import { dailyRecord, readDailyRecord } from '../../learning/daily-record.ts'
import { progressFor } from '../../learning/progress.ts'
import { bookRecords, currentRecords } from '../../learning/roster.ts'
import { currentStudyDay } from '../../learning/study-day.ts'
import { newToday, plannedTarget } from './today.ts'

/** The item, if the book in study has it still to teach. */
function toLearn(identity: ItemIdentityKey): StudyItem | null {
  const { contentType, contentId } = itemOfKey(identity)
  const item = WORD_ID_MAP.get(contentId)
  return item?.contentType === contentType && !hasCompletedInitialLearning(item) ? item : null
}

function* unseen() {
  const { studied } = bookRecords()
  for (const item of WORDS) if (!studied.has(item.contentId)) yield studyItemCacheKey(item)
}

/**
 * All that today has of the book in study as new: what has been begun or finished, and what is still to come. It is the choice of the day's
 * record, with what has happened since. `today`: what was learnt of it, when that is counted already.
 */
export function todaysChoice(today = newToday()): ItemIdentityKey[] {
  if (WORDS.length === 0) return []
  const counted = new Set(today.map(({ identity }) => identity.cacheKey))
  const leftOver = currentRecords(currentStudyDay())
    .filter(({ started, passed, identity }) => started > 0 && !passed && !counted.has(identity.cacheKey))
    .sort((a, b) => a.started - b.started)
    .map(({ identity }) => identity.cacheKey)
  return newItemsForStudyDay({
    target: plannedTarget(),
    counted,
    chosen: readDailyRecord().chosen?.[currentBookCode()],
    leftOver: leftOver.filter(toLearn),
    unseen: unseen(),
    isUnseen(identity) {
      const item = toLearn(identity)
      return item !== null && !progressFor(item)?.firstStudied
    },
  })
}

/** Today's new items that aren't finished yet. */
export const todayNewWords = (choice = todaysChoice()): StudyItem[] => choice.flatMap(identity => toLearn(identity) ?? [])

/** Keeps today's choice in the day's record. Call it when its items are begun; the state is saved afterwards. */
export function keepTodaysChoice() {
  if (WORDS.length === 0) return
  const day = currentStudyDay()
  const record = dailyRecord(day)
  record.chosen = { ...record.chosen, [currentBookCode()]: todaysChoice() }
  storeDays(day)
}

/** Whether all that today had as new of a book is finished, also when another one is in study now. */
export function isDoneToday(bookCode: string): boolean {
  const chosen = readDailyRecord().chosen?.[bookCode] ?? []
  return chosen.length > 0 && chosen.every(identity => hasCompletedInitialLearning(itemOfKey(identity)))
}
