import { content } from '../core/markup.ts'
import { dropPendingView } from '../core/page/view-position.ts'
import { state } from '../core/state.ts'
import type { Section } from './works.ts'

/** Where the learner stopped reading: by paragraph, since the page grows and shrinks with its letters. */

const MOST_TEXTS = 100

const page = () => content().querySelector<HTMLElement>('.reading[data-section]')
const paragraphsOf = (reading: HTMLElement) => [...(reading.querySelector('.prose')?.children ?? [])]
/** The line at the top that stays. */
const topOf = (reading: HTMLElement) => reading.querySelector('.topline')?.getBoundingClientRect().bottom ?? 0

/** The first paragraph that is in sight. Who has reached the end begins anew the next time. */
export function rememberPlace() {
  const reading = page()
  const text = reading?.dataset.section
  if (!text) return
  const top = topOf(reading)
  const all = paragraphsOf(reading)
  const paragraph = all.findIndex(one => one.getBoundingClientRect().bottom > top)
  const atEnd = (all.at(-1)?.getBoundingClientRect().bottom ?? 0) < innerHeight
  const others = state.ui.readingPlaces.filter(place => place.text !== text)
  state.ui.readingPlaces = paragraph > 0 && !atEnd ? [{ text, paragraph }, ...others].slice(0, MOST_TEXTS) : others
}

/** Goes there when the text is on the page. */
export function returnToText({ id }: Section) {
  const place = state.ui.readingPlaces.find(({ text }) => text === id)
  if (!place) return
  const go = () => {
    const reading = page()
    const paragraph = reading?.dataset.section === id && paragraphsOf(reading)[place.paragraph]
    if (!paragraph) return
    dropPendingView()
    window.scrollBy({ top: paragraph.getBoundingClientRect().top - topOf(reading), behavior: 'instant' })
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
