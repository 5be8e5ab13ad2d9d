/*
 * Draws the practice with confusable words and the list of its favourites, and answers the taps on
 * them. `view` says which of three screens is shown, and `show` changes it, closes the open group
 * and draws anew. Drawing opens the run that belongs to the view when the shared `practice` holds
 * another one. The run and its place are kept by `practice.ts`; only the view and the open group
 * are kept here.
 */
import { type Command, isFirstTap } from '../core/commands.ts'
import { drawPage, html, type Markup } from '../core/markup.ts'
import { titleMarkup } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { render } from '../core/page/render.ts'
import { icon } from '../core/page/room-icons.ts'
import { onAccountSwitch } from '../core/state.ts'
import { type ConfusionQuestion, confusionLibrary } from '../study/confusions.ts'
import { memberOf } from './confusion-answer.ts'
import { favoriteMarkup } from './grammar-pages.ts'
import { dataOr, retry } from './loading.ts'
import { figuresMarkup, openAt, openPractice, practice, practiceCommands, practiceMarkup, questionOf } from './practice.ts'
import { favoriteIds } from './run-store.ts'

/** Practice with words that are easily confused: all questions, or the favourites. */

let view: 'practice' | 'favorites' | 'favorites-practice' = 'practice'
/** The question whose group is open. */
let openGroup = ''
/**
 * Back to the first screen, without drawing. It serves both the change of account and the page's
 * own `leave`.
 */
function leave() {
  view = 'practice'
  openGroup = ''
}
onAccountSwitch(leave)

/**
 * Empty until the library has been read, so callers need no check of their own.
 */
const questions = () => confusionLibrary.value?.questions ?? []
/**
 * In the order of the library; a kept id that no question has any more is passed over.
 */
function favorites(): ConfusionQuestion[] {
  const ids = favoriteIds('confusion')
  return questions().filter(({ id }) => ids.has(id))
}

// Drawing

function renderConfusion() {
  const library = dataOr(confusionLibrary, {
    title: '易错辨析',
    loading: '正在读取题库',
    failed: '题库读取失败',
    retry: 'retry-confusion',
  })
  // `dataOr` has drawn the waiting or failure page by now, and this page is drawn again when the
  // data arrive.
  if (!library) return
  if (view === 'favorites') return renderFavorites()
  // The list has returned above, so anything but `practice` is `favorites-practice` here, whose
  // run has the key `favorites`.
  const key = view === 'practice' ? 'practice' : 'favorites'
  // Both runs of this course share `practice`, so the course alone doesn't tell whether the right
  // one is open.
  if (practice?.course !== 'confusion' || practice.key !== key)
    openPractice('confusion', key, key === 'practice' ? questions() : favorites(), 'never')
  // `practice` is a live import: read here, it is what `openPractice` may just have put there.
  const question = practice && (questionOf(practice) as ConfusionQuestion | undefined)
  if (!practice || !question) return
  const count = favoriteIds('confusion').size
  const member = memberOf(question)
  drawPage(
    practiceMarkup(practice, {
      title: view === 'practice' ? '易错辨析' : '收藏练习',
      badge: '辨析单选',
      tools: html`<button class="button text compact" type="button" data-action="confusion-open-favorites">${count > 0 ? `收藏夹 · ${count}` : '我的收藏'}</button>`,
      answerNote: member && html` ${member.pos} ${member.meaning}${member.tip && html`<br>${member.tip}`}`,
      more: groupMarkup(question),
      leave: view === 'practice' ? '返回首页' : '返回收藏',
      leaveAction: 'confusion-return-overview',
    }),
  )
}

/**
 * What is open is remembered by the question's id, not the group's. Two questions about the same
 * group thus open separately, and the next question starts with its group closed, before the
 * answer is given away.
 */
function groupMarkup({ id, group }: ConfusionQuestion): Markup {
  const isOpen = openGroup === id
  return html`<button class="button text compact" type="button" data-action="toggle-confusion-group" aria-expanded="${String(isOpen)}">${
    isOpen ? '收起本组辨析' : '查看本组辨析'
  }</button>
  ${
    isOpen &&
    html`<ul class="entries">${group.words.map(
      ({ word, pos, meaning, tip }) =>
        html`<li><b lang="en">${word}</b><small>${pos} ${meaning}</small>${tip && html`<span>${tip}</span>`}</li>`,
    )}</ul>`
  }`
}

/**
 * Groups are counted by distinct id: three kept questions about two groups show as 3 and 2. With
 * nothing kept the start button is disabled and a note takes the place of the list.
 */
function renderFavorites() {
  const kept = favorites()
  drawPage(html`<div class="course stack">
    ${titleMarkup('易错辨析 · 收藏')}
    <div class="segmented wide" role="tablist" aria-label="辨析练习">
      <button type="button" role="tab" aria-selected="false" data-action="confusion-open-practice">全部练习</button>
      <button type="button" role="tab" aria-selected="true" data-action="confusion-open-favorites">收藏 · ${kept.length}</button>
    </div>
    <section class="card">${figuresMarkup({ 收藏题目: kept.length, 涉及词组: new Set(kept.map(({ group }) => group.id)).size })}</section>
    <button class="button primary wide" type="button" data-action="confusion-start-favorites" ${kept.length === 0 && html`disabled`}>开始收藏练习 · ${kept.length} 题</button>
    ${
      kept.length > 0
        ? html`<div class="list">${kept.map(({ id, question, group }) =>
            favoriteMarkup('confusion', id, question, group.words.map(({ word }) => word).join(' / '), '辨析单选'),
          )}</div>`
        : html`<div class="empty" role="status">${icon('star')}<b>暂无收藏题目</b></div>`
    }</div>`)
}

// What the learner does

function show(next: typeof view) {
  view = next
  // The same question can turn up in both practices, and its group would otherwise still be open
  // there.
  openGroup = ''
  render()
  window.scrollTo({ top: 0, behavior: 'instant' })
}

/**
 * Without an id it starts from the button, with one from a kept question. If nothing is kept the
 * list is shown instead, and an id that isn't among the favourites does nothing.
 */
function startFavorites(id?: string, afresh: 'completed' | 'always' = 'completed') {
  const kept = favorites()
  if (kept.length === 0) return show('favorites')
  if (id && !kept.some(question => question.id === id)) return
  // The run comes before `show`: drawing then finds the key `favorites` in place and doesn't open
  // it a second time. `openAt` moves within the open run, so it follows.
  openPractice('confusion', 'favorites', kept, afresh)
  if (id) openAt(id)
  show('favorites-practice')
}

function restart() {
  if (view === 'favorites-practice') return startFavorites(undefined, 'always')
  openPractice('confusion', 'practice', questions(), 'always')
  show('practice')
}

/** From the favourites' practice to their list, from there to all questions. */
function handleBack(): boolean {
  // Nothing of its own to go back to; `false` tells the caller that the step wasn't taken here.
  if (view === 'practice') return false
  show(view === 'favorites' ? 'practice' : 'favorites')
  return true
}

function toggleGroup() {
  // An empty id stands for no group, so without a current question everything ends up closed.
  const id = (practice && questionOf(practice)?.id) ?? ''
  openGroup = openGroup === id ? '' : id
  render()
}

export const confusionPages = { confusion: { draw: renderConfusion, leave, back: handleBack } }

export const confusionCommands: Command[] = [
  ...practiceCommands('confusion'),
  { on: '[data-action="toggle-confusion-group"]', run: toggleGroup },
  { on: '[data-action="confusion-open-favorites"]', run: () => show('favorites') },
  { on: '[data-action="confusion-open-practice"]', run: () => show('practice') },
  { on: '[data-action="confusion-start-favorites"]', run: () => startFavorites() },
  { on: '[data-confusion-favorite-question]', run: ({ dataset }) => startFavorites(dataset.confusionFavoriteQuestion) },
  { on: '[data-action="confusion-restart-practice"]', when: isFirstTap, run: restart },
  {
    on: '[data-action="confusion-return-overview"]',
    when: isFirstTap,
    // Goes where the button's label in `renderConfusion` says: home from all questions, the list
    // from the favourites' practice.
    run: () => (view === 'practice' ? navigateTo('home') : show('favorites')),
  },
  { on: '[data-action="retry-confusion"]', run: () => retry(confusionLibrary) },
]
