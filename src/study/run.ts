import { lendStudyScreen, reclaimStudyScreen, type StudyRun, studyOfRun, studyRun } from '../core/borrowed.ts'
import { content, element } from '../core/markup.ts'
import { noteMove } from '../core/page/history.ts'
import { render } from '../core/page/render.ts'
import { type State, state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import type { StudyQuestion } from '../engine/types.ts'
import { dropStudySession } from '../learning/drop-session.ts'
import { autoSpeakStudyWord, stopItemStudyReadAloud } from './card/read-aloud.ts'
import { studyPassProgressMarkup } from './card/word-markup.ts'
import { studyContentForQueueItem } from './content/content.ts'
import { studyPage } from './screen/screen.ts'
import { currentStudyItem } from './session.ts'

/** What the study screen shows of a run. `previous`: the item to which it can step back. */
export type RunStep = Pick<State['study'], 'session' | 'question' | 'phase' | 'feedback' | 'previous'>

/** Gives the study screen to the run, or shows its next step there. The learner's own study stays as it is. */
export function showStudyRun(run: StudyRun, step: RunStep) {
  let study = studyOfRun(run)
  if (!study) {
    lendStudyScreen(run)
    study = state.study
    if (state.route !== 'study') study.originRoute = state.route
    // It begins with nothing of what the learner studies: that isn't the run's.
    dropStudySession(study)
    noteMove('push')
  }
  if (isShown(study, step)) return update(run, study, step)
  const opensCard = step.phase === 'ITEM_STUDY' && study.phase !== step.phase
  const now = Date.now()
  change(study, {
    filter: 'new',
    previewOnly: false,
    questionStartedAt: now,
    detailViewedAt: now,
    ...step,
  })
  state.route = 'study'
  if (!currentStudyItem() && !run.completion) return void run.exit()
  // The feedback of a right answer is the card.
  if (step.phase === 'FEEDBACK' && step.feedback?.correct) return void run.detail()
  render()
  if (opensCard && study === state.study) autoSpeakStudyWord(studyContentForQueueItem(currentStudyItem())?.word ?? '')
}

/** The very question stands there, in the same phase. An end has none: it is drawn like every other step. */
const isShown = ({ question, phase, feedback }: State['study'], step: RunStep) =>
  question !== null && asked(question) === asked(step.question) && phase === step.phase && feedback?.eventId === step.feedback?.eventId

const asked = (question: StudyQuestion | null) => question && [question.itemId, ...question.options.map(studyItemCacheKey)].join()

/** The step that is on the screen has been saved: only what that changes is drawn anew. */
function update(run: StudyRun, study: State['study'], step: RunStep) {
  change(study, step)
  studyPage.refresh?.()
  const item = studyContentForQueueItem(currentStudyItem())
  const passes = item && studyPassProgressMarkup(item)
  if (passes) content().querySelector('.passes')?.replaceWith(element(passes))
  const next = content().querySelector<HTMLButtonElement>('[data-action="next-study-item"]')
  if (next && study === state.study) next.disabled = Boolean(run.saving)
}

/** Back to the page on which the run began, and to the learner's own study. */
export function leaveStudyRun() {
  stopItemStudyReadAloud()
  while (studyRun()) {
    const frame = reclaimStudyScreen()
    if (frame) state.route = frame.route
  }
  noteMove('collapse')
  saveState()
  render()
}
