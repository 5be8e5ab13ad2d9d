/*
 * Sends real clicks on a small card through `match`, and made-up touch events through the three
 * tap checks. Those checks share the last tap and the last counted time at module level, so the
 * series in the second test depend on their order: each has to start later than the one before
 * ended.
 */
import { expect, it } from 'vitest'
import { type Command, isFirstTap, isPacedTap, isReadTap, match } from './commands.ts'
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
  // The click bubbles up to the card's listener, but its target stays the pressed element, and
  // from there `match` climbs.
  card.querySelector<HTMLElement>(target)?.click()
  expect(found).toBe(expected)
})

it('counts the first of many quick taps, and takes who taps on and on further where a button only leads on', () => {
  const taps = (counts: typeof isFirstTap, from: number) =>
    [0, 200, 400, 600, 800].map(later =>
      counts(document.body, { pointerType: 'touch', timeStamp: from + later, clientX: 0, clientY: 0 } as PointerEvent),
    )
  // Each tap is measured against the one before, counted or not: 1400 fails because 1200 was 200
  // ms earlier.
  expect(taps(isFirstTap, 1000)).toEqual([true, false, false, false, false])
  expect(taps(isPacedTap, 9000)).toEqual([true, false, true, false, true])
  // What has come in the place of a button that was tapped at 9800.
  expect(taps(isReadTap, 9900)).toEqual([false, false, false, true, true])
})
