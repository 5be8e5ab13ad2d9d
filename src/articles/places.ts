import { content } from '../core/markup.ts'
import { dropPendingView } from '../core/page/view-position.ts'
import { state } from '../core/state.ts'
import type { Section } from './works.ts'

/** Where the learner stopped reading: by paragraph, since the page grows and shrinks with its letters. */

const MOST_TEXTS = 100

const page = () => content().querySelector<HTMLElement>('.reading[data-section]')
const paragraphsOf = (reading: HTMLElement) => [...(reading.querySelector('.prose')?.querySelectorAll('p:not(.beside)') ?? [])]
/** The line at the top that stays. */
const topOf = (reading: HTMLElement) => reading.querySelector('.topline')?.getBoundingClientRect().bottom ?? 0

/** Who has reached the end begins anew the next time. */
export function rememberPlace() {
  const reading = page()
  const text = reading?.dataset.section
  if (!text) return
  const others = state.ui.readingPlaces.filter(place => place.text !== text)
  state.ui.readingPlaces = [{ text, paragraphs: paragraphsAbove(reading) }, ...others].slice(0, MOST_TEXTS)
}

function paragraphsAbove(reading: HTMLElement): number {
  const top = topOf(reading)
  const boxes = paragraphsOf(reading).map(paragraph => paragraph.getBoundingClientRect())
  const first = boxes.findIndex(({ bottom }) => bottom > top)
  if (first < 0 || boxes.at(-1)!.bottom < innerHeight) return 0
  return first + Math.max(0, (top - boxes[first].top) / boxes[first].height)
}

/** The chapter that was read last. */
export const lastRead = (sections: readonly Section[]): Section | undefined => {
  const place = state.ui.readingPlaces.find(({ text }) => sections.some(({ id }) => id === text))
  return sections.find(({ id }) => id === place?.text)
}

/** Goes there when the text is on the page. */
export function returnToText(id: string) {
  const place = state.ui.readingPlaces.find(({ text }) => text === id)
  if (!place?.paragraphs) return
  const go = () => {
    const reading = page()
    const paragraph = reading?.dataset.section === id && paragraphsOf(reading)[Math.floor(place.paragraphs)]
    if (!paragraph) return
    dropPendingView()
    const { top, height } = paragraph.getBoundingClientRect()
    window.scrollBy({ top: top + (place.paragraphs % 1) * height - topOf(reading), behavior: 'instant' })
  }
  queueMicrotask(() => {
    go()
    // What is near by then has its real height.
    requestAnimationFrame(() => requestAnimationFrame(go))
  })
}

const REST_MS = 300
let rest: ReturnType<typeof setTimeout> | undefined

/** Once, for the whole page: whoever closes it while reading finds the place again. */
export function followReading() {
  document.addEventListener(
    'scroll',
    () => {
      clearTimeout(rest)
      if (state.route === 'article-detail') rest = setTimeout(rememberPlace, REST_MS)
    },
    { passive: true },
  )
}
