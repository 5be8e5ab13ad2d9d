/*
 * Patches an element again and again and checks what survives: nodes with their focus and ticks,
 * typed values, and at last the whole structure against freshly parsed markup. Each test has its
 * own main element, and what earlier drawings and the reader left in it is the starting point of
 * the next patch, so the order of the calls is part of what is tested.
 */
import { expect, test } from 'vitest'
import { html, type Markup } from './markup.ts'
import { noteHeard, patch } from './patch.ts'

test('what stays on the page stays the same element, with all that somebody does with it', () => {
  const page = document.body.appendChild(document.createElement('main'))
  // A row has no id or data of its own and goes by the first thing inside it that has, here the
  // checkbox with its name and value. So the row of b is found again wherever it stands.
  const rowsOf = (words: string) =>
    html`<p>${words.length} words</p>
      <ul>${[...words].map(word => html`<li><i>${words.length}</i><label><input type="checkbox" name="word" value="${word}"></label><button data-forget="${word}">x</button></li>`)}</ul>
      <select>${[...words].map(word => html`<option value="${word}">${word}</option>`)}</select>
      <details><summary>More</summary>${words}</details>`
  const find = <E extends Element = HTMLElement>(selector: string) => page.querySelector(selector) as E
  patch(page, rowsOf('abc'))
  const button = find('[data-forget="b"]')
  button.focus()
  find<HTMLInputElement>('[value="b"]').checked = true
  find<HTMLSelectElement>('select').value = 'b'
  find<HTMLDetailsElement>('details').open = true
  // Each list holds b, whose row has the focus and must not be moved. From xbyc to cybx, c and y
  // are put before x, then x goes to the end, and b has stayed where it was.
  for (const words of ['bc', 'xbyc', 'cybx', 'b', 'ab']) {
    patch(page, rowsOf(words))
    expect([...page.querySelectorAll('li')].map(row => row.textContent)).toEqual([...words].map(() => `${words.length}x`))
    expect([...page.querySelectorAll<HTMLElement>('button')].map(({ dataset }) => dataset.forget).join('')).toBe(words)
    expect([document.activeElement, find('[data-forget="b"]')], words).toEqual([button, button])
    // A chosen option matches :checked as well, so b comes twice: from the box and from the
    // select.
    expect([...page.querySelectorAll<HTMLInputElement>(':checked')].map(({ value }) => value)).toEqual(['b', 'b'])
    expect(find<HTMLDetailsElement>('details').open).toBe(true)
  }
  patch(page, rowsOf('ac'))
  expect([button.isConnected, page.querySelectorAll('input:checked').length]).toEqual([false, 0])
})

test('what was typed stays until the page writes something else, or has heard of it', () => {
  const page = document.body.appendChild(document.createElement('main'))
  const draw = (text: string, choice: string, ticked: boolean) =>
    patch(
      page,
      html`<input value="${text}"><textarea>${text}</textarea><input type="checkbox" ${ticked && 'checked'}>
        <select>${['a', 'b', 'c'].map(value => html`<option value="${value}" ${value === choice && 'selected'}>${value}</option>`)}</select>`,
    )
  draw('', 'a', false)
  // Taken only once: later draws have to keep these very elements, or the checks would read
  // detached ones.
  const [line, block, box, list] = page.children as unknown as [HTMLInputElement, HTMLTextAreaElement, HTMLInputElement, HTMLSelectElement]
  const holds = () => [line.value, block.value, box.checked, list.value]
  const fill = (text: string, choice: string, ticked: boolean) => {
    line.value = block.value = text
    list.value = choice
    box.checked = ticked
  }
  fill('typed', 'b', true)
  // The page writes the same as before, so what was typed stays. The next draw writes something
  // else and wins.
  draw('', 'a', false)
  expect(holds()).toEqual(['typed', 'typed', true, 'b'])
  draw('new', 'c', true)
  expect(holds()).toEqual(['new', 'new', true, 'c'])
  fill('typed', 'a', false)
  // From here on what the fields hold counts as written by the page, so drawing it again changes
  // nothing and another value after that replaces it.
  for (const field of page.children) noteHeard(field)
  draw('typed', 'a', false)
  expect(holds()).toEqual(['typed', 'typed', false, 'a'])
  draw('new', 'c', true)
  expect(holds(), 'the page has thought better of it').toEqual(['new', 'new', true, 'c'])
})

test('whatever stood there before, the page is as the markup says', () => {
  // A fixed seed gives the same pages on every run, so a failure can be repeated. The products
  // stay far below 2 to the power of 53, so the arithmetic is exact.
  let seed = 1
  const random = (below: number) => {
    seed = (seed * 48_271) % 2_147_483_647
    return seed % below
  }
  const some = (most: number, make: () => Markup) => Array.from({ length: random(most + 1) }, make)
  // The ranges overlap from one select to another: from 2 offers 2 and 3, from 3 offers 3 and 4. A
  // reused select thus keeps some options and loses others.
  const choice = (chosen: number, from: number) =>
    html`<select>${[from, from + 1].map(value => html`<option value="${value}" ${value === from + chosen && 'selected'}>${value}</option>`)}</select>`
  const leaf = () =>
    [
      html`word ${random(3)} `,
      html`<button data-forget="${random(4)}" ${random(2) > 0 && 'disabled'}>${random(3)}</button>`,
      html`<input name="n${random(3)}" value="${random(3)}">`,
      choice(random(2), random(4)),
      html`<i class="c${random(3)}">${random(3)}</i>`,
    ][random(5)]
  // Depth falls by one at each level and ends the nesting at 0; about a third of the branches end
  // sooner.
  const branch = (depth: number): Markup =>
    depth === 0 || random(3) === 0
      ? leaf()
      : html`<div ${random(3) === 0 && html`id="d${random(3)}"`} ${random(2) > 0 && 'data-open'}>${some(4, () => branch(depth - 1))}</div>`
  const page = document.body.appendChild(document.createElement('main'))
  const fresh = document.createElement('main')
  const state = (root: Element) => [...root.querySelectorAll<HTMLInputElement>('input, select')].map(({ value }) => value)
  for (let i = 0; i < 500; i++) {
    const markup = html`${some(6, () => branch(3))}`
    patch(page, markup)
    fresh.innerHTML = markup.text
    expect(page.isEqualNode(fresh), markup.text).toBe(true)
    // isEqualNode compares attributes and children but not what a field holds at the moment, so
    // the values are compared apart.
    expect(state(page), markup.text).toEqual(state(fresh))
  }
})
