/*
 * Changes the variables that `draw` reads and calls `render()` while a form is busy or refused.
 * What `forms.ts` lays over the page has to outlast that redraw, and its removal has to show the
 * newest drawing. The elements are looked up once, so `render()` has to keep them.
 */
import { expect, test } from 'vitest'
import { busyButton, refuseForm, runForm } from './forms.ts'
import { content, drawPage, html } from './markup.ts'
import { render } from './page/render.ts'
import { markBusy } from './page/startup.ts'
import { openTestPage } from './page.fixture.ts'

test('a form stays busy while its page is drawn anew, and says why it was refused until something is typed', async () => {
  let rows = 0
  openTestPage({
    home: {
      draw: () => drawPage(html`<form><label>Name<input class="field" name="name"></label><button>Save ${rows} rows</button></form>`),
    },
  })
  const form = content().querySelector('form')!
  const [field, button] = form.elements as unknown as [HTMLInputElement, HTMLButtonElement]
  await runForm(form, {
    busy: 'Saving',
    async work() {
      // The redraw happens under the busy label, so the release must bring back "Save 2 rows", not
      // the "Save 0 rows" from before the work.
      rows = 2
      render()
      expect([button.disabled, button.textContent]).toEqual([true, 'Saving'])
      throw new Error('Taken')
    },
    done() {},
    failed: error => refuseForm(form, (error as Error).message, { field: 'name' }),
  })
  expect([button.disabled, button.textContent]).toEqual([false, 'Save 2 rows'])
  const told = () => [field.ariaInvalid, form.querySelector('.failed')?.textContent]
  render()
  expect(told()).toEqual(['true', 'Taken'])
  // The listener that withdraws the reason sits on the form, so the event has to bubble.
  field.dispatchEvent(new Event('input', { bubbles: true }))
  expect(told()).toEqual([null, undefined])
})

test('what is busy is in the end what the page has drawn meanwhile, and a reason goes with its field', () => {
  let [full, field] = [false, 'name']
  openTestPage({
    home: {
      draw: () =>
        drawPage(html`<form><label>Text<input class="field" name="${field}"></label><button ${full && 'disabled'}>Add</button></form>`),
    },
  })
  const [form, button] = [content().querySelector('form')!, content().querySelector('button')!]
  const releases = [busyButton(button), markBusy(button), busyButton(button, 'Adding')]
  const shown = () => [button.disabled, button.ariaBusy, button.textContent]
  full = true
  render()
  expect(shown()).toEqual([true, 'true', 'Adding'])
  // The oldest is released first, not the newest. `disabled` stays true because the page itself
  // drew it so once `full` was set.
  for (const release of releases) release()
  expect(shown()).toEqual([true, null, 'Add'])

  refuseForm(form, 'Taken', { field })
  field = 'address'
  render()
  expect(content().textContent).toBe('TextAdd')
})
