import { consentChanges } from '../account/consent.ts'
import { accountCommands, accountSubmits } from '../account/dialogs.ts'
import { meCommands } from '../account/me.ts'
import { profileChanges, profileCommands, profileSubmits } from '../account/profile.ts'
import { reviewHistoryCommands } from '../account/review-history.ts'
import { signInCommands, signInSubmits } from '../account/sign-in.ts'
import { type Command, match } from '../core/commands.ts'
import { backdropCommands, closeCommands } from '../core/page/dialogs.ts'
import { displayCommands } from '../core/page/display-settings.ts'
import { showGuestLoginPrompt } from '../core/page/gate.ts'
import { backCommands, routeCommands } from '../core/page/navigate.ts'
import { waitForStartupClick } from '../core/page/startup.ts'
import { isGuestMode } from '../core/routes.ts'
import { speechCommands } from '../core/speech.ts'
import { bookCommands } from '../library/books-page.ts'
import { libraryCommands } from '../library/page-parts.ts'
import { quickChanges, quickCommands, quickInputs } from '../study/browse/quick-page.ts'
import { swipeClickCommands } from '../study/browse/quick-swipe.ts'
import { studyAnswerCommands, studyCardCommands } from '../study/card/commands.ts'
import { studyScreenCommands } from '../study/screen/screen.ts'
import { studySettingsChanges, studySettingsCommands } from '../study/screen/settings.ts'
import { studyToolbarCommands } from '../study/screen/toolbar.ts'
import { studyStartCommands } from '../study/start-commands.ts'

/*
 * Which table comes first matters only where a click can fit several rows: an element inside another one's command, or two rows
 * with the same selector and different conditions. One line for each table.
 */

/** Guests are asked to sign in instead. */
const NEEDS_ACCOUNT = [
  '[data-start-study]',
  '[data-home-study]',
  ...['quick-open-study', 'quick-toggle-master', 'continue-learning', 'add-more'].map(action => `[data-action="${action}"]`),
].join()

const clicks: Command[] = [
  ...accountCommands,
  ...swipeClickCommands,
  { on: NEEDS_ACCOUNT, when: isGuestMode, run: showGuestLoginPrompt },
  ...routeCommands,
  ...backCommands,
  ...reviewHistoryCommands,
  ...displayCommands,
  ...bookCommands,
  ...libraryCommands,
  ...studyStartCommands,
  ...quickCommands,
  ...studyCardCommands,
  ...speechCommands,
  ...studyAnswerCommands,
  ...studyToolbarCommands,
  ...studyScreenCommands,
  ...studySettingsCommands,
  ...closeCommands,
  ...signInCommands,
  ...profileCommands,
  ...meCommands,
  ...backdropCommands,
]

/** Runs the first command that fits a click. While the account is still being read, the click may have to wait. */
export async function handleClick(event: MouseEvent) {
  const target = event.target
  if (!(target instanceof Element)) return
  const held = waitForStartupClick(target)
  if (held) {
    event.preventDefault()
    if (!(await held)) return
  }
  const found = match(clicks, event)
  await found?.command.run(found.element, event)
}

/** Typing. */
const inputs: Command[] = [...quickInputs]
/** A value that was settled: a choice, a ticked box, a file. */
const changes: Command[] = [...quickChanges, ...studySettingsChanges, ...profileChanges, ...consentChanges]
const submits: Command<SubmitEvent>[] = [...accountSubmits, ...profileSubmits, ...signInSubmits]

export const handleInput = (event: Event) => run(inputs, event)
export const handleChange = (event: Event) => run(changes, event)

function run(commands: Command[], event: Event) {
  const found = match(commands, event)
  return found?.command.run(found.element, event)
}

/** A form never loads the page anew. */
export async function handleSubmit(event: SubmitEvent) {
  event.preventDefault()
  const found = match(submits, event)
  if (!found) return
  if (isGuestMode() && found.element.id !== 'authForm') return showGuestLoginPrompt()
  await found.command.run(found.element, event)
}
