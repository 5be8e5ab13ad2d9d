import { learningCommitInFlight } from '../core/answer-lock.ts'
import { studyRun } from '../core/borrowed.ts'
import { unsentAnswer } from '../core/outbox.ts'
import { render } from '../core/page/render.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { autoSpeakStudyWord, stopItemStudyReadAloud } from './card/read-aloud.ts'
import { studyContentForQueueItem } from './content/content.ts'
import { leaveStudyPreview, openQuickStudy } from './preview.ts'
import { markNaturalBookCompletion } from './screen/completion.ts'
import { askNext, currentStudyItem, putOff, rememberPreviousStudyItem, showDetail } from './session.ts'

/** The detail of the item that was answered is looked at. */
export function openDetail() {
  const event = unsentAnswer(state.study.feedback?.eventId ?? '')
  showDetail()
  if (event) event.viewed_correct_detail = true
}

/** Shows the full detail of the item that was answered, once the answer is stored. */
export function enterItemStudy() {
  const { study, route } = state
  const entry = currentStudyItem()
  if (route !== 'study' || !study.feedback || !entry || learningCommitInFlight()) return
  const run = studyRun()
  if (run) return run.detail()
  openDetail()
  // Drawn first: nobody waits for the copy.
  render()
  saveState()
  autoSpeakStudyWord(studyContentForQueueItem(entry)?.word ?? '')
}

/** On to the next question; in a preview, back to where it was opened. */
export function advanceStudyQuestion() {
  stopItemStudyReadAloud()
  const { study } = state
  if (study.previewOnly) return leaveStudyPreview()
  if (study.phase !== 'ITEM_STUDY' || !study.feedback || !study.session) return
  const run = studyRun()
  if (run) return run.saving ? undefined : run.advance(Date.now() - study.detailViewedAt)
  const target = studyContentForQueueItem(currentStudyItem())
  if (target) rememberPreviousStudyItem(target)
  askNext()
  markNaturalBookCompletion(study.session)
  render()
  saveState()
}

/** Puts the current question off to the end of the session. */
export function skipCurrentQuestion() {
  const run = studyRun()
  if (run) return run.skip()
  const { session } = state.study
  const entry = currentStudyItem()
  if (!session || !entry || learningCommitInFlight()) return
  if (session.pendingAdvance) askNext()
  else putOff(entry)
  render()
  saveState()
}

/** Opens the item that was studied before the current one. */
export function showPreviousStudyReview() {
  const { previous } = state.study
  if (previous) openQuickStudy(previous, 'study')
}
