import { studyRun } from '../../core/borrowed.ts'
import { desktop } from '../../core/host.ts'
import { html, type Markup } from '../../core/markup.ts'
import { meaningMarkup } from '../../core/meanings.ts'
import { icon } from '../../core/page/icons.ts'
import { state } from '../../core/state.ts'
import { WORD } from '../../engine/spelling.ts'
import type { StudyItem } from '../../engine/types.ts'
import { type KnownItem, progressFor } from '../../learning/progress.ts'
import { collocationText } from '../content/content.ts'
import { compactPronunciationMarkup } from './pronunciations.ts'

/** Markup that the question, its feedback and the word card share. */

const ONE_LINE = 12

/** So many characters have to fit into a line: all of a word, but half of a longer phrase, which then takes two lines. */
function lineLength(text: string): number {
  if (text.length <= ONE_LINE) return text.length
  const longest = Math.max(...text.split(/\s+/).map(word => word.length))
  return Math.max(longest, Math.ceil(text.length / 2) + 1)
}

/** The English text, as large as its place allows. */
export function studyWordMarkup({ word }: StudyItem): Markup {
  const phrase = /\s/.test(word.trim())
  return html`<h1 class="study-word${phrase && ' is-phrase'}" lang="en" style="--chars:${phrase ? lineLength(word) : word.length}"
    data-current-word="${word}">${word}</h1>`
}

/** A sentence of which every word can be looked up. */
export const exampleSentenceMarkup = (sentence: string): Markup =>
  html`<span data-room="dictionary">${sentence
    .split(WORD)
    .map((part, i) =>
      i % 2 === 1 ? html`<button class="example-word" type="button" data-example-word="${part}">${part}</button>` : part,
    )}</span>`

/** How an item is heard: a word with its transcriptions, a phrase as a whole. */
export const pronunciationMarkup = (item: StudyItem): Markup =>
  html`<p class="ipa" data-pronunciation="${item.contentId}">${
    item.contentType === 'phrase' && !item.completeEntry
      ? html`<button type="button" data-speak="${item.word}" data-accent="${state.settings.accent}">朗读词组${icon('speaker', 'small')}</button>`
      : compactPronunciationMarkup(item)
  }</p>`

const PASSES = ['day0Pass1Completed', 'day0Pass2Completed', 'day0Pass3Completed'] as const

/** Which of its three passes an item has behind it. */
export function passesOf(item: KnownItem): boolean[] {
  const run = studyRun()
  const progress = run ? run.progressOf?.(item) : progressFor(item)
  return PASSES.map(pass => Boolean(progress?.[pass]))
}

export function studyPassProgressMarkup(item: StudyItem): Markup | null {
  const run = studyRun()
  if (state.study.previewOnly || (run && !run.progressOf)) return null
  const done = passesOf(item)
  return html`<p class="passes" role="img" aria-label="已完成 ${done.filter(Boolean).length} 遍，共 3 遍">${done.map(
    (passed, i) => html`<i${passed && html` class="done"`} title="第 ${i + 1} 遍"></i>`,
  )}</p>`
}

/** What stands behind an option, once the question is answered. */
export function studyDetailMarkup(item: StudyItem | null, isTarget: boolean): Markup {
  if (!item) return html`<p class="muted">暂无释义</p>`
  const collocations = collocationText(item.collocations)
  return html`<p class="head"><b lang="en">${item.word}</b><span class="muted">${isTarget ? '目标词' : '易混词'}</span></p>
    ${item.contentType !== 'unmatched' && pronunciationMarkup(item)}
    <p class="meaning">${meaningMarkup(item)}</p>
    ${item.contentType === 'unmatched' && html`<p class="muted">暂无详细词汇资料</p>`}
    ${item.example && html`<p lang="en">${exampleSentenceMarkup(item.example)}</p>`}
    ${collocations && html`<p><b>搭配</b> ${collocations}</p>`}`
}

/** How to go on besides the button. */
export function studyAdvanceHintMarkup(): Markup | null {
  if (state.study.previewOnly) return null
  return html`<small>${desktop() || matchMedia('(pointer: fine)').matches ? '也可按 Enter 键继续' : '也可上滑继续 ↑'}</small>`
}
