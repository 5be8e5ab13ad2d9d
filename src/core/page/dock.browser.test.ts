/*
 * Tries the dock in a real layout, since its place depends on what lies under it. Each test adds a
 * row to `dockRows` and sets a profile, without which `syncDock` shows nothing; `render` then
 * draws page and dock.
 */
import { afterEach, expect, it, vi } from 'vitest'
import '../../styles/rooms.css'
import { drawPage, html } from '../markup.ts'
import { openTestPage } from '../page.fixture.ts'
import { type CloudProfile, clearAccountState, state } from '../state.ts'
import { dockRows, syncDock } from './dock.ts'
import { render } from './render.ts'

// `dockRows` and the dock outlive a test. With the rows gone, `syncDock` takes the dock off the
// page.
afterEach(() => {
  dockRows.length = 0
  clearAccountState()
  syncDock()
})

it('makes way where nobody has put it, also for what comes later, and stands where it was put', async () => {
  let text = ''
  openTestPage({
    home: { draw: () => drawPage(html`<button style="position: fixed; inset: 80px 20px auto auto" id="late">${text}</button>`) },
  })
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
  dockRows.push(() => ({ route: 'ai-story', icon: 'story', title: '', status: '' }))
  render()
  const place = () => document.querySelector('.dock .handle')!.getBoundingClientRect()
  const open = place().left
  expect(innerWidth - place().right).toBeGreaterThan(0)

  text = '预计还需 26 分钟'
  document.getElementById('late')!.textContent = text
  const end = document.getElementById('late')!.getBoundingClientRect().right
  // The new text is noticed by an observer that waits for the next frame, hence the polling. The
  // handle withdraws to 16 px from the window's edge, past the button that ends 20 px from it.
  await expect.poll(() => place().left).toBeGreaterThan(end)

  // With an `x` of its own the handle no longer makes way, even though the text is still there.
  Object.assign(state.ui.floatingSessionDock, { x: open })
  render()
  expect(place().left).toBe(open)
})

it('is moved without being pressed, and pressed by a key afterwards', async () => {
  openTestPage({ home: { draw: () => drawPage(html``) } })
  state.cloudProfile = { id: 'ann', role: 'user' } as CloudProfile
  dockRows.push(() => ({ route: 'ai-story', icon: 'story', title: '', status: '' }))
  render()
  // The events are made by hand and no real pointer is down, so the browser's own method would
  // throw.
  vi.spyOn(Element.prototype, 'setPointerCapture').mockReturnValue()
  const presses = vi.fn()
  document.body.addEventListener('click', presses)
  const handle = document.querySelector<HTMLElement>('.dock .handle')!
  for (const [event, clientX] of [
    ['pointerdown', 300],
    ['pointermove', 200],
    ['pointerup', 200],
  ] as const)
    handle.dispatchEvent(new PointerEvent(event, { bubbles: true, clientX }))
  // 100 px is well over the 6 px that make a drag, so this click counts as its end and is stopped.
  handle.click()
  expect(presses).not.toHaveBeenCalled()
  // A timer lets clicks through again shortly after the drag; until then they are swallowed, so
  // the click is repeated.
  await vi.waitFor(() => {
    handle.click()
    expect(presses).toHaveBeenCalled()
  })
})
