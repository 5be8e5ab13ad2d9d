/*
 * Lists past classes in a sheet, page by page. `showHistory` loads the first page at once and
 * another with each press; `offset` counts the rows already listed and is where the next request
 * starts. The sheet must hold `historyMarkup` beforehand, since the list, the note and the button
 * are looked up in it.
 */
import type { SessionIdentity } from '../cloud/session.ts'
import { getClasses, type PastClass } from '../cloud/teaching/classroom.ts'
import { html, type Markup } from '../core/markup.ts'
import { two } from '../core/page/display.ts'

// Past classes, twenty at a time

const PAGE = 20

const dateOf = (time: Date) => [time.getFullYear(), two(time.getMonth() + 1), two(time.getDate())].join('/')
const timeOf = (time: Date) => `${two(time.getHours())}:${two(time.getMinutes())}`

/** From when to when: `2026/03/07 20:00-20:42`. */
export function periodOf({
  joinedAt,
  startedAt,
  endedAt,
  active,
}: Pick<PastClass, 'joinedAt' | 'startedAt' | 'endedAt' | 'active'>): string {
  const start = new Date(joinedAt ?? startedAt)
  // Without an end this becomes an invalid date, whose number is NaN, and only the beginning is
  // given.
  const end = new Date(endedAt ?? '')
  const begun = `${dateOf(start)} ${timeOf(start)}`
  if (active || Number.isNaN(Number(end))) return begun
  // The end has its own date only when the day has changed: `2026/03/07 23:50-2026/03/08 00:10`.
  return `${begun}-${dateOf(end) === dateOf(start) ? '' : `${dateOf(end)} `}${timeOf(end)}`
}

function attendance({ attendeeNames: names, attended }: PastClass): string {
  // Names can be missing though somebody came: then 0 attended still means nobody, while 3
  // attended leads to the text that the list is unavailable.
  if (names ? names.length === 0 : attended === 0) return '无人到课'
  return names ? `${names.join('、')}到课` : '到课名单暂不可用'
}

function rowMarkup(past: PastClass, teaching: boolean): Markup {
  const kind = past.size > 1 ? '小班课' : '一对一'
  const title = teaching ? `${kind} · ${attendance(past)}` : `${past.teacherName} · ${kind}`
  const state = past.active ? html`<span class="state busy">上课中</span>` : html`<span class="state">已结束</span>`
  return html`<div class="row"><span class="label">${title}<small>${periodOf(past)}</small></span>${state}</div>`
}

export const historyMarkup = html`<div class="list" data-classes></div>
  <p class="note" data-none hidden>暂无上课记录</p>
  <button class="button text compact" type="button" data-more-classes>加载更多</button>`

/** Fills the sheet, and goes on with every press. */
export function showHistory(sheet: HTMLElement, identity: SessionIdentity, teaching: boolean, isLive: () => boolean) {
  const list = sheet.querySelector('[data-classes]')!
  const more = sheet.querySelector<HTMLButtonElement>('[data-more-classes]')!
  let offset = 0
  async function load() {
    // A second press during a load would ask from the same offset and list the same classes twice.
    more.disabled = true
    more.textContent = '正在读取…'
    try {
      const rows = await getClasses(identity, offset)
      if (!isLive()) return
      list.insertAdjacentHTML('beforeend', rows.map(past => rowMarkup(past, teaching)).join(''))
      offset += rows.length
      sheet.querySelector<HTMLElement>('[data-none]')!.hidden = offset > 0
      // With exactly 40 classes the second page is still full, so the button stays until a third
      // load brings no rows.
      more.hidden = rows.length < PAGE
      more.textContent = '加载更多'
    } catch {
      more.textContent = '读取失败，重试'
    }
    more.disabled = false
  }
  more.addEventListener('click', load)
  return load()
}
