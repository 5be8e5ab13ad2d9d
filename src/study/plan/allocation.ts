import { type DailyActivityRecord, state } from '../../core/state.ts'
import { persistNativeDailyActivity } from '../../core/store/persist.ts'
import { saveState } from '../../core/store/save.ts'
import { studyItemCacheKey } from '../../engine/items.ts'
import { day0Passed } from '../../engine/progress.ts'
import { studyDaySpan } from '../../engine/study-day.ts'
import type { ContentType, ItemIdentityKey, ProgressEntry, StudyItem } from '../../engine/types.ts'
import { isStudiedExcludedFromNew } from '../../learning/counts.ts'
import { hasActiveUserWordbookStudy, WORD_ID_MAP, WORDS } from '../../learning/current-book.ts'
import { dailyRecord } from '../../learning/daily-record.ts'
import { isProgressManuallyMastered } from '../../learning/mastery.ts'
import { progressFor } from '../../learning/progress.ts'
import { progressRecords } from '../../learning/roster.ts'
import { currentStudyDay } from '../../learning/study-day.ts'
import { startedToday, studiesPhrases, todayTarget } from './today.ts'

/** Where the day's record keeps the chosen items, and where it lists what was counted. */
const FIELDS = {
  word: { ids: 'newQueueWordIds', scope: 'newQueueWordScope', counted: 'newWordIds', reviewed: 'reviewWordIds' },
  phrase: { ids: 'newQueuePhraseIds', scope: 'newQueuePhraseScope', counted: 'newPhraseIds', reviewed: 'reviewPhraseIds' },
} as const satisfies Record<string, Record<string, keyof DailyActivityRecord>>

/** Of which book the items are. */
function scopeOf(): string {
  const { library, settings } = state
  if (hasActiveUserWordbookStudy()) {
    const { activeUserWordbookId, activeUserRevisionId, activeUserAssignment } = library
    return JSON.stringify(['private', activeUserWordbookId ?? '', activeUserRevisionId ?? '', String(activeUserAssignment?.id ?? '')])
  }
  const code = library.contentType === 'phrase' ? library.selectedPhraseBookCode : library.selectedBookCode || settings.selectedBookCode
  return JSON.stringify(['official', library.contentType, code || ''])
}

const split = (identity: ItemIdentityKey): [ContentType, string] => {
  const colon = identity.indexOf(':')
  return [identity.slice(0, colon) as ContentType, identity.slice(colon + 1)]
}

/** The item, if the book at hand holds it and the learner's settings don't keep it out of new learning. */
function inBook(identity: ItemIdentityKey): StudyItem | null {
  const [type, id] = split(identity)
  const item = WORD_ID_MAP.get(id)
  return item?.contentType === type && !isStudiedExcludedFromNew(item) ? item : null
}

const isMarked = (identity: ItemIdentityKey) => {
  const [type, id] = split(identity)
  return isProgressManuallyMastered({ type, id, cacheKey: identity })
}

/**
 * Today's new items that aren't finished yet. They are chosen once for each day and book and then kept, so that the day's work
 * never grows: not by another device's record, an older one, a change of book, or what earlier days left over.
 * `started`: how many items were begun today, when that is counted already.
 */
export function todayNewWords(started = startedToday()): StudyItem[] {
  if (WORDS.length === 0) return []
  const day = currentStudyDay()
  const [dayStart, dayEnd] = studyDaySpan(day)
  const today = (time: number | null) => time !== null && time >= dayStart && time < dayEnd
  const activeToday = ({ lastAttemptAt, lastReviewed }: ProgressEntry) => today(Math.max(lastAttemptAt ?? 0, lastReviewed ?? 0))

  const record = dailyRecord(day)
  const kind = studiesPhrases() ? 'phrase' : 'word'
  const fields = FIELDS[kind]
  const identityOf = (id: string): ItemIdentityKey => (id.includes(':') ? id : `${kind}:${id}`)
  const stored = (record[fields.ids] ?? []).filter(Boolean).map(identityOf)
  const reviewed = new Set(record[fields.reviewed].map(identityOf))

  // Begun earlier, finished today: it keeps its place.
  const carriedOver = new Set(
    stored.filter(identity => {
      const item = isMarked(identity) ? null : inBook(identity)
      const progress = item && progressFor(item)
      return progress && day0Passed(progress) && !today(progress.firstStudied) && activeToday(progress) && !reviewed.has(identity)
    }),
  )
  const begun = progressRecords()
    .filter(({ progress: { firstStudied }, progress }) => firstStudied && (today(firstStudied) || !day0Passed(progress)))
    .filter(({ identity: { cacheKey } }) => !isMarked(cacheKey) && inBook(cacheKey))
    .sort((a, b) => a.progress.firstStudied! - b.progress.firstStudied!)
  const those = (test: (progress: ProgressEntry) => boolean) =>
    begun.filter(({ progress }) => test(progress)).map(({ identity }) => identity.cacheKey)
  const leftOver = those(({ firstStudied }) => !today(firstStudied))

  const target = todayTarget(started)
  let unseenLeft = target - started - leftOver.length - carriedOver.size

  const scope = scopeOf()
  const storedScope = record[fields.scope] ?? ''
  const ownBookOnly = Boolean(hasActiveUserWordbookStudy() && state.library.activeUserAssignment)

  /** Whether something that isn't in the book at hand keeps its place: it was begun here, or its content is missing for now. */
  function keepsPlaceUnseen(identity: ItemIdentityKey): boolean {
    const [type, id] = split(identity)
    if (ownBookOnly || (!hasActiveUserWordbookStudy() && (type === 'phrase') !== (kind === 'phrase'))) return false
    const progress = progressFor({ contentType: type, contentId: id })
    if (!progress?.firstStudied) return false
    if (day0Passed(progress)) return activeToday(progress)
    // Left behind unfinished in another book, it gives its place back.
    return scope === storedScope || (!storedScope && today(progress.firstStudied))
  }

  const chosen = new Set<ItemIdentityKey>()
  const isFull = () => chosen.size >= target
  function offer(identity: ItemIdentityKey) {
    if (isFull() || chosen.has(identity) || isMarked(identity)) return
    const item = inBook(identity)
    const progress = item && progressFor(item)
    if (!item) {
      if (!keepsPlaceUnseen(identity)) return
    } else if (!progress?.firstStudied) {
      if (unseenLeft <= 0) return
      unseenLeft -= 1
    } else if (day0Passed(progress) && !today(progress.firstStudied) && !carriedOver.has(identity)) return
    chosen.add(identity)
  }
  stored.forEach(offer)
  those(progress => today(progress.firstStudied) && !day0Passed(progress)).forEach(offer)
  leftOver.forEach(offer)
  those(({ firstStudied }) => today(firstStudied)).forEach(offer)
  record[fields.counted].map(identityOf).forEach(offer)
  for (const item of WORDS) {
    if (isFull() || unseenLeft <= 0) break
    if (!progressFor(item)?.firstStudied) offer(studyItemCacheKey(item))
  }

  const ids = [...chosen]
  if (scope !== storedScope || ids.length !== stored.length || ids.some((identity, index) => identity !== stored[index])) {
    record[fields.ids] = ids
    record[fields.scope] = scope
    persistNativeDailyActivity(day)
    saveState()
  }
  return ids.flatMap(identity => {
    const item = inBook(identity)
    return item && !day0Passed(progressFor(item)) ? item : []
  })
}
