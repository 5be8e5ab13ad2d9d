import { put } from '../../core/markup.ts'
import { endsFence, fenceOf, replyMarkup } from './reply-markup.ts'

/**
 * Draws a reply while it is written. Whoever types meanwhile must not feel it: paragraphs that are complete are drawn once, and a text
 * that takes long to draw is drawn less often.
 */

/** Of the time, drawing takes one part in so many. */
const SHARE = 5

/** How much of the text will look the same whatever follows: up to the last empty line that stands in no block of code. */
function settledLength(text: string): number {
  let settled = 0
  let fence = ''
  let at = 0
  for (const line of text.split('\n')) {
    const end = at + line.length + 1
    if (fence) {
      if (endsFence(fence, line)) fence = ''
    } else fence = fenceOf(line)
    if (!fence && !line.trim() && end <= text.length) settled = end
    at = end
  }
  return settled
}

const markupOf = (content: string) => replyMarkup({ role: 'assistant', content, contentReply: true })

/** What stands in the element so far. */
const drawn = new WeakMap<Element, { settled: string; open: string }>()

export function growReply(element: Element, text: string) {
  let { settled, open } = drawn.get(element) ?? { settled: '', open: '' }
  if (!text.startsWith(settled) || !element.lastElementChild) {
    element.replaceChildren(document.createElement('div'))
    settled = ''
    open = ''
  }
  let rest = text.slice(settled.length)
  if (rest === open) return
  const complete = settledLength(rest)
  if (complete) {
    put(element.lastElementChild as Element, markupOf(rest.slice(0, complete)))
    element.append(document.createElement('div'))
    settled = text.slice(0, settled.length + complete)
    rest = rest.slice(complete)
  }
  put(element.lastElementChild as Element, markupOf(rest))
  drawn.set(element, { settled, open: rest })
}

let timer: ReturnType<typeof setTimeout> | undefined
let free = 0

/** Draws now, or as soon as there has been time enough for everything else. Of several drawings that wait the last one counts. */
export function inTurn(draw: () => void) {
  clearTimeout(timer)
  const begin = performance.now()
  if (begin < free) {
    timer = setTimeout(inTurn, free - begin, draw)
    return
  }
  draw()
  const end = performance.now()
  free = end + (end - begin) * (SHARE - 1)
}
