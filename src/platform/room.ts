import '../styles/rooms.css'
import './platform.css'
import { windowCommands } from './desktop-window.ts'
import { installCommands } from './install.ts'
import { onDownloadProgress, updateCommands } from './update-sheet.ts'
import { checkCommands, followUpdates } from './updates.ts'
import { webUpdateCommands } from './web-update.ts'

export { scheduleAutomaticUpdateCheck } from './updates.ts'
export { keepOffline } from './web-update.ts'

export const pages = {}
export const clicks = [...webUpdateCommands, ...installCommands, ...checkCommands, ...updateCommands, ...windowCommands]

export function opened() {
  // The Android host tells how far a download is.
  Object.assign(window, { QuilloraOnDownloadProgress: onDownloadProgress })
  followUpdates()
}
