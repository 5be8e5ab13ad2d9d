import { change } from '../engine/change.ts'
import { fitPages, PAGE_HEIGHT } from './fit-pages.ts'

/** Beyond it an outline begins a new page. */
const OUTLINE_HEIGHT = 990

/** What is drawn onto one page of the file: a part of an element, all of it as a rule. */
export interface Slice {
  page: HTMLElement
  top: number
  height: number
}

/** Lays a document out on pages, of which it then holds one after the other. Only what is taller than a page itself is cut through. */
export function* slicesOf(paper: Document): Generator<Slice> {
  fitPages(paper)
  for (const page of pagesOf(paper)) {
    paper.body.replaceChildren(page)
    yield* cutAtRows(page)
  }
}

function pagesOf(paper: Document): HTMLElement[] {
  if (paper.querySelector('.dictation-page')) return [...paper.querySelectorAll<HTMLElement>('.dictation-page')]
  if (paper.querySelector('.coaching-guide-entry')) return outlinePages(paper)
  const list = paper.querySelector<HTMLTableElement>('.vocabulary-table')
  if (list) return listPages(paper, list)
  const whole = paper.createElement('section')
  whole.append(...paper.body.childNodes)
  paper.body.append(whole)
  return [whole]
}

/** A long list would take ever longer if each of its pages were drawn from the whole of it. */
function listPages(paper: Document, list: HTMLTableElement): HTMLElement[] {
  const top = (element: Element) => element.getBoundingClientRect().top
  const [head, foot] = [paper.querySelector('.print-head')!, paper.querySelector('.print-footer')!]
  const heading = list.tHead!.offsetHeight
  const room = PAGE_HEIGHT - (paper.body.getBoundingClientRect().bottom - list.getBoundingClientRect().bottom)
  const rows = [...list.tBodies[0].rows].map(row => ({ row, height: row.getBoundingClientRect().height }))
  let used = top(list) - top(paper.body) + heading
  const pages: HTMLTableRowElement[][] = [[]]
  for (const { row, height } of rows) {
    if (used + height > room && pages.at(-1)!.length > 0) {
      pages.push([])
      used = heading
    }
    pages.at(-1)!.push(row)
    used += height
  }
  const sections = pages.map(rows => {
    const section = paper.createElement('section')
    const table = list.cloneNode() as HTMLElement
    const body = paper.createElement('tbody')
    body.append(...rows)
    table.append(list.tHead!.cloneNode(true), body)
    section.append(table)
    return section
  })
  sections[0].prepend(head)
  sections.at(-1)!.append(foot)
  paper.body.replaceChildren(...sections)
  return sections
}

/** An entry that doesn't fit begins the next page. */
function outlinePages(paper: Document): HTMLElement[] {
  const head = paper.querySelector('.print-head')
  const foot = paper.querySelector('.print-footer')
  const entries = [...paper.querySelectorAll('.coaching-guide-entry')]
  paper.body.replaceChildren()
  const pages: HTMLElement[] = []
  const begin = () => {
    const page = paper.createElement('section')
    page.append(change(paper.createElement('div'), { className: 'report-print' }))
    paper.body.append(page)
    pages.push(page)
    return page
  }
  let page = begin()
  if (head) page.prepend(head)
  for (const entry of entries) {
    page.lastElementChild!.append(entry)
    if (page.offsetHeight <= OUTLINE_HEIGHT || entry.parentElement!.childElementCount === 1) continue
    page = begin()
    page.lastElementChild!.append(entry)
  }
  if (foot) page.append(foot)
  return pages
}

/** A page that is too tall goes on below the last row that fits. */
function cutAtRows(page: HTMLElement): Slice[] {
  const { top: start, height: total } = page.getBoundingClientRect()
  const ends = [...page.querySelectorAll('tbody > tr, .coaching-guide-entry, .report-section, li, p')].map(
    part => part.getBoundingClientRect().bottom - start,
  )
  const slices: Slice[] = []
  for (let top = 0; top < total; ) {
    const limit = Math.min(top + PAGE_HEIGHT, total)
    const end = limit === total ? total : Math.max(...ends.filter(end => end > top && end <= limit), 0) || limit
    slices.push({ page, top, height: end - top })
    top = end
  }
  return slices
}
