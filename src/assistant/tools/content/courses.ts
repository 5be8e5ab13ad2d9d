/*
 * Brings two courses into one form of lesson, finds lessons by id or title, and reads out their
 * rules and exercises. The arguments become a key and a stage, the key picks lessons from the
 * catalogue, and a reading then either asks which one is meant or gives the lessons, with a page
 * of exercises if wanted. What the person sees and what the model gets are built separately.
 * Nothing is remembered between calls, so a choice among candidates has to come back as a new call
 * with an id.
 */
import { AppError } from '../../../cloud/errors.ts'
import { type GrammarPoint, grammarCourse } from '../../../courses/grammar-data.ts'
import { plainTitleKey, titleKey, titleLabels } from '../../../courses/titles.ts'
import { spellingQuizzes } from '../../../courses/word-formation-quiz.ts'
import { type KnowledgeExample, loadKnowledgeClassData } from '../../../study/word-formation.ts'
import { question, type ToolResult } from '../tool.ts'

/** Lessons of the grammar and the word-formation course, found by the titles that people use. */

export type CourseKind = 'grammar' | 'knowledge'

type GrammarExample = GrammarPoint['examples'][number]

/** What may be read of a lesson: its questions come page by page. */
interface LessonItem {
  id: string
  title: string
  /**
   * A key of STAGES. Only grammar lessons are given one.
   */
  stage?: string
  category?: string
  categoryId?: string
  categoryTitle?: string
  groupId?: string
  groupTitle?: string
  type?: string
  rule?: string
  pattern?: string
  note?: string
  coreRules?: GrammarPoint['coreRules']
  examples: readonly (GrammarExample | KnowledgeExample)[]
  /**
   * For grammar the stored count, or the number of questions where that is 0 or absent; for word
   * formation the number of examples.
   */
  questionCount: number
}

interface Exercise {
  id: string
  courseId: string
  question: string
  type: string
  options: readonly string[]
  /**
   * The text of the answer, not its letter, which answersText finds by looking in `options`.
   */
  answer: string
  explanation: string
}

interface Lesson {
  item: LessonItem
  /** By which its title is found. */
  labels: string[]
  /**
   * A function, so that questions are put together only when exercises are read, not for the whole
   * catalogue at each search.
   */
  exercises(): Exercise[]
}

export const isCourse = (kind: string): kind is CourseKind => kind === 'grammar' || kind === 'knowledge'

type Question = Omit<Exercise, 'courseId' | 'explanation'> & { explanation?: string }

/**
 * Fields are picked one by one, so whatever else a question holds stays behind. The empty
 * explanation matters: answersText would print "undefined" without it.
 */
const exercisesOf = (courseId: string, questions: readonly Question[]): Exercise[] =>
  questions.map(({ id, question, type, options, answer, explanation = '' }) => ({
    id,
    courseId,
    question,
    type,
    options,
    answer,
    explanation,
  }))

/**
 * The last label joins category and title, so both said together find the lesson too: 名词 and 复数
 * give the key of 名词复数.
 */
const labelsOf = (title: string, category: string) => [...titleLabels(title), titleKey(category + title)]

export async function courseCatalog(kind: CourseKind): Promise<Lesson[]> {
  if (kind === 'grammar') {
    const { points } = await grammarCourse.load()
    return points.map(({ id, title, stage, category, coreRules, examples, questionCount, questions }) => ({
      item: { id, title, stage, category, coreRules, examples, questionCount: questionCount || questions.length },
      labels: labelsOf(title, category),
      exercises: () => exercisesOf(id, questions),
    }))
  }
  const { categories } = await loadKnowledgeClassData()
  return categories.flatMap(({ id: categoryId, title: categoryTitle, items }) =>
    items.map(lesson => {
      const { id, title, type, groupId, groupTitle, rule, pattern, note, examples } = lesson
      return {
        item: {
          id,
          title,
          type,
          categoryId,
          categoryTitle,
          groupId,
          groupTitle,
          rule,
          pattern,
          note,
          examples,
          questionCount: examples.length,
        },
        labels: labelsOf(title, categoryTitle),
        // These questions are made from the lesson, not stored with it, so the whole lesson is
        // passed.
        exercises: () => exercisesOf(id, spellingQuizzes(lesson)),
      }
    }),
  )
}

// Finding

export interface CourseArguments {
  id?: string
  query?: string
  title?: string
  scope?: 'all' | 'junior' | 'senior'
  allMatches?: boolean
  view?: 'lesson' | 'exercises'
  exerciseOffset?: number
  exerciseLimit?: number
  present?: boolean
}

const STAGES: Record<string, string> = { junior: '初中', senior: '高中' }
/**
 * An unknown or absent stage gives an empty label, which readCourse drops when it joins the parts
 * of an option.
 */
const stageLabel = (stage = '') => STAGES[stage] ?? ''

/** What is asked for: a stage or "all of them" may stand in the words themselves. */
export function courseQuery({ query: wanted, title, scope, allMatches }: CourseArguments) {
  let query = (wanted?.trim() || title?.trim()) ?? ''
  let stage = scope ?? 'all'
  const [named, ...others] = Object.keys(STAGES).filter(each => query.includes(STAGES[each]))
  // Counts only if exactly one stage is named and no scope was given. 高中定语从句 becomes 定语从句 with the
  // scope 'senior'; a query that names both stages keeps its words and the scope 'all'.
  if (!scope && named && !others.length) {
    stage = named as typeof stage
    query = query.replaceAll(STAGES[named], '').trim()
  }
  // Has to follow the removal of the stage, as the pattern looks only at the start. From 高中全部时态
  // first 高中 goes, then 全部, which leaves 时态 and sets allMatches, since `rest` now differs from
  // `query`.
  const rest = query.replace(/^(?:全部|所有|完整)的?\s*/, '')
  return { query: rest, key: titleKey(rest), scope: stage, allMatches: allMatches === true || rest !== query }
}

/** The lessons that a key fits; all of them without one. */
export const matchCourses = (lessons: readonly Lesson[], key: string): Lesson[] =>
  lessons.filter(
    ({ item, labels }) =>
      !key ||
      labels.some(label => label.includes(key)) ||
      [item.id, item.categoryId, item.categoryTitle ?? item.category].some(name => titleKey(name) === key),
  )

/** Whoever names a lesson exactly means that one, though others have the words in their titles too. */
function narrowed(found: readonly Lesson[], key: string): readonly Lesson[] {
  // If one lesson is called 时态 and three others contain the word, only the first is kept. The id
  // counts as exact as well.
  const exact = found.filter(({ item, labels }) => titleKey(item.id) === key || labels.includes(key))
  if (exact.length > 0) return exact
  const basic = found.filter(({ item }) => plainTitleKey(item.title) === key)
  // A plain title helps only if it singles out one lesson. With two of them nothing is decided,
  // and all that were found go back, so that readCourse can ask.
  return basic.length === 1 ? basic : found
}

/**
 * Absent values become null, so each entry has the same fields even as JSON, where undefined would
 * vanish.
 */
const metaOf = ({ item: { id, title, categoryId, category, categoryTitle, stage } }: Lesson) => ({
  id,
  title,
  categoryId: categoryId ?? null,
  category: category ?? categoryTitle ?? null,
  stage: stage ?? null,
})

async function lessonsIn(kind: CourseKind, scope: string): Promise<Lesson[]> {
  const lessons = await courseCatalog(kind)
  // The stage cuts grammar alone: lessons of word formation have none, and a scope of 'senior'
  // would leave nothing of them.
  return lessons.filter(({ item }) => kind !== 'grammar' || scope === 'all' || item.stage === scope)
}

export async function listCourses(kind: CourseKind, args: CourseArguments): Promise<ToolResult> {
  const { key, scope } = courseQuery(args)
  // Not narrowed, unlike in readCourse: an exact title doesn't hide the others that fit.
  return { kind, scope, items: matchCourses(await lessonsIn(kind, scope), key).map(metaOf) }
}

// Reading

/** So many lessons are read to the model at once; the others are named. */
const LESSONS_SHOWN = 8

export async function readCourse(kind: CourseKind, args: CourseArguments): Promise<ToolResult> {
  const { id = '', view, present } = args
  const asked = courseQuery(args)
  const lessons = await lessonsIn(kind, asked.scope)
  let matchedBy = 'id'
  // The id of a category gives all its lessons, without asking back. Only lessons within the scope
  // are looked at.
  let found: readonly Lesson[] = id ? lessons.filter(({ item }) => item.id === id || item.categoryId === id) : []
  if (!found.length) {
    matchedBy = 'query'
    // An id that fits nothing is tried as words if query and title yield no key, so a title put in
    // `id` can still be found.
    const { key, allMatches } = asked.key ? asked : courseQuery({ ...args, query: id })
    // Must stop here, because an empty key fits every lesson in matchCourses and the whole course
    // would be read.
    if (!key) throw new AppError('请提供课程名称query/title或实际id', { code: 'COURSE_QUERY_REQUIRED' })
    const matching = matchCourses(lessons, key)
    found = allMatches ? matching : narrowed(matching, key)
    if (found.length > 1 && !allMatches) {
      const options = found.map(({ item }) => ({
        label: [stageLabel(item.stage), item.title].filter(Boolean).join(' · '),
        value: item.id,
      }))
      // The value of each option is a lesson's id, so the choice is found by id in the next call
      // and needs no second question.
      return { kind, scope: asked.scope, ...question('找到多个知识点，请选择需要的课程。', options, 'id'), candidates: found.map(metaOf) }
    }
  }
  if (!found.length) {
    const details = { kind, scope: asked.scope, query: asked.query || id }
    throw new AppError('未找到指定课程，请使用实际标题query查询，不要构造课程ID', { code: 'CONTENT_NOT_FOUND', details })
  }
  const items = found.map(({ item }) => item)
  const read = { kind, scope: asked.scope, matchedBy }
  // Cuts only what the model gets: of 12 lessons it has 8 whole and 4 by name, while `items` in
  // the result and the presented text keep all 12.
  const shown = { ...read, items: items.slice(0, LESSONS_SHOWN), others: found.slice(LESSONS_SHOWN).map(metaOf) }
  const summary = `已读取${items.map(({ title }) => title).join('、')}`
  if (view !== 'exercises') {
    return { ...read, items, modelResult: shown, ...(present && { presentation: { text: coursePresentation(items) } }), summary }
  }
  // Taken from all lessons found, not just from the eight that the model reads.
  const exercisePage = exercisesFrom(found, args)
  const { items: exercises, offset, totalCount, nextOffset } = exercisePage
  // Questions and answers are added only when they are shown to the person. Otherwise the model
  // learns the size of the page and how to call again.
  const modelResult = {
    ...shown,
    exercisePage: { offset, totalCount, nextOffset, returnedCount: exercises.length },
    questionPresentation: present ? 'shown' : 'call_read_builtin_content_with_view_exercises_and_present_true',
    // What the user answers next is answered to these.
    ...(present && {
      exercises: exercises.map(({ question, options, answer }, i) => ({ number: offset + i + 1, question, options, answer })),
      answersAreHidden: '用户看不到答案，在对方作答或要答案之前不要透露',
    }),
  }
  const presentation = { text: exercisesText(exercisePage), answers: answersText(exercisePage) }
  return { ...read, items, exercisePage, modelResult, ...(present && { presentation }), summary }
}

function exercisesFrom(lessons: readonly Lesson[], { exerciseOffset: offset = 0, exerciseLimit: limit = 25 }: CourseArguments) {
  const all = lessons.flatMap(lesson => lesson.exercises())
  // An offset equal to the total passes and gives an empty page, so a lesson without exercises can
  // be read from 0.
  if (offset > all.length) throw new AppError('练习读取范围无效', { code: 'INVALID_ARGUMENTS' })
  const end = offset + limit
  // Of 60 exercises, offset 25 and limit 25 give nextOffset 50. From 50 on the last 10 are read,
  // and it is null.
  return { items: all.slice(offset, end), offset, limit, totalCount: all.length, nextOffset: end < all.length ? end : null }
}

// What the user sees

const blocks = (texts: readonly (string | undefined)[], between = '\n\n') => texts.filter(Boolean).join(between)

/**
 * Numbers run on from page to page: at offset 25 the first is 26. modelResult and answersText
 * count the same way and have to keep doing so, or a reply would be matched to the wrong question.
 */
const exercisesText = ({ items, offset }: ReturnType<typeof exercisesFrom>) =>
  blocks(
    items.map(({ question, options }, i) =>
      blocks([`${offset + i + 1}. ${question}`, options.map((option, k) => `${letterOf(k)}. ${option}`).join('  ')], '\n'),
    ),
  )

/**
 * Counts from 0, so 2 gives C. Past 25 it leaves the alphabet.
 */
const letterOf = (at: number) => String.fromCharCode(65 + at)

const answersText = ({ items, offset }: ReturnType<typeof exercisesFrom>) =>
  blocks(
    items.map(({ options, answer, explanation }, i) => {
      // An answer that isn't among the options stands without a letter, "3. went" instead of "3.
      // B. went".
      const at = options.indexOf(answer)
      return `${offset + i + 1}. ${at < 0 ? '' : `${letterOf(at)}. `}${answer}${explanation && `（${explanation}）`}`
    }),
    '\n',
  )

function exampleText(example: GrammarExample | KnowledgeExample): string {
  // The field itself decides the form, whichever course the example is from.
  if ('sentence' in example) return blocks([example.sentence, example.translation], '\n')
  const { from, to, fromMeaning, meaning, explanation } = example
  // Absent parts take their separator with them: without `to` there is no arrow.
  return blocks([blocks([from, to], ' → '), fromMeaning, meaning, explanation], '\n')
}

/** The lessons as they are read: each rule with the examples that show it. */
export const coursePresentation = (items: readonly LessonItem[]): string =>
  blocks(
    items.map(({ title, stage, rule, pattern, note, coreRules = [], examples }) => {
      // Shared by all rules of a lesson, so an example that fits two of them is printed once,
      // under the first.
      const shown = new Set<object>()
      const rules = coreRules.flatMap((core, i) => {
        const own = examples.filter(example => 'ruleIds' in example && example.ruleIds.includes(core.id) && !shown.has(example))
        for (const example of own) shown.add(example)
        return [`${i + 1}. ${core.title}\n${core.content}`.trim(), ...own.map(exampleText)]
      })
      // What no rule has claimed follows at the end; for a lesson without core rules that is every
      // example.
      const others = examples.filter(example => !shown.has(example)).map(exampleText)
      return blocks([stage ? `${title}（${stageLabel(stage)}）` : title, rule, pattern, note, ...rules, ...others])
    }),
  )
