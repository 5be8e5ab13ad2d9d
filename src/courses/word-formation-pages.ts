/*
 * Draws the pages of the word formation course, from the list of categories down to a lesson and
 * its two kinds of quiz, and answers the taps made on them. The draw functions read the loaded
 * course and the shared `view`, while the handlers change `view` first and then navigate or
 * render. A page whose category, lesson or question can't be found goes back to one further up
 * instead of drawing. The analysis of words loads apart from the course, so a page is drawn
 * without it first and once more when it arrives.
 */
import { reopenStudyPreviews, studyPreviewReturnStack } from '../core/borrowed.ts'
import { type Command, isFirstTap } from '../core/commands.ts'
import { weekMarkup } from '../core/install-offer.ts'
import { content, drawPage, html, type Markup } from '../core/markup.ts'
import { titleMarkup, toast } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { icon } from '../core/page/room-icons.ts'
import { state } from '../core/state.ts'
import { change } from '../engine/change.ts'
import { loadItemWordRelations, relationsStatus } from '../study/card/relations.ts'
import { wordRootEquationMarkup } from '../study/card/tabs.ts'
import { relationsOfWord } from '../study/card/word-relations.ts'
import {
  type KnowledgeExample,
  type KnowledgeItem,
  knowledgeClass,
  knowledgeClassCategory,
  knowledgeClassItem,
} from '../study/word-formation.ts'
import { dataOr, redraw, retry } from './loading.ts'
import { focusField, focusNext, optionMarkup, runToolbarMarkup } from './practice.ts'
import {
  answeredRight,
  answerQuiz,
  currentCategory,
  currentItem,
  currentQuiz,
  currentQuizzes,
  placeIn,
  quizzesAbout,
  resetKnowledgeClassQuiz,
  view,
} from './word-formation.ts'
import type { FormationQuiz } from './word-formation-quiz.ts'

/**
 * Each draw function calls this first and stops when it gives nothing. The `retry` name is the
 * `data-action` that a command at the end of the file listens for.
 */
const dataFor = (title: string) =>
  dataOr(knowledgeClass, { title, loading: '正在读取知识点…', failed: '构词规律读取失败', retry: 'retry-knowledge-class' })

const back = (route: 'knowledge-class' | 'knowledge-class-detail' | 'knowledge-class-item') => navigateTo(route, { recordParent: false })

/**
 * Counts derived words without regard to case, so a word that stands under two roots, or as
 * “Import” and “import”, counts once.
 */
const wordCount = (items: readonly KnowledgeItem[]) =>
  new Set(items.flatMap(({ examples }) => examples.map(({ to }) => to.toLowerCase()))).size
/**
 * Roots also tell how many words they cover; the other categories give just the number of their
 * items.
 */
const countText = (isRoot: boolean, items: readonly KnowledgeItem[]) =>
  isRoot ? `${items.length} 个词根 · 覆盖 ${wordCount(items)} 词` : `${items.length} 个知识点`

// Categories

function renderKnowledgeClass() {
  const data = dataFor('构词规律')
  if (!data) return
  drawPage(html`<div class="course stack">${titleMarkup('构词规律')}
    ${weekMarkup('学习进度')}
    <div class="list catalogue">${data.categories.map(
      ({
        id,
        title,
        items,
      }) => html`<button class="row" type="button" data-knowledge-category="${id}" ${items.length === 0 && html`disabled`}>
        <i class="chip" aria-hidden="true">${title[0]}</i>
        <span class="label">${title}<small>${items.length === 0 ? '内容预留' : countText(id === 'root', items)}</small></span>
        ${items.length === 0 ? html`<span class="value">预留</span>` : icon('next', 'small')}</button>`,
    )}</div></div>`)
}

/**
 * Only the groups of roots can be folded, and they start closed; in other categories the groups
 * are always open. The key of a group joins the ids of category and group, and `toggleGroup` keeps
 * that same key in `view.openGroups`.
 */
function renderKnowledgeClassDetail() {
  if (!dataFor('构词规律')) return
  const category = currentCategory()
  if (!category) return back('knowledge-class')
  const { id, title, items, groups } = category
  const isRoot = id === 'root'
  // The questions are kept by the `items` array alone, so the scope name of the first call stays
  // in their ids. It has to be the name that `currentQuizzes` uses: `category` here, `group-` and
  // the id for a group.
  const questions = quizzesAbout(items, 'category')
  // With 3 of 10 questions answered the stored index is 3 and the button offers question 4/10.
  // After the last answer the index is 10, which `placeIn` turns into 0, and the button offers a
  // new start.
  const { index } = placeIn(questions, 'category')
  drawPage(html`<div class="course stack">${titleMarkup(title)}
    ${
      questions.length > 0 &&
      html`<section class="card begin"><b>${title}综合练习</b>
        <button class="button primary compact" type="button" data-action="knowledge-start-mixed-quiz" data-knowledge-quiz-scope="category">${
          index > 0 ? `继续 · 第 ${index + 1}/${questions.length} 题` : `开始 · ${questions.length} 题`
        }</button></section>`
    }
    ${groups.map(group => {
      const key = `${id}:${group.id}`
      const isOpen = !isRoot || view.openGroups.has(key)
      const head = html`<span class="label"><b>${group.title}</b><small>${countText(isRoot, group.items)}</small></span>`
      const ofGroup = quizzesAbout(group.items, `group-${group.id}`)
      const { index } = placeIn(ofGroup, 'group', group.id)
      return html`<section class="list catalogue">
        ${
          isRoot
            ? html`<button class="row" type="button" aria-expanded="${String(isOpen)}" data-knowledge-group-toggle="${key}">${head}${icon('down', 'small')}</button>`
            : html`<div class="row">${head}</div>`
        }
        ${
          ofGroup.length > 0 &&
          html`<button class="row mixed" type="button" data-action="knowledge-start-mixed-quiz" data-knowledge-quiz-scope="group" data-knowledge-group="${group.id}">
            <span class="label">本组混合练习 · ${index > 0 && `第 ${index + 1}/`}${ofGroup.length} 题</span></button>`
        }
        ${isOpen && group.items.map(item => html`<button class="row" type="button" data-knowledge-item="${item.id}"><span class="label">${item.title}</span>${icon('next', 'small')}</button>`)}
      </section>`
    })}</div>`)
}

// A lesson

/** Says nothing about the one lesson. */
const USUAL_NOTE = '结合词缀和例词记忆词义；历史词干与现代拼写可能不同。'

/**
 * The category is looked up before the lesson, so that a missing one leads back to the nearest
 * page that can still be drawn.
 */
function renderKnowledgeClassItem() {
  if (!dataFor('构词规律知识点')) return
  if (!currentCategory()) return back('knowledge-class')
  const item = currentItem()
  if (!item) return back('knowledge-class-detail')
  const { title, rule, pattern, note, examples } = item
  drawPage(html`<div class="split sides course">
    <section class="stack">
      ${titleMarkup(title)}
      <dl class="card principle"><dt>规则说明</dt><dd>${rule}</dd>
        ${pattern && html`<dt>构词规律</dt><dd>${pattern}</dd>`}
        ${note && note !== USUAL_NOTE && html`<dd class="muted">${note}</dd>`}</dl>
    </section>
    <div class="stack">
      <div class="section-head"><h2>${view.categoryId === 'root' ? '例词' : '高频例词'}</h2><span>${examples.length} 组 · ${examples.length} 题</span></div>
      ${examples.length > 0 ? html`<ul class="list derivations">${examples.map(exampleMarkup)}</ul>` : html`<p class="muted">暂时没有例词。</p>`}
      <footer class="action-bar"><button class="button primary" type="button" data-action="knowledge-start-quiz" ${examples.length === 0 && html`disabled`}>${
        examples.length === 0 ? '练习题准备中' : placeIn(examples, 'item').index > 0 ? '继续拼写练习' : '开始拼写练习'
      }</button></footer>
    </div>
  </div>`)
  // Comes after the drawing, so the examples can be read while the analysis loads. A lesson
  // without examples has no place for it and loads nothing.
  if (examples.length > 0) drawWithEquations()
}

/**
 * An example without a base shows only the derived word, without an arrow. The meaning of the base
 * stands in when the word has none of its own.
 */
const exampleMarkup = ({ from, to, meaning, fromMeaning }: KnowledgeExample) => html`<li>
  <p class="from">${from && html`<span lang="en">${from}</span> → `}<b lang="en">${to}</b></p>
  ${(meaning || fromMeaning) && html`<p>中文：${meaning || fromMeaning}</p>`}
  ${equationMarkup(to)}</li>`

/**
 * Shows one of four things: a button to try again, a note that loading goes on, the equation, or a
 * note that the word has none.
 */
function equationMarkup(word: string): Markup {
  if (relationsStatus === 'error')
    return html`<button class="button text compact" type="button" data-action="retry-knowledge-example-roots">构词解析读取失败，重试</button>`
  if (relationsStatus !== 'ready') return html`<p class="equation">正在读取构词解析…</p>`
  return wordRootEquationMarkup(relationsOfWord(word)) ?? html`<p class="equation">暂无构词解析</p>`
}

/** The parts of words come from a file of their own: when it's here, the page is drawn again. */
function drawWithEquations(force = false) {
  // Keeps the redrawing from going round forever: the drawing that follows a load comes here again
  // and finds the load finished. A failure counts as finished too, so only `force` starts another
  // attempt.
  if (!force && (relationsStatus === 'ready' || relationsStatus === 'error')) return
  // `redraw()` is called at once, before the load ends; what it returns is what runs afterwards.
  void loadItemWordRelations(force).then(redraw())
}

// Quizzes

/** What is asked, or null when there is nothing to ask. */
function quizOr(title: string, from: 'knowledge-class-item' | 'knowledge-class-detail'): FormationQuiz | null {
  // Has to come before the look at the quiz. Without the course data there is no question either,
  // and the page would go back while it is still loading.
  if (!dataFor(title)) return null
  const quiz = currentQuiz()
  if (!quiz) back(from)
  return quiz ?? null
}

const countMarkup = () => `第 ${view.quiz.index + 1} / ${currentQuizzes().length} 题`
const promptMarkup = ({ from, meaning }: FormationQuiz) =>
  html`<h2 class="study-meaning" tabindex="-1"><span lang="en">${from}</span> → ${meaning || '正确的派生词'}</h2>`

/**
 * The verdict isn't stored but worked out from `view.quiz.selected` at each drawing. It follows
 * `isRight`, so a typed “modernise” counts for “modernize” although the solution shows the latter.
 */
function feedbackMarkup(quiz: FormationQuiz): Markup {
  const equation = wordRootEquationMarkup(relationsOfWord(quiz.answer))
  return html`<section class="card solution" role="status">
    <h3>${answeredRight(quiz) ? '回答正确' : '再看一眼拼写'}</h3>
    <p>正确答案：<b lang="en">${quiz.answer}</b></p>
    ${(equation || quiz.explanation) && html`<h3>构词解析</h3>${equation}${quiz.explanation && html`<p>${quiz.explanation}</p>`}`}
  </section>`
}

/**
 * The label only announces what comes; `next` decides for itself whether the quiz is over.
 */
function nextMarkup(): Markup {
  const isLast = view.quiz.index === currentQuizzes().length - 1
  return html`<footer class="action-bar"><button class="button primary" type="button" data-main data-action="knowledge-next-quiz">${isLast ? '完成练习' : '下一题'}</button></footer>`
}

function renderKnowledgeClassQuiz() {
  const quiz = quizOr('拼写辨认', 'knowledge-class-item')
  if (!quiz) return
  const { answered, selected, index } = view.quiz
  drawPage(html`<section class="study-screen run practice">
    ${runToolbarMarkup('拼写练习', countMarkup())}
    <div class="question" data-question="${index}">
      ${promptMarkup(quiz)}
      <form class="answer" id="knowledgeSpelling">
        <input class="field ${answered && (answeredRight(quiz) ? 'correct' : 'wrong')}" id="knowledgeAnswer-${index}" lang="en" aria-label="英文拼写" placeholder="输入英文拼写"
          value="${selected}" autocomplete="off" autocapitalize="off" autocorrect="off" spellcheck="false" enterkeyhint="done" ${answered && html`disabled`}>
        ${!answered && html`<button class="button primary wide" type="submit" data-action="knowledge-submit-spelling">提交</button>`}
      </form>
      ${answered ? feedbackMarkup(quiz) : html`<p class="muted tip">请完整输入派生词，按回车或点击提交。</p>`}
    </div>
    ${answered && nextMarkup()}
  </section>`)
  settle()
  focusField()
}

function renderKnowledgeClassMixedQuiz() {
  const quiz = quizOr('综合练习', 'knowledge-class-detail')
  if (!quiz) return
  const { answered, selected, index } = view.quiz
  // If “careful” is right and “careless” was chosen, the first is marked correct, the second wrong
  // and the other two stay neutral. Before the answer all four are neutral, so nothing gives the
  // solution away.
  const verdictOf = (option: string) =>
    !answered ? 'neutral' : option === quiz.answer ? 'correct' : option === selected ? 'wrong' : 'neutral'
  drawPage(html`<section class="study-screen run practice">
    ${runToolbarMarkup('混合构词练习', countMarkup())}
    <div class="question" data-question="${index}">
      ${promptMarkup(quiz)}
      <div class="options">${quiz.options.map((option, at) =>
        optionMarkup(html`data-knowledge-option="${option}"`, option, at, {
          chosen: answered && option === selected,
          verdict: verdictOf(option),
          done: answered,
        }),
      )}</div>
      ${answered ? feedbackMarkup(quiz) : html`<p class="muted tip">四个选项使用同一个词基底，只有一个是词库中的正确派生词。</p>`}
    </div>
    ${answered && nextMarkup()}
  </section>`)
  settle()
}

/** An answered question shows the parts of its word as soon as they are known. */
function settle() {
  // The analysis appears only in the feedback, so an open question has no need to load it.
  if (view.quiz.answered) drawWithEquations()
}

/**
 * Takes the answers of both quizzes. A second one to the same question is dropped, or it would be
 * counted and stored again. The focus moves last, because the button to go on exists only once the
 * answered question is drawn.
 */
function answer(text: string) {
  const quiz = currentQuiz()
  if (!quiz || view.quiz.answered) return
  answerQuiz(quiz, text)
  render()
  focusNext()
}

function submitSpelling() {
  // Found through the form, because the id of the input changes with each question.
  const field = content().querySelector<HTMLInputElement>('#knowledgeSpelling input')
  // “ Careful ” becomes “careful”, which is also what the field shows afterwards. Nothing but
  // blanks becomes an empty text and leads to the reminder below, without using up the question.
  const typed = field?.value.trim().toLowerCase()
  if (typed) return answer(typed)
  toast('请先输入拼写')
  field?.focus()
}

function next() {
  // Holds on to this object: `resetKnowledgeClassQuiz` puts a new one into `view.quiz`, while the
  // scope and the score of the finished quiz are still needed below.
  const { quiz } = view
  const total = currentQuizzes().length
  if (quiz.index + 1 < total) {
    // The count of right answers runs on; only what belongs to the single question is cleared.
    change(quiz, { index: quiz.index + 1, selected: '', answered: false })
    render()
    window.scrollTo({ top: 0, behavior: 'instant' })
    return focusNext()
  }
  // Without questions nothing was practised, so no score of 0/0 is announced.
  if (total === 0) return
  resetKnowledgeClassQuiz()
  back(quiz.scope === 'item' ? 'knowledge-class-item' : 'knowledge-class-detail')
  toast(`练习完成：${quiz.correct}/${total}`)
}

/** The card from which the lesson was opened may have been a preview: it ended with its page. */
let previews: number[] = []
export function openLessonFromCard(categoryId: string, itemId: string) {
  if (!chooseLesson(categoryId, itemId)) return
  // Has to happen before navigating, since leaving the page of the card ends its previews.
  previews = studyPreviewReturnStack.map(({ id }) => id)
  navigateTo('knowledge-class-item')
}

/**
 * Previews are reopened only if the study page is on top of the route stack. A lesson reached
 * through its category leaves them alone, and the result is false in both cases.
 */
function returnToCard(): boolean {
  if (state.ui.routeStack.at(-1) === 'study') reopenStudyPreviews(previews)
  return false
}

export const wordFormationPages = {
  'knowledge-class': { draw: renderKnowledgeClass },
  'knowledge-class-detail': { draw: renderKnowledgeClassDetail },
  'knowledge-class-item': { draw: renderKnowledgeClassItem, back: returnToCard },
  'knowledge-class-quiz': { draw: renderKnowledgeClassQuiz },
  'knowledge-class-mixed-quiz': { draw: renderKnowledgeClassMixedQuiz },
}

// What the learner does

function openCategory(id: string) {
  if (!knowledgeClassCategory(id)) return
  // The old lesson belongs to another category, so it is cleared. Both ids must be set before the
  // reset, which looks up the stored place under a key made from `view`.
  change(view, { categoryId: id, itemId: '' })
  resetKnowledgeClassQuiz()
  navigateTo('knowledge-class-detail')
}

/** Makes a lesson the current one. */
export function chooseLesson(categoryId: string, itemId: string): boolean {
  // An unknown lesson leaves `view` and the running quiz as they were, and callers navigate only
  // on true.
  if (!knowledgeClassItem(categoryId, itemId)) return false
  change(view, { categoryId, itemId })
  resetKnowledgeClassQuiz()
  return true
}

/**
 * Any scope other than `group` means the whole category. The reset comes first because
 * `currentQuiz` reads the scope and group from `view.quiz`.
 */
function startMixedQuiz({ dataset }: HTMLElement) {
  resetKnowledgeClassQuiz(dataset.knowledgeQuizScope === 'group' ? 'group' : 'category', dataset.knowledgeGroup)
  if (currentQuiz()) return navigateTo('knowledge-class-mixed-quiz')
  toast('当前没有可练习的题目')
  render()
}

function toggleGroup(key: string) {
  // `delete` tells whether the key was there, so one line closes an open group or opens a closed
  // one.
  if (!view.openGroups.delete(key)) view.openGroups.add(key)
  render()
}

export const wordFormationCommands: Command[] = [
  { on: '[data-knowledge-group-toggle]', run: ({ dataset }) => toggleGroup(dataset.knowledgeGroupToggle ?? '') },
  { on: '[data-knowledge-category]', run: ({ dataset }) => openCategory(dataset.knowledgeCategory ?? '') },
  {
    on: '[data-knowledge-item]',
    run: ({ dataset }) => chooseLesson(view.categoryId, dataset.knowledgeItem ?? '') && navigateTo('knowledge-class-item'),
  },
  {
    on: '[data-action="knowledge-start-quiz"]',
    when: isFirstTap,
    // Choosing the current lesson again brings the quiz back to the scope `item` and to its stored
    // place, even if a mixed quiz was the last one.
    run: () => chooseLesson(view.categoryId, view.itemId) && navigateTo('knowledge-class-quiz'),
  },
  { on: '[data-action="knowledge-start-mixed-quiz"]', run: startMixedQuiz },
  { on: '[data-knowledge-option]', run: ({ dataset }) => answer(dataset.knowledgeOption ?? '') },
  { on: '[data-action="knowledge-next-quiz"]', when: isFirstTap, run: next },
  { on: '[data-action="retry-knowledge-class"]', run: () => retry(knowledgeClass) },
  {
    on: '[data-action="retry-knowledge-example-roots"]',
    run() {
      // The button stands only among the examples of a lesson, so on another page there is nothing
      // to load again.
      if (state.route !== 'knowledge-class-item') return
      drawWithEquations(true)
      render()
    },
  },
]
/**
 * The enter key and the button both submit the form, so this one entry serves the two.
 */
export const wordFormationSubmits: Command<SubmitEvent>[] = [{ on: '#knowledgeSpelling', run: submitSpelling }]
