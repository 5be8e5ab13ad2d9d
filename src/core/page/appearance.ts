/*
 * Puts the look chosen in `state.settings` on the document root, where the stylesheets pick it up.
 * The theme key goes through `settingFrom` first, so the caller gets back the key that is really
 * in use.
 */
import { android, hostTakes } from '../host.ts'
import { GLOBAL_FONT_LEVELS } from '../settings/choices.ts'
import { settingFrom } from '../settings/table.ts'
import type { ThemeKey } from '../settings/themes.ts'
import { state } from '../state.ts'

/** Colours the whole page; the palettes hang on the root's attribute. */
export function applyAppTheme(wanted: unknown = state.settings.themeKey): ThemeKey {
  const key = settingFrom('themeKey', { themeKey: wanted }) as ThemeKey
  const root = document.documentElement
  root.dataset.theme = key
  // The styles are read only after `data-theme` is set: `--bg` and `--scheme` then come from the
  // new palette, not from the one before.
  const palette = getComputedStyle(root)
  const background = palette.getPropertyValue('--bg').trim()
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', background)
  hostTakes('System bars', () => android()?.setSystemBars?.(background, palette.getPropertyValue('--scheme').trim() === 'light'))
  return key
}

/** Every text size of the stylesheets is multiplied by it. */
export function applyGlobalTextScale() {
  const { studyFontLevel } = state.settings
  const root = document.documentElement
  root.style.setProperty('--app-text-scale', String(GLOBAL_FONT_LEVELS[studyFontLevel].scale))
  root.dataset.fontLevel = String(studyFontLevel)
}
