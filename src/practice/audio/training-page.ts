/*
 * Draws what surrounds a word on the training pages, from the toolbars and the notice for a scope
 * without words to the choices of the settings sheets, and supplies the commands behind the star.
 * The markup carries data attributes instead of handlers, and a command finds its button by
 * selector. The star is read anew at each drawing, so its command has to call render before a tap
 * can be seen.
 */
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { html, type Markup } from '../../core/markup.ts'
import { favouriteStar, toast } from '../../core/page/display.ts'
import { render } from '../../core/page/render.ts'
import { icon, type RoomIconName } from '../../core/page/room-icons.ts'
import { pinPage } from '../../core/pin.ts'
import { openedRoom } from '../../core/rooms.ts'
import type { StudyItem } from '../../engine/types.ts'
import { isFavorite, pendingStudyFavorite, toggleFavorite } from '../../private_library/star.ts'
import { SCOPES, type TrainingScope } from './training.ts'

/** What the pages of listening and spelling share. */

interface Toolbar {
  title: string
  /**
   * Counts from zero, and the toolbar adds one: 0 of 5 reads 1/5.
   */
  at: number
  of: number
  item: StudyItem
  source: string
  /** Before and behind the star. */
  before?: Markup
  /**
   * Shown only where given, like `bar`. The button for choosing a word book comes after it, and
   * only while the word is a favourite.
   */
  after?: Markup
  bar?: Markup
}

const back = html`<button class="icon-button" type="button" data-action="navigate-back" aria-label="返回">${icon('back')}</button>`

/**
 * A choice still under way wins over the stored one. `??` matters here: a pending false must empty
 * the star even while isFavorite still says true, which `||` would not do.
 */
export function toolbarMarkup({ title, at, of, item, source, before, after, bar }: Toolbar): Markup {
  // A tap shows at once.
  const favorite = pendingStudyFavorite(item) ?? isFavorite(item)
  return html`<header class="study-toolbar preview">
    ${back}
    <div class="count"><b>${at + 1}/${of}</b><h1>${title}</h1></div>
    ${before}
    ${favouriteStar(favorite, html`data-audio-action="favorite"`, '收藏到默认单词本')}
    ${after}
    ${favorite && html`<button class="icon-button comes" type="button" data-room="private_library" data-audio-action="favorite-more" aria-label="收藏到指定单词本">${icon('plus')}</button>`}
    <p class="source">${source}</p>
    ${bar}
  </header>`
}

export const plainToolbarMarkup = (title: string, tools?: Markup) =>
  html`<header class="study-toolbar preview">${back}<div class="count"><h1>${title}</h1></div>${tools}</header>`

/** A scope without words: another one may have some. `what`: what goes on then. */
export const emptyScopeMarkup = (title: string, name: RoomIconName, scope: TrainingScope, what: '播放' | '练习') =>
  html`${plainToolbarMarkup(title, html`<button class="icon-button" type="button" data-audio-action="settings" aria-label="${what}与范围设置">${icon('more')}</button>`)}
    <div class="empty" role="status">${icon(name)}<b>${SCOPES[scope]}暂无词条</b><p>可切换到其他训练范围继续${what}。</p>
      <button class="button secondary compact" type="button" data-audio-action="settings">切换范围</button></div>`

// Sheets

const check = (chosen: boolean, size?: 'small') => chosen && icon('check', size)

/**
 * One comparison sets both `aria-checked` and the tick, so what is seen and what is read out
 * agree. String() writes out "false" as well, which a radio button needs.
 */
export const scopesMarkup = (current: TrainingScope) =>
  html`<h3>训练范围</h3><div class="segmented wide pairs" role="radiogroup" aria-label="训练范围">${Object.entries(SCOPES).map(
    ([scope, label]) =>
      html`<button type="button" role="radio" data-audio-scope="${scope}" aria-checked="${String(scope === current)}">${label}${check(scope === current, 'small')}</button>`,
  )}</div>`

/** Choices below each other; `attribute` carries the value. */
export const choicesMarkup = (
  attribute: string,
  choices: readonly (readonly [value: string, label: string, note?: string])[],
  current: string | null,
) =>
  html`<div class="choices">${choices.map(
    ([value, label, note]) =>
      html`<button type="button" ${attribute}="${value}" aria-pressed="${String(value === current)}"><span>${label}${note && html`<small>${note}</small>`}</span>${check(value === current)}</button>`,
  )}</div>`

// The star

/** `quiet` ends what is heard. */
export function favoriteCommands(page: string, currentItem: () => StudyItem | undefined, quiet: () => void): Command[] {
  // Draws twice: once while the change is under way, so that the star answers the tap, and once
  // when it is settled, as a failed change has to be taken back on the screen too.
  const toggle = async () => {
    const item = currentItem()
    if (!item) return
    // Pinned before the wait, since afterwards it could only tell about the page that is open by
    // then.
    const current = pinPage()
    const change = toggleFavorite(item)
    render()
    let message: string
    try {
      // The promise gives the new state: true when the word is now a favourite, false when it was
      // taken out.
      message = (await change) ? '已加入默认收藏单词本' : '已取消收藏'
    } catch (error) {
      message = `收藏失败：${failureText(error, '请重试')}`
    }
    // The learner may have left during the wait. Then neither the message nor the drawing belongs
    // to what is open now.
    if (!current()) return
    toast(message)
    render()
  }
  // The word is read before the sound ends, so the sheet is about the one that was current at the
  // tap. Without a word the sound still ends, but nothing opens.
  const chooseBook = () => {
    const item = currentItem()
    quiet()
    return item && openedRoom('private_library')?.showAddToOtherPersonalWordbook(item)
  }
  // `page` is a selector that goes before both, so a star with the same attributes on another page
  // doesn't set off these commands.
  return [
    { on: `${page} [data-audio-action="favorite"]`, run: toggle },
    { on: `${page} [data-audio-action="favorite-more"]`, run: chooseBook },
  ]
}
