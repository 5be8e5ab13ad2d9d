/*
 * Draws the page with all books and favourites and the page of a single book, and carries out the
 * taps on their rows. What is shown comes from the device's records; the first drawing also starts
 * a read from the service, whose progress is kept in favoritesLoad. Each page has a frame with
 * named parts, and later drawings only patch those parts and refill the rows. The book page takes
 * its book from state.ui, so the id has to be set before going there. Taps reach the handlers
 * through the command list at the end, by the data-action of the button.
 */
import { type Command, isFirstTap } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { content, drawPage, html, type Markup } from '../core/markup.ts'
import { meaningMarkup } from '../core/meanings.ts'
import { favouriteStar, loadingMarkup, titleMarkup, toast } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { icon } from '../core/page/room-icons.ts'
import { markBusy } from '../core/page/startup.ts'
import { patch } from '../core/patch.ts'
import { pinAccount, pinPage } from '../core/pin.ts'
import { enterRoom, openedRoom } from '../core/rooms.ts'
import { isGuestMode } from '../core/routes.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import type { PersonalWordbook } from './books.ts'
import { favoriteSnapshot, favorites } from './favourite-lists.ts'
import { favoriteLibraryTabs } from './library-tabs.ts'
import { fillList } from './long-list.ts'
import { removeWordFromAllPersonalWordbooks, removeWordFromPersonalWordbook } from './memberships.ts'
import { prefetchFavoritePractice } from './practice-state.ts'
import type { Favorite } from './records.ts'
import { favoritesLoad, loadPrivateFavorites } from './star.ts'
import { keyOfTarget } from './target.ts'
import { favoriteOf, personalWordbookById } from './wordbook-view.ts'

/** The part of the page that bears a name. The frame around the parts is drawn once: thousands of rows stay where they are. */
function partsOf(page: string, frame: Markup) {
  // The frame stays as long as its data-page is in the content. A book's frame bears the book's
  // id, so going from one book to another draws a new one.
  if (!content().querySelector(`[data-page="${page}"]`)) drawPage(frame)
  return (name: string) => content().querySelector(`[data-part="${name}"]`) as HTMLElement
}

/**
 * Idle counts as loading because renderFavorites asks before it calls loadOnce; otherwise its
 * first drawing would show no sign of the read.
 */
const isLoading = () => favoritesLoad.status === 'idle' || favoritesLoad.status === 'loading'

/** Begins to read unless that was done; the page is drawn anew when it is. */
function loadOnce() {
  // After a failure the status is no longer idle, so the redraw doesn't start another read and go
  // round in circles; the retry button does that.
  if (favoritesLoad.status === 'idle' && !isGuestMode()) void loadPrivateFavorites()
}

/**
 * Gives false for every status but error, and then nothing is drawn. Being offline with a stored
 * list is not an error here: refresh tells that in a toast.
 */
const failedMarkup = (title: string, retry: string) =>
  favoritesLoad.status === 'error' &&
  html`<p class="notice error" role="alert">${icon('alert', 'small')}<span><b>${title}</b>${favoritesLoad.error}</span>
    <button class="button text compact" type="button" data-action="${retry}">重试</button></p>`

const emptyMarkup = (title: string, text = '') =>
  html`<div class="card"><div class="empty">${icon('star')}<b>${title}</b>${text && html`<p>${text}</p>`}</div></div>`

/**
 * The button has to come right after the .open one, since remove looks for it there to move the
 * focus. The key in data-favorite leads from the tapped element back to its favourite.
 */
const rowMarkup = (favorite: Favorite, action: string, button: Markup) =>
  html`<div class="row"><button class="open" type="button" data-room="dictionary" data-action="${action}" data-favorite="${keyOfTarget(favorite)}">
      <b lang="en">${favorite.display_text}</b>${favorite.meaning_zh && html`<span class="meaning">${meaningMarkup(favorite.meaning_zh)}</span>`}
    </button>${button}</div>`

// All books, all favourites

const favoritesFrame = html`<div class="stack favorites" data-page="favorites">
  <header class="page-head"><h1 class="page-title">我的单词本</h1>
    <button class="button secondary compact" type="button" data-action="create-personal-wordbook">${icon('plus', 'small')}新建</button></header>
  ${favoriteLibraryTabs('words')}
  <section data-part="books"></section>
  <section>
    <header class="section-head"><h2>全部收藏</h2>
      <button class="button text compact" type="button" data-action="refresh-pack-favorites">刷新</button></header>
    <div data-part="state"></div>
    <div class="list words" data-part="rows"></div>
  </section>
</div>`

/** The other tab belongs to a higher room. */
function renderFavoriteArticles() {
  const articles = openedRoom('articles')
  if (articles) return articles.renderLibrary(false)
  drawPage(html`<div class="stack">${titleMarkup('我的单词本')}
    ${favoriteLibraryTabs('articles')}<div class="late">${loadingMarkup('正在打开...')}</div></div>`)
  // Whoever has left the page before the room arrives gets neither a redraw nor a message.
  // Otherwise render comes back to this function, which then finds the room opened and hands over
  // to it.
  const current = pinPage()
  enterRoom('articles').then(
    () => current() && render(),
    () => current() && toast('加载失败，请检查网络后重试'),
  )
}

export function renderFavorites() {
  if (state.ui.favoriteLibraryTab === 'articles') return renderFavoriteArticles()
  const { books, favorites: all, complete } = favoriteSnapshot()
  // Until everything has been read once, an empty list proves nothing, so the messages about
  // emptiness wait. For a guest nothing is read, and empty means empty.
  const unread = !complete && !isGuestMode()
  const part = partsOf('favorites', favoritesFrame)
  patch(
    part('books'),
    html`${failedMarkup('单词本读取失败', 'retry-personal-wordbooks')}
      ${books.length > 0 ? html`<div class="list shelf">${books.map(bookMarkup)}</div>` : !unread && emptyMarkup('还没有单词本')}`,
  )
  // When the first read has failed, this part stays blank: the notice above the books already
  // gives the reason and the retry button.
  patch(
    part('state'),
    html`${all.length === 0 && (unread ? isLoading() && html`<div class="late">${loadingMarkup('正在读取收藏…')}</div>` : emptyMarkup('暂无收藏'))}`,
  )
  fillList(part('rows'), all, starredMarkup)
  loadOnce()
}

/**
 * Null is a count not known yet and gives a dash; 0 is a real count and is shown as 0.
 */
const sizeOf = (count: number | null) => `${count ?? '—'} 个单词`

const bookMarkup = ({ id, name, is_system, is_default, word_count }: PersonalWordbook) =>
  html`<div class="row">
    <button class="book" type="button" data-action="open-personal-wordbook" data-wordbook-id="${id}">
      <i class="cover">${is_system ? '系' : '词'}</i><b>${name}</b><small>${sizeOf(word_count)}${is_default && ' · 默认收藏'}</small>${icon('next')}
    </button>
    <button class="icon-button" type="button" data-action="personal-wordbook-actions" data-wordbook-id="${id}" aria-label="管理${name}">${icon('more')}</button>
  </div>`

const starredMarkup = (favorite: Favorite) =>
  rowMarkup(
    favorite,
    'open-pack-favorite',
    favouriteStar(true, html`data-action="remove-pack-favorite" data-favorite="${keyOfTarget(favorite)}"`),
  )

// One book

const bookFrame = (id: string) => html`<div class="stack" data-page="${id}">
  <header class="page-head" data-part="head"></header>
  <div class="book-actions" data-part="actions"></div>
  <div data-part="state"></div>
  <div class="list words" data-part="rows"></div>
</div>`

export function renderPersonalWordbookDetail() {
  const { personalWordbookId: id } = state.ui
  const book = personalWordbookById(id)
  // Comes before the check for the book, so that an id whose book isn't on the device yet still
  // starts the read that may bring it.
  loadOnce()
  if (!book) {
    // This drawing has no data-page, so once the book turns up, partsOf sees that its frame is
    // missing and draws it.
    drawPage(html`<h1 class="page-title">单词本</h1>${failedMarkup('单词本读取失败', 'retry-personal-wordbooks')}`)
    // Another device has deleted it.
    if (!isLoading() && favoritesLoad.status !== 'error') queueMicrotask(leaveMissingBook)
    return
  }
  const items = favorites(book.id)
  // The count is null until all favourites have been read once; only after that may the page call
  // the book empty.
  const unread = book.word_count === null
  const part = partsOf(book.id, bookFrame(book.id))
  // Rows that are already here are counted even before the full read: 3 items give 3. With none,
  // it is a dash while unread and 0 afterwards.
  patch(part('head'), html`<h1 class="page-title">${book.name}</h1><p>${sizeOf(items.length || (unread ? null : 0))}</p>`)
  const empty = items.length === 0 && html`disabled`
  patch(
    part('actions'),
    html`<button class="button primary" type="button" data-room="practice" data-action="practice-personal-wordbook"
        data-wordbook-id="${book.id}" ${empty}>练习</button>
      <button class="button secondary" type="button" data-action="export-personal-wordbook" data-wordbook-id="${book.id}" ${empty}>导出</button>
      <button class="icon-button" type="button" data-action="personal-wordbook-actions" data-wordbook-id="${book.id}" aria-label="管理单词本">${icon('more')}</button>`,
  )
  // The notice can stand above rows from the device. The hint about an empty book needs both no
  // rows and a finished read.
  patch(
    part('state'),
    html`${failedMarkup('内容读取失败', 'retry-personal-wordbook-items')}${
      items.length === 0 && !unread && emptyMarkup('这个单词本还是空的', '学习时点击星标，会直接加入默认收藏单词本。')
    }`,
  )
  fillList(part('rows'), items, item => heldMarkup(item, book))
}

const heldMarkup = (favorite: Favorite, book: PersonalWordbook) =>
  rowMarkup(
    favorite,
    'open-personal-word',
    html`<button class="button text compact" type="button" data-action="remove-personal-word" data-favorite="${keyOfTarget(favorite)}"
      data-wordbook-id="${book.id}" aria-label="从${book.name}移除${favorite.display_text}">移除</button>`,
  )

function leaveMissingBook() {
  // This runs as a microtask after the drawing, so route and book are looked at again: the reader
  // may have moved on, or the book may be there now.
  if (state.route === 'favorite-wordbook' && !personalWordbookById(state.ui.personalWordbookId)) leaveBook()
}

/** Back to the books from one that is gone. */
export function leaveBook() {
  state.ui.personalWordbookId = null
  navigateTo('favorites', { recordParent: false })
}

// What the reader does

function openBook({ dataset: { wordbookId = '' } }: HTMLElement) {
  // Set before navigateTo, because renderPersonalWordbookDetail reads the id from there and not
  // from the route.
  state.ui.personalWordbookId = wordbookId
  // So that it begins at once.
  if (favorites(wordbookId).length > 0) void prefetchFavoritePractice(wordbookId)
  saveState()
  navigateTo('favorite-wordbook')
}

async function refresh(button: HTMLElement) {
  const current = pinPage()
  const done = markBusy(button)
  // The outcome is read from favoritesLoad afterwards. An error shows up as a notice on the page;
  // offline has no notice, so it needs the toast, and only if the reader is still on this page.
  await loadPrivateFavorites(true)
  done()
  if (current() && favoritesLoad.status === 'offline') toast(favoritesLoad.error)
}

function openWord(row: HTMLElement) {
  const favorite = favoriteOf(row)
  // Without a known favourite or an opened dictionary room nothing happens; the row names that
  // room in its data-room.
  return favorite && openedRoom('dictionary')?.openFavoriteLibraryItem(favorite)
}

/** Takes a row out of the list. Its neighbour gets the focus, for whoever goes on with the keyboard. */
async function remove(button: HTMLElement, failed: string, change: (favorite: Favorite) => Promise<Favorite>): Promise<Favorite | null> {
  const favorite = favoriteOf(button)
  // Null also stands for a failed change and for an account that was switched meanwhile, so
  // callers report success only for a favourite they get back.
  if (!favorite) return null
  // Pinned to the account and not to the page: a failure is still told after the reader has gone
  // to another page, but not to another account.
  const current = pinAccount()
  const done = markBusy(button)
  // The star goes out before the change is stored, so that the tap shows at once; the catch below
  // lights it again.
  button.setAttribute('aria-pressed', 'false')
  try {
    const left = await change(favorite)
    if (!current()) return null
    const row = button.closest('.row')
    // The next row, or the one before if this is the last among its siblings. The rows lie in
    // parts of ten, so the tenth of a part passes the focus back to the ninth.
    const neighbour = row?.nextElementSibling ?? row?.previousElementSibling
    // Only if the focus is still on the button; a reader who has moved it elsewhere keeps it
    // there.
    if (document.activeElement === button) neighbour?.querySelector<HTMLElement>('.open + button')?.focus({ preventScroll: true })
    return left
  } catch (error) {
    if (current()) toast(`${failed}：${failureText(error, '请重试')}`)
    button.setAttribute('aria-pressed', 'true')
    return null
  } finally {
    done()
  }
}

const removeStar = (button: HTMLElement) => remove(button, '取消失败', removeWordFromAllPersonalWordbooks)

async function removeWord(button: HTMLElement) {
  const left = await remove(button, '移除失败', favorite => removeWordFromPersonalWordbook(button.dataset.wordbookId ?? '', favorite))
  // What is left tells whether another book still holds the word: then it has only gone from this
  // one, else it is no favourite any more.
  if (left) toast(left.is_favorite ? '已从当前单词本移除，其他单词本仍保留' : '已取消收藏')
}

/**
 * Each selector has to match a data-action in the markup above. The refresh and both retry buttons
 * share one handler, which reads all books and favourites whichever was tapped. Creating,
 * exporting, practising and the book's menu are drawn here too, but have no entry in this list.
 */
export const personalWordbookCommands: Command[] = [
  { on: '[data-action="open-personal-wordbook"]', run: openBook },
  {
    on: '[data-action="refresh-pack-favorites"], [data-action="retry-personal-wordbooks"], [data-action="retry-personal-wordbook-items"]',
    run: refresh,
  },
  { on: '[data-action="open-pack-favorite"], [data-action="open-personal-word"]', run: openWord },
  { on: '[data-action="remove-pack-favorite"]', when: isFirstTap, run: removeStar },
  { on: '[data-action="remove-personal-word"]', when: isFirstTap, run: removeWord },
]
