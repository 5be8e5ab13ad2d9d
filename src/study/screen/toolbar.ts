import { othersRecord, studyRun } from '../../core/borrowed.ts'
import type { Command } from '../../core/commands.ts'
import { isAndroidClient } from '../../core/host.ts'
import { html, type Markup } from '../../core/markup.ts'
import { icon } from '../../core/page/icons.ts'
import { render } from '../../core/page/render.ts'
import { state } from '../../core/state.ts'
import { studyItemCacheKey } from '../../engine/items.ts'
import { sessionTaskProgress, taskItemsOf } from '../../engine/session.ts'
import type { StudyItem, StudySession } from '../../engine/types.ts'
import { isManualMastered } from '../../learning/mastery.ts'
import { passesOf } from '../card/word-markup.ts'
import { studyContentForQueueItem } from '../content/content.ts'
import { pressMaster } from '../mastery.ts'
import { canCorrectUserWordbookItem } from '../reports/correction.ts'
import { reviewTaskSnapshotForSession } from '../review-round.ts'
import { currentStudyItem } from '../session.ts'
import { starCommands, starMarkup } from './star.ts'

const masterMarkup = (item: StudyItem) => {
  const others = othersRecord()
  if (others && !others.master) return null
  if (item.packPreviewUnresolved) return html`<button class="icon-button" type="button" disabled title="暂未关联学习进度">掌握</button>`
  const mastered = others ? others.isMastered(item) : isManualMastered(item)
  return html`<button class="icon-button" type="button" data-action="study-toggle-master" aria-pressed="${String(mastered)}">${
    mastered ? '已掌握' : '掌握'
  }</button>`
}

/** For entries of the learner's own word books. While an answer is looked at, the button waits in its place; on a phone also before. */
function correctMarkup(item: StudyItem) {
  if (!canCorrectUserWordbookItem(item)) return null
  const { phase } = state.study
  const waits =
    phase === 'FEEDBACK' ? html`disabled` : phase === 'QUESTION' && isAndroidClient() && html`disabled style="visibility: hidden"`
  return html`<button class="icon-button" type="button" data-action="edit-user-wordbook-item" aria-label="编辑" ${waits}>${icon('edit')}</button>`
}

const percent = (part: number, whole: number) => (whole > 0 ? (part / whole) * 100 : 0)

/** A new item takes three passes: the bar moves with each of them, not only at the third. */
function passesDone(session: StudySession): number {
  const underWay = new Set(taskItemsOf(session))
  for (const id of session.completedTaskItemIds) underWay.delete(id)
  // Each once, however often it is still asked.
  const entries = session.queue.filter(entry => underWay.delete(studyItemCacheKey(entry)))
  return entries.flatMap(passesOf).filter(Boolean).length
}

/** How far the task is, and what can be done with the item; without one, what a finished session still offers. */
export function renderStudyToolbar(session: StudySession | null, item: StudyItem | null): Markup {
  if (state.study.previewOnly) {
    return html`<header class="study-toolbar preview">
      <button class="icon-button" type="button" data-action="exit-study" aria-label="返回上一页">${icon('back')}</button>
      <p class="count"><b>词条详情</b></p>
      ${item && correctMarkup(item)}
      ${item && html`<button class="icon-button" type="button" data-action="open-word-feedback">反馈</button>${starMarkup(item)}${masterMarkup(item)}`}
    </header>`
  }
  const run = studyRun()
  const { completed, total } = run?.counts?.() ?? reviewTaskSnapshotForSession(session) ?? sessionTaskProgress(session)
  const begun = percent(completed + (session?.mode === 'new' ? passesDone(session) / 3 : 0), total)
  return html`<header class="study-toolbar">
    ${run?.source && html`<p class="source">${run.source}</p>`}
    <p class="count">${total > 0 && html`<b>${completed} / ${total}</b>`}</p>
    <button class="icon-button" type="button" data-action="review-previous" aria-label="查看上一个单词详情" ${!state.study.previous && html`disabled`}>${icon('undo')}</button>
    ${item && html`${correctMarkup(item)}${starMarkup(item)}${masterMarkup(item)}`}
    <button class="icon-button" type="button" data-action="study-filter" aria-label="学习设置">${icon('more')}</button>
    <i class="bar thin" style="--value:${percent(completed, total)}%;--begun:${begun}%"></i>
  </header>`
}

/** A word that is known is neither taught nor reviewed any more: the session goes on without it. */
function master(button: HTMLElement) {
  const item = studyContentForQueueItem(currentStudyItem())
  if (!item) return
  const others = othersRecord()
  const desiredActive = button.getAttribute('aria-pressed') !== 'true'
  if (others) return others.master?.(item, desiredActive)
  if (pressMaster(item, { desiredActive, advanceStudy: !state.study.previewOnly })) render()
}

export const studyToolbarCommands: Command[] = [{ on: '[data-action="study-toggle-master"]', run: master }, ...starCommands]
