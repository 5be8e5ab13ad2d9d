/*
 * Turns the grammar texts into three outputs: the lessons, a catalog of points by stage, and one
 * line of JSON for each question. Each output starts from points(), which reads the texts with
 * readPoints(), gathers the faults of all of them, refuses them together and sorts the points by
 * category. The lessons refer to questions by id, and both sides build that id with questionId(),
 * so the two outputs must come from the same texts.
 */
import { GRAMMAR_CATEGORIES } from '../../../src/courses/grammar-categories.ts'
import { type Fault, faultsIn, refuseFaults } from '../faults.ts'
import { readText, textsIn } from '../texts.ts'
import { checkQuestion, chinese, listOf, placeOptions, type Question, readQuestionLine, withBlank } from './questions.ts'

/**
 * The line is that of the point's heading, so that faults found after reading can still say where
 * the point stands.
 */
interface Point {
  line: number
  id: string
  stage: string
  category: string
  title: string
  note: string
  rules: { title: string; content: string; examples: { sentence: string; translation: string }[] }[]
  questions: Question[]
}

/**
 * Also the check for a valid stage in readPoints() and the list of keys in the catalog, where a
 * stage without points gets an empty list.
 */
const stages: Record<string, string> = { 初中: 'junior', 高中: 'senior' }

/** `public/Quillora_grammar_content.json` */
export default function content(): string {
  // Examples are numbered through the whole point, not within their rule: if the first rule has
  // two and the second has one, the last becomes example-3 with rule_ids ["rule-2"]. An empty note
  // leaves its key out.
  const knowledge_points = points().map(({ id, note, rules, questions }, index) => ({
    id,
    order: index + 1,
    ...(note && { stageBoundaryNote: note }),
    core_rules: rules.map(({ title, content }, at) => ({ id: `rule-${at + 1}`, title, content })),
    examples: rules
      .flatMap(({ examples }, at) => examples.map(example => ({ rule_ids: [`rule-${at + 1}`], ...example })))
      .map((example, at) => ({ id: `example-${at + 1}`, ...example })),
    question_ids: questions.map((_, at) => questionId(id, at)),
  }))
  return JSON.stringify({ schema_version: '1.0.0', version: '1.0.0', product: '词屿语法学习', knowledge_points })
}

/** `public/Quillora_grammar_catalog_v3_strict.json`: where each point belongs. */
export function catalog(): string {
  const entries = points().map(({ id, stage, category, title }) => ({ id, stage, category, title }))
  return JSON.stringify({
    stages: Object.fromEntries(Object.values(stages).map(name => [name, entries.filter(({ stage }) => stage === name)])),
  })
}

/** `public/Quillora_grammar_questions_v3_strict.jsonl` */
export function questions(): string {
  const rows = points().flatMap(({ id, stage, category, title, questions }) => {
    // All questions of the point go in together and in order, since the place of a right option
    // depends on the questions before it. The result runs parallel to the questions; an empty list
    // marks one whose answer is typed.
    const options = placeOptions(questions, id)
    return questions.map(({ stem, right, why }, at) => ({
      id: questionId(id, at),
      stage,
      knowledgePointId: id,
      knowledgePoint: title,
      category,
      type: options[at]!.length ? 'multiple_choice' : 'fill_blank',
      question: withBlank(stem),
      ...(options[at]!.length ? { options: options[at] } : { acceptedAnswers: right }),
      answer: right[0],
      explanation: why,
    }))
  })
  // The last row ends with a line break too, so a reader that splits the text has to drop the
  // empty end.
  return rows.map(row => `${JSON.stringify(row)}\n`).join('')
}

/** Kept on people's devices with their answers: a question is known by its place. */
const questionId = (point: string, at: number) => `${point}-${at + 1}`

function points(): Point[] {
  const faults: string[] = []
  // Ids must be unique across all texts, not just within one, because the question ids are built
  // from them.
  const places = new Map<string, string>()
  const all = textsIn('courses/grammar').flatMap(name => {
    const read = readPoints(readText(name))
    faults.push(...faultsIn(name, read.faults))
    for (const { id, line } of read.points) {
      if (places.has(id)) faults.push(...faultsIn(name, [{ line, reason: `“${id}” stands in ${places.get(id)} already` }]))
      places.set(id, `content/${name}:${line}`)
    }
    return read.points
  })
  refuseFaults(faults)
  // The sort is stable: within a category, points keep the order in which they were read, and the
  // order numbers of the lessons follow from that.
  return all.sort((a, b) => GRAMMAR_CATEGORIES.indexOf(a.category) - GRAMMAR_CATEGORIES.indexOf(b.category))
}

/** The points of one category, and what can't be right in them. */
export function readPoints(text: string): { points: Point[]; faults: Fault[] } {
  const points: Point[] = []
  const faults: Fault[] = []
  // Stems already asked in any point of this text.
  const seen = new Set<string>()
  let category = ''
  text.split(/\r?\n/).forEach((line, index) => {
    const refuse = (reason: string) => faults.push({ line: index + 1, reason })
    // Each line belongs to the latest point and the latest rule above it, so the order of lines in
    // the text carries the structure.
    const point = points.at(-1)
    const rule = point?.rules.at(-1)
    const body = line.slice(2).trim()
    if (!line) return
    if (line.startsWith('# ')) {
      category = body
      if (!GRAMMAR_CATEGORIES.includes(category)) refuse(`“${category}” is no category`)
    } else if (line.startsWith('== ')) {
      const [id = '', stage = '', title = ''] = listOf(body)
      if (!/^[a-z-]+$/.test(id) || !stages[stage] || !title) refuse('not “== id | 初中 | title”')
      // A refused heading still becomes a point; otherwise each line below it would be refused for
      // belonging to none.
      points.push({ line: index + 1, id, stage: stages[stage]!, category, title, note: '', rules: [], questions: [] })
    } else if (!point) refuse('belongs to no point')
    else if (line.startsWith('note ')) point.note = line.slice(5)
    else if (line.startsWith('* ')) {
      const [title = '', content = ''] = listOf(body)
      if (!title || !chinese.test(content)) refuse('not “* title | rule”')
      point.rules.push({ title, content, examples: [] })
    } else if (line.startsWith('> ')) {
      const [sentence = '', translation = ''] = listOf(body)
      if (!rule) refuse('belongs to no rule')
      if (chinese.test(sentence) || !chinese.test(translation)) refuse('not “> English | 中文”')
      rule?.examples.push({ sentence, translation })
    } else if (!readQuestionLine(point.questions, line, refuse)) refuse('begins with no known sign')
  })
  // These rules need the complete point, so they wait until the last line is read. They report the
  // line of the heading and name the id and, where there is one, the stem.
  for (const { line, id, rules, questions } of points) {
    const refuse = (reason: string) => faults.push({ line, reason: `${id}: ${reason}` })
    if (!rules.length) refuse('no rule')
    for (const { title, examples } of rules) if (!examples.length) refuse(`no example of “${title}”`)
    if (questions.length < 8) refuse('fewer than 8 questions')
    for (const question of questions) {
      checkQuestion(question, reason => refuse(`${reason}: ${question.stem}`))
      if (seen.has(question.stem)) refuse(`asked already: ${question.stem}`)
      seen.add(question.stem)
    }
  }
  return { points, faults }
}
