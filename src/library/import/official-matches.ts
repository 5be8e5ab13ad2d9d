import { previewUserVocabularyMatches } from '../../cloud/wordbooks.ts'
import { normalizePreviewMatches, type VocabularyImportItem } from './vocabulary-rows.ts'

/** A word with another form or spelling of it, as in “colour (color)”, “wolf (wolves)” and “grey/gray”. */
const WITH_ANOTHER = /^(([a-z])[a-z'-]*)(?: ?\(\2[a-z.]+\)|\/\2[a-z.]+)$/i

/** Entries with the official content that the backend finds for them. */
export async function matchOfficialContent<Item extends VocabularyImportItem>(items: readonly Item[]) {
  const texts = items.map(({ inputText, lexicalType, meaningZh }) => ({
    input_text: inputText.replace(WITH_ANOTHER, '$1'),
    lexical_type: lexicalType,
    meaning_zh: meaningZh,
  }))
  return normalizePreviewMatches(items, await previewUserVocabularyMatches(texts))
}
