import type { ContentType, ItemIdentity, ItemIdentityKey, LearningEvent, UserWordbookSource } from './types.ts'

/** Format name of complete word-book documents. */
export const COMPLETE_VOCABULARY_SCHEMA = 'quillora.personal-vocabulary.v1'

/** Reads the first of the fields that holds something: stored copies and backend rows have several spellings of one thing. */
export function fieldOf(item: unknown, names: readonly string[]): unknown {
  if (item === null || item === undefined) return undefined
  const record = item as Record<string, unknown>
  for (const name of names) {
    const value = record[name]
    if (value !== undefined && value !== null && value !== '') return value
  }
  return undefined
}

const TYPE = ['entityType', 'entity_type', 'contentType', 'content_type']
const PHRASE = ['phraseId', 'phrase_id']
const USER_ENTRY = ['userEntryId', 'user_entry_id']
const ANY_ID = ['entityId', 'entity_id', 'contentId', 'content_id', 'id']
const ID: Record<ContentType, readonly string[]> = {
  word: ['wordId', 'word_id', ...ANY_ID],
  phrase: [...PHRASE, ...ANY_ID],
  unmatched: [...USER_ENTRY, ...ANY_ID],
}
const TYPES: Record<string, ContentType> = {
  word: 'word',
  phrase: 'phrase',
  unmatched: 'unmatched',
  user_entry: 'unmatched',
  'user-entry': 'unmatched',
  user_vocabulary_entry: 'unmatched',
}

/** The content type of a record of any spelling. */
export function entityTypeOf(item: unknown): ContentType {
  const type = fieldOf(item, TYPE)
  if (type === undefined) {
    if (fieldOf(item, PHRASE) !== undefined) return 'phrase'
    return fieldOf(item, USER_ENTRY) === undefined ? 'word' : 'unmatched'
  }
  const name = String(type)
  if (name === 'word' || name === 'phrase' || name === 'unmatched') return name
  const key = name.trim().toLowerCase()
  return Object.hasOwn(TYPES, key) ? TYPES[key] : 'word'
}

/** What an answer was given on. */
export const answeredType = (event: LearningEvent): ContentType => (event.user_entry_id ? 'unmatched' : event.phrase_id ? 'phrase' : 'word')

/** The content id of a record of any spelling; empty when it has none. */
export function entityIdOf(item: unknown): string {
  return String(fieldOf(item, ID[entityTypeOf(item)]) ?? '').trim()
}

/** A record of any spelling with its identity as everything inside reads it; itself when it has that. */
export function identified<Item extends object>(item: Item): Item & ItemIdentity {
  const contentType = entityTypeOf(item)
  const contentId = entityIdOf(item)
  const known = item as Item & ItemIdentity
  return known.contentType === contentType && known.contentId === contentId ? known : { ...item, contentType, contentId }
}

/** A text as it is compared: without surrounding blanks, in lower case. */
export function keyOf(value: unknown): string {
  return String(value ?? '')
    .trim()
    .toLowerCase()
}

/** Type and id as one text; empty without an id. */
export function studyItemCacheKey({ contentType, contentId }: ItemIdentity): ItemIdentityKey {
  return contentId && `${contentType}:${contentId}`
}

export const sameItem = (a: ItemIdentity, b: ItemIdentity) => a.contentId === b.contentId && a.contentType === b.contentType

/** What a revision's entry tells of its links: as the revision was saved with them, and what matches the entry today. */
export interface EntryLinks {
  user_entry_id: string
  match_status: string
  matched_word_id: string | null
  matched_phrase_id: string | null
  current_matched_word_id: string | null
  current_matched_phrase_id: string | null
}

/**
 * What an entry of a word book counts for, whoever answers, misses or knows it: the official word or phrase that the revision links it to.
 * What matched nothing then counts for what it matches by now. Without either, and when the link was declined, it counts for itself.
 * `private.counts_for` says the same in the database.
 */
export function countsFor(entry: EntryLinks): ItemIdentity {
  const unmatched = entry.match_status === 'unmatched'
  const wordId = unmatched ? entry.current_matched_word_id : entry.matched_word_id
  if (wordId) return { contentType: 'word', contentId: wordId }
  const phraseId = unmatched ? entry.current_matched_phrase_id : entry.matched_phrase_id
  return phraseId ? { contentType: 'phrase', contentId: phraseId } : { contentType: 'unmatched', contentId: entry.user_entry_id }
}

/** The item that an identity key names. */
export function itemOfKey(key: ItemIdentityKey): ItemIdentity {
  const colon = key.indexOf(':')
  return { contentType: key.slice(0, colon) as ContentType, contentId: key.slice(colon + 1) }
}

export interface PrivateWordbookSource {
  userEntryId: string
  wordbookId: string
  revisionId: string
  revisionItemId: string
  ownerId: string
  audience: string
  title: string
}

/** The place in a user word book that an item or its progress comes from. */
export function privateWordbookSourceFromProgress(item: UserWordbookSource | null | undefined): PrivateWordbookSource | null {
  const { userEntryId, userWordbookId, revisionId } = item ?? {}
  if (!item || !userEntryId || !userWordbookId || !revisionId) return null
  return {
    userEntryId,
    wordbookId: userWordbookId,
    revisionId,
    revisionItemId: item.revisionItemId ?? '',
    ownerId: item.userWordbookOwnerId ?? '',
    audience: item.userWordbookAudience ?? '',
    title: item.userWordbookTitle ?? '',
  }
}

/** Tells the same content apart in several user word books, whatever revision they are in; empty when the source is none. */
export function privateStudyItemCacheKey(source: UserWordbookSource | null | undefined, item: ItemIdentity): string {
  const place = privateWordbookSourceFromProgress(source)
  return place ? `${studyItemCacheKey(item)}|${place.wordbookId}:${place.userEntryId}` : ''
}
