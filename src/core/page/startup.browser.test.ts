/*
 * Clicks on a small page while an activation is pending and checks what comes of each click.
 * waitForStartupClick answers null for a click that goes on at once, and otherwise a promise that
 * settles when the activation completes. The activation is module state of startup.ts, so each
 * begin() replaces the one before.
 */
import { afterEach, expect, test } from 'vitest'
import { html, put } from '../markup.ts'
import { openTestPage } from '../page.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../state.ts'
import { beginStartupActivation, startupNavigationChosen, startupPending, waitForStartupClick } from './startup.ts'

afterEach(() => clearAccountState())

function begin() {
  openTestPage()
  state.cloudProfile = { id: 'owner', role: 'user' } as CloudProfile
  put(
    document.getElementById('content') as HTMLElement,
    html`<button data-home-study="new"><b>New</b></button><button data-home-study="review">Review</button><p>Text</p>`,
  )
  return beginStartupActivation()
}
const click = (selector: string) => waitForStartupClick(document.querySelector(selector) as Element)

test('while the records are read, only the last click waits for them', async () => {
  const activation = begin()
  expect(click('p')).toBe(null)
  // The first click lands on the b inside its button and counts as request 1, the second as
  // request 2. On completion only 2 equals the latest count, hence false and true.
  const [first, second] = [click('[data-home-study="new"] b'), click('[data-home-study="review"]')]
  expect(document.querySelector('[data-home-study="review"]')?.getAttribute('aria-busy')).toBe('true')
  activation.complete()
  expect(await Promise.all([first, second])).toEqual([false, true])
  expect(document.querySelector('[aria-busy]')).toBe(null)
  expect(click('[data-home-study="new"]')).toBe(null)
})

test('a main tab opens at once and drops what waits; so do a failure and another account', async () => {
  const ended = [
    () => expect(click('[data-route="books"]')).toBe(null),
    (activation: ReturnType<typeof begin>) => activation.complete(new Error('unreadable')),
    () => clearAccountState(),
    () => Object.assign(state, { cloudProfile: null }),
  ]
  for (const end of ended) {
    const activation = begin()
    const held = click('[data-home-study="new"]')
    end(activation)
    // After the tab click this settles the held promise: its request is 1, the latest is 2. After
    // a failure it changes nothing, as a promise settles only once.
    activation.complete()
    expect(await held).toBe(false)
    expect(startupPending()).toBe(false)
  }
  begin()
  click('[data-route="me"]')
  expect(startupNavigationChosen()).toBe(true)
})
