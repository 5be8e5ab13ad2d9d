/*
 * Draws the lists of user word books and the page of one of them, and answers the clicks there.
 * Each draw shows what userWordbookCatalog, openedWordbook and state.library hold at that moment;
 * where something is lacking or stale, it queues a read as a microtask, and the read draws the
 * page again. A click on a book puts its id, kind and revision into state.library before
 * navigating, because the page of one book looks for its subject there. That page and
 * bringSelected then take turns until the content is there, a read has failed, or the reader is
 * sent back to the lists.
 */
import type { MatchStatus, UserWordbook, WordbookSourceType } from '../../cloud/wordbooks.ts'
import type { Command } from '../../core/commands.ts'
import { drawPage, html, type Markup } from '../../core/markup.ts'
import { failureMarkup, loadingMarkup, titleMarkup, toast } from '../../core/page/display.ts'
import { navigateTo } from '../../core/page/navigate.ts'
import { render } from '../../core/page/render.ts'
import { icon } from '../../core/page/room-icons.ts'
import { openedRoom, openRoom } from '../../core/rooms.ts'
import { hasTeachingWorkspace, isGuestMode, ownWordbookLabel } from '../../core/routes.ts'
import { state } from '../../core/state.ts'
import { saveState } from '../../core/store/save.ts'
import type { StudyItem } from '../../engine/types.ts'
import { wordbookAssignmentState } from '../../learning/assignment.ts'
import { hasActiveUserWordbookStudy } from '../../learning/current-book.ts'
import { userWordbookPreviewMatchLabel } from '../import/import-preview.ts'
import {
  loadUserWordbookCatalog,
  pendingUserWordbookDeletions,
  refreshUserWordbookCatalog,
  selectedUserWordbook,
  selectUserWordbook,
  userWordbookById,
  userWordbookCatalog,
  userWordbookRevisionId,
  type WordbookKind,
} from './user-wordbooks.ts'
import { loadUserWordbookDetails, openedWordbook } from './wordbook-items.ts'

/** The lists of own and assigned word books, and the page of one of them. */

const retry = (action: string) => html`<button class="button secondary" type="button" data-action="${action}">重试</button>`

// The lists

const MATERIALS: Record<WordbookSourceType, string> = {
  pasted_pairs: '粘贴导入',
  article: '文章导入',
  txt: 'TXT 导入',
  text_pdf: '文字 PDF',
  image_ocr: '图片 OCR',
  scan_pdf_ocr: '扫描 PDF',
}

/** The head of the books page, whichever list it shows. */
export function booksHeadMarkup(): Markup {
  const { wordbookSection } = state.library
  // The keys are the values of wordbookSection that chooseSection reads back from the clicked tab,
  // and their order is the order of the tabs. Without a teaching workspace the spread adds no key,
  // so the tab for assigned books is absent.
  const sections = { official: '官方词书', personal: ownWordbookLabel(), ...(hasTeachingWorkspace() && { assigned: '老师布置' }) }
  return html`<header class="page-head"><h1 class="page-title">词书</h1>
      <button class="button text compact" type="button" data-action="import-material">材料导入</button>
      <button class="button secondary compact" type="button" data-action="create-user-wordbook">＋ 创建</button></header>
    <div class="tabs" role="tablist" aria-label="词书来源">${Object.entries(sections).map(
      ([section, label]) =>
        html`<button type="button" role="tab" aria-selected="${String(section === wordbookSection)}" data-wordbook-section="${section}">${label}</button>`,
    )}</div>`
}

function bookMarkup(book: UserWordbook, kind: WordbookKind): Markup {
  const { id, title, audience, revision, source_type, archived_at, assignment } = book
  // The button carries this revision so that open can look for exactly the one that was drawn. If
  // the list has moved on to another revision since, the lookup finds nothing and the list is read
  // again.
  const revisionId = userWordbookRevisionId(book)
  const { activeUserWordbookId, activeUserRevisionId } = state.library
  // Both ids must agree: while revision r1 is being studied and the list already has r2 of the
  // same book, the row gets neither the tick nor aria-current.
  const inStudy = hasActiveUserWordbookStudy() && activeUserWordbookId === id && activeUserRevisionId === revisionId
  // A book that comes without its revision record still gets a line, reading 0 词 · v1.
  const size = `${revision?.item_count ?? 0} 词 · v${revision?.version_no ?? 1}`
  const due = assignment?.due_date ? `截止 ${assignment.due_date}` : '长期有效'
  return html`<button class="row book" type="button" data-open-user-wordbook="${id}" data-user-wordbook-kind="${kind}" data-user-revision="${revisionId}" ${inStudy && html`aria-current="true"`}>
    <span class="cover">${kind === 'assigned' || audience === 'teacher' ? '师' : '我'}</span><b>${title || '未命名词书'}</b>
    <small>${
      assignment
        ? html`<span>${size} ·</span> <span>每日 ${assignment.daily_new_words} 词 · ${due}</span>`
        : [size, MATERIALS[source_type] ?? '自建词书', archived_at && '已归档'].filter(Boolean).join(' · ')
    }</small>
    ${inStudy ? icon('check') : icon('next', 'small')}
  </button>`
}

const skeleton = html`<div class="row book"><i class="skeleton cover"></i><b><i class="skeleton"></i></b><small><i class="skeleton"></i></small></div>`
/**
 * The sentence is what a screen reader announces; the two placeholder rows are hidden from it.
 */
const loadingList = html`<p class="muted" role="status">正在读取词书...</p><div class="list own-books" aria-hidden="true">${skeleton}${skeleton}</div>`

function emptyMarkup(kind: WordbookKind): Markup {
  const [title, hint] =
    kind === 'personal'
      ? [`还没有${ownWordbookLabel()}`, '粘贴英文和中文释义，即可创建。']
      : ['暂无老师布置的词书', '老师布置后会显示在这里。']
  return html`<div class="empty">${icon('books')}<b>${title}</b><p>${hint}</p></div>`
}

const notice = (text: string, button: Markup) =>
  html`<p class="notice warning" role="status">${icon('alert', 'small')}<span>${text}</span>${button}</p>`
const readAgain = html`<button class="button text compact" type="button" data-action="retry-user-wordbooks">重试</button>`

function deletionsMarkup(booksFailed: boolean): Markup {
  // With the line broken one notice is enough.
  if (!pendingUserWordbookDeletions && booksFailed) return html``
  // Here the books themselves have not failed, but the deletions could not be told. Once they are
  // known, an empty list gives no notice and three ids give three, each with a button for its own
  // book.
  if (!pendingUserWordbookDeletions) return notice('删除清理状态读取失败', readAgain)
  return html`${pendingUserWordbookDeletions.map(id =>
    notice(
      '词书删除清理未完成',
      html`<button class="button text compact" type="button" data-room="sync" data-action="retry-delete-user-wordbook" data-wordbook-id="${id}">重试清理</button>`,
    ),
  )}`
}

/** The lists have been read anew since they were opened. */
let upToDate = false
/**
 * Clears only the mark, not the shelves: the next draw can show the books it has at once while the
 * lists are read anew behind them.
 */
export const leaveUserWordbookCatalog = () => {
  upToDate = false
}

/** Draws the books page with the learner's own books, or with those that teachers gave. */
export function renderUserWordbookCatalog(kind: WordbookKind) {
  // The read below is queued, not called, because loadUserWordbookCatalog draws the page itself
  // before it returns and would start a second draw inside this one. If a read is already running,
  // refreshUserWordbookCatalog joins it.
  const { status, books, error } = userWordbookCatalog[kind]
  // They are forgotten when the learning history begins anew.
  if (!upToDate || status === 'idle') queueMicrotask(refreshUserWordbookCatalog)
  // Set before the queued read begins. That read draws this page again, and with the mark still
  // false every such draw would ask for another read, without end.
  upToDate = true
  // Tells a real zero from a list that is not there yet. While loading with no books the skeleton
  // appears and no count; once ready with no books, the count is 0 and the empty card appears.
  const known = status === 'ready' || books.length > 0 || isGuestMode()
  // An error with books on the shelf keeps the list and adds the cache notice; an error without
  // books gives the failure card instead. Only the personal list tells of unfinished deletions.
  drawPage(html`${booksHeadMarkup()}
    <div class="section-head"><h2>${kind === 'personal' ? ownWordbookLabel() : '老师布置'}</h2>${known && html`<span>${books.length} 本</span>`}</div>
    <div class="stack">
      ${kind === 'personal' && deletionsMarkup(status === 'error')}
      ${status === 'error' && books.length > 0 && notice('当前显示本机缓存', readAgain)}
      ${
        books.length > 0
          ? html`<div class="list own-books">${books.map(book => bookMarkup(book, kind))}</div>`
          : status === 'error'
            ? html`<div class="card">${failureMarkup('词书读取失败', error, retry('retry-user-wordbooks'))}</div>`
            : known
              ? html`<div class="card">${emptyMarkup(kind)}</div>`
              : loadingList
      }
    </div>`)
}

/**
 * The section is changed before anything is drawn, since the head marks its tab from the state.
 * Clearing the mark makes the newly chosen list be read anew, even when the books page is already
 * open.
 */
function chooseSection({ dataset }: HTMLElement) {
  state.library.wordbookSection = dataset.wordbookSection as typeof state.library.wordbookSection
  leaveUserWordbookCatalog()
  if (state.route !== 'books') return navigateTo('books')
  saveState()
  render()
}

async function open({ dataset }: HTMLElement) {
  const kind = dataset.userWordbookKind as WordbookKind
  // The lookup uses the kind, id and revision as they were drawn, so a list that was replaced
  // between the draw and the click may no longer have the book. The lists are then read by force
  // and the reader stays where they are.
  const book = userWordbookById(dataset.openUserWordbook!, kind, dataset.userRevision)
  if (!book) {
    toast('词书列表已更新，请重试')
    return loadUserWordbookCatalog(true)
  }
  // The selection must come before navigateTo, because renderUserWordbookDetail finds its book
  // through it. If that draw also queues bringSelected, the content is still read once:
  // loadUserWordbookDetails returns early when the same revision is loading or ready.
  selectUserWordbook(kind, book.id, userWordbookRevisionId(book))
  navigateTo('user-wordbook')
  await loadUserWordbookDetails(book)
}

// One book

const MOST_LISTED = 200

function itemMarkup({ contentType, revisionItemId, word, meaning, matchStatus }: StudyItem): Markup {
  // An unmatched entry has its label fixed here; for the others the match status decides the
  // label.
  const own = contentType === 'unmatched'
  return html`<button class="row" type="button" data-room="study" data-action="open-user-wordbook-item" data-revision-item-id="${revisionItemId}">
    <span class="label"><b lang="en">${word}</b><small>${meaning || '暂无释义'}</small></span>
    <span class="match${own && ' none'}">${own ? '未匹配' : userWordbookPreviewMatchLabel(matchStatus as MatchStatus)}</span>
  </button>`
}

function planMarkup(assignment: NonNullable<UserWordbook['assignment']>): Markup {
  const { label, taskActive, dailyNewWords } = wordbookAssignmentState(assignment)
  const { start_date, due_date } = assignment
  return html`<section class="card plan"><b>每日 ${dailyNewWords} 词</b><span class="state${taskActive && ' busy'}">${label}</span>
    <small><span>${start_date} 起${due_date && ' ·'}</span> ${due_date && html`<span>截止 ${due_date}</span>`}</small></section>`
}

/** What a teacher does with the book; the room that knows it may still be closed. */
function teachingMarkup(book: UserWordbook) {
  // On the first draw the room may not be open, so nothing is returned and opening it draws the
  // page again, provided the reader is still there. A failure to open is only logged, and the rest
  // of the page works without this part.
  const teaching = openedRoom('teaching')
  if (!teaching) void openRoom('teaching').then(() => state.route === 'user-wordbook' && render(), console.warn)
  return teaching?.teacherWordbookManagementMarkup(book)
}

/** Why the book can't be studied; empty when it can. */
function hindrance({ assignment, archived_at }: UserWordbook): string {
  // For an assigned book the assignment alone decides, and archived_at is not looked at. The text
  // returned here both disables the study button and becomes its label.
  if (assignment) return wordbookAssignmentState(assignment).canStudy ? '' : '任务尚未开始'
  return archived_at ? '词书已归档' : ''
}

function pageMarkup(book: UserWordbook): Markup {
  const { items, error } = openedWordbook
  const { title, revision, assignment, archived_at, owner_id } = book
  // With 250 entries of which 30 are unmatched, the figures read 250, 220 and 30. They count all
  // entries, although the list below is cut off at MOST_LISTED.
  const own = items.filter(({ contentType }) => contentType === 'unmatched').length
  const figures = { 全部词条: items.length, 已匹配: items.length - own, 用户词条: own }
  const hindered = hindrance(book)
  // With 250 entries this is 50 and the note names them; with 200 or fewer it is zero or negative,
  // and the note is left out.
  const more = items.length - MOST_LISTED
  // Governs archiving, deleting and the teaching part. A book that came with an assignment never
  // counts as one's own here, and an archived own book loses the archive button but keeps the
  // delete button.
  const mine = !assignment && owner_id === state.cloudProfile?.id
  return html`<article class="word-book">
    <header class="page-head"><h1 class="page-title">${title || '未命名词书'}</h1>${assignment && html`<p>老师布置 · v${revision?.version_no ?? 1}</p>`}</header>
    <section class="card"><dl class="figures">${Object.entries(figures).map(([label, count]) => html`<div><dt>${label}</dt><dd>${count}</dd></div>`)}</dl></section>
    ${assignment && planMarkup(assignment)}
    ${mine && book.audience === 'teacher' && teachingMarkup(book)}
    ${error && html`<p class="notice warning" role="status">${icon('offline', 'small')}<span>${error}</span></p>`}
    <div class="list" data-scroll>${items.slice(0, MOST_LISTED).map(itemMarkup)}</div>
    ${more > 0 && html`<p class="muted rest">另有${more}个词条，将在学习队列中按顺序出现</p>`}
    ${mine && !archived_at && html`<button class="button text wide" type="button" data-room="sync" data-action="archive-user-wordbook">归档词书</button>`}
    <footer class="action-bar"><button class="button primary" type="button" data-room="study" data-action="start-user-wordbook-study" ${
      hindered && html`disabled`
    }>${hindered || '开始学习'}</button></footer>
    ${mine && html`<button class="button text wide danger" type="button" data-room="sync" data-action="delete-user-wordbook">删除词书</button>`}
  </article>`
}

/** The chosen book as the lists have it. An own one may have been saved anew since it was chosen. */
function chosenBook(): UserWordbook | null {
  // The exact revision is tried first. If r1 was chosen and the list now has r2, an own book is
  // found by its id alone, while an assigned one gives null, so its reader is not moved to another
  // revision unasked.
  const { selectedUserWordbookId: id, selectedUserWordbookKind: kind } = state.library
  return selectedUserWordbook() ?? (kind === 'personal' ? userWordbookById(id, kind) : null)
}

/** Draws the page of the chosen book. */
export function renderUserWordbookDetail() {
  const { selectedUserWordbookId: id, selectedUserRevisionId, selectedUserWordbookKind: kind } = state.library
  const { book, status, error } = openedWordbook
  const chosen = chosenBook()
  // The revision in the list goes before the stored one, so a newer own revision makes the opened
  // content count as another book. Until the lists are read, the stored one serves.
  const revisionId = chosen ? userWordbookRevisionId(chosen) : (selectedUserRevisionId ?? '')
  const opened = book?.id === id && openedWordbook.revisionId === revisionId
  // A book whose content failed still counts as opened, so no read is queued for it and a failure
  // doesn't repeat itself on each draw; the retry button starts the next attempt.
  if (!opened) queueMicrotask(bringSelected)
  // The fields from the list win over those kept with the content. When the list lacks the book,
  // spreading null changes nothing and the content is shown as it was read.
  if (opened && status === 'ready') return drawPage(pageMarkup({ ...book!, ...chosen }))
  const list = userWordbookCatalog[kind ?? 'personal']
  // The button follows what failed: the content of the opened book, or else the list in which the
  // book would have to be found.
  const failure =
    opened && status === 'error' ? retry('retry-user-wordbook-items') : list.status === 'error' && retry('retry-user-wordbooks')
  drawPage(html`${titleMarkup((opened && book?.title) || '词书详情')}
    ${failure ? failureMarkup('内容读取失败', opened ? error : list.error, failure) : loadingMarkup('正在读取词书内容...')}`)
}

/** Reads the chosen book, after the lists if need be: each step draws the page anew. Without the book the reader goes back to the lists. */
async function bringSelected() {
  // This runs after the draw that queued it, and the reader may have left the page by then.
  if (state.route !== 'user-wordbook') return
  const { selectedUserWordbookId: id, selectedUserWordbookKind: kind } = state.library
  const book = chosenBook()
  if (book) {
    // Stores the revision that was found, which may be newer than the chosen one, so that the
    // selection and the opened content name the same revision.
    selectUserWordbook(kind ?? 'personal', book.id, userWordbookRevisionId(book))
    return loadUserWordbookDetails(book)
  }
  const { status } = userWordbookCatalog[kind ?? 'personal']
  // Reading the lists draws the page again, and that draw leads back here with a new status. While
  // they load or after they failed, the next line leaves the page as it is; only a ready list
  // proves that the book is gone.
  if (id && status === 'idle') return loadUserWordbookCatalog()
  if (id && status !== 'ready') return
  // Without a chosen id there is no book to report as missing, so the reader goes back without a
  // message.
  if (id) toast('词书列表已更新，请重试')
  navigateTo('books', { recordParent: false })
}

export const userWordbookCommands: Command[] = [
  { on: '[data-wordbook-section]', run: chooseSection },
  { on: '[data-open-user-wordbook]', run: open },
  { on: '[data-action="retry-user-wordbooks"]', run: () => loadUserWordbookCatalog(true) },
  {
    on: '[data-action="retry-user-wordbook-items"]',
    // Force is needed to get past the early return for content that is loading or ready. Before a
    // book has been opened there is nothing to read again.
    run: () => openedWordbook.book && loadUserWordbookDetails(openedWordbook.book, true),
  },
]
