/*
 * Checks the due, weak and daily lists and the book counts against progress put into the global
 * state. Each test starts from a default state at a fixed time, stores entries through
 * `setProgress` or changes marks and settings directly, and then reads the lists again. Several
 * tests change the state between reads, so they also check that lists follow replaced, removed and
 * merged entries. One of them compares 500 random steps with a full recount.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { defaultState, replaceState, state } from '../core/state.ts'
import { normalizeProgress } from '../engine/progress.ts'
import { seededRandom } from '../engine/question.ts'
import { DAY_MS } from '../engine/study-day.ts'
import type { ContentMark, ItemIdentity, ProgressEntry } from '../engine/types.ts'
import { bookProgressMetrics, progressSummary } from './counts.ts'
import { setStudyItems, WORD_ID_MAP } from './current-book.ts'
import { dayItems } from './day-items.ts'
import {
  allDueProgressEntries,
  allWeakProgressEntries,
  historicalDueProgressEntries,
  reviewHistoryRangeLabel,
  weakAttention,
} from './lists.ts'
import { reconcileProgressWithWords, setProgress } from './progress.ts'
import { wordStudyItemFromRow } from './study-items.ts'

/**
 * Noon on 10 March 2026, local time: the month counts from 0 here, whereas `at` takes it from 1.
 */
const now = new Date(2026, 2, 10, 12).getTime()
const at = (month: number, day: number, hour = 12) => new Date(2026, month - 1, day, hour).getTime()

beforeEach(() => {
  // Code that falls back on the current time must see `now`, or the expected days would depend on
  // when the tests run.
  vi.useFakeTimers({ now })
  replaceState(defaultState())
})

/** A reviewed word, due on the given day. */
function reviewed(fields: Partial<ProgressEntry>): ProgressEntry {
  // `fields` is spread last below, so a test can undo a pass or the stage, as the random test does
  // with the third pass.
  const passed = { day0Pass1Completed: true, day0Pass2Completed: true, day0Pass3Completed: true }
  return normalizeProgress({ firstStudied: at(1, 1), reviewStage: 1, ...passed, ...fields }, now)
}
/**
 * Passing another `key` stores a second entry for the same content id, which is how the tests make
 * duplicates.
 */
const word = (id: string, fields: Partial<ProgressEntry>, key = `id:${id}`) => {
  setProgress(key, reviewed({ contentType: 'word', contentId: id, ...fields }))
}
const ids = (records: readonly { identity: ItemIdentity }[]) => records.map(({ identity }) => identity.contentId)

it('has learnt a book with several entries of one word when the word is learnt', () => {
  // Four rows but two ids: `go`, `went` and `gone` share one, hence the total of 2. The id must
  // lead to the first row, `go`.
  setStudyItems(['go', 'went', 'gone', 'new'].map(lemma => wordStudyItemFromRow({ word_id: lemma === 'new' ? lemma : 'go', lemma })))
  expect(WORD_ID_MAP.get('go')?.word).toBe('go')
  word('go', {})
  expect(bookProgressMetrics()).toMatchObject({ total: 2, learned: 1, unseen: 1, complete: false })
  word('new', {})
  expect(bookProgressMetrics()).toMatchObject({ total: 2, learned: 2, unseen: 0, complete: true })
})

it('parts what is due at the edge of the review-history window', () => {
  // With 7 days the window starts 1 - 7 = -6 days from 10 March, on 4 March. `spaced` was last
  // reviewed on 6 February but fell due on 8 March and is expected inside, so a long interval
  // alone doesn't make backlog. `later` isn't due yet, and `known` is left out by its mark.
  word('today', { nextDue: at(3, 10, 9), actualReviewedAt: at(3, 4, 5) })
  word('yesterday', { nextDue: at(3, 9, 20), actualReviewedAt: at(3, 5) })
  word('spaced', { nextDue: at(3, 8), actualReviewedAt: at(2, 6) })
  word('old', { nextDue: at(3, 4, 3), actualReviewedAt: at(3, 1) })
  word('later', { nextDue: at(3, 11, 5), actualReviewedAt: at(3, 9) })
  word('known', { nextDue: at(3, 9), actualReviewedAt: at(3, 9) })
  state.marks.words.known = { isMasteredOverride: true } as ContentMark

  state.settings.reviewHistoryDays = 7
  expect([ids(allDueProgressEntries()), ids(historicalDueProgressEntries())]).toEqual([['spaced', 'yesterday', 'today'], ['old']])
  // 0 means no limit: the window test accepts any time, so the backlog is empty and `old` leads
  // the list as the earliest due.
  state.settings.reviewHistoryDays = 0
  expect([ids(allDueProgressEntries()), ids(historicalDueProgressEntries())]).toEqual([['old', 'spaced', 'yesterday', 'today'], []])
  expect(reviewHistoryRangeLabel()).toBe('不限制')
})

it('counts an item once that an older copy holds a second time: as it was changed last', () => {
  const due = { nextDue: at(3, 9), actualReviewedAt: at(3, 8) }
  word('a', { ...due, clientStateUpdatedAt: 5 })
  // Clock 9 beats 5, so this copy speaks for the item. It is due in April, and the due copy under
  // `id:a` must not show.
  word('a', { nextDue: at(4, 1), actualReviewedAt: at(3, 9), clientStateUpdatedAt: 9 }, 'apple')
  expect(allDueProgressEntries()).toEqual([])
  // A change not sent yet, with clock 10, puts `id:a` ahead although the entry itself says 5.
  state.pendingSync.progress['id:a'] = 10
  word('a', { ...due, clientStateUpdatedAt: 5 })
  expect(allDueProgressEntries().map(({ key }) => key)).toEqual(['id:a'])
  delete state.pendingSync.progress['id:a']
  // Both copies now have clock 9 and nothing is pending: the tie is expected to go to `id:a`.
  word('a', { ...due, clientStateUpdatedAt: 9 })
  expect(allDueProgressEntries().map(({ key }) => key)).toEqual(['id:a'])
})

it('finds what was finished on a day also when it has been reviewed since', () => {
  // The three dates differ on purpose: only `day0FinishedAt` falls on 8 March, so neither the
  // first study nor the later review can produce the match.
  word('a', { firstStudied: at(3, 7), day0FinishedAt: at(3, 8), actualReviewedAt: at(3, 9), lastAttemptAt: at(3, 9), reviewStage: 1 })
  expect(ids(dayItems('2026-03-08').finished)).toEqual(['a'])
})

it('notices entries that are replaced, added and removed', () => {
  const due = { nextDue: at(3, 9), actualReviewedAt: at(3, 8) }
  for (const id of ['a', 'b', 'c']) word(id, due)
  expect(ids(allDueProgressEntries())).toEqual(['a', 'b', 'c'])
  word('b', { ...due, nextDue: at(4, 1) })
  setProgress('id:a', null)
  word('d', due)
  expect(ids(allDueProgressEntries())).toEqual(['c', 'd'])
  // All due times are equal, so the order is that of the entries: `a` was removed and set anew,
  // and comes last.
  word('a', due)
  expect(ids(allDueProgressEntries())).toEqual(['c', 'd', 'a'])
})

it('tells after any changes what it tells when everything is counted anew', () => {
  const random = seededRandom(7)
  // The seed makes each run draw the same sequence, so a failing step can be repeated.
  const pick = <T>(...list: T[]) => list[Math.floor(random() * list.length)]
  setStudyItems(['a', 'b', 'c'].map(lemma => wordStudyItemFromRow({ word_id: lemma, lemma })))
  const told = () => {
    const lists = [allDueProgressEntries(), allWeakProgressEntries(), ...Object.values(dayItems('2026-03-10'))]
    // Ids are sorted because this test compares membership, not order.
    return [progressSummary(), bookProgressMetrics(), ...lists.map(list => ids(list).sort())]
  }
  for (let step = 0; step < 500; step++) {
    const id = pick('a', 'b', 'c', 'd', 'e')
    // Two times in three the usual key, otherwise a second one, so that items gain and lose
    // duplicates along the way.
    const key = pick(`id:${id}`, `id:${id}`, `key:${id}`)
    const fields = {
      nextDue: pick(0, at(3, 9), at(4, 1)),
      lastAttemptAt: pick(0, at(3, 9), now),
      wrongCount: pick(0, 3),
      weaknessScore: pick(0, 5),
    }
    // About 20% of the steps remove an entry, 8% change a mark (a tenth of the remaining 80%) and
    // 72% store an entry.
    if (random() < 0.2) setProgress(key, null)
    else if (random() < 0.1) state.marks.words[id] = { isMasteredOverride: random() < 0.5 } as ContentMark
    else word(id, { ...fields, day0Pass3Completed: random() < 0.8, clientStateUpdatedAt: step }, key)
    // Skipping the comparison in half the steps lets several changes pile up before the next read.
    if (random() < 0.5) continue
    const followed = told()
    // A new object with the same entries forces the full recount. `followed` must be taken before
    // this.
    state.progress = { ...state.progress }
    expect(followed).toEqual(told())
  }
})

it('counts an own word for the book when another device has found it to be a word that was learnt before', () => {
  const own = { contentType: 'unmatched', contentId: 'E', userEntryId: 'E' } as const
  setStudyItems([{ ...own, word: 'apple', normalizedLemma: 'apple', meaning: '苹果', sourceOrder: 1 }])
  word('W', {})
  expect(bookProgressMetrics()).toMatchObject({ learned: 0, complete: false })
  // The entry has no passes of its own; the link to `W`, whose progress is learnt, makes the
  // book's single item count.
  setProgress('unmatched:E', { ...normalizeProgress(own), mergedAt: now, mergedToWordId: 'W' })
  expect(bookProgressMetrics()).toMatchObject({ learned: 1, complete: true })
})

it('finds the words that go wrong again and again', () => {
  // A score fades with time: 3 is 2.994 after an hour and 0.75 after 30 days. Without a score, the
  // wrong answers still give attention. A streak of 3 correct reviews or stage 4 brings even a
  // score of 9 down to 0.
  const cases: [Partial<ProgressEntry>, score: number][] = [
    [{ weaknessScore: 3, lastWeakEventAt: now - 3_600_000 }, 2.994],
    [{ weaknessScore: 4, lastWeakEventAt: now - 3_600_000 }, 3.991],
    [{ weaknessScore: 3, lastWeakEventAt: now - 30 * DAY_MS }, 0.75],
    [{ wrongCount: 2, reviewCount: 2, lastResult: 'wrong', lastAttemptAt: now - 100 * DAY_MS }, 2.8],
    [{ wrongCount: 2, reviewCount: 9, lastResult: 'correct', lastAttemptAt: now - 10 * DAY_MS }, 3],
    [{ weaknessScore: 9, lastWeakEventAt: now, reviewCorrectStreak: 3 }, 0],
    [{ weaknessScore: 9, lastWeakEventAt: now, reviewStage: 4 }, 0],
  ]
  for (const [i, [fields, score]] of cases.entries()) {
    word(String(i), { nextDue: at(5, 1), ...fields })
    expect(weakAttention()(state.progress[`id:${i}`])).toBeCloseTo(score, 3)
  }
  // Case 0 just misses with 2.994 while case 4 gets in with 3, so the threshold lies between them,
  // 3 included.
  expect(ids(allWeakProgressEntries())).toEqual(['1', '4'])
  state.marks.words['1'] = { isMasteredOverride: true } as ContentMark
  expect(ids(allWeakProgressEntries())).toEqual(['4'])
})

it('moves progress kept under a text to the word, once a book tells its id', () => {
  setProgress('key:apple', reviewed({ nextDue: at(3, 9), actualReviewedAt: at(3, 8) }))
  state.pendingSync.progress['key:apple'] = 7
  expect(allDueProgressEntries()).toEqual([])
  // `Apple` must match the key `apple` despite its capital. `constructor` is also a name that
  // plain objects inherit, so a careless lookup by text would find something that is no entry.
  setStudyItems([wordStudyItemFromRow({ word_id: 'W', lemma: 'Apple' }), wordStudyItemFromRow({ word_id: 'C', lemma: 'constructor' })])
  reconcileProgressWithWords()
  expect(Object.keys(state.progress)).toEqual(['id:W'])
  expect(state.progress['id:W']).toMatchObject({ contentId: 'W', wordKey: 'apple' })
  // The unsent mark moves along with its clock, 7; left under the old key, it would name an entry
  // that is gone.
  expect(state.pendingSync.progress).toEqual({ 'id:W': 7 })
  expect(ids(allDueProgressEntries())).toEqual(['W'])
})
