import { AppError } from '../cloud/errors.ts'
import { entityIdOf, entityTypeOf, fieldOf } from '../engine/items.ts'
import type { ContentType, ItemIdentity } from '../engine/types.ts'
import { isUuid } from '../engine/uuid.ts'

/** What favourites, notes and reports know an item by, whichever book or page it was met on. */
export interface Target {
  content_type: ContentType
  /** A word's official spelling, a phrase's official key, the id of an own entry. */
  target_key: string
  word_id: string | null
  phrase_id: string | null
  user_entry_id: string | null
}

/** An item with what its row in a list shows. */
export interface LibraryItem extends Target {
  display_text: string
  meaning_zh: string
  ipa_us: string
  ipa_uk: string
  source_label: string
  search_pack_version: string
  user_wordbook_id: string | null
  revision_id: string | null
  revision_item_id: string | null
}

/** What can be kept: an item of the application, or what the library itself has of one. */
export type Keepable = ItemIdentity | Pick<Target, 'content_type' | 'target_key'>

const PHRASE_KEY = /^phr_[0-9a-f]{16}$/

/** Rows, study items and dictionary hits spell them differently. The official key comes first: one word has one star in all books. */
const KEYS: Record<ContentType, readonly string[]> = {
  word: ['target_key', 'officialKey', 'normalizedLemma', 'normalized_lemma', 'word', 'lemma', 'display_text'],
  phrase: ['target_key', 'officialKey', 'phraseKey', 'phrase_key'],
  unmatched: ['target_key'],
}

const invalid = (message: string) => new AppError(message, { code: 'INVALID_TARGET', status: 400 })

export function targetOf(item: object): Target {
  const type = entityTypeOf(item)
  const id = entityIdOf(item)
  const named = fieldOf(item, KEYS[type])
  const key = String(named ?? (type === 'word' ? '' : id))
    .normalize('NFKC')
    .trim()
  if (!key || key.length > 300 || /[\0-\x1f\x7f]/.test(key)) throw invalid('词条标识无效')
  if (type === 'phrase' && !PHRASE_KEY.test(key) && !isUuid(key)) throw invalid('词组标识无效')
  if (type === 'unmatched' && !isUuid(key)) throw invalid('导入词条标识无效')
  const own = isUuid(id) ? id.toLowerCase() : null
  // “US” isn't “us”: only such entries of the dictionary have a key with capitals.
  const isOfficial = type === 'word' && fieldOf(item, ['target_key', 'officialKey']) === named
  return {
    content_type: type,
    target_key: type === 'phrase' || isOfficial ? key : key.toLocaleLowerCase('en-US'),
    word_id: type === 'word' ? own : null,
    phrase_id: type === 'phrase' ? own : null,
    user_entry_id: type === 'unmatched' ? key.toLowerCase() : null,
  }
}

/** Whether anything can be kept of an item. */
export function hasTarget(item: object): boolean {
  try {
    return Boolean(targetOf(item))
  } catch {
    return false
  }
}

export type TargetKey = `${ContentType}:${string}`
export const keyOfTarget = ({ content_type, target_key }: Pick<Target, 'content_type' | 'target_key'>): TargetKey =>
  `${content_type}:${target_key}`
export const targetKey = (item: Keepable): TargetKey => keyOfTarget(targetOf(item))

/** Any item as the private library keeps it. */
export function favoriteLibraryItem(item: object): LibraryItem {
  const target = targetOf(item)
  const text = (...names: string[]) => String(fieldOf(item, names) ?? '').trim()
  const id = (...names: string[]) => {
    const value = fieldOf(item, names)
    return isUuid(value) ? value : null
  }
  return {
    ...target,
    display_text: text('display_text', 'word', 'lemma', 'displayText', 'display') || target.target_key,
    meaning_zh: text('meaning_zh', 'meaning', 'raw_meaning', 'meaningZh'),
    ipa_us: text('ipa_us', 'ipaUs'),
    ipa_uk: text('ipa_uk', 'ipaUk'),
    source_label: text('source_label', 'userWordbookTitle', 'bookName'),
    search_pack_version: text('search_pack_version', 'pack_version', 'packVersion'),
    user_wordbook_id: id('user_wordbook_id', 'userWordbookId'),
    revision_id: id('revision_id', 'revisionId'),
    revision_item_id: id('revision_item_id', 'revisionItemId'),
  }
}
