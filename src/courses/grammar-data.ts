/*
 * Reads the course from its files and turns their loosely typed rows into complete points. The
 * three reads run side by side, and `normalizeData` then joins the rows by id and fills gaps with
 * defaults, so that the pages can draw without checking each field. `grammarCourse` shares the
 * result with whoever needs it. A line of questions that isn't valid JSON fails the whole read,
 * not just that question.
 */
import { AppError } from '../cloud/errors.ts'
import { readStaticData, readStaticText, sharedData } from '../core/static-data.ts'
import { type Loose, textOf } from '../engine/loose.ts'
import type { RunQuestion } from './run.ts'

/** The grammar course: points with rules, examples and questions, from three data files. */

export interface GrammarQuestion extends RunQuestion {
  stage: string
  knowledgePointId: string
  category: string
  type: string
  answer: string
}
export interface GrammarPoint {
  id: string
  /** `junior` or `senior`. */
  stage: string
  category: string
  title: string
  /** Among the points of the same category and stage. */
  order: number
  coreRules: { id: string; title: string; content: string }[]
  examples: { id: string; ruleIds: string[]; sentence: string; translation: string }[]
  /**
   * The number the file states, or else how many ids it lists. It can be higher than the length of
   * `questions`, which holds only those that were found.
   */
  questionCount: number
  questions: GrammarQuestion[]
}
interface GrammarCourse {
  points: GrammarPoint[]
  /** A point by its id. */
  pointById: ReadonlyMap<string, GrammarPoint>
}

/**
 * `||` and not `??`, so that an empty text takes the fallback just as a missing one does.
 */
const textOr = (value: unknown, otherwise: string | undefined) => textOf(value) || (otherwise ?? '')
const textsOf = (value: unknown) => (Array.isArray(value) ? value.map(text => textOf(text)).filter(Boolean) : [])
const rowsOf = (value: unknown) => (Array.isArray(value) ? (value as Loose[]) : [])

function questionFrom(row: Loose, at: number): GrammarQuestion {
  // Each of the two fields can stand in for the other: accepted answers “went” and “did go” alone
  // make “went” the answer, and an answer “went” alone becomes the only accepted one. With
  // neither, both stay empty.
  const accepted = textsOf(row.acceptedAnswers)
  const answer = textOr(row.answer, accepted[0])
  return {
    id: textOr(row.id, `question-${at + 1}`),
    stage: textOf(row.stage),
    knowledgePointId: textOf(row.knowledgePointId),
    category: textOf(row.category),
    type: textOr(row.type, 'multiple_choice'),
    question: textOr(row.question, '请完成题目'),
    options: textsOf(row.options),
    acceptedAnswers: accepted.length > 0 || !answer ? accepted : [answer],
    answer,
    explanation: textOf(row.explanation),
  }
}

/** Joins the three files: what is taught, where each point belongs, and the questions. */
export function normalizeData(content: Loose, catalog: Loose, questions: readonly Loose[]): GrammarCourse {
  // The lists of all stages go into one map, as an id is enough to find an entry. Of entries with
  // the same id the last one counts.
  const entries = new Map(
    Object.values((catalog.stages ?? {}) as Loose)
      .flatMap(rowsOf)
      .map(entry => [String(entry.id ?? ''), entry]),
  )
  const questionById = new Map(questions.map(questionFrom).map(question => [question.id, question]))
  // A missing, zero or unreadable `order` becomes the row's place counted from 1, so the third row
  // gets 3. Examples without a sentence or a translation are left out, and so are question ids
  // that lead to no question.
  const points = rowsOf(content.knowledge_points).map((row, at): GrammarPoint => {
    const entry = entries.get(String(row.id ?? '')) ?? {}
    // The point's own field comes first, then the catalogue's, then the default.
    const of = (name: string, fallback: string) => textOr(row[name], textOr(entry[name], fallback))
    const questionIds = textsOf(row.question_ids)
    return {
      id: textOr(row.id, `grammar-${at + 1}`),
      stage: of('stage', 'junior'),
      category: of('category', '语法'),
      title: of('title', '语法知识点'),
      order: Number(row.order) || at + 1,
      coreRules: rowsOf(row.core_rules).map((rule, k) => ({
        id: textOr(rule.id, `rule-${k + 1}`),
        title: textOr(rule.title, '核心规则'),
        content: textOr(rule.content, '暂无规则说明'),
      })),
      examples: rowsOf(row.examples)
        .map((example, k) => ({
          id: textOr(example.id, `example-${k + 1}`),
          ruleIds: textsOf(example.rule_ids),
          sentence: textOf(example.sentence),
          translation: textOf(example.translation),
        }))
        .filter(({ sentence, translation }) => sentence && translation),
      questionCount: Number(row.question_count) || questionIds.length,
      questions: questionIds.flatMap(id => questionById.get(id) ?? []),
    }
  })
  return { points, pointById: new Map(points.map(point => [point.id, point])) }
}

export const grammarCourse = sharedData(async force => {
  const name = '语法学习资源'
  const [content, catalog, questions] = await Promise.all([
    readStaticData('Quillora_grammar_content.json', name, force),
    readStaticData('Quillora_grammar_catalog_v3_strict.json', name, force),
    readStaticText('Quillora_grammar_questions_v3_strict.jsonl', name, force),
  ])
  // One JSON object a line. Blank lines, such as the one after a final line break, would make
  // `JSON.parse` throw.
  const lines = questions.split('\n').filter(line => line.trim())
  if (!content || !catalog) throw new AppError(`${name}格式无效`)
  return normalizeData(
    content as Loose,
    catalog as Loose,
    lines.map(line => JSON.parse(line)),
  )
})
