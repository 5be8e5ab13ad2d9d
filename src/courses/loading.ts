import { drawPage, html, type Markup } from '../core/markup.ts'
import { loadingMarkup, titleMarkup } from '../core/page/display.ts'
import { render } from '../core/page/render.ts'
import { icon } from '../core/page/room-icons.ts'
import { state } from '../core/state.ts'
import type { SharedData } from '../core/static-data.ts'

interface Texts {
  /** The page's heading until then. */
  title: string
  loading: string
  failed: string
  /** The command that reads it anew. */
  retry: string
}

/** The data of a page. Without them it shows that they are coming, or why they aren't, and is drawn again when they are there. */
export function dataOr<T>(data: SharedData<T>, { title, loading, failed, retry }: Texts): T | null {
  if (data.value) return data.value
  const { error } = data
  const head = titleMarkup(title)
  if (error) drawPage(html`<div class="course">${head}${failureMarkup(failed, error, retry)}</div>`)
  else {
    drawPage(html`<div class="course stack">${head}${loadingMarkup(loading)}</div>`)
    const draw = redraw()
    data.load().then(draw, draw)
  }
  return null
}

/** Returns what draws the page again, if the reader is still there. What was read belongs to no account. */
export function redraw() {
  const { route } = state
  return () => {
    if (state.route === route) render()
  }
}

const failureMarkup = (title: string, reason: string, retry: string): Markup =>
  html`<div class="empty" role="alert">${icon('alert')}<b>${title}</b><p>${reason}</p>
    <button class="button secondary compact" type="button" data-action="${retry}">重新读取</button></div>`

/** Reads it past every copy; the page waits meanwhile. */
export function retry(data: SharedData<unknown>) {
  data.load(true).catch(() => {})
  render()
}
