/** What A4 holds between its margins, in pixels. */
export const PAGE_HEIGHT = 1031

/**
 * A dictation page holds fifty prompts. Where their meanings take more lines than it has, its last rows move on to the next page, whose
 * empty rows make room for them.
 */
export function fitPages(document: Document) {
  const pages = document.getElementsByClassName('dictation-page') as HTMLCollectionOf<HTMLElement>
  for (let i = 0; i < pages.length; i++) {
    const rows = rowsOf(pages[i])
    while (pages[i].offsetHeight > PAGE_HEIGHT && rows.rows.length > 1) {
      const last = rows.rows[rows.rows.length - 1]
      if (last.querySelector('small')) {
        if (!pages[i + 1]) pages[i].after(emptyPage(pages[i]))
        rowsOf(pages[i + 1]).prepend(last)
      } else last.remove()
    }
  }
  for (const [i, page] of [...pages].entries()) page.querySelector('.page-number')!.textContent = `${i + 1} / ${pages.length}`
}

const rowsOf = (page: HTMLElement) => page.querySelector('tbody') as HTMLTableSectionElement

function emptyPage(page: HTMLElement) {
  const next = page.cloneNode(true) as HTMLElement
  next.querySelector('.print-qr')?.remove()
  rowsOf(next).replaceChildren()
  return next
}
