/*
 * Builds the markup of the answer pages from an `AnswerPaper` and keeps no state of its own. A
 * page is a head with either a single message or the list of answers beneath it. Whatever differs
 * between the pages, such as a refresh button or additions to an answer, is handed in by the
 * caller.
 */
import { html, type Markup } from '../core/markup.ts'
import { icon, type RoomIconName } from '../core/page/room-icons.ts'
import type { QuestionDirection } from '../engine/types.ts'
import type { AnswerItem, AnswerPaper } from './assessment.ts'
import { formatCreatedAt } from './paper.ts'

/** What the answer page of the application and the one that opens without an account have in common. */

export const directionLabel = (direction: QuestionDirection) => (direction === 'zh_to_en' ? '中文 → 英文' : '英文 → 中文')

/** When answers that aren't open yet will be. */
export function dictationOpenTimeLabel(time: string | null | undefined) {
  // `new Date(null)` would be a valid day in 1970. `NaN` makes a missing time invalid, like a text
  // that can't be read, and both get the general note.
  const opens = new Date(time || Number.NaN)
  return opens.getTime() ? `预计 ${opens.toLocaleString('zh-CN', { hourCycle: 'h23' })} 开放` : '请等待出题人开放答案'
}

const headMarkup = (title: string, lines: Markup) =>
  html`<header class="page-head"><h1 class="page-title">${title}</h1><p>${lines}</p></header>`

/** A page that has one thing to say. */
export const messageMarkup = (head: Markup, name: RoomIconName, title: string, text: string, button?: Markup | false) =>
  html`<div class="stack">${head}<section class="card"><div class="empty" role="status">${icon(name)}<b>${title}</b><p>${text}</p>${button}</div></section></div>`

export const plainHead = (line: string) => headMarkup('默写答案', html`${line}`)

/**
 * The number of questions and their direction appear only once the paper is open; until then the
 * line just names the opening state.
 */
export function paperHead({ title, createdAt, status, direction, items }: AnswerPaper) {
  const made = createdAt && html`生成时间：${formatCreatedAt(createdAt)}<br>`
  return headMarkup(title, html`${made}${status === 'open' ? `${directionLabel(direction)} · 共 ${items.length} 题` : '开放状态'}`)
}

export const readingMarkup = () =>
  html`<div class="stack">${plainHead('正在验证二维码...')}<section class="card"><div class="empty" role="status"><i class="spinner"></i><p>正在读取答案开放状态</p></div></section></div>`

export const notOpenMarkup = (paper: AnswerPaper, refresh: Markup) =>
  messageMarkup(paperHead(paper), 'timer', '答案暂未开放', dictationOpenTimeLabel(paper.scheduledOpenAt), refresh)

/** A prompt with its answer; `more` is what else stands with them. */
export const answerMarkup = (direction: QuestionDirection, { prompt, answer }: AnswerItem, more?: Markup | false) => {
  // Goes to whichever side is English, the answer for `zh_to_en` and the prompt for `en_to_zh`, so
  // that screen readers can pronounce it properly.
  const english = html`lang="en"`
  return html`<dl>
      <dt>题目</dt><dd ${direction === 'en_to_zh' && english}><b>${prompt}</b></dd>
      <dt>答案</dt><dd ${direction === 'zh_to_en' && english}>${answer}</dd>
    </dl>${more}`
}

export const answersMarkup = ({ items, direction }: AnswerPaper, more?: (item: AnswerItem) => Markup | false) =>
  html`<ol class="list answers">${items.map(
    item => html`<li data-paper-item="${item.id}">${answerMarkup(direction, item, more?.(item))}</li>`,
  )}</ol>`
