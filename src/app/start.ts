import { cloud } from '../cloud/cloud.ts'
import { reconcileStartupAccount } from '../core/account-switch.ts'
import { setAuthLoading } from '../core/gate.ts'
import { installBrowserBackGuard } from '../core/history.ts'
import { loadState } from '../core/load.ts'
import { forgetWay } from '../core/navigate.ts'
import { render } from '../core/render.ts'
import { saveState } from '../core/save.ts'
import { markStartup } from '../core/startup.ts'
import { replaceState, state } from '../core/state.ts'
import { applyAppTheme, applyGlobalTextScale } from '../core/themes.ts'
import { processCurrentStudyDay, scheduleStudyDayBoundaryRefresh } from '../learning/study-day.ts'
import { installListeners } from './listeners.ts'

const signedIn = () => cloud.configured() && Boolean(cloud.session?.access_token)

export function start() {
  markStartup('app_process_start')
  replaceState(loadState())
  installListeners()
  reconcileStartupAccount()
  processCurrentStudyDay()
  scheduleStudyDayBoundaryRefresh()
  applyGlobalTextScale()
  applyAppTheme()
  if (!signedIn()) state.cloudProfile = null
  markStartup('local_session_ready')
  bootstrapApplication().catch(error => {
    console.warn('Application startup failed', error)
    render()
  })
}

/** From the stored record to the first page that can be used; what needs the network comes after it. */
async function bootstrapApplication() {
  setAuthLoading(signedIn() && !state.cloudProfile)
  land()
  installBrowserBackGuard()
  render()
  saveState()
}

/** Every start begins on the home page. */
function land() {
  state.route = 'home'
  forgetWay()
  Object.assign(state.ui, { studentId: null, resumeView: null })
}
