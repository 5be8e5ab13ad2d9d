/*
 * Stores one very long article and measures how quickly the reader opens it, scrolls through it
 * and answers taps. openLongText has to run first: it prepares the page and saves the article
 * under the id 'long', which timeOpening then opens. timeScrolling and timeTaps move through
 * whatever is on the screen by then, so they need the opened text. Results are in milliseconds,
 * and Infinity stands for a text or a mark that wasn't there when it was looked for.
 */
import '../styles/index.css'
import { signInLearner } from '../account/learner.fixture.ts'
import { handleClick } from '../app/commands.ts'
import { features } from '../core/features.ts'
import { yieldStudyFeedbackFrame } from '../core/idle.ts'
import { content } from '../core/markup.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { addRoom } from '../core/rooms.ts'
import { signedInId, state } from '../core/state.ts'
import { setStudyItems } from '../learning/current-book.ts'
import { wordStudyItemFromRow } from '../learning/study-items.ts'
import { load } from './list.ts'
import { openArticle } from './reading/article-page.ts'
import { DOUBLE_TAP_MS } from './reading/reader.ts'
import * as room from './room.ts'
import { save } from './store.ts'

const SENTENCES = [
  'The harbour was quiet when the old man came down to his boat.',
  'He looked at the clouds, then at the water, and said nothing for a long time.',
  '“You will not go out today,” said the girl, but she carried his nets all the same.',
  'Nobody in the village had ever seen him turn back.',
]

/** For measurements: a reader with an article of so many words in the library, half of it with a translation beside it. */
export async function openLongText(words: number) {
  openTestPage()
  features.doors = { dictionary: () => import('../dictionary/room.ts') } as typeof features.doors
  // Requests through fetch fail at once, so the time of a network stays out of the figures.
  window.fetch = async () => {
    throw new TypeError('Failed to fetch')
  }
  signInLearner({ words: 0 })
  // timeTaps waits until it can read 海港, which is part of this meaning.
  setStudyItems([wordStudyItemFromRow({ word_id: 'w', lemma: 'harbour', raw_meaning: 'n. 海港；港口' })])
  state.accessMode = 'auth'
  document.addEventListener('click', handleClick)
  addRoom('articles', room)
  const paragraph = SENTENCES.join(' ')
  // The paragraph has 56 words and is never cut, so the text comes out slightly longer than asked:
  // 1000 words give 18 paragraphs, which is 1008.
  const count = Math.ceil(words / paragraph.split(' ').length)
  const text = Array(count).fill(paragraph).join('\n')
  // One line for each paragraph of the text, so both have the same number of lines. Of the four
  // sentences, it renders the first two.
  const translation = Array(count).fill('老人来到船边时，海港里静悄悄的。他看了看云，又看了看水，很久没有说话。').join('\n')
  await save(signedInId(), { id: 'long', title: 'The Old Man and His Boat', content: text, translation })
  // The article went straight into the store, so a list read earlier wouldn't know it; force reads
  // it again.
  await load(true)
}

/** Milliseconds until the text is on the screen. */
export async function timeOpening(): Promise<number> {
  await yieldStudyFeedbackFrame()
  const began = performance.now()
  openArticle('long')
  await yieldStudyFeedbackFrame()
  // If no sentence is there yet, the result is Infinity, so that a text that failed to appear
  // can't pass for a quick one.
  return content().querySelector('[data-reader-sentence]') ? performance.now() - began : Number.POSITIVE_INFINITY
}

/** How long each of so many frames takes while the reader flies through the text. */
export async function timeScrolling(count: number): Promise<number[]> {
  const frames: number[] = []
  // The browser hands each callback the time of its frame. This first one is merely the start:
  // frames at 100, 116 and 133 give 16 and 17.
  let before = await new Promise<number>(requestAnimationFrame)
  for (let i = 0; i < count; i++) {
    window.scrollBy({ top: 400, behavior: 'instant' })
    const now = await new Promise<number>(requestAnimationFrame)
    frames.push(now - before)
    before = now
  }
  return frames
}

/** For so many taps on words: until the word is marked, and from the end of the wait for a second tap until its meaning is there. */
export async function timeTaps(count: number): Promise<{ marked: number[]; told: number[] }> {
  const [marked, told]: number[][] = [[], []]
  for (let i = 0; i < count; i++) {
    window.scrollBy({ top: 2000, behavior: 'instant' })
    await new Promise(resolve => setTimeout(resolve, 250))
    const inSight = [...content().querySelectorAll<HTMLElement>('[data-reader-word="harbour"]')]
    // Words above the window have a negative top, so this takes the first one at least a little
    // way below the upper edge.
    const word = inSight.find(one => one.getBoundingClientRect().top > 100) as HTMLElement
    const began = performance.now()
    word.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 }))
    await yieldStudyFeedbackFrame()
    marked.push(word.classList.contains('is-active') ? performance.now() - began : Number.POSITIVE_INFINITY)
    while (!document.querySelector('.found .meaning')?.textContent?.includes('海港')) await new Promise(resolve => setTimeout(resolve, 4))
    // The reader's wait for a second tap is no work, so it is taken off: if it were 300 ms, a
    // meaning seen after 340 would count as 40.
    told.push(performance.now() - began - DOUBLE_TAP_MS)
    // A meaning left on the page would end the wait of the next round at once.
    document.querySelector<HTMLElement>('.modal [data-action="modal-close"]')?.click()
    document.querySelector('.modal')?.remove()
  }
  return { marked, told }
}
