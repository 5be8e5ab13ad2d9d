import { cloud } from '../cloud.ts'
import { AppError } from '../errors.ts'
import { at, select } from '../rest.ts'
import * as rows from '../rows.ts'
import { isMissing } from '../schema.ts'

/** Newest first. */
export async function getLearningTasksForStudent(studentId: string): Promise<rows.LearningTaskRow[]> {
  if (!studentId) return []
  const sessionIdentity = cloud.sessionIdentity()
  try {
    await cloud.rpc('expire_learning_tasks', {}, { sessionIdentity })
    const path = select('learning_tasks', rows.learningTask) + at`&student_id=eq.${studentId}&order=created_at.desc,id`
    return await cloud.pagedRest(path, 1000, { sessionIdentity })
  } catch (error) {
    if (isMissing(error, ['learning_tasks', 'expire_learning_tasks'])) return []
    throw error
  }
}

/** Of tasks, the newest first, the one that counts on a study day, or the newest of those that count until another one. */
export const taskOn = <Task extends rows.LearningTaskRow>(tasks: readonly Task[], day: string, last = day): Task | null =>
  tasks.find(task => task.status === 'active' && task.start_date <= last && task.due_date >= day) ?? null

/**
 * The same task isn't given twice: the answer to the first request may have been lost. One that another has replaced on any of its
 * days is given anew. Without a note the one that stands may have any.
 */
export async function createLearningTask(
  task: Pick<rows.LearningTaskRow, 'student_id' | 'book_id' | 'daily_new_words' | 'start_date' | 'due_date'> &
    Partial<Pick<rows.LearningTaskRow, 'review_mode' | 'note'>>,
): Promise<rows.LearningTaskRow[]> {
  const sessionIdentity = cloud.sessionIdentity()
  const teacher = await cloud.getUser(sessionIdentity)
  if (!teacher) throw new AppError('请重新登录')
  const { student_id, book_id, daily_new_words, start_date, due_date, review_mode, note } = task
  const row = {
    student_id,
    teacher_id: teacher.id,
    book_id,
    daily_new_words: Number(daily_new_words),
    start_date,
    due_date,
    review_mode: review_mode || 'auto',
    status: 'active',
    ...(note !== undefined && { note: [...note].slice(0, 500).join('') }),
  }
  const newest = taskOn(await getLearningTasksForStudent(student_id), start_date, due_date)
  if (newest && Object.entries(row).every(([field, value]) => newest[field as keyof typeof row] === value)) return [newest]
  return cloud.rest('learning_tasks', { method: 'POST', prefer: 'return=representation', body: [row], sessionIdentity })
}

export async function updateLearningTaskStatus(taskId: string, status: 'completed' | 'expired' | 'cancelled') {
  if (!['completed', 'expired', 'cancelled'].includes(status)) throw new AppError('Invalid task status')
  const body = { status, updated_at: new Date().toISOString() }
  await cloud.rest(at`learning_tasks?id=eq.${taskId}`, { method: 'PATCH', prefer: 'return=minimal', body })
}
