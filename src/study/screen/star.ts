/*
 * Draws the favourite star of the current study item and handles a tap on it. The tap runs toggle,
 * which starts the change, paints the pending state, waits for the outcome, then paints again and
 * tells it in a toast. Changes to the favourites in the library repaint the star as well.
 */
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { content, html, type Markup } from '../../core/markup.ts'
import { favouriteStar, toast } from '../../core/page/display.ts'
import { icon } from '../../core/page/icons.ts'
import { renew } from '../../core/patch.ts'
import { pinAccount } from '../../core/pin.ts'
import { openedRoom } from '../../core/rooms.ts'
import { state } from '../../core/state.ts'
import type { StudyItem } from '../../engine/types.ts'
import { isFavorite, pendingStudyFavorite, toggleFavorite } from '../../private_library/star.ts'
import { onLibraryChange } from '../../private_library/store.ts'
import { studyContentForQueueItem } from '../content/content.ts'
import { currentStudyItem } from '../session.ts'

/** What the star is now, or is just becoming. */
function starOf(item: StudyItem): Markup {
  // Null means that no change is under way. False is a real value, the star going out, so ?? keeps
  // it where || would fall back to isFavorite.
  const becoming = pendingStudyFavorite(item)
  return favouriteStar(
    becoming ?? isFavorite(item),
    html`data-action="study-toggle-favorite" ${becoming !== null && html`aria-busy="true"`}`,
  )
}

/** The star, and beside it the way into a particular book, which only a favourite has. */
export function starMarkup(item: StudyItem): Markup {
  return html`${starOf(item)}
    <button class="icon-button" type="button" data-room="private_library" data-action="study-favorite-more" aria-label="收藏到指定单词本">${icon('plus')}</button>`
}

const currentItem = () => studyContentForQueueItem(currentStudyItem())

function paintStar() {
  const star = content().querySelector('[data-action="study-toggle-favorite"]')
  const item = state.route === 'study' && currentItem()
  if (star && item) renew(star, starOf(item))
}
onLibraryChange('favorite', paintStar)

/** The tap is seen at once, whatever the device does with it. */
async function toggle() {
  const item = currentItem()
  if (!item) return
  const current = pinAccount()
  const change = toggleFavorite(item)
  // Painted before the change is awaited, so a pending star carries aria-busy, and the command's
  // when test then turns further taps away.
  paintStar()
  let message: string
  try {
    message = (await change) ? '已加入默认收藏单词本' : '已从所有单词本移除'
  } catch (error) {
    message = `收藏失败：${failureText(error, '请重试')}`
  }
  // The account is pinned, not the page: after leaving the study page the toast still comes, while
  // paintStar checks the route for itself.
  if (!current()) return
  paintStar()
  toast(message)
}

const chooseBook = () => {
  const item = currentItem()
  return item && openedRoom('private_library')?.showAddToOtherPersonalWordbook(item)
}

export const starCommands: Command[] = [
  { on: '[data-action="study-toggle-favorite"]', when: star => !star.hasAttribute('aria-busy'), run: toggle },
  { on: '[data-action="study-favorite-more"]', run: chooseBook },
]
