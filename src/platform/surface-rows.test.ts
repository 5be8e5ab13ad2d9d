/*
 * Pins down the rows that the learning surfaces get: which study items become a row, how texts are
 * trimmed and cut, which pronunciation is shown, and what counts towards the fingerprint.
 */
import { beforeEach, expect, it } from 'vitest'
import { defaultState, replaceState, state } from '../core/state.ts'
import type { StudyItem } from '../engine/types.ts'
import {
  fingerprintFrom,
  fingerprintText,
  type LearningSurfaceRow,
  learningSurfaceIpa,
  learningSurfaceQueue,
  NO_ROWS,
} from './surface-rows.ts'

// The accent lives in shared state, and one test changes it; without a fresh state the choice
// would reach the next test.
beforeEach(() => replaceState(defaultState()))

const item = (contentId: string, fields: Partial<StudyItem> = {}): StudyItem => ({
  contentType: 'word',
  contentId,
  word: contentId,
  normalizedLemma: contentId,
  meaning: '',
  sourceOrder: 1,
  ...fields,
})

it('has a row for each item that has a text, once, with what belongs to the account marked', () => {
  // Five items leave two rows: the second "isle" repeats the first, one has a blank word and one
  // is empty. The phrase shares the id "isle" but stays, as its type differs.
  const items = [
    item('isle', { word: ' isle ', meaning: 'n. 小岛\n  海岛；v. 使成岛', bookName: '中考词汇' }),
    item('isle'),
    item('blank', { word: ' ' }),
    item(''),
    item('isle', { contentType: 'phrase', word: 'x'.repeat(200), userWordbookId: 'mine', userWordbookTitle: '我的词' }),
  ]
  const rows = learningSurfaceQueue(items)
  expect(rows.map(({ display, source, privateContent }) => [display.length, source, privateContent])).toEqual([
    [4, '中考词汇', false],
    [160, '我的词', true],
  ])
  expect(rows[0].meaning).not.toMatch(/\n| {2}/)
})

it('shows the pronunciation in the chosen accent, or the one that is known', () => {
  const both = { ipaUs: '/tʌˈmeɪɾoʊ/', ipaUk: 'təˈmɑːtəʊ' }
  const shown = (fields: Partial<StudyItem>) => learningSurfaceIpa(item('tomato', fields))
  // The default state picks the American form, where the tap ɾ is shown as a plain t.
  expect([shown(both), shown({ ipa: ' /a/ ' }), shown({})]).toEqual(['/tʌˈmeɪtoʊ/', '/a/', ''])
  state.settings.accent = 'en-GB'
  // With only the other accent known, that one is shown. Slashes are added around the text after
  // the cut, so 200 letters become 120 between two slashes.
  expect([shown(both), shown({ ipaUs: 'b' }), shown({ ipaUk: 'c'.repeat(200) })]).toEqual(['/təˈmɑːtəʊ/', '/b/', `/${'c'.repeat(120)}/`])
})

it('tells content apart by its fingerprint, and not by what was learned', () => {
  const row: LearningSurfaceRow = {
    contentType: 'word',
    contentId: '1',
    display: 'abc',
    meaning: '',
    ipa: '',
    source: '',
    dueAt: 0,
    privateContent: false,
  }
  const fingerprint = (rows: readonly LearningSurfaceRow[]) => fingerprintText(fingerprintFrom(NO_ROWS, rows))
  // The exact texts are fixed here, so any change to how the fingerprint is computed fails these
  // lines, even if it still tells rows apart.
  expect(fingerprint([])).toBe('ztntfp')
  expect(fingerprint([row])).toBe('89muzn')
  expect(fingerprint([{ ...row, dueAt: 5 }])).toBe('89muzn')
  expect(fingerprint([{ ...row, privateContent: true }])).not.toBe('89muzn')
})
