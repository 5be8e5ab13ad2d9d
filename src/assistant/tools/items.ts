import { getLearningItemByTargetKey, getLearningItemsByIds, searchDictionary } from '../../cloud/content.ts'
import { AppError } from '../../cloud/errors.ts'
import { entityIdOf, entityTypeOf, fieldOf } from '../../engine/items.ts'
import type { ContentType, StudyItem } from '../../engine/types.ts'
import { isUuid } from '../../engine/uuid.ts'
import { WORDS } from '../../learning/current-book.ts'
import { studyItemCache } from '../../learning/item-cache.ts'
import { openedWordbook } from '../../library/own/wordbook-items.ts'
import { normalize } from './keys.ts'
import { described, freeObject } from './schema.ts'
import { run, type ToolContext } from './tool.ts'

/** A word or phrase as the private library finds it again: with its official key, and what lists show of it. */
export interface NamedItem {
  content_type: ContentType
  target_key: string
  display_text: string
  meaning_zh: string
  ipa_us?: string
  ipa_uk?: string
}

const KEY = /^phr_[0-9a-f]{16}$/

/** The official item of an id, a phrase's key, or a text as people write it. */
async function official(type: 'word' | 'phrase', name: string): Promise<NamedItem | null> {
  if (type === 'word') {
    const row = isUuid(name) ? (await getLearningItemsByIds([name], [])).words[0] : await getLearningItemByTargetKey('word', name)
    if (!row || !('normalized_lemma' in row)) return null
    const { normalized_lemma: target_key, lemma: display_text, raw_meaning, ipa_us, ipa_uk } = row
    return { content_type: type, target_key, display_text, meaning_zh: raw_meaning ?? '', ipa_us: ipa_us ?? '', ipa_uk: ipa_uk ?? '' }
  }
  if (!isUuid(name) && !KEY.test(name)) {
    const found = (await searchDictionary(name, 10)).find(row => row.phrase_id && normalize(row.display_text) === normalize(name))
    return found
      ? { content_type: type, target_key: found.target_key, display_text: found.display_text, meaning_zh: found.meaning_zh }
      : null
  }
  const row = isUuid(name) ? (await getLearningItemsByIds([], [name])).phrases[0] : await getLearningItemByTargetKey('phrase', name)
  if (!row || !('phrase_key' in row)) return null
  return { content_type: type, target_key: row.phrase_key, display_text: row.display, meaning_zh: row.meaning_zh ?? '' }
}

/** An entry of the learner's own books that is no official item, as far as the page has read them. */
function ownEntry(name: string): NamedItem | null {
  const isMeant = ({ contentType, word }: StudyItem) => contentType === 'unmatched' && normalize(word) === normalize(name)
  const item = [...WORDS, ...openedWordbook.items, ...studyItemCache.values()].find(isMeant)
  return item ? { content_type: 'unmatched', target_key: item.contentId, display_text: item.word, meaning_zh: item.meaning ?? '' } : null
}

/**
 * The item that the model speaks of, whatever it calls it: many take a phrase for a word, and a word of the learner's own for either. What no book
 * has is taken as it is written.
 */
export async function namedItem(context: ToolContext, type: ContentType | undefined, name: string): Promise<NamedItem> {
  const written = name.normalize('NFKC').trim().replace(/\s+/g, ' ')
  const own = ownEntry(written)
  if (type === 'unmatched') return own ?? { content_type: type, target_key: written, display_text: '', meaning_zh: '' }
  const found = await run(context, async () => {
    const [first, second] = type === 'phrase' ? (['phrase', 'word'] as const) : (['word', 'phrase'] as const)
    return (await official(first, written)) ?? (await official(second, written)) ?? own
  })
  if (found) return found
  if (isUuid(written) || KEY.test(written)) throw new AppError('没有找到笔记对应的真实词条', { code: 'CONTENT_NOT_FOUND' })
  return { content_type: 'word', target_key: normalize(written), display_text: written, meaning_zh: '' }
}

/** How the model names an item: by its text, or with whatever a reading tool has told of it. */
export const itemSchema = described(freeObject, '{word}，或查询结果里的那一项')

const KEYS = ['target_key', 'targetKey', 'officialKey', 'phrase_key', 'phraseKey', 'normalized_lemma', 'normalizedLemma']
const TEXTS = ['word_text', 'display_text', 'word', 'lemma', 'display']

/** What a reading tool has told of an item, as the private library takes it. It is called what it is: the user agrees to a name. */
export async function givenItem(context: ToolContext, item: Record<string, unknown>): Promise<Record<string, unknown> & NamedItem> {
  const type = entityTypeOf(item)
  const key = fieldOf(item, KEYS) ?? entityIdOf(item)
  const named = await namedItem(context, key || type !== 'word' ? type : undefined, String(key || fieldOf(item, TEXTS) || ''))
  const [shown, meaning] = [fieldOf(item, TEXTS), fieldOf(item, ['meaning_zh', 'raw_meaning', 'meaning'])]
  return {
    ...item,
    ...named,
    contentType: named.content_type,
    display_text: named.display_text || String(shown ?? ''),
    meaning_zh: String(meaning ?? named.meaning_zh),
  }
}
