import { html, type Markup } from '../../core/markup.ts'
import { icon } from '../../core/page/icons.ts'
import { state } from '../../core/state.ts'
import { sessionRemaining, sessionTaskProgress } from '../../engine/session.ts'
import type { StudySession } from '../../engine/types.ts'
import { currentBookCompletionMetrics } from '../../learning/counts.ts'
import { currentBookTitle, currentStudyContextKey } from '../../learning/current-book.ts'
import { globalDueCount, historicalDueProgressEntries } from '../../learning/lists.ts'
import { reviewedToday, studiesPhrases, todayTaskMetrics } from '../plan/today.ts'

// The answer that completed a book

/** The session whose last answer did it, until another session begins or the study screen is left. */
let completedBy = ''

/** Names a session of new items that has come to its end and with it the book's; empty for every other one. */
function naturalBookCompletion(session: StudySession | null): string {
  if (session?.mode !== 'new' || session.studyContextKey !== currentStudyContextKey()) return ''
  const { total, remaining } = sessionTaskProgress(session)
  if (total === 0 || remaining > 0 || sessionRemaining(session) > 0) return ''
  return currentBookCompletionMetrics().complete ? JSON.stringify([session.sessionId, session.studyContextKey]) : ''
}

/** Call it after every step of a session: remembers whether the step has completed the book. */
export function markNaturalBookCompletion(session: StudySession | null) {
  completedBy = naturalBookCompletion(session)
}

export const shouldShowBookCompletion = (session: StudySession | null): boolean =>
  completedBy !== '' && completedBy === naturalBookCompletion(session)

/** The book's end is celebrated once. */
export function forgetBookCompletion() {
  completedBy = ''
}

// What stands at the end of a session

const start = (mode: string, label: string) =>
  html`<button class="button primary wide" type="button" data-start-study="${mode}">${label}</button>`
/** Goes through a finished book once more. */
export const reviewBookButton = (label = '全书复习', primary = true) =>
  html`<button class="button ${primary ? 'primary' : 'secondary'} wide" type="button" data-room="practice" data-action="book-review">${label}</button>`
export const openButton = (route: string, label: string, primary = false) =>
  html`<button class="button ${primary ? 'primary' : 'secondary'} wide" type="button" data-route="${route}">${label}</button>`

/** Shows the published books: who has finished a book of their own may have no other. */
const otherBookButton = (primary = false) =>
  html`<button class="button ${primary ? 'primary' : 'secondary'} wide" type="button" data-room="library" data-wordbook-section="official">选择其他词书</button>`

export const completionCard = (mark: Markup, title: string, summary: string, actions: Markup) => html`<div class="completion">
  <i class="mark" aria-hidden="true">${mark}</i>
  <h1 class="page-title">${title}</h1>
  <p class="muted">${summary}</p>
  <div class="actions">${actions}</div>
</div>`

function bookCompletionMarkup(): Markup {
  const { completed, total } = currentBookCompletionMetrics()
  const due = globalDueCount()
  return html`<section class="completion celebration" aria-label="词书学习完成">
    <i class="mark" aria-hidden="true"><span class="confetti"><i></i><i></i><i></i><i></i><i></i><i></i></span>${icon('star')}</i>
    <h1 class="page-title">词书初学完成</h1>
    <p>《${currentBookTitle()}》</p>
    <p><b>${completed}</b> / ${total} 已完成</p>
    <p class="muted">到期复习照常安排。</p>
    <div class="actions">${due > 0 && start('review', `继续复习 ${due}`)}${reviewBookButton(undefined, due === 0)}${due === 0 && otherBookButton()}${openButton('home', '回到首页')}</div>
  </section>`
}

/** Tells what was achieved, and offers what is left to do. */
export function completionMarkup(session: StudySession | null): Markup {
  const { filter } = state.study
  if (filter === 'new' && shouldShowBookCompletion(session)) return bookCompletionMarkup()
  const { remainingNew, pendingNewQueue, newCount, newInAll, due, bookComplete } = todayTaskMetrics()
  if (filter === 'new' && remainingNew > 0) {
    return completionCard(
      html`!`,
      '新词队列暂时不可用',
      `今日目标还差 ${remainingNew} 个，当前词书并未完成。请重新读取词书后继续，学习进度不会丢失。`,
      html`<button class="button primary wide" type="button" data-action="retry-new-study">重新读取并继续</button>${openButton('books', '查看词书')}`,
    )
  }
  const phrases = studiesPhrases()
  const summary = `今日新学 ${filter === 'new' ? newCount : newInAll}词 · 已复习 ${reviewedToday()}词`
  const done = icon('check')
  const { extraBatch } = state.settings
  const more = html`<button class="button primary wide" type="button" data-action="add-more" data-count="${extraBatch}">再学 ${extraBatch} 个</button>`

  if (filter === 'new') {
    return completionCard(done, phrases ? '今日新词组学习完成' : '今日新词学习完成', summary, bookComplete ? otherBookButton(true) : more)
  }
  if (filter === 'review' && due > 0)
    return completionCard(icon('next'), `还有 ${due} 个词待复习`, summary, start('review', `继续复习 ${due}`))
  const backlog = filter === 'history' ? historicalDueProgressEntries().length : 0
  const titles: Partial<Record<typeof filter, string>> = {
    review: '今日到期复习完成',
    history: '本轮历史积压复习完成',
    quick: '本轮快速筛词完成',
  }
  const learn = pendingNewQueue > 0 ? start('new', phrases ? '学习新词组' : '学习新词') : more
  const next = bookComplete ? reviewBookButton() : learn
  return completionCard(done, titles[filter] ?? '当前队列已完成', summary, backlog > 0 ? start('history', `继续处理 ${backlog}`) : next)
}
