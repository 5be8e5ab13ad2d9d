/*
 * Makes the visual viewport 200px shorter than the window, as an open keyboard would, and checks
 * the inset given to the stylesheet and where the edited field ends up.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { drawPage, html } from '../markup.ts'
import { openTestPage } from '../page.fixture.ts'
import { updateKeyboardLayout } from './viewport.ts'

afterEach(() => {
  vi.restoreAllMocks()
})

const inset = () => document.documentElement.style.getPropertyValue('--keyboard-inset')
const frame = () => new Promise(requestAnimationFrame)

test('a field stays in sight when the keyboard opens, until the reader scrolls away from it', async () => {
  // Puts the field near the window's bottom edge, within the 200px that will be covered.
  const below = innerHeight - 60
  openTestPage({
    home: { draw: () => drawPage(html`<div style="height: ${below}px"></div><input id="field"><div style="height: 3000px"></div>`) },
  })
  const field = document.getElementById('field') as HTMLElement
  const top = () => field.getBoundingClientRect().top
  field.focus()
  vi.spyOn(visualViewport as VisualViewport, 'height', 'get').mockReturnValue(innerHeight - 200)
  updateKeyboardLayout()
  await frame()
  expect(inset()).toBe('200px')
  expect(top()).toBeLessThan(innerHeight - 200)

  window.scrollTo(0, 2000)
  // The covered height is 200 as before and has not grown, so no scroll back to the field is
  // booked.
  updateKeyboardLayout()
  await frame()
  expect(top()).toBeLessThan(0)
  field.blur()
  updateKeyboardLayout()
  expect(inset()).toBe('0px')
})
