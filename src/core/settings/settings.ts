import { change } from '../../engine/change.ts'
import { clockAfter } from '../../engine/study-day.ts'
import { markUnsent } from '../outbox.ts'
import { render } from '../page/render.ts'
import { state } from '../state.ts'
import { saveState } from '../store/save.ts'
import { rowOf, type SettingName, settingFrom } from './table.ts'

/** Changes settings, each for itself: it is checked, stamped and sent alone. Save the state afterwards. */
export function changeSettings(changes: Partial<Record<SettingName, unknown>>) {
  const { settings } = state
  const copy = { ...settings, ...changes }
  for (const name of Object.keys(changes) as SettingName[]) {
    change(settings, { [name]: settingFrom(name, copy) })
    const clock = clockAfter(settings.changedAt[name] ?? 0)
    settings.changedAt[name] = clock
    if (rowOf(name).column) markUnsent('settings', name, clock)
  }
}

/** Changes settings as the learner chooses them: they are saved, and the study screen shows them. */
export function saveStudyPreferenceChanges(changes: Parameters<typeof changeSettings>[0]) {
  changeSettings(changes)
  saveState()
  if (state.route === 'study') render()
}
