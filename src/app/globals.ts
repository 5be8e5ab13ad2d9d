import type { BackSource } from '../core/page/dialogs.ts'
import { handleNavigationBack } from '../core/page/navigate.ts'

/** What the phone's application calls. Loaded only there. */

/** One step back; false when there is none, and the application may close. */
const QuilloraHandleBack = (source: BackSource = 'system') => handleNavigationBack(source)
Object.assign(globalThis, { QuilloraHandleBack })

addEventListener('quillora:native-back', event => {
  if (handleNavigationBack('system')) event.preventDefault()
})
