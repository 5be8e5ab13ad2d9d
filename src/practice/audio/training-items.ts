import { getLearningItemsByIds, getPhraseBookEntries, getWordbookEntries } from '../../cloud/content.ts'
import { errorStatus } from '../../cloud/errors.ts'
import { studyItemCacheKey } from '../../engine/items.ts'
import type { ItemIdentity, StudyItem } from '../../engine/types.ts'
import { BOOKS, PHRASE_BOOKS, WORDS } from '../../learning/current-book.ts'
import { cacheStudyItems, hydrateStudyItemCache } from '../../learning/item-cache.ts'
import { currentStudyContentByIdentity } from '../../learning/item-content.ts'
import { phraseStudyItemFromRow, wordStudyItemFromRow } from '../../learning/study-items.ts'
import { dailyTrainingScopeMatches } from '../../learning/training-scope.ts'
import { warmWordStudyDetails } from '../../learning/word-details.ts'
import { loadRevision, userWordbookItems } from '../../library/own/wordbook-items.ts'
import { shownExamples } from '../../study/card/examples.ts'
import { loadFor } from '../../study/source-materials.ts'
import type { TrainingScope, TrainingSettings } from './training.ts'

/** The items of a training: which they are, how a saved run names them, and what is said of them. */

/** Names an item in a run. An entry of a user word book is named with its revision, which may say something else of the same word. */
export function itemKey(item: StudyItem): string {
  const { contentType, contentId, userWordbookId, revisionId, revisionItemId, userEntryId } = item
  if (!userWordbookId || !revisionId) return `${contentType}:${contentId}`
  return `${contentType}:user:${userWordbookId}:${revisionId}:${revisionItemId || userEntryId || contentId}`
}

/** An item as a saved run holds it. */
export interface TrainingItemReference {
  key: string
  contentType: StudyItem['contentType']
  id: string
  userWordbookId?: string
  revisionId?: string
  revisionItemId?: string
  userEntryId?: string
  /** Only of items that nobody can be asked for again. */
  word?: string
  meaning?: string
}

const LONGEST_MEANING = 4000
/** As the backend's ids are made. Entries of the downloaded dictionary have others. */
const isBackendId = (id: string) => /^[0-9a-f-]{36}$/i.test(id)

export function itemReference(item: StudyItem): TrainingItemReference {
  const { contentType, contentId: id, userWordbookId, revisionId, revisionItemId, userEntryId, word, meaning } = item
  // Own entries are read with their book: those of a past day or of the favourites don't tell where they stand in it.
  const canBeRead = isBackendId(id) && (contentType !== 'unmatched' || revisionItemId)
  return {
    key: itemKey(item),
    contentType,
    id,
    ...(userWordbookId && { userWordbookId }),
    ...(revisionId && { revisionId }),
    ...(revisionItemId && { revisionItemId }),
    ...(userWordbookId && userEntryId && { userEntryId }),
    ...(!canBeRead && { word, meaning: meaning.slice(0, LONGEST_MEANING) }),
  }
}

/** What a scope covers of the book in study. */
export const itemsForScope = (scope: TrainingScope, custom: readonly StudyItem[] = []): readonly StudyItem[] =>
  scope === 'custom' ? custom : WORDS.filter(dailyTrainingScopeMatches(scope))

// A saved run's items

const identityOf = ({ contentType, id }: TrainingItemReference): ItemIdentity => ({ contentType, contentId: id })

/**
 * The items that the references name, in their order. Those that are gone for good, with a deleted word book for one, are left out.
 * Fails when something can't be read now.
 */
export async function restoreItems(entries: readonly TrainingItemReference[], bookCode: string): Promise<StudyItem[]> {
  const found = new Map<string, StudyItem>()
  const take = (items: readonly StudyItem[]) => {
    for (const item of items) found.set(itemKey(item), item)
  }
  const missing = () => entries.filter(({ key }) => !found.has(key))
  const takeKnown = () => {
    for (const entry of missing()) {
      const known = currentStudyContentByIdentity(identityOf(entry))
      if (known && itemKey(known) === entry.key) found.set(entry.key, known)
    }
  }
  takeKnown()
  // Only what the book in study doesn't have: to read as much as that from the device takes seconds.
  await hydrateStudyItemCache(missing().map(entry => studyItemCacheKey(identityOf(entry))))
  takeKnown()
  const revisions = new Map(
    missing().flatMap(({ userWordbookId, revisionId, word }) =>
      userWordbookId && revisionId && !word ? [[revisionId, userWordbookId]] : [],
    ),
  )
  await Promise.all([...revisions].map(async ([revision, book]) => take(await revisionItems(book, revision))))

  const official = () => missing().filter(({ id, userWordbookId }) => !userWordbookId && isBackendId(id))
  // Many of one book: it is read whole. What has left the book since still exists.
  if (official().length > MANY) take(await bookItems(bookCode))
  const ids = (type: string) => official().flatMap(({ contentType, id }) => (contentType === type ? [id] : []))
  const { words, phrases } = await getOfficialItems(ids('word'), ids('phrase'))
  take([...words.map(wordStudyItemFromRow), ...phrases.map(phraseStudyItemFromRow)])

  const items = entries.flatMap(entry => found.get(entry.key) ?? (entry.word ? ownItem(entry, entry.word) : []))
  void cacheStudyItems(items, { background: true })
  return items
}

const MANY = 100

async function getOfficialItems(words: string[], phrases: string[]) {
  if (words.length + phrases.length === 0) return { words: [], phrases: [] }
  return getLearningItemsByIds(words, phrases)
}

/** Empty when the book was deleted or may not be read any more. */
async function revisionItems(book: string, revision: string): Promise<StudyItem[]> {
  try {
    return userWordbookItems((await loadRevision(book, revision)).record.data)
  } catch (error) {
    if ([400, 403, 404].includes(errorStatus(error) ?? 0)) return []
    throw error
  }
}

async function bookItems(code: string): Promise<StudyItem[]> {
  const phrases = PHRASE_BOOKS.find(book => book.code === code)
  if (phrases) return (await getPhraseBookEntries(phrases)).map(phraseStudyItemFromRow)
  const words = BOOKS.find(book => book.code === code)
  return words
    ? (await getWordbookEntries(words)).map((row, at) => wordStudyItemFromRow({ ...row, book_code: code, book_name: words.name }, at))
    : []
}

const ownItem = (entry: TrainingItemReference, word: string): StudyItem => ({
  ...identityOf(entry),
  word,
  normalizedLemma: word.toLowerCase(),
  meaning: entry.meaning ?? '',
  sourceOrder: 0,
  ...(entry.contentType === 'unmatched' && {
    userEntryId: entry.id,
    userWordbookId: entry.userWordbookId,
    revisionId: entry.revisionId,
  }),
})

// Examples

export interface TrainingItem extends StudyItem {
  exampleSource?: string
}

/** The item with the sentence that is said of it, which may have to be fetched. */
export async function withExample(item: StudyItem, { mode }: Pick<TrainingSettings, 'mode'>, signal?: AbortSignal): Promise<TrainingItem> {
  if (mode !== 'advanced') return item
  const details = item.contentType === 'word' && warmWordStudyDetails([item], { signal })
  await Promise.allSettled([loadFor(item), details])
  signal?.throwIfAborted()
  const [example] = shownExamples(item)
  if (!example) return { ...item, exampleEn: item.exampleEn || item.example || '' }
  return { ...item, exampleEn: example.english, exampleZh: example.chinese, exampleSource: example.source }
}
