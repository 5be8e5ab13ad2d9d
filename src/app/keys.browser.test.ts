/*
 * Hands made-up key events straight to the page's key handler and records which answer button gets
 * the click.
 */
import { expect, test, vi } from 'vitest'
import { content, drawPage, html } from '../core/markup.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { handleDocumentKeydown } from './keys.ts'

test('number keys choose among the options of any question, until it is answered or somebody types', () => {
  openTestPage()
  const chosen = vi.fn()
  const draw = (mark = '') =>
    drawPage(
      html`<input><div class="options"><button class="option" disabled>a</button><button class="option">b</button><button class="option ${mark}">c</button>
        <div class="none"><button>?</button></div></div>`,
    )
  const press = (key: string, on: Element = document.body, more = {}) => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, ...more })
    // The event is never dispatched and would have no target, so one is put over the built-in
    // property.
    Object.defineProperty(event, 'target', { value: on })
    handleDocumentKeydown(event)
  }
  content().addEventListener('click', ({ target }) => chosen((target as Element).textContent))
  draw()
  // Disabled options aren't counted: the enabled buttons are b, c and ?, so 2 clicks c and 3
  // clicks ?.
  press('2')
  press('3')
  expect(chosen.mock.calls).toEqual([['c'], ['?']])
  // None of these may click: there is no fourth button, the input has the key, Ctrl is held, and
  // at last an option is marked correct.
  press('4')
  press('1', content().querySelector('input')!)
  press('1', document.body, { ctrlKey: true })
  draw('correct')
  press('1')
  expect(chosen).toHaveBeenCalledTimes(2)
})
