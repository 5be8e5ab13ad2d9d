import type { ContentType, ItemIdentityKey, UserWordbookSource } from './types.ts'

/** Format name of complete word-book documents. */
export const COMPLETE_VOCABULARY_SCHEMA = 'quillora.personal-vocabulary.v1'

/**
 * Reads the first of the fields that holds something. Items come from the backend with its column names
 * and from this client with its own, so every reader names both spellings.
 */
export function fieldOf(item: unknown, names: readonly string[]): unknown {
  if (item === null || item === undefined) return undefined
  const record = item as Record<string, unknown>
  for (const name of names) {
    const value = record[name]
    if (value !== undefined && value !== null && value !== '') return value
  }
  return undefined
}

const textField = (item: unknown, names: readonly string[]) => String(fieldOf(item, names) ?? '').trim()

const TYPE = ['entityType', 'entity_type', 'contentType', 'content_type']
const PHRASE = ['phraseId', 'phrase_id']
const USER_ENTRY = ['userEntryId', 'user_entry_id']
const ANY_ID = ['entityId', 'entity_id', 'contentId', 'content_id', 'id']
const ID: Record<ContentType, readonly string[]> = {
  word: ['wordId', 'word_id', ...ANY_ID],
  phrase: [...PHRASE, ...ANY_ID],
  unmatched: [...USER_ENTRY, ...ANY_ID],
}
const PHRASE_TEXT = ['display', 'phrase', 'sourcePhraseDisplay', 'source_phrase_display', 'word']
const WORD_TEXT = ['word', 'lemma', 'raw_word', 'display', 'phrase', 'displayText', 'display_text', 'inputText', 'input_text']

const TYPES: Record<string, ContentType> = {
  word: 'word',
  phrase: 'phrase',
  unmatched: 'unmatched',
  user_entry: 'unmatched',
  'user-entry': 'unmatched',
  user_vocabulary_entry: 'unmatched',
}

export function entityTypeOf(item: unknown, fallback: string = 'word'): ContentType {
  let type = fieldOf(item, TYPE)
  if (type === undefined) {
    if (fieldOf(item, PHRASE) !== undefined) return 'phrase'
    if (fieldOf(item, USER_ENTRY) !== undefined) return 'unmatched'
    type = fallback
  }
  const name = String(type)
  if (name === 'word' || name === 'phrase' || name === 'unmatched') return name
  const key = name.trim().toLowerCase()
  return Object.hasOwn(TYPES, key) ? TYPES[key] : 'word'
}

/** The content id; empty when the item has none. */
export function entityIdOf(item: unknown, fallbackType: string = 'word'): string {
  return textField(item, ID[entityTypeOf(item, fallbackType)])
}

/** The English text that the item shows. */
export function textOf(item: unknown): string {
  return textField(item, entityTypeOf(item) === 'phrase' ? PHRASE_TEXT : WORD_TEXT)
}

/** A text as it is compared: without surrounding blanks, in lower case. */
export function keyOf(value: unknown): string {
  return String(value ?? '')
    .trim()
    .toLowerCase()
}

/** Type and id of an item, or of the type and id given; empty without an id. */
export function studyItemCacheKey(item: unknown, id?: unknown): ItemIdentityKey {
  const named = typeof item === 'string'
  const contentId = id === undefined || id === null || id === '' ? (named ? '' : entityIdOf(item)) : String(id).trim()
  return contentId && `${named ? item : entityTypeOf(item)}:${contentId}`
}

/** The item that an identity key names. */
export function itemOfKey(key: ItemIdentityKey): { contentType: ContentType; contentId: string } {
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
  const source = {
    userEntryId: textField(item, USER_ENTRY),
    wordbookId: textField(item, ['userWordbookId', 'user_wordbook_id']),
    revisionId: textField(item, ['revisionId', 'revision_id']),
    revisionItemId: textField(item, ['revisionItemId', 'revision_item_id']),
    ownerId: textField(item, ['userWordbookOwnerId']),
    audience: textField(item, ['userWordbookAudience']),
    title: textField(item, ['userWordbookTitle']),
  }
  return source.userEntryId && source.wordbookId && source.revisionId ? source : null
}

/** Tells the same content apart in several user word books and revisions; empty for other items. */
export function privateStudyItemCacheKey(item: UserWordbookSource | null | undefined, type?: ContentType, id?: string): string {
  const source = privateWordbookSourceFromProgress(item)
  const identity = type ? studyItemCacheKey(type, id ?? entityIdOf(item, type)) : studyItemCacheKey(item, id)
  return source && identity ? `${identity}|${source.wordbookId}:${source.revisionId}:${source.userEntryId}` : ''
}
