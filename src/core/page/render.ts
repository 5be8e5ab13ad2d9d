import { endQuickLoan, endStudyPreviews } from '../borrowed.ts'
import type { Command } from '../commands.ts'
import { features } from '../features.ts'
import { drawPage, html } from '../markup.ts'
import { latest, leavePage } from '../pin.ts'
import { enterRoom } from '../rooms.ts'
import { isGuestMode, type Route, row } from '../routes.ts'
import { state } from '../state.ts'
import { renderNav } from './bottom-nav.ts'
import { syncDesktopToolbar } from './dialogs.ts'
import { failureMarkup, loadingMarkup } from './display.ts'
import { authLoading, renderAuthGate, renderLaunchScreen } from './gate.ts'
import { openView } from './view-position.ts'

/** Runs after every drawing: for what stands beside the page. */
export const afterDrawing: (() => void)[] = []
function drawn() {
  syncDesktopToolbar()
  for (const follow of afterDrawing) follow()
}

/** The page that is drawn; none at the gate. */
let shown: Route | null = null

/** Ends what runs on the drawn page, once, when another one follows. */
export function leaveRoute(next: Route | null) {
  if (!shown || shown === next) return
  const left = shown
  shown = null
  leavePage()
  if (left === 'study') endStudyPreviews()
  // Its words are looked at on the study screen.
  if (next !== 'quick' && next !== 'study') endQuickLoan()
  features.pages[left]?.leave?.()
}

function renderGate(draw: () => void) {
  leaveRoute(null)
  features.studyTimer.syncStudyTimer(false)
  showNav(false)
  draw()
  drawn()
  window.scrollTo(0, 0)
}

function showNav(visible: boolean) {
  const nav = document.getElementById('bottomNav') as HTMLElement
  nav.hidden = !visible
  if (visible) renderNav()
}

const newest = latest()

export const retryPage = html`<button class="button secondary" type="button" data-action="retry-page">重试</button>`

/** The page of a closed room: the reader sees that it is coming, and may go on elsewhere. */
async function drawWhenOpen(route: Route) {
  drawPage(html`<div class="late">${loadingMarkup('正在打开...')}</div>`)
  const last = newest()
  const { room } = row(route)
  if (room) await enterRoom(room).catch(error => console.warn('A room could not be opened', error))
  if (!last() || shown !== route) return
  if (features.pages[route]) return render()
  drawPage(failureMarkup('页面加载失败', '请检查网络后重试', retryPage))
}

/** Draws the current page from `state` alone. Of the same view only what differs changes, under whatever the reader is doing. */
export function render() {
  if (authLoading) return renderGate(renderLaunchScreen)
  if (!state.cloudProfile && !isGuestMode()) return renderGate(renderAuthGate)
  leaveRoute(state.route)
  shown = state.route
  features.studyTimer.syncStudyTimer(features.studyTimer.shouldRunStudyTimer())
  const page = features.pages[shown]
  page?.prepare?.()
  const settle = openView()
  if (page) page.draw()
  else void drawWhenOpen(shown)
  showNav(Boolean(row(state.route).main))
  document.getElementById('app')?.classList.toggle('wide', Boolean(row(state.route).wide))
  settle()
  drawn()
}

export const pageCommands: Command[] = [{ on: '[data-action="retry-page"]', run: render }]
