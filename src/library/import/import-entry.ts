import type { MatchStatus } from '../../cloud/wordbooks.ts'
import { normalizeVocabularyText } from '../../engine/spelling.ts'
import type { StudyItem } from '../../engine/types.ts'
import { isRenamed } from '../../learning/word-details.ts'
import { correctedEntry } from '../own/corrected-entry.ts'
import { completeVocabularyMeaning } from './complete-entry.ts'
import { lexicalTypeOf, type VocabularyImportItem, type VocabularyMatch, type VocabularyMatchCandidate } from './vocabulary-rows.ts'

/** An entry of the book, as it can still be changed. */
export interface ImportEntry extends VocabularyImportItem {
  /** By what the source of its draft knows it, whatever its texts are by now. */
  from?: string
  /** The official words and phrases that it can be linked to. */
  candidates: readonly VocabularyMatchCandidate[]
  /** The chosen one's place among them; -1: none. */
  choice: number
  /** The texts for which they were found, and whether the entry still has these: only then it is linked. */
  foundFor: string
  asFound: boolean
  /** The first of its words that seems to have a typing error, where nothing was found. */
  misspelt?: string
  /** How it came up in a material. */
  material?: { source_kind: string; frequency: number; observed_forms: string[] }
}

const textsOf = ({ inputText, normalizedText }: VocabularyImportItem) => `${normalizeVocabularyText(inputText)}\n${normalizedText}`

/** Entries with what was found for them, linked to the best of it. */
export const importEntries = <Item extends VocabularyImportItem>(matched: readonly (Item & VocabularyMatch)[]): ImportEntry[] =>
  matched.map(item => {
    const { matchStatus, matchedWordId, matchedPhraseId, officialMeaningZh, ...entry } = item
    const target = matchedWordId ?? matchedPhraseId
    const choice = entry.candidates.findIndex(({ targetId }) => targetId === target)
    return { ...entry, choice, foundFor: textsOf(item), asFound: true }
  })

/** The texts of a full entry follow from what it holds. */
export function takeCompleteEntry(entry: VocabularyImportItem) {
  const { completeEntry: whole } = entry
  if (!whole) return
  entry.inputText = whole.display
  entry.normalizedText = normalizeVocabularyText(whole.lemma)
  entry.lexicalType = whole.lexical_type
  entry.meaningZh = completeVocabularyMeaning(whole)
}

/** The entry of a book that is there already, corrected and linked as it is. */
export function savedEntry(item: StudyItem, i: number): ImportEntry {
  const { contentType, contentId: targetId, word: inputText, officialText, completeEntry, userEntryId } = item
  const normalizedText = normalizeVocabularyText(inputText)
  const meaningZh = item.userMeaningZh || item.meaning
  const entry: VocabularyImportItem = {
    sourceOrder: i + 1,
    lineNumber: 0,
    inputText,
    normalizedText,
    lexicalType: lexicalTypeOf(normalizedText),
    meaningZh,
  }
  if (completeEntry) {
    entry.completeEntry = correctedEntry(completeEntry, inputText, meaningZh)
    takeCompleteEntry(entry)
  }
  const matchStatus = item.matchStatus as MatchStatus
  const link = { targetId, matchStatus, displayText: officialText || inputText, meaningZh: '', confidence: 1 }
  const candidates = contentType === 'unmatched' || isRenamed(item) ? [] : [{ ...link, targetType: contentType }]
  // “saw” may stand there for “see” as well.
  const from = `${userEntryId} ${completeEntry?.lemma ?? ''}`
  return { ...entry, from, candidates, choice: candidates.length - 1, foundFor: textsOf(entry), asFound: true }
}

/** After a correction: a link belongs to the word for which it was found. */
export function checkLink(entry: ImportEntry) {
  entry.asFound = textsOf(entry) === entry.foundFor
}

export const linkOf = ({ asFound, candidates, choice }: ImportEntry): VocabularyMatchCandidate | undefined =>
  asFound ? candidates[choice] : undefined

export const isMisspelt = ({ misspelt, asFound }: ImportEntry) => asFound && Boolean(misspelt)

/** Chinese signs that tell nothing of what a meaning is about; `private.signs_of` knows the same. */
const COMMON = '的地得了使人在不一上下以为者物事某被把和与或中'
const tells = (sign: string) => sign >= '\u4e00' && sign <= '\u9fff' && !COMMON.includes(sign)

/** Whether its meaning has nothing in common with that of the linked word: it may be another line's, or the entry another word. */
export function isDoubtful(entry: ImportEntry): boolean {
  const official = linkOf(entry)?.meaningZh ?? ''
  let isOther = false
  // All entries are asked with each letter that is typed: most have the first sign in common.
  for (const sign of official && entry.meaningZh) {
    if (!tells(sign)) continue
    if (official.includes(sign)) return false
    isOther = true
  }
  return isOther && [...official].some(tells)
}
