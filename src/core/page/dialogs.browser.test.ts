/*
 * Runs the sheets in a real document, because focus, `inert` and the removal of elements are what
 * they are about. Each test builds the page with `openTestPage`, opens sheets over it and then
 * closes, replaces or sets them aside, looking at the focus and at what can still be reached. The
 * last one sends a form through `runForm` and closes its sheet halfway.
 */
import { expect, test, vi } from 'vitest'
import { runForm } from '../forms.ts'
import { content, drawPage, html } from '../markup.ts'
import { openTestPage } from '../page.fixture.ts'
import { clearAccountState, state } from '../state.ts'
import { closeDialog, dialogOpen, dismissTopLayer, openDialog, pinDialog, putSheetsAside } from './dialogs.ts'
import { render } from './render.ts'

// Each change of the layers ends in `syncDesktopToolbar`, which calls `armBrowserBackGuard`; the
// stub keeps the browser's history out of it.
vi.mock('./history.ts', () => ({ armBrowserBackGuard: vi.fn(), noteMove: vi.fn(), deferBack: () => false }))

const app = () => document.getElementById('app') as HTMLElement
const opener = () => document.querySelector<HTMLElement>('[data-action="open"]')

test('a sheet takes the focus and gives it back, also to a control that was drawn anew', () => {
  openTestPage({ home: { draw: () => drawPage(html`<button>One</button><button data-action="open">Open</button>`) } })
  opener()?.focus()
  const first = openDialog('First', html`<button>Next</button>`)
  expect(first.contains(document.activeElement)).toBe(true)
  expect(app().inert).toBe(true)

  // Both sheets use the default layer `modal`, so the second takes the first one's place. The pin
  // holds the first layer itself, not its name, and therefore turns false.
  const current = pinDialog(first.querySelector('button'))
  const second = openDialog('Second', html`<input autofocus>`)
  expect(document.querySelectorAll('.modal')).toHaveLength(1)
  expect(current()).toBe(false)
  expect(document.activeElement?.localName).toBe('input')

  render()
  // The second sheet has inherited `returnFocus` from the one it replaced. The focus thus goes to
  // the opener on the page, not to the button in the first sheet, which is gone.
  closeDialog(second)
  expect([app().inert, dialogOpen()]).toEqual([false, false])
  expect(document.activeElement).toBe(opener())
})

test('a page that takes the place of a sheet can take the focus too', () => {
  openTestPage()
  openDialog('Words', html`<button autofocus>Word</button>`)
  // This also lifts `inert` from the page; without that, the page drawn next could not take the
  // focus.
  const back = putSheetsAside()
  state.route = 'books'
  render()
  expect(document.activeElement).toBe(content())
  back()
  expect(app().inert).toBe(true)
})

test('only the top layer closes, unless it refuses', () => {
  openTestPage()
  openDialog('Below', html``)
  // A layer name of its own puts this sheet above the first instead of in its place.
  const above = openDialog('Above', html``, { layer: 'prompt', dismiss: source => source !== 'backdrop' })
  expect(document.getElementById('modal')?.inert).toBe(true)
  // True says that there was a sheet to ask, not that it closed: `dismiss` returns false for the
  // backdrop, and the sheet stays.
  expect(dismissTopLayer('backdrop')).toBe(true)
  expect(above.isConnected).toBe(true)
  dismissTopLayer('keyboard')
  expect([above.isConnected, document.getElementById('modal')?.inert]).toEqual([false, false])
  // The first call closes the sheet below, the second finds no layer left.
  expect([dismissTopLayer('keyboard'), dismissTopLayer('keyboard')]).toEqual([true, false])
})

test('no sheet stays when the account leaves', () => {
  openTestPage()
  const closed = vi.fn()
  openDialog('Below', html``, { closed })
  // Leaving the account doesn't ask `dismiss`, so even a sheet that always refuses goes, and
  // `closed` runs once for each of the two.
  openDialog('Above', html``, { layer: 'prompt', dismiss: () => false, closed })
  clearAccountState()
  expect([document.querySelectorAll('.modal').length, dialogOpen(), app().inert, closed.mock.calls.length]).toEqual([0, false, false, 2])
})

test('a form is busy while it is sent; what comes after its sheet has closed is dropped', async () => {
  openTestPage()
  const sheet = openDialog('Name', html`<form><button>Save</button></form>`)
  const form = sheet.querySelector('form') as HTMLFormElement
  const button = form.querySelector('button') as HTMLButtonElement
  const said: string[] = []
  const send = (work: () => Promise<string>) =>
    runForm(form, { busy: 'Saving', work, done: result => said.push(result), failed: error => said.push((error as Error).message) })

  // Not awaited yet, so that the button can be looked at while the work is still under way.
  const failing = send(() => Promise.reject(new Error('no network')))
  expect([button.disabled, button.textContent]).toEqual([true, 'Saving'])
  await failing
  expect([button.disabled, button.textContent]).toEqual([false, 'Save'])
  await send(async () => 'saved')
  // The sheet closes before the work yields its result, so `done` isn't called and 'too late' is
  // missing from `said`.
  await send(async () => {
    closeDialog(sheet)
    return 'too late'
  })
  expect(said).toEqual(['no network', 'saved'])
})
