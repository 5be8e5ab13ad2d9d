import { lendStudyScreen, reclaimStudyScreen } from '../core/borrowed.ts'
import { noteMove } from '../core/page/history.ts'
import { render } from '../core/page/render.ts'
import type { Route } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import type { StudyItem } from '../engine/types.ts'
import { dropStudySession } from '../learning/drop-session.ts'
import { autoSpeakStudyWord, stopItemStudyReadAloud } from './card/read-aloud.ts'
import { syncStudyTimer } from './plan/timer.ts'
import { ensureStudySession, reconcileRetainedStudyMastery, showDetail } from './session.ts'

/** Opens an item's full detail without studying it. Leaving it brings back exactly what was there, open sheets included. */
export function openQuickStudy(item: StudyItem, origin: Route = 'quick') {
  stopItemStudyReadAloud()
  syncStudyTimer(false)
  lendStudyScreen()
  state.study.originRoute = origin
  state.study.previewOnly = true
  ensureStudySession('quick-preview', { force: true, items: [item] })
  showDetail()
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
    state.study.previewOnly = false
    dropStudySession()
    state.route = originRoute === 'study' ? 'home' : originRoute
  }
  noteMove('collapse')
  saveState()
  render()
  frame?.sheets()
}
