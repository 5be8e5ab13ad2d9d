import { getLearningItemByTargetKey, getLearningItemsByIds } from '../cloud/content.ts'
import type { PhraseItemRow } from '../cloud/content-rows.ts'
import { AppError } from '../cloud/errors.ts'
import { inTime, NEWS_MS } from '../core/failure.ts'
import { pinPage } from '../core/pin.ts'
import { state } from '../core/state.ts'
import { identified } from '../engine/items.ts'
import type { ItemIdentity, StudyItem } from '../engine/types.ts'
import { WORD_ID_MAP, WORDS } from '../learning/current-book.ts'
import { currentStudyContentByIdentity } from '../learning/item-content.ts'
import { isPrivateStudyContent } from '../learning/progress.ts'
import { phraseStudyItemFromRow, type WordRow, wordStudyItemFromRow } from '../learning/study-items.ts'
import { loadPrivateFavorites } from '../private_library/star.ts'
import { openQuickStudy } from '../study/preview.ts'
import { type DictionarySearchResult, isWrittenApart, normalizeDictionarySearchText } from './hits.ts'
import { lookupMeaning } from './lookup-senses.ts'
import { metadata } from './search-pack.ts'

// From a dictionary hit to the item whose detail the study screen shows.

/** An item made of the hit alone. */
export function dictionaryFallbackStudyItem(hit: DictionarySearchResult): StudyItem {
  const { content_type: contentType, target_key: officialKey = '', display_text: word, meaning_zh: meaning, source_label: book_name } = hit
  const normalized = word.toLowerCase()
  if (contentType === 'unmatched') {
    const contentId = hit.user_entry_id ?? ''
    const bookName = book_name || '我的导入词书'
    return { contentType, contentId, userEntryId: contentId, word, normalizedLemma: normalized, meaning, bookName, sourceOrder: 0 }
  }
  const id = `pack:${officialKey || word}`
  const item =
    contentType === 'phrase'
      ? phraseStudyItemFromRow({
          phrase_id: hit.phrase_id || id,
          phrase_key: officialKey,
          display: word,
          normalized,
          meaning_zh: meaning,
          book_name,
        })
      : wordStudyItemFromRow({
          word_id: hit.word_id || id,
          lemma: word,
          normalized_lemma: normalized,
          raw_meaning: meaning,
          ipa_us: hit.ipa_us,
          ipa_uk: hit.ipa_uk,
          book_name,
        })
  return { ...item, packPreviewUnresolved: true, officialKey }
}

const isPhrase = (row: WordRow | PhraseItemRow): row is PhraseItemRow => 'phrase_id' in row
const itemOfRow = (row: WordRow | PhraseItemRow) => (isPhrase(row) ? phraseStudyItemFromRow(row) : wordStudyItemFromRow(row))

/** The loaded book's own item for an official key. */
function inBook(contentType: string, key: string): StudyItem | undefined {
  const keyOf = ({ phraseKey, normalizedLemma, officialKey, word }: StudyItem) =>
    contentType === 'phrase' ? phraseKey || officialKey : normalizeDictionarySearchText(normalizedLemma || officialKey || word)
  return WORDS.find(item => item.contentType === contentType && keyOf(item)?.trim() === key)
}

const spelled = (text: string) => normalizeDictionarySearchText(text).trim()

/** What the device has of the item. An own entry “leaves” counts for “leaf”, but is no card of it. */
function onDevice({ contentType, contentId }: ItemIdentity, key: string, text: string): StudyItem | undefined {
  const loaded = WORD_ID_MAP.get(contentId)
  const ofId = () => (loaded?.contentType === contentType ? loaded : currentStudyContentByIdentity({ contentType, contentId }))
  const found = contentId ? ofId() : key && inBook(contentType, key)
  if (!found || (contentType !== 'unmatched' && isPrivateStudyContent(found) && spelled(found.word) !== spelled(text))) return undefined
  return found
}

async function fromBackend({ contentType, contentId }: ItemIdentity, key: string): Promise<StudyItem | undefined> {
  if (contentType === 'unmatched') return undefined
  const ask = async (signal: AbortSignal) => {
    const named = key && (await getLearningItemByTargetKey(contentType, key, { signal }))
    if (named) return itemOfRow(named)
    if (!contentId) return undefined
    const phrase = contentType === 'phrase'
    const { words, phrases } = await getLearningItemsByIds(phrase ? [] : [contentId], phrase ? [contentId] : [], { signal })
    const [row] = [...words, ...phrases]
    return row && itemOfRow(row)
  }
  // The hit says enough to open it.
  return inTime(ask, NEWS_MS).catch(() => undefined)
}

/**
 * The item that a hit stands for, in a copy of its own: the loaded book's, that of an earlier visit, the backend's, or one made of the hit
 * alone. Null when nobody wants it any more.
 */
export async function resolveGlobalDictionaryResult(hit: DictionarySearchResult, wanted = () => true): Promise<StudyItem | null> {
  const here = pinPage()
  const identity = identified(hit)
  const key = hit.target_key?.trim() ?? ''
  const found = isWrittenApart(hit)
    ? undefined
    : (hit.local_item ?? onDevice(identity, key, hit.display_text) ?? (await fromBackend(identity, key)))
  if (!here() || !wanted()) return null
  const item = found ?? dictionaryFallbackStudyItem(hit)
  if (!item.word || !item.contentId) throw new AppError('该词条暂时无法打开')
  return { ...item, ...meaningsOf(item, hit) }
}

/** What the hit adds to the item's own meaning. */
function meaningsOf(item: StudyItem, hit: DictionarySearchResult): Partial<StudyItem> {
  const own = hit.result_key.startsWith('user:')
  const isPrivate = isPrivateStudyContent(item)
  // “Polish” has nothing of “polish”.
  if (isWrittenApart(hit)) return { sourceMeaningOnly: true, meaning: hit.meaning_zh }
  const full = lookupMeaning(hit)
  // The detail shows it as it stands.
  if (full && !isPrivate && !item.completeEntry) return { sourceMeaningOnly: true, meaning: full, dictionaryMeaning: full }
  const meaning = hit.meaning_zh && (own || !item.meaning) ? hit.meaning_zh : item.meaning
  const adds = !full && !own && !isPrivate && hit.content_type === 'word' && hit.meaning_zh
  return adds ? { meaning, dictionaryMeaning: hit.meaning_zh } : { meaning }
}

/** Opens the full detail of a hit. False when it is not wanted any more. */
export async function openGlobalDictionaryResult(hit: DictionarySearchResult, wanted?: () => boolean): Promise<boolean> {
  const item = await resolveGlobalDictionaryResult(hit, wanted)
  if (!item) return false
  openDetail(item)
  return true
}

/** Opens the full detail of an item. */
export function openDetail(item: StudyItem) {
  openQuickStudy(item, state.route)
  if (!item.packPreviewUnresolved) return
  void loadPrivateFavorites()
  metadata().then(
    pack => {
      item.packVersion = pack.contentVersion ?? ''
    },
    () => {},
  )
}
