/*
 * Turns word lists, dictation papers and reports into complete HTML texts with the stylesheet
 * inside. Each exported function prepares its titles and cells, builds a body from the shared head
 * and, for words, the shared table, and hands it to `documentText`, which adds the theme's
 * colours. Values go through `html`, which escapes them, while markup made by `html` can be
 * nested. The class names matter beyond the styles: `pdf-pages.ts` finds pages, tables, heads and
 * footers by them.
 */
import encodeQR from 'qr'
import { html, type Markup } from '../core/markup.ts'
import { APP_THEMES, type ThemeKey } from '../core/settings/themes.ts'
import { compact, formatCreatedAt, type PaperPayload } from './paper.ts'
import styles from './print.css?inline'

// Complete documents: each is one text that a frame, a window or a host's printer takes as it is.

const MOST_PROMPTS = 500
/**
 * Keep it even: a page has two prompts to a row, so 50 of them fill 25 rows.
 */
const PER_PAGE = 50

function documentText(title: string, themeKey: ThemeKey, body: Markup): string {
  const [tone, dark] = APP_THEMES[themeKey].print
  const head = html`<meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${title || 'Quillora'}</title>`
  // The stylesheet is put in by the plain template, since `html` would escape characters that CSS
  // needs as they are.
  return `<!doctype html><html lang="zh-CN"><head>${head}<style>${styles}</style></head>${html`<body class="print" style="--tone: ${tone}; --dark: ${dark}">${body}</body>`}</html>`
}

const headMarkup = (title: string, lines: Markup, aside?: Markup) =>
  html`<header class="print-head"><div><p class="print-brand">Quillora · 词屿</p><h1>${title}</h1>${lines}</div>${aside}</header>`

// Words

interface Cell {
  no: number
  word?: string
  meaning?: string
}

/**
 * Whichever half is missing becomes an empty space to write in. Without an argument both halves
 * are empty, as for the right side of a last row with an odd item. Numbers start at 1, so `no &&`
 * doesn't drop a real one.
 */
const cellMarkup = ({ no, word, meaning }: Partial<Cell> = {}) =>
  html`<td class="${word ? 'word' : 'answer-space'}">${no && html`<small>${no}</small>`}${word && html`<span>${word}</span>`}</td><td class="${meaning ? 'meaning' : 'answer-space'}">${meaning}</td>`

/** Two items on each row; empty rows fill it up. */
function vocabularyTable(cells: readonly Cell[], rowCount = 0) {
  // Three cells and no `rowCount` give two rows, the second with only a left item. Ten cells with
  // a `rowCount` of 25 give five filled rows and twenty empty ones.
  const rows = Array.from({ length: Math.max(rowCount, Math.ceil(cells.length / 2)) }, (_, i) => cells.slice(2 * i, 2 * i + 2))
  return html`<table class="vocabulary-table">
    <thead><tr><th>Word</th><th>Meaning</th><th class="gap"></th><th>Word</th><th>Meaning</th></tr></thead>
    <tbody>${rows.map(([left, right]) => html`<tr>${cellMarkup(left)}<td class="gap"></td>${cellMarkup(right)}</tr>`)}</tbody>
  </table>`
}

/** Words with what they mean. */
export function vocabularyDocument(list: {
  title: string
  label: string
  items: readonly { word: string; meaning: string }[]
  themeKey: ThemeKey
}): string {
  const title = compact(list.title, 160)
  // Not cut to a number of items, unlike a dictation paper: a whole book goes into one table,
  // which is divided into pages only when it is printed.
  const cells = list.items.map(({ word, meaning }, i) => ({ no: i + 1, word: compact(word, 300), meaning: compact(meaning) }))
  return documentText(
    title,
    list.themeKey,
    html`${headMarkup(title, html`<p>${compact(list.label, 160)} · 共 ${cells.length} 项</p>`)}
      ${vocabularyTable(cells)}
      <footer class="print-footer">Quillora · ${new Date().toLocaleDateString('zh-CN')}</footer>`,
  )
}

/** Leads to the answers. */
const qrMarkup = (accessUrl: string) => {
  // Raw output is a square of booleans, its light border of two included, so `rows.length` is the
  // full width for the view box.
  const rows = encodeQR(accessUrl, 'raw', { ecc: 'medium', border: 2 })
  // One closed unit square for each dark module: column 3 of row 2 becomes `M3 2h1v1h-1z`. Light
  // ones add nothing.
  const path = rows.flatMap((row, y) => row.map((dark, x) => (dark ? `M${x} ${y}h1v1h-1z` : ''))).join('')
  return html`<div class="print-qr"><span>扫码查看答案</span>
    <svg viewBox="0 0 ${rows.length} ${rows.length}" role="img" aria-label="答案二维码"><path d="${path}"/></svg></div>`
}

/** What is asked, with room for the answers; on the first page the code, unless it is an offline paper. */
export function dictationDocument(paper: PaperPayload): string {
  const { title, direction, accessUrl } = paper
  // Cut before numbering and counting, so 600 items print as 500 and the head says 500 too. The
  // prompt goes into the column of the language asked from; the other stays undefined and so is
  // left blank.
  const cells = paper.items
    .slice(0, MOST_PROMPTS)
    .map(({ promptText }, i) => ({ no: i + 1, [direction === 'zh_to_en' ? 'meaning' : 'word']: promptText }))
  const made = formatCreatedAt(paper.createdAt)
  const lines = html`<p>${paper.bookTitle} · ${paper.filterLabel} · 共 ${cells.length} 题</p>
    ${made && html`<p class="made">生成时间：${made}</p>`}
    <p class="who">姓名：${'_'.repeat(16)}　日期：${'_'.repeat(16)}</p>`
  // 60 prompts make two pages, the second with ten prompts in its 25 rows. A paper without prompts
  // still gets one blank page.
  const count = Math.max(1, Math.ceil(cells.length / PER_PAGE))
  const pages = Array.from(
    { length: count },
    (_, i) => html`<section class="dictation-page">
      ${headMarkup(title, lines, i === 0 && accessUrl ? qrMarkup(accessUrl) : undefined)}
      ${vocabularyTable(cells.slice(i * PER_PAGE, (i + 1) * PER_PAGE), PER_PAGE / 2)}
      <footer class="print-footer">Quillora · 词屿默写 · <span class="page-number">${i + 1} / ${count}</span></footer>
    </section>`,
  )
  return documentText(title, paper.themeKey, html`${pages}`)
}

/** A student's report, or what a teacher goes through with them; its body has the classes of the page that shows it. */
export function reportDocument(report: {
  title: string
  studentName?: string
  period?: string
  body: Markup
  themeKey?: ThemeKey
}): string {
  const { title, studentName, period, body, themeKey = 'clear-blue' } = report
  // Leaves out a missing name or period together with its separator.
  const whose = [studentName, period].filter(Boolean).join(' · ')
  return documentText(
    title,
    themeKey,
    html`${headMarkup(title, html`<p>${whose}</p>`)}<article class="report-print">${body}</article>
      <footer class="print-footer">Quillora · 词屿学习报告</footer>`,
  )
}
