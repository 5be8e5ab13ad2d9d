import type { Command } from '../core/commands.ts'
import { toast } from '../core/display.ts'
import { failureText } from '../core/failure.ts'
import { html, type Markup, put } from '../core/markup.ts'
import { openRoom } from '../core/rooms.ts'
import { alignSentences, type SentenceRow } from './align.ts'
import type { Language, SentencePair } from './article.ts'
import { stopReading } from './reader-controls.ts'
import { closeSentence, openSentence } from './sentence-sheet.ts'
import { languageOf, readingText, wordMarkup } from './sentences.ts'
import { hasLineParagraphs } from './translation-text.ts'
import type { Section } from './works.ts'

/** The text on the reading page, and what taps and presses on it do. */

interface Shown {
  section: Section
  content: string
  translation: string
  pairs: readonly SentencePair[]
  language: Language
  rows: SentenceRow[]
  /** How many paragraphs are on the page. */
  paragraphs: number
}
export let shown: Shown | null = null

/** Whether the page shows this text already, with its present translation. */
export function shows(section: Section): boolean {
  if (shown?.section.id !== section.id) return false
  const { content, translation } = readingText(section)
  return shown.content === content && shown.translation === translation && shown.pairs.length === section.sentencePairs.length
}

/** Ends everything that belongs to the shown text. */
export function reset() {
  cancelTap()
  cancelPress()
  lastTap = null
  silentUntil = 0
  stopReading()
  closeSentence()
  shown = null
}

/** More sentences than any paragraph has: texts without line ends are shown in several. */
const MOST_SENTENCES = 40

/** Every sentence can be pressed. Its words get elements of their own when they come near the screen: see `watchWords`. */
export function markup(section: Section): Markup {
  if (!shows(section)) {
    reset()
    const { content, translation } = readingText(section)
    const { sentencePairs: pairs, paragraphPairs } = section
    const rows = alignSentences(content, translation, pairs, paragraphPairs, { lineBreaks: hasLineParagraphs(section) })
    shown = { section, content, translation, pairs, language: languageOf(content), rows, paragraphs: 0 }
  }
  const { rows, language } = shown!
  const paragraphs: SentenceRow[][] = []
  for (const row of rows) {
    const last = paragraphs.at(-1)
    if (last?.[0].paragraphIndex === row.paragraphIndex && last.length < MOST_SENTENCES) last.push(row)
    else paragraphs.push([row])
  }
  shown!.paragraphs = paragraphs.length
  const between = language === 'en' ? ' ' : ''
  return html`<section class="prose" lang="${language === 'en' ? 'en' : 'zh-CN'}" aria-label="文章正文" data-reader-article="${section.id}">${paragraphs.map(
    sentences =>
      html`<p style="--signs:${sentences.reduce((sum, { text }) => sum + text.length, 0)}">${sentences.map(
        ({ id, text }, i) => html`${i > 0 && between}<span data-reader-sentence="${id}">${text}</span>`,
      )}</p>`,
  )}</section>`
}

// Words

const SENTENCE = '[data-reader-sentence]'
const filled = new WeakSet<Element>()

function fillWords(paragraph: Element) {
  if (filled.has(paragraph)) return
  filled.add(paragraph)
  for (const sentence of paragraph.querySelectorAll(SENTENCE)) put(sentence, wordMarkup(sentence.textContent ?? ''))
}

const nearby = new IntersectionObserver(
  entries => {
    for (const { isIntersecting, target } of entries) {
      if (!isIntersecting) continue
      nearby.unobserve(target)
      fillWords(target)
    }
  },
  { rootMargin: '100% 0px' },
)

/** A book has more words than a page can hold elements: only those near the screen get theirs. */
export function watchWords(prose: Element) {
  nearby.disconnect()
  for (const paragraph of prose.children) nearby.observe(paragraph)
}

// Marks

/** Marks what was pressed, until another thing is. */
export function markPressed(pressed: Element | null) {
  for (const old of document.querySelectorAll('.prose .is-active')) old.classList.remove('is-active')
  pressed?.classList.add('is-active')
}

const ROOM = 24
/** Scrolls what was pressed out from under the sheet that tells of it. */
export function showAbove(pressed: Element, sheet: Element | null | undefined) {
  if (!sheet) return
  const [text, over] = [pressed.getBoundingClientRect(), sheet.getBoundingClientRect()]
  const covered = text.bottom + ROOM - over.top
  if (covered > 0 && text.right > over.left) window.scrollBy({ top: Math.min(covered, text.top - 3 * ROOM), behavior: 'instant' })
}

const counts = new WeakMap<SentenceRow[], number[]>()
const signsOf = (text: string) => text.replace(/\s+/g, '').length

/** Marks the sentence and the word that are being read aloud; `at` counts the text's signs without its spaces. */
export function markSpoken(at: number | null) {
  for (const old of document.querySelectorAll('.prose .is-spoken')) old.classList.remove('is-spoken')
  if (at === null || !shown) return
  const { rows } = shown
  let ends = counts.get(rows)
  if (!ends) {
    let sum = 0
    ends = rows.map(({ text }) => (sum += signsOf(text)))
    counts.set(rows, ends)
  }
  const index = ends.findIndex(end => end > at)
  const sentence = document.querySelector(`.reading [data-reader-sentence="${rows[index]?.id}"]`)
  if (!sentence) return
  const paragraph = sentence.parentElement as Element
  fillWords(paragraph)
  sentence.classList.add('is-spoken')
  let rest = at - (ends[index - 1] ?? 0)
  for (const part of sentence.childNodes) {
    rest -= signsOf(part.textContent ?? '')
    if (rest >= 0) continue
    if (part instanceof Element) part.classList.add('is-spoken')
    break
  }
  follow(sentence, document.querySelector(`.reading [data-reader-sentence="${rows[index - 1]?.id}"]`))
}

/** The page goes along with the voice, unless the reader has scrolled away from it. */
function follow(sentence: Element, before: Element | null) {
  const isSeen = (element: Element) => {
    const { top, bottom } = element.getBoundingClientRect()
    return bottom > 0 && top < innerHeight
  }
  if (before && isSeen(before) && sentence.getBoundingClientRect().bottom > innerHeight) sentence.scrollIntoView({ block: 'center' })
}

// Taps

/** A tap waits so long for a second one. */
export const DOUBLE_TAP_MS = 360
const LONG_PRESS_MS = 550
/** The click that ends a long press comes within this time. */
const SILENT_MS = 900
const STILL = 10

let tapTimer: ReturnType<typeof setTimeout> | undefined
let lastTap: { at: number; sentence: Element | null } | null = null
let silentUntil = 0
const cancelTap = () => clearTimeout(tapTimer)

/** One tap asks for the word, two for the sentence. The word is marked at once. */
function tapWord(word: HTMLElement, event: Event) {
  event.preventDefault()
  const at = event.timeStamp
  if (at < silentUntil) return
  cancelTap()
  const sentence = word.closest<HTMLElement>(SENTENCE)
  const isSecond = lastTap !== null && lastTap.sentence === sentence && at - lastTap.at <= DOUBLE_TAP_MS
  lastTap = isSecond ? null : { at, sentence }
  if (isSecond && sentence) return openSentence(sentence, 'sentence')
  markPressed(word)
  // A key has no second tap.
  if ((event as MouseEvent).detail === 0) return lookUp(word)
  tapTimer = setTimeout(lookUp, DOUBLE_TAP_MS, word)
}

async function lookUp(word: HTMLElement) {
  const text = shown
  try {
    const { showExampleWordLookup } = await openRoom('dictionary')
    if (shown !== text || !word.isConnected) return
    const found = showExampleWordLookup(word, { allowAiTranslation: true })
    showAbove(word, document.querySelector('.modal .sheet'))
    await found
  } catch (error) {
    if (shown === text) toast(failureText(error, '查词失败，请重试'))
  }
}

export const readerCommands: Command[] = [{ on: '[data-reader-word]', run: tapWord }]

// Presses

let press: { id: number; x: number; y: number; timer: ReturnType<typeof setTimeout> } | null = null
function cancelPress() {
  clearTimeout(press?.timer)
  press = null
}

const sentenceOf = ({ target }: Event) => (target instanceof Element ? target.closest<HTMLElement>(`.reading ${SENTENCE}`) : null)

function beginPress(event: PointerEvent) {
  cancelPress()
  const sentence = sentenceOf(event)
  if (!sentence || !event.isPrimary || event.button !== 0) return
  const timer = setTimeout(() => {
    press = null
    cancelTap()
    silentUntil = performance.now() + SILENT_MS
    openSentence(sentence, 'paragraph')
  }, LONG_PRESS_MS)
  press = { id: event.pointerId, x: event.clientX, y: event.clientY, timer }
}

function movePress({ pointerId, clientX, clientY }: PointerEvent) {
  if (press?.id === pointerId && Math.max(Math.abs(clientX - press.x), Math.abs(clientY - press.y)) > STILL) cancelPress()
}

/** Once, for the whole page. */
export function followPresses() {
  document.addEventListener('pointerdown', beginPress)
  document.addEventListener('pointermove', movePress, { passive: true })
  for (const type of ['pointerup', 'pointercancel', 'scroll'])
    document.addEventListener(type, cancelPress, { capture: true, passive: true })
  document.addEventListener('dblclick', event => {
    const sentence = sentenceOf(event)
    if (!sentence) return
    cancelTap()
    getSelection()?.removeAllRanges()
    openSentence(sentence, 'sentence')
  })
  document.addEventListener('contextmenu', event => {
    if (sentenceOf(event)) event.preventDefault()
  })
}
