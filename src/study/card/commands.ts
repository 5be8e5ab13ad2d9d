/*
 * Ties the controls of the study screen to what they do, as two lists of selectors with handlers.
 * The first list works on the open card: it reads failed material again, changes tabs and expands
 * parts, with the item looked up at the moment of the tap. The second moves the session along,
 * from an answer to the card and on to the next question. Guards in `when` refuse taps that come
 * too soon or by accident.
 */
import { type Command, isFirstTap, isPacedTap, isReadTap } from '../../core/commands.ts'
import { busyButton } from '../../core/forms.ts'
import { dialogOpen } from '../../core/page/dialogs.ts'
import { state } from '../../core/state.ts'
import type { StudyItem } from '../../engine/types.ts'
import { warmWordStudyDetails } from '../../learning/word-details.ts'
import { advanceStudyQuestion, enterItemStudy, showPreviousStudyReview, skipCurrentQuestion } from '../advance.ts'
import { answerCurrentQuestion } from '../answer.ts'
import { knowledgeClass } from '../word-formation.ts'
import { cardItem, refreshCard, warmBookSourceMaterials } from './card.ts'
import { loadItemWordRelations } from './relations.ts'
import { chooseTab, toggleExpanded } from './tabs.ts'

/** Runs on the item whose card is shown now, whatever it was when the control was drawn. */
const onCard = (run: (item: StudyItem, control: HTMLElement) => unknown) => (control: HTMLElement) => {
  // Null when the learner has left the card; the tap then does nothing.
  const item = cardItem()
  return item && run(item, control)
}

async function retryRelations() {
  // The loads start before the first refresh, so the card is redrawn with them under way.
  // `allSettled` doesn't reject, so the second refresh comes even after a failure.
  // `knowledgeClass` is loaded again only if it has an error.
  const loaded = Promise.allSettled([loadItemWordRelations(true), knowledgeClass.error && knowledgeClass.load(true)])
  refreshCard()
  await loaded
  refreshCard()
}

async function retryDetails(item: StudyItem, button: HTMLElement) {
  const release = busyButton(button)
  try {
    await warmWordStudyDetails([item], { force: true, waitForFresh: true })
  } catch (error) {
    console.warn('Word detail retry failed', error)
  } finally {
    // Released after a failure too, so that the learner can try again.
    release()
  }
}

/** The numbered buttons beside a question stand for its options. */
function clickOption(button: HTMLElement) {
  if (state.route !== 'study' || state.study.phase !== 'QUESTION' || dialogOpen()) return
  const options = button.closest('.study-screen')?.querySelectorAll<HTMLElement>('[data-study-option]')
  // The proxy holds a position counted from 0 in document order; a position without an option
  // clicks nothing. The click then passes through the option's own command and its guard.
  options?.[Number(button.dataset.studyOptionProxy)]?.click()
}

export const studyCardCommands: Command[] = [
  { on: '[data-action="retry-word-relations"]', run: onCard(retryRelations) },
  { on: '[data-action="retry-word-details"]', run: onCard(retryDetails) },
  { on: '[data-action="retry-book-materials"]', run: onCard(item => warmBookSourceMaterials(item, true)) },
  { on: '[data-item-study-tab]', when: isReadTap, run: onCard((item, tab) => chooseTab(item, tab.dataset.itemStudyTab)) },
  { on: '[data-item-study-expand]', when: isReadTap, run: onCard((item, button) => toggleExpanded(item, button.dataset.itemStudyExpand)) },
]

/**
 * A second tap on the next button may land on an option drawn in its place, hence the guard on
 * options.
 */
export const studyAnswerCommands: Command[] = [
  { on: '[data-study-option-proxy]', run: clickOption },
  {
    on: '[data-study-option]',
    when: isFirstTap,
    run: ({ dataset }) => answerCurrentQuestion(dataset.studyOption ?? ''),
  },
  { on: '[data-action="enter-item-study"]', when: isPacedTap, run: enterItemStudy },
  { on: '[data-action="next-study-item"]', when: isPacedTap, run: advanceStudyQuestion },
  { on: '[data-action="review-previous"]', run: showPreviousStudyReview },
  { on: '[data-action="skip-question"]', when: isFirstTap, run: skipCurrentQuestion },
]
