import { persistNativeDailyActivity } from '../core/persist.ts'
import { saveState } from '../core/save.ts'
import { type DailyActivityRecord, state } from '../core/state.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { day0Passed } from '../engine/progress.ts'
import type { ContentType, ItemIdentityKey, ProgressEntry, StudyItem } from '../engine/types.ts'
import { isStudiedExcludedFromNew } from '../learning/counts.ts'
import { hasActiveUserWordbookStudy, WORDS } from '../learning/current-book.ts'
import { dailyRecord } from '../learning/daily-record.ts'
import { spanOf } from '../learning/lists.ts'
import { isManualMastered, isProgressManuallyMastered } from '../learning/mastery.ts'
import { progressFor } from '../learning/progress.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { startedToday, studiesPhrases, todayTarget } from './today.ts'

/** An item of the book that can have a place among today's new ones. */
interface Candidate {
  item: StudyItem
  started: boolean
  startedToday: boolean
  /** Its first day isn't behind it. */
  unfinished: boolean
  /** Begun earlier, finished today: it keeps its place. */
  carriedOver: boolean
}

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

/**
 * Today's new items that aren't finished yet. They are chosen once for each day and book and then kept, so that the day's work
 * never grows: not by another device's record, an older one, a change of book, or what earlier days left over.
 * `started`: how many items were begun today, when that is counted already.
 */
export function todayNewWords(started = startedToday()): StudyItem[] {
  if (WORDS.length === 0) return []
  const day = currentStudyDay()
  const [dayStart, dayEnd] = spanOf(day)
  const today = (time: number | null) => time !== null && time >= dayStart && time < dayEnd
  const activeToday = ({ lastAttemptAt, lastReviewed }: ProgressEntry) => today(Math.max(lastAttemptAt ?? 0, lastReviewed ?? 0))

  const record = dailyRecord(day)
  const kind = studiesPhrases() ? 'phrase' : 'word'
  const fields = FIELDS[kind]
  const identityOf = (id: string): ItemIdentityKey => (id.includes(':') ? id : `${kind}:${id}`)
  const stored = (record[fields.ids] ?? []).filter(Boolean).map(identityOf)
  const isStored = new Set(stored)
  const reviewed = new Set(record[fields.reviewed].map(identityOf))

  const candidates = new Map<ItemIdentityKey, Candidate>()
  for (const item of WORDS) {
    if (isManualMastered(item) || isStudiedExcludedFromNew(item)) continue
    const identity = studyItemCacheKey(item)
    const progress = progressFor(item)
    const first = progress?.firstStudied ?? null
    const passed = day0Passed(progress)
    candidates.set(identity, {
      item,
      started: Boolean(first),
      startedToday: today(first),
      unfinished: !first || !passed,
      carriedOver:
        progress !== null && passed && !today(first) && isStored.has(identity) && activeToday(progress) && !reviewed.has(identity),
    })
  }
  const all = [...candidates]
  const those = (test: (candidate: Candidate) => boolean) => all.filter(([, candidate]) => test(candidate)).map(([identity]) => identity)
  const leftOver = those(({ started, startedToday, unfinished }) => started && !startedToday && unfinished)

  const target = todayTarget(started)
  let unseenLeft = target - started - leftOver.length - those(({ carriedOver }) => carriedOver).length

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
  function offer(identity: ItemIdentityKey) {
    if (chosen.size >= target || chosen.has(identity)) return
    const [type, id] = split(identity)
    if (isProgressManuallyMastered({ type, id, cacheKey: identity })) return
    const candidate = candidates.get(identity)
    if (!candidate) {
      if (keepsPlaceUnseen(identity)) chosen.add(identity)
      return
    }
    if (!candidate.unfinished && !candidate.startedToday && !candidate.carriedOver) return
    if (!candidate.started && unseenLeft-- <= 0) return
    chosen.add(identity)
  }
  stored.forEach(offer)
  those(candidate => candidate.startedToday && candidate.unfinished).forEach(offer)
  leftOver.forEach(offer)
  those(candidate => candidate.startedToday).forEach(offer)
  record[fields.counted].map(identityOf).forEach(offer)
  those(candidate => !candidate.started).forEach(offer)

  const ids = [...chosen]
  if (scope !== storedScope || ids.length !== stored.length || ids.some((identity, index) => identity !== stored[index])) {
    record[fields.ids] = ids
    record[fields.scope] = scope
    persistNativeDailyActivity(day)
    saveState()
  }
  return ids.flatMap(identity => {
    const candidate = candidates.get(identity)
    return candidate?.unfinished ? candidate.item : []
  })
}
