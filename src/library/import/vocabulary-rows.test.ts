/*
 * Parses two pasted lines and lays two backend rows over them by position, one with an official
 * word and one without.
 */
import { expect, test } from 'vitest'
import { parsePastedVocabularyPairs } from './pasted-list.ts'
import { normalizePreviewMatches } from './vocabulary-rows.ts'

test('entries take the official content that the backend found', () => {
  const { items } = parsePastedVocabularyPairs('went 去\nzzz 无')
  const target = { matched_phrase_id: null, match_confidence: 1, official_meaning_zh: '去' }
  const go = { ...target, matched_word_id: 'w1', match_status: 'inflection' as const, matched_display: 'go' }
  // With both ids null, the row yields no candidate, and the entry falls back to `unmatched` and
  // null ids.
  const none = { ...go, matched_word_id: null, match_status: 'unmatched' as const, matched_display: '', official_meaning_zh: '' }
  const [went, zzz] = normalizePreviewMatches(items, [
    { ...go, source_order: 1, input_text: 'went', user_entry_id: null, candidates: [go] },
    { ...none, source_order: 2, input_text: 'zzz', user_entry_id: null, candidates: [] },
  ])
  expect(went).toMatchObject({
    matchStatus: 'inflection',
    matchedWordId: 'w1',
    matchedPhraseId: null,
    officialMeaningZh: '去',
    meaningZh: '去',
  })
  // The target type isn't in the row: it is `word` because `matched_word_id` is set.
  expect(went.candidates).toMatchObject([{ targetType: 'word', targetId: 'w1', displayText: 'go' }])
  expect(zzz).toMatchObject({ matchStatus: 'unmatched', matchedWordId: null, candidates: [] })
})
