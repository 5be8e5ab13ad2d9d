/*
 * Loads a set of reference tables and notes, checks its shape, and shows it as a searchable
 * directory with a detail page for each category. The raw data pass through the normalizer once
 * per load, so matching and drawing can rely on strings and arrays. Both pages share one renderer,
 * which picks its mode from the route and finds the chosen category by the id in the UI state. The
 * search text lives in a module variable: drawing ties it to a page, and typing changes it and
 * replaces only the results.
 */
import { AppError } from '../cloud/errors.ts'
import type { Command } from '../core/commands.ts'
import { drawPage, html, type Markup, put } from '../core/markup.ts'
import { titleMarkup } from '../core/page/display.ts'
import { navigateTo } from '../core/page/navigate.ts'
import { icon } from '../core/page/room-icons.ts'
import { onAccountSwitch, state } from '../core/state.ts'
import { readStaticData, sharedData } from '../core/static-data.ts'
import { dataOr, retry } from './loading.ts'

/** Tables and notes for reference. */

export interface AppendixSection {
  title: string
  paragraphs: string[]
  columns: string[]
  rows: string[][]
  notes: string[]
}
export interface AppendixCategory {
  id: string
  title: string
  sections: AppendixSection[]
}

/**
 * A missing entry becomes an empty string instead of being dropped, so the cells of a row stay
 * under their columns: ['a', null, 'b'] gives ['a', '', 'b'].
 */
const textsOf = (value: unknown) => (Array.isArray(value) ? value.map(text => String(text ?? '')) : [])

/**
 * One bad category rejects the whole document. Ids have to be unique because the detail page is
 * looked up by id and takes the first match.
 */
export function normalizeData(raw: unknown): AppendixCategory[] {
  const { schema_version, categories } = (raw ?? {}) as { schema_version?: unknown; categories?: Partial<AppendixCategory>[] }
  if (schema_version !== 1 || !Array.isArray(categories) || categories.length === 0) throw new AppError('附录内容格式无效')
  const ids = new Set<string>()
  return categories.map(category => {
    const id = String(category?.id ?? '')
    const title = String(category?.title ?? '')
    if (!id || !title || ids.has(id) || !Array.isArray(category.sections)) throw new AppError('附录分类格式无效')
    ids.add(id)
    return { id, title, sections: category.sections.map(sectionFrom) }
  })
}

/**
 * Lenient about what is absent, strict about tables: a null section becomes an empty one and
 * `rows` that is no array counts as none, but a single row that is no array throws.
 */
function sectionFrom(section: Partial<AppendixSection> | null): AppendixSection {
  const rows: unknown[] = Array.isArray(section?.rows) ? section.rows : []
  if (!rows.every(row => Array.isArray(row))) throw new AppError('附录表格格式无效')
  const { title, paragraphs, columns, notes } = section ?? {}
  return {
    title: String(title ?? ''),
    paragraphs: textsOf(paragraphs),
    columns: textsOf(columns),
    rows: rows.map(textsOf),
    notes: textsOf(notes),
  }
}

export const appendices = sharedData(async force => normalizeData(await readStaticData('common-appendices.json', '附录', force)))

// Searching

const plain = (text: string) => text.normalize('NFKC').toLocaleLowerCase().trim()

/** What of an appendix fits a text: all of it when its title does, whole sections by their headings, else single lines. */
export function matchingSections({ title, sections }: AppendixCategory, query: string): AppendixSection[] {
  // An empty query is contained in every title, so it returns all sections. NFKC makes full-width
  // letters equal to plain ones: 'ＡＢＣ' finds 'abc'.
  const term = plain(query)
  const fits = (text: string) => plain(text).includes(term)
  if (fits(title)) return sections
  return sections.flatMap(section => {
    if ([section.title, ...section.columns].some(fits)) return section
    // A copy, since the sections belong to the shared data. It keeps the title and columns, so the
    // remaining rows still have their headings. Cells are joined by a space, so 'go went' finds
    // the row ['go', 'went'].
    const found = {
      ...section,
      paragraphs: section.paragraphs.filter(fits),
      rows: section.rows.filter(row => fits(row.join(' '))),
      notes: section.notes.filter(fits),
    }
    return found.paragraphs.length + found.rows.length + found.notes.length > 0 ? found : []
  })
}

/** What is searched, and on which page: another one begins without. */
let search = { page: '', text: '' }
const noSearch = () => {
  search = { page: '', text: '' }
}
onAccountSwitch(noSearch)

// Pages

const shownAppendix = () => appendices.value?.find(({ id }) => id === state.ui.commonAppendixId)
const isDetail = () => state.route === 'common-appendix-detail'

function render() {
  const title = isDetail() ? (shownAppendix()?.title ?? '附录详情') : '常用附录'
  // Until the data are there, the detail title falls back to the general one, because no category
  // can be found yet.
  const data = dataOr(appendices, { title, loading: '正在读取附录…', failed: '附录读取失败', retry: 'retry-appendices' })
  if (!data) return
  // The directory has the empty key and a detail page its id. Redrawing the same page therefore
  // keeps the text, while moving to another appendix clears it.
  const page = isDetail() ? `${state.ui.commonAppendixId}` : ''
  if (search.page !== page) search = { page, text: '' }
  const head = html`${titleMarkup(title)}
    <div class="search" role="search">${icon('search', 'small')}<input type="search" id="appendixSearch" data-appendix-search aria-label="搜索附录内容" placeholder="搜索附录内容"
      value="${search.text}" autocomplete="off" enterkeyhint="search"></div>`
  drawPage(html`<div class="course stack appendix">${head}<div id="appendixResults">${resultsMarkup()}</div></div>`)
}

const nothingMarkup = html`<div class="empty" role="status">${icon('search')}<b>没有找到相关内容</b></div>`

/**
 * Used for the full drawing and after each input. A category without sections never appears in the
 * directory, even with an empty query.
 */
function resultsMarkup(): Markup {
  if (!isDetail()) {
    const found = (appendices.value ?? []).filter(category => matchingSections(category, search.text).length > 0)
    if (found.length === 0) return nothingMarkup
    return html`<div class="list catalogue">${found.map(
      ({ id, title }) =>
        html`<button class="row" type="button" data-appendix-category="${id}"><span class="label">${title}</span>${icon('next', 'small')}</button>`,
    )}</div>`
  }
  const appendix = shownAppendix()
  // The id in the state can name a category that the loaded data don't have.
  if (!appendix)
    return html`<div class="empty" role="status">${icon('table')}<b>该附录不存在</b>
      <button class="button secondary compact" type="button" data-appendix-directory>查看附录目录</button></div>`
  const sections = matchingSections(appendix, search.text)
  return sections.length > 0 ? html`<div class="sections">${sections.map(sectionMarkup)}</div>` : nothingMarkup
}

/**
 * Column headings appear only together with rows; a section without rows shows no table.
 */
function sectionMarkup({ title, paragraphs, columns, rows, notes }: AppendixSection): Markup {
  return html`<section class="card">${title && html`<h2>${title}</h2>`}
    ${paragraphs.map(text => html`<p>${text}</p>`)}
    ${
      rows.length > 0 &&
      html`<div class="scroll" tabindex="0" role="region" aria-label="${title || '附录表格'}"><table>
        ${columns.length > 0 && html`<thead><tr>${columns.map(text => html`<th scope="col">${text}</th>`)}</tr></thead>`}
        <tbody>${rows.map(row => html`<tr>${row.map(text => html`<td>${text}</td>`)}</tr>`)}</tbody></table></div>`
    }
    ${notes.map(text => html`<p class="muted">${text}</p>`)}</section>`
}

export const appendixPages = { 'common-appendices': { draw: render }, 'common-appendix-detail': { draw: render } }

function open(id: string) {
  if (!appendices.value?.some(category => category.id === id)) return
  noSearch()
  // Set before navigating, because the detail page reads it to find its category.
  state.ui.commonAppendixId = id
  navigateTo('common-appendix-detail')
}

export const appendixCommands: Command[] = [
  { on: '[data-appendix-category]', run: ({ dataset }) => open(dataset.appendixCategory ?? '') },
  { on: '[data-appendix-directory]', run: () => navigateTo('common-appendices', { recordParent: false }) },
  { on: '[data-action="retry-appendices"]', run: () => retry(appendices) },
]
export const appendixInputs: Command[] = [
  {
    on: '[data-appendix-search]',
    run(field) {
      search.text = (field as HTMLInputElement).value
      // Only the results are replaced: the input element stays, and with it the focus and the
      // caret.
      const results = document.getElementById('appendixResults')
      if (results) put(results, resultsMarkup())
    },
  },
]
