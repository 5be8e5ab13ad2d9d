import type { WordbookAssignment } from '../cloud/wordbooks.ts'
import { state } from '../core/state.ts'
import { getCurrentStudyDay, timestampOf } from '../engine/study-day.ts'
import type { StudyDay } from '../engine/types.ts'
import { hasActiveUserWordbookStudy } from './current-book.ts'
import { currentStudyDay } from './study-day.ts'

/** How it stands with a task: also that of an official book has such states. */
export type TaskPhase = 'planned' | 'running' | 'completed' | 'overdue' | 'ended' | 'cancelled' | 'invalid'

interface AssignmentState {
  phase: TaskPhase
  /** What that is called. */
  label: string
  /** The book may be studied. */
  canStudy: boolean
  /** It is the day's task. */
  taskActive: boolean
  dailyNewWords: number
}

export const isDay = (day: string | null) =>
  /^(?!0000)\d{4}-\d\d-\d\d$/.test(day ?? '') && new Date(`${day}T00:00:00Z`).toJSON()?.slice(0, 10) === day

/** What an assigned word book is on a day. */
export function wordbookAssignmentState(
  assignment: Pick<WordbookAssignment, 'status' | 'start_date' | 'due_date' | 'daily_new_words' | 'updated_at'> | null | undefined,
  day: StudyDay = currentStudyDay(),
): AssignmentState {
  const { status = '', start_date = '', due_date = null, daily_new_words = 30, updated_at = '' } = assignment ?? {}
  const is = (phase: TaskPhase, label: string, canStudy: boolean) => ({
    phase,
    label,
    canStudy,
    taskActive: phase === 'running',
    dailyNewWords: daily_new_words,
  })
  // It ends with the link to the teacher, or when another version is given: who wasn't late by then never will be.
  const last = status === 'expired' && updated_at ? getCurrentStudyDay(timestampOf(updated_at)) : day
  const isLate = Boolean(due_date && last > due_date)
  if (status === 'cancelled') return is('cancelled', '已取消', false)
  if (status === 'completed') return is('completed', '已完成', true)
  if (status === 'expired') return isLate ? is('overdue', '已逾期', true) : is('ended', '已结束', true)
  if (status !== 'active') return is('invalid', '不可用', false)
  if (!isDay(start_date) || !isDay(day) || (due_date && (!isDay(due_date) || due_date < start_date)))
    return is('invalid', '日期无效', false)
  if (day < start_date) return is('planned', '未开始', false)
  return isLate ? is('overdue', '已逾期', true) : is('running', '进行中', true)
}

/** The assignment that decides today's task: that of the book in study, while it runs. */
export function activeUserWordbookAssignment(day: StudyDay = currentStudyDay()): WordbookAssignment | null {
  const { activeUserAssignment: assignment, activeUserRevisionId } = state.library
  if (!assignment || !hasActiveUserWordbookStudy()) return null
  const own = assignment.student_id === state.cloudProfile?.id && assignment.revision_id === activeUserRevisionId
  return own && wordbookAssignmentState(assignment, day).taskActive ? assignment : null
}
