/*
 * Shows in a real browser that a press ends as a click on what was pressed, though the page is
 * drawn again between the button going down and the click. The listeners go in once, for both
 * tests, and capture at the document, so they hear a click before those that the tests put on the
 * app element. Each test draws from variables of its own and changes them in mid-press.
 */
import { expect, test, vi } from 'vitest'
import { cdp, userEvent } from 'vitest/browser'
import { drawPage, html } from '../markup.ts'
import { openTestPage } from '../page.fixture.ts'
import { followPresses } from './press.ts'
import { render } from './render.ts'

followPresses()

test('a press right after typing counts for the new value, whatever that changes on the page', async () => {
  let amount = 10
  // Above 20 a paragraph pushes the controls down by 300px: a page that changed as soon as the
  // button went down would slide them from under the pointer. Above `most` the button is disabled.
  const drawn = (most: number) =>
    drawPage(html`${amount > 20 && html`<p style="height: 300px">${amount}</p>`}<input id="amount" value="${amount}">
      <label for="all">All</label><input type="checkbox" id="all"><input type="checkbox" id="some"><button data-action="start" ${amount > most && 'disabled'}>${amount} words</button>`)
  openTestPage({ home: { draw: () => drawn(50) } })
  const started = vi.fn()
  const focused: unknown[] = []
  const app = document.getElementById('app')!
  app.addEventListener('change', ({ target }) => {
    if ((target as Element).id !== 'amount') return
    amount = Number((target as HTMLInputElement).value)
    render()
  })
  app.addEventListener('click', event => {
    if ((event.target as Element).closest('[data-action="start"]')) started(amount)
  })
  for (const [typed, control] of [
    ['30', '[data-action="start"]'],
    ['40', 'label'],
    ['50', '#some'],
    ['60', '[data-action="start"]'],
  ]) {
    await userEvent.clear(document.getElementById('amount')!)
    await userEvent.type(document.getElementById('amount')!, typed)
    await userEvent.click(document.querySelector(control)!)
    expect(document.querySelector('p')?.textContent).toBe(typed)
    focused.push((document.activeElement as HTMLElement).id || (document.activeElement as HTMLElement).dataset.action)
  }
  // The fourth press is left out, since its button is disabled by then and takes no focus.
  expect(focused.slice(0, 3)).toEqual(['start', 'all', 'some'])
  // 60 is more than 50, so the new value disables the button and `leaveField` stops the click.
  expect(started.mock.calls).toEqual([[30]])
  expect([...document.querySelectorAll(':checked')].map(({ id }) => id)).toEqual(['all', 'some'])
})

test('a press is a click on what was pressed, whatever the page is drawn for meanwhile', async () => {
  let words = ['wander', 'roam']
  const pressed = vi.fn()
  openTestPage({
    home: {
      draw: () =>
        drawPage(
          html`${words.map(word => html`<div><button data-forget="${word}">${words.length}</button></div>`)}<p>${words.length} words</p>`,
        ),
    },
  })
  document.getElementById('app')!.addEventListener('click', ({ target }) => pressed((target as HTMLElement).dataset.forget))
  // The tests' page is a frame.
  const frame = window.frameElement!.getBoundingClientRect()
  // The protocol counts from the outer page, where the frame may be scaled: at 400px for an inner
  // width of 800, a place at 105 becomes 52.5.
  const mouse = (type: 'mousePressed' | 'mouseReleased', { x, y }: DOMRect) => {
    const [left, top] = [x + 5, y + 5].map(place => (place * frame.width) / innerWidth)
    return cdp().send('Input.dispatchMouseEvent', { type, x: frame.x + left, y: frame.y + top, button: 'left', clickCount: 1 })
  }
  // In turn the pressed word stays, goes, and stays. In the second round the release falls where
  // another word has moved up, which must not count as pressed.
  for (const next of [['wander', 'drift', 'roam'], ['drift', 'roam'], ['drift']]) {
    const box = document.querySelector('[data-forget]')!.getBoundingClientRect()
    await mouse('mousePressed', box)
    words = next
    render()
    await mouse('mouseReleased', box)
  }
  // Clicks on elements without a word report undefined and are dropped.
  expect(pressed.mock.calls.flat().filter(Boolean)).toEqual(['wander', 'drift'])
})
