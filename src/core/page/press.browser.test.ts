import { expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { drawPage, html } from '../markup.ts'
import { openTestPage } from '../page.fixture.ts'
import { followPresses } from './press.ts'
import { render } from './render.ts'

followPresses()

test('a press right after typing counts for the new value, whatever that changes on the page', async () => {
  let amount = 10
  const drawn = (most: number) =>
    drawPage(html`${amount > 20 && html`<p style="height: 300px">${amount}</p>`}<input id="amount" value="${amount}">
      <label for="all">All</label><input type="checkbox" id="all"><input type="checkbox" id="some"><button data-action="start" ${amount > most && 'disabled'}>${amount} words</button>`)
  openTestPage({ home: { draw: () => drawn(50) } })
  const started = vi.fn()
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
  }
  expect(started.mock.calls).toEqual([[30]])
  expect([...document.querySelectorAll(':checked')].map(({ id }) => id)).toEqual(['all', 'some'])
})

test('a press reaches the button that was drawn anew under it, unless the page says something else by now', () => {
  let [word, disabled] = ['wander', false]
  openTestPage({ home: { draw: () => drawPage(html`<h2>${word}</h2><button data-study-option="0" ${disabled && 'disabled'}>0</button>`) } })
  const pressed = vi.fn()
  document.getElementById('app')!.addEventListener('click', pressed)
  for (const next of [
    ['wander', false],
    ['wander', true],
    ['other', false],
  ] as const) {
    const button = document.querySelector('[data-study-option]')!
    const { left, top } = button.getBoundingClientRect()
    const point = { bubbles: true, detail: 1, clientX: left + 5, clientY: top + 5 }
    button.dispatchEvent(new MouseEvent('mousedown', point))
    ;[word, disabled] = next
    render()
    document.body.dispatchEvent(new MouseEvent('mouseup', point))
  }
  expect(pressed.mock.calls).toMatchObject([[{ pointerType: 'mouse', detail: 1 }]])
})
