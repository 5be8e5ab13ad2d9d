/*
 * Follows what the study page reads aloud, from a question to its opened card and on to the next
 * question. The speech engine is replaced by a recorder: each text lands in said, and the
 * utterance ends only when a test calls finish. Tests therefore decide when the next segment may
 * begin, and compare the whole list so that a repeated reading shows up.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { render } from '../../core/page/render.ts'
import { state } from '../../core/state.ts'
import { sampleBook } from '../../engine/book.fixture.ts'
import { WORDS } from '../../learning/current-book.ts'
import { wordDetailCache } from '../../learning/word-details.ts'
import { advanceStudyQuestion, enterItemStudy } from '../advance.ts'
import { beginStudySession } from '../begin.ts'
import { openLearner, tap } from '../study.fixture.ts'

const said: string[] = []
let finish = () => {}
beforeEach(() => {
  // Emptied in place, since the mock and the helpers hold on to this same array.
  said.length = 0
  vi.spyOn(speechSynthesis, 'getVoices').mockReturnValue([])
  vi.spyOn(speechSynthesis, 'speak').mockImplementation(utterance => {
    said.push(utterance.text)
    finish = () => utterance.onend?.(new Event('end') as SpeechSynthesisEvent)
  })
})
afterEach(() => {
  vi.restoreAllMocks()
  wordDetailCache.clear()
})

const heard = (texts: string[]) => vi.waitFor(() => expect(said).toEqual(texts))
/**
 * Longer than the 180 ms that a reading waits before it starts, so an unwanted one would have been
 * recorded by then.
 */
const quiet = () => new Promise(done => setTimeout(done, 250))

it('says the word of a question and of its card once each, however often they are drawn, and is silent beside the feedback', async () => {
  await openLearner()
  const cancelled = vi.spyOn(speechSynthesis, 'cancel')
  await beginStudySession('new')
  const [first, second] = WORDS.map(({ word }) => word)
  await heard([first])
  render()
  await quiet()
  expect(said).toEqual([first])

  // Forgets the cancellations made so far, so that the next check counts only what the answer
  // causes.
  cancelled.mockClear()
  await tap(false)
  expect(cancelled).toHaveBeenCalled()
  enterItemStudy()
  render()
  await heard([first, first])
  // Ends the card's word. A further segment would start now, so a count that stays at two shows
  // that the word was all.
  finish()
  await quiet()
  expect(said).toHaveLength(2)

  advanceStudyQuestion()
  await heard([first, first, second])
})

it('reads as much of the card as the learner wants', async () => {
  const book = sampleBook(40)
  book[0].meaning = 'n. 漫步；闲逛'
  await openLearner({ book })
  state.settings.detailReadAloudMode = 'meaning'
  await beginStudySession('new')
  const { word } = book[0]
  await heard([word])
  await tap(false)
  enterItemStudy()
  // The leading word in each expectation is the question's own reading. The card then adds one
  // segment after each finish: the word, 漫步, 闲逛, with “n.” left unspoken.
  for (const texts of [[word], [word, '漫步'], [word, '漫步', '闲逛']]) {
    await heard([word, ...texts])
    finish()
  }
  // A setting that changes while the card is open holds from the next one on.
  state.settings.detailReadAloudMode = 'none'
  advanceStudyQuestion()
  await quiet()
  // One reading for the question and three for the card; the next question adds none, as the mode
  // is now “none”.
  expect(said).toHaveLength(4)
})
