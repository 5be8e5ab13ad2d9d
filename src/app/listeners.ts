import { keepFirstFrame } from '../account/home.ts'
import { followOtherTabs } from '../account/session-end.ts'
import { followDeletion } from '../account/wipe.ts'
import { cloud } from '../cloud/cloud.ts'
import { noteInteraction } from '../core/idle.ts'
import { followInstallOffers } from '../core/install-offer.ts'
import { hasPendingCloudChanges } from '../core/outbox.ts'
import { notePress, syncDesktopToolbar } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { handleNavigationBack } from '../core/page/navigate.ts'
import { followPresses } from '../core/page/press.ts'
import { installShortcutSorter } from '../core/page/shortcut-sorter.ts'
import { dropPendingView, followFocus, followGrowingPage, rememberVisiblePosition } from '../core/page/view-position.ts'
import { scheduleStudyWordFit, updateKeyboardLayout } from '../core/page/viewport.ts'
import { openRoom } from '../core/rooms.ts'
import { allowSpeech } from '../core/sound/voice.ts'
import { state } from '../core/state.ts'
import { storeBeforeHiding } from '../core/store/save.ts'
import { cancelStudyDayBoundaryRefresh, refreshStudyDayOnForeground } from '../learning/study-day.ts'
import { recordStudyTime, shouldRunStudyTimer, syncStudyTimer } from '../study/plan/timer.ts'
import { flushCloudSync } from '../sync/flush.ts'
import { handleChange, handleClick, handleInput, handleSubmit } from './commands.ts'
import { handleDocumentKeydown } from './keys.ts'
import { refreshOfflineDictionary } from './offline-dictionary.ts'
import { refreshCloudProfileIfNeeded } from './profile-refresh.ts'

/** The focus moves in steps; the keyboard has followed after this time. */
const KEYBOARD_MS = 120

/** Every listener of the whole page; they stay as long as it. */
export function installListeners() {
  followPresses()
  document.addEventListener('click', handleClick)
  document.addEventListener('input', handleInput)
  document.addEventListener('change', handleChange)
  document.addEventListener('submit', handleSubmit)
  document.addEventListener('keydown', handleDocumentKeydown)
  // The mouse's back button. Browsers go back themselves when it is let go, unless that is prevented; a later event is too late.
  document.addEventListener('mouseup', event => {
    if (event.button === 3 && handleNavigationBack('mouse')) event.preventDefault()
  })

  document.addEventListener('click', allowSpeech, { capture: true, once: true })

  document.addEventListener('pointerdown', notePress)

  installShortcutSorter()

  document.addEventListener('focusin', updateKeyboardLayout)
  document.addEventListener('focusout', () => setTimeout(updateKeyboardLayout, KEYBOARD_MS))
  window.visualViewport?.addEventListener('resize', updateKeyboardLayout)
  window.visualViewport?.addEventListener('scroll', updateKeyboardLayout)
  window.addEventListener('resize', () => {
    updateKeyboardLayout()
    if (state.route === 'study') scheduleStudyWordFit()
    syncDesktopToolbar()
  })

  for (const type of ['pointerdown', 'keydown', 'scroll'])
    document.addEventListener(type, noteInteraction, { capture: true, passive: true })
  for (const type of ['pointerdown', 'touchstart', 'wheel']) document.addEventListener(type, dropPendingView, { passive: true })
  followGrowingPage()
  followFocus()

  followInstallOffers()
  window.addEventListener('storage', followOtherTabs)
  window.addEventListener('storage', followDeletion)
  // Safari brings a page that was left back as it was, with its account: it has heard nothing meanwhile.
  window.addEventListener('pageshow', ({ persisted }) => {
    if (persisted && cloud.remembered) followOtherTabs({ key: null })
  })
  window.addEventListener('online', comeOnline)
  window.addEventListener('quillora:surface-action', followSurface)
  document.addEventListener('visibilitychange', () => (document.hidden ? hide() : show()))
  window.addEventListener('focus', lookForNews)
  window.addEventListener('pagehide', leave)
}

const account = () => state.cloudProfile ?? cloud.session?.access_token

/** The network is back: what waited for it goes on. */
function comeOnline() {
  if (account()) void refreshCloudProfileIfNeeded({ forceRequest: true })
  void refreshOfflineDictionary()
}

/** The phone's widget, its tile or a notification was tapped. */
function followSurface(event: Event) {
  const { detail } = event as CustomEvent
  openRoom('platform').then(
    room => room.followSurfaceAction(detail),
    () => toast('暂时无法打开学习入口'),
  )
}

function hide() {
  keepFirstFrame()
  rememberVisiblePosition()
  cancelStudyDayBoundaryRefresh()
  syncStudyTimer(false)
  storeBeforeHiding()
  sendPending()
}

/** The next question is asked with what was learned on other devices; no tap waits for that. Who only looks away for a moment hasn't learned there. */
function lookForNews() {
  if (state.cloudProfile) void refreshCloudProfileIfNeeded()
}

function show() {
  refreshStudyDayOnForeground()
  lookForNews()
  syncStudyTimer(shouldRunStudyTimer())
  sendPending()
}

function sendPending() {
  if (state.cloudProfile && hasPendingCloudChanges()) void flushCloudSync()
}

/** The page may end here. */
function leave() {
  recordStudyTime(true)
  rememberVisiblePosition()
}
