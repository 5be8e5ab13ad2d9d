/*
 * Gathers what the device features offer: pages by route name, the click and submit commands, and
 * opened(), which starts what goes on in the background. Pages and commands are plain values,
 * ready once the module has loaded, while reminders, updates, surfaces and the article bridge wait
 * for opened().
 */
import '../styles/rooms.css'
import './platform.css'
import './device.css'
import * as articleBridge from '../articles/outside/bridge.ts'
import { isDesktopClient } from '../core/host.ts'
import { openRoom } from '../core/rooms.ts'
import { windowCommands } from './desktop-window.ts'
import { installCommands } from './install.ts'
import { notificationCommands, renderNotificationAdvanced, renderNotificationSettings } from './notifications.ts'
import { followReminder, reminderSubmits, renderStudyReminder } from './reminder.ts'
import { followSurfaces } from './surface-actions.ts'
import { renderLearningSurfaces, surfaceCommands } from './surfaces-page.ts'
import { onDownloadProgress, updateCommands } from './update-sheet.ts'
import { checkCommands, followUpdates } from './updates.ts'
import { webUpdateCommands } from './web-update.ts'

export { scheduleBrowserDailyReminder } from './reminder.ts'
export { followSurfaceAction } from './surface-actions.ts'
export { scheduleAutomaticUpdateCheck } from './updates.ts'
export { keepOffline } from './web-update.ts'

export const pages = {
  'study-reminder': { draw: renderStudyReminder },
  'notification-settings': { draw: renderNotificationSettings },
  'notification-advanced': { draw: renderNotificationAdvanced },
  'learning-surfaces': { draw: renderLearningSurfaces },
}
export const clicks = [
  ...webUpdateCommands,
  ...installCommands,
  ...checkCommands,
  ...updateCommands,
  ...windowCommands,
  ...notificationCommands,
  ...surfaceCommands,
]
/**
 * The command finds its form by the id studyReminderForm, which renderStudyReminder writes into
 * the page, so the two have to change together.
 */
export const submits = reminderSubmits

/**
 * Has to run once: followReminder adds listeners that it never takes off, and a second call would
 * schedule twice for each event.
 */
export function opened() {
  // The Android host tells how far a download is.
  Object.assign(window, { QuilloraOnDownloadProgress: onDownloadProgress })
  followUpdates()
  followReminder()
  // Returns at once without an Android host, so it needs no check here.
  followSurfaces()
  articleBridge.start()
  // Programs on the computer may ask for the learner's articles at any time.
  if (isDesktopClient()) openRoom('assistant').catch(error => console.warn('Local tools are not heard', error))
}
