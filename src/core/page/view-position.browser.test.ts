/*
 * Draws pages in a browser and checks that a redraw of the same view keeps the scroll, the typing
 * and the focus, while another view begins at the top or, on a step back, where the reader left
 * it. Often the draw function reads a local variable: the test changes it and calls render() to
 * get the same view with other content. What view-position.ts knows of the drawn view is module
 * state, so the order of moves within a test matters.
 */
import { expect, test, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { drawPage, html, put } from '../markup.ts'
import { openTestPage } from '../page.fixture.ts'
import { noteHeard } from '../patch.ts'
import { clearAccountState, state } from '../state.ts'
import { handleNavigationBack, navigateTo } from './navigate.ts'
import { render } from './render.ts'
import { dropPendingView, followFocus, followGrowingPage } from './view-position.ts'

vi.mock('./history.ts', () => ({ armBrowserBackGuard: vi.fn(), noteMove: vi.fn(), deferBack: () => false }))

const field = (id: string) => document.getElementById(id) as HTMLInputElement
/**
 * One frame would be too early: the observer in followGrowingPage books its callback after this
 * one, for the same frame, and a promise resolved here would go on before that callback ran.
 */
const frames = () => new Promise<void>(resolve => requestAnimationFrame(() => requestAnimationFrame(() => resolve())))
const tall = (height: number) => html`<div style="height: ${height}px"></div>`

test('a redraw keeps the place, what was typed and the focus', async () => {
  let target = 30
  openTestPage({
    me: {
      draw: () =>
        drawPage(html`<input id="search"><input id="password" type="password"><input id="target" value="${target}"><input id="box" type="checkbox">
          <button data-action="other">Other</button><button data-action="save">Save</button>
          <div data-scroll style="height: 100px; overflow: auto">${tall(1000)}</div>${tall(3000)}`),
    },
  })
  navigateTo('me')
  field('search').value = 'wander'
  field('password').value = 'secret'
  field('target').value = '999'
  field('box').checked = true
  document.querySelector<HTMLElement>('[data-action="save"]')?.focus()
  window.scrollTo(0, 700)
  document.querySelector('[data-scroll]')?.scrollTo(0, 300)
  // The page wrote 30 and now writes 200, so the typed 999 gives way. The other fields are written
  // as before and keep what the reader put in.
  target = 200
  render()
  expect(field('search').value).toBe('wander')
  expect(field('password').value).toBe('secret')
  expect(field('target').value, 'the page writes another value').toBe('200')
  expect(field('box').checked).toBe(true)
  expect((document.activeElement as HTMLElement).dataset.action).toBe('save')
  expect([window.scrollY, document.querySelector('[data-scroll]')?.scrollTop]).toEqual([700, 300])
  render()
  // A redraw of the same view books no later scroll, so this one must still stand two frames on.
  window.scrollTo(0, 100)
  await frames()
  expect(window.scrollY, 'a command that goes on elsewhere').toBe(100)

  field('search').focus()
  field('search').setSelectionRange(2, 4)
  render()
  expect([field('search').selectionStart, field('search').selectionEnd]).toEqual([2, 4])

  window.scrollTo(0, 700)
  // Without preventScroll the focus would pull the page up to the button, and 700 would no longer
  // be the place that is left.
  document.querySelector<HTMLElement>('[data-action="other"]')?.focus({ preventScroll: true })
  navigateTo('quick')
  expect(window.scrollY).toBe(0)
  handleNavigationBack('ui')
  expect(window.scrollY, 'a page that the reader comes back to').toBe(700)
  expect((document.activeElement as HTMLElement).dataset.action).toBe('other')
  // This is a move forward and not a step back, so the place kept for the page is not used and it
  // begins at 0.
  navigateTo('home')
  navigateTo('me')
  expect(window.scrollY).toBe(0)
})

test('what shows another subject begins at the top, with nothing of what was typed', () => {
  openTestPage({ 'common-appendix-detail': { draw: () => drawPage(html`<input id="search">${tall(3000)}`) } })
  // Both turns draw the same route, and only the appendix id in the view's key differs. That is
  // enough for openView to empty the content first, so the field comes new although its id is the
  // same.
  for (const id of ['letters', 'numbers']) {
    state.ui.commonAppendixId = id
    navigateTo('common-appendix-detail')
    expect([window.scrollY, field('search').value]).toEqual([0, ''])
    window.scrollTo(0, 700)
    field('search').value = 'wander'
    render()
    expect([window.scrollY, field('search').value]).toEqual([700, 'wander'])
  }
})

test('a button that was busy has the focus again, also when it was drawn anew meanwhile', async () => {
  let busy = false
  openTestPage({ home: { draw: () => drawPage(html`<button data-action="make" ${busy && 'disabled'}>Make</button>`) } })
  followFocus()
  const button = () => document.querySelector<HTMLButtonElement>('[data-action="make"]')!
  button().focus()
  for (const anew of [false, true]) {
    busy = true
    if (anew) render()
    else button().disabled = true
    // The focus may leave a disabled button a little later, hence the wait. followFocus still
    // remembers the button and focuses it once its disabled attribute is gone.
    await vi.waitFor(() => expect(document.activeElement).toBe(document.body))
    busy = false
    if (anew) render()
    else button().disabled = false
    await vi.waitFor(() => expect(document.activeElement).toBe(button()))
  }
})

test('the next question has the focus where the last one had it', () => {
  let question = 1
  openTestPage({
    home: {
      draw: () =>
        drawPage(
          html`<div data-question="${question}">${['a', 'b'].map(option => html`<button data-option="${option}">${question}</button>`)}</div>`,
        ),
    },
  })
  document.querySelector<HTMLElement>('[data-option="b"]')?.focus()
  question = 2
  // The value of data-question tells one div from another, so the first goes with its buttons and
  // a new one comes. Exactly one new control is of the removed button's kind, a button with
  // data-option b, and it gets the focus.
  render()
  expect([document.activeElement?.textContent, (document.activeElement as HTMLElement).dataset.option]).toEqual(['2', 'b'])
})

test('a marked number is typed over, though the page was drawn anew, also with another one', () => {
  let known = 30
  openTestPage({ home: { draw: () => drawPage(html`<input id="target" type="number" value="${known}">`) } })
  // With 30 the markup is as before and the selection is left alone. With 17 a new value is
  // written, and since a number field gives null for selectionStart, all of it is marked again;
  // otherwise the 9 would not replace the 17.
  for (const next of [30, 17]) {
    ;(field('target') as HTMLInputElement).select()
    known = next
    render()
    document.execCommand('insertText', false, '9')
    expect(field('target').value).toBe('9')
  }
})

test('a word that an input method is putting together is not broken off', async () => {
  let rows = 0
  openTestPage({
    home: { draw: () => drawPage(html`${rows > 0 && html`<p>${rows} rows</p>`}<input id="search" value="${state.quick.search}">`) },
  })
  field('search').focus()
  for (const text of ['n', 'ni', 'nih', '你好']) {
    await cdp().send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
    state.quick.search = text
    // Makes the text so far the field's written value. The markup then asks for what is there
    // already, and the redraw adds or changes the line above without touching the field.
    noteHeard(field('search'))
    rows += 1
    render()
  }
  await cdp().send('Input.insertText', { text: '你好' })
  expect([field('search').value, rows]).toEqual(['你好', 4])
})

test('the place from before is reached when the page has grown, unless the reader scrolls', async () => {
  for (const scrolls of [false, true]) {
    openTestPage({ home: { draw: () => drawPage(html`<div id="list"></div>`) } })
    // openView turns to resumeView only when no view counts as drawn, so the key is emptied first
    // and the position set after.
    clearAccountState()
    state.ui.resumeView = { key: 'home', owner: 'guest', top: 900, left: 0, panels: [] }
    followGrowingPage()
    render()
    expect(window.scrollY).toBe(0)
    if (scrolls) dropPendingView()
    // Until now the page was too short for 900, so the position stayed pending. The new height
    // sets off the observer, which tries again unless the position was dropped.
    put(document.getElementById('list') as HTMLElement, tall(4000))
    await frames()
    expect(window.scrollY).toBe(scrolls ? 0 : 900)
  }
})
