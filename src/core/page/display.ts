import { cloud } from '../../cloud/cloud.ts'
import { android, hostTakes } from '../host.ts'
import { html, type Markup } from '../markup.ts'
import { icon } from './icons.ts'

// Notices

const TOAST_MS = 1800
let hideToast: ReturnType<typeof setTimeout> | undefined

/** A short notice; a new one takes the place of the last. */
export function toast(message: string) {
  const host = android()
  if (host?.toast && hostTakes('Notice', () => host.toast!(message))) return
  const notice = document.getElementById('toast') as HTMLElement
  notice.textContent = message
  clearTimeout(hideToast)
  hideToast = setTimeout(() => {
    notice.textContent = ''
  }, TOAST_MS)
}

/** Tells a screen reader what others see happen. Say '' before the same can be said again. */
export function announce(message: string) {
  const region = document.getElementById('announcement') as HTMLElement
  if (region.textContent !== message) region.textContent = message
}
// What stands in a page's place

export const loadingMarkup = (text: string): Markup =>
  html`<p class="muted" role="status">${text}</p>
    <div class="placeholder" aria-hidden="true"><i class="skeleton"></i><i class="skeleton"></i><i class="skeleton"></i></div>`

/** Something could not be read; `retry` is a button. */
export const failureMarkup = (title: string, reason: string, retry: Markup): Markup =>
  html`<div class="empty" role="alert">${icon('books')}<b>${title}</b>${reason && reason !== title && html`<p>${reason}</p>`}${retry}</div>`

/** The head of a page that has nothing but its title there. */
export const titleMarkup = (title: string): Markup => html`<header class="page-head"><h1 class="page-title">${title}</h1></header>`

/** Rows under a title of their own. */
export const listSection = (title: string, rows: Markup): Markup =>
  html`<section><div class="section-head"><h2>${title}</h2></div><div class="list">${rows}</div></section>`

// People and times

interface Person {
  display_name?: string | null
  email?: string | null
  avatar_url?: string | null
}

/** A picture that was uploaded. Any other address that stands in a profile isn't asked for: it would tell a stranger who looks at it. */
const UPLOADED = /\/storage\/v1\/object\/public\/avatars\/[\w-]+\/avatar\.jpg(?:\?v=\d+)?$/

/** A person's picture, or the first sign of the name, which also stands in its place while it is loading or can't be had. */
export function avatarMarkup(profile: Person | null | undefined, className = 'avatar'): Markup {
  const name = profile?.display_name || profile?.email || '词屿用户'
  const sign = [...name][0].toUpperCase()
  const [picture] = UPLOADED.exec(profile?.avatar_url ?? '') ?? []
  return picture
    ? html`<span class="${className} has-photo" role="img" aria-label="${name}">${sign}<img src="${cloud.url + picture}" alt=""></span>`
    : html`<span class="${className}" aria-hidden="true">${sign}</span>`
}

/** As hours, minutes, months and days are written. */
export const two = (value: number) => String(value).padStart(2, '0')

/** `3/7 09:05` */
export function formatTime(value: number | string | null | undefined) {
  const date = new Date(value || Number.NaN)
  return date.getTime() ? `${date.getMonth() + 1}/${date.getDate()} ${two(date.getHours())}:${two(date.getMinutes())}` : '-'
}

/** `2026/03/07` */
export function dateLabel(value: string | null | undefined) {
  const date = new Date(value || Number.NaN)
  return date.getTime() ? `${date.getFullYear()}/${two(date.getMonth() + 1)}/${two(date.getDate())}` : '-'
}

/** The star of a favourite. `command`: the attributes by which it is found. */
export const favouriteStar = (favorite: boolean, command: Markup, label = '收藏') =>
  html`<button class="icon-button" type="button" ${command} aria-label="${favorite ? '取消收藏' : label}" aria-pressed="${String(favorite)}">${icon('star')}</button>`
