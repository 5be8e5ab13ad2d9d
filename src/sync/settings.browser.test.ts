import { expect, it } from 'vitest'
import { openTestPage } from '../core/page.fixture.ts'
import { saveStudyPreferenceChanges } from '../core/settings.ts'
import { state } from '../core/state.ts'
import { noteHistoryArrived, setWebLearningHydratedOwner } from '../core/store/persist.ts'
import { settingsWait } from './outbox.ts'
import { mergeRemoteSettings } from './settings.ts'

const row = (daily_new_words: number, time: number) => ({
  user_id: 'ann',
  daily_new_words,
  font_scale_version: 2,
  updated_at: new Date(time).toISOString(),
})
function choose(dailyNew: number) {
  state.settings.dailyNew = dailyNew
  saveStudyPreferenceChanges()
}

it("takes an account's own settings on a new device; after that the last choice stands, also where the clock is behind", () => {
  openTestPage()
  state.cloudOwnerId = 'ann'
  setWebLearningHydratedOwner('ann')
  choose(12)
  expect(settingsWait()).toBe(false)
  mergeRemoteSettings(row(45, 5))
  expect([state.settings.dailyNew, state.pendingSync.settings]).toEqual([45, {}])

  noteHistoryArrived()
  const fromAhead = row(20, Date.now() + 3_600_000)
  mergeRemoteSettings(fromAhead)
  choose(10)
  mergeRemoteSettings(fromAhead)
  expect([state.settings.dailyNew, settingsWait()]).toEqual([10, true])
})
