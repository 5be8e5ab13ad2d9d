/*
 * Checks how records of several spellings get a content type and id, what entries of word books
 * count for, which cache keys result, and how IPA is rewritten for display.
 */
import { describe, expect, it } from 'vitest'
import { ENTRY_LINKS } from './entry-links.fixture.ts'
import { cleanEnglishDisplayIpa } from './ipa.ts'
import { countsFor, identified, privateStudyItemCacheKey, studyItemCacheKey } from './items.ts'

describe('type and id of an item', () => {
  // An unknown type falls back to word, and so does `constructor`, which a plain lookup would find
  // on the prototype of the table.
  it.each([
    [{ phrase_id: 7 }, 'phrase', '7'],
    [{ entityType: 'User-Entry ', userEntryId: ' e1 ' }, 'unmatched', 'e1'],
    [{ user_entry_id: 'e2' }, 'unmatched', 'e2'],
    [{ contentType: 'phrase', wordId: 'w', id: 'p' }, 'phrase', 'p'],
    [{ entityType: 'video', word_id: 'w' }, 'word', 'w'],
    [{ phraseId: 'p', userEntryId: 'e' }, 'phrase', 'p'],
    [{ content_type: 'constructor' }, 'word', ''],
    [{}, 'word', ''],
  ])('of %j', (item, contentType, contentId) => {
    expect(identified(item)).toEqual({ ...item, contentType, contentId })
  })

  it.each(ENTRY_LINKS)('of an entry %s', (_, links, contentType, contentId) => {
    expect(countsFor(links)).toEqual({ contentType, contentId })
  })

  it('makes keys that tell items apart', () => {
    const entry = { contentType: 'word' as const, contentId: '5', userEntryId: 'e', userWordbookId: 'b', revisionId: 'r' }
    expect([studyItemCacheKey(entry), studyItemCacheKey({ ...entry, contentId: '' })]).toEqual(['word:5', ''])
    // The private key leaves the revision out, yet needs one in the source.
    expect([privateStudyItemCacheKey(entry, entry), privateStudyItemCacheKey({ ...entry, revisionId: null }, entry)]).toEqual([
      'word:5|b:e',
      '',
    ])
  })
})

it('writes IPA as dictionaries for learners do', () => {
  expect(cleanEnglishDisplayIpa(' /ˈwɔːtɚ/ ')).toBe('ˈwɔːtər')
  // Before a stress mark ɚ gives its r after the mark, so ɚˈɹ ends as əˈrr.
  expect(cleanEnglishDisplayIpa('ɚˈɹɝɛɐɾᵻɚ')).toBe('əˈrrɜːreətɪər')
})
