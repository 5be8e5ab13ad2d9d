import { failureText } from '../core/failure.ts'
import { android } from '../core/host.ts'
import { dialogOpen } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { authLoading } from '../core/page/gate.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { afterDrawing, render } from '../core/page/render.ts'
import { startupPending } from '../core/page/startup.ts'
import { pinPage } from '../core/pin.ts'
import { openRoom } from '../core/rooms.ts'
import { row } from '../core/routes.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { libraryStatus } from '../learning/current-book.ts'
import { allDueProgressEntries } from '../learning/lists.ts'
import { refreshStudyDayOnForeground } from '../learning/study-day.ts'
import { readLearningRecords } from '../study/local-state.ts'
import { forgetLeftUser, refreshBeforeHiding, scheduleLearningSurfaceSnapshot } from './surfaces.ts'

/** What the phone's widget, its tile and its notifications ask for. */

const LONGEST_QUERY = 80

interface SurfaceAction {
  action: 'lookup' | 'review'
  query: string
}
/** It came too early; the latest wins. */
let pending: SurfaceAction | null = null
onAccountSwitch(() => {
  pending = null
})

const canRun = ({ action }: SurfaceAction) =>
  Boolean(state.cloudProfile) && !authLoading && !startupPending() && (action === 'lookup' || libraryStatus === 'ready')

/** True when it was done. What comes while the application starts is done afterwards. */
export async function handleLearningSurfaceAction(action: unknown, query: unknown = ''): Promise<boolean> {
  if ((action !== 'lookup' && action !== 'review') || dialogOpen()) return false
  const asked: SurfaceAction = { action, query: String(query ?? '').slice(0, LONGEST_QUERY) }
  pending = canRun(asked) ? null : asked
  if (pending) return false
  // The tap can be here before the page has noticed that it is shown again.
  refreshStudyDayOnForeground()
  const current = pinPage()
  if (action === 'lookup') {
    const { open } = await openRoom('dictionary')
    if (current()) open(asked.query)
    return current()
  }
  await readLearningRecords()
  if (!current()) return false
  if (allDueProgressEntries().length > 0) {
    const { beginStudySession } = await openRoom('study')
    if (!current()) return false
    await beginStudySession('review')
    return true
  }
  navigateTo('home', { recordParent: false })
  toast('今日复习已完成')
  return true
}

/** Handles an action of the device's surfaces whose sender waits for no answer. */
export async function followSurfaceAction({ action, query }: Partial<SurfaceAction> = {}) {
  try {
    await handleLearningSurfaceAction(action, query)
  } catch (error) {
    toast(failureText(error, '暂时无法打开学习入口'))
  }
}

export function resumePendingLearningSurfaceAction() {
  const waiting = pending
  if (waiting && canRun(waiting)) queueMicrotask(() => pending === waiting && followSurfaceAction(waiting))
}

function resumeLearningSurfaceWork() {
  scheduleLearningSurfaceSnapshot()
  resumePendingLearningSurfaceAction()
}

/** On a phone: whatever changes what the learner has is drawn, and what has waited goes on. */
export function followSurfaces() {
  if (!android()) return
  forgetLeftUser()
  afterDrawing.push(resumeLearningSurfaceWork)
  resumeLearningSurfaceWork()
  window.addEventListener('online', resumeLearningSurfaceWork)
  window.addEventListener('quillora:native-resume', () => {
    // Something may have been changed in the system's settings.
    if (row(state.route).android) render()
    else resumeLearningSurfaceWork()
  })
  document.addEventListener('visibilitychange', () => document.hidden && refreshBeforeHiding())
}
