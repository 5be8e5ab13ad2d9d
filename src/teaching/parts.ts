import type { LearningTaskRow } from '../cloud/rows.ts'
import { html, type Markup } from '../core/markup.ts'
import type { StudyDay } from '../engine/types.ts'
import type { TaskPhase } from '../learning/assignment.ts'
import { currentStudyDay } from '../learning/study-day.ts'
import { effectiveTaskStatus, taskStatusLabel } from '../study/learning-task.ts'

/** What the pages of people are made of. */

export const sectionMarkup = (title: string, note: string, body: Markup | readonly Markup[], className = '') =>
  html`<section class="${className}"><header class="section-head"><h2>${title}</h2>${note && html`<span>${note}</span>`}</header>${body}</section>`

export const emptyMarkup = (text: string) => html`<p class="card muted">${text}</p>`

/** Short facts on one line, which breaks between them. */
export const factsMarkup = (...facts: readonly (string | false)[]) =>
  html`${facts.filter(Boolean).map((fact, i) => html`${i > 0 && ' · '}<span>${fact}</span>`)}`

const TONES: Partial<Record<TaskPhase, string>> = { running: 'busy', completed: 'correct', overdue: 'fuzzy' }
/** How it stands with an assigned word book. */
export const phaseMarkup = ({ phase, label }: { phase: TaskPhase; label: string }) =>
  html`<span class="state ${TONES[phase]}">${label}</span>`

const PHASES = { active: 'running', completed: 'completed', expired: 'overdue', cancelled: 'cancelled' } as const
/** How it stands with a learning task. */
export function taskStateMarkup(task: LearningTaskRow, day: StudyDay = currentStudyDay()) {
  const status = effectiveTaskStatus(task, day)
  if (status === 'active' && task.start_date > day) return phaseMarkup({ phase: 'planned', label: '未开始' })
  return phaseMarkup({ phase: PHASES[status], label: taskStatusLabel(status) })
}
