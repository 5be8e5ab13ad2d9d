/*
 * Draws the learner's vocabulary overview and the result of one test, and handles the presses on
 * both pages. Both draw from the shared `records`: when these have to be read, a page shows a
 * loading text, waits for `loadRecords` and calls `render`, which runs the draw function again
 * with the records in place. A pressed row of the history leaves its id in
 * `state.ui.vocabularyResultId`, by which the result page finds its test. The buttons that start
 * or resume a test carry data attributes that run.ts handles.
 */
import type { CompletedTest } from '../../cloud/learning/vocabulary-tests.ts'
import type { Command } from '../../core/commands.ts'
import type { Page } from '../../core/features.ts'
import { drawPage, html, type Markup } from '../../core/markup.ts'
import { dateLabel, failureMarkup, loadingMarkup, titleMarkup } from '../../core/page/display.ts'
import { handleNavigationBack, navigateTo } from '../../core/page/navigate.ts'
import { render } from '../../core/page/render.ts'
import { icon } from '../../core/page/room-icons.ts'
import { pinPage } from '../../core/pin.ts'
import { isGuestMode } from '../../core/routes.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { shortDate, trendMarkup } from './chart.ts'
import { forgetFailure, forgetRecords, latestSizeTest, loadRecords, records, recordsAreOld, recordsLoaded } from './history.ts'
import { kindOf, LEVEL_TEST, tellsSize } from './kinds.ts'
import { changeLabel, durationLabel, levelOf, resultLabel, sizeLabel } from './labels.ts'

// The page "我的词汇量"

const sectionMarkup = (title: string) => html`<div class="section-head"><h2>${title}</h2></div>`
const retryMarkup = html`<button class="button secondary compact" type="button" data-action="retry-vocabulary-tests">重新读取</button>`

function renderOverview() {
  // A failed first read sets the owner too, so the second draw gets past this line instead of
  // loading for ever.
  if (!isGuestMode() && !recordsLoaded()) return drawWhenRead('我的词汇量', '读取测试记录...')
  // An error stands here when nothing read before could be kept. A failed refresh leaves the
  // earlier records and shows no error.
  if (records.error)
    return drawPage(
      html`<div class="vocabulary">${titleMarkup('我的词汇量')}${failureMarkup('记录读取失败', records.error, retryMarkup)}</div>`,
    )
  drawPage(html`<div class="vocabulary">
    <div class="now">
      ${titleMarkup('我的词汇量')}
      ${currentMarkup()}
      ${sectionMarkup('开始测试')}
      <ul class="list tests">
        ${testMarkup('reading_vst_basic', '基础词汇测试')}
        ${testMarkup('reading_vst_tianjin', '天津词汇测试')}
        ${testMarkup('reading_vst_20k', '标准测试')}
      </ul>
      <p class="muted advice">不认识的词请选“不认识”，猜错会算低词汇量。</p>
    </div>
    <div class="before">
      ${sectionMarkup('词汇变化')}
      ${trendMarkup(records.tests)}
      ${sectionMarkup('测试记录')}
      ${historyMarkup()}
    </div>
  </div>`)
  // Old records are drawn first and refreshed behind the page. A read sets `readAt` even when it
  // fails, so the draw that follows finds them fresh and doesn't start another.
  if (recordsAreOld()) void drawAgain()
}

function drawWhenRead(title: string, text: string) {
  drawPage(html`<div class="vocabulary">${titleMarkup(title)}${loadingMarkup(text)}</div>`)
  return drawAgain()
}

/**
 * The page is pinned before the wait, so a learner who has gone elsewhere meanwhile gets no
 * redraw. `loadRecords` catches its own failures, which is why a caller may drop this promise.
 */
async function drawAgain() {
  const current = pinPage()
  await loadRecords()
  if (current()) render()
}

/**
 * An empty change gives no chip. A minus sign alone withholds the class: a rise and an unchanged
 * result both count as correct.
 */
const chipMarkup = (change: string) => change && html`<i class="chip${!change.includes('-') && ' correct'}">${change}</i>`

function currentMarkup(): Markup {
  const latest = latestSizeTest()
  return html`<section class="card result"><p>当前结果</p>${
    latest
      ? html`<b>${sizeLabel(latest.estimated_vocabulary_size)}</b>${chipMarkup(changeLabel(latest, records.tests))}
        <p>${kindOf(latest.test_type).label} · ${shortDate(latest.completed_at)}</p>`
      : html`<b class="not-yet">尚未测试</b><p>完成基础词汇测试或标准测试后显示词汇量。</p>`
  }</section>`
}

/** A quick test that was begun elsewhere goes on from the card of the basic one. */
function runningOf(type: string) {
  const running = records.overview?.activeSessions ?? []
  // Consulted last: when a basic test is running too, that one is resumed.
  const quick = type === 'reading_vst_basic' ? running.find(({ testType }) => testType === 'reading_vst_quick_40') : undefined
  return running.find(({ testType }) => testType === type) ?? quick
}

function testMarkup(type: string, title: string): Markup {
  const running = runningOf(type)
  // Without a number for the card the total serves: 108 for `reading_vst_tianjin`, 100 for
  // `reading_vst_20k`.
  const { total, card = total } = kindOf(type)
  // With a running test the emphasis moves to resuming, and `data-restart` tells `start` in run.ts
  // to ask for a restart. The session id may be that of a quick test while the start button still
  // names the basic type.
  return html`<li class="row">
    <span class="label">${title}${running && html`<small>已完成 ${running.currentIndex ?? 0} / ${running.total ?? card}</small>`}</span>
    <span class="ways">
      <button class="button compact ${running ? 'primary' : 'text'}" type="button" data-resume-vocabulary-test="${running?.sessionId}" ${!running && html`disabled`}>继续测试</button>
      <button class="button compact ${running ? 'text' : 'secondary'}" type="button" data-start-vocabulary-test="${type}" ${running && html`data-restart`}>${
        running ? html`重新测试${icon('refresh', 'small')}` : '开始测试'
      }</button>
    </span>
  </li>`
}

function historyMarkup(): Markup {
  if (records.tests.length === 0) return html`<section class="card muted">完成测试后在这里查看记录</section>`
  // The records run from oldest to newest. `toReversed` makes a copy, so the order in which
  // `changeLabel` looks for the result before stays as it is.
  return html`<div class="list">${records.tests.toReversed().map(test => {
    const [month, day] = shortDate(test.completed_at).split('/')
    return html`<button class="row" type="button" data-vocabulary-record="${test.id}">
      <span class="label">${month}月${day}日<small>${kindOf(test.test_type).label} · ${durationLabel(test.duration_seconds)}</small></span>
      <span class="value">${resultLabel(test)}</span>${icon('next', 'small')}
    </button>`
  })}</div>`
}

// The result of one test

/** From this level on the test has no harder words. */
const TOP_LEVEL = 5000

function renderResult() {
  // The lookup comes before the check whether the records are loaded: a test just completed here
  // is already among the tests while the owner is null, and it shows without a wait.
  const test = records.tests.find(({ id }) => id === state.ui.vocabularyResultId)
  if (!test && !recordsLoaded()) return drawWhenRead('测试结果', '正在读取结果...')
  const back = html`<footer class="action-bar"><button class="button primary" type="button" data-action="back-to-vocabulary-size">返回我的词汇量</button></footer>`
  drawPage(html`<div class="vocabulary stack">
    ${titleMarkup('测试结果')}
    ${test ? resultMarkup(test) : records.error ? failureMarkup('记录读取失败', records.error, retryMarkup) : html`<section class="card muted">未找到这条测试记录</section>`}
    ${back}
  </div>`)
}

function resultMarkup(test: CompletedTest): Markup {
  const { test_type, completed_at, duration_seconds } = test
  return html`<section class="card result">
      <p>${tellsSize(test_type) ? '参考词汇量' : '基础词汇水平'}</p>
      <b>${resultLabel(test)}</b>
      <p>${kindOf(test_type).label}</p>
      ${chipMarkup(changeLabel(test, records.tests))}
      <p>${dateLabel(completed_at)} · 用时 ${durationLabel(duration_seconds)}</p>
    </section>
    ${
      test_type === LEVEL_TEST &&
      levelOf(test) === TOP_LEVEL &&
      html`<section class="card"><b>基础测试已接近上限</b><p class="muted">建议进行标准测试，获得更高范围的词汇量。</p>
      <button class="button secondary wide" type="button" data-start-vocabulary-test="reading_vst_20k">进行标准测试</button></section>`
    }`
}

async function readAgain() {
  const current = pinPage()
  // The owner has to go first: were the records still counted as loaded, a second failure would
  // keep the old error text instead of its own.
  forgetRecords()
  await loadRecords(true)
  if (current()) render()
}

function openResult(id: string | undefined) {
  // Set before navigating, since the result page picks its test by this id as it draws.
  state.ui.vocabularyResultId = id ?? null
  saveState()
  navigateTo('vocabulary-test-result')
}

export const overviewPage: Page = { draw: renderOverview, leave: forgetFailure }
export const resultPage: Page = { draw: renderResult, leave: forgetFailure }
export const overviewCommands: Command[] = [
  { on: '[data-action="back-to-vocabulary-size"]', run: () => handleNavigationBack('ui') },
  { on: '[data-action="retry-vocabulary-tests"]', run: readAgain },
  { on: '[data-vocabulary-record]', run: ({ dataset }) => openResult(dataset.vocabularyRecord) },
]
