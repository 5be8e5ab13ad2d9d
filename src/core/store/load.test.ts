/*
 * Checks how saved copies of the state are chosen and converted. The first tests fill a stubbed
 * localStorage and go through the whole load, so they cover parsing, order by time and migration
 * of the oldest key. The later ones hand a record straight to the conversion and compare only the
 * fields that matter to the case.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { defaultState } from '../state.ts'
import { loadState, stateFrom } from './load.ts'

const stored = new Map<string, string>()
/**
 * A string is stored as it stands, so that a case can hold cut-off JSON or JSON of the wrong
 * shape.
 */
const save = (key: string, copy: unknown) => stored.set(key, typeof copy === 'string' ? copy : JSON.stringify(copy))
beforeEach(() => {
  stored.clear()
  // A key that wasn't saved gives null, as the real storage does.
  vi.stubGlobal('localStorage', { getItem: (key: string) => stored.get(key) ?? null })
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

describe('the saved copy that is taken', () => {
  // Without a time the copy counts as saved at 0.
  const named = (title: string, stateSavedAt?: number) => ({ stateSavedAt, library: { activeUserWordbookTitle: title } })
  // In the third case the copy with time 99 can't be parsed and 'b' has no time, so 'c' wins with
  // 1 against 0. On equal times the order of the keys in the loader decides, not the order in
  // which the case lists them.
  it.each([
    ['the newest', { quillora_state: named('a', 5), quillora_v03: named('b', 9), quillora_v02: named('c', 2) }, 'b'],
    ['on equal times the current one', { quillora_v03: named('b', 5), quillora_state: named('a', 5) }, 'a'],
    ['the newest sound one', { quillora_state: '{"stateSavedAt":99,"libr', quillora_v03: named('b'), quillora_v02: named('c', 1) }, 'c'],
    ['none of another shape', { quillora_state: '[1]', quillora_v03: '"text"', quillora_v02: named('c') }, 'c'],
    ['none', {}, null],
  ])('%s', (_, copies, title) => {
    for (const [key, copy] of Object.entries(copies)) save(key, copy)
    expect(loadState().library.activeUserWordbookTitle).toBe(title)
  })

  it('is none when the browser keeps nothing for the page', () => {
    // Reading a key now throws a TypeError, which the loader has to catch for each key.
    vi.stubGlobal('localStorage', undefined)
    expect(loadState()).toMatchObject({ ...defaultState(), installDate: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) })
  })
})

it('reads the oldest format: bare counts for days, and no account', () => {
  save('quillora_v02', { cloudProfile: { id: 'x' }, activity: { '2026-01-02': 7 }, study: {}, settings: { dailyNew: 12 } })
  const state = loadState()
  // The bare 7 becomes the day's total, and the other counters and lists are filled with zeros and
  // empty arrays.
  expect(state.activity['2026-01-02']).toMatchObject({ totalActions: 7, newLearned: 0, newWordIds: [], updatedAt: 0 })
  // The study had no filter: migration sets 'today', which the conversion then turns into 'new'.
  expect(state).toMatchObject({ cloudProfile: null, study: { filter: 'new' }, settings: { dailyNew: 12 } })
})

// Each row holds a name, the saved part and what must come out. Some rest on a detail:
// 'constructor' is a name that plain objects inherit, so a lookup without an own-property check
// would accept it as a theme. The day without a time is pending with 1, the other with its own 5.
// A single unknown route empties the whole stack.
it.each<[string, object, object]>([
  ['text size 1 of the older scale', { settings: { studyFontLevel: 1 } }, { settings: { studyFontLevel: 2 } }],
  ['text size 1 of the present scale', { settings: { studyFontLevel: 1, fontScaleVersion: 2 } }, { settings: { studyFontLevel: 1 } }],
  [
    'unknown choices',
    { settings: { themeKey: 'constructor', reviewHistoryDays: 45, detailReadAloudMode: 'all' } },
    { settings: { themeKey: 'clear-blue', reviewHistoryDays: 60, detailReadAloudMode: 'word' } },
  ],
  [
    'an order with repeated, unknown and missing tabs',
    { settings: { itemStudyTabOrder: ['notes', 'x', 'roots', 'notes'] } },
    { settings: { itemStudyTabOrder: ['notes', 'roots', 'collocations', 'inflections', 'derivatives', 'synonyms'] } },
  ],
  ['an older book code', { library: { selectedBookCode: 'cet4_2025' } }, { library: { selectedBookCode: 'cet4' } }],
  [
    'a book that was chosen on another page',
    { library: { selectedBookCode: 'ielts' }, settings: { selectedBookCode: 'cet4', changedAt: { selectedBookCode: 5 } } },
    { library: { selectedBookCode: 'cet4' } },
  ],
  ['the book of the settings', { settings: { selectedBookCode: 'gaokao_2027' } }, { library: { selectedBookCode: 'gaokao' } }],
  [
    'an unsent change of the settings',
    { pendingSync: { settingsDirty: true }, settings: { dailyNew: 20, updatedAt: 8 } },
    { pendingSync: { settings: { dailyNew: 8 } } },
  ],
  [
    'days that an older version had to send',
    { pendingSync: { dailyDirty: true }, activity: { '2026-01-02': { updatedAt: 5 }, '2026-01-03': {} } },
    { pendingSync: { daily: { '2026-01-02': 5, '2026-01-03': 1 } } },
  ],
  [
    'a detail card without its answer',
    { study: { phase: 'ITEM_STUDY', question: { itemId: 'q' }, filter: 'due' } },
    { study: { phase: 'QUESTION', question: null, filter: 'review' } },
  ],
  [
    'a page that no longer exists',
    { route: 'lessons-of-old', ui: { routeStack: ['home', 'statistics-of-old'] } },
    { route: 'home', ui: { routeStack: [] } },
  ],
  ['the account of an older copy', { cloudProfile: { id: 'ann' } }, { cloudOwnerId: 'ann', runtimeOwnerId: 'ann' }],
])('puts into its present form: %s', (_, saved, expected) => {
  expect(stateFrom(saved as Record<string, unknown>)).toMatchObject(expected)
})

it('keeps valid progress, dates what lacks a time, and drops what is none', () => {
  // The first entry has only the time of its last review, 50, which must become both its update
  // time and its first study. The second isn't a record and must go.
  const progress = { 'id:a': { wordId: 'a', lastReviewed: 50 }, 'id:b': null }
  const state = stateFrom({ progress })
  expect(Object.keys(state.progress)).toEqual(['id:a'])
  expect(state.progress['id:a']).toMatchObject({ updatedAt: 50, firstStudied: 50, wrongCount: 0, contentId: 'a' })
  const entry = state.progress['id:a']
  // A second pass over valid progress must return the very same object, not an equal copy.
  expect(stateFrom({ ...state }).progress['id:a']).toBe(entry)
})
