/*
 * Runs a review round over a whole book on the study screen. The round holds what has been passed,
 * while the session holds this visit's queue and a cursor into it. `ask` shows the entry at the
 * cursor, `answer` stores the result in the round, and `goOn` moves the cursor; what wasn't passed
 * is appended to the queue. All of it works on the shared `review`, so code that waits compares
 * its own session or review with it before drawing. When the learner returns, the round is read
 * again to follow other devices.
 */
import { errorStatus } from '../../cloud/errors.ts'
import { learningCommitInFlight, takeLearningCommit } from '../../core/answer-lock.ts'
import { type StudyRun, studyOfRun, studyRun } from '../../core/borrowed.ts'
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { yieldBackgroundWork, yieldStudyFeedbackFrame } from '../../core/idle.ts'
import { html } from '../../core/markup.ts'
import { announce, toast } from '../../core/page/display.ts'
import { showGuestLoginPrompt } from '../../core/page/gate.ts'
import { icon } from '../../core/page/icons.ts'
import { render } from '../../core/page/render.ts'
import { pinPage } from '../../core/pin.ts'
import { isGuestMode } from '../../core/routes.ts'
import { type AppStudySession, onAccountSwitch, state } from '../../core/state.ts'
import { sameItem, studyItemCacheKey } from '../../engine/items.ts'
import { createSession } from '../../engine/session.ts'
import type { ItemIdentityKey, StudyItem, StudyQueueItem } from '../../engine/types.ts'
import { currentBookCompletionMetrics } from '../../learning/counts.ts'
import { WORDS } from '../../learning/current-book.ts'
import { isManualMastered } from '../../learning/mastery.ts'
import { refreshStudyDayOnForeground } from '../../learning/study-day.ts'
import { isAmbiguous, optionOf, paintPendingStudyAnswer } from '../../study/answer.ts'
import { warmCandidates } from '../../study/content/candidates.ts'
import { studyContentForQueueItem } from '../../study/content/content.ts'
import { readLearningRecords } from '../../study/local-state.ts'
import { pressMaster } from '../../study/mastery.ts'
import { distractorKey, generateStudyQuestion } from '../../study/question.ts'
import { leaveStudyRun, type RunStep, showStudyRun } from '../../study/run.ts'
import { completionCard, openButton, reviewBookButton } from '../../study/screen/completion.ts'
import { runStudyButton } from '../../study/start-commands.ts'
import { answerInRound, canBeAsked, currentScope, openItems, openRound, type Round, roundMetrics } from './book-review.ts'

/** The round on the study screen: every item that isn't passed is asked, what was missed comes again at the end. */

interface Review {
  round: Round
  session: AppStudySession
  /**
   * The item that was last gone on from. Skipping doesn't set it, and a new round starts with
   * null.
   */
  previous: StudyItem | null
}
let review: Review | null = null
onAccountSwitch(() => {
  review = null
})

/**
 * One object serves every round, so comparing `studyRun()` with it tells whether the review is on
 * the screen.
 */
const run: StudyRun = {
  source: '全书复习',
  countsStudyTime: true,
  counts: () => (review ? roundMetrics(review.round) : { completed: 0, total: 0 }),
  isMastered: isManualMastered,
  master,
  answer,
  detail: () => show({ phase: 'ITEM_STUDY' }),
  advance: goOn,
  skip() {
    const entry = currentEntry()
    if (!review || !entry) return
    // A copy goes to the end and nothing is stored. From A, B, C with the cursor at 0, the queue
    // becomes A, B, C, A:retry with the cursor at 1. The suffix keeps the two entries apart.
    review.session.queue.push({ ...entry, itemId: `${entry.itemId}:retry` })
    review.session.cursor += 1
    ask()
  },
  completion,
  exit: leaveStudyRun,
}

/**
 * Undefined before a round begins and once the cursor has passed the end of the queue.
 */
const currentEntry = (): StudyQueueItem | undefined => review?.session.queue[review.session.cursor]

function show(step: Partial<RunStep>) {
  if (!review) return
  // Question and feedback are carried over from what is on the screen unless the step replaces
  // them. That is why `detail` needs to name only a phase.
  const { question = null, feedback = null } = studyOfRun(run) ?? {}
  const { session, previous } = review
  showStudyRun(run, { session, previous, phase: 'QUESTION', question, feedback, ...step })
}

/** Shows the current question, and makes the next one while the learner reads. */
function ask() {
  if (!review) return
  const { session, round } = review
  let question = null
  // Passes over entries that can't be asked or whose question can't be made. When none is left the
  // question stays null and is shown as such, so the loop ends even if the rest of the queue is
  // unusable.
  while (!question && currentEntry()) {
    const entry = currentEntry() as StudyQueueItem
    try {
      // Another device may have passed it meanwhile.
      if (canBeAsked(round, studyItemCacheKey(entry))) question = generateStudyQuestion(entry, session)
    } catch (error) {
      console.warn('An item of the round can not be asked', error)
    }
    if (!question) session.cursor += 1
  }
  show({ question, feedback: null })
  const next = session.queue[session.cursor + 1]
  if (next) void prepare(next, session)
}

async function prepare(next: StudyQueueItem, session: AppStudySession) {
  // The wait may outlast the round; a session that has been replaced gets no more work.
  if (!(await yieldBackgroundWork(state.cloudProfile?.id)) || review?.session !== session) return
  try {
    generateStudyQuestion(next, session)
  } catch {
    // It is left out when its turn comes.
  }
}

function goOn() {
  if (!review) return
  const target = studyContentForQueueItem(currentEntry() ?? null)
  if (target) review.previous = target
  review.session.cursor += 1
  ask()
}

/** Paints the choice, stores it, and only then goes on. */
async function answer(chosen: ItemIdentityKey) {
  const { question } = state.study
  const entry = currentEntry()
  const option = optionOf(question, chosen)
  const target = studyContentForQueueItem(entry ?? null)
  // Everything the answer needs is gathered before the first wait; if any of it is missing, the
  // press does nothing.
  if (!review || !question || !entry || !option || !target) return
  const { round, session } = review
  const correct = sameItem(question, option)
  // A wrong option that could also be right isn't counted as a miss. It is excluded for this
  // target, prepared questions are dropped because they may still contain it, and the same entry
  // is asked again since the cursor hasn't moved.
  if (!correct && isAmbiguous(target, option)) {
    const excluded = (session.distinctionExcluded ??= {})
    const key = distractorKey(target, entry)
    excluded[key] = [...(excluded[key] ?? []), option.contentId]
    session.preGeneratedQuestions = {}
    toast('选项有歧义，请重新作答')
    return ask()
  }
  // Only one answer can be stored at a time: a second tap gets no lock and is dropped. The lock is
  // released in `finally`, whatever happens to the save.
  const release = takeLearningCommit()
  if (!release) return
  const unpaint = paintPendingStudyAnswer(question, option)
  // True once another session has begun or the run has left the screen. The answer may be stored
  // by then, but nothing must be drawn for it.
  const isLeft = () => review?.session !== session || !studyOfRun(run)
  try {
    if (unpaint) await yieldStudyFeedbackFrame()
    const passed = await answerInRound(round, entry, correct)
    if (isLeft()) return
    // Depends on what the round says, not on `correct`: an item that still isn't passed comes
    // again at the end, even after a right answer.
    if (!passed) session.queue.push({ ...entry, itemId: `${entry.itemId}:again` })
  } catch (error) {
    toast(failureText(error, '本题保存失败，请重试'))
    if (isLeft()) return
    // Another device has passed it meanwhile: it can't be answered any more.
    return canBeAsked(round, studyItemCacheKey(entry)) ? render() : ask()
  } finally {
    release()
    unpaint?.()
  }
  if (correct) {
    goOn()
    return announce('答对了')
  }
  const eventId = crypto.randomUUID()
  // The cursor stays on the missed entry while its feedback is shown; `advance` moves it later.
  show({ phase: 'FEEDBACK', feedback: { eventId, correct, viewed: [chosen], detail: chosen } })
}

function master(item: StudyItem, mastered: boolean) {
  if (!pressMaster(item, { desiredActive: mastered })) return
  const entry = currentEntry()
  // Goes on only if the mastered item is the one being asked. Any other, or a mark taken back,
  // just redraws.
  if (mastered && !state.study.previewOnly && entry && studyItemCacheKey(entry) === studyItemCacheKey(item)) goOn()
  else render()
}

function completion() {
  const { total, completed } = run.counts?.() ?? { total: 0, completed: 0 }
  // An empty round counts as complete, 0 being equal to 0, so the title checks the total first and
  // no second round is offered. At 3 of 5 the button continues the round; at 5 of 5 it begins
  // another.
  const complete = completed === total
  const title = total === 0 ? '没有需要复习的词' : complete ? '全书复习完成' : '继续全书复习'
  const again = html`<button class="button primary wide" type="button" data-action="restart-book-review">再复习一轮</button>`
  const next = !complete ? reviewBookButton('继续全书复习') : total > 0 && again
  return completionCard(icon('check'), title, `本轮通过 ${completed} / ${total}`, html`${next}${openButton('home', '返回首页')}`)
}

/** Opens the round of a finished book, or a new one; true when it is there. Tells the learner when that isn't possible. */
export async function beginBookReviewStudy(restart = false): Promise<boolean> {
  if (isGuestMode()) showGuestLoginPrompt()
  else return openReview(restart)
  return false
}

async function openReview(restart: boolean): Promise<boolean> {
  const current = pinPage()
  await readLearningRecords()
  if (!current()) return false
  refreshStudyDayOnForeground()
  if (!currentBookCompletionMetrics().complete) {
    toast('请先完成当前词书的新学')
    return false
  }
  // Before the round: it can bring the catalogue, from which the round has its name.
  await warmCandidates(WORDS)
  try {
    const round = await openRound(WORDS, restart)
    // Another book may have been chosen meanwhile, or a newer copy of this one has arrived.
    if (!round || !current() || round.scope !== currentScope()) return false
    begin(round, openItems(round, WORDS))
    return true
  } catch (error) {
    if (current()) toast(errorStatus(error) === 404 ? '全书复习暂不可用' : failureText(error, '全书复习读取失败，请重试'))
    return false
  }
}

/**
 * Puts only the items still open into a new session, with the cursor and the previous item
 * starting afresh. Replacing `review` also makes waiting work of the former session stop.
 */
function begin(round: Round, items: readonly StudyItem[]) {
  const session: AppStudySession = {
    ...createSession({ mode: 'book-review', items, sessionId: crypto.randomUUID() }),
    contentPool: [...items],
  }
  review = { round, session, previous: null }
  ask()
}

/** The learner comes back, maybe from another device: what was passed there isn't asked any more. */
export async function followOtherDevices() {
  const mine = review
  // Another book may have been chosen there: this one is reviewed on.
  const isItsBook = () => mine?.round.scope === currentScope()
  if (!mine || document.hidden || studyRun() !== run || !isItsBook()) return
  // This is only a refresh: if the round can't be read, the learner goes on with the one at hand.
  const now = await openRound(WORDS).catch(() => null)
  if (!now || review !== mine || studyRun() !== run || !isItsBook()) return
  // A new round was begun there.
  if (now !== mine.round) return begin(now, openItems(now, WORDS))
  const entry = currentEntry()
  // Feedback, details and an answer being stored are left alone. Only an open question is
  // replaced, and only if its item can't be asked any more.
  const isAsked = state.study.phase === 'QUESTION' && state.study.question !== null && !learningCommitInFlight()
  if (entry && isAsked && !canBeAsked(now, studyItemCacheKey(entry))) ask()
}

export const bookReviewCommands: Command[] = [
  { on: '[data-action="book-review"]', run: button => runStudyButton(button, () => beginBookReviewStudy()) },
  { on: '[data-action="restart-book-review"]', run: button => runStudyButton(button, () => beginBookReviewStudy(true)) },
]
