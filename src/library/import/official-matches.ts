import { previewUserVocabularyMatches } from '../../cloud/wordbooks.ts'
import { normalizePreviewMatches, type VocabularyImportItem } from './vocabulary-rows.ts'

/** Entries with the official content that the backend finds for them. */
export async function matchOfficialContent<Item extends VocabularyImportItem>(items: readonly Item[]) {
  const texts = items.map(({ inputText, lexicalType, meaningZh }) => ({
    input_text: inputText,
    lexical_type: lexicalType,
    meaning_zh: meaningZh,
  }))
  return normalizePreviewMatches(items, await previewUserVocabularyMatches(texts))
}
