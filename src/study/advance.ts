import { learningCommitInFlight } from '../core/idle.ts'
import { unsentAnswer } from '../core/outbox.ts'
import { render } from '../core/page/render.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { studyItemCacheKey } from '../engine/items.ts'
import { advanceSession, cloneSession } from '../engine/session.ts'
import type { StudyQueueItem, StudySession } from '../engine/types.ts'
import { autoSpeakStudyWord, stopItemStudyReadAloud } from './card/read-aloud.ts'
import { studyContentForQueueItem } from './content/content.ts'
import { rememberPreviousStudyItem } from './mastery.ts'
import { leaveStudyPreview, openQuickStudy } from './preview.ts'
import { markNaturalBookCompletion } from './screen/completion.ts'
import { currentStudyItem } from './session.ts'

/** Shows the full detail of the item that was answered, once the answer is stored. */
export function enterItemStudy() {
  const { study, route } = state
  const entry = currentStudyItem()
  if (route !== 'study' || !study.feedback || !entry || learningCommitInFlight()) return
  study.phase = 'ITEM_STUDY'
  study.detailViewedAt = Date.now()
  const event = unsentAnswer(study.feedback.eventId)
  if (event) event.viewed_correct_detail = true
  // Drawn first: nobody waits for the copy.
  render()
  saveState()
  autoSpeakStudyWord(studyContentForQueueItem(entry)?.word ?? '')
}

function askNext(session: StudySession) {
  Object.assign(state.study, {
    session,
    phase: 'QUESTION',
    feedback: null,
    question: null,
    questionStartedAt: 0,
    detailViewedAt: 0,
  } satisfies Partial<typeof state.study>)
  render()
  saveState()
}

/** On to the next question; in a preview, back to where it was opened. */
export function advanceStudyQuestion() {
  stopItemStudyReadAloud()
  const { study } = state
  if (study.previewOnly) return leaveStudyPreview()
  if (study.phase !== 'ITEM_STUDY' || !study.feedback || !study.session) return
  const target = studyContentForQueueItem(currentStudyItem())
  if (target) rememberPreviousStudyItem(target)
  const session = advanceSession(study.session, { reuseContentPool: true })
  study.session = session
  markNaturalBookCompletion(session)
  askNext(session)
}

/** Puts the current question off to the end of the session. One that can't be asked is left out: it would come back for ever. */
export function skipCurrentQuestion() {
  const { session, question } = state.study
  const entry = currentStudyItem()
  if (!session || !entry || learningCommitInFlight()) return
  if (session.pendingAdvance) return askNext(advanceSession(session, { reuseContentPool: true }))
  const next = cloneSession(session, true)
  next.cursor += 1
  if (question?.itemId === entry.itemId) next.queue.push({ ...entry, itemId: `${entry.itemId}:retry` })
  else leaveOut(next, entry)
  askNext(next)
}

function leaveOut(session: StudySession, entry: StudyQueueItem) {
  const identity = studyItemCacheKey(entry)
  if (session.completedTaskItemIds.includes(identity) || session.reviewTaskCompletedIds?.includes(identity)) return
  session.taskItemIds = session.taskItemIds.filter(id => id !== identity)
  if (session.reviewTaskTarget) session.reviewTaskTarget -= 1
}

/** Opens the item that was studied before the current one. */
export function showPreviousStudyReview() {
  const { undo } = state.study
  if (undo) openQuickStudy(undo.item, 'study')
}
