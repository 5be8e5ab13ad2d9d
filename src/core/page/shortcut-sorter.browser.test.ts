/*
 * Drives the shortcut sorter with made-up pointer and key events on a drawn home page, and
 * compares the order of the cards with the one in the settings and with what waits to be synced.
 * Each test starts signed in, with the cards in their default order. `opened` hears only those
 * clicks that the sorter's capturing listener lets through.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { content, drawPage } from '../markup.ts'
import { openTestPage } from '../page.fixture.ts'
import { HOME_SHORTCUT_IDS } from '../settings/choices.ts'
import { shortcutsMarkup } from '../settings/shortcuts.ts'
import { type CloudProfile, state } from '../state.ts'
import { installShortcutSorter } from './shortcut-sorter.ts'

const [first, second, third, ...others] = HOME_SHORTCUT_IDS
const opened = vi.fn()

beforeEach(() => {
  openTestPage()
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
  drawPage(shortcutsMarkup(HOME_SHORTCUT_IDS))
  installShortcutSorter()
  opened.mockClear()
  content().addEventListener('click', opened)
})
afterEach(() => {
  vi.useRealTimers()
})

const cards = () => [...content().querySelectorAll<HTMLElement>('[data-shortcut-id]')]
const order = () => cards().map(card => card.dataset.shortcutId)
const centre = (card: HTMLElement) => {
  const box = card.getBoundingClientRect()
  return { clientX: box.left + box.width / 2, clientY: box.top + box.height / 2 }
}
/**
 * These bubble, because the sorter hears moves and releases at the document.
 */
const point = (type: string, card: HTMLElement, place: { clientX: number; clientY: number }) =>
  card.dispatchEvent(new PointerEvent(type, { pointerId: 1, isPrimary: true, button: 0, bubbles: true, cancelable: true, ...place }))

/** Holds the first card for so long, then takes it to another one's place and lets go. Meanwhile the page is drawn again. */
async function drag(hold: number, target: HTMLElement, end = 'pointerup') {
  const [card] = cards()
  const to = centre(target)
  point('pointerdown', card, centre(card))
  // The sorter lifts a card after 360 ms: 400 is a long press, 50 is not.
  await new Promise(resolve => setTimeout(resolve, hold))
  drawPage(shortcutsMarkup(HOME_SHORTCUT_IDS))
  point('pointermove', card, to)
  // The lifted card is put in its place once a frame, not by the move itself.
  await new Promise(requestAnimationFrame)
  await new Promise(requestAnimationFrame)
  point(end, card, to)
  // A made-up release brings no click, so it is sent here, well within the 500 ms in which the
  // sorter swallows it.
  card.click()
}

it('puts a card where it is dropped after a long press', async () => {
  await drag(400, cards()[2])
  // Dropped on the third card from before it, the first one lands behind it.
  expect(order()).toEqual([second, third, first, ...others])
  expect(state.settings.homeShortcutOrder).toEqual(order())
  expect(Object.keys(state.pendingSync.settings)).toEqual(['homeShortcutOrder'])
  expect(opened).not.toHaveBeenCalled()
})

it('leaves everything as it was when the press was short, the drag is broken off, or nobody is signed in', async () => {
  await drag(50, cards()[2])
  // After the short press the move only gives up the hold, so the click goes through. The two long
  // drags after it add no click.
  expect(opened).toHaveBeenCalledOnce()
  await drag(400, cards()[2], 'pointercancel')
  state.cloudProfile = null
  await drag(400, cards()[2])
  expect(order()).toEqual([...HOME_SHORTCUT_IDS])
  expect(state.pendingSync.settings).toEqual({})
})

it('moves the focused card with Alt and the arrow keys', () => {
  const press = (key: string) => {
    const event = new KeyboardEvent('keydown', { key, altKey: true, bubbles: true, cancelable: true })
    document.activeElement?.dispatchEvent(event)
    return event.defaultPrevented
  }
  cards()[0].focus()
  // Up finds no neighbour but is still kept from the browser. Down and right take the card to the
  // third place, left brings it back to the second, and a letter isn't the sorter's.
  expect([press('ArrowUp'), press('ArrowDown'), press('ArrowRight'), press('ArrowLeft'), press('a')]).toEqual([
    true,
    true,
    true,
    true,
    false,
  ])
  expect(order()).toEqual([second, first, third, ...others])
  expect(state.settings.homeShortcutOrder).toEqual(order())
  // Moving an element in the document can cost it the focus, so the sorter gives it back.
  expect((document.activeElement as HTMLElement).dataset.shortcutId).toBe(first)
})
