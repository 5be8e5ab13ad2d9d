import { expect, it } from 'vitest'
import type { AssignedItemRow } from '../cloud/reports.ts'
import { assignedWordbooks, metrics } from './student-data.ts'

const DAY = '2026-03-08'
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
    DAY,
  )
  expect(official).toMatchObject({ total: 3, learned: 2, unseen: 1, consolidating: 1, mastered: 1, due: 1, percent: 67 })
  const [book] = assignedWordbooks([row({ content_id: 'a', progress: slipped })], 0, DAY)
  expect(book.metrics).toMatchObject({ total: 1, started: 1, completed: 1, consolidating: 1, due: 1, percent: 100 })
})

const row = (more: Partial<AssignedItemRow>) =>
  ({
    ...{ assignment_id: '1', assignment: { id: '1', created_at: at(1) }, wordbook: { title: 'One' }, is_mastered_override: false },
    ...{ revision_item_id: 'i', content_type: 'word', progress: null, ...more },
  }) as AssignedItemRow

it('counts what was begun today, and what the review window holds', () => {
  const began = { user_id: 's', scheduler_schema_version: 6, first_studied_at: at(9, 3) }
  const rows = [
    row({ content_id: 'a', progress: began }),
    row({ content_id: 'b', progress: { ...began, first_studied_at: at(8, 3) } }),
    row({ content_id: 'c', progress: slipped, is_mastered_override: true }),
    row({ content_id: 'd', progress: slipped }),
    row({ assignment_id: '2', assignment: { id: '2', created_at: at(2) } as AssignedItemRow['assignment'], content_id: null }),
  ]
  const [empty, book] = assignedWordbooks(rows, 7, DAY)
  expect(empty.metrics).toMatchObject({ total: 0, percent: 0 })
  expect(book.metrics).toMatchObject({
    total: 4,
    started: 4,
    todayStarted: 1,
    learning: 2,
    mastered: 1,
    consolidating: 1,
    completed: 2,
    due: 0,
  })
  expect(assignedWordbooks(rows, 8, DAY)[1].metrics.due).toBe(1)
})
