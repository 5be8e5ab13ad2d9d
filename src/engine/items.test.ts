import { describe, expect, it } from 'vitest'
import { cleanEnglishDisplayIpa, normalizeStudyItemDisplayIpa } from './ipa.ts'
import { entityIdOf, entityTypeOf, privateStudyItemCacheKey, studyItemCacheKey, textOf } from './items.ts'

describe('type, id and text of an item', () => {
  it.each([
    [{ phrase_id: 7, display: 'give up' }, 'phrase', '7', 'give up'],
    [{ entityType: 'User-Entry ', userEntryId: ' e1 ', word: 'kelp' }, 'unmatched', 'e1', 'kelp'],
    [{ user_entry_id: 'e2', inputText: 'kelp forest' }, 'unmatched', 'e2', 'kelp forest'],
    [{ contentType: 'phrase', wordId: 'w', id: 'p', word: 'give in' }, 'phrase', 'p', 'give in'],
    [{ entityType: 'video', word_id: 'w', lemma: 'apple' }, 'word', 'w', 'apple'],
    [{ phraseId: 'p', userEntryId: 'e' }, 'phrase', 'p', ''],
    [{ content_type: 'constructor' }, 'word', '', ''],
    [null, 'word', '', ''],
  ])('of %j', (item, type, id, text) => {
    expect([entityTypeOf(item), entityIdOf(item), textOf(item)]).toEqual([type, id, text])
  })

  it('falls back to the type that the caller expects', () => {
    expect([entityTypeOf({}, 'phrase'), entityTypeOf({ id: 1 }, ''), entityTypeOf({ wordId: 1, contentType: 'word' }, 'phrase')]).toEqual([
      'phrase',
      'word',
      'word',
    ])
  })

  it('makes keys that tell items apart', () => {
    const entry = { contentType: 'word' as const, wordId: '5', userEntryId: 'e', userWordbookId: 'b', revisionId: 'r' }
    expect([studyItemCacheKey(entry), studyItemCacheKey('phrase', 5), studyItemCacheKey({ word: 'a' })]).toEqual(['word:5', 'phrase:5', ''])
    expect([privateStudyItemCacheKey(entry), privateStudyItemCacheKey({ ...entry, revisionId: null })]).toEqual(['word:5|b:r:e', ''])
  })
})

it('writes IPA as dictionaries for learners do', () => {
  expect(cleanEnglishDisplayIpa(' /ˈwɔːtɚ/ ')).toBe('ˈwɔːtər')
  expect(cleanEnglishDisplayIpa('ɚˈɹɝɛɐɾᵻɚ')).toBe('əˈrrɜːreətɪər')
  expect(normalizeStudyItemDisplayIpa({ word: 'bed', ipa_us: '/bɛd/' })).toEqual({ word: 'bed', ipaUs: 'bed', ipa_us: 'bed' })
  expect(normalizeStudyItemDisplayIpa({ word: 'bed' })).toEqual({ word: 'bed' })
})
