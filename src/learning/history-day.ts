import { getLearningItemsByIds, getUnmatchedLearningItemsByIds } from '../cloud/content.ts'
import { AppError } from '../cloud/errors.ts'
import { getLearningHistoryByPeriod, getWrongAnswersByPeriod, type LearningHistory } from '../cloud/learning/records.ts'
import type { CallOptions } from '../cloud/session.ts'
import { getStudentEntries } from '../cloud/teaching/students.ts'
import { learningStoreOwnerId, state } from '../core/state.ts'
import { itemOfKey, keyOf, studyItemCacheKey } from '../engine/items.ts'
import { textOf } from '../engine/loose.ts'
import { studyDaySpan, timestampOf } from '../engine/study-day.ts'
import type { ContentType, ItemIdentityKey, LearningEvent, StudyDay, StudyItem } from '../engine/types.ts'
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
  key: studyItemCacheKey({ contentType: type, contentId: textOf(id) }),
  at: timestampOf(time),
})

/** An own entry counts as the official item that it was found to be. */
function metEntry(row: { user_entry_id?: unknown }, word: unknown, phrase: unknown, time: unknown) {
  if (phrase) return met('phrase', phrase, time)
  return word ? met('word', word, time) : met('unmatched', row.user_entry_id, time)
}

const REVIEWS = ['review', 'weak']

function metUnsent(event: LearningEvent): Meeting {
  if (event.user_entry_id) return met('unmatched', event.user_entry_id, event.created_at)
  return event.phrase_id ? met('phrase', event.phrase_id, event.created_at) : met('word', event.word_id, event.created_at)
}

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
      ...unsent.map(metUnsent),
    ],
  }
}

const answered = ({ words, phrases, unmatched }: LearningHistory['events']): Meeting[] => [
  ...words.map(row => met('word', row.word_id, row.created_at)),
  ...phrases.map(row => met('phrase', row.phrase_id, row.created_at)),
  ...unmatched.map(row => metEntry(row, row.merged_word_id, row.merged_phrase_id, row.created_at)),
]

const inBackend = ({ firstStudied, events }: LearningHistory): Meetings => ({
  learned: [
    ...firstStudied.words.map(row => met('word', row.word_id, row.first_studied_at)),
    ...firstStudied.phrases.map(row => met('phrase', row.phrase_id, row.first_studied_at)),
    ...firstStudied.unmatched.map(row => metEntry(row, row.merged_to_word_id, row.merged_to_phrase_id, row.first_studied_at)),
  ],
  reviewed: answered(events),
})

/** Each item once, in the order in which they were met first. */
const inOrder = (meetings: readonly Meeting[]) => new Set([...meetings].sort((a, b) => a.at - b.at).flatMap(({ key }) => key || []))

function chosenOf({ learned, reviewed }: Meetings, source: 'new' | 'review'): ItemIdentityKey[] {
  const first = inOrder(learned)
  return source === 'new' ? [...first] : [...inOrder(reviewed)].filter(key => !first.has(key))
}

/** A student's day, as the backend has it: nothing that this device knows of its own learner gets into it. */
export async function wordsOfStudentsDay(
  userId: string,
  day: StudyDay,
  source: 'new' | 'review',
  options: CallOptions,
): Promise<HistoryDay> {
  const [start, end] = studyDaySpan(day)
  const keys = chosenOf(inBackend(await getLearningHistoryByPeriod(start, end, { ...options, userId })), source)
  return withContent(keys, await fetchItems(keys, options.signal, userId))
}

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
  const met = { learned: [...here.learned, ...there.learned], reviewed: [...here.reviewed, ...there.reviewed] }
  const chosen = chosenOf(met, source)
  if (chosen.length === 0 && failure) throw failure
  const found = await resolveHistoryItems(chosen, signal)
  return { ...found, incomplete: found.incomplete || failure !== null }
}

/**
 * What the learner, or a student of theirs, answered wrongly at first on a study day: the own answers that the backend doesn't have yet are among
 * them. The day's other records don't tell it.
 */
export async function wrongWordsOfDay(day: StudyDay, { userId, ...options }: CallOptions & { userId?: string } = {}): Promise<HistoryDay> {
  const [start, end] = studyDaySpan(day)
  const isThen = (time: number) => time >= start && time < end
  const unsent = userId
    ? []
    : state.pendingSync.learningEvents.filter(event => !event.first_attempt_correct && isThen(timestampOf(event.created_at)))
  const sent = answered(await getWrongAnswersByPeriod(start, end, { ...options, userId }))
  const keys = [...inOrder([...unsent.map(metUnsent), ...sent])]
  return userId ? withContent(keys, await fetchItems(keys, options.signal, userId)) : resolveHistoryItems(keys, options.signal)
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
  const fetched = await fetchItems(
    keys.filter(key => !found.has(key)),
    signal,
  )
  if (learningStoreOwnerId() !== owner) throw new DOMException('Another account', 'AbortError')
  for (const item of fetched.items) found.set(studyItemCacheKey(item), item)
  void cacheStudyItems(fetched.items).catch(() => {})
  for (const key of keys) {
    const mark = found.has(key) ? null : markFor(itemOfKey(key))
    if (!mark?.displayText) continue
    const { displayText: word, meaningZh: meaning = '' } = mark
    found.set(key, { ...itemOfKey(key), word, normalizedLemma: keyOf(word), meaning: meaning ?? '', sourceOrder: 0 })
  }
  return withContent(keys, { items: [...found.values()], incomplete: fetched.incomplete })
}

interface Fetched {
  items: StudyItem[]
  incomplete: boolean
}

/** Each text once: a word and a phrase may have the same. */
function withContent(keys: readonly ItemIdentityKey[], { items: known, incomplete }: Fetched): HistoryDay {
  const found = new Map(known.map(item => [studyItemCacheKey(item), item]))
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
    incomplete,
  }
}

/** The items' content in the backend, as the learner or a student has met them. What can't be read is left out. */
async function fetchItems(keys: readonly ItemIdentityKey[], signal?: AbortSignal, student?: string): Promise<Fetched> {
  const ids = (type: ContentType) => keys.map(key => itemOfKey(key)).flatMap(item => (item.contentType === type ? item.contentId : []))
  const answers = await Promise.allSettled([officialItems(ids('word'), ids('phrase'), signal), ownItems(ids('unmatched'), signal, student)])
  signal?.throwIfAborted()
  return {
    items: answers.flatMap(answer => (answer.status === 'fulfilled' ? answer.value : [])).filter(item => item.word),
    incomplete: answers.some(answer => answer.status === 'rejected'),
  }
}

async function officialItems(words: string[], phrases: string[], signal?: AbortSignal): Promise<StudyItem[]> {
  if (words.length + phrases.length === 0) return []
  const rows = await getLearningItemsByIds(words, phrases, { signal })
  return [...rows.words.map(wordStudyItemFromRow), ...rows.phrases.map(phraseStudyItemFromRow)]
}

async function ownItems(ids: string[], signal?: AbortSignal, student?: string): Promise<StudyItem[]> {
  if (ids.length === 0) return []
  const rows = student ? await getStudentEntries(student, ids, { signal }) : await getUnmatchedLearningItemsByIds(ids, { signal })
  return rows.map(entryStudyItemFromRow)
}
