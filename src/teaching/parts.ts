import { html, type Markup } from '../core/markup.ts'

/** What the pages of people are made of. */

export const sectionMarkup = (title: string, note: string, body: Markup | readonly Markup[], className = '') =>
  html`<section class="${className}"><header class="section-head"><h2>${title}</h2>${note && html`<span>${note}</span>`}</header>${body}</section>`

export const emptyMarkup = (text: string) => html`<p class="card muted">${text}</p>`

/** Short facts on one line, which breaks between them. */
export const factsMarkup = (...facts: readonly (string | false)[]) =>
  html`${facts.filter(Boolean).map((fact, i) => html`${i > 0 && ' · '}<span>${fact}</span>`)}`

const TONES: Record<string, string> = { 进行中: 'busy', 已完成: 'correct', 已逾期: 'fuzzy', 已到期: 'fuzzy' }
/** How it stands with a task or an assigned word book. */
export const stateMarkup = (label: string) => html`<span class="state ${TONES[label]}">${label}</span>`
