/*
 * Lets the learner choose how many days back the main review reaches, and lists the due items
 * outside that window page by page. The page number lives in state.ui.reviewBacklogPage: the pager
 * writes it, renderReviewBacklog brings it into range, and listMarkup reads it while drawing. A
 * page is drawn at once with what is known and a second time when missing content has been loaded.
 * A new window starts the list at its first page again.
 */
import type { Command } from '../core/commands.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { meaningMarkup } from '../core/meanings.ts'
import { closeDialog, openDialog } from '../core/page/dialogs.ts'
import { toast } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { render } from '../core/page/render.ts'
import { latest, pinPage } from '../core/pin.ts'
import { REVIEW_HISTORY_DAYS } from '../core/settings/choices.ts'
import { saveStudyPreferenceChanges } from '../core/settings/settings.ts'
import { state } from '../core/state.ts'
import { saveState } from '../core/store/save.ts'
import { dropStudySession } from '../learning/drop-session.ts'
import { currentStudyContentByIdentity } from '../learning/item-content.ts'
import { historicalDueProgressEntries, reviewActivityStudyDay, reviewHistoryRangeLabel } from '../learning/lists.ts'
import type { ProgressEntryRecord } from '../learning/progress.ts'
import { hydrateProgressStudyItems } from '../study/content/hydrate.ts'

// The window

const CHOICES = [...REVIEW_HISTORY_DAYS.filter(days => days > 0), 0] as const

/** The sheet in which the review-history window is chosen. */
export function showReviewHistorySettings() {
  // The current choice is marked as pressed and gets a check mark. In CHOICES the 0, which sets no
  // limit, comes after the numbers of days.
  const chosen = state.settings.reviewHistoryDays
  openDialog(
    '复习历史范围',
    html`<p class="note">按最近一次学习、复习或到期的日期计算。范围外的到期词保留在历史积压中。</p>
      <div class="choices">${CHOICES.map(
        days => html`<button type="button" data-review-history-days="${days}" aria-pressed="${String(days === chosen)}">
          ${reviewHistoryRangeLabel(days)}${days === chosen && icon('check')}
        </button>`,
      )}</div>`,
  )
}

/** Sets the window. A review under way was built with the old one and ends. */
export function setReviewHistoryDays(value: unknown) {
  // The value comes from a data attribute as text, so both sides are compared as strings: "0"
  // finds 0. Anything that isn't on offer finds nothing and changes nothing.
  const days = REVIEW_HISTORY_DAYS.find(choice => String(choice) === String(value))
  // Compared with undefined because 0 is a valid choice that a test for falsy values would throw
  // away.
  if (days === undefined) return
  const { study, ui } = state
  // The old page number counted through a list that the new window changes.
  ui.reviewBacklogPage = 0
  ui.homeFirstFrame = null
  // Sessions of other modes go on.
  if (study.session && ['review', 'history'].includes(study.session.mode)) {
    dropStudySession()
  }
  // Has to come before render(), since the backlog is drawn from the setting.
  saveStudyPreferenceChanges({ reviewHistoryDays: days })
  closeDialog()
  render()
  toast(`主复习范围：${reviewHistoryRangeLabel()}`)
}

// The backlog

const PAGE_SIZE = 40
/**
 * Shared by all calls of renderReviewBacklog, so that a later call outdates the earlier ones.
 */
const drawing = latest()

/**
 * Gives nothing while an item's content isn't loaded. The check for completeness and the rows both
 * rely on that.
 */
const contentOf = ({ identity, progress }: ProgressEntryRecord) => currentStudyContentByIdentity(identity, progress)

/** The due items outside the window. What a page's items mean is loaded when it is shown. */
export async function renderReviewBacklog(): Promise<void> {
  const newest = drawing()
  const backlog = historicalDueProgressEntries()
  // An empty backlog still counts as one page, which keeps the range below valid. 81 items make 3
  // pages.
  const pages = Math.max(1, Math.ceil(backlog.length / PAGE_SIZE))
  // The list may have shrunk since the number was stored: a stored 5 becomes 2 when there are 3
  // pages, and -1 becomes 0.
  const page = Math.min(Math.max(0, state.ui.reviewBacklogPage), pages - 1)
  // Written back before drawing, because listMarkup takes the number from the state and not as an
  // argument.
  state.ui.reviewBacklogPage = page
  const entries = backlog.slice(page * PAGE_SIZE, (page + 1) * PAGE_SIZE)
  // Builds the markup anew at each call, so the second drawing finds the content loaded in
  // between. The entries themselves stay those of the first.
  const draw = (status: Markup | false) => drawPage(backlogMarkup(backlog.length, entries, pages, status))

  // True for an empty page as well, so nothing is loaded then.
  const complete = entries.every(contentOf)
  draw(!complete && html`<p class="muted" role="status">正在读取词条资料…</p>`)
  if (complete) return
  const samePage = pinPage()
  let failed = false
  try {
    await hydrateProgressStudyItems(entries)
  } catch {
    // Not rethrown: the rows that could be loaded are still drawn, with the failure above them.
    failed = true
  }
  // Draws only if no later call has begun and the learner is still on this page. Otherwise old
  // rows would cover newer ones or another page.
  if (newest() && samePage()) draw(failed && FAILURE)
}

/**
 * The button runs renderReviewBacklog again, on the same page of the list.
 */
const FAILURE = html`<p class="muted" role="alert">部分词条资料暂不可用，请联网后重试。
  <button class="button text compact" type="button" data-action="retry-review-backlog">重试</button></p>`

/**
 * `total` counts the whole backlog, while `entries` holds one page of it.
 */
const backlogMarkup = (total: number, entries: readonly ProgressEntryRecord[], pages: number, status: Markup | false): Markup =>
  html`<header class="page-head"><h1 class="page-title">历史积压</h1><p>${total} 个范围外的到期词</p></header>
    <div class="backlog"><section class="card summary">
      <b>当前主复习：${reviewHistoryRangeLabel()}</b>
      <p>这些词不会挤进今日主复习，学习记录始终保留。</p>
      <button class="button text compact" type="button" data-action="review-history-settings">调整复习历史范围 ›</button>
    </section>
    ${total > 0 ? listMarkup(entries, pages, status) : emptyMarkup()}</div>`

/**
 * With 0 there is no outside of the window, so the text says that everything due is in the main
 * review.
 */
const emptyMarkup = () =>
  html`<div class="empty">${icon('check')}<b>${
    state.settings.reviewHistoryDays === 0 ? '已选择不限制，全部到期词都已纳入主复习' : '暂无历史积压'
  }</b></div>`

function listMarkup(entries: readonly ProgressEntryRecord[], pages: number, status: Markup | false): Markup {
  const page = state.ui.reviewBacklogPage
  // Pages count from 0 and are shown from 1. On the first of 3 the back button points to -1 and is
  // disabled, the label reads "1 / 3", and the next button points to 1.
  const turn = (to: number, label: string) =>
    html`<button class="button secondary compact" type="button" data-review-backlog-page="${to}" ${(to < 0 || to >= pages) && html`disabled`}>${label}</button>`
  return html`<button class="button primary" type="button" data-room="study" data-start-study="history">复习历史积压</button>
    ${status}
    <div class="list">${entries.map(entryMarkup)}</div>
    ${pages > 1 && html`<nav class="pager" aria-label="分页">${turn(page - 1, '上一页')}<span>${page + 1} / ${pages}</span>${turn(page + 1, '下一页')}</nav>`}`
}

function entryMarkup(record: ProgressEntryRecord): Markup {
  // Without content the row still shows when the item was last studied, which comes from the
  // progress record, but it has no button for reading aloud.
  const item = contentOf(record)
  return html`<div class="row">
    <div class="label">
      ${item ? html`<b lang="en">${item.word}</b>` : '词条资料待加载'}
      ${item ? html`<span class="meaning">${meaningMarkup(item)}</span>` : html`<small>学习记录已保留，联网后可查看</small>`}
      <small>上次学习 ${reviewActivityStudyDay(record.progress)}</small>
    </div>
    ${item && html`<button class="icon-button" type="button" data-speak="${item.word}" aria-label="朗读${item.word}">${icon('speaker', 'small')}</button>`}
  </div>`
}

function turnTo(page: number) {
  // Stored unchecked: renderReviewBacklog brings it into range when it draws.
  state.ui.reviewBacklogPage = page
  saveState()
  render()
  // The new page is read from its top, and "instant" overrides smooth scrolling set in a
  // stylesheet.
  window.scrollTo({ top: 0, behavior: 'instant' })
}

export const reviewHistoryCommands: Command[] = [
  { on: '[data-action="review-history-settings"]', run: showReviewHistorySettings },
  { on: '[data-review-history-days]', run: choice => setReviewHistoryDays(choice.dataset.reviewHistoryDays) },
  { on: '[data-review-backlog-page]', run: button => turnTo(Number(button.dataset.reviewBacklogPage)) },
  { on: '[data-action="retry-review-backlog"]', run: renderReviewBacklog },
]
