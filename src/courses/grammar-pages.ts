/*
 * Draws the grammar pages, which are the catalogue, a point and its practice, and turns taps into
 * changes of the shared `view` and of the run. Each page first asks for the course and stops while
 * it isn't there. Commands change the state before they draw or navigate, because the pages take
 * what they show from it. A page that finds no point or no question leads back to a page that
 * needs less.
 */
import { type Command, isFirstTap } from '../core/commands.ts'
import { weekMarkup } from '../core/install-offer.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { favouriteStar, titleMarkup } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { icon } from '../core/page/room-icons.ts'
import {
  choosePoint,
  currentPoint,
  FAVORITES,
  favoriteRows,
  pointProgress,
  STAGES,
  type Stage,
  stageLabel,
  startFavorites,
  view,
} from './grammar.ts'
import { GRAMMAR_CATEGORIES } from './grammar-categories.ts'
import { type GrammarPoint, type GrammarQuestion, grammarCourse } from './grammar-data.ts'
import { dataOr, retry } from './loading.ts'
import { figuresMarkup, focusField, practice, practiceCommands, practiceMarkup, questionOf } from './practice.ts'
import { isBegun } from './run.ts'

/**
 * Null means that the waiting or failure page has been drawn already, so callers must stop there.
 */
const courseOr = (title: string) =>
  dataOr(grammarCourse, { title, loading: '正在读取语法知识点…', failed: '语法学习读取失败', retry: 'retry-grammar-learning' })

/**
 * The stated count goes before the number of questions at hand, which is used when the count is 0.
 */
const countOf = ({ questionCount, questions }: GrammarPoint) => questionCount || questions.length
const sum = (points: readonly GrammarPoint[], of: (point: GrammarPoint) => number) => points.reduce((total, point) => total + of(point), 0)
/**
 * The options decide this, not the question's `type`.
 */
const kindOf = ({ options }: GrammarQuestion) => (options.length > 0 ? '单选题' : '填空题')

// The catalogue

/** 一, 十一, 二十 */
function categoryOrdinal(value: number): string {
  const digits = '零一二三四五六七八九'
  // The digits below reach only to 99, so 100 stays “100”.
  if (value >= 100) return String(value)
  const [tens, units] = [Math.trunc(value / 10), value % 10]
  // Ordinals begin at one: 0 becomes 一, never 零.
  if (tens === 0) return digits[Math.max(1, units)]
  // A single ten has no digit before it, and a round number none after it: 10 is 十, 12 is 十二, 35
  // is 三十五.
  return `${tens > 1 ? digits[tens] : ''}十${units > 0 ? digits[units] : ''}`
}

/**
 * A category that isn't in the list gets the rank after its end. The -1 of `indexOf` would put it
 * before all the others.
 */
const rankOf = ({ category }: GrammarPoint) => {
  const rank = GRAMMAR_CATEGORIES.indexOf(category)
  return rank < 0 ? GRAMMAR_CATEGORIES.length : rank
}
/**
 * A difference of 0 is falsy and hands over to the next key. Within one category a junior point of
 * order 9 comes before a senior one of order 1, as the stages give 0 - 1 = -1 and the order is no
 * longer asked. Categories without a rank of their own are sorted by name.
 */
const inOrder = (a: GrammarPoint, b: GrammarPoint) =>
  rankOf(a) - rankOf(b) ||
  a.category.localeCompare(b.category, 'zh') ||
  Number(a.stage === 'senior') - Number(b.stage === 'senior') ||
  a.order - b.order

function renderGrammarLearning() {
  const course = courseOr('语法学习')
  if (!course) return
  const { stage } = view
  const isFavorites = stage === 'favorites'
  const rows = isFavorites ? favoriteRows() : []
  // `filter` returns a new array, so sorting it leaves the order of the shared course alone.
  const points = course.points.filter(point => stage === 'all' || point.stage === stage).sort(inOrder)
  // With three favourites from one point, the favourites show 1 point and 3 questions.
  const figures: Record<string, number> = isFavorites
    ? { 知识点: new Set(rows.map(({ point }) => point.id)).size, 收藏题目: rows.length, 可练习: rows.length }
    : {
        知识点: points.length,
        核心规则: sum(points, ({ coreRules }) => coreRules.length),
        英中例句: sum(points, ({ examples }) => examples.length),
        关联题目: sum(points, countOf),
      }
  drawPage(html`<div class="split sides course">
    <section class="stack">
      ${titleMarkup('语法学习')}
      <section class="card">${figuresMarkup(figures)}</section>
      <div class="filters" role="group" aria-label="语法学段筛选">${Object.entries(STAGES).map(
        ([id, label]) => html`<button type="button" data-grammar-stage="${id}" aria-pressed="${String(id === stage)}">${label}</button>`,
      )}</div>
      ${weekMarkup('学习进度')}
    </section>
    ${isFavorites ? favoritesMarkup(rows) : catalogueMarkup(points)}
  </div>`)
}

function catalogueMarkup(points: readonly GrammarPoint[]): Markup {
  // The points come in sorted, and a set keeps the order of first sight, so the categories are in
  // order too.
  const categories = [...new Set(points.map(({ category }) => category))].filter(Boolean)
  if (categories.length === 0) return html`<div class="empty" role="status">${icon('grammar')}<b>当前学段暂无内容</b></div>`
  // The key carries the stage as well, so a category opened under one filter isn't open under
  // another. The button hands the same key back to `toggle`. The ordinals count the categories
  // shown, not their rank in the full list.
  return html`<div class="list catalogue">${categories.map((category, at) => {
    const own = points.filter(point => point.category === category)
    const key = `${view.stage}:${category}`
    const isOpen = view.categories.has(key)
    return html`<button class="row" type="button" aria-expanded="${String(isOpen)}" data-grammar-category="${key}">
        <b class="label">${categoryOrdinal(at + 1)}、${category}</b><span class="value">${own.length} 个知识点</span>${icon('down', 'small')}</button>
      ${isOpen && own.map(pointMarkup)}`
  })}</div>`
}

/**
 * The chip is the first character of the stage's label, 初 for 初中.
 */
const pointMarkup = (point: GrammarPoint) => html`<button class="row" type="button" data-grammar-point="${point.id}">
  <i class="chip" aria-hidden="true">${stageLabel(point.stage)[0]}</i>
  <span class="label">${point.title}<small>${stageLabel(point.stage)} · ${countOf(point)} 道题</small></span>${icon('next', 'small')}</button>`

/** A question that was kept, leading to itself. */
export const favoriteMarkup = (course: 'grammar' | 'confusion', id: string, question: string, of: string, kind: string): Markup => {
  // Each course has its own attribute, because the command lists of both select by it and a shared
  // one would match twice.
  const open = course === 'grammar' ? html`data-grammar-favorite-question="${id}"` : html`data-confusion-favorite-question="${id}"`
  return html`<div class="row">
    <button class="open" type="button" ${open}><span lang="en">${question.slice(0, 160)}</span><small>${of} <i class="chip">${kind}</i></small></button>
    ${favouriteStar(true, html`data-action="${course}-toggle-favorite" data-favorite-id="${id}"`)}
  </div>`
}

const favoritesMarkup = (rows: ReturnType<typeof favoriteRows>) =>
  rows.length === 0
    ? html`<div class="empty" role="status">${icon('star')}<b>暂无收藏题目</b></div>`
    : html`<div class="stack">
        <button class="button primary wide" type="button" data-action="grammar-start-favorites">开始收藏练习 · ${rows.length} 题</button>
        <div class="list">${rows.map(({ point, question }) =>
          favoriteMarkup('grammar', question.id, question.question, `${point.title} · ${stageLabel(point.stage)}`, kindOf(question)),
        )}</div>
      </div>`

// A point

function startLabel(point: GrammarPoint): string {
  // The empty point is asked about first, so that it never offers to go on or start, whatever its
  // run says.
  const count = countOf(point)
  const run = pointProgress(point)
  if (count === 0) return '练习题准备中'
  // `index` counts from 0: at index 4 of 12 questions the label reads 第 5/12 题.
  if (isBegun(run)) return `继续练习 · 第 ${run.index + 1}/${count} 题`
  return `${run.completedOnce ? '重新测试' : '开始练习'} · ${count} 题`
}

function renderGrammarLearningDetail() {
  // Only whether the course is there matters; `currentPoint` reads the point from the same data.
  if (!courseOr('语法知识点')) return
  const point = currentPoint()
  // No point is chosen after a change of account, for instance, which clears the id. The catalogue
  // is shown instead.
  if (!point) return navigateTo('grammar-learning', { recordParent: false })
  const { coreRules, examples } = point
  const count = countOf(point)
  drawPage(html`<div class="split sides course">
    <section class="stack">
      ${titleMarkup(point.title)}
      <section class="card">${figuresMarkup({ 核心规则: coreRules.length, 英中例句: examples.length, 关联题目: count })}</section>
    </section>
    <div class="stack">
      <section class="list">
        <button class="row" type="button" aria-expanded="${String(view.rulesOpen)}" data-grammar-section="${point.id}:rules">
          <b class="label">核心规则</b><span class="value">${coreRules.length} 条</span>${icon('down', 'small')}</button>
        ${view.rulesOpen && (coreRules.length > 0 ? coreRules.map((_, at) => ruleMarkup(point, at)) : html`<p class="rule">暂时没有核心规则。</p>`)}
      </section>
      <footer class="action-bar"><button class="button primary" type="button" data-action="grammar-start-practice" ${count === 0 && html`disabled`}>${startLabel(point)}</button></footer>
    </div>
  </div>`)
}

/**
 * Takes the whole point and a position, since the examples belong to the point and name their
 * rules by id. An example that names two rules appears under both.
 */
function ruleMarkup({ coreRules, examples }: GrammarPoint, at: number): Markup {
  const { id, title, content } = coreRules[at]
  return html`<article class="rule"><h2>规则 ${at + 1} · ${title}</h2><p>${content}</p>
    <ul class="entries">${examples
      .filter(({ ruleIds }) => ruleIds.includes(id))
      .map(({ sentence, translation }) => html`<li><b lang="en">${sentence}</b><span>${translation}</span></li>`)}</ul></article>`
}

// Practice

function renderGrammarLearningPractice() {
  const course = courseOr('语法练习')
  if (!course) return
  // The shared run may belong to the other course or be missing. Then the current point's run is
  // opened; with no such point nothing changes, and the check below leads away.
  if (practice?.course !== 'grammar') choosePoint(view.pointId)
  // Read after `choosePoint`, which may have replaced the run. One of another course counts as
  // none.
  const current = practice?.course === 'grammar' ? practice : null
  const isFavorites = current?.key === FAVORITES
  const question = current && (questionOf(current) as GrammarQuestion | undefined)
  // Favourites come from many points, so the point is found through the question and not through
  // `view.pointId`.
  const point = question && course.pointById.get(question.knowledgePointId)
  // Without a question, favourites fall back to the catalogue and a point's practice to the point.
  if (!current || !question) return navigateTo(isFavorites ? 'grammar-learning' : 'grammar-learning-detail', { recordParent: false })
  const title = point?.title ?? ''
  drawPage(
    practiceMarkup(current, {
      title: isFavorites ? '收藏练习' : title,
      badge: kindOf(question),
      tools: isFavorites && html`<span class="muted">${title}</span>`,
      leave: isFavorites ? '返回目录' : '返回知识点',
      leaveAction: 'grammar-return-detail',
    }),
  )
  // Comes last, as the field to focus is part of what was just drawn.
  focusField()
}

export const grammarPages = {
  'grammar-learning': { draw: renderGrammarLearning },
  'grammar-learning-detail': { draw: renderGrammarLearningDetail },
  'grammar-learning-practice': { draw: renderGrammarLearningPractice },
}

// What the learner does

function toggle(open: Set<string>, key: string) {
  // `delete` says whether the key was there, so one call both asks and closes.
  if (!open.delete(key)) open.add(key)
  render()
}

function chooseStage(stage: string) {
  // The value is plain text from the markup. `Object.hasOwn` also turns down inherited names such
  // as `toString`, which `in` would let through.
  view.stage = Object.hasOwn(STAGES, stage) ? (stage as Stage) : 'all'
  view.categories.clear()
  render()
}

function openPoint(id: string) {
  if (!choosePoint(id)) return
  // `choosePoint` closes the rules only when the point changes; from the catalogue they start
  // closed for the same point too.
  view.rulesOpen = false
  navigateTo('grammar-learning-detail')
}

function restart() {
  const point = currentPoint()
  // `startFavorites` navigates by itself, so only the other branch has to draw.
  if (practice?.key === FAVORITES) startFavorites(undefined, 'always')
  else if (point && choosePoint(point.id)) render()
}

export const grammarCommands: Command[] = [
  { on: '[data-grammar-stage]', run: ({ dataset }) => chooseStage(dataset.grammarStage ?? '') },
  { on: '[data-grammar-category]', run: ({ dataset }) => toggle(view.categories, dataset.grammarCategory ?? '') },
  {
    on: '[data-grammar-section]',
    // A point has a single section that folds, so the attribute's value isn't read.
    run() {
      view.rulesOpen = !view.rulesOpen
      render()
    },
  },
  { on: '[data-grammar-point]', run: ({ dataset }) => openPoint(dataset.grammarPoint ?? '') },
  {
    on: '[data-action="grammar-start-practice"]',
    when: isFirstTap,
    // Choosing the point again matters when a favourites run is still open: the practice page
    // checks only the course and would show that run instead of the point's.
    run: () => choosePoint(view.pointId) && navigateTo('grammar-learning-practice'),
  },
  ...practiceCommands('grammar'),
  { on: '[data-action="grammar-start-favorites"]', run: () => startFavorites() },
  { on: '[data-grammar-favorite-question]', run: ({ dataset }) => startFavorites(dataset.grammarFavoriteQuestion) },
  { on: '[data-action="grammar-restart-practice"]', when: isFirstTap, run: restart },
  {
    on: '[data-action="grammar-return-detail"]',
    when: isFirstTap,
    // Follows the label of the practice page: favourites return to the catalogue, a point's
    // practice to its point.
    run: () => navigateTo(practice?.key === FAVORITES ? 'grammar-learning' : 'grammar-learning-detail', { recordParent: false }),
  },
  { on: '[data-action="retry-grammar-learning"]', run: () => retry(grammarCourse) },
]
