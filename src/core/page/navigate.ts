/*
 * Moves the reader between pages and keeps the way back. navigateTo settles which page may open,
 * leaves the old one, records the step, then saves and renders; handleNavigationBack undoes one
 * step and reuses navigateTo for the return. The way lives in state.ui: routeStack and
 * routeContexts run in parallel, index by index, and routeParents is the fallback when the stack
 * has no usable step. The study screen stays off the stack and returns through its own origin
 * route.
 */
import { change } from '../../engine/change.ts'
import { studyRun } from '../borrowed.ts'
import type { Command } from '../commands.ts'
import { features } from '../features.ts'
import { isAndroidClient } from '../host.ts'
import { cancelBackgroundPrefetch } from '../prefetch.ts'
import { openedRoom } from '../rooms.ts'
import { isGuestMode, isRoute, type Route, roleCanOpenRoute, row } from '../routes.ts'
import { type RouteContext, state } from '../state.ts'
import { saveState } from '../store/save.ts'
import { type BackSource, dismissTopLayer } from './dialogs.ts'
import { toast } from './display.ts'
import { showGuestLoginPrompt } from './gate.ts'
import { deferBack, noteMove } from './history.ts'
import { leaveRoute, render } from './render.ts'
import { returnToPlace } from './view-position.ts'

const MAX_STACK = 40

export interface NavigateOptions {
  /** False for a return: the page that is left is no step back from the one that opens. */
  recordParent?: boolean
}

/** Opens a page because the reader asked for it. */
export function navigateTo(wanted: string, { recordParent = true }: NavigateOptions = {}) {
  let target: Route = isRoute(wanted) ? wanted : 'home'
  if (row(target).android && !isAndroidClient()) {
    toast('该功能仅支持 Android 客户端')
    if (state.route === 'me') return
    target = 'me'
  }
  // Refusals that keep the reader in place must come before leaveRoute, which already gives up the
  // old page.
  if (isGuestMode() && !row(target).guest) return showGuestLoginPrompt()
  // Without a profile the role is not checked here. Unlike the guest's refusal, this one goes on
  // and opens home.
  if (state.cloudProfile && !roleCanOpenRoute(target)) {
    toast('当前账号不显示该教学管理入口')
    target = 'home'
  }
  cancelBackgroundPrefetch()
  leaveRoute(target)
  // Has to run before state.route and studentId change, since it stores both as the page to return
  // to. A repeat of the current page is no step.
  if (recordParent && !row(target).main && target !== 'study' && target !== state.route) rememberParent(target)
  state.route = target
  if (row(target).main) forgetWay()
  // Applies to returns too: a restored studentId survives only if the row keeps it.
  if (!row(target).keepsStudent) state.ui.studentId = null
  // Noted before render, so that the kind of move is known when the history guard is next armed.
  noteMove(recordParent ? 'push' : 'collapse')
  if (!recordParent) returnToPlace()
  saveState()
  render()
}

/** A main page has no way back but home. */
export function forgetWay() {
  change(state.ui, { routeStack: [], routeContexts: [], routeParents: {} })
}

function rememberParent(target: Route) {
  const { route, ui } = state
  const { studentId, personalWordbookId, commonAppendixId } = ui
  // Step and context are paired so that filtering and cutting drop both together; a context that
  // names another route becomes null.
  const way = ui.routeStack.map((step, i) => ({ step, context: ui.routeContexts[i]?.route === step ? ui.routeContexts[i] : null }))
  way.push({ step: route, context: { route, studentId, personalWordbookId, commonAppendixId } })
  // With 40 steps stored, the new one makes 41 and the oldest falls off.
  const kept = way.filter(({ step }) => isRoute(step)).slice(-MAX_STACK)
  ui.routeStack = kept.map(({ step }) => step)
  ui.routeContexts = kept.map(({ context }) => context)
  ui.routeParents[target] = route
}

/** One step back, from wherever it was asked for. False when there is none, so that the host may leave the application. */
export function handleNavigationBack(source: BackSource): boolean {
  // The order is the rule: an open layer closes first, then the classroom room, then the page's
  // own back hook may use the step.
  if (dismissTopLayer(source) || openedRoom('classroom')?.handleBack()) return true
  const { route, ui } = state
  if (features.pages[route]?.back?.()) return true
  // A browser step has already happened and cannot wait. For the others, a deferred step counts as
  // handled; history.ts makes it later.
  if (source !== 'browser' && deferBack()) return true
  if (route === 'study') {
    // The study room is still on its way; what borrowed its screen knows where it began.
    const run = studyRun()
    if (run) run.exit()
    else exitStudyImmediately()
    return true
  }
  if (route === 'home') return false
  if (row(route).main) {
    navigateTo('home')
    return true
  }
  const { parent: stacked, context } = popWay()
  if (context) {
    const { studentId, personalWordbookId, commonAppendixId } = context
    // Restored before navigateTo, which saves and renders with these values.
    change(ui, { studentId, personalWordbookId, commonAppendixId })
  }
  // Deleted even when the stack decides, so an old parent cannot steer a later return.
  const recorded = ui.routeParents[route]
  delete ui.routeParents[route]
  // Recording the page being left would make the next step back lead to it again.
  navigateTo(stacked ?? recorded ?? row(route).parent ?? 'home', { recordParent: false })
  return true
}

function popWay(): { parent?: Route; context?: RouteContext } {
  const { routeStack, routeContexts } = state.ui
  while (routeStack.length > 0) {
    const context = routeContexts[routeStack.length - 1]
    const parent = routeStack.pop()
    routeContexts.length = routeStack.length
    // Unknown routes and the current page are discarded for good: on quick, a stack of home, quick
    // yields home.
    if (isRoute(parent) && parent !== state.route) return { parent, context: context?.route === parent ? context : undefined }
  }
  return {}
}

/** Leaves the study screen for the page from which studying began. */
export function exitStudyImmediately() {
  // An origin of study would lead back into the screen being left. The stack is untouched, so a
  // reader who went from home to review-backlog and then studied gets review-backlog now and home
  // next.
  const { originRoute } = state.study
  const target = isRoute(originRoute) && originRoute !== 'study' ? originRoute : 'home'
  leaveRoute(target)
  state.study.previewOnly = false
  state.route = target
  noteMove('collapse')
  returnToPlace()
  saveState()
  render()
}

export const routeCommands: Command[] = [
  {
    on: '[data-route]',
    run({ dataset }) {
      if (dataset.studentId) state.ui.studentId = dataset.studentId
      navigateTo(dataset.route ?? '')
    },
  },
]
export const backCommands: Command[] = [
  { on: '[data-action="navigate-back"], [data-action="exit-study"]', run: () => handleNavigationBack('ui') },
]
