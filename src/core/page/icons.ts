/*
 * Wraps small line drawings in one shared svg shell for use inside other markup. The drawings
 * table holds the inner shapes by name, icon looks one up, and iconMarkup adds the shell, so the
 * grid, the class and the hiding from screen readers are set in one place. A shape that is not in
 * the table can go to iconMarkup directly.
 */
import { html, type Markup } from '../markup.ts'

const drawings = {
  home: html`<path d="M4 10.6 12 4l8 6.6V19a1 1 0 0 1-1 1h-4.5v-5.5h-5V20H5a1 1 0 0 1-1-1z"/>`,
  books: html`<path d="M12 7c-1.6-1.4-4-2-8-2v13c4 0 6.4.6 8 2 1.6-1.4 4-2 8-2V5c-4 0-6.4.6-8 2zM12 7v13"/>`,
  stats: html`<path d="M5 20v-6M12 20V4M19 20v-9"/>`,
  tasks: html`<rect x="4.5" y="4.5" width="15" height="15" rx="2.5"/><path d="m8.5 12 2.5 2.5 4.5-5"/>`,
  account: html`<circle cx="12" cy="8" r="4"/><path d="M4.5 20c.8-3.6 3.7-5.5 7.5-5.5s6.7 1.9 7.5 5.5"/>`,
  people: html`<circle cx="9" cy="8" r="3.5"/><path d="M3 19.5c.6-3.3 2.9-5 6-5s5.4 1.7 6 5M15.5 4.8a3.5 3.5 0 0 1 0 6.4M17.8 14.9c1.8.7 2.9 2.2 3.2 4.6"/>`,
  undo: html`<path d="M8.5 5 4 9.5 8.5 14M4 9.5h10.5a5 5 0 0 1 0 10H10"/>`,
  edit: html`<path d="m4.5 19.5 1-4.2L16 4.8a1.7 1.7 0 0 1 2.4 0l.8.8a1.7 1.7 0 0 1 0 2.4L8.7 18.5zM13.8 7l3.2 3.2"/>`,
  star: html`<path d="m12 4 2.5 5.1 5.6.8-4 4 .9 5.6-5-2.7-5 2.7.9-5.6-4-4 5.6-.8z"/>`,
  plus: html`<path d="M12 5v14M5 12h14"/>`,
  check: html`<path d="m5 12.5 4.5 4.5L19 7.5"/>`,
  close: html`<path d="M6 6l12 12M18 6 6 18"/>`,
  more: html`<path d="M5.5 12h.01M12 12h.01M18.5 12h.01" stroke-width="2.75"/>`,
  speaker: html`<path d="M4 9.5v5h3.3l4.7 4v-13l-4.7 4zM15.5 9a4.3 4.3 0 0 1 0 6M18 6.5a7.8 7.8 0 0 1 0 11"/>`,
  next: html`<path d="m9.5 6 6 6-6 6"/>`,
  back: html`<path d="m14.5 6-6 6 6 6"/>`,
  eye: html`<path d="M3.5 12c2-3.8 4.9-5.7 8.5-5.7s6.5 1.9 8.5 5.7c-2 3.8-4.9 5.7-8.5 5.7S5.5 15.8 3.5 12z"/><circle cx="12" cy="12" r="2.7"/>`,
  handle: html`<path d="M5 9.5h14M5 14.5h14"/>`,
  search: html`<circle cx="10.5" cy="10.5" r="6"/><path d="m15 15 5 5"/>`,
  import: html`<path d="M12 4v10.5M7.5 10l4.5 4.5 4.5-4.5M4.5 15v4a1 1 0 0 0 1 1h13a1 1 0 0 0 1-1v-4"/>`,
  spark: html`<path d="M12 4c.6 4.8 3.2 7.4 8 8-4.8.6-7.4 3.2-8 8-.6-4.8-3.2-7.4-8-8 4.8-.6 7.4-3.2 8-8z"/>`,
  filter: html`<path d="M4 5h16l-6 7.5V19l-4-2v-4.5z"/>`,
  export: html`<path d="M18.5 10V8l-4-4H6.5a1 1 0 0 0-1 1v14a1 1 0 0 0 1 1H11M9 9h3M9 13h3M17 13.5V20M14 17l3 3 3-3"/>`,
  compare: html`<path d="M7.5 4.5 4 8l3.5 3.5M4 8h16M16.5 12.5 20 16l-3.5 3.5M20 16H4"/>`,
  listen: html`<path d="M4 17v-4a8 8 0 0 1 16 0v4"/><rect x="4" y="14" width="4" height="6" rx="1.5"/><rect x="16" y="14" width="4" height="6" rx="1.5"/>`,
  spell: html`<path d="m7.5 15 .8-3.3 7.8-7.8a1.6 1.6 0 0 1 2.3 0l.6.6a1.6 1.6 0 0 1 0 2.3L11.2 14.6zM4 19.5h3.5M10.25 19.5h3.5M16.5 19.5H20"/>`,
  story: html`<path d="M4 6h16M4 11h8M4 16h6M17 11c.3 2.7 1.8 4.2 4.5 4.5-2.7.3-4.2 1.8-4.5 4.5-.3-2.7-1.8-4.2-4.5-4.5 2.7-.3 4.2-1.8 4.5-4.5z"/>`,
  parts: html`<rect x="3.5" y="8" width="6.5" height="8" rx="1.5"/><rect x="14" y="8" width="6.5" height="8" rx="1.5"/><path d="M10 12h4"/>`,
  grammar: html`<circle cx="12" cy="6" r="2"/><circle cx="6" cy="18" r="2"/><circle cx="18" cy="18" r="2"/><path d="M12 8v4M6 16v-2.5A1.5 1.5 0 0 1 7.5 12h9a1.5 1.5 0 0 1 1.5 1.5V16"/>`,
  table: html`<rect x="4" y="5" width="16" height="14" rx="2"/><path d="M4 10h16M10 10v9"/>`,
  article: html`<path d="M14 4H6.5a1 1 0 0 0-1 1v14a1 1 0 0 0 1 1h11a1 1 0 0 0 1-1V8.5zM14 4v4.5h4.5M9 13h6M9 16.5h4"/>`,
  refresh: html`<path d="M19.5 12a7.5 7.5 0 1 1-2.2-5.3L19.5 9M19.5 4.5V9H15"/>`,
}
/**
 * Derived from the table, so a new drawing is a valid name at once and a misspelt one fails to
 * compile. Typing the table as a record with string keys would lose that check.
 */
export type IconName = keyof typeof drawings

/**
 * A missing size counts as normal, which adds no class.
 */
export type IconSize = 'normal' | 'small'

/** A line icon; its colour and width come from the stylesheet. It says nothing to a screen reader: the control has the words. */
export const icon = (name: IconName, size?: IconSize): Markup => iconMarkup(drawings[name], size)

/**
 * The default also covers the undefined that icon passes on when it got no size. For small the
 * class reads "icon small"; otherwise the expression is false, and the template has to print
 * nothing for it.
 */
export const iconMarkup = (drawing: Markup, size: IconSize = 'normal'): Markup =>
  html`<svg class="icon${size === 'small' && ' small'}" viewBox="0 0 24 24" aria-hidden="true">${drawing}</svg>`
