/*
 * Draws the running test: the page of a paused one, or the question with its progress, countdown
 * and options. It reads the test it is given and the shared `current`, which says whether a
 * request is under way, what was chosen, which feedback stands and what has failed; it changes
 * neither. Presses are not handled here: the commands in run.ts match the data attributes on the
 * buttons, change the state and have the question drawn anew.
 */
import type { VocabularyTestItem } from '../../cloud/learning/vocabulary-tests.ts'
import { drawPage, html, type Markup } from '../../core/markup.ts'
import { icon } from '../../core/page/room-icons.ts'
import { clockLabel, isUrgent } from './clock.ts'
import { kindOf, LEVEL_TEST } from './kinds.ts'
import { sizeLabel } from './labels.ts'
import { current, type VocabularyTest } from './running.ts'

const backMarkup = html`<button class="icon-button" type="button" data-action="navigate-back" aria-label="暂时退出测试">${icon('back')}</button>`

/** Every test in this form shows a word and its meanings, whatever its type. */
const isPlain = (test: VocabularyTest) => test.assessmentVersion === 'curriculum-v8.1'
/**
 * A level test in the plain form is therefore drawn as a choice, not as a group.
 */
const isCluster = (test: VocabularyTest) => test.testType === LEVEL_TEST && !isPlain(test)

const placeOf = ({ position, total, testType }: VocabularyTest) => ({ position: position ?? 1, total: total ?? kindOf(testType).total })

/**
 * The order of the cases counts: the plain form wins over any stage. A group of level 3000 reads
 * as 难度 3.
 */
function progressLabel(test: VocabularyTest): string {
  const { adaptiveStage, stagePosition, stageTotal, testType, item } = test
  const { position, total } = placeOf(test)
  if (isPlain(test)) return `${position}/${total}`
  if (adaptiveStage === 'per_item') return `第 ${position} / ${total} 题${item?.difficultyLabel ? ` · ${item.difficultyLabel}` : ''}`
  if (isCluster(test)) return `难度 ${(item?.level ?? 0) / 1000} · 第 ${position} / ${total} 组`
  if (kindOf(testType).asksMeaning && adaptiveStage === 'routing')
    return `定位阶段 · 第 ${stagePosition || position} / ${stageTotal || 10} 题`
  // Without a place in the stage it is worked out from the whole test, taking off ten questions of
  // routing: position 13 becomes 3 / 30, and the result doesn't go below 1.
  if (kindOf(testType).asksMeaning && adaptiveStage === 'focus')
    return `进阶阶段 · 第 ${stagePosition || Math.max(1, position - 10)} / ${stageTotal || 30} 题`
  return `第 ${position} / ${total} 题`
}

export function drawPaused(test: VocabularyTest) {
  drawPage(html`<section class="study-screen run test">
    <header class="study-toolbar preview">${backMarkup}<div class="count"><h1>测试已暂停</h1></div></header>
    <button class="button primary wide" type="button" data-resume-vocabulary-test="${test.sessionId}">继续测试</button>
  </section>`)
}

/**
 * The bar counts what lies behind the learner: question 21 of 40 gives 50%, and the first gives 1%
 * rather than nothing. The retry button needs both feedback and a failed advance; after a failed
 * answer the options themselves open again.
 */
export function drawQuestion(test: VocabularyTest, item: VocabularyTestItem) {
  const { position, total } = placeOf(test)
  const { text, seconds } = clockLabel(test)
  drawPage(html`<section class="study-screen run test" aria-busy="${String(current.busy)}">
    <header class="study-toolbar preview">
      ${backMarkup}
      <div class="count"><h1>${kindOf(test.testType).label}</h1><b>${progressLabel(test)}</b></div>
      <b class="left${isUrgent(seconds) && ' urgent'}" id="vocabularyCountdown">${text}</b>
      <i class="bar thin" style="--value:${Math.max(1, ((position - 1) / total) * 100)}%"></i>
    </header>
    <div class="question${isCluster(test) && ' cluster'}" data-question="${position}">
      ${isCluster(test) ? clusterMarkup(item) : choiceMarkup(test, item)}
      ${
        current.feedback &&
        current.failed === 'advance' &&
        html`<button class="button primary wide" type="button" data-action="retry-vocabulary-advance">重新读取下一题</button>`
      }
    </div>
  </section>`)
}

/**
 * Feedback keeps the options shut even when the request is over, so a choice can't be changed once
 * the right option is in sight.
 */
const isLocked = () => current.busy || current.feedback !== null
const locked = () => isLocked() && html`disabled`

/** How an option stands: right, wrongly chosen, or chosen and on its way. */
function markOf(id: string): 'correct' | 'wrong' | 'pending' | 'neutral' {
  // With a chosen and b right, b is marked correct, a wrong and the others neutral. The right
  // option is tested first, so a right choice doesn't end up as wrong.
  const answer = current.feedback?.answers[0]
  if (answer?.correctOption === id) return 'correct'
  if (answer?.selectedOption === id) return 'wrong'
  return !answer && current.busy && current.chosen === id ? 'pending' : 'neutral'
}

const VERDICTS = { correct: ['正确答案', 'check'], wrong: ['错误选项', 'close'] } as const

function optionMarkup(id: string, text: Markup | string): Markup {
  const mark = markOf(id)
  const verdict = mark === 'correct' || mark === 'wrong' ? VERDICTS[mark] : null
  return html`<button class="option ${mark}" type="button" data-vst-option="${id}" ${locked()}>
    <span class="meaning"><span>${text}</span></span>
    ${verdict && html`<span class="verdict"><span class="visually-hidden">${verdict[0]}</span>${icon(verdict[1], 'small')}</span>`}
  </button>`
}

function choiceMarkup(test: VocabularyTest, { word = '', context, options = [] }: VocabularyTestItem): Markup {
  const plain = isPlain(test)
  // A 20k test gets the line for the sentence even if the item has no context; the plain form goes
  // without it in any case.
  const sentence = !plain && (context || test.testType === 'reading_vst_20k')
  const range = test.runningRange
  // This one goes by its own action, while 没有正确答案 is sent like an ordinary option, with the id
  // none.
  const unknown = html`<button class="button secondary ${markOf('unknown')}" type="button" data-action="vst-unknown" ${locked()}>不认识</button>`
  return html`${plain && html`<p class="estimate">预计词汇量：${range ? `${sizeLabel(range.lower)}～${sizeLabel(range.upper)}` : '定位中'}</p>`}
    <div class="prompt">
      ${!plain && html`<p class="muted">${kindOf(test.testType).asksMeaning ? '选择中文释义' : '选择划线词的含义'}</p>`}
      <h2 class="study-word${sentence && ' small'}" lang="en" style="--chars:${word.length}">${word}</h2>
      ${sentence && html`<p class="context" lang="en">${underlined(context ?? '')}</p>`}
    </div>
    <div class="options">
      ${options.map(({ id, text }) => optionMarkup(id, plain ? text : html`<i>${id.toUpperCase()}</i>${text}`))}
      <div class="none">
        ${plain && html`<button class="button secondary ${markOf('none')}" type="button" data-vst-option="none" ${locked()}>没有正确答案</button>`}
        ${unknown}
      </div>
    </div>`
}

/** The asked word stands between angle brackets. */
const underlined = (context: string) => context.split(/<([^<>]*)>/).map((part, i) => (i % 2 ? html`<mark>${part}</mark>` : part))

/** So many meanings make a group. */
const TARGETS = 3

function clusterMarkup({ words = [], targets = [], matches = {} }: VocabularyTestItem): Markup {
  // `matches` leads from the id of a meaning to its word. A word in use is disabled in the other
  // lists but not in its own, where it is the selected one.
  const taken = Object.values(matches).filter(Boolean)
  const choice = (target: string, word: string) => {
    const own = matches[target] === word
    return html`<option value="${word}" ${own && html`selected`} ${!own && taken.includes(word) && html`disabled`}>${word}</option>`
  }
  // The button opens when three words are placed; with two it stays disabled. Once there is
  // feedback it is gone.
  return html`<p class="bank">${words.map(word => html`<i class="chip" lang="en">${word}</i>`)}</p>
    <ol class="list">${targets.map(
      ({ id, definition }, i) => html`<li><span>${i + 1}. ${definition}</span>
        <select class="field" aria-label="${definition}" data-vlt-target="${id}" ${locked()}><option value="">选择单词</option>${words.map(word => choice(id, word))}</select></li>`,
    )}</ol>
    ${
      !current.feedback &&
      html`<button class="button primary wide" type="button" data-action="submit-vlt-cluster" ${
        (isLocked() || taken.length !== TARGETS) && html`disabled`
      }>提交本组</button>`
    }`
}
