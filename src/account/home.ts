/*
 * Draws the home page from one set of figures, taken either from a stored first frame or counted
 * now. Both pass through `homeMarkup`, so the early page and the later one have the same layout.
 * Counting asks for a ready library and readable records; without them `renderHome` shows a notice
 * instead. When the learner leaves, `keepFirstFrame` stores the figures in `state.ui` under a key
 * of account, study day and book, and `cachedHomeFirstFrame` hands them out again only while a
 * newly made key is equal.
 */
import type { PhraseBookRow, WordbookRow } from '../cloud/content-rows.ts'
import type { Command } from '../core/commands.ts'
import { busyButton } from '../core/forms.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { failureMarkup, toast } from '../core/page/display.ts'
import { icon } from '../core/page/icons.ts'
import { startupPending } from '../core/page/startup.ts'
import { openedRoom } from '../core/rooms.ts'
import { isGuestMode } from '../core/routes.ts'
import { shortcutsMarkup } from '../core/settings/shortcuts.ts'
import { state } from '../core/state.ts'
import { webStoreReady } from '../core/store/persist.ts'
import { type BookMetrics, bookProgressMetrics } from '../learning/counts.ts'
import { BOOKS, bookBadge, currentBookTitle, libraryStatus, PHRASE_BOOKS } from '../learning/current-book.ts'
import { allWeakProgressEntries, reviewHistoryRangeLabel, reviewWindow, unfilteredDueProgressEntries } from '../learning/lists.ts'
import { processedStudyDay } from '../learning/study-day.ts'
import { libraryUnavailableMarkup } from '../library/page-parts.ts'
import { taskSourceLabel } from '../study/learning-task.ts'
import { readUnreadRecords, recordsUnreadable } from '../study/local-state.ts'
import { leftToday, remainingEstimate, studiesPhrases, type TodayTaskMetrics, todayTaskMetrics } from '../study/plan/today.ts'

/** What the page tells; numbers and short texts only. */
interface Figures {
  book: BookMetrics
  task: TodayTaskMetrics
  /** Who has set it; empty for the learner's own. */
  taskSource: string
  /** What else the teacher asks for today. Many never get through all that is due: they hear of it, too. */
  beside?: string
  bookTitle: string
  badge: string
  weakCount: number
  /**
   * Due entries outside the review window: all that are due less those counted in `task`.
   */
  backlogCount: number
}

/** What the page told last: the next start draws it before the learning records are read. */
export interface HomeFirstFrame extends Figures {
  /** For whom, which day and which book: `homePreviewKey` then. */
  key: string
  /** The catalogues, which the start puts back first. */
  books: readonly WordbookRow[]
  phraseBooks: readonly PhraseBookRow[]
}

/**
 * Both the keeping and the reading of a frame call this, so a changed account, study day or book
 * makes the stored frame miss. A part added here makes the frames stored before miss as well.
 */
export function homePreviewKey(): string {
  const { library, cloudProfile } = state
  const { contentType, selectedBookCode, selectedPhraseBookCode, activeUserWordbookId, activeUserRevisionId } = library
  const book = [contentType, selectedBookCode, selectedPhraseBookCode, activeUserWordbookId, activeUserRevisionId]
  // Null and undefined both become an empty string and so give the same key. The JSON array keeps
  // the parts apart: "a", "bc" and "ab", "c" stay different.
  return JSON.stringify([cloudProfile?.id, processedStudyDay(), ...book].map(part => part ?? ''))
}

/** The stored first frame while it is still the right one. */
export function cachedHomeFirstFrame(): HomeFirstFrame | null {
  // A frame without `book` fails as well, since undefined > 0 is false. An empty book or a missing
  // `task` also gives null, and then nothing is drawn early.
  const frame = state.ui.homeFirstFrame
  return state.cloudProfile && frame?.key === homePreviewKey() && frame.book?.total > 0 && frame.task ? frame : null
}

/** Draws the home page; from the first frame while the account's records are still being read. */
export function renderHome(frame: HomeFirstFrame | null = null) {
  // The frame comes before the checks below: it was counted earlier and needs neither the library
  // nor the records.
  if (frame) return drawPage(homeMarkup(frame))
  if (libraryStatus !== 'ready') return drawPage(html`<h1 class="page-title">学习词书</h1>${libraryUnavailableMarkup()}`)
  const reason = recordsUnreadable()
  drawPage(reason ? unreadableMarkup(reason) : homeMarkup(countFigures()))
}

/** What the page would tell now. Null while nobody knows it: the book is on its way, or the learning records can't be read. */
export const homeFigures = (): Figures | null => (libraryStatus === 'ready' && !recordsUnreadable() ? countFigures() : null)

/** The learner leaves, from whatever page: keeps what the home page would tell now. */
export function keepFirstFrame() {
  // Figures counted before the library, the web store and the start-up are done could replace good
  // ones with too low ones. Returning here leaves the former frame in place, and its key decides
  // later whether it still serves.
  if (!state.cloudProfile || libraryStatus !== 'ready' || !webStoreReady() || startupPending()) return
  // The catalogues are stored as they stand now, beside the figures that were counted with them.
  state.ui.homeFirstFrame = { ...countFigures(), key: homePreviewKey(), books: BOOKS, phraseBooks: PHRASE_BOOKS }
}

/**
 * Splits the due entries by the review window: the task gets those inside it, the backlog number
 * is the rest. With 50 due and 30 of them in the window, the task is counted from 30 and
 * `backlogCount` is 20.
 */
function countFigures(): Figures {
  const book = bookProgressMetrics()
  const allDue = unfilteredDueProgressEntries()
  // Made once, then asked for the `active` field of each due entry.
  const inWindow = reviewWindow()
  const due = allDue.filter(({ active }) => inWindow(active))
  // `beside` is undefined while the teaching room isn't opened, and empty when nothing else is
  // asked. Both hide the teacher's note in `taskMarkup`.
  return {
    book,
    task: todayTaskMetrics({ due, book }),
    taskSource: taskSourceLabel(),
    beside: openedRoom('teaching')?.askedBeside().join('、'),
    bookTitle: currentBookTitle(),
    badge: bookBadge(),
    weakCount: allWeakProgressEntries().length,
    backlogCount: allDue.length - due.length,
  }
}

// The parts of the page

const homeMarkup = (figures: Figures): Markup =>
  html`<div class="home">
    <div class="home-main">
      ${greetingMarkup(figures)}
      ${taskMarkup(figures)}
    </div>
    <div class="home-side">
      ${bookMarkup(figures)}
      ${entriesMarkup(figures)}
    </div>
    ${toolsMarkup()}
  </div>`

/**
 * Goes by the clock of the device. Each bound belongs to the next greeting: 5:59 is still night,
 * 6:00 is morning, 14:00 is afternoon and 18:00 is evening.
 */
function greeting(): string {
  const hour = new Date().getHours()
  if (hour < 6) return '夜深了'
  if (hour < 11) return '早上好'
  if (hour < 14) return '中午好'
  return hour < 18 ? '下午好' : '晚上好'
}

function nickname(): string {
  const { display_name: name, email } = state.cloudProfile ?? {}
  return (name || email?.split('@')[0] || '').trim()
}

/** Without the records every figure would be wrong; the tools work all the same. */
function unreadableMarkup(reason: string): Markup {
  // `homeCommands` finds this button by its `data-action`; the two must change together.
  const retry = html`<button class="button secondary" type="button" data-action="retry-records">重试</button>`
  return html`<div class="home">
    ${failureMarkup('学习进度暂时看不到', reason, retry)}
    ${toolsMarkup()}
  </div>`
}

/**
 * `of` is compared with undefined and not tested for truth, so that a total of 0 still shows as
 * "/0".
 */
const figureMarkup = (label: string, value: number | string, of?: number) =>
  html`<p class="figure"><span>${label}</span><b>${value}</b>${of !== undefined && html`<small>/${of}</small>`}</p>`

/**
 * `bookComplete` decides the spoken label, the two figures and the first button alike, so they
 * tell the same story: either the day's new words or the finished book.
 */
function greetingMarkup({ book, task, bookTitle }: Figures): Markup {
  const name = nickname()
  const hello = name ? `${name}，${greeting()}` : greeting()
  const today = `今天稳稳向前，${task.newLabel}${task.newCount}/${task.target}，待复习（含逾期）${task.due}`
  // With nothing due the review button is disabled for learners, but guests can still press it.
  return html`<section aria-label="${hello}，${task.bookComplete ? `${bookTitle}初学已经完成` : today}">
    <h1 class="page-title">${name ? `${hello}！` : hello}</h1>
    <div class="today">
      ${
        task.bookComplete
          ? [figureMarkup('整本初学', book.learned, book.total), figureMarkup('当前状态', '初学完成')]
          : [figureMarkup('今日新学', task.newCount, task.target), figureMarkup('待复习', task.due)]
      }
      ${task.bookComplete ? reviewBookMarkup : newButtonMarkup(task)}
      <button class="button secondary" type="button" data-room="study" data-home-study="review"${
        task.due === 0 && !isGuestMode() && html` disabled`
      }>复习</button>
    </div>
  </section>`
}

/**
 * Depends on no figure or setting, so one constant serves every drawing.
 */
const reviewBookMarkup = html`<button class="button primary" type="button" data-room="practice" data-action="book-review">全书复习</button>`

/** New items while the day's task has some; then an extra batch. */
function newButtonMarkup({ pendingNewQueue }: Figures['task']): Markup {
  // The extra batch is offered only once this queue is empty. Its size comes from the settings and
  // stands both in the label and in `data-count`, so the button says what it carries.
  if (pendingNewQueue > 0) return html`<button class="button primary" type="button" data-room="study" data-home-study="new">新学</button>`
  const batch = state.settings.extraBatch
  return html`<button class="button primary" type="button" data-room="study" data-action="add-more" data-count="${batch}">
    再学 ${batch} ${studiesPhrases() ? '组' : '个'}
  </button>`
}

const sectionHead = (title: string, note: string) => html`<div class="section-head"><h2>${title}</h2><span>${note}</span></div>`

/**
 * Shows the day's task, whereas `bookMarkup` shows the book as a whole; their percentages come
 * from different metrics and may differ.
 */
function taskMarkup({ book, task, taskSource, beside }: Figures): Markup {
  const { bookComplete, complete, due, percent } = task
  // `complete` is asked first, since a finished book can still have reviews open today. If the
  // teacher asks for more, the finished task is claimed for this book alone, because the note
  // further down lists the rest.
  const head = complete ? (beside ? '这本词书今天已完成' : '今日任务已完成 ✓') : bookComplete ? '继续完成今天的复习' : '继续完成今天的目标'
  const entry = (label: string, value: number, of?: number) =>
    html`<div><dt>${label}</dt><dd>${value}${of !== undefined && html`<small>/${of}</small>`}</dd></div>`
  // One `percent` feeds both the heading and the width of the bar. The note on all books appears
  // only if they add something: with 10 new here and 14 in all it shows 14, with 10 and 10 it
  // stays away.
  return html`${sectionHead('今日任务', `${percent}%`)}
    <section class="card task">
      ${!bookComplete && taskSource && html`<p class="note">${taskSource}</p>`}
      <p class="head"><b>${head}</b><span>${remainingEstimate(task)}</span></p>
      <i class="bar" style="--value:${percent}%"></i>
      <dl class="figures">
        ${bookComplete ? entry('整本初学', book.learned, book.total) : entry('今日新学', task.newCount, task.target)}
        ${entry('今日复习', task.reviewCompletedCount, task.reviewTarget)}
        ${bookComplete ? entry('待复习', due) : entry('剩余任务', leftToday(task))}
      </dl>
      ${
        beside &&
        html`<p class="note">只计当前词书。老师今天还布置了：${beside}</p>
          <button class="button secondary compact" type="button" data-route="people">打开任务</button>`
      }
      ${task.newInAll > task.newCount && html`<p class="note">今天在全部词书中共新学 ${task.newInAll}</p>`}
      ${due > 0 && html`<p class="note">待复习含今日到期 ${task.dueToday} · 逾期 ${task.overdue}</p>`}
    </section>`
}

/**
 * Besides the name and badge, everything here comes from `book`, which `countFigures` also hands
 * to the task metrics.
 */
const bookMarkup = ({ book, bookTitle, badge }: Figures): Markup =>
  html`${sectionHead(studiesPhrases() ? '当前词组书' : '当前词书', `${book.percent}%`)}
    <button class="card book" type="button" data-route="quick">
      <span class="cover">${badge}</span>
      <b>${bookTitle}</b>
      <small><span>初学 ${book.learned}/${book.total} ·</span> <span>已掌握 ${book.mastered} ·</span> <span>待复习 ${book.due}</span></small>
      <i class="bar thin" style="--value:${book.percent}%"></i>
    </button>`

/** Weak words, and the backlog when there is one; first, beside a finished book, the way to another one. */
function entriesMarkup({ weakCount, backlogCount, task }: Figures): Markup {
  // `opens` is a whole attribute, already Markup, which goes into the button's tag and says where
  // the row leads.
  const entry = (opens: Markup, title: string, note: string, count: number) =>
    html`<button class="row" type="button" ${opens}>
      <span class="label">${title}<small>${note}</small></span><span class="value">${count} 词</span>${icon('next', 'small')}
    </button>`
  // The row for weak words stays even at a count of 0; the backlog row needs at least one entry.
  return html`<div class="list">
    ${
      task.bookComplete &&
      html`<button class="row" type="button" data-room="library" data-wordbook-section="official">
        <span class="label">选择其他词书<small>这本没有新词了，换一本接着学</small></span>${icon('next', 'small')}
      </button>`
    }
    ${entry(html`data-route="weak-words"`, '重点加强', '按近期错误、掌握状态和复习进度自动更新', weakCount)}
    ${
      backlogCount > 0 &&
      entry(html`data-route="review-backlog"`, '历史积压', `超出${reviewHistoryRangeLabel()}的到期词，学习记录仍保留`, backlogCount)
    }
  </div>`
}

/**
 * The button is busy while the reading runs. Whether it worked is asked afterwards from
 * `recordsUnreadable`, the same check that `renderHome` uses; only a failure is told here.
 */
async function retry(button: HTMLElement) {
  const release = busyButton(button)
  await readUnreadRecords()
  release()
  if (recordsUnreadable()) toast('本机记录读取失败，请重试')
}
export const homeCommands: Command[] = [{ on: '[data-action="retry-records"]', run: retry }]

/**
 * A function and not a constant, since the learner's order of shortcuts is read at each drawing.
 * It takes no figures, so the page for unreadable records can use it too.
 */
const toolsMarkup = () =>
  html`<div class="home-tools">${sectionHead('快捷工具', '长按拖动')}${shortcutsMarkup(state.settings.homeShortcutOrder)}</div>`
