/*
 * Opens a saved favourite by turning its record into a search hit and handing that to the
 * resolver. The entry in the reader's own word book is looked up first and travels along as
 * `local_item`. `pinPage` is taken before any waiting, so a reader who has left the page gets
 * neither the entry nor an error.
 */
import { failureText, inTime, NEWS_MS } from '../core/failure.ts'
import { toast } from '../core/page/display.ts'
import { pinPage } from '../core/pin.ts'
import type { StudyItem } from '../engine/types.ts'
import { loadRevision, userWordbookItems } from '../library/own/wordbook-items.ts'
import type { LibraryItem } from '../private_library/target.ts'
import { openGlobalDictionaryResult } from './resolve.ts'
import { prepareDictionary } from './search.ts'

/** The favourite as it stands in the own word book that it was taken from. */
async function inOwnBook({ user_wordbook_id: book, revision_id: revision, ...record }: LibraryItem): Promise<StudyItem | undefined> {
  if (!book || !revision) return undefined
  const { record: content, refresh } = await loadRevision(book, revision)
  // The refresh goes on by itself; its failure would otherwise be an unhandled rejection.
  refresh?.catch(() => {})
  return userWordbookItems(content.data).find(item =>
    record.revision_item_id ? item.revisionItemId === record.revision_item_id : item.userEntryId === record.user_entry_id,
  )
}

/** Opens the full detail of a favourite, or of a word in a personal word book. */
export async function openFavoriteLibraryItem(record: LibraryItem) {
  const current = pinPage()
  prepareDictionary()
  // A slow or failed word book costs only `local_item`; the record's own text still opens.
  const local_item = await inTime(() => inOwnBook(record), NEWS_MS).catch(() => undefined)
  if (!current()) return
  const { content_type, target_key, user_entry_id, revision_id: _, ...shown } = record
  const result_key = content_type === 'unmatched' ? `user:${user_entry_id || target_key}` : `pack:${content_type}:${target_key}`
  const hit = { ...shown, content_type, target_key, user_entry_id, result_key, local_item, source_label: '我的收藏', match_score: 0 }
  try {
    await openGlobalDictionaryResult(hit, current)
  } catch (error) {
    if (current()) toast(failureText(error, '词条详情打开失败'))
  }
}
