import { getLearningItemsByIds, getUnmatchedLearningItemsByIds } from '../cloud/content.ts'
import { AppError } from '../cloud/errors.ts'
import { getLearningHistoryByPeriod, type LearningHistory } from '../cloud/records.ts'
import { learningStoreOwnerId, state } from '../core/state.ts'
import { itemOfKey, keyOf, studyItemCacheKey } from '../engine/items.ts'
import { studyDaySpan, timestampOf } from '../engine/study-day.ts'
import type { ContentType, ItemIdentityKey, StudyDay, StudyItem } from '../engine/types.ts'
import { cacheStudyItems, hydrateStudyItemCache } from './item-cache.ts'
import { currentStudyContentByIdentity } from './item-content.ts'
import { todayLearnedProgressEntries } from './lists.ts'
import { markFor } from './marks.ts'
import { progressRecords } from './roster.ts'
import { entryStudyItemFromRow, phraseStudyItemFromRow, wordStudyItemFromRow } from './study-items.ts'

/** What a learner has newly learnt or reviewed on a study day, over all word books, from the device and from the backend. */

export interface HistoryDay {
  /** Each text once, in the order in which they were met. */
  words: string[]
  items: StudyItem[]
  /** So many of them have no text at hand. */
  unresolvedCount: number
  /** Something could not be read. */
  incomplete: boolean
}

/** An item, and when it was met. */
interface Meeting {
  key: ItemIdentityKey
  at: number
}
interface Meetings {
  learned: Meeting[]
  reviewed: Meeting[]
}

const met = (type: ContentType, id: unknown, time: unknown): Meeting => ({
  key: studyItemCacheKey({ contentType: type, contentId: String(id ?? '').trim() }),
  at: timestampOf(time),
})

/** An own entry counts as the official item that it was found to be. */
function metEntry(row: { user_entry_id?: unknown }, word: unknown, phrase: unknown, time: unknown) {
  if (phrase) return met('phrase', phrase, time)
  return word ? met('word', word, time) : met('unmatched', row.user_entry_id, time)
}

const REVIEWS = ['review', 'weak']

function onDevice(day: StudyDay): Meetings {
  const [start, end] = studyDaySpan(day)
  const within = (time: number) => time >= start && time < end
  const activity = Object.hasOwn(state.activity, day) ? state.activity[day] : null
  const listed = (words: readonly string[] = [], phrases: readonly string[] = []) => [
    ...words.map(id => (id.startsWith('unmatched:') ? met('unmatched', id.slice('unmatched:'.length), start) : met('word', id, start))),
    ...phrases.map(id => met('phrase', id, start)),
  ]
  const reviews = progressRecords().filter(({ started, progress }) => !within(started) && within(progress.actualReviewedAt ?? 0))
  const unsent = state.pendingSync.learningEvents.filter(
    ({ mode, created_at }) => REVIEWS.includes(mode) && within(timestampOf(created_at)),
  )
  return {
    learned: [
      ...todayLearnedProgressEntries(day).map(({ identity, progress }) => ({ key: identity.cacheKey, at: progress.firstStudied ?? 0 })),
      ...listed(activity?.newWordIds, activity?.newPhraseIds),
    ],
    reviewed: [
      ...reviews.map(({ identity, progress }) => ({ key: identity.cacheKey, at: progress.actualReviewedAt ?? 0 })),
      ...listed(activity?.reviewWordIds, activity?.reviewPhraseIds),
      ...unsent.map(event => {
        if (event.user_entry_id) return met('unmatched', event.user_entry_id, event.created_at)
        return event.phrase_id ? met('phrase', event.phrase_id, event.created_at) : met('word', event.word_id, event.created_at)
      }),
    ],
  }
}

const inBackend = ({ firstStudied, events }: LearningHistory): Meetings => ({
  learned: [
    ...firstStudied.words.map(row => met('word', row.word_id, row.first_studied_at)),
    ...firstStudied.phrases.map(row => met('phrase', row.phrase_id, row.first_studied_at)),
    ...firstStudied.unmatched.map(row => metEntry(row, row.merged_to_word_id, row.merged_to_phrase_id, row.first_studied_at)),
  ],
  reviewed: [
    ...events.words.map(row => met('word', row.word_id, row.created_at)),
    ...events.phrases.map(row => met('phrase', row.phrase_id, row.created_at)),
    ...events.unmatched.map(row => metEntry(row, row.merged_word_id, row.merged_phrase_id, row.created_at)),
  ],
})

/** Each item once, in the order in which they were met first. */
const inOrder = (meetings: readonly Meeting[]) => new Set([...meetings].sort((a, b) => a.at - b.at).flatMap(({ key }) => key || []))

/** Fails only when there is nothing to show for a reason that may pass. */
export async function wordsOfStudyDay(day: StudyDay, source: 'new' | 'review', signal?: AbortSignal): Promise<HistoryDay> {
  const here = onDevice(day)
  let there: Meetings = { learned: [], reviewed: [] }
  let failure: unknown = navigator.onLine ? null : new AppError('当前离线，无法读取完整历史')
  if (!failure) {
    const [start, end] = studyDaySpan(day)
    try {
      there = inBackend(await getLearningHistoryByPeriod(start, end, { signal }))
    } catch (error) {
      failure = error
    }
    signal?.throwIfAborted()
  }
  const learned = inOrder([...here.learned, ...there.learned])
  const reviewed = inOrder([...here.reviewed, ...there.reviewed])
  const chosen = source === 'new' ? [...learned] : [...reviewed].filter(key => !learned.has(key))
  if (chosen.length === 0 && failure) throw failure
  const found = await resolveHistoryItems(chosen, signal)
  return { ...found, incomplete: found.incomplete || failure !== null }
}

/** The content of the learner's own items: from the device, else from the backend. */
async function resolveHistoryItems(keys: readonly ItemIdentityKey[], signal?: AbortSignal): Promise<HistoryDay> {
  const owner = learningStoreOwnerId()
  await hydrateStudyItemCache(keys)
  const found = new Map<ItemIdentityKey, StudyItem>()
  const progress = new Map(progressRecords().map(row => [row.identity.cacheKey, row.progress]))
  for (const key of keys) {
    const item = currentStudyContentByIdentity(itemOfKey(key), progress.get(key))
    if (item?.word) found.set(key, item)
  }
  const missing = (...types: ContentType[]) =>
    keys.flatMap(key => (!found.has(key) && types.includes(itemOfKey(key).contentType) ? itemOfKey(key).contentId : []))
  const [official, own] = await Promise.allSettled([
    officialItems(missing('word'), missing('phrase'), signal),
    ownItems(missing('unmatched'), signal),
  ])
  signal?.throwIfAborted()
  if (learningStoreOwnerId() !== owner) throw new DOMException('Another account', 'AbortError')
  const fetched = [official, own].flatMap(result => (result.status === 'fulfilled' ? result.value : [])).filter(item => item.word)
  for (const item of fetched) found.set(studyItemCacheKey(item), item)
  void cacheStudyItems(fetched).catch(() => {})
  for (const key of keys) {
    const mark = found.has(key) ? null : markFor(itemOfKey(key))
    if (!mark?.displayText) continue
    const { displayText: word, meaningZh: meaning = '' } = mark
    found.set(key, { ...itemOfKey(key), word, normalizedLemma: keyOf(word), meaning: meaning ?? '', sourceOrder: 0 })
  }
  // A word and a phrase may have the same text.
  const texts = new Set<string>()
  const items = keys.flatMap(key => {
    const item = found.get(key)
    const text = keyOf(item?.word)
    if (!item || texts.has(text)) return []
    texts.add(text)
    return item
  })
  return {
    words: items.map(({ word }) => word.trim()),
    items,
    unresolvedCount: keys.filter(key => !found.has(key)).length,
    incomplete: [official, own].some(result => result.status === 'rejected'),
  }
}

async function officialItems(words: string[], phrases: string[], signal?: AbortSignal): Promise<StudyItem[]> {
  if (words.length + phrases.length === 0) return []
  const rows = await getLearningItemsByIds(words, phrases, { signal })
  return [...rows.words.map(wordStudyItemFromRow), ...rows.phrases.map(phraseStudyItemFromRow)]
}

async function ownItems(ids: string[], signal?: AbortSignal): Promise<StudyItem[]> {
  if (ids.length === 0) return []
  return (await getUnmatchedLearningItemsByIds(ids, { signal })).map(entryStudyItemFromRow)
}
