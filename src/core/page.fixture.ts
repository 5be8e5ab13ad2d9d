import '../styles/index.css'
import page from '../../index.html?raw'
import { features, type Page } from './features.ts'
import { drawPage, html } from './markup.ts'
import { render } from './page/render.ts'
import { type Route, routes } from './routes.ts'
import { defaultState, replaceState, state } from './state.ts'

/** The page's own body, with a guest on the home page and a title for each route. `pages` replaces some of them. */
export function openTestPage(pages: Partial<Record<Route, Partial<Page>>> = {}) {
  document.body.innerHTML = new DOMParser().parseFromString(page, 'text/html').body.innerHTML
  replaceState({ ...defaultState(), accessMode: 'guest' })
  const titled = (route: string): Page => ({ draw: () => drawPage(html`<h1>${route}</h1>`) })
  features.pages = Object.fromEntries(
    Object.keys(routes).map(route => [route, { ...titled(route), ...pages[route as Route] }]),
  ) as unknown as Record<Route, Page>
  // Nothing is sent.
  features.sendAndLook = async () => {}
  features.studyTimer = { syncStudyTimer() {}, shouldRunStudyTimer: () => false, recordStudyTime() {}, studyingSince: () => 0 }
  render()
  return state
}
