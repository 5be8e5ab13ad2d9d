/*
 * Draws the detail page of either a classic book or one of the learner's own articles, as a list
 * of chapters or as a single text. What is open follows from the ids in `state.ui`, of which a
 * book's id takes precedence, and `renderDetail` works it out afresh on each draw. While the work
 * can't be found, a loading notice is drawn and a read is started; for a book, that read ends in
 * another render. Moving between chapters changes the chapter id in the state and renders again,
 * so the commands at the end don't draw anything themselves.
 */
import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { content, drawPage, html, type Markup } from '../../core/markup.ts'
import { failureMarkup, loadingMarkup } from '../../core/page/display.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { render } from '../../core/page/render.ts'
import { icon } from '../../core/page/room-icons.ts'
import { returnToPlace } from '../../core/page/view-position.ts'
import { patch } from '../../core/patch.ts'
import { latest, pinPage } from '../../core/pin.ts'
import { openRoom } from '../../core/rooms.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { change } from '../../engine/change.ts'
import { articleById, load } from '../list.ts'
import { articleActionsMarkup, coverMarkup, factsMarkup, SOURCES } from '../page-parts.ts'
import {
  openTranslation,
  translateSections,
  translationActions,
  translationHeaderButton,
  translationHeading,
} from '../translation/translation-picker.ts'
import { hasLineParagraphs } from '../translation/translation-text.ts'
import { type ClassicBook, get } from './classic-books.ts'
import { completionMarkup, mountReadingCompletion } from './completion.ts'
import { lastRead, rememberPlace, returnToText } from './places.ts'
import { markup, partsMarkup, reset, shown, shows, watchWords } from './reader.ts'
import { applyFontScale, closeSize, setSpeechArticle, speechButtonMarkup } from './reader-controls.ts'
import { languageOf, paragraphs } from './sentences.ts'
import { articleWork, bookWork, chapterIdOf, openChapterId, openSection, type Section, type Work } from './works.ts'

/** One text, or the contents of one that has chapters. */

// What is open

let book: ClassicBook | null = null
/**
 * Asked anew by each `readBook`; its answer is checked before a result or a failure may touch the
 * page.
 */
const newest = latest()

/**
 * The one cached book counts only if its id is the one that is open. Otherwise the result is
 * undefined, which `renderDetail` takes as a sign to wait, even if `articleId` is still set.
 */
function openWork(): Work | undefined {
  const { readerBookId, articleId } = state.ui
  if (readerBookId) return book?.id === readerBookId ? bookWork(book) : undefined
  const article = articleById(articleId)
  return article && articleWork(article)
}

export function renderDetail() {
  const work = openWork()
  if (!work) return wait()
  // What was added to a book's chapters stands among the articles.
  void load()
  // No section means that a work with chapters stands at its contents.
  const section = openSection(work)
  if (section) drawText(work, section)
  else drawContents(work)
}

/**
 * Neither read is awaited here: the notice stands until the read has done its part.
 */
function wait() {
  reset()
  const { readerBookId } = state.ui
  drawPage(html`<div class="late">${loadingMarkup(readerBookId ? '正在读取书籍…' : '正在读取文章...')}</div>`)
  void (readerBookId ? readBook(readerBookId) : findArticle())
}

async function readBook(id: string) {
  const [page, last] = [pinPage(), newest()]
  // All three are asked again after the wait, since meanwhile the learner may have left, started
  // another read or opened another book. A late result is then dropped without a word.
  const current = () => page() && last() && state.ui.readerBookId === id
  try {
    const found = await get(id)
    if (!current()) return
    // Has to be set before `render`: `openWork` compares this book's id, and with the old one the
    // page would go back to waiting and read again.
    book = found
    render()
  } catch (error) {
    const back = html`<button class="button secondary" type="button" data-action="navigate-back">返回书籍</button>`
    if (current()) drawPage(failureMarkup(failureText(error, '书籍读取失败'), '', back))
  }
}

/** Another page may have deleted it. */
async function findArticle() {
  const page = pinPage()
  const { articleId } = state.ui
  await load()
  // Leaves only if the same article is still wanted and the loaded list doesn't have it. The id is
  // compared because another article may have been opened during the load.
  if (page() && state.ui.articleId === articleId && !articleById(articleId)) navigateTo('article-library', { recordParent: false })
}

// The page

const titleMarkup = (title: string, beside?: Markup | false) =>
  html`<h1 class="page-title" style="--chars:${title.length}" ${languageOf(title) === 'en' && html`lang="en"`}>${title}</h1>${beside}`

/**
 * Both views send the same back action; only the label tells whether it leads to the contents or
 * off the page.
 */
const toplineMarkup = (back: string, facts: (string | false)[]) =>
  html`<button class="icon-button" type="button" data-action="navigate-back" aria-label="${back}">${icon('back')}</button>
    <p>${factsMarkup(facts)}</p><span class="tools">${speechButtonMarkup()}</span>`

function drawContents(work: Work) {
  reset()
  mountReadingCompletion(null)
  const { id, title, author, sections, article } = work
  // At the contents, reading aloud covers the whole work: its chapters are joined by blank lines
  // under the work's own id. The first section decides on line breaks for all, so there must be at
  // least one.
  setSpeechArticle({ id, content: sections.map(section => section.content).join('\n\n'), lineBreaks: hasLineParagraphs(sections[0]) })
  applyFontScale()
  const last = lastRead(sections)
  const rows = sections.map(
    (section, i) =>
      html`<li><button class="row" type="button" data-reader-chapter="${chapterIdOf(section)}" ${section === last && html`aria-current="true"`}><i>${i + 1}.</i>
        <span class="label" ${languageOf(section.title) === 'en' && html`lang="en"`}>${section.title}</span>${icon('next', 'small')}</button></li>`,
  )
  drawPage(html`<article class="reading">
    <header class="topline">${toplineMarkup(work.book ? '返回书籍' : '返回', [author, `${sections.length} 章`])}</header>
    ${work.book && coverMarkup(work.book)}
    <div class="page-head">${titleMarkup(title, translationHeaderButton(work))}</div>
    <div class="paper"><ol class="chapters">${rows}</ol>${article && html`<footer class="finish">${articleActionsMarkup(article)}</footer>`}</div>
  </article>`)
}

function drawText(work: Work, section: Section) {
  const { article, hasChapters, sections, title, author } = work
  const index = sections.indexOf(section)
  // The third of twelve chapters of an article gives its title, its author and "3/12". For a book
  // the author is an empty string, which `factsMarkup` leaves out.
  const where = hasChapters
    ? [title, article ? author : '', `${index + 1}/${sections.length}`]
    : [author, SOURCES[section.sourceType], (article?.words.length ?? 0) > 0 && `${article?.words.length} 个目标词`]
  const topline = toplineMarkup(hasChapters ? '返回目录' : '返回', where)
  const head = titleMarkup(section.title, section.sourceType !== 'ai' && translationHeaderButton(work))
  // The prefix keeps a book and an article apart should their ids be equal.
  const articleId = work.book ? `book:${work.book.id}` : `article:${work.id}`
  mountReadingCompletion({ articleId, chapterId: hasChapters ? chapterIdOf(section) : 'article', sections, index })
  const finish = html`${translationActions(work, section)}
    ${completionMarkup()}
    ${hasChapters && pagerMarkup(sections, index)}
    ${article && articleActionsMarkup(article)}`

  const page = content().querySelector<HTMLElement>('.reading')
  // Both are needed: the element on the page must belong to this section, and the reader must
  // still show its present text. Then only the parts around the text are renewed, and the steps
  // below, such as the return to the remembered place, don't run again.
  if (page?.dataset.section === section.id && shows(section)) {
    // A long text is drawn once.
    const parts = { '.topline': topline, '.page-head': head, '.finish': finish }
    // The keys must match classes in the page drawn below, as a part that isn't found would reach
    // `patch` as null.
    for (const [part, now] of Object.entries(parts)) patch(page.querySelector(part) as Element, now)
    return
  }

  // Goes before any use of `shown`, which is a live import and is taken as set from here on.
  const text = markup(section)
  const { content: original, translation } = shown!
  setSpeechArticle({ id: section.id, content: original, lineBreaks: hasLineParagraphs(section) })
  applyFontScale()
  // The next draw recognises the text by `data-section`. The contents carry none, so coming back
  // from them draws the text in full.
  drawPage(html`<article class="reading" data-section="${section.id}">
    <header class="topline">${topline}</header>
    <div class="page-head">${head}</div>
    ${!hasChapters && article && article.words.length > 0 && html`<p class="words">${article.words.map(word => html`<span class="chip" lang="en">${word}</span>`)}</p>`}
    <div class="paper">${shown!.isLevel && html`<h2 class="beside">${translationHeading(section, translation)}</h2>`}${text}
      ${
        translation &&
        html`<section class="translation"><h2>${translationHeading(section, translation)}</h2>
          <div class="prose" lang="${languageOf(translation) === 'en' ? 'en' : 'zh-CN'}">${partsMarkup(
            paragraphs(translation, hasLineParagraphs(section)),
            paragraph => paragraph.length,
            paragraph => html`<p>${paragraph}</p>`,
          )}</div></section>`
      }
      <footer class="finish">${finish}</footer></div>
  </article>`)
  // Needs the drawn page. The first `.prose` is the original, because the translation stands after
  // it.
  watchWords(content().querySelector('.prose') as Element)
  returnToText(section.id)
  // The first word that is tapped finds its dictionary open.
  void openRoom('dictionary').then(({ prepareDictionary }) => prepareDictionary())
}

/**
 * At either end the neighbour is undefined, for example `sections[-1]` in the first chapter, and
 * its button is disabled instead of left out, so the row keeps its three buttons.
 */
function pagerMarkup(sections: readonly Section[], index: number) {
  const step = (label: string, to: Section | undefined, className = '') =>
    html`<button class="button text${className}" type="button" data-reader-chapter="${to && chapterIdOf(to)}" ${!to && html`disabled`}>${label}</button>`
  return html`<nav class="pager" aria-label="章节">${step('上一章', sections[index - 1])}
    <button class="button text" type="button" data-reader-contents>目录</button>${step('下一章', sections[index + 1], ' next')}</nav>`
}

// Ways

function openChapter(id: string | null) {
  // Must come first, while the old text is still on the page to be measured.
  rememberPlace()
  // Books and articles keep their chapter in separate fields; null stands for the contents.
  if (state.ui.readerBookId) state.ui.readerChapterId = id
  else state.ui.articleChapterId = id
  saveState()
  render()
}

function showContents() {
  returnToPlace()
  openChapter(null)
}

/** From the size to the text, from a chapter to the contents; from there the page is left. */
export function handleBack(): boolean {
  // True means that this step back has been used up here; false leaves it to the caller to leave
  // the page. Closing the size comes first, so one step back never does both.
  if (closeSize()) return true
  if (!openChapterId()) return false
  showContents()
  return true
}

export function leaveDetail() {
  // Before `reset`, while the text is still there. `book` isn't cleared, so opening the same book
  // again needs no new read.
  rememberPlace()
  closeSize()
  reset()
  mountReadingCompletion(null)
}

/** Opens an article of the learner's own, at its contents if it has chapters. */
export function openArticle(id: string) {
  const { ui } = state
  // The book's id must be cleared as well, since `openWork` would otherwise prefer the book to
  // this article.
  change(ui, { articleId: id, articleChapterId: null, readerBookId: null, readerChapterId: null })
  // From there one comes back to a shelf on which it stands.
  if (ui.articleFilter === 'classics') ui.articleFilter = 'all'
  navigateTo('article-detail')
}

export function openBook(id: string) {
  // `articleId` may stay as it is, because the book's id wins.
  change(state.ui, { readerBookId: id, readerChapterId: null })
  navigateTo('article-detail')
}

export const detailCommands: Command[] = [
  { on: '[data-reader-chapter]', run: ({ dataset }) => openChapter(dataset.readerChapter ?? null) },
  { on: '[data-reader-contents]', run: showContents },
  {
    on: '[data-translate-local-article]',
    run() {
      // Looked up at the time of the tap, so the command works on what is open then; if nothing
      // is, the tap does nothing.
      const work = openWork()
      if (work) openTranslation(work)
    },
  },
  {
    on: '[data-translate-current-article]',
    run() {
      const work = openWork()
      const section = work && openSection(work)
      // Hands over only the open section, whereas the command above passes on the whole work. At
      // the contents there is no section and nothing is translated.
      return section && translateSections(work, [section])
    },
  },
]
