import { previewUserVocabularyMatches } from '../../cloud/wordbooks.ts'
import { change } from '../../engine/change.ts'
import { type ImportEntry, importEntries } from './import-entry.ts'
import { misspeltWords } from './material-reader.ts'
import { normalizePreviewMatches, type VocabularyImportItem } from './vocabulary-rows.ts'

/** A word with another form or spelling of it, as in “colour (color)”, “friend(s)” and “grey/gray”. */
const WITH_ANOTHER = /^(([a-z])[a-z'-]*)(?: ?\(\2[a-z.]+\)|\((?:e?s|ren)\)|\/\2[a-z.]+)$/i

/** Names, abbreviations and what is joined by signs are none. */
const WORDS = /(?<![\p{L}\d_.'/-])[a-z]{4,30}(?![\p{L}\d_.'/-])/gu
const wordsOf = ({ inputText }: VocabularyImportItem): readonly string[] => inputText.match(WORDS) ?? []

/** Entries with the official content that the backend finds for them. */
export async function matchOfficialContent<Item extends VocabularyImportItem>(items: readonly Item[]) {
  const texts = items.map(({ inputText, lexicalType, meaningZh }) => ({
    input_text: inputText.replace(WITH_ANOTHER, '$1'),
    lexical_type: lexicalType,
    meaning_zh: meaningZh,
  }))
  const [matches, misspelt] = await Promise.all([previewUserVocabularyMatches(texts), misspeltWords(items.flatMap(wordsOf))])
  return normalizePreviewMatches(items, matches).map(item => ({
    ...item,
    misspelt: item.candidates.length > 0 ? undefined : wordsOf(item).find(word => misspelt.has(word)),
  }))
}

/** Links entries whose texts were corrected since anybody looked. Without an answer they stay as they are. */
export async function linkCorrected(entries: readonly ImportEntry[]) {
  const corrected = entries.filter(({ asFound, inputText }) => !asFound && inputText)
  if (corrected.length === 0) return
  const texts = corrected.map(({ inputText }) => inputText)
  const found = importEntries(await matchOfficialContent(corrected).catch(() => []))
  for (const [i, { candidates, choice, foundFor, misspelt }] of found.entries()) {
    if (corrected[i].inputText === texts[i]) change(corrected[i], { candidates, choice, foundFor, misspelt, asFound: true })
  }
}
