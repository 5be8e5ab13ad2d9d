import type { Command } from '../../core/commands.ts'
import { failureText } from '../../core/failure.ts'
import { html, type Markup, put } from '../../core/markup.ts'
import { toast } from '../../core/page/display.ts'
import { openRoom } from '../../core/rooms.ts'
import type { Language, SentencePair } from '../article.ts'
import { alignSentences, type SentenceRow } from '../translation/align.ts'
import { hasLineParagraphs } from '../translation/translation-text.ts'
import { stopReading } from './reader-controls.ts'
import { closeSentence, openSentence } from './sentence-sheet.ts'
import { languageOf, languageWithin, readingText, wordMarkup } from './sentences.ts'
import type { Section } from './works.ts'

/** The text on the reading page, and what taps and presses on it do. */

interface Shown {
  section: Section
  content: string
  translation: string
  pairs: readonly SentencePair[]
  language: Language
  rows: SentenceRow[]
  /** Every paragraph of the translation belongs to one of the text: on wide screens they stand beside each other. */
  isLevel: boolean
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

/** More sentences than any paragraph has: a text without line ends is shown in several. */
const MOST_SENTENCES = 40
/** So many signs stand in one part of the text, which the browser lays out only near the screen. */
const PART_SIGNS = 3000

interface Paragraph {
  sentences: SentenceRow[]
  /** The part in the other language, for screens on which both stand beside each other. */
  translation: string
}

function paragraphsOf(rows: readonly SentenceRow[], isLevel: boolean): Paragraph[] {
  const paragraphs: Paragraph[] = []
  for (const row of rows) {
    const last = paragraphs.at(-1)?.sentences
    const goesOn = last?.[0].paragraphIndex === row.paragraphIndex
    if (goesOn && last!.length < MOST_SENTENCES) last!.push(row)
    else paragraphs.push({ sentences: [row], translation: isLevel && !goesOn ? row.paragraphTranslation : '' })
  }
  return paragraphs
}

const signsIn = ({ sentences, translation }: Paragraph) => sentences.reduce((sum, { text }) => sum + text.length, translation ? 1 : 0)

/** Paragraphs in parts, each with its length. */
export function partsMarkup<T>(paragraphs: readonly T[], length: (paragraph: T) => number, draw: (paragraph: T) => Markup): Markup {
  const parts: { signs: number; paragraphs: T[] }[] = []
  for (const paragraph of paragraphs) {
    const part = parts.at(-1)
    if (part && part.signs < PART_SIGNS) {
      part.paragraphs.push(paragraph)
      part.signs += length(paragraph)
    } else parts.push({ signs: length(paragraph), paragraphs: [paragraph] })
  }
  return html`${parts.map(part => html`<div class="part" style="--signs:${part.signs}">${part.paragraphs.map(draw)}</div>`)}`
}

/** Every sentence can be pressed. Its words get elements of their own when they come near the screen: see `watchWords`. */
export function markup(section: Section): Markup {
  const lineBreaks = hasLineParagraphs(section)
  if (!shows(section)) {
    reset()
    const { content, translation } = readingText(section)
    const { sentencePairs: pairs, paragraphPairs } = section
    const rows = alignSentences(content, translation, pairs, paragraphPairs, { lineBreaks })
    const translated = rows.filter(({ sentenceIndex }) => sentenceIndex === 0).map(({ paragraphTranslation }) => paragraphTranslation)
    const isLevel = translated.some(Boolean) && signsOf(translated.join('')) === signsOf(translation)
    shown = { section, content, translation, pairs, language: languageOf(content), rows, isLevel }
  }
  const { rows, language, isLevel } = shown!
  const [from, to] = language === 'en' ? ['en', 'zh-CN'] : ['zh-CN', 'en']
  const paragraphs = paragraphsOf(rows, isLevel)
  const draw = ({ sentences, translation }: Paragraph) => {
    // A task or an explanation may be in the other language; “harbour 港口” belongs to an English text.
    const { paragraphText } = sentences[0]
    const own = language === 'en' && /^[^\u3400-\u9fff]*[A-Za-z]{2}/.test(paragraphText) ? 'en' : languageWithin(paragraphText, language)
    const between = (before: string, next: string) => (own === 'en' || (/[!-~]$/.test(before) && /^\w/.test(next)) ? ' ' : '')
    return html`<p ${own !== language && html`lang="${to}"`}>${sentences.map(({ id, text }, i) => html`${i > 0 && between(sentences[i - 1].text, text)}<span data-reader-sentence="${id}">${text}</span>`)}</p>${
      translation && html`<p class="beside" lang="${to}">${translation}</p>`
    }`
  }
  return html`<section class="prose" lang="${from}" aria-label="文章正文" data-reader-article="${section.id}">${partsMarkup(paragraphs, signsIn, draw)}</section>`
}

// Words

const SENTENCE = '[data-reader-sentence]'
const WORD = '[data-reader-word]'
const REST_MS = 120

function fillWords(text: Element | null) {
  const sentences = text?.matches(SENTENCE) ? [text] : (text?.querySelectorAll(SENTENCE) ?? [])
  for (const sentence of sentences) {
    if (sentence.firstElementChild) continue
    put(sentence, wordMarkup(sentence.textContent ?? ''))
    for (const word of sentence.querySelectorAll<HTMLElement>(WORD)) word.tabIndex = -1
  }
  // The Tab key stops at the text once; the arrow keys go through its words.
  const prose = text?.closest('.prose')
  if (prose && !prose.querySelector(`${WORD}[tabindex="0"]`)) prose.querySelector(WORD)?.setAttribute('tabindex', '0')
}

/** Left and right lead to the next word, up and down to the next sentence. */
export function moveInText({ key, target }: KeyboardEvent): boolean {
  const word = target instanceof Element ? target.closest<HTMLElement>(`.reading ${WORD}`) : null
  const [across, down] = { ArrowRight: [1, 0], ArrowLeft: [-1, 0], ArrowDown: [0, 1], ArrowUp: [0, -1] }[key] ?? [0, 0]
  const prose = word?.closest('.prose')
  if (!word || !prose || across === down) return false
  const sentences = [...prose.querySelectorAll(SENTENCE)]
  const at = sentences.indexOf(word.closest(SENTENCE)!)
  const wordsOf = (sentence: Element | undefined) => {
    fillWords(sentence ?? null)
    return [...(sentence?.querySelectorAll<HTMLElement>(WORD) ?? [])]
  }
  const own = wordsOf(sentences[at])
  const next = own[own.indexOf(word) + across]
  const found = across && next ? next : wordsOf(sentences[at + (across || down)]).at(across < 0 ? -1 : 0)
  if (!found) return true
  word.tabIndex = -1
  found.tabIndex = 0
  found.focus()
  return true
}

function isSeen(element: Element) {
  const { top, bottom } = element.getBoundingClientRect()
  return bottom > 0 && top < innerHeight
}

const inSight = new Set<Element>()
let rest: ReturnType<typeof setTimeout> | undefined
const sight = new IntersectionObserver(entries => {
  for (const { isIntersecting, target } of entries) {
    if (isIntersecting) inSight.add(target)
    else inSight.delete(target)
  }
  followSight()
})

/** A book has more words than a page can hold elements: those on the screen get theirs when the reader rests there. */
export function watchWords(prose: Element) {
  sight.disconnect()
  inSight.clear()
  for (const part of prose.children) sight.observe(part)
}

function followSight() {
  clearTimeout(rest)
  rest = setTimeout(() => {
    const seen = [...inSight].flatMap(part => [...part.children]).filter(isSeen)
    for (const paragraph of seen) fillWords(paragraph)
  }, REST_MS)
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
  fillWords(sentence)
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
  if (before && isSeen(before) && sentence.getBoundingClientRect().bottom > innerHeight) sentence.scrollIntoView({ block: 'center' })
}

// Taps

/** A tap waits so long for a second one. */
export const DOUBLE_TAP_MS = 360
const LONG_PRESS_MS = 550
/** The click that ends a long press comes so soon after the finger was lifted. */
const SILENT_MS = 100
const STILL = 10

let tapTimer: ReturnType<typeof setTimeout> | undefined
let lastTap: { at: number; sentence: Element | null } | null = null
let silentUntil = 0
const cancelTap = () => clearTimeout(tapTimer)

/** One tap asks for the word, two for the sentence. The word is marked at once. */
function tapWord(word: HTMLElement, event: Event) {
  event.preventDefault()
  // Somebody marks a few words, to copy them.
  if ((event as MouseEvent).detail === 1 && getSelection()?.isCollapsed === false) return
  const at = event.timeStamp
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
  const sentence = word.closest<HTMLElement>(SENTENCE)
  const place = [...(sentence?.children ?? [])].indexOf(word)
  /** The same word on a page that was drawn anew. */
  const again = () => {
    const drawn = document.querySelector(`.reading [data-reader-sentence="${sentence?.dataset.readerSentence}"]`)
    fillWords(drawn)
    return drawn?.children[place] as HTMLElement | undefined
  }
  try {
    const { showExampleWordLookup } = await openRoom('dictionary')
    if (shown !== text || !word.isConnected) return
    const found = showExampleWordLookup(word, { allowAiTranslation: true, again })
    requestAnimationFrame(() => showAbove(word, document.querySelector('.modal .sheet')))
    await found
  } catch (error) {
    if (shown === text) toast(failureText(error, '查词失败，请重试'))
  }
}

/** The word under the finger got its element only when it was pressed. */
const wordAt = (event: Event) => {
  const { clientX, clientY } = event as MouseEvent
  return document.elementFromPoint(clientX, clientY)?.closest<HTMLElement>('[data-reader-word]')
}

export const readerCommands: Command[] = [
  { on: '[data-reader-word]', run: tapWord },
  {
    on: `.reading ${SENTENCE}`,
    run(_, event) {
      const word = wordAt(event)
      return word && tapWord(word, event)
    },
  },
]

// Presses

let press: { id: number; x: number; y: number; timer: ReturnType<typeof setTimeout> } | null = null
function cancelPress() {
  clearTimeout(press?.timer)
  press = null
}

const sentenceOf = ({ target }: Event) => (target instanceof Element ? target.closest<HTMLElement>(`.reading ${SENTENCE}`) : null)

function beginPress(event: PointerEvent) {
  cancelPress()
  silentUntil = 0
  const sentence = sentenceOf(event)
  if (!sentence || !event.isPrimary || event.button !== 0) return
  fillWords(sentence)
  const timer = setTimeout(() => {
    press = null
    cancelTap()
    silentUntil = Number.POSITIVE_INFINITY
    openSentence(sentence, 'paragraph')
  }, LONG_PRESS_MS)
  press = { id: event.pointerId, x: event.clientX, y: event.clientY, timer }
}

function movePress({ pointerId, clientX, clientY }: PointerEvent) {
  if (press?.id === pointerId && Math.max(Math.abs(clientX - press.x), Math.abs(clientY - press.y)) > STILL) cancelPress()
}

function endPress(event: Event) {
  cancelPress()
  if (silentUntil === Number.POSITIVE_INFINITY && event.type !== 'scroll') silentUntil = event.timeStamp + SILENT_MS
}

/** The finger that has opened a sheet by a long press lies beside it when it is lifted: that is no click. */
export const pressGuards: Command[] = [{ on: 'body', when: (_, { timeStamp }) => timeStamp < silentUntil, run() {} }]

/** Once, for the whole page. */
export function followPresses() {
  document.addEventListener('scroll', followSight, { passive: true })
  document.addEventListener('pointerdown', beginPress)
  document.addEventListener('pointermove', movePress, { passive: true })
  for (const type of ['pointerup', 'pointercancel', 'scroll']) document.addEventListener(type, endPress, { capture: true, passive: true })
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
