import { expect, it } from 'vitest'
import { type Command, isFirstTap, match } from './commands.ts'
import { element, html } from './markup.ts'

const row = (on: string, name: string, when?: Command['when']): Command => ({ on, when, run: () => name })

it.each([
  ['the innermost element, whatever the order', 'b', [row('.card', 'card'), row('button', 'button')], 'button'],
  ['the first of two on one element', 'b', [row('[data-x]', 'first'), row('button', 'second')], 'first'],
  ['the next one when a condition fails', 'b', [row('button', 'no', () => false), row('button', 'yes')], 'yes'],
  ['the outer element when no condition of the inner one holds', 'b', [row('button', 'no', () => false), row('.card', 'card')], 'card'],
  ['nothing beside them', 'p', [row('button', 'button')], undefined],
])('runs %s', (_, target, commands, expected) => {
  const card = element(html`<div class="card"><button data-x="1"><b>Text</b></button><p>Text</p></div>`)
  let found: unknown
  card.addEventListener('click', event => {
    const { command, element } = match(commands, event) ?? {}
    found = command?.run(element!, event)
  })
  card.querySelector<HTMLElement>(target)?.click()
  expect(found).toBe(expected)
})

it('counts one of a double tap, and takes who taps on and on further', () => {
  const tap = (timeStamp: number, clientX = 0) =>
    isFirstTap(document.body, { pointerType: 'touch', timeStamp, clientX, clientY: 0 } as PointerEvent)
  expect([1000, 1200, 1400, 1600, 1800].map(at => tap(at))).toEqual([true, false, true, false, true])
  expect(tap(1900, 100)).toBe(true)
})
