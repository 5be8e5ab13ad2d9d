import { quickList, quickSelection, selectOnQuickPage } from '../../core/borrowed.ts'
import type { Command } from '../../core/commands.ts'
import type { Page } from '../../core/features.ts'
import { content, drawPage, html, type Markup } from '../../core/markup.ts'
import { meaningMarkup } from '../../core/meanings.ts'
import { icon } from '../../core/page/icons.ts'
import { renew } from '../../core/patch.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import { change } from '../../engine/change.ts'
import { cleanEnglishDisplayIpa } from '../../engine/ipa.ts'
import { studyItemCacheKey } from '../../engine/items.ts'
import { getCurrentStudyDay, weekBounds } from '../../engine/study-day.ts'
import type { StudyItem } from '../../engine/types.ts'
import { currentBookTitle, currentStudyContextKey, libraryStatus, WORDS } from '../../learning/current-book.ts'
import { isManualMastered } from '../../learning/mastery.ts'
import { progressFor } from '../../learning/progress.ts'
import { currentStudyDay } from '../../learning/study-day.ts'
import { dailyTrainingScopeMatches } from '../../learning/training-scope.ts'
import { libraryUnavailableMarkup, vocabularyCacheStatusMarkup } from '../../library/page-parts.ts'
import { takeUpDelayed } from '../learning-task.ts'
import { pressMaster } from '../mastery.ts'
import { openQuickStudy } from '../preview.ts'
import { closeQuickActions, openQuickActions, railLabel } from './quick-swipe.ts'

const PAGE_SIZE = 30

// Whose words: the book in study with the learner's own record, or a list that somebody else's record goes with

const listed = () => {
  const list = quickList() ?? quickSelection
  return !list || ('book' in list && list.book !== currentStudyContextKey()) ? WORDS : list.items
}
/** Shows only these items of the book in study until the page is left. */
export function setQuickSelection(items: readonly StudyItem[]) {
  change(state.quick, { search: '', filter: 'all', page: 0 })
  selectOnQuickPage({ book: currentStudyContextKey(), items })
}
const progressOf = (item: StudyItem) => {
  const list = quickList()
  return list ? list.progressOf(item) : progressFor(item)
}
const isMastered = (item: StudyItem) => quickList()?.isMastered(item) ?? isManualMastered(item)
/** Studied, or known without that. */
const isLearned = (item: StudyItem) => Boolean(progressOf(item)?.firstStudied) || isMastered(item)

// Which items

const FILTERS = {
  all: '全部',
  learned: '已学习',
  unseen: '未学习',
  'today-new': '当日新学',
  'today-review': '当日复习',
  week: '本周所学',
} as const
export type QuickFilter = keyof typeof FILTERS

export const normalizedQuickFilter = (filter: string = state.quick.filter): QuickFilter =>
  Object.hasOwn(FILTERS, filter) ? (filter as QuickFilter) : 'all'

/** The study day on which an item was last met; empty when it never was. */
export function quickStudyDay(item: StudyItem): string {
  const { firstStudied, lastReviewed, actualReviewedAt, lastAttemptAt } = progressOf(item) ?? {}
  const last = Math.max(...[firstStudied, lastReviewed, actualReviewedAt, lastAttemptAt].map(time => time ?? 0))
  return last ? getCurrentStudyDay(last) : ''
}

/** The test of a filter; it looks at the clock once for the whole list. */
function testOf(filter: QuickFilter): (item: StudyItem) => boolean {
  const today = currentStudyDay()
  const { start, end } = weekBounds(today)
  if (filter === 'all') return () => true
  if (filter === 'learned') return isLearned
  if (filter === 'unseen') return item => !isLearned(item)
  if (filter !== 'week') return dailyTrainingScopeMatches(filter, today, quickList()?.progressOf)
  return item => {
    const day = quickStudyDay(item)
    return day >= start && day <= end
  }
}

/** What the search looks through, made once for a book. */
let searched: { items: readonly StudyItem[]; texts: string[] } = { items: [], texts: [] }
function searchTexts() {
  const items = listed()
  if (searched.items !== items) searched = { items, texts: items.map(item => `${item.word}\n${item.meaning}`.toLowerCase()) }
  return searched.texts
}

/**
 * What was marked since a filter or search was chosen. It stays where it was, whatever the filter says now: no other word moves under the
 * finger, and the next page skips none.
 */
const marked = new Set<string>()

/** The book's items that pass the filter and the search. */
export function filteredQuickWords(): StudyItem[] {
  const search = state.quick.search.trim().toLowerCase()
  const texts = search ? searchTexts() : []
  const passes = testOf(normalizedQuickFilter())
  return listed().filter((item, i) => (!search || texts[i].includes(search)) && (passes(item) || marked.has(item.contentId)))
}

/** Names a row. Several entries of an own book can stand for one word, as “go” and “went” do. */
const rowKey = (item: StudyItem) => `${studyItemCacheKey(item)}/${item.revisionItemId ?? ''}`
/** On the way of a tap: making the keys of a whole book takes longer than a frame on a slow phone. */
const itemAt = (key: string) => listed().find(item => key.includes(item.contentId) && rowKey(item) === key)
/** The item in whose row something was pressed. */
export const quickItemOf = (pressed: Element): StudyItem | undefined =>
  itemAt(pressed.closest<HTMLElement>('[data-quick-item]')?.dataset.quickItem ?? '')

// The page

const showsPhrases = () => !quickList() && state.library.contentType === 'phrase'
const unit = () => (showsPhrases() ? '词组' : '单词')

function ipaOf({ ipaUs, ipaUk }: StudyItem) {
  const ipa = cleanEnglishDisplayIpa(state.settings.accent === 'en-GB' ? ipaUk || ipaUs : ipaUs || ipaUk)
  return ipa && html`<span class="ipa-text">/${ipa}/</span>`
}

function rowMarkup(item: StudyItem): Markup {
  const key = rowKey(item)
  const { openActionKey, revealed } = state.quick
  const open = openActionKey === key
  const mastered = isMastered(item)
  return html`<div class="quick-row" role="group" tabindex="0" data-quick-item="${key}" ${open && html`data-open`}
      aria-label="${item.word}，点击掌握或向左滑动查看详情和搜索">
    <div class="surface" data-quick-swipe-surface>
      <p class="word"><b lang="en">${item.word}</b>${ipaOf(item)}</p>
      <button class="icon-button" type="button" data-speak="${item.word}" aria-label="播放 ${item.word} 发音">${icon('speaker', 'small')}</button>
      <button class="reveal" type="button" data-action="quick-reveal">${
        revealed[key]
          ? html`<span class="visually-hidden">隐藏释义</span><span class="meaning">${meaningMarkup(item)}</span>`
          : html`<span class="visually-hidden">显示释义</span>${icon('eye', 'small')}`
      }</button>
      <button class="icon-button master" type="button" aria-pressed="${String(mastered)}"
        data-action="quick-toggle-master">${mastered ? '已掌握' : '掌握'}</button>
      <button class="icon-button toggle" type="button" aria-expanded="${String(open)}" aria-label="${railLabel(open, item.word)}"
        data-action="quick-toggle-actions">${icon('back', 'small')}</button>
    </div>
    <div class="rail" ${!open && html`inert`}>
      <button type="button" data-action="quick-open-study">详情</button>
      <button type="button" data-room="dictionary" data-action="quick-lookup">搜索</button>
    </div>
  </div>`
}

function resultsMarkup(): Markup {
  const { quick } = state
  const items = filteredQuickWords()
  const pages = Math.max(1, Math.ceil(items.length / PAGE_SIZE))
  quick.page = Math.min(Math.max(0, quick.page), pages - 1)
  quick.filter = normalizedQuickFilter()
  const label = FILTERS[normalizedQuickFilter()]
  const rows = items.slice(quick.page * PAGE_SIZE, (quick.page + 1) * PAGE_SIZE)
  quick.first = rows[0]?.contentId ?? ''
  const search = quick.search.trim()
  return html`<p class="quick-summary" role="status">${label} · ${items.length} ${unit()}</p>
    ${
      rows.length > 0
        ? html`<div class="list quick-list">${rows.map(rowMarkup)}</div>`
        : html`<div class="empty">${icon('search')}<b>${search ? `没有找到“${search}”` : `当前词书暂无${label}${unit()}`}</b></div>`
    }
    ${pages > 1 && pagerMarkup(quick.page, pages)}`
}

const pagerMarkup = (page: number, pages: number) => html`<nav class="pager" aria-label="分页">
  <button class="button secondary compact" type="button" data-action="quick-prev" ${page === 0 && html`disabled`}>上一页</button>
  <label><input class="field" id="quickPage" type="number" inputmode="numeric" min="1" max="${pages}" value="${page + 1}" aria-label="跳转到第几页"> / ${pages}</label>
  <button class="button secondary compact" type="button" data-action="quick-next" ${page === pages - 1 && html`disabled`}>下一页</button>
</nav>`

/** The row whose detail was opened: the reader comes back to it. */
let lookedAt = ''

export function renderQuick() {
  if (libraryStatus !== 'ready' && !quickList()) return drawPage(libraryUnavailableMarkup())
  const chosen = normalizedQuickFilter()
  drawPage(html`<header class="page-head">
      <h1 class="page-title">快速筛${showsPhrases() ? '词组' : '词'}</h1>${!quickList() && vocabularyCacheStatusMarkup({ name: currentBookTitle() })}
    </header>
    <div class="search" role="search">
      ${icon('search', 'small')}
      <input id="quickSearch" type="search" enterkeyhint="search" autocomplete="off" autocapitalize="off" autocorrect="off" spellcheck="false"
        aria-label="搜索单词或释义" placeholder="搜索单词或释义" value="${state.quick.search}">
      <button class="button text compact" type="button" data-action="search-quick">搜索</button>
    </div>
    <div class="tabs" data-scroll role="tablist" aria-label="筛选学习状态">${Object.entries(FILTERS).map(
      ([filter, label]) =>
        html`<button type="button" role="tab" aria-selected="${String(filter === chosen)}" data-quick-filter="${filter}">${label}</button>`,
    )}</div>
    <div id="quickResults">${resultsMarkup()}</div>`)
  if (lookedAt) returnToRow()
}

const rowOf = (key: string) => content().querySelector<HTMLElement>(`[data-quick-item="${CSS.escape(key)}"]`)

/** Once the new page is in its place: there it stays when the row is in sight. */
function returnToRow() {
  const row = rowOf(lookedAt)
  lookedAt = ''
  row?.focus({ preventScroll: true })
  requestAnimationFrame(() => {
    if (!row) return
    const { top, bottom } = row.getBoundingClientRect()
    if (top < 0 || bottom > innerHeight) row.scrollIntoView({ block: 'center', behavior: 'instant' })
  })
}

/** Brings a word's rows up to date, without looking through the whole book. */
function redrawRows(word: StudyItem) {
  const rows = content().querySelectorAll<HTMLElement>(`[data-quick-item^="${CSS.escape(studyItemCacheKey(word))}/"]`)
  for (const row of rows) {
    const item = quickItemOf(row)
    if (item) renew(row, rowMarkup(item))
  }
}

// What the reader does

function search(field: HTMLElement) {
  marked.clear()
  change(state.quick, { search: (field as HTMLInputElement).value, page: 0, openActionKey: null })
  renderQuick()
  saveState()
}

function choose(filter: string | undefined) {
  marked.clear()
  change(state.quick, { filter: normalizedQuickFilter(filter), page: 0, openActionKey: null })
  saveState()
  renderQuick()
}

/** Another page begins at its first row. */
function turnTo(page: number) {
  change(state.quick, { page: Math.max(0, page), openActionKey: null })
  renderQuick()
  const results = document.getElementById('quickResults')
  if (results && results.getBoundingClientRect().top < 0) results.scrollIntoView({ behavior: 'instant' })
  saveState()
}

/** Opens the page whose number was typed. */
export function commitQuickPageInput(input: HTMLInputElement) {
  const typed = Number.parseInt(input.value.trim(), 10)
  const page = Number.isNaN(typed) ? state.quick.page : Math.min(Math.max(1, typed), Number(input.max)) - 1
  input.value = String(page + 1)
  if (page !== state.quick.page) turnTo(page)
}

function reveal(button: HTMLElement) {
  const item = quickItemOf(button)
  if (!item) return
  const { quick } = state
  const key = rowKey(item)
  quick.revealed = { ...quick.revealed, [key]: !quick.revealed[key] }
  redrawRows(item)
  saveState()
}

function master(button: HTMLElement) {
  const item = quickItemOf(button)
  if (!item) return
  closeQuickActions()
  const list = quickList()
  const desiredActive = button.getAttribute('aria-pressed') !== 'true'
  marked.add(item.contentId)
  if (list) return list.master(item, desiredActive)
  if (pressMaster(item, { desiredActive })) redrawRows(item)
}

function openDetail(button: HTMLElement) {
  closeQuickActions()
  const item = quickItemOf(button)
  if (!item) return
  lookedAt = rowKey(item)
  openQuickStudy(item, 'quick')
}

let isOpen = false

/** What was marked or learnt since the last visit has left the list: the reader goes on with the page on which the first row of then would be. */
function returnToPage() {
  if (isOpen || libraryStatus !== 'ready') return
  isOpen = true
  const { quick } = state
  const first = listed().findIndex(({ contentId }) => contentId === quick.first)
  if (first < 0) return
  const before = new Set(listed().slice(0, first))
  quick.page = Math.min(quick.page, Math.floor(filteredQuickWords().filter(item => before.has(item)).length / PAGE_SIZE))
}

const toggleActions = (key = '') => openQuickActions(state.quick.openActionKey === key ? null : key)

export const quickPage: Page = {
  prepare: returnToPage,
  draw: renderQuick,
  leave() {
    takeUpDelayed()
    // Whoever only looks at a word comes back to the same rows.
    if (lookedAt) return
    marked.clear()
    isOpen = false
  },
  back() {
    const list = quickList()
    list?.exit()
    return list !== null
  },
}

export const quickCommands: Command[] = [
  { on: '[data-action="search-quick"]', run: renderQuick },
  { on: '[data-quick-filter]', run: tab => choose(tab.dataset.quickFilter) },
  { on: '[data-action="quick-reveal"]', run: reveal },
  { on: '[data-action="quick-open-study"]', run: openDetail },
  {
    on: '[data-action="quick-toggle-actions"]',
    run: button => toggleActions(button.closest<HTMLElement>('[data-quick-item]')?.dataset.quickItem),
  },
  { on: '[data-action="quick-toggle-master"]', run: master },
  { on: '[data-action="quick-prev"]', run: () => turnTo(state.quick.page - 1) },
  { on: '[data-action="quick-next"]', run: () => turnTo(state.quick.page + 1) },
]
export const quickInputs: Command[] = [{ on: '#quickSearch', run: search }]
export const quickChanges: Command[] = [{ on: '#quickPage', run: input => commitQuickPageInput(input as HTMLInputElement) }]

/** Keys on a row and in the search field. True when the key was used. */
export function handleQuickKey({ key, target }: KeyboardEvent): boolean {
  if (!(target instanceof HTMLElement)) return false
  if (target.id === 'quickSearch' && key === 'Enter') {
    renderQuick()
    return true
  }
  const row = target.dataset.quickItem
  if (!row || !['ArrowLeft', 'ArrowRight', 'Enter', ' '].includes(key)) return false
  if (key === 'ArrowLeft') openQuickActions(row)
  else if (key === 'ArrowRight') openQuickActions(null)
  else toggleActions(row)
  return true
}
