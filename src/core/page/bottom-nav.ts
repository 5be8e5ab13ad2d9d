/*
 * Draws the bar of tabs at the bottom and marks the one to which the current route belongs.
 * `renderNav` leaves out the tabs whose route the role may not open, patches the buttons into
 * `#bottomNav` and then calls `highlightTab`, which works on the buttons in the document and so
 * needs them drawn.
 */
import { html } from '../markup.ts'
import { patch } from '../patch.ts'
import { normalizedProfileRole, type Role, type Route, roleCanOpenRoute, tabOf } from '../routes.ts'
import { state } from '../state.ts'
import { type IconName, icon } from './icons.ts'

const TABS: { route: Route; icon: IconName; label: string }[] = [
  { route: 'home', icon: 'home', label: '首页' },
  { route: 'books', icon: 'books', label: '词书' },
  { route: 'word-coaching', icon: 'people', label: '带背' },
  { route: 'stats', icon: 'stats', label: '数据' },
  { route: 'people', icon: 'tasks', label: '管理' },
  { route: 'me', icon: 'account', label: '我的' },
]
/** What those call it who don't manage everything there. */
const PEOPLE: Partial<Record<Role, string>> = { student: '任务', teacher: '教学' }

export function renderNav() {
  const nav = document.getElementById('bottomNav') as HTMLElement
  // Undefined for a role without a name of its own, and the tab then keeps its label: a student
  // reads 任务, a teacher 教学, others 管理.
  const own = PEOPLE[normalizedProfileRole()]
  const tabs = TABS.filter(({ route }) => roleCanOpenRoute(route)).map(tab =>
    tab.route === 'people' && own ? { ...tab, label: own } : tab,
  )
  patch(
    nav,
    html`${tabs.map(tab => html`<button class="nav-btn" type="button" data-route="${tab.route}">${icon(tab.icon)}${tab.label}</button>`)}`,
  )
  highlightTab(tabOf(state.route))
}

export function highlightTab(route: string) {
  for (const tab of document.querySelectorAll<HTMLElement>('#bottomNav .nav-btn')) {
    const active = tab.dataset.route === route
    tab.classList.toggle('active', active)
    // The attribute is taken off the other tabs, so that no earlier tab is still announced as the
    // current page.
    if (active) tab.setAttribute('aria-current', 'page')
    else tab.removeAttribute('aria-current')
  }
}
