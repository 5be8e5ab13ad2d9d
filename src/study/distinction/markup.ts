/*
 * Draws the content of the panel that compares two mixed-up words, from a plain view object and
 * without reading or changing state. An AI result, once there, takes the place of the preset for
 * the words and the difference, while its memory hint and examples can be folded away. The buttons
 * carry data-action names that begin with study-distinction-, and the click commands are found by
 * these, so both sides have to change together.
 */
import type { DistinctionWord } from '../../cloud/ai/ai.ts'
import { html, type Markup } from '../../core/markup.ts'
import { icon } from '../../core/page/room-icons.ts'
import { exampleSentenceMarkup } from '../card/word-markup.ts'
import { meaningLabel } from './meanings.ts'
import { type Distinction, extraWords } from './preset.ts'

interface PanelView {
  preset: Distinction
  /**
   * Null until an answer has been accepted.
   */
  aiResult: Distinction | null
  /**
   * Folds the hint and examples; it has no effect while aiResult is null.
   */
  aiVisible: boolean
  /** The question's other words are shown as well. */
  expanded: boolean
  loading: boolean
  /**
   * Either section is being added to the note. Both add buttons are disabled by it.
   */
  noteLoading: boolean
  /**
   * Null while it isn't known. The status line then says that it is being read, unless there is an
   * error to show.
   */
  quota: { limit: number; remaining: number } | null
  error: string
  /** What the note has already. */
  added: { comparison: boolean; usage: boolean }
}

/**
 * The action is the end of the data-action name: "ai" becomes study-distinction-ai.
 */
const buttonMarkup = (action: string, label: Markup | string, attributes?: Markup) =>
  html`<button class="button secondary compact" type="button" data-action="study-distinction-${action}" ${attributes}>${label}</button>`
const busyMarkup = (action: string, label: string, spinner = html`<i class="spinner"></i>`) =>
  buttonMarkup(action, html`${spinner}${label}`, html`disabled aria-busy="true"`)

const meaningAndUse = (word: DistinctionWord) =>
  html`<p>${meaningLabel(word)}</p>${word.collocation && html`<p class="with">${word.collocation}</p>`}`

/** The panel's content. */
export function distinctionMarkup(view: PanelView): Markup {
  const { preset, aiResult, aiVisible, expanded, loading, noteLoading, quota, error, added } = view
  // Folding the help doesn't bring the preset back: the AI's words and difference stay on the
  // screen.
  const shown = aiResult ?? preset
  // These come on top of the pair, so one extra word makes the toggle speak of three words, and
  // more than one of four.
  const extra = extraWords(shown)
  // Before an answer the button asks for it; afterwards the same button shows or hides it.
  const aiLabel = aiResult ? (aiVisible ? '收起助记' : '查看助记') : 'AI辨析'
  return html`<h2>词语辨析</h2>
    <div class="pair">${shown.words.map(
      (word, i) => html`<div>
        <h3 lang="en">${word.word}${i === 0 && html`${icon('check', 'small')}<span class="visually-hidden">正确答案</span>`}</h3>
        ${meaningAndUse(word)}
      </div>`,
    )}</div>
    ${shown.difference && html`<p class="difference">${shown.difference}</p>`}
    <div class="actions">
      ${
        noteLoading
          ? busyMarkup('add-note', '保存中…')
          : added.comparison
            ? buttonMarkup('open-note', html`${icon('check', 'small')}查看笔记`)
            : buttonMarkup('add-note', html`${icon('notes', 'small')}加入笔记`)
      }
      ${
        loading
          ? busyMarkup('ai', '辨析中…')
          : buttonMarkup('ai', html`${icon('spark', 'small')}${aiLabel}`, html`aria-expanded="${String(Boolean(aiResult && aiVisible))}"`)
      }
    </div>
    <small role="status">${quota ? quotaText(quota) : !error && '正在读取辨析额度…'}</small>
    ${error && html`<small class="failed" role="alert">${error}</small>`}
    ${aiResult && aiVisible && helpMarkup(aiResult, noteLoading, added.usage)}
    ${
      extra.length > 0 &&
      html`<button class="button text compact" type="button" data-action="study-distinction-toggle" aria-expanded="${String(expanded)}">${
        expanded ? '收起' : '查看'
      }${extra.length === 1 ? '三' : '四'}词辨析${icon('next', 'small')}</button>
      ${
        expanded &&
        extra.map(
          word =>
            html`<div class="more"><h3 lang="en">${word.word}</h3>${meaningAndUse(word)}<p class="difference">${word.difference}</p></div>`,
        )
      }`
    }`
}

/**
 * Keeps odd numbers out of the sentence: 7.9 is shown as 7, and -1 as 0.
 */
const count = (value: number) => Math.max(0, Math.floor(value))
const quotaText = ({ limit, remaining }: { limit: number; remaining: number }) =>
  `今日剩余 ${count(remaining)} / ${count(limit)} 次${remaining === 0 ? ' · 北京时间 00:00 重置' : ''}`

/**
 * While a note is being saved, the button for the comparison above already has the spinner, so the
 * one here is passed empty markup in its place.
 */
const helpMarkup = (
  { usage, examples }: Distinction,
  saving: boolean,
  added: boolean,
) => html`<section class="more" aria-label="助记与例句">
  <h2>记忆提示</h2>
  <p>${usage}</p>
  <h2>对照例句</h2>
  ${examples.map(({ en, zh }) => html`<div class="example"><p lang="en">${exampleSentenceMarkup(en)}</p><p>${zh}</p></div>`)}
  ${saving ? busyMarkup('add-usage', '保存中…', html``) : added ? buttonMarkup('open-note', '查看笔记') : buttonMarkup('add-usage', '将助记加入笔记')}
</section>`
