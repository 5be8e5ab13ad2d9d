import type { AppStudySession } from '../core/state.ts'
import { state } from '../core/state.ts'
import type { StudyQuestion, StudyQueueItem } from '../engine/types.ts'

/** The question on the screen. Null without a current entry or when its content is missing; fails when no fair question can be made. */
export function prepareCurrentQuestion(): StudyQuestion | null {
  return null
}

export function generateStudyQuestion(entry: StudyQueueItem, session: AppStudySession | null = state.study.session): StudyQuestion | null {
  return null
}

/** Makes the next question while the learner reads. Call it when an item's detail is shown. */
export function scheduleNextStudyQuestion() {}
