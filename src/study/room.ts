/*
 * Gathers the study room's pages and event handlers into a few exported tables and loads its
 * styles. The features bring their own command lists; here they are joined by kind of event.
 * `opened` adds what a table can't express: the swipes and the wheel. The functions passed on from
 * other modules give outside code one place to import them from.
 */
import '../styles/rooms.css'
import '../styles/words.css'
import './study.css'
import './browse/quick.css'
import './reports/reports.css'
import '../private_library/notes.css'
import { content } from '../core/markup.ts'
import { needsAccount, showGuestLoginPrompt } from '../core/page/gate.ts'
import { noteCommands, noteInputs } from '../private_library/note-editor.ts'
import { handleQuickKey, quickChanges, quickCommands, quickInputs, quickPage } from './browse/quick-page.ts'
import { followQuickSwipes, swipeClickCommands } from './browse/quick-swipe.ts'
import { studyAnswerCommands, studyCardCommands } from './card/commands.ts'
import { entryCorrectionCommands, entryCorrectionSubmits } from './reports/correction.ts'
import { correctionCommands, correctionSubmits, correctionsPage } from './reports/corrections.ts'
import { feedbackCommands, feedbackPage, feedbackSubmits } from './reports/word-feedback.ts'
import { studyPage, studyScreenCommands } from './screen/screen.ts'
import { studySettingsChanges, studySettingsCommands } from './screen/settings.ts'
import { handleDesktopStudyEnter, handleStudyWheelAdvance } from './screen/shortcuts.ts'
import { installStudySwipe } from './screen/swipe.ts'
import { studyToolbarCommands } from './screen/toolbar.ts'
import { studyStartCommands } from './start-commands.ts'
import { userWordbookStudyCommands } from './user-wordbook.ts'

export { speak } from '../core/sound/speech.ts'
export { beginStudySession } from './begin.ts'
export { refreshCard } from './card/card.ts'
export { scheduleNextStudyPrefetch } from './content/warmups.ts'
export { prepareStudyOptions } from './question.ts'
export { reconcileRetainedStudyMastery } from './session.ts'

/**
 * The keys are route names: other code compares `state.route` with them or sets it to them, as for
 * "study" and "my-feedback", so a renamed key must change there too.
 */
export const pages = {
  study: studyPage,
  quick: quickPage,
  'my-feedback': feedbackPage,
  'word-corrections': correctionsPage,
}
/**
 * These selectors repeat those of buttons drawn elsewhere, such as "add-more" at the end of a
 * session. A new button that needs an account has to be added here as well.
 */
export const guards = [
  ...swipeClickCommands,
  needsAccount('[data-start-study], [data-home-study], [data-action="add-more"]'),
  needsAccount('[data-action="quick-open-study"], [data-action="quick-lookup"], [data-action="quick-toggle-master"]'),
]
/**
 * Joined in this order, feature by feature; a new list of click commands has to be spread in here.
 */
export const clicks = [
  ...studyStartCommands,
  ...quickCommands,
  ...studyCardCommands,
  ...studyAnswerCommands,
  ...studyToolbarCommands,
  ...studyScreenCommands,
  ...studySettingsCommands,
  ...noteCommands,
  ...feedbackCommands,
  ...correctionCommands,
  ...userWordbookStudyCommands,
  ...entryCorrectionCommands,
  { on: '[data-action="word-note-login"]', run: showGuestLoginPrompt },
]
export const inputs = [...quickInputs, ...noteInputs]
export const changes = [...quickChanges, ...studySettingsChanges]
export const submits = [...feedbackSubmits, ...correctionSubmits, ...entryCorrectionSubmits]
/**
 * Plain handlers, not commands with a selector.
 */
export const keys = [handleDesktopStudyEnter, handleQuickKey]

/**
 * Needs the content element to exist, as the swipes are attached to it. The wheel listener is
 * declared non-passive because browsers may treat wheel listeners on the document as passive, and
 * `preventDefault` has no effect in those.
 */
export function opened() {
  followQuickSwipes()
  installStudySwipe(content())
  document.addEventListener('wheel', handleStudyWheelAdvance, { passive: false })
}
