import { learningCommitInFlight, takeLearningCommit } from '../core/answer-lock.ts'
import { studyRun } from '../core/borrowed.ts'
import { failureText } from '../core/failure.ts'
import { yieldStudyFeedbackFrame } from '../core/idle.ts'
import { content } from '../core/markup.ts'
import { addAnswer, markUnsent, unsentAnswer } from '../core/outbox.ts'
import { toast } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { cover } from '../core/patch.ts'
import { learningStoreOwnerId, type StudyFeedback, state } from '../core/state.ts'
import { storeDays } from '../core/store/persist.ts'
import { holdSavedCopy, saveState } from '../core/store/save.ts'
import { clone } from '../engine/clone.ts'
import { itemOfKey, sameItem, studyItemCacheKey } from '../engine/items.ts'
import { meaningsConflict, synonymMeaningsConflict } from '../engine/meaning.ts'
import type { ItemIdentityKey, StudyItem, StudyQuestion, StudyQuestionOption, StudySession } from '../engine/types.ts'
import { isManualMastered } from '../learning/mastery.ts'
import { changeProgress, progressStateKey } from '../learning/progress.ts'
import { currentStudyDay, processedStudyDay, refreshStudyDayOnForeground } from '../learning/study-day.ts'
import { enterItemStudy } from './advance.ts'
import { type Asked, answerResult, countAnswer, feedbackOf } from './answer-result.ts'
import { type AnswerTrace, rollbackAnswerTransactionFields, takeAnswerSnapshot } from './answer-undo.ts'
import { wordRelationsOf } from './card/word-relations.ts'
import { persistLearningTransaction } from './commit.ts'
import { studyContentForQueueItem, studyContentOf } from './content/content.ts'
import { adoptOtherPages, hydrateLocalLearningState, localLearningHydrated } from './local-state.ts'
import { advanceAfterManualMaster } from './mastery.ts'
import { applyLocalConfusionAnswer } from './personal-distractors.ts'
import { studyingSince } from './plan/timer.ts'
import { distractorKey } from './question.ts'
import { recordReviewTaskAnswer } from './review-round.ts'
import { askAnew, currentStudyItem, excludeOption, forgetPreparedQuestions, questionStands, showAnswer, takeAnswerBack } from './session.ts'

export const optionOf = (question: StudyQuestion | null, key: ItemIdentityKey) =>
  question?.options.find(option => studyItemCacheKey(option) === key)

/** A tap on an option: an answer, or with the feedback on the screen a look at that option. Never fails. */
export async function answerCurrentQuestion(chosen: ItemIdentityKey): Promise<unknown> {
  if (learningCommitInFlight()) return
  const run = studyRun()
  if (run && state.study.phase === 'QUESTION') return run.answer(chosen, Date.now() - state.study.questionStartedAt)
  // What was asked belonged to yesterday.
  if (processedStudyDay() !== currentStudyDay() && refreshStudyDayOnForeground()) return
  const { phase, feedback } = state.study
  if (phase === 'FEEDBACK' && feedback) return lookAtOption(feedback, optionOf(state.study.question, chosen))
  if (phase !== 'QUESTION') return
  // Another device has answered it meanwhile.
  if (!questionStands()) return render()
  const { session, question } = state.study
  const entry = currentStudyItem()
  const target = studyContentForQueueItem(entry)
  if (!session || !question || !entry || !target) return

  if (isManualMastered(target)) {
    // Marked on another device while the question was open.
    advanceAfterManualMaster(target)
    saveState()
    return render()
  }
  const option = optionOf(question, chosen)
  if (!option) return
  const correct = sameItem(question, option)
  if (!correct && isAmbiguous(target, option)) return askAgainWithout(distractorKey(target, entry), option)
  await answer({ session, entry, target, question, option, correct })
}

// Options that could be right as well

export function isAmbiguous(target: StudyItem, option: StudyQuestionOption): boolean {
  const content = target.contentType === 'word' && option.contentType === 'word' ? studyContentOf(option) : null
  if (!content) return false
  return meaningsConflict(target, content, true) || synonymMeaningsConflict(target, content, wordRelationsOf(target)?.synonyms)
}

function askAgainWithout(key: string, { contentId }: StudyQuestionOption) {
  excludeOption(key, contentId)
  askAnew()
  saveState()
  toast('选项有歧义，请重新作答')
  render()
}

// Feedback

/** After a wrong answer the other options can be looked at; after a right one any tap goes on. */
function lookAtOption(feedback: StudyFeedback, option: StudyQuestionOption | undefined) {
  const { question } = state.study
  if (!question || !option) return
  if (feedback.correct) return enterItemStudy()
  const right = sameItem(question, option)
  feedback.detail = studyItemCacheKey(option)
  if (!right && !feedback.viewed.includes(feedback.detail)) feedback.viewed.push(feedback.detail)
  const event = unsentAnswer(feedback.eventId)
  if (event) {
    event.explored_wrong_option_ids = feedback.viewed.map(key => itemOfKey(key).contentId)
    if (right) event.viewed_correct_detail = true
  }
  saveState()
  render()
}

/**
 * Shows the choice on the buttons before anything is worked out, whatever is drawn meanwhile; the result ends that. Null when the question
 * isn't on the screen.
 */
export function paintPendingStudyAnswer(question: StudyQuestion, chosen: StudyQuestionOption): (() => void) | null {
  const find = () => (state.study.question === question ? content().querySelector('[data-study-phase="QUESTION"]') : null)
  if (!find()?.querySelector('[data-study-option]')) return null
  return cover(() => {
    const screen = find()
    const buttons = [...(screen?.querySelectorAll<HTMLButtonElement>('button[data-study-option]') ?? [])]
    const drawn = buttons.map(button => button.className)
    screen?.setAttribute('aria-busy', 'true')
    for (const button of buttons) {
      const option = optionOf(question, button.dataset.studyOption ?? '')
      const correct = option !== undefined && sameItem(question, option)
      button.classList.toggle('correct', correct)
      button.classList.toggle('wrong', option === chosen && !correct)
      if (correct || option === chosen) button.classList.remove('neutral')
      button.disabled = true
    }
    return () => {
      screen?.removeAttribute('aria-busy')
      buttons.forEach((button, i) => {
        button.className = drawn[i]
        button.disabled = false
      })
    }
  })
}

// The answer

interface Stored {
  session: StudySession
  feedback: StudyFeedback
}

/** Paints the choice, works out what it changes, stores all of that on the device, and only then shows the feedback. */
async function answer(asked: Asked) {
  const release = takeLearningCommit()
  if (!release) return
  const owner = learningStoreOwnerId()
  const now = Date.now()
  const { question } = asked
  const isShown = () => learningStoreOwnerId() === owner && state.route === 'study' && state.study.question === question
  let stored: Stored | null = null
  const unpaint = paintPendingStudyAnswer(question, asked.option)
  try {
    if (unpaint) await yieldStudyFeedbackFrame()
    if (!localLearningHydrated()) await hydrateLocalLearningState(owner)
    // Who comes from another tab and taps at once has answered there a moment ago.
    await adoptOtherPages()
    // What other devices have done can have changed the session around the question meanwhile.
    const [{ session }, entry] = [state.study, currentStudyItem()]
    const stands = isShown() && session && entry?.itemId === question.itemId && !isManualMastered(asked.target)
    if (stands) stored = await store({ ...asked, session, entry }, owner, now)
  } catch (error) {
    if (learningStoreOwnerId() === owner) toast(failureText(error, '本题保存失败，请重试'))
  } finally {
    release()
    unpaint?.()
  }
  if (learningStoreOwnerId() !== owner) return
  if (!stored) {
    // Something else may be asked now.
    if (state.route === 'study') render()
    return
  }
  try {
    countMixUp(asked, now)
    showFeedback(stored, asked.correct)
  } catch (error) {
    // It is stored: nothing is undone any more.
    console.error('The feedback of an answer was not shown', error)
  }
}

/** What the learner takes for the word comes back as a wrong option. */
function countMixUp({ target, question, option, correct }: Asked, now: number) {
  const words = question.options.flatMap(({ contentType, contentId }) => (contentType === 'word' ? contentId : []))
  const selected = !correct && option.contentType === 'word' ? studyContentOf(option) : null
  applyLocalConfusionAnswer(target, question.direction, words, selected, correct, now)
}

function showFeedback({ session, feedback }: Stored, correct: boolean) {
  const { study, route } = state
  if (route === 'study' && study.session === session && study.feedback === feedback) {
    if (correct) return enterItemStudy()
    render()
  }
  saveState()
}

/** Changes the record and commits it. When anything fails, everything is as it was before. */
async function store(asked: Asked, owner: string, now: number): Promise<Stored> {
  const { study } = state
  const { questionStartedAt } = study
  const { entry, target, question } = asked
  const progressKey = progressStateKey(target)
  const day = currentStudyDay(now)
  const before = takeAnswerSnapshot(progressKey, day)
  // Who left the question and came back hours later has read it anew.
  const result = answerResult(asked, owner, now, Math.max(questionStartedAt, studyingSince()))
  const { event } = result
  // The next one is made while the learner reads; what every answer stores stays small.
  forgetPreparedQuestions(result.session)
  const feedback = feedbackOf(asked, event.event_id)
  const after: AnswerTrace = { progress: result.progress, event, daily: before.daily, progressMark: 0, dailyMark: 0 }
  try {
    after.progressMark = changeProgress(progressKey, result.progress)
    if (entry.mode === 'review') recordReviewTaskAnswer(result.session, entry, result.progress)
    countAnswer(before.record, result.dailyDelta, entry, now)
    after.daily = clone(before.record)
    after.dailyMark = markUnsent('daily', day, now)
    addAnswer(event)
    showAnswer(result.session, feedback)
    const committed = persistLearningTransaction(event, progressKey, result.progress, now)
    // Until then the start-up copy doesn't know of the answer either.
    holdSavedCopy(committed)
    await committed
  } catch (error) {
    if (learningStoreOwnerId() !== owner) throw error
    rollbackAnswerTransactionFields(before, after)
    // Also when the learner is looking at another word meanwhile.
    if (study.session === result.session && study.feedback === feedback) {
      takeAnswerBack(study, { session: asked.session, question, questionStartedAt })
    }
    storeDays(day)
    saveState()
    throw error
  }
  return { session: result.session, feedback }
}
