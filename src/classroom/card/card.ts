import { studyRun } from '../../core/borrowed.ts'
import { content } from '../../core/markup.ts'
import { state } from '../../core/state.ts'
import { currentStudyItem } from '../../study/session.ts'
import { ANCHORS, type Box, contains, type Part, type Point, strokeLayout, TAB_PANEL } from '../ink/ink.ts'
import type { Lesson } from '../lesson.ts'

// The card on the teacher's study screen that the class sees

/** What is shared now; without a key there is nothing. */
export interface Card {
  /** Names what is on the card. What is written on it belongs to this name. */
  key: string
  element: HTMLElement | null
  /** Where it lies in the window. */
  box: Box | null
  tab: string
}
const NO_CARD: Card = { key: '', element: null, box: null, tab: '' }
export let card = NO_CARD

/** The class that sees it. */
export let lesson: Lesson | null = null
export const isShared = () => lesson?.isLive() ?? false

export function shareWith(shown: Lesson) {
  lesson = shown
}
export function endSharing() {
  card.element?.classList.remove('shared')
  delete card.element?.dataset.theme
  card = NO_CARD
  lesson = null
}

/** Only the coaching of this class is shared. Each question has a key of its own, also when it asks for the same word again. */
export function studyKey(roster: readonly { id: string }[]): string {
  const coached = state.route === 'study' && studyRun()?.coaches
  const item = currentStudyItem()
  if (!coached || !item || coached !== (roster.length > 1 ? 'class' : roster[0]?.id)) return ''
  const { phase, question } = state.study
  return phase === 'ITEM_STUDY' ? `${item.contentId}|${phase}` : `${item.contentId}|${phase}|${question?.itemId}`
}

const boxOf = (element: Element): Box => {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { left, top, width: Math.max(1, width), height: Math.max(1, height) }
}

const find = () =>
  studyKey(lesson?.roster ?? []) ? content().querySelector<HTMLElement>('[data-study-phase] > :is(.question, .word-card)') : null

/** The class sees the card in the same light colours whatever theme the teacher has: the pens are made for them. Call it before a new card is painted. */
export function dressCard(element = find()) {
  if (!element || element.classList.contains('shared')) return
  element.classList.add('shared')
  element.dataset.theme = 'clear-blue'
}

/** Looks what the card is now, and where it lies. */
export function findCard() {
  const element = find()
  dressCard(element)
  card = element
    ? {
        key: studyKey(lesson?.roster ?? []),
        element,
        box: boxOf(element),
        tab: element.querySelector<HTMLElement>(TAB_PANEL)?.dataset.activeTab ?? '',
      }
    : NO_CARD
}

// Its parts

const elementOf = (selector: string) => (selector ? card.element?.querySelector(selector) : null) ?? card.element

export function partOf(selector: string): Part {
  const element = elementOf(selector) as HTMLElement
  const { scrollLeft, scrollTop, scrollWidth, scrollHeight, clientWidth, clientHeight } = element
  const isLarger = scrollWidth > clientWidth + 1 || scrollHeight > clientHeight + 1
  return { ...boxOf(element), scrollLeft, scrollTop, scrolls: isLarger && getComputedStyle(element).overflowY !== 'visible' }
}

/** Where a mark belongs that begins here. */
export function anchorFor(point: Point) {
  const holds = (selector: string) => {
    const element = card.element?.querySelector(selector)
    return element && contains(boxOf(element), point)
  }
  const selector = ANCHORS.find(holds) ?? ''
  const panel = card.element?.querySelector(TAB_PANEL)
  const { width, height } = partOf(selector)
  return { selector, tab: panel && point.y >= panel.getBoundingClientRect().top ? card.tab : '', width, height }
}

export const layoutOf = (mark: { selector: string; width: number; height: number }) =>
  strokeLayout(mark, partOf(mark.selector), card.box as Box)

/** A position in the window, as one on the card. */
export const toCard = ({ clientX, clientY }: { clientX: number; clientY: number }): Point => ({
  x: clientX - (card.box?.left ?? 0),
  y: clientY - (card.box?.top ?? 0),
})

/** Changes when something on the card has moved or grown. */
export function placesOnCard(): string {
  const there = ['', ...ANCHORS].filter(selector => !selector || card.element?.querySelector(selector))
  const { left: x, top: y } = card.box as Box
  const places = there.map(selector => {
    const { left, top, width, height, scrollLeft, scrollTop } = partOf(selector)
    return [left - x, top - y, width, height, scrollLeft, scrollTop].map(Math.round)
  })
  return JSON.stringify([card.tab, places])
}
