import { AppError } from '../cloud/errors.ts'
import type { SelfAssessmentRow } from '../cloud/teaching/dictations.ts'
import type { Loose } from '../engine/loose.ts'
import type { QuestionDirection } from '../engine/types.ts'
import { compact, normalizeCreatedAt } from './paper.ts'

/** Why an answer was wrong, in the order of the choices. */
export const ERROR_TYPES = { spelling: '拼写错误', forgotten: '没想起', confused: '容易混淆', omitted: '漏写', other: '其他' } as const
export type ErrorType = keyof typeof ERROR_TYPES

const isErrorType = (type: unknown): type is ErrorType => typeof type === 'string' && Object.hasOwn(ERROR_TYPES, type)
export const errorLabel = (type: unknown) => ERROR_TYPES[isErrorType(type) ? type : 'other']

export interface AnswerItem {
  id: string
  prompt: string
  answer: string
  /** What the student has said of the own answer; null before that. */
  correct: boolean | null
  errorType: ErrorType | null
}

export interface AssessmentSummary {
  itemCount: number
  correctCount: number
  wrongCount: number
  /** Up to 100. */
  scorePercent: number
  /** Wrong answers that are among the words that need work. Those that the student has marked as known aren't. */
  weakCount: number
}

/** A paper as its reader sees it. Only an open one has answers. */
export interface AnswerPaper {
  status: 'invalid' | 'not_open' | 'open'
  paperId: string
  title: string
  createdAt: string | null
  scheduledOpenAt: string | null
  direction: QuestionDirection
  items: AnswerItem[]
  skipped: boolean
  result: AssessmentSummary | null
}

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-5][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i
const isUuid = (value: unknown): value is string => typeof value === 'string' && UUID.test(value)
const columns = (value: unknown) => (typeof value === 'object' && value ? value : {}) as Loose

/** The paper from what the backend answers for a code or an assignment. */
export function normalizeAccess(answer: unknown): AnswerPaper {
  const row = columns(answer)
  const status = row.status === 'open' || row.status === 'not_open' ? row.status : 'invalid'
  const paper: AnswerPaper = {
    status,
    paperId: '',
    title: compact(row.title, 160) || '默写试卷',
    createdAt: status === 'invalid' ? null : normalizeCreatedAt(row.created_at),
    scheduledOpenAt: compact(row.scheduled_open_at, 80) || null,
    direction: row.direction === 'zh_to_en' ? 'zh_to_en' : 'en_to_zh',
    items: [],
    skipped: false,
    result: null,
  }
  if (status !== 'open') return paper
  if (!isUuid(row.paper_id)) throw new Error('试卷标识无效')
  paper.paperId = row.paper_id
  const items = (Array.isArray(row.items) ? row.items : []).map((item, i) => {
    const { paper_item_id: id, sort_order, prompt_text, answer_text, self_correct, error_type } = columns(item)
    const [prompt, answer] = [compact(prompt_text), compact(answer_text)]
    if (!isUuid(id) || !prompt || !answer) throw new Error(`第 ${i + 1} 题答案数据无效`)
    const correct = typeof self_correct === 'boolean' ? self_correct : null
    const errorType = isErrorType(error_type) ? error_type : null
    return { order: Number(sort_order) || i + 1, item: { id, prompt, answer, correct, errorType } }
  })
  if (items.length === 0) throw new Error('试卷没有可显示的题目')
  paper.items = items.sort((a, b) => a.order - b.order).map(({ item }) => item)
  const assessment = columns(row.assessment)
  paper.skipped = assessment.status === 'skipped'
  if (assessment.status === 'submitted') paper.result = resultSummary({ item_count: items.length, ...assessment })
  return paper
}

const count = (value: unknown) => Math.max(0, Number(value) || 0)

/** What a submitted assessment came to. A number that the answer lacks follows from the others. */
export function resultSummary(answer: unknown): AssessmentSummary {
  const { item_count, correct_count, wrong_count, score_percent, weak_count } = columns(answer)
  const total = count(item_count)
  const correctCount = count(correct_count)
  const wrongCount = count(wrong_count) || Math.max(0, total - correctCount)
  const score = Number(score_percent ?? (total && (correctCount * 100) / total))
  return {
    itemCount: total || correctCount + wrongCount,
    correctCount,
    wrongCount,
    scorePercent: Number.isFinite(score) ? Math.min(100, Math.max(0, score)) : 0,
    weakCount: count(weak_count),
  }
}

/** `87.5`, `90` */
export const scoreLabel = (score: number) => String(Number(score.toFixed(1)))

/** How the student judges an answer; a wrong one still needs its reason. */
export interface Judgement {
  correct: boolean
  errorType: ErrorType | null
}

/** What is sent of an assessment. Fails with the first item that isn't judged; `data.id` names it. */
export function buildSubmission(items: readonly AnswerItem[], judged: ReadonlyMap<string, Judgement>): SelfAssessmentRow[] {
  if (items.length === 0) throw new Error('试卷没有可自评的题目')
  return items.map(({ id }, i) => {
    const judgement = judged.get(id)
    if (!judgement) throw new AppError(`请完成第 ${i + 1} 题自评`, { data: { id } })
    const { correct, errorType } = judgement
    if (!correct && !errorType) throw new AppError(`请选择第 ${i + 1} 题的错误类型`, { data: { id } })
    return { paper_item_id: id, self_correct: correct, error_type: correct ? null : errorType }
  })
}
