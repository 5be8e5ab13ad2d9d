import { type DailyActivityRecord, state } from '../../core/state.ts'
import { storeDays } from '../../core/store/persist.ts'
import { change } from '../../engine/change.ts'
import { itemOfKey, studyItemCacheKey } from '../../engine/items.ts'
import { day0Passed } from '../../engine/progress.ts'
import { newItemsForStudyDay, within } from '../../engine/schedule.ts'
import type { ItemIdentityKey, ProgressEntry, StudyItem } from '../../engine/types.ts'
import { activeUserWordbookAssignment } from '../../learning/assignment.ts'
import { isStudiedExcludedFromNew } from '../../learning/counts.ts'
import { hasActiveUserWordbookStudy, userWordbookInStudy, WORD_ID_MAP, WORDS } from '../../learning/current-book.ts'
import { dailyRecord, readDailyRecord } from '../../learning/daily-record.ts'
import { isManualMastered } from '../../learning/mastery.ts'
import { progressFor } from '../../learning/progress.ts'
import { bookRecords, currentRecords } from '../../learning/roster.ts'
import { currentStudyDay } from '../../learning/study-day.ts'
import { type NewToday, newToday, studiesPhrases, todayTarget } from './today.ts'

/** Where the day's record keeps the chosen items, and of which book they are. */
const FIELDS = {
  word: { ids: 'newQueueWordIds', scope: 'newQueueWordScope' },
  phrase: { ids: 'newQueuePhraseIds', scope: 'newQueuePhraseScope' },
} as const satisfies Record<string, Record<string, keyof DailyActivityRecord>>

/** What was chosen for the day before. Words and phrases are chosen apart. */
function recorded({ finished }: NewToday) {
  const record = readDailyRecord()
  const kind = studiesPhrases() ? 'phrase' : 'word'
  const { ids, scope } = FIELDS[kind]
  const keys: ItemIdentityKey[] = (record[ids] ?? []).filter(Boolean).map(id => (id.includes(':') ? id : `${kind}:${id}`))
  // Those that were finished on another device, whose choice isn't known here, have their place as well.
  return { chosen: [...keys, ...finished.map(({ identity }) => identity.cacheKey)], scope: record[scope] ?? '' }
}

/** Of which book the items are. */
function scopeOf(): string {
  const { library, settings } = state
  if (hasActiveUserWordbookStudy()) return JSON.stringify(['private', ...userWordbookInStudy()])
  const code = library.contentType === 'phrase' ? library.selectedPhraseBookCode : library.selectedBookCode || settings.selectedBookCode
  return JSON.stringify(['official', library.contentType, code || ''])
}

/** The item, if the book at hand can teach it: it isn't known, and the learner's settings don't keep it out of new learning. */
function inBook(identity: ItemIdentityKey): StudyItem | null {
  const { contentType, contentId } = itemOfKey(identity)
  const item = WORD_ID_MAP.get(contentId)
  return item?.contentType === contentType && !isManualMastered(item) && !isStudiedExcludedFromNew(item) ? item : null
}

function* unseen() {
  const { studied } = bookRecords()
  for (const item of WORDS) if (!studied.has(item.contentId)) yield studyItemCacheKey(item)
}

/** Today's choice as it is now: that of the day's record, with what has happened since. */
function choose(today: NewToday): ItemIdentityKey[] {
  const day = currentStudyDay()
  const isToday = within(day)
  const stored = recorded(today)
  const sameBook = scopeOf() === stored.scope
  const ownBook = hasActiveUserWordbookStudy()
  const counted = new Set(today.items.map(({ identity }) => identity.cacheKey))

  /** Whether something that the book at hand can't teach keeps its place: it was learnt or begun today, or its content is missing for now. */
  function keepsPlace(identity: ItemIdentityKey): boolean {
    const item = itemOfKey(identity)
    const progress = progressFor(item)
    // What is known, or has its first day behind it, is nothing new any more, unless the day counts it.
    if (isManualMastered(item) || day0Passed(progress)) return counted.has(identity)
    // A teacher's book asks for its own items alone.
    if (activeUserWordbookAssignment(day) && WORD_ID_MAP.get(item.contentId)?.contentType !== item.contentType) return false
    if (!ownBook && (item.contentType === 'phrase') !== studiesPhrases()) return false
    // One that was practised before its first day was over is reviewed from now on.
    if (!progress?.firstStudied || isStudiedExcludedFromNew(item)) return false
    // Left behind unfinished in another book, it gives its place back.
    return sameBook || (!stored.scope && isToday(progress.firstStudied))
  }

  const begun = currentRecords(day)
    .filter(({ started: first, progress }) => first > 0 && (isToday(first) || !day0Passed(progress)))
    .sort((a, b) => a.started - b.started)
    .map(({ identity }) => identity.cacheKey)
  return newItemsForStudyDay({
    target: todayTarget(today.count),
    count: today.count,
    counted,
    chosen: stored.chosen,
    begun: begun.filter(inBook),
    unseen: unseen(),
    progressOf(identity): ProgressEntry | null | undefined {
      const item = inBook(identity)
      return item ? progressFor(item) : undefined
    },
    keepsPlace,
  })
}

/** Today's new items that aren't finished yet. `today`: what was learnt of them, when that is counted already. */
export function todayNewWords(today = newToday()): StudyItem[] {
  if (WORDS.length === 0) return []
  return choose(today).flatMap(identity => {
    const item = inBook(identity)
    return item && !day0Passed(progressFor(item)) ? item : []
  })
}

/** Keeps today's choice in the day's record. Call it when its items are begun; the state is saved afterwards. */
export function keepTodaysChoice() {
  if (WORDS.length === 0) return
  const chosen = choose(newToday())
  const { ids, scope } = FIELDS[studiesPhrases() ? 'phrase' : 'word']
  const day = currentStudyDay()
  change(dailyRecord(day), { [ids]: chosen, [scope]: scopeOf() })
  storeDays(day)
}
