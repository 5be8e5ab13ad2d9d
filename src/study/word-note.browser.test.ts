/*
 * Browser tests of the note field on the study card. Both open a learner, start a session, answer
 * once and switch the card to its notes; they then wait until the field is enabled, since it can't
 * be typed in before. The first checks that redrawing keeps the text, focus and caret, the second
 * that the wheel advances only while no text is marked.
 */
import { expect, it } from 'vitest'
import { match } from '../core/commands.ts'
import { render } from '../core/page/render.ts'
import { noteInputs } from '../private_library/note-editor.ts'
import { enterItemStudy } from './advance.ts'
import { beginStudySession } from './begin.ts'
import { cardItem, refreshCard } from './card/card.ts'
import { chooseTab } from './card/tabs.ts'
import { handleStudyWheelAdvance } from './screen/shortcuts.ts'
import { openLearner, tap } from './study.fixture.ts'

it('leaves a note alone that somebody is writing', async () => {
  await openLearner()
  await beginStudySession('new')
  await tap(false)
  enterItemStudy()
  chooseTab(cardItem()!, 'notes')
  document.body.addEventListener('input', event => {
    const found = match(noteInputs, event)
    found?.command.run(found.element, event)
  })
  const field = () => document.querySelector<HTMLTextAreaElement>('[data-word-note-input]')!
  await expect.poll(() => field().disabled).toBe(false)
  const written = field()
  written.focus()
  // Two spaces, two Chinese characters, a line break and 𝒳 make 6 characters, though the string's
  // length is 7, as 𝒳 takes two UTF-16 units. The leading spaces count as well.
  written.value = '  两行\n𝒳'
  written.dispatchEvent(new InputEvent('input', { bubbles: true }))
  written.setSelectionRange(3, 3)
  expect(document.querySelector('.note-editor .count')?.textContent).toBe('6/1000')
  // The word's details arrive.
  refreshCard()
  expect([field(), document.activeElement, field().selectionStart]).toEqual([written, written, 3])
  render()
  // The field is looked up anew after the full render, so this holds even if the element was
  // replaced, as long as text, focus and caret were carried over.
  expect([field().value, document.activeElement, field().selectionStart]).toEqual(['  两行\n𝒳', field(), 3])
})

it('goes on when the wheel turns over a note, unless text is marked in it', async () => {
  await openLearner()
  await beginStudySession('new')
  await tap(false)
  enterItemStudy()
  chooseTab(cardItem()!, 'notes')
  const field = document.querySelector<HTMLTextAreaElement>('[data-word-note-input]')!
  await expect.poll(() => field.disabled).toBe(false)
  field.value = '记住'
  field.focus()
  field.select()
  scrollTo(0, document.body.scrollHeight)
  document.addEventListener('wheel', handleStudyWheelAdvance)
  let pressed = 0
  document.querySelector('[data-action="next-study-item"]')?.addEventListener('click', () => pressed++)
  const turn = () => field.dispatchEvent(new WheelEvent('wheel', { deltaY: 100, bubbles: true }))
  turn()
  expect(pressed).toBe(0)
  // Start and end are equal, so nothing is marked any more, while the field keeps its focus.
  field.setSelectionRange(2, 2)
  await new Promise(resolve => setTimeout(resolve, 250))
  turn()
  expect(pressed).toBe(1)
})
