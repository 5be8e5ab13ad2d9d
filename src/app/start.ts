import { cachedHomeFirstFrame } from '../account/home.ts'
import { endSession, wasLeaving } from '../account/session-end.ts'
import { cloud } from '../cloud/cloud.ts'
import { reconcileStartupAccount } from '../core/account-switch.ts'
import { android, isDesktopClient } from '../core/host.ts'
import { yieldBackgroundWork, yieldStudyFeedbackFrame } from '../core/idle.ts'
import { applyAppTheme, applyGlobalTextScale } from '../core/page/appearance.ts'
import { toast } from '../core/page/display.ts'
import { renderLaunchScreen, setAuthLoading } from '../core/page/gate.ts'
import { installBrowserBackGuard } from '../core/page/history.ts'
import { forgetWay } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { type Activation, beginStartupActivation, markStartup, startupMarks, startupNavigationChosen } from '../core/page/startup.ts'
import { openRoom, prepareRooms } from '../core/rooms.ts'
import { isGuestMode } from '../core/routes.ts'
import { replaceState, state } from '../core/state.ts'
import { contentDatabase } from '../core/store/content-cache.ts'
import { loadState } from '../core/store/load.ts'
import { saveState } from '../core/store/save.ts'
import { change } from '../engine/change.ts'
import { bookArrived, libraryStatus, setBooks, setPhraseBooks } from '../learning/current-book.ts'
import { progressRecordsInSteps } from '../learning/roster.ts'
import { processCurrentStudyDay, scheduleStudyDayBoundaryRefresh } from '../learning/study-day.ts'
import { hydrateLibraryFromCache } from '../library/official/device-copy.ts'
import { loadGuestLibrary } from '../library/official/guest.ts'
import { hydrateLocalLearningState, readUnreadRecords } from '../study/local-state.ts'
import { breather } from '../sync/run.ts'
import { followDictationLinks } from './dictation-link.ts'
import { installListeners } from './listeners.ts'
import { followMailLink } from './mail-link.ts'
import { refreshOfflineDictionary } from './offline-dictionary.ts'
import { refreshCloudProfileIfNeeded } from './profile-refresh.ts'

/** The offline dictionary can wait until the page has settled. */
const DICTIONARY_MS = 1100
const LOOK_MS = 500

const signedIn = () => cloud.configured() && Boolean(cloud.session?.access_token)

/** Everything up to the first frame happens in one go: no click and no answer can come in between. */
export function start() {
  markStartup('app_process_start')
  replaceState(loadState())
  applyGlobalTextScale()
  applyAppTheme()
  ;(document.getElementById('windowBar') as HTMLElement).hidden = !isDesktopClient()
  installListeners()
  if (android()) void import('./globals.ts')
  reconcileStartupAccount()
  if (!signedIn()) state.cloudProfile = null
  processCurrentStudyDay()
  scheduleStudyDayBoundaryRefresh()
  markStartup('local_session_ready')
  contentDatabase(['public_content'], 'readonly', async () => {}).then(
    () => markStartup('local_db_ready'),
    () => {},
  )
  setTimeout(() => bookSettled().then(refreshOfflineDictionary), DICTIONARY_MS)
  setAuthLoading(signedIn() && !state.cloudProfile)
  const activation = beginStartupActivation()
  const opened = openPage(activation).catch(error => {
    console.warn('Application startup failed', error)
    activation.complete(error)
    render()
  })
  followDictationLinks(opened)
  void followMailLink(opened)
  void opened.then(afterFirstFrame)
}

/** From the saved record to a page that can be used. Nothing here waits for the network. */
async function openPage(activation: Activation) {
  land()
  installBrowserBackGuard()
  const leaving = wasLeaving()
  if (signedIn() && !isGuestMode()) {
    await (leaving ? renderLaunchScreen() : showFirstFrame())
    try {
      await hydrateLocalLearningState()
    } catch (error) {
      console.warn('Web learning state hydration failed', error)
      if (activation.request > 0) toast('本机记录读取失败，请重试')
      activation.complete(error)
    }
  }
  if (leaving) await openRoom('account').then(account => account.finishSignOut(), endSession)
  if (state.cloudProfile) await hydrateLibraryFromCache()
  else if (isGuestMode()) void loadGuestLibrary()
  // The first drawing finds them counted.
  const breathe = breather()
  await progressRecordsInSteps(() => breathe().then(() => true))
  if (!startupNavigationChosen()) land()
  // A click that has waited goes on after this drawing.
  activation.complete()
  render()
}

/** The home page as it was drawn last, or the launch screen, while the learning records are being read. */
async function showFirstFrame() {
  const frame = cachedHomeFirstFrame()
  if (!frame) return renderLaunchScreen()
  setBooks(frame.books)
  setPhraseBooks(frame.phraseBooks)
  render()
  await yieldStudyFeedbackFrame()
  markStartup('cached_home_frame')
}

/** Every start begins on the home page, unless the reader has picked another one meanwhile. */
function land() {
  state.route = 'home'
  forgetWay()
  change(state.ui, { studentId: null, resumeView: null })
}

/** What the first frame can do without. */
async function afterFirstFrame() {
  await yieldStudyFeedbackFrame()
  markStartup('first_frame')
  await new Promise(resolve => setTimeout(resolve))
  markStartup('first_interactive')
  state.ui.startupMetrics = { ...startupMarks }
  saveState()
  await readUnreadRecords()
  if (signedIn()) void refreshCloudProfileIfNeeded({ forceRequest: true })
  const quiet = async () => {
    await bookArrived()
    await yieldBackgroundWork(state.cloudProfile?.id)
  }
  await quiet()
  try {
    // Updates and reminders begin with their room.
    const platform = await openRoom('platform')
    // Who has a copy already hears of the next build, also where nobody is signed in and no book comes.
    const hasCopy = Boolean(navigator.serviceWorker?.controller)
    await prepareRooms(quiet).finally(() => (hasCopy ? bookArrived() : bookSettled()).then(platform.keepOffline))
  } catch (error) {
    console.warn('Rooms load when they are entered', error)
  }
}

/** On a first visit the line belongs to the learner until their book is there. What is large and nobody waits for comes after it. */
async function bookSettled() {
  while (libraryStatus !== 'ready' && libraryStatus !== 'error') await new Promise(resolve => setTimeout(resolve, LOOK_MS))
}
