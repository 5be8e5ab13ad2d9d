/** What A4 holds between its margins, in pixels. */
export const PAGE_HEIGHT = 1031

/**
 * A dictation page holds fifty prompts. Where their meanings take more lines than it has, its last rows move on to the next page, whose
 * empty rows make room for them.
 */
export function fitPages(document: Document) {
  const pages = [...document.querySelectorAll<HTMLElement>('.dictation-page')]
  // All is measured before anything moves: after each change the browser would lay out every page anew.
  const heights = new Map([...document.querySelectorAll('.dictation-page tbody > tr')].map(row => [row, heightOf(row)]))
  const room = pages.map(page => PAGE_HEIGHT - heightOf(page) + heightOf(rowsOf(page)))
  for (let i = 0; i < pages.length; i++) {
    let left = room[i]
    const beyond = [...rowsOf(pages[i]).rows].filter((row, at) => {
      left -= heights.get(row)!
      return left < 0 && at > 0
    })
    for (const row of beyond) row.remove()
    const prompts = beyond.filter(row => row.querySelector('small'))
    if (prompts.length === 0) continue
    if (!pages[i + 1]) {
      pages.push(emptyPage(pages[i]))
      room.push(room[i])
      pages[i].after(pages[i + 1])
    }
    rowsOf(pages[i + 1]).prepend(...prompts)
  }
  for (const [i, page] of pages.entries()) page.querySelector('.page-number')!.textContent = `${i + 1} / ${pages.length}`
}

const heightOf = (element: Element) => element.getBoundingClientRect().height
const rowsOf = (page: HTMLElement) => page.querySelector('tbody') as HTMLTableSectionElement

function emptyPage(page: HTMLElement) {
  const next = page.cloneNode(true) as HTMLElement
  next.querySelector('.print-qr')?.remove()
  rowsOf(next).replaceChildren()
  return next
}
