/*
 * Checks the counts that a teacher sees of a student: stages, items due and new words of the day,
 * for official books, assigned books and the student's own lists. The rows are variations of a few
 * shared records around 8 March 2026. `metrics` and `assignedWordbooks` are handed that day in
 * `asking`, while `dueToday` and `begunToday` take it from the clock, so the last case has to fake
 * the time.
 */
import { expect, it, vi } from 'vitest'
import type { AssignedItemRow, StudentData } from '../cloud/teaching/students.ts'
import type { ItemIdentityKey } from '../engine/types.ts'
import { assignedWordbooks, begunToday, dueToday, metrics } from './student-data.ts'

const asking = { day: '2026-03-08', reviewDays: 0, known: new Set<ItemIdentityKey>() }
/**
 * Local time in March. The hour matters, because a study day lasts until four the next morning.
 */
const at = (day: number, hour = 12) => new Date(2026, 2, day, hour).toISOString()
const passed = { scheduler_schema_version: 6, day0_pass1_completed: true, day0_pass2_completed: true, day0_pass3_completed: true }
/** Mastered but for the last answer, which was wrong. */
const slipped = { user_id: 's', ...passed, first_studied_at: at(1), review_stage: 4, last_result: 'wrong', next_due_at: at(9, 2) }

it('puts a word at the same stage in an official book and in an assigned one', () => {
  const official = metrics(
    [
      { ...slipped, word_id: 'a' },
      { ...slipped, word_id: 'b', last_result: 'correct', next_due_at: at(9, 5) },
    ],
    ['a', 'b', 'c'],
    asking,
  )
  // Two in the morning of the 9th still belongs to the 8th, so 'a' is due; five o'clock doesn't,
  // so 'b' isn't. Two of three words are learned: 66.7, rounded to 67.
  expect(official).toMatchObject({ total: 3, learned: 2, unseen: 1, consolidating: 1, mastered: 1, due: 1, percent: 67 })
  // `row` is declared further down, which works because this callback runs after the module has
  // been evaluated.
  const [book] = assignedWordbooks([row({ content_id: 'a', progress: slipped })], asking)
  // The percentage of an assigned book comes from `completed`, that of an official one from
  // `learned`.
  expect(book.metrics).toMatchObject({ total: 1, started: 1, completed: 1, consolidating: 1, due: 1, percent: 100 })
})

const row = (more: Partial<AssignedItemRow>) =>
  ({
    assignment_id: '1',
    assignment: { id: '1', created_at: at(1), daily_new_words: 5 },
    wordbook: { title: 'One' },
    is_mastered_override: false,
    revision_item_id: 'i',
    content_type: 'word',
    progress: null,
    ...more,
  }) as AssignedItemRow

it('counts what was begun today, and what the review window holds', () => {
  // Three in the morning of the 9th counts as the 8th. By the same rule 'b', begun at three on the
  // 8th, belongs to the 7th.
  const began = { user_id: 's', scheduler_schema_version: 6, first_studied_at: at(9, 3) }
  const rows = [
    row({ content_id: 'a', progress: began }),
    // “went” beside “go”.
    row({ content_id: 'a', progress: began, revision_item_id: 'j' }),
    row({ content_id: 'b', progress: { ...began, first_studied_at: at(8, 3) } }),
    row({ content_id: 'c', progress: slipped, is_mastered_override: true }),
    row({ content_id: 'd', progress: { ...slipped, next_due_at: at(1, 20) } }),
    row({ assignment_id: '2', assignment: { id: '2', created_at: at(2) } as AssignedItemRow['assignment'], content_id: null }),
  ]
  // The assignment of the 2nd comes before that of the 1st. Its only row has no content, so the
  // book is listed with nothing in it, and its percentage is 0 instead of a division by zero.
  const [empty, book] = assignedWordbooks(rows, { ...asking, reviewDays: 7 })
  expect(empty.metrics).toMatchObject({ total: 0, percent: 0 })
  // The second 'a' is dropped, which leaves four items. 'a' and 'b' are still being learnt and
  // make up `askedToday`, below the limit of 5; 'c' is mastered by override and 'd' consolidating,
  // and these two are completed.
  expect(book.metrics).toMatchObject({
    total: 4,
    started: 4,
    newToday: 1,
    // No more is left of the book.
    askedToday: 2,
    learning: 2,
    mastered: 1,
    consolidating: 1,
    completed: 2,
    due: 0,
  })
  // The dates of 'd' lie on 1 March, which eight days up to the 8th still include and seven don't.
  // 'c' stays out because of its override.
  expect(assignedWordbooks(rows, { ...asking, reviewDays: 8 })[1].metrics.due).toBe(1)
})

it("counts what the student's own lists ask for: of every kind, inside the review window, and without what is known", () => {
  vi.useFakeTimers({ now: new Date(2026, 2, 8, 12) })
  const due = { ...slipped, last_reviewed_at: at(7), next_due_at: at(8) }
  const old = { ...due, last_reviewed_at: at(1), next_due_at: at(1) }
  const data = {
    settings: { review_history_days: 7 },
    known: [{ content_type: 'word', content_id: 'c' }],
    progress: [
      { ...due, word_id: 'a' },
      { ...old, word_id: 'b' },
      { ...due, word_id: 'c' },
    ],
    phrases: [{ ...due, phrase_id: 'p' }],
    ownEntries: [
      { ...due, user_entry_id: 'e' },
      { ...due, user_entry_id: 'f', merged_at: at(8) },
    ],
  } as unknown as StudentData
  // 'a', 'p' and 'e' remain: 'b' is outside the window, 'c' is known and 'f' is merged.
  expect(dueToday(data)).toBe(3)
  // Without settings the default window applies and lets 'b' in.
  expect(dueToday({ ...data, settings: null })).toBe(4)
  const begun = { user_id: 's', scheduler_schema_version: 6, first_studied_at: at(8, 9) }
  const news = [
    { ...begun, word_id: 'b' },
    { ...begun, word_id: 'c' },
    { ...begun, ...passed, word_id: 'd' },
    // Of another book.
    { ...begun, word_id: 'x' },
  ] as StudentData['progress']
  // The first student began nothing on the 8th. Of the second only 'b' counts: 'c' is known, 'd'
  // has passed and 'x' isn't in the book.
  expect([data, { ...data, progress: news }].map(student => begunToday(student, ['a', 'b', 'c', 'd']))).toEqual([0, 1])
  const known = new Set<ItemIdentityKey>(['word:c', 'word:d'])
  // What is known counts as mastered whatever its row says, and even without one, as 'd' shows.
  // Only 'a' is due, since 'b' was last reviewed before the window.
  expect(metrics(data.progress, ['a', 'b', 'c', 'd'], { ...asking, reviewDays: 7, known })).toMatchObject({
    mastered: 2,
    unseen: 0,
    due: 1,
  })
  vi.useRealTimers()
})
