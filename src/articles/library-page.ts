/*
 * Draws the library, with the learner's own articles and a shelf of classic books under three
 * tabs, and carries out what is clicked there. Markup is built anew from the shared state, the
 * article list and the shelf kept in this module; handlers change one of these and then draw again
 * or navigate. The buttons carry their ids in data attributes, by which the commands at the end
 * find their handler. Handlers that wait for the store ask afterwards whether the account, and for
 * a deletion the dialog, is still the one they began with.
 */
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { busyButton } from '../core/forms.ts'
import { weekMarkup } from '../core/install-offer.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { cancelButton, closeDialog, openDialog, pinDialog } from '../core/page/dialogs.ts'
import { failureMarkup, toast } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { icon, type RoomIconName } from '../core/page/room-icons.ts'
import { pinAccount } from '../core/pin.ts'
import { signedInId, state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { favoriteLibraryTabs } from '../private_library/library-tabs.ts'
import type { LocalArticle } from './article.ts'
import { articleById, articleList, drawArticles, keep, load, remove } from './list.ts'
import { coverMarkup, factsMarkup, SOURCES, starMarkup } from './page-parts.ts'
import { openArticle, openBook } from './reading/article-page.ts'
import { type ClassicBookEntry, list } from './reading/classic-books.ts'
import { languageOf } from './reading/sentences.ts'
import { isClassicChapter } from './reading/works.ts'
import { toggleFavorite } from './store.ts'
import { stopTranslation } from './translation/translation.ts'

/** The learner's own articles and the shelf of classic books. */

type Filter = typeof state.ui.articleFilter

/** A page of its own, or the second tab of the favourites. */
export function renderLibrary(standalone = true) {
  const { articleFilter: filter } = state.ui
  // Chapters of classic books can be in the same list; they count neither as own articles nor as
  // favourites.
  const own = articleList.articles.filter(article => !isClassicChapter(article))
  const favorites = own.filter(({ favorite }) => favorite)
  // The chosen tab alone stays reachable with the Tab key; the others get `tabindex="-1"`.
  const tab = (name: Filter, label: string) =>
    html`<button type="button" role="tab" data-article-filter="${name}" aria-selected="${String(filter === name)}" ${filter !== name && html`tabindex="-1"`}>${label}</button>`
  drawPage(html`<section class="articles stack">
    ${standalone ? libraryHead : favoritesHead()}
    <div class="segmented wide" role="tablist" aria-label="文章">
      ${tab('classics', '经典书籍')}${tab('all', `自建文章 ${own.length}`)}${tab('favorites', `已收藏 ${favorites.length}`)}
    </div>
    ${filter !== 'classics' && weekMarkup('文章')}
    ${filter === 'classics' ? shelfMarkup() : cardsMarkup(filter === 'favorites' ? favorites : own)}
  </section>`)
  // Loading starts by itself from `idle` alone. After an error, drawing again does not repeat it;
  // the retry button does, with `load(true)`.
  if (articleList.status === 'idle') void load()
}

const actions = () => html`<button class="button text compact" type="button" data-action="open-article-import">导入文章</button>
  <button class="button secondary compact" type="button" data-route="ai-story">AI 生成</button>`

const libraryHead = html`<header class="topline">
  <button class="icon-button" type="button" data-action="navigate-back" aria-label="返回">${icon('back')}</button><p>文章仅本机保存</p>${actions()}</header>`

const favoritesHead = () =>
  html`<header class="page-head"><h1 class="page-title">我的单词本</h1>${actions()}</header>${favoriteLibraryTabs('articles')}`

// The learner's own

function cardsMarkup(articles: readonly LocalArticle[]): Markup {
  const { status, error } = articleList
  // The order matters: an error hides even articles that are there, and articles are shown
  // whatever else the status is. With none, a signed-in learner sees the placeholder until the
  // status is `ready`, so that an unread list does not pass for an empty one.
  if (status === 'error') {
    const retry = html`<button class="button secondary compact" type="button" data-action="retry-local-articles">重试</button>`
    return html`<section class="card">${failureMarkup('文章库读取失败', error, retry)}</section>`
  }
  if (articles.length > 0) return html`<ul class="cards">${articles.map(cardMarkup)}</ul>`
  if (signedInId() && status !== 'ready') return comingMarkup
  return state.ui.articleFilter === 'favorites' ? emptyMarkup('star', '还没有收藏文章') : emptyMarkup('article', '还没有文章记录')
}

const emptyMarkup = (sign: RoomIconName, text: string) =>
  html`<section class="card"><div class="empty">${icon(sign)}<b>${text}</b></div></section>`

const comingMarkup = html`<div class="late stack"><p class="muted" role="status">正在读取本机文章...</p>
  <ul class="cards" aria-hidden="true"><li class="card"><span class="open"><i class="skeleton"></i><i class="skeleton"></i><i class="skeleton"></i></span></li></ul></div>`

const english = (text: string) => languageOf(text) === 'en' && html`lang="en"`
/** `2027-03-08` */
const dayOf = (time: number) => new Date(time).toLocaleDateString('sv')

function cardMarkup(article: LocalArticle): Markup {
  const { id, sourceType, title, excerpt, words, createdAt } = article
  return html`<li class="card"><button class="open" type="button" data-open-local-article="${id}">
      <small>${SOURCES[sourceType]}</small><b ${english(title)}>${title}</b><span ${english(excerpt)}>${excerpt}</span>
      <small>${words.length} 个目标词 · ${dayOf(createdAt)}</small></button>
    ${starMarkup(article)}
    <button class="icon-button" type="button" data-confirm-delete-local-article="${id}" aria-label="删除文章">删除</button></li>`
}

// The classic books

let books: readonly ClassicBookEntry[] | null = null
/**
 * Kept outside the functions, like `books`, so that both outlast a redraw. `books` is null until a
 * reading succeeds.
 */
let shelfError = ''

/**
 * Draws again whether it worked or not. The old error is cleared first, or a successful retry
 * would still show it.
 */
async function readShelf() {
  shelfError = ''
  try {
    books = await list()
  } catch (error) {
    shelfError = failureText(error, '书籍读取失败')
  }
  drawArticles()
}

function shelfMarkup(): Markup {
  // Asked before `books`, which is still null after a failure: otherwise the redraw would start
  // the next reading at once, and a lasting failure would go round in a circle.
  if (shelfError) {
    const retry = html`<button class="button secondary compact" type="button" data-reader-retry-books>重试</button>`
    return html`<section class="card">${failureMarkup(shelfError, '', retry)}</section>`
  }
  // Drawing the shelf is what starts the reading. An empty list is not null, so it is not read
  // again.
  if (!books) {
    void readShelf()
    return html`<div class="late stack"><p class="muted" role="status">正在读取书籍…</p>
      <ul class="covers" aria-hidden="true">${[1, 2].map(() => html`<li><i class="skeleton cover"></i><i class="skeleton"></i></li>`)}</ul></div>`
  }
  return html`<ul class="covers">${books.map(
    book => html`<li><button type="button" data-reader-book="${book.id}">${coverMarkup(book)}<b>${book.title}</b>
      <small>${factsMarkup([book.author, `${book.chapterCount} 章`])}</small></button></li>`,
  )}</ul>`
}

// What is done with them

/** Opens the library from another page. Earlier visits are no step back from this one. */
function openLibrary() {
  const { ui } = state
  // The stack and its contexts belong together by index, so what stays is decided once, before
  // either is filtered. If the last two of three steps are the library and an article, this gives
  // true, false, false, and the first step keeps its own context.
  const kept = ui.routeStack.map(step => step !== 'article-library' && step !== 'article-detail')
  ui.routeContexts = ui.routeContexts.filter((_, i) => kept[i])
  ui.routeStack = ui.routeStack.filter((_, i) => kept[i])
  // Set before navigating, so that the library opens with the shelf, whichever tab was chosen
  // last.
  ui.articleFilter = 'classics'
  navigateTo('article-library')
}

async function star(button: HTMLElement) {
  const id = button.dataset.toggleLocalArticleFavorite ?? ''
  // Pinned before the wait. If `account()` fails afterwards, neither the list nor the page is
  // touched, and no message appears, not even about an error.
  const account = pinAccount()
  const release = busyButton(button)
  try {
    const article = await toggleFavorite(signedInId(), id)
    if (!account()) return
    keep(article)
    drawArticles()
    toast(article.favorite ? '文章已收藏' : '已取消文章收藏')
  } catch (error) {
    if (account()) toast(`操作失败：${failureText(error, '本地文章库不可用')}`)
  } finally {
    // Runs after the early return as well, so the button never stays busy.
    release()
  }
}

function confirmDeletion({ dataset }: HTMLElement) {
  // An article that has left the list since the page was drawn opens no dialog.
  const article = articleById(dataset.confirmDeleteLocalArticle ?? '')
  if (!article) return
  openDialog(
    `删除“${article.title}”`,
    html`<p class="note">文章只保存在这台设备上。删除后无法恢复。</p>
      <div class="actions">${cancelButton}
        <button class="button primary danger" type="button" data-delete-local-article="${article.id}">确认删除</button></div>`,
  )
}

async function deleteArticle(button: HTMLElement) {
  const id = button.dataset.deleteLocalArticle ?? ''
  // Both are pinned before anything is awaited, as the account may change and the dialog may be
  // closed while the article is being removed.
  const [account, sheet] = [pinAccount(), pinDialog(button)]
  // Before the removal, so that a translation under way does not go on for an article that is
  // gone.
  stopTranslation(id)
  const release = busyButton(button)
  try {
    await remove(id)
    if (!account()) return
    if (sheet()) closeDialog(button)
    // Leaves the page just when it shows the deleted article itself. With a book open, or another
    // article, drawing again is enough.
    if (state.route === 'article-detail' && !state.ui.readerBookId && state.ui.articleId === id) {
      navigateTo('article-library', { recordParent: false })
    } else drawArticles()
    toast('文章已从本机删除')
  } catch (error) {
    // A failure is told just while its dialog is still there; success is told without it, as the
    // article is gone either way.
    if (account() && sheet()) toast(`删除失败：${failureText(error, '本地文章库不可用')}`)
  } finally {
    release()
  }
}

/**
 * Selectors and the attributes in the markup have to change together, and so do the names in
 * `dataset`: `data-open-local-article` is read as `openLocalArticle`.
 */
export const libraryPageCommands: Command[] = [
  { on: '[data-action="open-article-library"]', run: openLibrary },
  {
    on: '[data-article-filter]',
    run({ dataset }) {
      // Saved before drawing, so the chosen tab is part of the stored state; the attribute holds
      // one of the names given to `tab`.
      state.ui.articleFilter = dataset.articleFilter as Filter
      saveState()
      drawArticles()
    },
  },
  { on: '[data-reader-book]', run: ({ dataset }) => openBook(dataset.readerBook ?? '') },
  { on: '[data-reader-retry-books]', run: readShelf },
  { on: '[data-open-local-article]', run: ({ dataset }) => openArticle(dataset.openLocalArticle ?? '') },
  { on: '[data-toggle-local-article-favorite]', run: star },
  { on: '[data-confirm-delete-local-article]', run: confirmDeletion },
  { on: '[data-delete-local-article]', run: deleteArticle },
  { on: '[data-action="retry-local-articles"]', run: () => load(true) },
]
