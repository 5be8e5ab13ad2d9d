/*
 * Drives the reading page in a browser with clicks, pointer events and keys, and checks what the
 * learner sees or hears. Before each test an article is saved for a signed-in learner, the list is
 * loaded and the article opened. The dictionary's lookup and the browser's speech are replaced by
 * recorders, so a test decides itself when a word boundary or the end of an utterance comes.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { handleChange, handleClick } from '../../app/commands.ts'
import { handleDocumentKeydown } from '../../app/keys.ts'
import { features } from '../../core/features.ts'
import { content } from '../../core/markup.ts'
import { handleNavigationBack, navigateTo } from '../../core/page/navigate.ts'
import { render } from '../../core/page/render.ts'
import { openTestPage } from '../../core/page.fixture.ts'
import { openRoom } from '../../core/rooms.ts'
import { type CloudProfile, state } from '../../core/state.ts'
import { load } from '../list.ts'
import { save } from '../store.ts'
import { openArticle } from './article-page.ts'

/**
 * The mock below is hoisted above this line, but its factory reads the constant only when the
 * dictionary room is first imported. A static import that reached that room would run it too early
 * and throw.
 */
const lookUp = vi.fn()
vi.mock('../../dictionary/room.ts', () => ({ showExampleWordLookup: lookUp, prepareDictionary() {} }))

const said: { text: string; rate: number }[] = []
/**
 * The utterance spoken last. Nothing sounds, so reading goes on only when a test calls its
 * handlers.
 */
let voice: SpeechSynthesisUtterance

/**
 * Two lines make two paragraphs, and the translation has as many sentences in each, so that every
 * sentence finds its own.
 */
const TEXT = 'The old man came down to his boat. Nobody spoke.\nHe went out all the same.'

beforeEach(async () => {
  lookUp.mockClear()
  said.length = 0
  vi.spyOn(speechSynthesis, 'getVoices').mockReturnValue([])
  vi.spyOn(speechSynthesis, 'cancel').mockImplementation(() => {})
  vi.spyOn(speechSynthesis, 'speak').mockImplementation(utterance => {
    voice = utterance
    // An utterance keeps its rate as a 32-bit float: 1.2 would come back as 1.2000000477 without
    // the rounding.
    said.push({ text: utterance.text, rate: Number(utterance.rate.toFixed(2)) })
  })
  openTestPage()
  features.pages = {}
  const [articles, dictionary] = [() => import('../room.ts'), () => import('../../dictionary/room.ts')]
  features.doors = { articles, dictionary } as unknown as typeof features.doors
  await openRoom('articles')
  features.pages = { ...(await import('../room.ts')).pages, home: { draw() {} } }
  // Adding the same function again does nothing, so repeated setups don't handle a click twice.
  document.addEventListener('click', handleClick)
  document.addEventListener('change', handleChange)
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
  await save('ann', { id: 'boat', title: 'The Boat', content: TEXT, translation: '老人来到船边。没有人说话。\n他还是出海了。' })
  await load(true)
  navigateTo('article-library')
  openArticle('boat')
  await vi.waitFor(() => expect(word('boat')).toBeTruthy())
})

/**
 * Searches anew at each call, since a redraw may replace the elements. Despite the type it gives
 * null until the text is drawn, which the waits rely on.
 */
const word = (text: string) => content().querySelector<HTMLElement>(`[data-reader-word="${text}"]`)!
const tap = (text: string) => word(text).dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 }))
const sheet = () => document.querySelector('.modal .sheet')?.textContent?.replace(/\s+/g, ' ').trim()
const pause = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

test('one tap asks for the word, two for its sentence, a long press for the paragraph', async () => {
  tap('man')
  expect(word('man').classList.contains('is-active')).toBe(true)
  // The mark comes at once, but the lookup waits, because a second tap would ask for the sentence
  // instead.
  expect(lookUp).not.toHaveBeenCalled()
  await vi.waitFor(() =>
    expect(lookUp).toHaveBeenCalledExactlyOnceWith(word('man'), { allowAiTranslation: true, again: expect.any(Function) }),
  )
  // Who comes back from the word's own page finds it marked: the text was drawn anew.
  content().replaceChildren()
  render()
  const again = lookUp.mock.lastCall?.[1].again()
  expect(again).toBe(word('man'))
  await vi.waitFor(() => expect(word('spoke')).toBeTruthy())

  // Both words stand in the first sentence: the second tap needn't hit the same word.
  tap('boat')
  tap('old')
  expect(sheet()).toMatch(/句子翻译 The old man came down to his boat. 老人来到船边。$/)
  // The step back closes the sheet, and only then leaves the text.
  expect(handleNavigationBack('ui')).toBe(true)
  expect([sheet(), state.route]).toEqual([undefined, 'article-detail'])

  const press = (type: string, clientX = 100) =>
    word('spoke').dispatchEvent(new PointerEvent(type, { bubbles: true, isPrimary: true, pointerId: 1, clientX }))
  press('pointerdown')
  // Eleven pixels from where the press began, at 100, make it a movement, so no sheet opens
  // however long it lasts.
  press('pointermove', 111)
  await pause(600)
  expect(sheet()).toBeUndefined()
  press('pointerup')
  press('pointerdown')
  await pause(600)
  expect(sheet()).toMatch(/^段落翻译 .* 老人来到船边。没有人说话。$/)
  press('pointerup')
  // The click that follows the release of a long press. The count stays at the one lookup of the
  // first tap.
  tap('spoke')
  await pause(400)
  expect(lookUp).toHaveBeenCalledTimes(1)
  expect(handleNavigationBack('ui')).toBe(true)

  handleNavigationBack('ui')
  expect(state.route).toBe('article-library')
})

test('a sentence whose translation nobody can tell apart has that of its paragraph', async () => {
  // Two sentences face a single translated one, so they can't be paired. The sheet then shows the
  // whole paragraph's translation, and its button counts the two words of “It blew.”
  await save('ann', { id: 'wind', title: 'The Wind', content: 'It blew. Nobody minded.', translation: '起风了，可是谁也不在意。' })
  await load(true)
  openArticle('wind')
  await vi.waitFor(() => expect(word('blew')).toBeTruthy())
  tap('It')
  tap('blew')
  expect(sheet()).toMatch(/It blew. 暂无对应句子译文，整段译文是： 起风了，可是谁也不在意。 AI翻译（2词）$/)
})

test('Escape puts the reading size away', () => {
  const panel = () => content().querySelector<HTMLElement>('[data-reader-font-panel]')!
  content().querySelector<HTMLElement>('[data-reader-font-toggle]')!.click()
  expect(panel().hidden).toBe(false)
  handleDocumentKeydown(new KeyboardEvent('keydown', { key: 'Escape' }))
  expect(panel().hidden).toBe(true)
})

test('reading aloud marks the word, and goes on from it at another speed', async () => {
  const button = content().querySelector<HTMLElement>('[data-reader-speak]')!
  button.click()
  await vi.waitFor(() => expect(said).toEqual([{ text: 'The old man came down to his boat.', rate: 1 }]))
  // Character 8 is the m of “man”: “The old ” takes up 0 to 7. The change of speed below ends this
  // utterance, and the next begins at that character.
  voice.onboundary?.({ charIndex: 8 } as SpeechSynthesisEvent)
  expect(content().querySelector('[data-reader-word].is-spoken')).toBe(word('man'))

  const rate = content().querySelector<HTMLSelectElement>('[data-reader-rate]')!
  rate.value = '1.2'
  rate.dispatchEvent(new Event('change', { bubbles: true }))
  await vi.waitFor(() => expect(said.at(-1)).toEqual({ text: 'man came down to his boat.', rate: 1.2 }))
  expect(state.settings.articleReadingRate).toBe(1.2)
  voice.onend?.(new Event('end') as SpeechSynthesisEvent)
  await vi.waitFor(() => expect(said.at(-1)?.text).toBe('Nobody spoke.'))
  // No boundary has been told for this utterance: the mark is set as soon as a piece begins.
  expect(content().querySelector('[data-reader-sentence].is-spoken')?.textContent).toBe('Nobody spoke.')
  button.click()
  expect(content().querySelector('.is-spoken')).toBeNull()
  // Leaves time for a wrongly continued reading to show. The three utterances are the first
  // sentence, its rest at the new speed, and the second sentence.
  await pause(50)
  expect(said).toHaveLength(3)
})

// Each row holds the text, its utterances with their languages, and how many paragraphs carry a
// lang of their own. “2027。” and “1949” have no letters to tell a language by, so they follow the
// Chinese text; “D.” stays with the words after it.
test.each([
  [
    'Look before you leap. 三思而后行。\nD. Haste makes waste\n【答案】欲速则不达。',
    [
      ['Look before you leap.', 'en-US'],
      ['三思而后行。', 'zh-CN'],
      ['D. Haste makes waste', 'en-US'],
      ['【答案】欲速则不达。', 'zh-CN'],
    ],
    1,
  ],
  [
    '今年是哪一年？2027。\n1949',
    [
      ['今年是哪一年？', 'zh-CN'],
      ['2027。', 'zh-CN'],
      ['1949', 'zh-CN'],
    ],
    0,
  ],
])('each sentence is read aloud in its own language, and a number in that of the text: %s', async (text, said, inTheOther) => {
  await save('ann', { id: 'notes', title: 'Notes', content: text })
  await load(true)
  openArticle('notes')
  await vi.waitFor(() => expect(content().textContent).toContain(said[0][0]))
  expect(content().querySelectorAll('p[lang]')).toHaveLength(inTheOther)
  content().querySelector<HTMLElement>('[data-reader-speak]')!.click()
  for (const one of said) {
    await vi.waitFor(() => expect([voice.text, voice.lang]).toEqual(one))
    // Only the end of one utterance lets the next begin, so each must be checked before it is
    // ended.
    voice.onend?.(new Event('end') as SpeechSynthesisEvent)
  }
})
