/*
 * Decides what the study page shows and draws it: a notice while the book or the records are
 * missing, the question, its feedback, the word's card, or the end of the session. The prepare
 * step brings session and question into state.study, and renderStudy chooses by phase and content
 * what to draw from there. Question and card are drawn first; phonetics, relations and details are
 * then started without being awaited. Two variables outlive a draw: problem carries a failure from
 * prepare to renderQuestion, and recordsError keeps a failed reading of the records from starting
 * over by itself.
 */
import { learningCommitInFlight } from '../../core/answer-lock.ts'
import { studyRun } from '../../core/borrowed.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import type { Page } from '../../core/features.ts'
import { android, desktop } from '../../core/host.ts'
import { content, drawPage, html, type Markup } from '../../core/markup.ts'
import { meaningMarkup } from '../../core/meanings.ts'
import { announce, failureMarkup, loadingMarkup, toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/icons.ts'
import { render } from '../../core/page/render.ts'
import { scheduleStudyWordFit } from '../../core/page/viewport.ts'
import { renew } from '../../core/patch.ts'
import { pinPage } from '../../core/pin.ts'
import { openedRoom, openRoom } from '../../core/rooms.ts'
import { preloadPronunciations } from '../../core/sound/pronunciation.ts'
import { onAccountSwitch, type StudyFeedback, state } from '../../core/state.ts'
import { progressIsWhole } from '../../core/store/persist.ts'
import { itemOfKey, sameItem, studyItemCacheKey } from '../../engine/items.ts'
import { QUESTION_OPTIONS } from '../../engine/options.ts'
import type { StudyItem, StudyQuestion, StudyQuestionOption, StudyQueueItem } from '../../engine/types.ts'
import { libraryStatus, setLibraryStatus } from '../../learning/current-book.ts'
import { dropStudySession } from '../../learning/drop-session.ts'
import { warmWordStudyDetails, wordDetailsNeedRefresh } from '../../learning/word-details.ts'
import { loadLibrary } from '../../library/book.ts'
import { libraryUnavailableMarkup } from '../../library/page-parts.ts'
import { openDetail } from '../advance.ts'
import { beginStudySession } from '../begin.ts'
import { answeredRight, cardMarkup, refreshCard, warmBookSourceMaterials } from '../card/card.ts'
import { ensurePronunciations, hydrateStudyPhonetics } from '../card/pronunciations.ts'
import { autoSpeakStudyWord, scheduleItemStudyReadAloud, stopItemStudyReadAloud } from '../card/read-aloud.ts'
import { loadItemWordRelations, relationsStatus } from '../card/relations.ts'
import { loadTab } from '../card/tabs.ts'
import { pronunciationMarkup, studyDetailMarkup, studyPassProgressMarkup, studyWordMarkup } from '../card/word-markup.ts'
import { studyContentForQueueItem, studyContentOf } from '../content/content.ts'
import { takeUpDelayed } from '../learning-task.ts'
import { readLearningRecords } from '../local-state.ts'
import { leaveStudyPreview } from '../preview.ts'
import { prepareCurrentQuestion, scheduleNextStudyQuestion } from '../question.ts'
import { currentStudyItem, ensureStudySession, questionStands, showQuestion } from '../session.ts'
import { completionMarkup, forgetBookCompletion } from './completion.ts'
import { renderStudyToolbar } from './toolbar.ts'

/** This entry and the next ones: their audio is at hand when they are read aloud. */
const SOUNDS_AHEAD = 6

/** Why the current entry has no question. */
let problem = ''

/** A new day, another book or other devices' answers can ask for another session, and its next entry for a question. */
function prepare() {
  const { study } = state
  // A preview or a run goes ahead without the book and the records. Ordinary study stops here
  // until both are there, and renderStudy makes the same test to draw a notice instead.
  if (!study.previewOnly && !studyRun() && (libraryStatus !== 'ready' || !progressIsWhole())) return
  ensureStudySession()
  // The feedback of a right answer is the card. The learner was on another page when it was stored.
  if (!studyRun() && study.phase === 'FEEDBACK' && study.feedback?.correct && !learningCommitInFlight()) openDetail()
  if (study.phase === 'ITEM_STUDY') return
  problem = '词条内容暂时无法读取'
  try {
    prepareCurrentQuestion()
  } catch (error) {
    problem = failureText(error, problem)
    // With no question in state, renderQuestion takes its branch for a missing one and shows the
    // problem text set here.
    showQuestion(null)
  }
}

/** Draws the question, its feedback, the word's card, or the end of the session. */
function renderStudy() {
  const { study } = state
  const run = studyRun()
  if (!study.previewOnly && !run) {
    if (libraryStatus !== 'ready') return drawNotice(libraryUnavailableMarkup())
    // readRecords draws its notice before its first await, so the page has something to show
    // although nobody waits for the promise.
    if (!progressIsWhole()) return readRecords()
  }
  const entry = currentStudyItem()
  if (!entry) {
    stopItemStudyReadAloud()
    return drawScreen(html`${renderStudyToolbar(study.session, null)}${run?.completion?.() ?? completionMarkup(study.session)}`)
  }
  prepareSounds()
  const item = studyContentForQueueItem(entry)
  if (item && study.phase === 'ITEM_STUDY') return renderCard(item)
  renderQuestion(entry, item)
}

function prepareSounds() {
  const { queue = [], cursor = 0 } = state.study.session ?? {}
  // At cursor 3 this takes entries 3 to 8, and fewer near the end of the queue. Entries without
  // content become an empty list and drop out; without a session the list is empty.
  const next = queue.slice(cursor, cursor + SOUNDS_AHEAD).flatMap(entry => studyContentForQueueItem(entry) ?? [])
  void preloadPronunciations(next, state.settings.accent)
}

/**
 * The section has no data-study-phase here, and refresh searches for that attribute: over a notice
 * or the completion it returns false.
 */
function drawScreen(markup: Markup) {
  drawPage(html`<section class="study-screen">${markup}</section>`)
  announce('')
}
/** Something stands where the question would be. */
const drawNotice = (notice: Markup) => drawScreen(html`<header class="study-toolbar"></header><div class="instead">${notice}</div>`)

/** Where the answer was pressed: on a wide screen the way on lies at that end of the answers. */
function pressedEnd() {
  const { feedback, question, previewOnly } = state.study
  if (!feedback || !question || previewOnly) return ''
  // A right answer was pressed on the question's own item. After a wrong one the first viewed key
  // counts, whatever was viewed after it.
  const pressed = feedback.correct ? studyItemCacheKey(question) : feedback.viewed[0]
  const at = question.options.findIndex(option => studyItemCacheKey(option) === pressed)
  // With four options, positions 0 and 1 give upper, 2 and 3 lower. A key that isn't among them
  // gives -1 and counts as lower.
  return at >= 0 && at < question.options.length / 2 ? 'upper' : 'lower'
}

function drawPhase(phase: typeof state.study.phase, markup: Markup) {
  const card = phase === 'ITEM_STUDY'
  drawPage(
    html`<section class="study-screen${card && ' item-study-screen'}" data-study-phase="${phase}" data-pressed="${pressedEnd()}">${markup}</section>`,
  )
  // Right is announced with the card, because a right answer leads straight there; wrong is
  // announced with the feedback. Every other state clears the announcement, so old words aren't
  // left standing over the next question.
  announce(card && answeredRight() ? '答对了' : phase === 'FEEDBACK' && !state.study.feedback?.correct ? '答错了' : '')
}

// The account's records

let recordsError = ''
onAccountSwitch(() => {
  // The failure belonged to the account before, and would keep the next one's records from being
  // read.
  recordsError = ''
})

/** Nothing is studied before the account's records are here. */
async function readRecords() {
  // This ends a loop: render leads to renderStudy, which comes back here as long as the records
  // aren't whole. With an error kept, the second pass draws the retry button instead of reading
  // again.
  if (recordsError) {
    const retry = html`<button class="button secondary" type="button" data-action="retry-study-records">重试</button>`
    return drawNotice(failureMarkup('学习记录读取失败', recordsError, retry))
  }
  drawNotice(loadingMarkup('正在读取学习记录...'))
  const current = pinPage()
  try {
    await readLearningRecords()
    // Reading without an exception isn't enough. Incomplete progress counts as a failure too, or
    // the render below would start the next reading at once.
    if (!progressIsWhole()) recordsError = '请稍后重试'
  } catch (error) {
    recordsError = failureText(error, '请稍后重试')
  }
  if (current()) render()
}

function retryRecords() {
  recordsError = ''
  render()
}

// The card

function renderCard(item: StudyItem) {
  drawPhase('ITEM_STUDY', html`${renderStudyToolbar(state.study.session, item)}${cardMarkup(item)}`)
  scheduleStudyWordFit()
  scheduleItemStudyReadAloud(item)
  void scheduleNextStudyQuestion()
  void ensurePronunciations(item)
  void hydrateStudyPhonetics(item)
  // The card was just drawn while the relations weren't ready, so it is refreshed when they
  // arrive. Once they are ready, a further draw needs no second pass.
  if (relationsStatus !== 'ready') void loadItemWordRelations().then(() => refreshCard())
  void warmBookSourceMaterials(item)
  loadTab(item)
  warmDetails(item)
}

function warmDetails(item: StudyItem) {
  // Phrases are left out, and so are words whose details need no refresh. A failure below is only
  // logged: the card stays as it was drawn.
  if (item.contentType !== 'word' || !wordDetailsNeedRefresh(item.contentId)) return
  warmWordStudyDetails([item]).catch(error => console.warn('Word detail warm failed', error))
}

// The question and its feedback

/** The step that leads on from each phase. */
const ON = { QUESTION: 'skip-question', FEEDBACK: 'enter-item-study', ITEM_STUDY: 'next-study-item' }

function renderQuestion(entry: StudyQueueItem, item: StudyItem | null) {
  const { session, phase, feedback, question } = state.study
  const toolbar = renderStudyToolbar(session, item)
  if (!item || !question) {
    // The action follows the phase in state, though the page is drawn as QUESTION. An entry
    // without content in ITEM_STUDY also ends up here, and has to leave by next-study-item, not by
    // skip-question.
    const next = html`<button class="button secondary wide" type="button" data-action="${ON[phase]}">换一题</button>`
    return drawPhase(
      'QUESTION',
      html`${toolbar}<div class="question">
      <div class="prompt" role="alert"><h1 class="page-title">这道题暂时无法生成</h1><p class="muted">${problem}</p></div>
      <footer class="next">${next}</footer>
    </div>`,
    )
  }
  // Feedback in state counts only in its own phase; otherwise the options are drawn neutral and
  // the skip button stands below them.
  const answered = phase === 'FEEDBACK' ? feedback : null
  // In this direction the English word is the prompt and may be heard. In the other one it is the
  // answer, and reading it aloud would give it away.
  const spoken = entry.direction === 'en_to_zh'
  drawPhase(
    answered ? 'FEEDBACK' : 'QUESTION',
    html`${toolbar}
    <div class="question">
      <div class="prompt">
        ${spoken ? html`${studyWordMarkup(item)}${pronunciationMarkup(item)}` : promptMarkup(question)}
        ${studyPassProgressMarkup(item)}
      </div>
      <div class="options">${question.options.map(option => optionMarkup(option, question, answered))}</div>
      ${
        answered
          ? feedbackMarkup(item, question, answered)
          : html`<footer class="next"><button class="button text compact" type="button" data-action="skip-question">跳过</button></footer>`
      }
    </div>
    ${!answered && question.options.length === QUESTION_OPTIONS && !android() && !desktop() && sideAnswersMarkup(question)}`,
  )
  scheduleStudyWordFit()
  void ensurePronunciations(item)
  void hydrateStudyPhonetics(item)
  void loadItemWordRelations()
  // Its card comes next.
  warmDetails(item)
  if (answered && !answered.correct && item.contentType === 'word') showDistinction()
  if (!answered && spoken) autoSpeakStudyWord(item.word)
  else stopItemStudyReadAloud()
}

const LONG_PROMPT = 24
const promptMarkup = ({ prompt }: StudyQuestion) =>
  html`<h1 class="study-meaning meaning${prompt.length > LONG_PROMPT && ' long'}">${meaningMarkup(prompt)}</h1>`

function optionMarkup(option: StudyQuestionOption, question: StudyQuestion, answered: StudyFeedback | null): Markup {
  const { label, meaningLabel } = option
  const key = studyItemCacheKey(option)
  // Before an answer both marks are empty and all options are neutral. Afterwards the right one is
  // marked even if it wasn't pressed, and correct wins over wrong should its key be among the
  // viewed ones too.
  const correct = answered && sameItem(option, question)
  const wrong = answered?.viewed.includes(key)
  return html`<button class="option ${correct ? 'correct' : wrong ? 'wrong' : 'neutral'}" type="button" data-study-option="${key}">
    ${
      question.direction === 'en_to_zh'
        ? html`<span class="meaning">${meaningMarkup(label)}</span>`
        : html`<span class="english"><b lang="en">${label}</b>${answered && meaningLabel && html`<span class="meaning">${meaningMarkup(meaningLabel)}</span>`}</span>`
    }
    ${correct ? html`<span class="verdict">正确答案${icon('check', 'small')}</span>` : wrong && html`<span class="verdict"><span class="visually-hidden">错误选项</span>${icon('close', 'small')}</span>`}
  </button>`
}

/** After a wrong choice: what tells the two words apart, or what the option that was looked at last really means. */
function feedbackMarkup(item: StudyItem, question: StudyQuestion, { correct, detail }: StudyFeedback): Markup {
  const shown = itemOfKey(detail)
  return html`<section class="feedback ${correct ? 'correct' : 'wrong'}" aria-label="答题反馈">
    ${!correct && (openedRoom('distinction')?.panelMarkup() ?? html`<div class="card detail">${studyDetailMarkup(studyContentOf(shown), sameItem(shown, question))}</div>`)}
    <footer class="next"><button class="button primary wide" type="button" data-action="enter-item-study">${
      item.contentType === 'phrase' ? '学习本词组' : '学习本词'
    }</button></footer>
  </section>`
}

/** Until its files are here the plain explanation stands. */
function showDistinction() {
  // The second handler is for a failed load: it logs the error, and the explanation already drawn
  // by feedbackMarkup stays.
  openRoom('distinction').then(
    ({ showPanel }) => showPanel(),
    error => console.warn('The distinction panel was not loaded', error),
  )
}

/** A wide browser window numbers the options for the keys 1 to 4. */
const sideAnswersMarkup = ({ options }: StudyQuestion) =>
  html`<div class="side-answers" role="group" aria-label="侧边答题">${options.map(
    ({ label }, i) => html`<button type="button" data-study-option-proxy="${i}" aria-label="选择第 ${i + 1} 项，${label}"></button>`,
  )}</div>`

// The page

export const studyPage: Page = {
  prepare,
  draw: renderStudy,
  // Renews the toolbar alone, so the question or card below it keeps its elements and its focus.
  // False means that nothing was renewed, because no phase is drawn or the question no longer
  // stands.
  refresh() {
    const toolbar = content().querySelector('[data-study-phase] .study-toolbar')
    if (!toolbar || !questionStands()) return false
    renew(toolbar, renderStudyToolbar(state.study.session, studyContentForQueueItem(currentStudyItem())))
    return true
  },
  leave() {
    stopItemStudyReadAloud()
    announce('')
    forgetBookCompletion()
    takeUpDelayed()
  },
  back() {
    const run = studyRun()
    if (state.study.previewOnly) leaveStudyPreview()
    else if (run) run.exit()
    else return false
    return true
  },
}

/** The book ran out of new items before the day's task was done: it is read anew. */
async function retryNewStudy() {
  const current = pinPage()
  toast('正在重新读取当前词书...')
  setLibraryStatus('loading')
  render()
  try {
    await loadLibrary(true, { refresh: true, waitForRefresh: true })
    if (!current()) return
    // The old session is dropped only after the book has loaded and while the page still stands,
    // so a failed load or a departure leaves it as it was. Dropping it first makes the call below
    // start from the book just read.
    dropStudySession()
    await beginStudySession('new')
  } catch (error) {
    if (!current()) return
    toast(`词书加载失败：${failureText(error, '请稍后重试')}`)
    render()
  }
}

export const studyScreenCommands: Command[] = [
  { on: '[data-action="retry-study-records"]', run: retryRecords },
  { on: '[data-action="retry-new-study"]', run: retryNewStudy },
]
