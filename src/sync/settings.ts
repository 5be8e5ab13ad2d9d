import type { SettingsRow } from '../cloud/settings.ts'
import { clearMark, markUnsent, unsentMark } from '../core/outbox.ts'
import { applyAppTheme, applyGlobalTextScale } from '../core/page/appearance.ts'
import { changeSettings } from '../core/settings/settings.ts'
import { rowOf, SETTING_NAMES, type SettingName, settingFrom } from '../core/settings/table.ts'
import { state } from '../core/state.ts'
import { change } from '../engine/change.ts'
import { isoTime } from '../engine/progress-rows.ts'
import { timestampOf } from '../engine/study-day.ts'

/** The settings as the backend gets them, each with the clock of its last change: what another device has changed later stays. */
export function settingsRow(names: readonly SettingName[]): SettingsRow {
  const { settings } = state
  const row: SettingsRow = {}
  const changes: Record<string, number> = {}
  for (const name of names) {
    const { column, toRow } = rowOf(name) ?? {}
    if (!column) continue
    change(row, toRow ? toRow(settings[name]) : { [column]: settings[name] })
    if (settings.changedAt[name]) changes[column] = settings.changedAt[name]
  }
  return { ...row, changes, updated_at: isoTime(Math.max(0, ...Object.values(changes))) ?? new Date().toISOString() }
}

/** This device's clock is ahead of the backend's: what another one changes after this counts. */
export function setClocksBack(names: readonly SettingName[], kept: Record<string, number>) {
  const { changedAt } = state.settings
  for (const name of names) {
    const clock = kept[rowOf(name)?.column ?? '']
    if (clock && clock < (changedAt[name] ?? 0)) changedAt[name] = clock
  }
}

/** Takes over the settings that were changed elsewhere. Those that were changed here later are sent. */
export function mergeRemoteSettings(row: SettingsRow): void {
  const { settings } = state
  const clocks = row.changes as Record<string, number> | undefined
  for (const name of SETTING_NAMES) {
    const { column, fromRow } = rowOf(name)
    if (!column) continue
    // An older backend has one clock for all.
    const remote = clocks ? clocks[column] : timestampOf(row.updated_at)
    const local = settings.changedAt[name] ?? 0
    const waits = unsentMark('settings', name) !== undefined
    if (local > (remote ?? 0) && !waits) markUnsent('settings', name, local)
    // Changed on two devices in the same moment, the value that the backend kept stands for both.
    if (!remote || row[column] === undefined || local > remote || (local === remote && waits)) continue
    settings.changedAt[name] = remote
    clearMark('settings', name)
    const value = settingFrom(name, { ...settings, [name]: fromRow ? fromRow(row) : row[column] })
    if (String(value) === String(settings[name])) continue
    change(settings, { [name]: value })
  }
  // A text size of the older scale has been converted: the backend gets it as it is now.
  if (Number(row.font_scale_version) < 2) changeSettings({ studyFontLevel: settings.studyFontLevel })
  applyGlobalTextScale()
  applyAppTheme()
}
