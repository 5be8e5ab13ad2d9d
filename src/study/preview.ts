import { lendStudyScreen, reclaimStudyScreen } from '../core/borrowed.ts'
import { noteMove } from '../core/page/history.ts'
import { render } from '../core/page/render.ts'
import type { Route } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import type { StudyItem } from '../engine/types.ts'
import { autoSpeakStudyWord, stopItemStudyReadAloud } from './card/read-aloud.ts'
import { reconcileRetainedStudyMastery } from './mastery.ts'
import { syncStudyTimer } from './plan/timer.ts'
import { ensureStudySession } from './session.ts'

/** Opens an item's full detail without studying it. Leaving it brings back exactly what was there. */
export function openQuickStudy(item: StudyItem, origin: Route = 'quick') {
  stopItemStudyReadAloud()
  syncStudyTimer(false)
  lendStudyScreen()
  state.study.originRoute = origin
  state.study.previewOnly = true
  ensureStudySession('quick-preview', { force: true, items: [item] })
  state.study.phase = 'ITEM_STUDY'
  state.route = 'study'
  noteMove('push')
  saveState()
  render()
  autoSpeakStudyWord(item.word)
}

/** Back to where the newest preview was opened. */
export function leaveStudyPreview() {
  stopItemStudyReadAloud()
  const { originRoute } = state.study
  const frame = reclaimStudyScreen()
  if (frame) {
    state.route = frame.route
    reconcileRetainedStudyMastery()
  } else {
    // Another account's: nothing of it comes back.
    Object.assign(state.study, { previewOnly: false, session: null, feedback: null, question: null, phase: 'QUESTION' } satisfies Partial<
      typeof state.study
    >)
    state.route = originRoute === 'study' ? 'home' : originRoute
  }
  noteMove('collapse')
  saveState()
  render()
}
