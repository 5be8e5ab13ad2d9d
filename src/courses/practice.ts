/*
 * Holds the practice that is open and turns the learner's clicks, typing and Enter into new
 * versions of its run. Answering and moving go through `step`: a function from `run.ts` gives the
 * next run or null, `keep` stores it, and the page is drawn again. Typing takes the shorter way
 * through `type`, which stores the draft without drawing. The markup functions only read the run,
 * and the `data-` attributes they write are what the commands and `pressMain` look for.
 * `openPractice` has to come first, since without a practice the steps do nothing.
 */
import { type Command, isFirstTap } from '../core/commands.ts'
import { content, html, type Markup } from '../core/markup.ts'
import { closeDialog, dialogOpen, openDialog } from '../core/page/dialogs.ts'
import { favouriteStar } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { render } from '../core/page/render.ts'
import type { Route } from '../core/routes.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import {
  advance,
  answerOf,
  currentId,
  draft,
  freshRun,
  hasDraft,
  joinRuns,
  jump,
  type Run,
  type RunQuestion,
  restoreRun,
  statsOf,
  submit,
} from './run.ts'
import { type Course, favoriteIds, storedRun, storeRun, toggleFavorite } from './run-store.ts'

/** The questions that the learner goes through, one at a time. */
export interface Practice<Q extends RunQuestion = RunQuestion> {
  course: Course
  /** Under it the run is kept. */
  key: string
  /**
   * By id, so that `questionOf` can look up the id at the run's index. The run itself holds ids
   * only.
   */
  questions: ReadonlyMap<string, Q>
  run: Run
}
/**
 * Null until `openPractice` sets it. An account switch clears it, because `storeRun` works out the
 * owner at the moment of writing: a run left here would be stored under the next account.
 */
export let practice: Practice | null = null
onAccountSwitch(() => {
  practice = null
})

/**
 * `shown` compares these with the open route, so a practice that is still held in `practice` takes
 * no steps while another page is on the screen.
 */
const ROUTES = { grammar: 'grammar-learning-practice', confusion: 'confusion' } satisfies Record<Course, Route>

/** The practice on the screen. */
const shown = () => (practice && state.route === ROUTES[practice.course] ? practice : null)
/**
 * Undefined when no question stands at the run's index, as with an empty list. `step` then does
 * nothing, and `practiceMarkup` shows the result instead.
 */
export const questionOf = <Q extends RunQuestion>({ questions, run }: Practice<Q>): Q | undefined => questions.get(currentId(run))

/**
 * Goes on with the run that is kept under the key, or begins one. `afresh`: `completed` puts a new run in the place of a finished one,
 * `always` in the place of any.
 */
export function openPractice(course: Course, key: string, questions: readonly RunQuestion[], afresh: 'never' | 'completed' | 'always') {
  const kept = storedRun(course, key)
  let run = restoreRun(kept, questions)
  // The old run is passed on so that the new one starts after everything in it, even when the
  // clock went back. If the last answer was at 1010 and the clock now says 20, the round starts at
  // 1011, and `joinRuns` drops the answer of 1010.
  if (!kept || afresh === 'always' || (run.completed && afresh === 'completed')) run = freshRun(questions, Date.now(), run)
  practice = { course, key, questions: new Map(questions.map(question => [question.id, question])), run }
  // Stored at once, or the old run would still be found under the key if the learner left before
  // the first step. In the other cases the first step or `openAt` stores it.
  if (afresh === 'always') keep(practice)
}

/** Keeps the run, with what another tab has answered in it meanwhile. */
function keep(current: Practice) {
  const kept = storedRun(current.course, current.key)
  // Index, draft and completion stay those of this tab, and where both tabs answered the same
  // question this tab's answer wins. The stored run is restored first, so that it holds only
  // questions of this practice.
  if (kept) current.run = joinRuns(current.run, restoreRun(kept, [...current.questions.values()]))
  // For a guest `storeRun` writes nothing, so the run lives only in `practice`.
  storeRun(current.course, current.key, current.run)
}

/** Takes a step of the practice on the screen, when it is possible. */
function step(take: (run: Run, question: RunQuestion) => Run | null) {
  const current = shown()
  const question = current && questionOf(current)
  const next = question && take(current.run, question)
  // Null means the step isn't possible, such as a second answer to the same question. Nothing is
  // stored or drawn then.
  if (!next) return
  // `advance` leaves the index as it is when it ends the run, so `completed` has to be asked as
  // well. Choosing an option or submitting changes neither, and the page stays where it was
  // scrolled.
  const moved = next.index !== current.run.index || next.completed
  current.run = next
  // Comes after the new run is set, which it reads, and before the drawing, because it may add
  // answers from another tab.
  keep(current)
  render()
  if (moved) window.scrollTo({ top: 0, behavior: 'instant' })
  // Where its control is gone, the focus was left on the page.
  if (moved || document.activeElement === content()) focusNext()
}

/** Where an answer is to be typed. A finger opens the keyboard on the screen itself. */
const openField = () =>
  matchMedia('(pointer: fine)').matches ? content().querySelector<HTMLElement>('.question .field:enabled:not([readonly])') : null

/** Who works with the keyboard goes on where the next thing is to be done. */
export function focusNext() {
  // In order of use: the field, then the main button, then the heading. With options and none
  // chosen yet, there is no field and the submit button is disabled, so the heading gets the
  // focus.
  const next = openField() ?? content().querySelector<HTMLElement>('[data-main]:enabled') ?? content().querySelector<HTMLElement>('h2')
  next?.focus({ preventScroll: true })
}

/** After a question was drawn that may be the first one. */
export const focusField = () =>
  [document.body, content()].includes(document.activeElement as HTMLElement) && openField()?.focus({ preventScroll: true })

const goTo = (index: number) => step(run => jump(run, index))
/** Leaves the question, answered or not. */
export const goOn = () => step(advance)
/**
 * On the first question this asks for index -1, which `jump` refuses. Like every move, it empties
 * the draft.
 */
export const goBack = () => step(run => jump(run, run.index - 1))

/** Opens the run at a question. */
export function openAt(id: string) {
  if (!practice) return
  // An unknown id gives -1, and `jump` answers null, as it does for the current question or a
  // finished run. The run then stays where it is but is stored all the same. Nothing is drawn
  // here.
  const next = jump(practice.run, practice.run.questionIds.indexOf(id))
  if (next) practice.run = next
  keep(practice)
}

/** Typing doesn't draw the page anew. */
function type(field: HTMLInputElement) {
  const current = shown()
  const question = current && questionOf(current)
  const next = question && draft(current.run, question, field.value)
  if (!next) return
  current.run = next
  keep(current)
  const button = content().querySelector<HTMLButtonElement>('[data-main]')
  // Without a new drawing the button must be switched by hand. `hasDraft` trims the text, so a
  // field with nothing but spaces leaves it disabled.
  if (button) button.disabled = !hasDraft(next)
}

// Drawing

interface PracticeTexts {
  /** What is practised. */
  title: string
  badge: string
  /** Beside the badge. */
  tools?: Markup | false
  /** Behind the right answer. */
  answerNote?: Markup | string
  /** Below the explanation. */
  more?: Markup | false
  /** The way back from the result, and its command. */
  leave: string
  /**
   * The whole `data-action` value; unlike those of the other buttons, it gets no course in front.
   */
  leaveAction: string
}

/**
 * From the seventh option on `optionMarkup` shows the number instead: index 6 gives 7.
 */
const LETTERS = 'ABCDEF'

/** One answer, with its letter; after the answer it shows whether it was right. */
export function optionMarkup(
  attribute: Markup,
  text: string,
  at: number,
  { chosen, verdict, done }: { chosen: boolean; verdict: 'correct' | 'wrong' | 'neutral'; done: boolean },
): Markup {
  // `aria-pressed` is more than a label: `pressMain` goes by it to tell the chosen option from the
  // others.
  return html`<button class="option ${verdict}" type="button" ${attribute} aria-pressed="${String(chosen)}" ${done && html`disabled`}>
    <span class="meaning"><span><i>${LETTERS[at] ?? at + 1}</i><span lang="${/\p{Script=Han}/u.test(text) ? 'zh' : 'en'}">${text}</span></span></span>
    ${verdict !== 'neutral' && html`<span class="verdict"><span class="visually-hidden">${verdict === 'correct' ? '正确' : '错误'}</span>${icon(verdict === 'correct' ? 'check' : 'close', 'small')}</span>`}
  </button>`
}

/** The way back, how far, of what. */
export const runToolbarMarkup = (title: string, count: string, more?: Markup): Markup => html`<header class="study-toolbar preview">
  <button class="icon-button" type="button" aria-label="返回" data-action="navigate-back">${icon('back')}</button>
  <div class="count"><h1>${title}</h1><b>${count}</b></div>
  ${more}
</header>`

export function practiceMarkup({ course, questions, run }: Practice, texts: PracticeTexts): Markup {
  const total = run.questionIds.length
  // Counts from one, and a finished run fills the bar: index 2 of 8 questions shows 3 / 8 and 38%.
  const at = run.completed ? total : run.index + 1
  const question = questions.get(currentId(run))
  const favorite = favoriteIds(course).has(question?.id ?? '')
  const star = !run.completed && favouriteStar(favorite, html`data-action="${course}-toggle-favorite"`, '收藏题目')
  const bar = html`<i class="bar thin" role="progressbar" aria-label="答题进度" aria-valuemin="0" aria-valuemax="${total}" aria-valuenow="${at}"
    style="--value:${Math.round((at / total) * 100)}%"></i>`
  return html`<section class="study-screen run practice">
    ${runToolbarMarkup(texts.title, `${at} / ${total}`, html`${star}${bar}`)}
    ${run.completed || !question ? resultMarkup(course, run, texts) : questionMarkup(course, run, question, texts)}
  </section>`
}

/**
 * Accuracy counts answered questions only: 3 right of 4 answered with 2 skipped is 75%. No button
 * here has `data-main`, so `focusNext` goes to the heading and `pressMain` leaves Enter alone.
 */
function resultMarkup(course: Course, run: Run, { leave, leaveAction }: PracticeTexts): Markup {
  const { answered, skipped, correct, accuracy } = statsOf(run)
  const figures = { 已答: answered, 跳过: skipped, 正确: correct, 正确率: `${accuracy}%` }
  return html`<div class="completion">
      <i class="mark">${icon('check')}</i>
      <h2 class="page-title" tabindex="-1">本轮完成</h2>
      ${figuresMarkup(figures)}
    </div>
    <footer class="action-bar">
      <button class="button text" type="button" data-action="${leaveAction}">${leave}</button>
      <button class="button primary" type="button" data-action="${course}-restart-practice">再练一次</button>
    </footer>`
}

export const figuresMarkup = (figures: Record<string, string | number>): Markup =>
  html`<dl class="figures">${Object.entries(figures).map(([name, value]) => html`<div><dt>${name}</dt><dd>${value}</dd></div>`)}</dl>`

function questionMarkup(course: Course, run: Run, question: RunQuestion, { badge, tools, answerNote, more }: PracticeTexts): Markup {
  const answer = answerOf(run, question.id)
  // `rest` takes the place of the default class rather than adding to it, so it has to bring its
  // own.
  const action = (name: string, label: string, rest?: Markup) =>
    html`<button type="button" data-action="${course}-${name}" ${rest ?? html`class="button text"`}>${label}</button>`
  const isLast = run.index === run.questionIds.length - 1
  // An answer switches the whole view: the solution appears, and skip and submit give way to
  // previous and next. Just one button has `data-main` in either state. The heading's `tabindex`
  // lets `focusNext` put the focus there.
  return html`<div class="question" data-question="${question.id}">
      <div class="tools"><i class="chip">${badge}</i>${tools}<button class="button text compact" type="button" data-action="${course}-open-overview">题目总览<svg class="icon small" viewBox="0 0 24 24" aria-hidden="true"><path d="M5 5h5v5H5zM14 5h5v5h-5zM5 14h5v5H5zM14 14h5v5h-5z"/></svg></button></div>
      <h2 class="stem" lang="en" tabindex="-1">${question.question}</h2>
      ${question.options.length > 0 ? optionsMarkup(course, run, question) : fieldMarkup(run, question)}
      ${
        answer &&
        html`<section class="card solution" role="status" aria-label="${answer.correct ? '回答正确' : '回答错误'}">
          <h3>解析</h3>
          <p>正确答案：<b lang="en">${question.acceptedAnswers.filter(Boolean).join(' / ')}</b>${answerNote}</p>
          ${question.explanation && html`<p>${question.explanation}</p>`}
          ${more}
        </section>`
      }
    </div>
    <footer class="action-bar">${
      answer
        ? html`${run.index > 0 && action('previous-question', '上一题')}
          ${action('next-question', isLast ? '查看结果' : '下一题', html`class="button primary" data-main`)}`
        : html`${action('skip-question', '跳过题目')}
          ${action('submit-answer', '提交答案', html`class="button primary" data-main ${!hasDraft(run) && html`disabled`}`)}`
    }</footer>`
}

function optionsMarkup(course: Course, run: Run, question: RunQuestion): Markup {
  const answer = answerOf(run, question.id)
  // `submit` empties the draft, so after it the choice has to be read from the answer.
  const chosen = answer ? answer.selected : run.draftSelected
  const right = question.acceptedAnswers
  return html`<div class="options">${question.options.map((option, at) => {
    const verdict = !answer ? 'neutral' : right.includes(option) ? 'correct' : option === chosen ? 'wrong' : 'neutral'
    const attribute = course === 'grammar' ? html`data-grammar-option="${option}"` : html`data-confusion-option="${option}"`
    return optionMarkup(attribute, option, at, { chosen: option === chosen, verdict, done: Boolean(answer) })
  })}</div>`
}

/**
 * After the answer the field is read-only rather than disabled: it can keep the focus, and Enter
 * in it still reaches the main button. `openField` passes over it.
 */
function fieldMarkup(run: Run, { id }: RunQuestion): Markup {
  const answer = answerOf(run, id)
  return html`<input class="field ${answer && (answer.correct ? 'correct' : 'wrong')}" id="courseAnswer-${id}" lang="en" data-course-answer aria-label="答案" placeholder="输入答案"
    value="${answer ? answer.typed : run.draftTyped}" autocomplete="off" autocapitalize="off" autocorrect="off" spellcheck="false" enterkeyhint="done" ${answer && html`readonly`}>`
}

// All questions at a glance

const STATES = { correct: '答对', wrong: '答错', '': '未作答' }

function openOverview() {
  const current = shown()
  // A finished run has no overview, since `jump` would refuse every number in it.
  if (!current || current.run.completed || dialogOpen()) return
  const { course, run } = current
  const numbers = run.questionIds.map((id, at) => {
    const answer = answerOf(run, id)
    // A skipped question counts as open here, just like one never visited.
    const is = !answer ? '' : answer.correct ? 'correct' : 'wrong'
    const attribute = course === 'grammar' ? html`data-grammar-question-index="${at}"` : html`data-confusion-question-index="${at}"`
    return html`<button type="button" class="${is}" ${attribute} ${at === run.index && html`aria-current="step" autofocus`}
      aria-label="第 ${at + 1} 题，${STATES[is]}">${at + 1}</button>`
  })
  const sheet = openDialog(
    '题目总览',
    html`<div class="overview">
      <p class="note">已答 ${statsOf(run).answered} / ${run.questionIds.length}</p>
      <p class="key"><span class="state correct">答对</span><span class="state wrong">答错</span><span class="state">未作答</span></p>
      <div class="numbers">${numbers}</div>
    </div>`,
  )
  sheet.querySelector('[aria-current]')?.scrollIntoView({ block: 'center', behavior: 'instant' })
}

// What the learner does

/** The commands of a course's practice; a favourite's id stands on the button, or else the current question is meant. */
export function practiceCommands(course: Course): Command[] {
  const action = (name: string) => `[data-action="${course}-${name}"]`
  const name = course === 'grammar' ? 'grammarQuestionIndex' : 'confusionQuestionIndex'
  return [
    {
      on: `[data-${course}-option]`,
      // The attribute holds the option's full text, and `draft` takes it only if it equals one of
      // the options exactly. Another choice before submitting replaces the first.
      run: ({ dataset }) => step((run, question) => draft(run, question, dataset.grammarOption ?? dataset.confusionOption ?? '')),
    },
    { on: action('submit-answer'), when: isFirstTap, run: () => step((run, question) => submit(run, question, Date.now())) },
    { on: action('skip-question'), when: isFirstTap, run: goOn },
    { on: action('next-question'), when: isFirstTap, run: goOn },
    { on: action('previous-question'), when: isFirstTap, run: goBack },
    { on: action('open-overview'), run: openOverview },
    {
      on: `[data-${course}-question-index]`,
      run(button) {
        closeDialog(button)
        // The attribute counts from zero, so "4" opens the fifth question. The number of the
        // current question changes nothing.
        goTo(Number(button.dataset[name]))
      },
    },
    {
      on: action('toggle-favorite'),
      run({ dataset }) {
        const current = shown()
        const id = dataset.favoriteId ?? (current && questionOf(current)?.id)
        // False means that the favourite couldn't be stored; the star then stays as it was.
        if (id && toggleFavorite(course, id)) render()
      },
    },
  ]
}

/**
 * One command serves both courses, because `type` works on whichever practice is shown.
 */
export const practiceInputs: Command[] = [{ on: '[data-course-answer]', run: field => type(field as HTMLInputElement) }]

/** Enter does what the main button does, unless another control has the focus. Held down it does nothing more. */
export function pressMain({ key, target, repeat }: KeyboardEvent): boolean {
  if (key !== 'Enter' || dialogOpen() || !(target instanceof Element)) return false
  // Enter that submits may leave the focus on the next button; held down, it would go straight on
  // past the solution. Within the practice the repeats therefore count as handled.
  if (repeat) return Boolean(target.closest('.practice'))
  const button = content().querySelector<HTMLButtonElement>('.practice [data-main]')
  // An option not yet chosen is left out, so that Enter chooses it in the browser's own way. The
  // main button is left out too, or one press would click it twice.
  if (!button || !target.matches('body, main, h2, .practice .field, .practice .option[aria-pressed="true"]')) return false
  button.click()
  return true
}
