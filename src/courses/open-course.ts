/*
 * Opens a lesson of either course from outside its pages: from a word's card or for the assistant.
 * Both ways wait for course data and then check that the situation is still the one they began in,
 * as the learner may have moved on meanwhile. A request is resolved by id or by title among
 * lessons of one common shape. It ends in an opened page, in a list of lessons to choose from, or
 * in an `AppError` with a code.
 */
import { cloud } from '../cloud/cloud.ts'
import { AppError } from '../cloud/errors.ts'
import type { SessionIdentity } from '../cloud/session.ts'
import type { Command } from '../core/commands.ts'
import { toast } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { markBusy } from '../core/page/startup.ts'
import { pinPage } from '../core/pin.ts'
import type { Route } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { sameItem } from '../engine/items.ts'
import { cardItem } from '../study/card/card.ts'
import { selectedTab } from '../study/card/tabs.ts'
import { topicsFor } from '../study/card/word-relations.ts'
import { loadKnowledgeClassData } from '../study/word-formation.ts'
import { choosePoint, view as grammarView, stageLabel } from './grammar.ts'
import { grammarCourse } from './grammar-data.ts'
import { plainTitleKey, titleKey, titleLabels } from './titles.ts'
import { chooseLesson, openLessonFromCard } from './word-formation-pages.ts'

// From the card of a word

/** Opens the lesson that explains the word whose card is shown. */
async function openItemWordRelationTopic(button: HTMLElement) {
  const { wordRelationCategory: categoryId = '', wordRelationTopic: itemId = '' } = button.dataset
  const item = cardItem()
  const page = pinPage()
  // Asked before the wait and again after it: the same page, the same word and the roots tab still
  // selected. The word alone wouldn't do, as the learner can change tabs on its card.
  const current = () => {
    const shown = cardItem()
    return page() && shown && item && sameItem(shown, item) && selectedTab(item) === 'roots'
  }
  if (!item || !current()) return
  const done = markBusy(button)
  try {
    // The button's ids open a lesson only if the loaded data list it among this word's topics.
    const isTopic = topicsFor(await loadKnowledgeClassData(), item).some(
      topic => topic.categoryId === categoryId && topic.itemId === itemId,
    )
    if (current() && isTopic) openLessonFromCard(categoryId, itemId)
  } catch (error) {
    // A learner who has moved on isn't bothered with the failure; it is logged either way.
    if (current()) toast('专题读取失败，请重试')
    console.warn('Word relation topic load failed', error)
  } finally {
    // Runs on success, failure and a changed page alike, so the button doesn't stay busy.
    done()
  }
}

export const topicCommands: Command[] = [{ on: '[data-word-relation-topic]', run: openItemWordRelationTopic }]

// From the assistant

interface CourseRequest {
  kind: 'grammar' | 'knowledge'
  courseId?: string
  /** A title; for grammar it may begin with 初中 or 高中. */
  query?: string
  /** The lesson instead of its practice: false. */
  practice?: boolean
}
/** For whom and how long the assistant works. */
interface CourseContext {
  signal: AbortSignal
  isCurrent(): boolean
  identity: SessionIdentity
}

/** A lesson of either course. */
interface Lesson {
  id: string
  title: string
  stage: string
  category: string
  /**
   * For word formation this is the number of examples.
   */
  questions: number
  choose(): boolean
}

const failure = (code: string, message: string) => new AppError(message, { code })
/**
 * Word-formation lessons have no stage, and `stageLabel` would call an empty one 全部.
 */
const stageName = ({ stage }: Lesson) => (stage ? stageLabel(stage) : '')

async function lessonsOf(kind: CourseRequest['kind']): Promise<Lesson[]> {
  if (kind === 'grammar') {
    const { points } = await grammarCourse.load()
    return points.map(({ id, title, stage, category, questions }) => ({
      id,
      title,
      stage,
      category,
      questions: questions.length,
      choose: () => choosePoint(id),
    }))
  }
  const { categories } = await loadKnowledgeClassData()
  return categories.flatMap(category =>
    category.items.map(({ id, title, examples }) => ({
      id,
      title,
      stage: '',
      category: '',
      questions: examples.length,
      choose: () => chooseLesson(category.id, id),
    })),
  )
}

/** The lessons that a title names; several when it isn't clear. */
function lessonsNamed(lessons: readonly Lesson[], { kind, query = '', practice = true }: CourseRequest) {
  // “高中：定语从句” gives the stage 高中 and the rest 定语从句. Without a stage in front, or for the other
  // course, the empty array lets the defaults stand and the whole trimmed query is the title.
  const [, named = '', rest = query.trim()] = (kind === 'grammar' && /^(初中|高中)[\s：:·-]*(.*)$/s.exec(query.trim())) || []
  const key = titleKey(rest)
  if (!key) throw failure('COURSE_QUERY_REQUIRED', '请指定courseId或courseQuery课程名称')
  // Part of a title is enough, but a category must match in full. A named stage must agree in both
  // cases.
  const found = lessons.filter(
    lesson =>
      (!named || stageName(lesson) === named) &&
      (titleLabels(lesson.title).some(label => label.includes(key)) || titleKey(lesson.category) === key),
  )
  // From here the match is narrowed: a full label beats a partial one. Several full matches are
  // all returned, since nothing here can tell which was meant.
  const exact = found.filter(({ title }) => titleLabels(title).includes(key))
  if (exact.length > 0) return { named, found: exact }
  // The plain title decides only when it singles out one lesson; otherwise the wider list goes on.
  const basic = found.filter(({ title }) => plainTitleKey(title) === key)
  if (basic.length === 1) return { named, found: basic }
  // Who asks for practice in a whole category of a stage gets its first lesson.
  const ofCategory = practice && named ? found.find(({ category, questions }) => titleKey(category) === key && questions > 0) : undefined
  return { named, found: ofCategory ? [ofCategory] : found }
}

/** The course as a whole, narrowed to a stage. */
const STAGE_ONLY = /^(初中|高中)(?:英语)?(?:语法)?$/

function openStage(name: string) {
  // Set before navigating, because the catalogue filters by it when it is drawn.
  grammarView.stage = stageOf(name)
  navigateTo('grammar-learning')
  const opened = { opened: true, started: false, verified: true, goalCompleted: true, route: state.route }
  return { ...opened, summary: `已打开${name}语法，请选择要练习的知识点` }
}
const stageOf = (name: string) => (name === '初中' ? 'junior' : name === '高中' ? 'senior' : 'all')

/** Opens a lesson or its practice on the learner's screen. When several fit, the answer lists them instead. */
export async function openCoursePractice(request: CourseRequest, { signal, isCurrent, identity }: CourseContext) {
  const { kind, courseId, practice = true } = request
  // The account, its session and the task must all be the ones the request came with. It is asked
  // at the start, after loading and after navigating, so a late answer opens nothing for somebody
  // else.
  const check = () => {
    const same = state.cloudProfile?.id === identity.userId && cloud.isSessionIdentityCurrent(identity)
    if (signal.aborted || !isCurrent() || !same) throw failure('ASSISTANT_CANCELLED', '账号或任务已变化')
  }
  check()
  // The type allows no other kind, but it isn't enforced at run time, and another kind would find
  // no pages below.
  if (kind !== 'grammar' && kind !== 'knowledge') throw failure('INVALID_ARGUMENTS', '课程类型无效')
  // Kept to notice when the learner goes to another page during the load, which must not be pulled
  // away from under them.
  const { route } = state
  const lessons = await lessonsOf(kind)
  check()
  if (state.route !== route) throw failure('ASSISTANT_ROUTE_CHANGED', '页面已变化，请重新打开课程')

  // “初中英语语法” names only a stage, so `whole` is 初中 and the catalogue opens. A `courseId` goes first
  // and skips this.
  const [, whole] = (kind === 'grammar' && !courseId && STAGE_ONLY.exec(request.query?.trim() ?? '')) || []
  if (whole) return openStage(whole)
  const { named, found } = courseId ? { named: '', found: lessons.filter(({ id }) => id === courseId) } : lessonsNamed(lessons, request)
  const [lesson] = found
  if (!lesson) throw failure('CONTENT_NOT_FOUND', '未找到指定课程，请查询实际课程名称')
  // Neither the view nor the page has changed yet, so asking back leaves the screen as it is. Each
  // option's value is an id that can return as `courseId`.
  if (found.length > 1) {
    const options = found.map(one => ({ label: [stageName(one), one.title].filter(Boolean).join(' · '), value: one.id }))
    return { requiresInput: true, status: 'needs_input', question: '找到多个知识点，请选择要练习的课程', options } as const
  }
  const { id, title, stage, category, questions } = lesson
  // Without practice, a lesson that has no questions can still be opened.
  if (practice && questions === 0) throw failure('COURSE_PRACTICE_EMPTY', '该课程暂无练习题，请打开课程详情')

  const pages = {
    grammar: ['grammar-learning-practice', 'grammar-learning-detail'],
    knowledge: ['knowledge-class-quiz', 'knowledge-class-item'],
  } as const
  const target: Route = pages[kind][practice ? 0 : 1]
  if (kind === 'grammar') {
    // The stage that was named, or `all` when there was none or the lesson came by id, so an
    // earlier filter doesn't remain in the catalogue.
    grammarView.stage = stageOf(named)
    grammarView.rulesOpen = false
  }
  lesson.choose()
  navigateTo(target)
  check()
  // A page may lead elsewhere when it has nothing to show, as the grammar practice does, so
  // success is reported only from the target itself.
  if (state.route !== target) throw failure('ASSISTANT_COURSE_OPEN_UNCONFIRMED', '课程页面尚未成功打开')
  return {
    ...{
      opened: true,
      started: practice,
      verified: true,
      goalCompleted: true,
      route: target,
      courseId: id,
      title,
      questionCount: questions,
    },
    ...(stage && { stage, category }),
    ...(practice && { summary: `已打开${stageName(lesson)}练习「${title}」，共 ${questions} 题。` }),
  } as const
}
