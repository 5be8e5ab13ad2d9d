import { content } from '../../core/markup.ts'
import { dropPendingView } from '../../core/page/view-position.ts'
import { onAccountSwitch, signedInId, state } from '../../core/state.ts'
import { ownerKey } from '../../core/store/persist.ts'
import type { Section } from './works.ts'

/** Where the learner stopped reading: by paragraph, since the page grows and shrinks with its letters. */
interface ReadingPlace {
  text: string
  /** How many paragraphs lie behind, with the share of the one that was begun. */
  paragraphs: number
}

const MOST_TEXTS = 100

const keyOf = (owner: string | null) => ownerKey('quillora_reading_places_v1', owner)
/** Where the device has no room, they last as long as the page. */
let unstored: ReadingPlace[] | null = null
onAccountSwitch(() => {
  unstored = null
  try {
    // A guest's end with the guest mode.
    localStorage.removeItem(keyOf(null))
  } catch {}
})

/** In the texts that were read last, the last one first. Every tab of the browser writes there. */
function places(): ReadingPlace[] {
  try {
    return unstored ?? JSON.parse(localStorage.getItem(keyOf(signedInId())) ?? '[]')
  } catch {
    return []
  }
}

function storePlaces(all: ReadingPlace[]) {
  try {
    localStorage.setItem(keyOf(signedInId()), JSON.stringify(all))
    unstored = null
  } catch {
    unstored = all
  }
}

const page = () => content().querySelector<HTMLElement>('.reading[data-section]')
const paragraphsOf = (text: Element | null) => [...(text?.querySelectorAll('p:not(.beside)') ?? [])]
const proseOf = (reading: HTMLElement) => reading.querySelector('.prose')
/** The line at the top that stays. */
const topOf = (reading: HTMLElement) => reading.querySelector('.topline')?.getBoundingClientRect().bottom ?? 0

/** Who has reached the end begins anew the next time. */
export function rememberPlace() {
  const reading = page()
  const text = reading?.dataset.section
  if (!text) return
  const others = places().filter(place => place.text !== text)
  storePlaces([{ text, paragraphs: paragraphsAbove(reading) }, ...others].slice(0, MOST_TEXTS))
}

function paragraphsAbove(reading: HTMLElement): number {
  const [top, prose] = [topOf(reading), proseOf(reading)]
  const bottomOf = (element: Element) => element.getBoundingClientRect().bottom
  // To measure the paragraphs of a part lays it out: only the one at the top has to be.
  const part = [...(prose?.children ?? [])].find(one => bottomOf(one) > top)
  if (!part || bottomOf(prose!.lastElementChild!) < innerHeight) return 0
  const paragraphs = paragraphsOf(part)
  const before = paragraphsOf(prose).indexOf(paragraphs[0])
  const first = paragraphs.find(paragraph => bottomOf(paragraph) > top)
  if (!first) return before + paragraphs.length
  const box = first.getBoundingClientRect()
  return before + paragraphs.indexOf(first) + Math.max(0, (top - box.top) / box.height)
}

/** The chapter that was read last. */
export const lastRead = (sections: readonly Section[]): Section | undefined => {
  const place = places().find(({ text }) => sections.some(({ id }) => id === text))
  return sections.find(({ id }) => id === place?.text)
}

/** Goes there when the text is on the page. */
export function returnToText(id: string) {
  const place = places().find(({ text }) => text === id)
  if (!place?.paragraphs) return
  const go = () => {
    const reading = page()
    const paragraph = reading?.dataset.section === id && paragraphsOf(proseOf(reading))[Math.floor(place.paragraphs)]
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
