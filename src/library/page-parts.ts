/*
 * Gives pages the markup for a book in study that is not available and for the state of its cached
 * copy, together with the commands behind the buttons in it. The markup is built from
 * libraryStatus, libraryError and cacheStatusText at the time of the draw, so a change shows only
 * after another draw.
 */
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { html, type Markup } from '../core/markup.ts'
import { failureMarkup, loadingMarkup, toast } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { render } from '../core/page/render.ts'
import { pinPage } from '../core/pin.ts'
import { libraryError, libraryStatus, setLibraryStatus } from '../learning/current-book.ts'
import { loadLibrary, updateLibrary } from './book.ts'
import { cacheStatusText } from './install.ts'

/** What a page shows while the book in study is being read, or when that failed. */
export function libraryUnavailableMarkup(): Markup {
  // Every status but an error gives the loading line, even ready, so call this only while the book
  // can't be shown.
  if (libraryStatus !== 'error') return loadingMarkup('正在读取词书数据...')
  const retry = html`<button class="button secondary" type="button" data-action="retry-library">重试</button>`
  return failureMarkup('词书加载失败', libraryError, retry)
}

/** Whether the shown book is up to date, after its name where the page doesn't tell it. */
export function vocabularyCacheStatusMarkup({ showRefresh = false, name = '' } = {}): Markup {
  const text = cacheStatusText()
  // With a name the paragraph appears even without a status text, and showRefresh has no effect.
  // Without either, nothing is drawn, not even the refresh button.
  if (name) return html`<p>${name}${text && html` · <span class="cache" role="status">${text}</span>`}</p>`
  if (!text) return html``
  return html`<p class="cache" role="status">${text}</p>${
    showRefresh &&
    html`<button class="icon-button" type="button" data-action="refresh-vocabulary-cache" aria-label="更新缓存">${icon('refresh', 'small')}</button>`
  }`
}

async function retry() {
  const current = pinPage()
  // The status must change before the draw, or the failure would be shown again while the new read
  // is running.
  setLibraryStatus('loading')
  render()
  try {
    await loadLibrary(true, { refresh: true })
  } catch (error) {
    // The check was taken before the wait, so a failure is told only while it still holds.
    if (current()) toast(`词书加载失败：${failureText(error, '请稍后重试')}`)
  }
}

async function refresh() {
  // Unlike retry, this sets no loading status itself, so asking for an update doesn't replace the
  // page with the loading line.
  const current = pinPage()
  toast('正在检查词库更新')
  try {
    await updateLibrary()
  } catch (error) {
    if (current()) toast(`更新失败：${failureText(error, '请稍后重试')}`)
  }
}

export const libraryCommands: Command[] = [
  { on: '[data-action="retry-library"]', run: retry },
  { on: '[data-action="refresh-vocabulary-cache"]', run: refresh },
]
