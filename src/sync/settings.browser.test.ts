/*
 * Checks how settings merge with a backend row: by the clock of each setting, there and back
 * without loss, and without disturbing a theme being tried on.
 */
import { expect, it } from 'vitest'
import { displayCommands, renderTheme } from '../core/page/display-settings.ts'
import { render } from '../core/page/render.ts'
import { openTestPage } from '../core/page.fixture.ts'
import { saveStudyPreferenceChanges } from '../core/settings/settings.ts'
import { SETTING_NAMES } from '../core/settings/table.ts'
import { state } from '../core/state.ts'
import { mergeRemoteSettings, settingsRow } from './settings.ts'

it('takes over and sends each setting for itself; of one setting the last choice stands, also where the clock is behind', () => {
  openTestPage()
  const ahead = Date.now() + 3_600_000
  // Only daily_new_words has a clock in changes, so the theme and the null history length in this
  // row are passed over.
  const row = { daily_new_words: 45, theme_key: 'clear-blue', review_history_days: null, changes: { daily_new_words: ahead } }
  saveStudyPreferenceChanges({ themeKey: 'paper-green' })
  mergeRemoteSettings(row)
  expect(state.settings).toMatchObject({ dailyNew: 45, themeKey: 'paper-green', reviewHistoryDays: 60 })
  expect(Object.keys(state.pendingSync.settings)).toEqual(['themeKey'])

  saveStudyPreferenceChanges({ dailyNew: 10 })
  mergeRemoteSettings(row)
  // The clock goes one past the backend's though real time is an hour behind it; with plain time,
  // 45 would have come back in the second merge.
  expect(settingsRow(['dailyNew'])).toMatchObject({ daily_new_words: 10, changes: { daily_new_words: ahead + 1 } })
})

it('reads back every setting as it was written', () => {
  openTestPage()
  saveStudyPreferenceChanges({ accent: 'en-GB', rate: 1.2, excludeMastered: false, reviewHistoryDays: 0, studyFontLevel: 1 })
  // Held from before the second page is opened. The comparison covers changedAt too, which travels
  // in changes.
  const { settings } = state
  const row = settingsRow(SETTING_NAMES)
  openTestPage()
  mergeRemoteSettings(row)
  expect(state.settings).toEqual(settings)
})

it('leaves the theme on the page that is being tried on', () => {
  openTestPage({ 'theme-settings': { draw: renderTheme } })
  state.route = 'theme-settings'
  render()
  const option = document.querySelector<HTMLElement>('[data-theme-option="paper-green"]')!
  displayCommands.find(({ on }) => option.matches(on))!.run(option, new Event('click'))
  // No setting has a clock here, so none is taken, but the merge still applies the theme at its
  // end.
  mergeRemoteSettings({ changes: {} })
  render()
  expect(document.documentElement.dataset.theme).toBe('paper-green')
})
