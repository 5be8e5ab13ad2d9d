/*
 * Draws the page on which a published book is picked, and answers the presses on it. `renderBooks`
 * reads the shared state at each draw: it hands the other sections to their own renderer, or lists
 * the catalogue of one kind, words or phrases, grouped by exam. `bookCommands` maps presses back
 * to that state: a tab changes the shown kind, a card starts `selectStudyBook`, the retry button
 * reads the catalogue again. The kind shown and the kind in study may differ, and progress is
 * drawn only where they agree.
 */
import type { Command } from '../core/commands.ts'
import { failureText } from '../core/failure.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { failureMarkup, loadingMarkup, toast } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { render } from '../core/page/render.ts'
import { pinPage } from '../core/pin.ts'
import { hasTeachingWorkspace } from '../core/routes.ts'
import { type ContentKind, state } from '../core/state.ts'
import { bookKey } from '../core/store/content-cache.ts'
import { saveState } from '../core/store/save.ts'
import { type BookMetrics, bookProgressMetrics } from '../learning/counts.ts'
import { BOOKS, bookBadge, catalogBooks, hasActiveUserWordbookStudy, libraryStatus, type PublishedBook } from '../learning/current-book.ts'
import { openingBook, selectStudyBook } from './book.ts'
import { bookCatalogErrors, bookCatalogLoadType, ensureBookCatalog } from './official/catalogue.ts'
import { booksHeadMarkup, renderUserWordbookCatalog } from './own/user-wordbook-pages.ts'
import { libraryUnavailableMarkup, vocabularyCacheStatusMarkup } from './page-parts.ts'

/**
 * `select` is the attribute that carries a card's code. `bookCommands` listens for these same two
 * names, so both places must change together.
 */
const NAMES = {
  word: { kind: '单词', book: '词书', unit: '词', select: 'data-select-book' },
  phrase: { kind: '词组', book: '词组书', unit: '组', select: 'data-select-phrase-book' },
} as const

/** The first that fits takes the book. */
const GROUPS: readonly (readonly [string, RegExp])[] = [
  ['初中', /zhongkao|初中|中考/],
  ['高中', /gaokao|高中|高考/],
  ['四六级', /cet4|cet6|四级|六级/],
  ['雅思', /ielts|雅思/],
  ['托福', /toefl|托福/],
  ['考研', /postgrad|kaoyan|考研/],
  ['其他', /^/],
]

/**
 * Only the first hint that isn't empty is tested: scope, then exam, then code. A scope that fits
 * no pattern therefore lands in 其他, even if the code would have fitted. Lower case matters because
 * the patterns are written in it: a bare code `CET4_A` becomes `cet4_a` and goes to 四六级.
 */
function groupOf(book: PublishedBook) {
  const scope = 'metadata' in book ? book.metadata?.exam_scope : ''
  const exam = 'exam' in book ? book.exam : ''
  const hint = String(scope || exam || book.code).toLowerCase()
  return GROUPS.find(([, pattern]) => pattern.test(hint))?.[0]
}

const shownKind = (): ContentKind => state.ui.bookCatalogContentType ?? state.library.contentType
/**
 * Each kind keeps its own chosen code, so having one doesn't mean that the book is in study;
 * `isChosen` settles that.
 */
const codeOf = (kind: ContentKind) => (kind === 'phrase' ? state.library.selectedPhraseBookCode : state.library.selectedBookCode)

/** Whether the chosen book of the kind is the one in study. */
const isChosen = (kind: ContentKind) => kind === state.library.contentType && !hasActiveUserWordbookStudy()

/** `metrics` only for the book in study. */
function bookMarkup(book: PublishedBook, kind: ContentKind, metrics: BookMetrics | null | false): Markup {
  const { unit, select } = NAMES[kind]
  const chosen = isChosen(kind) && book.code === codeOf(kind)
  // Two waits follow each other: the tapped book's content is fetched while the old book stays
  // chosen, then the chosen book itself loads. `selectStudyBook` builds `openingBook` from the
  // same two arguments, so the keys compare directly.
  const waits = openingBook === bookKey(kind, book.code) || (chosen && libraryStatus === 'loading')
  // Counted items go before the catalogue's own figure, whose field depends on the kind of row.
  const size = metrics ? metrics.total : 'unique_count' in book ? book.unique_count : book.source_count
  const note = 'metadata' in book ? String(book.metadata?.note ?? '') : ''
  return html`<button class="row book" type="button" ${select}="${book.code}" ${metrics && html`aria-current="true"`}>
    <span class="cover">${bookBadge(book)}</span><b>${book.name}</b><small>${size ?? 0}${unit}${note && html`<br>${note}`}</small>
    ${metrics && html`<i class="bar thin" style="--value:${metrics.percent}%"></i>`}
    ${waits ? html`<i class="spinner" role="status" aria-label="正在读取"></i>` : metrics ? icon('check') : icon('next', 'small')}
  </button>`
}

function listMarkup(kind: ContentKind, metrics: BookMetrics | null): Markup {
  const books = catalogBooks(kind)
  if (books.length === 0) return missingMarkup(kind)
  // Sections follow the order of `GROUPS`, and books keep the catalogue's order within them. Books
  // are matched by group name, so two groups of one name would both list the same books.
  const groups = GROUPS.map(([name]) => ({ name, books: books.filter(book => groupOf(book) === name) }))
  return html`<div class="columns">${groups
    .filter(group => group.books.length > 0)
    .map(
      group => html`<section>
        <div class="section-head"><h2>${group.name}</h2><span>${group.books.length} 本</span></div>
        <div class="list">${group.books.map(book => bookMarkup(book, kind, book.code === codeOf(kind) && metrics))}</div>
      </section>`,
    )}</div>`
}

function missingMarkup(kind: ContentKind): Markup {
  const name = NAMES[kind].kind
  // A running read goes first, so a retry shows that it is loading even while the earlier error is
  // still recorded.
  if (bookCatalogLoadType === kind) return loadingMarkup(`正在读取${name}词书...`)
  if (!bookCatalogErrors[kind]) return libraryUnavailableMarkup()
  const retry = html`<button class="button secondary" type="button" data-action="retry-book-catalog" data-content-type="${kind}">重试</button>`
  return failureMarkup(`${name}词书加载失败`, bookCatalogErrors[kind], retry)
}

function statusMarkup(kind: ContentKind, metrics: BookMetrics): Markup {
  const { book } = NAMES[kind]
  // The keys are the labels on the page, and their order here is the order in which the figures
  // appear.
  const figures = { 未学习: metrics.unseen, 学习中: metrics.learning, 巩固中: metrics.consolidating, 已掌握: metrics.mastered }
  return html`<section>
    <div class="section-head"><h2>当前${book}状态</h2><span>覆盖 ${metrics.percent}%</span></div>
    <div class="card task">
      <p class="head">已学 ${metrics.learned} / ${metrics.total}</p>
      <i class="bar" style="--value:${metrics.percent}%"></i>
      <dl class="figures">${Object.entries(figures).map(([label, count]) => html`<div><dt>${label}</dt><dd>${count}</dd></div>`)}</dl>
    </div>
    <button class="button secondary wide leave" type="button" data-route="quick">打开当前${book}</button>
  </section>`
}

export function renderBooks() {
  const { library } = state
  // Must come before the next line: a section left on `assigned` would otherwise still open for
  // someone without a teaching workspace.
  if (library.wordbookSection === 'assigned' && !hasTeachingWorkspace()) library.wordbookSection = 'official'
  if (library.wordbookSection !== 'official') return renderUserWordbookCatalog(library.wordbookSection)
  const kind = shownKind()
  // `bookProgressMetrics` isn't told which book to count, so it may run only when the shown kind
  // is in study, its items are ready and the catalogue still has the chosen code. With the phrase
  // tab open during a word book, `metrics` stays null and no card is marked.
  const inStudy = isChosen(kind) && libraryStatus === 'ready' && catalogBooks(kind).some(book => book.code === codeOf(kind))
  const metrics = inStudy ? bookProgressMetrics() : null
  const tabs: ContentKind[] = ['word', 'phrase']
  drawPage(html`${booksHeadMarkup()}
    <div class="book-filter">
      <div class="segmented" role="tablist" aria-label="词书内容">${tabs.map(
        tab =>
          html`<button type="button" role="tab" aria-selected="${String(tab === kind)}" data-book-content="${tab}">${NAMES[tab].kind}</button>`,
      )}</div>
      ${metrics && vocabularyCacheStatusMarkup({ showRefresh: true })}
    </div>
    ${listMarkup(kind, metrics)}
    ${libraryStatus === 'error' && BOOKS.length > 0 && libraryUnavailableMarkup()}
    ${metrics && statusMarkup(kind, metrics)}`)
}

async function showKind(value: string | undefined) {
  const kind = value === 'phrase' ? 'phrase' : 'word'
  const there = catalogBooks(kind).length > 0
  // Pressing the open tab does nothing once its books are there; with an empty catalogue it goes
  // on and reads again.
  if (there && state.ui.bookCatalogContentType === kind) return
  // Set before the read, so that a draw in the meantime already shows the new kind.
  state.ui.bookCatalogContentType = kind
  saveState()
  if (there) render()
  else await readBooks(kind)
}

/**
 * A failure ends here, as a toast if the page is still open, which is why `readMissingBooks` can
 * leave the promise unawaited.
 */
async function readBooks(kind: ContentKind, force = false) {
  const current = pinPage()
  try {
    await ensureBookCatalog(kind, { force })
  } catch (error) {
    if (current()) toast(`${NAMES[kind].kind}词书加载失败：${failureText(error, '请稍后重试')}`)
  }
}

/** The published books come with the one that is studied. Beside a user's word book, nobody else tells the page when they are there. */
export function readMissingBooks() {
  const kind = shownKind()
  const isMissing = state.library.wordbookSection === 'official' && libraryStatus === 'ready' && catalogBooks(kind).length === 0
  // A recorded error stops this as well as a running read, so one failure doesn't lead to a new
  // request at each call; trying again is left to the reader.
  if (isMissing && !bookCatalogLoadType && !bookCatalogErrors[kind]) void readBooks(kind)
}

export const bookCommands: Command[] = [
  { on: '[data-book-content]', run: tab => showKind(tab.dataset.bookContent) },
  { on: '[data-select-book]', run: card => selectStudyBook('word', card.dataset.selectBook ?? '') },
  { on: '[data-select-phrase-book]', run: card => selectStudyBook('phrase', card.dataset.selectPhraseBook ?? '') },
  {
    on: '[data-action="retry-book-catalog"]',
    // Only this button forces the read; tabs and `readMissingBooks` leave `force` false.
    run: button => readBooks(button.dataset.contentType === 'phrase' ? 'phrase' : 'word', true),
  },
]
