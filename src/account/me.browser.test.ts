/*
 * Types numbers into two fields of the drawn page, saves them through the page's own commands, and
 * compares setting, field and pending sync.
 */
import { expect, it } from 'vitest'
import { render } from '../core/page/render.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { state } from '../core/state.ts'
import { meCommands, renderMe } from './me.ts'

/**
 * Calls the matching command directly, without relying on a listener for clicks.
 */
const press = (selector: string) => {
  const control = document.querySelector<HTMLElement>(selector)!
  meCommands.find(({ on }) => control.matches(on))!.run(control, new Event('click'))
}

// Too much falls to the maximum, empty and 0 give the default, -5 rises to 1, and 12.6 rounds to
// 13.
it.each([
  ['dailyNew', 'save-daily-new', { '5000': 1000, '': 30, '0': 30, '-5': 1, '12.6': 13 }],
  ['extraBatch', 'save-extra-batch', { '500': 200, '': 10, '0': 10, '-5': 1, '7': 7 }],
] as const)('saves %s within its bounds, and shows what it has saved', (setting, action, cases) => {
  openTestPage({ me: { draw: renderMe } })
  state.route = 'me'
  render()
  for (const [typed, saved] of Object.entries(cases)) {
    // Looked up at each use, because saving draws the page again.
    const field = () => document.getElementById(`${setting}Input`) as HTMLInputElement
    field().value = typed
    press(`[data-action="${action}"]`)
    expect([state.settings[setting], Number(field().value)], typed).toEqual([saved, saved])
    expect(state.pendingSync.settings).toEqual({ [setting]: state.settings.changedAt[setting] })
  }
})
