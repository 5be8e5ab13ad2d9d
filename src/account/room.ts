/*
 * Gathers the account pages and their handlers into one module and holds no logic of its own.
 * Pages are listed by name with the function that draws them, and handlers are sorted by the kind
 * of event they answer. The functions exported again from here can be called without knowing which
 * module they come from.
 */
import '../styles/rooms.css'
import '../styles/words.css'
import './account.css'
import { cancelPreview, displayCommands, renderDisplay, renderTheme } from '../core/page/display-settings.ts'
import { renderAboutApp, renderOpenSourceLicenses } from './about.ts'
import { consentChanges } from './consent.ts'
import { accountCommands, accountSubmits } from './dialogs.ts'
import { mailLinkSubmits } from './mail-link.ts'
import { handleMeKey, meCommands, mePage } from './me.ts'
import { profileChanges, profileCommands, profileSubmits, renderAccountProfile } from './profile.ts'
import { renderReviewBacklog, reviewHistoryCommands } from './review-history.ts'
import { signInCommands, signInSubmits } from './sign-in.ts'
import { signOutCommands } from './sign-out.ts'
import { renderUsageGuide } from './usage-guide.ts'

export { showDeletion } from './dialogs.ts'
export { showMailLink } from './mail-link.ts'
export { showEmailEditor } from './profile.ts'
export { showAuth } from './sign-in.ts'
export { finishSignOut, signOut } from './sign-out.ts'

/**
 * `me` brings its own page object, while the others are put together here. Leaving the theme
 * settings runs cancelPreview.
 */
export const pages = {
  me: mePage,
  'account-profile': { draw: renderAccountProfile },
  'review-backlog': { draw: renderReviewBacklog },
  'display-settings': { draw: renderDisplay },
  'usage-guide': { draw: renderUsageGuide },
  'about-app': { draw: renderAboutApp },
  'open-source-licenses': { draw: renderOpenSourceLicenses },
  'theme-settings': { draw: renderTheme, leave: cancelPreview },
}
/**
 * A new list of click commands has to be spread in here to be part of what this module offers.
 */
export const clicks = [
  ...accountCommands,
  ...signInCommands,
  ...signOutCommands,
  ...profileCommands,
  ...meCommands,
  ...reviewHistoryCommands,
  ...displayCommands,
]
export const changes = [...profileChanges, ...consentChanges]
/**
 * One list for each module with forms. The selectors in them are form ids, so these must stay
 * distinct across the modules.
 */
export const submits = [...accountSubmits, ...profileSubmits, ...signInSubmits, ...mailLinkSubmits]
export const keys = [handleMeKey]
