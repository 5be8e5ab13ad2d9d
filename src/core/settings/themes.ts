import { android, hostTakes } from '../host.ts'
import { state } from '../state.ts'
import { APP_THEMES, GLOBAL_FONT_LEVELS, type ThemeKey } from './choices.ts'
import { settingFrom } from './table.ts'

/** Colours the whole page; the palettes hang on the root's attribute. */
export function applyAppTheme(wanted: unknown = state.settings.themeKey): ThemeKey {
  const key = settingFrom('themeKey', { themeKey: wanted }) as ThemeKey
  document.documentElement.dataset.theme = key
  const { barColor, darkIcons } = APP_THEMES[key]
  document.querySelector('meta[name="theme-color"]')?.setAttribute('content', barColor)
  hostTakes('System bars', () => android()?.setSystemBars?.(barColor, darkIcons))
  return key
}

/** Every text size of the stylesheets is multiplied by it. */
export function applyGlobalTextScale() {
  const { studyFontLevel } = state.settings
  const root = document.documentElement
  root.style.setProperty('--app-text-scale', String(GLOBAL_FONT_LEVELS[studyFontLevel].scale))
  root.dataset.fontLevel = String(studyFontLevel)
}
