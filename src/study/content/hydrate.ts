import { getLearningItemsByIds, getUnmatchedLearningItemsByIds } from '../../cloud/content.ts'
import { onLearningReset, state } from '../../core/state.ts'
import { isFresh, RETRY_DELAY, SCHEMA } from '../../core/store/content-cache.ts'
import { privateStudyItemCacheKey, privateWordbookSourceFromProgress, studyItemCacheKey } from '../../engine/items.ts'
import type { ItemIdentityKey, StudyItem } from '../../engine/types.ts'
import { contentVersionOf, WORD_ID_MAP } from '../../learning/current-book.ts'
import {
  cacheStudyItems,
  hydrateCachedStudyCandidates,
  hydrateStudyItemCache,
  studyItemCache,
  studyItemCacheRecords,
} from '../../learning/item-cache.ts'
import { currentStudyContentByIdentity, studyItemsForProgressEntries } from '../../learning/item-content.ts'
import { allDueProgressEntries, historicalDueProgressEntries, unfilteredDueProgressEntries } from '../../learning/lists.ts'
import { isPrivateStudyContent, type ProgressEntryRecord, privateStudyItemMatchesProgress } from '../../learning/progress.ts'
import { entryStudyItemFromRow, phraseStudyItemFromRow, wordStudyItemFromRow } from '../../learning/study-items.ts'
import { warmWordStudyDetails } from '../../learning/word-details.ts'
import {
  forgetRevision,
  knownRevisions,
  loadRevision,
  presentRevisions,
  type RevisionContent,
  type Revisions,
  readRevisionCopy,
  userWordbookItems,
} from '../../library/own/wordbook-items.ts'
import { warmCandidates } from './candidates.ts'

type Entries = readonly ProgressEntryRecord[]

/** After a failure, when to try an item or a word book's revision again. */
const retryAt = new Map<string, number>()
onLearningReset(() => retryAt.clear())

/** The signed-in account, and whether it still is when something has arrived. */
function pinOwner() {
  const owner = state.cloudProfile?.id
  return { signedIn: owner !== undefined, current: () => state.cloudProfile?.id === owner }
}

/** Of what was learned from an official book, somebody's own book may tell something else. */
function hasContent({ identity, progress }: ProgressEntryRecord) {
  const item = currentStudyContentByIdentity(identity, progress)
  if (!item || identity.contentType === 'unmatched' || WORD_ID_MAP.has(identity.contentId)) return item !== null
  return !isPrivateStudyContent(item) || privateWordbookSourceFromProgress(progress) !== null
}

/** Makes the entries' content available, from the device or the backend. Fails when the backend can't be reached for what is missing. */
export async function hydrateProgressStudyItems(entries: Entries): Promise<void> {
  const { signedIn, current } = pinOwner()
  await hydrateStudyItemCache(entries.filter(entry => !hasContent(entry)).map(({ identity }) => identity.cacheKey))
  if (!current()) return
  await hydrateCachedStudyCandidates([...new Set(entries.map(({ identity }) => identity.contentType))])
  if (!current() || !signedIn) return
  // Another device's progress of an own entry doesn't tell of which word book it is.
  const isOwn = entries.some(
    ({ identity, progress }) => identity.contentType === 'unmatched' || privateWordbookSourceFromProgress(progress),
  )
  // What a book's present revision no longer has, the one tells in which it was studied.
  for (const revisions of isOwn ? [await knownRevisions(), {}] : []) {
    const items = await fetchWordbookItems(entries, revisions)
    if (!current()) return
    await cacheStudyItems(items)
  }
  if (!current()) return
  void refreshCachedProgressContent(entries)
  if (isOwn) refreshWordbookContent(entries).catch(error => console.warn('The present versions of word books could not be read', error))
  const missing = entries.filter(entry => !hasContent(entry))
  const [official, own] = await Promise.all([fetchOfficialItems(missing), fetchOwnItems(missing)])
  if (current()) await cacheStudyItems([...official, ...own])
}

/** What is wanted of each revision: its word book, and the keys of the items. Others of the book may be known as a later revision has them. */
type Wanted = Map<string, { book: string; keys: Set<string> }>

function want(wanted: Wanted, revision: string, book: string, key: string) {
  const { keys } = wanted.get(revision) ?? { keys: new Set() }
  wanted.set(revision, { book, keys: keys.add(key) })
}

const itemsOf = (content: RevisionContent, keys: ReadonlySet<string>) =>
  userWordbookItems(content).filter(item => keys.has(privateStudyItemCacheKey(item, item)))

/**
 * Items that were studied in people's own word books, as these have them: with a meaning of their own, maybe with a full entry. What was
 * corrected in a later revision holds for what was learnt before, too: `present` names the one of each book.
 */
async function fetchWordbookItems(entries: Entries, present: Revisions): Promise<StudyItem[]> {
  const wanted: Wanted = new Map()
  /** Revisions of which something isn't known at all. Nobody waits for the others: an earlier revision's content will do until they are there. */
  const needed = new Set<string>()
  for (const { identity, progress } of entries) {
    const source = privateWordbookSourceFromProgress(progress)
    if (!source) continue
    const newest = present[source.wordbookId]
    const item = currentStudyContentByIdentity(identity, progress)
    const isKnown = item !== null && privateStudyItemMatchesProgress(item, progress)
    if (isKnown && (!newest || item.revisionId === newest)) continue
    const revision = newest ?? source.revisionId
    if ((retryAt.get(revision) ?? 0) > Date.now()) continue
    want(wanted, revision, source.wordbookId, privateStudyItemCacheKey(progress, identity))
    if (!isKnown) needed.add(revision)
  }
  const found = [...wanted].map(async ([revision, { book, keys }]) => {
    try {
      const copy = await readRevisionCopy(revision)
      if (!copy && !needed.has(revision)) return []
      return itemsOf(copy ?? (await loadRevision(book, revision)).record.data, keys)
    } catch {
      // Deleted, or out of reach: what else is known of the words has to do.
      retryAt.set(revision, Date.now() + RETRY_DELAY)
      return []
    }
  })
  return (await Promise.all(found)).flat()
}

/** Official words and phrases, as the backend has them now, with the book in which each was studied. */
async function fetchOfficialItems(entries: Entries): Promise<StudyItem[]> {
  const idsOf = (type: string) => entries.filter(({ identity }) => identity.contentType === type).map(({ identity }) => identity.contentId)
  const [wordIds, phraseIds] = [idsOf('word'), idsOf('phrase')]
  if (wordIds.length + phraseIds.length === 0) return []
  const books = new Map(entries.map(({ identity, progress }) => [identity.contentId, progress.bookId]))
  const { words, phrases } = await getLearningItemsByIds(wordIds, phraseIds, { books })
  const progress = new Map(entries.map(entry => [entry.identity.cacheKey, entry.progress]))
  return [...words.map(wordStudyItemFromRow), ...phrases.map(phraseStudyItemFromRow)].map(item => {
    const studied = progress.get(studyItemCacheKey(item))
    return item.contentType === 'phrase'
      ? { ...item, phraseBookId: studied?.phraseBookId || item.phraseBookId }
      : { ...item, bookId: studied?.bookId || item.bookId }
  })
}

/** Entries of word books that people have written themselves. */
async function fetchOwnItems(entries: Entries): Promise<StudyItem[]> {
  const ids = entries.filter(({ identity }) => identity.contentType === 'unmatched').map(({ identity }) => identity.contentId)
  return ids.length > 0 ? (await getUnmatchedLearningItemsByIds(ids)).map(entryStudyItemFromRow) : []
}

// Content on the device that has grown old

const MAX_REFRESH = 200
const refreshing = new Set<ItemIdentityKey>()

function isStale({ identity: { contentType, contentId, cacheKey }, progress: { bookId } }: ProgressEntryRecord): boolean {
  const item = studyItemCache.get(cacheKey)
  if (contentType === 'unmatched' || !item || isPrivateStudyContent(item)) return false
  if (refreshing.has(cacheKey) || (retryAt.get(cacheKey) ?? 0) > Date.now() || WORD_ID_MAP.get(contentId)?.contentType === contentType)
    return false
  // Another book, opened on this device alone, may teach another sense of the word.
  if (contentType === 'word' && bookId && item.bookId !== bookId) return true
  const record = studyItemCacheRecords.get(cacheKey)
  const version = contentVersionOf(contentType)
  return !isFresh(record && { schemaVersion: SCHEMA, contentVersion: record.contentVersion, cachedAt: record.updatedAt }, { version })
}

/** Nobody waits for it, and nobody is told when it fails. */
async function refreshCachedProgressContent(entries: Entries) {
  const { current } = pinOwner()
  if (!navigator.onLine) return
  const stale = entries.filter(isStale).slice(0, MAX_REFRESH)
  if (stale.length === 0) return
  const keys = stale.map(({ identity }) => identity.cacheKey)
  for (const key of keys) refreshing.add(key)
  try {
    const items = await fetchOfficialItems(stale)
    if (current()) await cacheStudyItems(items)
  } catch {
    for (const key of keys) retryAt.set(key, Date.now() + RETRY_DELAY)
  } finally {
    for (const key of keys) refreshing.delete(key)
  }
}

/** So long what is known of a word book passes for its present content. */
const WORDBOOK_TTL = 3_600_000

/** The same for what the maker of a word book has corrected in its present revision, or said there for the first time. */
async function refreshWordbookContent(entries: Entries) {
  const { current } = pinOwner()
  if (!navigator.onLine) return
  const present = await presentRevisions()
  if (!current()) return
  const wanted: Wanted = new Map()
  /** Earlier revisions of own books, with these. Of a teacher's they still tell what the present one has left out. */
  const former = new Map<string, string>()
  for (const { identity, progress } of entries) {
    const item = currentStudyContentByIdentity(identity, progress)
    const source = privateWordbookSourceFromProgress(item)
    const revision = source && present[source.wordbookId]
    if (!revision) continue
    want(wanted, revision, source.wordbookId, privateStudyItemCacheKey(item, identity))
    if (source.audience === 'personal' && source.revisionId !== revision) former.set(source.revisionId, source.wordbookId)
  }
  for (const [revision, { book, keys }] of wanted) {
    try {
      const { record, source, refresh } = await loadRevision(book, revision, undefined, WORDBOOK_TTL)
      const newer = source === 'network' ? record : await refresh
      if (!current()) return
      if (newer) await cacheStudyItems(itemsOf(newer.data, keys))
      // A list that grows daily would leave a whole copy of itself here each day.
      const copies = [...former].filter(([id, of]) => of === book && id !== state.library.activeUserRevisionId)
      for (const [id] of copies) void forgetRevision(id)
    } catch (error) {
      console.warn('A word book could not be read anew', error)
    }
  }
}

// Reviews

/** So many are prepared for the detail card before the session begins. */
const FIRST_WORDS = 12

/**
 * The due items with their content, and enough others to make wrong options from; none when another account signs in meanwhile.
 * `history`: those of the backlog.
 */
export async function warmDueStudyItems(
  limit = Number.POSITIVE_INFINITY,
  history = false,
  prepared: Entries = history ? historicalDueProgressEntries() : allDueProgressEntries(),
): Promise<StudyItem[]> {
  const { current } = pinOwner()
  const entries = prepared.slice(0, limit)
  await hydrateProgressStudyItems(entries)
  if (!current()) return []
  const items = studyItemsForProgressEntries(entries)
  await warmCandidates(items)
  if (!current()) return []
  // Some may have been reviewed meanwhile.
  const due = new Set(unfilteredDueProgressEntries().map(({ identity }) => identity.cacheKey))
  const ready = studyItemsForProgressEntries(entries.filter(({ identity }) => due.has(identity.cacheKey)))
  warmWordStudyDetails(ready.slice(0, FIRST_WORDS)).catch(error => console.warn('Due word detail warm failed', error))
  return ready
}
