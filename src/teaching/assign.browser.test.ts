/*
 * Checks what a teacher's assignment request is turned into, which requests are refused and with
 * which words, and which version of a word book the form targets. The last table covers how a
 * student's several versions are reduced to those that count. The form test runs against the real
 * page with only the dashboard read replaced; the others call the functions directly.
 */
import { expect, it, vi } from 'vitest'
import { id } from '../../tests/support/ids.ts'
import { getTeacherContentDashboard, type TeacherContentDashboard, type TeacherWordbookAssignment } from '../cloud/wordbooks.ts'
import { state } from '../core/state.ts'
import { openLearner } from '../study/study.fixture.ts'
import { normalizePaperAssignment, normalizeWordbookAssignment, showTeacherAssignmentForm } from './assign.ts'
import { withoutReplaced } from './content.ts'

// With spy the module keeps its real functions, and a test can replace a single one.
vi.mock('../cloud/wordbooks.ts', { spy: true })

const ids = (count: number) => Array.from({ length: count }, (_, n) => id(n))
/**
 * A valid request to vary. Both days are the same, which is allowed, and the spaces around 12 have
 * to be tolerated.
 */
const whole = { studentIds: [id(1)], startDate: '2026-03-01', dueDate: '2026-03-01', dailyNewWords: ' 12 ' }

it('takes what a teacher asks for, each student once', () => {
  expect(normalizeWordbookAssignment(whole)).toEqual({ ...whole, dailyNewWords: 12 })
  // 250 entries that name 200 students: the limit counts students after spaces, capitals and
  // repetitions are gone.
  const twice = [...ids(200).map(student => ` ${student.toUpperCase()} `), ...ids(50)]
  expect(normalizeWordbookAssignment({ ...whole, studentIds: twice, dueDate: '' })).toMatchObject({ studentIds: ids(200), dueDate: null })
})

it.each([
  ['请至少选择一名学生', { studentIds: [] }],
  ['学生标识无效，请刷新后重试', { studentIds: [...ids(300), 'me'] }],
  ['一次最多布置给 200 名学生', { studentIds: ids(201) }],
  ['开始日期无效', { startDate: '2025-02-29' }],
  ['截止日期无效', { dueDate: '2026-3-1' }],
  ['截止日期不能早于开始日期', { dueDate: '2026-02-28' }],
  ['每日词数须为 1 至 1000 的整数', { dailyNewWords: '' }],
  ['每日词数须为 1 至 1000 的整数', { dailyNewWords: 30.5 }],
  ['每日词数须为 1 至 1000 的整数', { dailyNewWords: '1001' }],
])('refuses with “%s”', (reason, change) => {
  // Each change spoils one field of a valid request. The list of 301 with “me” in it shows that a
  // bad id is reported before the number of students.
  expect(() => normalizeWordbookAssignment({ ...whole, ...change })).toThrow(reason)
})

it('reads a time as the teacher means it', () => {
  const due = (dueAt: string) => normalizePaperAssignment({ studentIds: [id(1)], dueAt }).dueAt
  expect(due('')).toBeNull()
  expect(due('2025-01-01T10:00+08:00')).toBe('2025-01-01T02:00:00.000Z')
  expect(due('2025-01-01T10:00')).toBe(new Date(2025, 0, 1, 10).toISOString())
  // The first two have an hour or an offset of 24, beyond the 23 that the pattern allows; the
  // third is a day that February lacks; the last two have no time.
  for (const none of ['2025-01-01T24:00', '2025-01-01T10:00+24:00', '2025-02-30T10:00', '2025-01-01', 'soon']) {
    expect(() => due(none), none).toThrow('截止时间无效')
  }
})

it('gives a word book as it was saved last, whichever version the page shows', async () => {
  await openLearner()
  // The form opens only for somebody who may manage teaching content.
  state.cloudProfile!.role = 'teacher'
  const found = {
    students: [{ id: id(1), display_name: '周子涵' }],
    wordbooks: [{ id: 'book', current_revision_id: 'newest', assignments: [] }],
  }
  vi.mocked(getTeacherContentDashboard).mockResolvedValue(found as unknown as TeacherContentDashboard)
  await showTeacherAssignmentForm('wordbook', 'book')
  // Asked for as “book”, the form holds the current revision's id instead.
  expect(document.querySelector<HTMLElement>('#teacherContentAssignmentForm')?.dataset.target).toBe('newest')
})

it.each([
  ['what runs, not what it replaced', ['active', 'completed'], [0]],
  ['what runs until the next version begins, too', ['active', 'active'], [0, 1]],
  ['what goes on after the next version was taken back', ['cancelled', 'active'], [1]],
  ['what was finished before a version that was taken back', ['cancelled', 'completed'], [1]],
  ['what was taken back, where nothing else stands', ['cancelled', 'expired'], [0]],
  ['what was given last', ['expired', 'completed'], [0]],
])('counts of a student’s versions %s', (_, statuses, places) => {
  // All rows belong to one student, newest first. The expected places are positions in this list,
  // so for cancelled then completed, [1] means that the older, finished row is kept.
  const given = statuses.map(status => ({ student_id: 'ann', status }) as TeacherWordbookAssignment)
  expect(withoutReplaced(given).map(row => given.indexOf(row))).toEqual(places)
})
