/*
 * Checks the label of an assigned word book on a day before and a day after its due date.
 */
import { expect, test } from 'vitest'
import { wordbookAssignmentState } from './assignment.ts'

test('who changes the teacher before the last day is never late with what the first one gave', () => {
  const given = { start_date: '2027-09-06', due_date: '2027-09-12', daily_new_words: 2 }
  const labels = (status: 'active' | 'expired', updated_at: string) =>
    ['2027-09-08', '2027-09-20'].map(day => wordbookAssignmentState({ ...given, status, updated_at }, day).label)
  expect(labels('active', '2027-09-07T08:00Z')).toEqual(['进行中', '已逾期'])
  expect(labels('expired', '2027-09-07T08:00Z')).toEqual(['已结束', '已结束'])
  // Once expired, the time of the change decides, not the day asked about: after the due date,
  // both are late.
  expect(labels('expired', '2027-09-15T08:00Z')).toEqual(['已逾期', '已逾期'])
})
