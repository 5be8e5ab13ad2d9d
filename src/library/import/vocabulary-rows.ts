import type { MatchCandidateRow, MatchRow, MatchStatus } from '../../cloud/wordbooks.ts'
import type { CompleteEntry } from '../../engine/complete-vocabulary.ts'

export type LexicalType = 'word' | 'phrase'

/** An entry on its way into a word book. */
export interface VocabularyImportItem {
  /** From 1, without gaps. */
  sourceOrder: number
  /** In the pasted text, from 1; 0 when the entry stands in no line. */
  lineNumber: number
  inputText: string
  normalizedText: string
  lexicalType: LexicalType
  meaningZh: string
  /** Only when the entry comes from a complete document. */
  completeEntry?: CompleteEntry
}

/** Something in a text or document that can't be taken over. */
export interface VocabularyImportIssue {
  /** 0 when it belongs to no line. */
  lineNumber: number
  message: string
  source: string
}

/** An official word or phrase that an entry can be linked to. */
export interface VocabularyMatchCandidate {
  targetType: LexicalType
  targetId: string
  matchStatus: MatchStatus
  displayText: string
  meaningZh: string
  confidence: number
}

/** An entry with what the backend found for it. */
export interface VocabularyMatch {
  matchStatus: MatchStatus
  /** At most one of the two is set. */
  matchedWordId: string | null
  matchedPhraseId: string | null
  officialMeaningZh: string
  /** What can be chosen, the best first. */
  candidates: VocabularyMatchCandidate[]
}

/** Of a word book. */
export const MOST_ENTRIES = 5000
export const MAX_HEADWORD = 300
export const MAX_MEANING = 1000
export const HAN = '\u3400-\u9fff\uf900-\ufaff'
export const CHINESE = new RegExp(`[${HAN}]`)
/** As lists have them: a café, (be) able to, What's up? No, thanks! be + adj. + of sb. */
export const HEADWORD = /^\(?\p{Script=Latin}[\p{Script=Latin}\d.,!?'\-\s/&()+]*$/u

// Headwords

export const lexicalTypeOf = (normalizedText: string): LexicalType => (normalizedText.includes(' ') ? 'phrase' : 'word')

// Matches

function candidateOf(row: MatchCandidateRow): VocabularyMatchCandidate[] {
  const targetId = row.matched_word_id ?? row.matched_phrase_id
  if (!targetId) return []
  const targetType = row.matched_word_id ? 'word' : 'phrase'
  const { match_status: matchStatus, matched_display: displayText, official_meaning_zh: meaningZh, match_confidence: confidence } = row
  return [{ targetType, targetId, matchStatus, displayText, meaningZh, confidence }]
}

/** Entries with the backend's answer for them, which is in their order. */
export const normalizePreviewMatches = <Item extends VocabularyImportItem>(
  items: readonly Item[],
  matches: readonly MatchRow[],
): (Item & VocabularyMatch)[] =>
  items.map((item, i) => {
    const row = matches[i]
    const [best] = row ? candidateOf(row) : []
    return {
      ...item,
      matchStatus: best?.matchStatus ?? 'unmatched',
      matchedWordId: best?.targetType === 'word' ? best.targetId : null,
      matchedPhraseId: best?.targetType === 'phrase' ? best.targetId : null,
      officialMeaningZh: best?.meaningZh ?? '',
      candidates: (row?.candidates ?? []).flatMap(candidateOf),
    }
  })
